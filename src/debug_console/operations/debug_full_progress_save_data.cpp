#include "debug_console/operations/debug_full_progress_save_data.h"

#include "camp/altars/weapon_stand.h"
#include "camp/rescue/in_run_event_catalog.h"
#include "camp/rescue/in_run_event_states.h"
#include "catalog/records/enemy_data.h"
#include "catalog/records/enemy_tag.h"
#include "catalog/records/gene_data.h"
#include "catalog/records/meta_progress_data.h"
#include "catalog/records/obstacle_data.h"
#include "catalog/records/skill_data.h"
#include "catalog/records/tower_data.h"
#include "catalog/records/weapon_data.h"
#include "core/vocabulary/game_mode.h"
#include "meta/character_weapon_unlock_state.h"
#include "meta/enemy_handbook_progress.h"
#include "meta/skin_selection_catalog.h"
#include "player/weapon_skill_data.h"
#include "player/weapon_skill_data_catalog.h"
#include "run/difficulty/difficulty_profile.h"
#include "run/modes/game_mode_unlock_progress.h"
#include "skills/bonds/skill_bond_data.h"

namespace game {
namespace {

constexpr std::int32_t kCrystals = 2800;

template <class Record, class Test>
void AppendIds(IdList& ids, const std::vector<Ref<Record>>& records, Test isWanted) {
    for (const Ref<Record>& record : records)
        if (!record->ID.empty() && isWanted(*record) && !ListHolds(&ids, record->ID))
            ids.push_back(record->ID);
}

template <class Record>
IdList IdsOf(const std::vector<Ref<Record>>& records) {
    IdList ids;
    AppendIds(ids, records, [](const Record&) { return true; });
    return ids;
}

void CompleteUnlocks(RunProgressInputs& inputs) {
    IdList items = Unlockables::Bonds(), upgrades;
    for (const std::string& id : Unlockables::Items()) items.push_back(id);
    auto levels = Unlockables::Talents();
    for (const auto& skill : WeaponSkillDataCatalog::GetAllSkillData())
        levels.push_back({skill->ID, WeaponSkillDataSO::MaxLevel});
    for (const MetaProgressLevelSaveEntry& entry : levels) upgrades.push_back(entry.ID);
    inputs.SetUnlockedItems(std::move(items));
    inputs.SetUnlockedMetaProgress(std::move(upgrades));
    inputs.SetMetaProgressLevels(std::move(levels));
    inputs.SetDisabledMetaProgress({});
    inputs.SetUnlockedTokens(Unlockables::Tokens());
    inputs.SetDisabledTokens({});
    inputs.SetUnlockedWeapons(Unlockables::Weapons());
}

// Two runs were played: everybody was rescued in the first, and the second was won.
InRunEventPermanentState EverybodyRescued() {
    InRunEventPermanentState events;
    events.TotalBattleStarts = 2;
    events.AssistantRobotUnlocked = events.AssistantRobotUnlockStateInitialized = true;
    events.AssistantRobotDialogueStage = 2;
    events.AssistantRobotIntroductionCompletedBattleOrdinal = 1;
    events.AssistantRobotBoxUnlockedBattleOrdinal = 2;
    events.TryRecordVictory(2, InRunEventPermanentState::kWavesOfAVictory);
    const auto rescue = [&](std::string_view npcId) {
        if (npcId.empty() || events.TryGetRescueRecord(npcId)) return;
        events.RescuedNpcs.push_back({.NpcId = std::string(InRunEventCatalog::NormalizeNpcId(npcId)),
                                      .BattleOrdinal = 1,
                                      .CampIntroductionCompleted = true,
                                      .CampFunctionUnlocked = true});
    };
    for (const InRunEventDefinition& event : InRunEventCatalog::All()) rescue(event.NpcId);
    rescue(InRunEventCatalog::AssistantRobotNpcId);
    return events;
}

void CompleteCampProgress(MainProgressData& record, const SkinSelectionCatalog& skins) {
    for (const SkinSelectionOwner owner : {SkinSelectionOwner::Princess, SkinSelectionOwner::Dragon}) {
        const SkinDefinition* skin = skins.GetDefaultSkin(owner);
        if (!skin || skin->id.empty()) ThrowInvalidOperation("缺少默认皮肤配置。");
        record.Inputs.SetSelectedSkin(owner, skin->id);
    }
    IdList skinIds;
    for (const SkinDefinition& skin : skins.definitions)
        if (!skin.id.empty() && !ListHolds(&skinIds, skin.id)) skinIds.push_back(skin.id);
    record.Inputs.SetUnlockedSkinIds(std::move(skinIds));
    record.SetPermanentEvents(EverybodyRescued());
    record.SetWeaponDialogueTriggered(true);
    record.SetItemDialogueTriggered(true);
    record.SetTeleportDialogueTriggered(true);
    record.SetItemDialogueCompleted(true);
    record.SetRepairedWeaponIds(CopyOf(record.Inputs.UnlockedWeapons()));
}

void CompleteWorldProgress(MainProgressData& record, std::int32_t highestTier, const IdList& obstacles) {
    record.SetDifficultyProgress(
        {.SelectionState = {}, .MaxUnlockedLinearTierIndex = highestTier, .CustomModeUnlocked = true});
    IdList modes;
    std::int32_t wave = 0;
    for (const auto& mode : EnumOf<EGameMode>().SortedMembers()) {
        modes.push_back(mode.name);
        wave = std::max(wave, GameModeUnlockProgress::RequiredWave(static_cast<EGameMode>(mode.value)));
    }
    record.SetHighestClearedEndlessWave(wave);
    record.SetSeenModes(std::move(modes));
    record.SetUnlockedScenes(
        IdList(std::begin(SceneUnlockProgress::SceneIds), std::end(SceneUnlockProgress::SceneIds)));
    record.SetDebugModes(0);
    record.SetDebugScenes(0);
    record.SetDebugUnlockedScenes({});

    EnemyHandbookSaveData handbook;
    for (const auto& enemy : LoadAll<EnemyDataSO>("SO/Enemys"))
        handbook.enemies.push_back({enemy->ID, EnemyHandbookProgress::GetRequiredKillCount(enemy.Get())});
    handbook.enemyTags = IdsOf(LoadAll<EnemyTagSO>("SO/Enemys/EnemyTags"));
    for (const std::string& id : obstacles)
        handbook.obstacles.push_back({id, EnemyHandbookProgress::ObstacleDestroyRequirement});
    record.SetEnemyHandbook(std::move(handbook));
}

}  // namespace

IdList Unlockables::Items() {
    const auto costsCrystals = [](const auto& record) { return record.UnlockCost > 0; };
    IdList ids;
    AppendIds(ids, LoadAll<TowerDataSO>("SO/Towers"), costsCrystals);
    AppendIds(ids, LoadAll<GeneDataSO>("SO/Genes"), costsCrystals);
    return ids;
}

IdList Unlockables::Bonds() {
    return IdsOf(SkillBondDataCatalog::GetAllSkillBondDatas());
}

IdList Unlockables::Tokens() {
    IdList ids;
    AppendIds(ids, LoadAll<SkillDataSO>("SO/Skill"),
              [](const SkillDataSO& skill) { return skill.ID.ends_with("Token"); });
    return ids;
}

IdList Unlockables::Weapons() {
    return IdsOf(LoadAll<WeaponDataSO>("SO/Weapons"));
}

std::vector<MetaProgressLevelSaveEntry> Unlockables::Talents() {
    std::vector<MetaProgressLevelSaveEntry> talents;
    for (const auto& talent : LoadAll<MetaProgressDataSO>("SO/MetaProgress"))
        if (!talent->ID.empty()) talents.push_back({talent->ID, talent->GetMaxLevel()});
    return talents;
}

MainProgressData DebugFullProgressSaveData::Build() {
    const SkinSelectionCatalog* skins = SkinSelectionCatalog::Load();
    const auto profile = DifficultyProfile::LoadRuntimeProfile();
    const IdList obstacles = IdsOf(LoadAll<ObstacleDataSO>("SO/Obstacles"));
    if (!profile || obstacles.empty())
        ThrowInvalidOperation("难度或障碍物目录未加载，不能生成不完整的满级主档。");
    if (!skins || InRunEventCatalog::All().empty())
        ThrowInvalidOperation("NPC 或皮肤目录未加载，不能生成不完整的满级主档。");

    MainProgressData record;
    record.SetCurrencyBalance(kCrystals);
    record.SetSelectedWeaponId(std::string(CharacterWeaponUnlockState::DefaultWeaponId));
    record.SetGuideTutorialCompleted(true);
    CompleteUnlocks(record.Inputs);
    CompleteCampProgress(record, *skins);
    CompleteWorldProgress(record, profile->GetMaxLinearTierIndex(), obstacles);
    return record;
}

}  // namespace game
