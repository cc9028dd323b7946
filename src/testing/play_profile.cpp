/*
 * Prepares a profile for a chosen run, sets out on it through the game's own window, and describes
 * a run as text so that two moments can be compared. The unlocking functions write to the saved
 * profile, so they belong before SetOut, which checks that the run it gets is the one asked for.
 * SaveAndDescribeRun takes the entries of a checkpoint, drops what continuing may change, and adds
 * numbers read from the living units. Several helpers exist only to leave out numbers that can't
 * be compared fairly.
 */
#include "testing/play_profile.h"

#include "catalog/black_board/game_black_board.h"
#include "catalog/records/gene_data.h"
#include "catalog/records/meta_progress_data.h"
#include "catalog/records/skill_data.h"
#include "catalog/records/tower_data.h"
#include "combat/unit_state/inspection/unit_attribute_inspection.h"
#include "combat/unit_state/state/unit_state.h"
#include "engine/base/holds.h"
#include "engine/base/json.h"
#include "engine/base/scope_exit.h"
#include "engine/scene/world.h"
#include "engine/storage/preferences.h"
#include "field/entities/gene_base.h"
#include "field/entities/obstacle_base.h"
#include "field/entities/player_controller.h"
#include "field/entities/tower_base.h"
#include "field/entities/unit_persistence_binding.h"
#include "field/obstacles/obstacle_ids.h"
#include "mechanics/links/gameplay_coating_service.h"
#include "mechanics/weight/weight_manager.h"
#include "player/weapon_manager.h"
#include "run/difficulty/run_difficulty_state.h"
#include "run/loop/level_manager.h"
#include "run/loop/transition_manager.h"
#include "run/setup/teleport_panel.h"
#include "run/waves/spawn_manager.h"
#include "save/checkpoint_stage.h"
#include "save/save_manager.h"
#include "skills/bonds/skill_bond_data.h"
#include "skills/skill_manager.h"
#include "testing/play_camp.h"
#include "testing/play_run.h"

#include <signal.h>
#include <sys/resource.h>

namespace game {
namespace {

constexpr std::int32_t kAllTiers = 16, kCrystalsForFees = 2000;
constexpr std::size_t kTokensInAChest = 2;

void Require(bool hasWorked, const char* complaint) {
    if (!hasWorked) ThrowInvalidOperation(complaint);
}

// The setters replace whole lists, so this overwrites the tokens that UnlockForChoice has stored.
// Towers and genes that cost nothing to unlock are left out, and bonds share the list of items.
void UnlockGoods(SaveManager& saves) {
    const GameBlackBoard& records = *GameBlackBoard::Instance();
    IdList items, upgrades, tokens;
    std::vector<MetaProgressLevelSaveEntry> levels;
    for (const auto& [id, tower] : GameBlackBoard::TowersSO)
        if (tower->UnlockCost > 0) items.push_back(id);
    for (const auto& [id, gene] : GameBlackBoard::GenesSO)
        if (gene->UnlockCost > 0) items.push_back(id);
    for (const Ref<SkillBondDataSO>& bond : SkillBondDataCatalog::GetAllSkillBondDatas())
        items.push_back(bond->ID);
    for (const Ref<SkillDataSO>& skill : LoadAll<SkillDataSO>("SO/Skill"))
        if (skill->ID.ends_with("Token")) tokens.push_back(skill->ID);
    for (const Ref<MetaProgressDataSO>& upgrade : records.GetAllMetaProgress()) {
        upgrades.push_back(upgrade->ID);
        levels.push_back({upgrade->ID, upgrade->GetMaxLevel()});
    }
    RunProgressInputs& inputs = saves.MainProgress().Inputs;
    inputs.SetUnlockedItems(std::move(items));
    inputs.SetUnlockedTokens(std::move(tokens));
    inputs.SetUnlockedMetaProgress(std::move(upgrades));
    inputs.SetMetaProgressLevels(std::move(levels));
    using enum MainProgressField;
    Require(saves.SaveMainProgress({UnlockedItems, UnlockedTokens, UnlockedMetaProgress, MetaProgressLevels}),
            "The camp's goods can't be saved.");
}

// What somebody would pick who wants to win: guns that combine into better ones, and genes for any gun.
IdList PureModePlan() {
    return {"T_Pistol",          "T_AK47",       "T_Revolver",           "T_ChargeGun",
            "T_DoublePistol",    "T_BurstRifle", "T_SniperGun",          "T_Gatling",
            "P_AlloyArmorPlate", "P_VortexVane", "P_ArmorPiercingRound", "P_EnergyCell"};
}

// Guns and genes of the first ranks by chance, so that long trials meet odd shops too.
IdList PureModePicks() {
    IdList picks;
    // The limit is for the whole list and not for one catalogue. Were the maximum 12, towers would
    // stop at 6; if only 4 were picked, genes could still add 8.
    const auto add = [&](const auto& records, std::size_t until) {
        for (const auto& [id, item] : records)
            if (picks.size() < until && item->CanSell && item->UnlockCost < 1 &&
                Random::Shared().Unit() < 0.3f && static_cast<int>(item->RankLevel) < 2)
                picks.push_back(id);
    };
    add(GameBlackBoard::TowersSO, TeleportPanel::PureModeMaxSelectCount / 2);
    add(GameBlackBoard::GenesSO, TeleportPanel::PureModeMaxSelectCount);
    return picks;
}

// What continuing may change within one entry of a checkpoint.
void LeaveOutWhatMayChange(std::string_view key, JsonValue& value) {
    if (value.IsArray())
        for (JsonValue& item : value.Items()) LeaveOutWhatMayChange(key, item);
    if (!value.IsObject()) return;
    // A unit counts its restoring as a change.
    if (value.Find("UnitId")) value.Remove("Revision");
    // A chest slides anew.
    if (key == "LootChestSaveData") value.Remove("Position");
    // What lies in the tray settles anew.
    if (key == "StorageItems")
        for (const char* pose : {"rotateTimes", "hasPlace", "place", "angle"}) value.Remove(pose);
    // The place of the gun that the princess carries is never read.
    if (const JsonValue* held = value.Find("heldByPrincess"); held && held->AsBool()) value.Remove("gridPos");
    for (JsonMember& member : value.Members()) LeaveOutWhatMayChange(key, member.value);
}

// The content id alone would give two pistols the same entry. The persistent id tells them apart.
std::string NameOf(FieldItem& unit) {
    return Format("{0} #{1}", unit.ContentId(), unit.GetPersistenceBinding()->EntityID());
}

// A shop's debuff remembers units that have since been sold or destroyed; the file doesn't.
RunCheckpointData WithoutLostDebuffTargets(RunCheckpointData run) {
    // Only the debuff's targets are taken from the cleaned copy. Whatever else the cleaning
    // changes stays out of the result, so that a description doesn't hide it. The run must have a
    // difficulty state.
    RunCheckpointData cleaned = run;
    SaveManager::SanitizeRunCheckpoint(cleaned);
    RunDifficultyState difficulty = *run.DifficultyState();
    difficulty.ShopState.DebuffTargets = cleaned.DifficultyState()->ShopState.DebuffTargets;
    run.SetDifficultyState(std::move(difficulty));
    return run;
}

// A volley that mana has doubled is forgotten when the run is quit before the gun fires it.
float ReadWithoutDoubledVolley(const FieldItem& unit, EUnitProperty property) {
    // For T_RamsHornMagicGun the rule left out is "Tower.ManaWeapon.RamsHornMagicGun". Other guns,
    // and other properties of these two, are read as they are.
    if (property == EUnitProperty::BulletNum)
        for (const std::string gun : {"RamsHornMagicGun", "ShepherdsWhisper"})
            if (unit.ContentId() == "T_" + gun)
                return unit.UnitState()->ReadScalarWithoutRule(property, "Tower.ManaWeapon." + gun);
    return unit.ReadPropertyValue(property);
}

// The set sorts the ids and drops repeats, so the order in which links were made can't tell two
// descriptions apart. Two linked units with the same content id count once, and links to anything
// but a field item are passed over.
std::set<std::string> IdsOfLinks(const FieldItem& unit) {
    std::set<std::string> ids;
    for (const Ref<ILinkable>& link : unit.links)
        if (const auto* other = dynamic_cast<const FieldItem*>(link.Get())) ids.insert(other->ContentId());
    return ids;
}

// A rangefinder counts whole tiles to the princess, whom a nudge may take across the line. The air freshener
// counts the empty cells anew as each fight begins, whatever it shows before. A kinetic coating keeps what
// her last walk gave until the next fight has measured one; that is never saved.
bool IsAttackSettled(const FieldItem& unit) {
    return !IdsOfLinks(unit).contains("P_Rangefinder") &&
           !SkillManager::Instance()->FindSkillById("S_AirFreshener") &&
           unit.Coatings()->GetExistingCoatingID(&unit.Object()) != "P_KineticCoating";
}

// The tie beam and the stone of balance carry one gun's attack on to others.
bool IsAttackShared() {
    return std::ranges::any_of(
               SpawnManager::Instance()->GeneList(),
               [](const Ref<GeneBase>& gene) { return gene && gene->ContentId() == "P_ReinforcedBeam"; }) ||
           std::ranges::any_of(World::Current().FindAll<ObstacleBase>(), [](const ObstacleBase* obstacle) {
               // An obstacle may have no data, so that is asked before its id is read.
               return obstacle->GetEntityData() && obstacle->GetEntityData()->ID == ObstacleIds::kMagicStone;
           });
}

// A checkpoint holds none of these numbers: links, skills and difficulty must give them again.
void DescribeUnits(RunDescription& entries) {
    SpawnManager& units = *SpawnManager::Instance();
    const bool isAnyUnsettled = std::ranges::any_of(units.TowerList(), [](const Ref<TowerBase>& tower) {
        return tower && !tower->IsDead() && !IsAttackSettled(*tower);
    });
    // With a shared attack, one unsettled tower makes the attack of all uncertain. Of three guns
    // with one linked to a rangefinder, two still show their attack when nothing is shared, and
    // none does when something is.
    const bool areAllUnsettled = isAnyUnsettled && IsAttackShared();
    const auto describe = [&](FieldItem* unit, std::initializer_list<EUnitProperty> properties) {
        if (!unit || unit->IsDead()) return;
        std::string& text = entries[NameOf(*unit)];
        // At most three decimals are written, so that a sum that comes out as 2.0001 after
        // continuing still reads the same as 2.
        text =
            Format("MaxHp {0}, weight {1:0.###}", unit->MaxHp(), WeightManager::GetWeight(&unit->Object()));
        const bool isAttackSettled = !areAllUnsettled && IsAttackSettled(*unit);
        for (const EUnitProperty property : properties)
            if (property != EUnitProperty::Atk || isAttackSettled)
                text +=
                    Format(", {0} {1:0.###}", EnumName(property), ReadWithoutDoubledVolley(*unit, property));
        for (const std::string& id : IdsOfLinks(*unit)) text += " ~" + id;
    };
    using enum EUnitProperty;
    for (const Ref<TowerBase>& tower : units.TowerList())
        describe(tower.Get(),
                 {Atk, AttackRange, AttackSpeed, ClipCapacity, BulletNum, CriHitRate, CriHitDamage});
    // Genes name no properties, so only their health, weight and links are compared.
    for (const Ref<GeneBase>& gene : units.GeneList()) describe(gene.Get(), {});
}

}  // namespace

// Makes the chosen weapon the only unlocked one, whatever the profile held before. The profile is
// read first, because the setters change it in memory and the save below writes only the fields it
// names.
void UnlockForChoice(const RunChoice& choice, bool andGoods) {
    SaveManager& saves = *SaveManager::Instance();
    Require(saves.LoadMainProgress(), "The profile can't be read.");
    MainProgressData& progress = saves.MainProgress();
    progress.Inputs.SetUnlockedWeapons(IdList{choice.weapon});
    // Without its token a weapon stays on its stand, and she takes the gun.
    progress.Inputs.SetUnlockedTokens(WeaponManager::GetConfiguredTokenSkillIDs(choice.weapon));
    progress.SetSelectedWeaponId(choice.weapon);
    progress.SetCurrencyBalance(choice.mode == EGameMode::Standard ? 0 : kCrystalsForFees);
    using enum MainProgressField;
    Require(saves.SaveMainProgress({UnlockedWeapons, UnlockedTokens, SelectedWeaponId, CurrencyBalance}) &&
                saves.SetTeleportUnlocksForDebug(1, 1) && saves.SetDifficultyUnlockForDebug(kAllTiers, true),
            "The profile can't be saved.");
    // The random picks take only goods without an unlock cost, so they needn't wait for
    // UnlockGoods.
    if (choice.mode == EGameMode::Pure)
        saves.SavePureModeItemPreferences(andGoods ? PureModePicks() : PureModePlan());
    // Comes last, because it replaces the weapon's few tokens with the full list. The other way
    // round, only those few would be left.
    if (andGoods) UnlockGoods(saves);
}

// Works on the progress in memory without loading it, so the profile must have been read before,
// as UnlockForChoice does.
void UnlockFamily(EItemTag family, const RunChoice& choice) {
    SaveManager& saves = *SaveManager::Instance();
    RunProgressInputs& inputs = saves.MainProgress().Inputs;
    // The items start from those already unlocked, so earlier purchases stay and buy adds no
    // duplicates. Both token lists are built from nothing and replace the old ones.
    IdList items = CopyOf(inputs.UnlockedItems()), tokens, switchedOff;
    const auto buy = [&](const auto& records) {
        for (const auto& [id, item] : records)
            if (item->UnlockCost > 0 && Holds(item->Tags, family) && !Holds(items, id)) items.push_back(id);
    };
    buy(GameBlackBoard::TowersSO);
    buy(GameBlackBoard::GenesSO);
    const auto carried = WeaponManager::GetConfiguredTokenSkillIDs(choice.weapon);
    for (const Ref<SkillDataSO>& skill : LoadAll<SkillDataSO>("SO/Skill")) {
        if (!skill->ID.ends_with("Token")) continue;
        // Without connectors no chest offers theirs, and the second one would be empty.
        if (choice.mode == EGameMode::NoConnector && Holds(skill->ItemTags, EItemTag::Connect)) continue;
        tokens.push_back(skill->ID);
        // Such a token is still unlocked, only switched off. The weapon's own are spared, since
        // without them she couldn't take it.
        if (!Holds(skill->ItemTags, family) && !Holds(carried, skill->ID)) switchedOff.push_back(skill->ID);
    }
    // Switches tokens back on by chance until those left on cover the weapon's own and one chest.
    // With 30 tokens, 28 of them off and 1 carried, 2 are on but 3 are needed, so one comes back.
    // There must be at least that many tokens in all, as each turn takes one from the list. The
    // pick is copied into a string because erasing moves the elements it may refer to.
    while (tokens.size() - switchedOff.size() < carried.size() + kTokensInAChest)
        std::erase(switchedOff, std::string(Random::Shared().Pick(switchedOff)));
    inputs.SetUnlockedItems(std::move(items));
    inputs.SetUnlockedTokens(std::move(tokens));
    inputs.SetDisabledTokens(std::move(switchedOff));
    using enum MainProgressField;
    Require(saves.SaveMainProgress({UnlockedItems, UnlockedTokens, DisabledTokens}),
            "The family's goods can't be saved.");
}

void SetOut(GameDriver& game, const RunChoice& choice) {
    const UnwatchedTime wait(game);
    // The window opens on what was chosen last time.
    Preferences& last = Preferences::Shared();
    last.SetText(TeleportPanel::ScenePreferenceKey, choice.map);
    last.SetInt(TeleportPanel::ModePreferenceKey, static_cast<std::int32_t>(choice.mode));
    last.SetInt(TeleportPanel::DifficultyTierPreferenceKey, choice.tier);
    OpenTeleporter(game);
    game.PressKey(key::kReturn);
    // Pure mode needs a second confirmation, and the pause gives the game time to be ready for it.
    if (choice.mode == EGameMode::Pure) {
        game.Run(1);
        game.PressKey(key::kReturn);
    }
    WaitForState(game, LevelState::Shop, 30);
    // The window works from remembered preferences, so another map, mode or tier could start
    // without any complaint. The weapon isn't compared in survivor mode.
    const GameBlackBoard& chosen = *GameBlackBoard::Instance();
    Require(chosen.SelectedGameplayMapId() == choice.map && chosen.GetGameMode() == choice.mode &&
                chosen.GetDifficulty() == choice.tier &&
                (choice.mode == EGameMode::Survivor ||
                 WeaponManager::Instance()->CurrentWeaponID() == choice.weapon),
            "Another run has begun than was chosen.");
}

Subscription PutPrincessBackAt(Vector2 place) {
    // The handler runs after this call has returned, so it holds the place by value. Other stages
    // pass without effect, and she is moved each time this one ends.
    return CheckpointStageRunner::StageEnded.Subscribe([place](std::string_view stage) {
        if (stage == "PublishResourcesAndNotifications") PlayerController::MainPlayer()->TeleportTo(place);
    });
}

// Lets writes fail as on a full disk. The limit holds for the whole process and for the size of
// each file, not for the sum of what is written, so a file may still grow up to that many bytes.
void WithRoomFor(std::size_t bytes, FunctionRef<void()> work) {
    rlimit limit{};
    getrlimit(RLIMIT_FSIZE, &limit);
    // Only the soft limit is lowered. A process without special rights can't raise its hard limit
    // again, so lowering that would make the change permanent.
    const rlimit small{.rlim_cur = bytes, .rlim_max = limit.rlim_max};
    // By default this signal ends the process. Ignored, it leaves the write to fail with an error
    // that the game can handle, so it must be set before the limit drops.
    const auto handler = signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &small);
    // Restores both even when the work throws. The limit goes first, so that no write meets the
    // small limit with the old handler back in place.
    const ScopeExit freed([&] {
        setrlimit(RLIMIT_FSIZE, &limit);
        signal(SIGXFSZ, handler);
    });
    work();
}

void ContinueFromTitle(GameDriver& game) {
    const UnwatchedTime wait(game);
    game.Click(game.Find("Entries/Continue"));
    WaitForScene(game, TransitionManager::Instance()->gameplayIndex);
    // The scene can be there before the run is restored, so whoever read units right after loading
    // might find only some of them.
    Require(game.RunUntil([] { return !SaveManager::Instance()->IsGameplayRestoreBlocked(); }),
            "The run doesn't come back.");
}

RunDescription ExplainTowers() {
    RunDescription entries;
    for (const Ref<TowerBase>& tower : SpawnManager::Instance()->TowerList()) {
        if (!tower || !tower->UnitState()) continue;
        const UnitAttributeInspection inspection = tower->UnitState()->CaptureInspection();
        // Properties without a source are skipped, so a tower whose numbers have none gets no
        // entry at all.
        for (const auto& [property, view] : inspection.Scalars())
            if (!view.sources.empty()) entries[NameOf(*tower)] += inspection.Format(property, true);
    }
    return entries;
}

RunDescription SaveAndDescribeRun() {
    SaveManager& saves = *SaveManager::Instance();
    Require(saves.SaveLevel() && saves.SaveAutoSave(), "The run can't be saved.");
    // Goes through the text form and back, so that the entries are compared as a file holds them
    // and not as they lie in memory.
    const SaveFileWrapper file = SaveFormat::ParseFileEnvelope(
        SaveFormat::SerializeFileFields(WithoutLostDebuffTargets(*saves.CurrentRun()).ToFields()));
    RunDescription entries;
    for (const auto& entry : *file.entries) {
        // An entry without a value is read as JSON null, so it still shows up in the description.
        JsonValue value = ParseJson(entry->value.value_or("null"));
        LeaveOutWhatMayChange(entry->key, value);
        entries[entry->key] = WriteJson(value);
    }
    // Left in, these would make two descriptions differ even when nothing else about the run has
    // changed.
    for (const char* counter : {"CheckpointRevision", "GameTime", "Telemetry.Local.Checkpoint.v1"})
        entries.erase(counter);
    // The units come on top of the checkpoint's entries. Their keys hold a content id, a space and
    // a number sign, which keeps them apart from the names of saved fields.
    DescribeUnits(entries);
    return entries;
}

}  // namespace game
