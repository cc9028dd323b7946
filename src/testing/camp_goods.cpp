#include "testing/camp_goods.h"

#include "camp/altars/weapon_stand.h"
#include "camp/npcs/camp_npc_controller.h"
#include "camp/npcs/camp_npc_function_unlock_catalog.h"
#include "catalog/black_board/game_black_board.h"
#include "catalog/records/gene_data.h"
#include "catalog/records/meta_progress_data.h"
#include "catalog/records/skill_data.h"
#include "catalog/records/tower_data.h"
#include "catalog/records/weapon_data.h"
#include "engine/base/holds.h"
#include "engine/content/assets.h"
#include "meta/skin_selection_save_service.h"
#include "meta/token_unlock_state.h"
#include "meta/unlocks/weapon_skill_unlocker_panel.h"
#include "player/weapon_skill_data.h"
#include "player/weapon_skill_data_catalog.h"
#include "run/modes/game_mode_unlock_progress.h"
#include "save/save_manager.h"
#include "skills/bonds/skill_bond_data.h"

namespace game {
namespace {

using Rescues = InRunEventPersistence;

void Note(CampGoods& goods, std::string name, bool isHad) {
    (isHad ? goods.had : goods.wanted).push_back(std::move(name));
}

void NotePeople(CampGoods& goods) {
    for (const InRunEventDefinition& event : InRunEventCatalog::All()) {
        const std::string& id = event.NpcId;
        Note(goods, id, CampNpcController::Find(id) && Rescues::IsCampIntroductionCompleted(id));
        if (CampNpcFunctionUnlockCatalog::RequiresPayment(id))
            Note(goods, id + "'s facility", Rescues::IsNpcFunctionUnlocked(id));
    }
    Note(goods, "AssistantRobot", Rescues::LoadPermanentState().AssistantRobotDialogueStage > 0);
    Note(goods, "AssistantRobot's box", Rescues::IsAssistantRobotBoxInteractionUnlocked());
}

// A weapon is had when it lies on an altar.
void NoteArmory(CampGoods& goods) {
    for (const WeaponStand* altar : WeaponStand::GetOrderedStands())
        if (altar->RequiresRepair()) Note(goods, altar->AltarId() + " altar", altar->IsRepaired());
    for (const Ref<WeaponDataSO>& weapon : LoadAll<WeaponDataSO>("SO/Weapons")) {
        const WeaponStand* altar = WeaponStand::FindAssignedStandWithoutRefresh(weapon->ID);
        Note(goods, weapon->ID, altar && altar->IsAvailable());
    }
}

void NoteItems(CampGoods& goods, const RunProgressInputs& inputs) {
    const auto note = [&](const auto& record) {
        if (record->UnlockCost > 0) Note(goods, record->ID, ListHolds(inputs.UnlockedItems(), record->ID));
    };
    for (const auto& [id, tower] : GameBlackBoard::TowersSO) note(tower);
    for (const auto& [id, gene] : GameBlackBoard::GenesSO) note(gene);
    for (const Ref<SkillBondDataSO>& bond : SkillBondDataCatalog::GetAllSkillBondDatas()) note(bond);
    for (const Ref<SkillDataSO>& skill : LoadAll<SkillDataSO>("SO/Skill"))
        if (skill->ID.ends_with("Token"))
            Note(goods, skill->ID, TokenUnlockState::IsTokenUnlocked(skill->ID));
}

void NoteLevels(CampGoods& goods, const RunProgressInputs& inputs) {
    std::map<std::string, std::int32_t> levels;
    if (const auto* saved = inputs.MetaProgressLevels())
        for (const MetaProgressLevelSaveEntry& entry : *saved) levels[entry.ID] = entry.Level;
    const auto note = [&](const std::string& id, std::int32_t highest) {
        for (std::int32_t level = 1; level <= highest; ++level)
            Note(goods, Format("{0} {1}", id, level), levels[id] >= level);
    };
    for (const Ref<MetaProgressDataSO>& upgrade : GameBlackBoard::Instance()->GetAllMetaProgress())
        note(upgrade->ID, upgrade->GetMaxLevel());
    for (const Ref<WeaponSkillDataSO>& skill : WeaponSkillDataCatalog::GetAllSkillData())
        if (WeaponSkillUnlockerPanel::ShouldDisplaySkill(skill.Get()))
            note(skill->ID, WeaponSkillDataSO::MaxLevel);
}

// The teleporter opens them to whoever comes far enough in endless play.
void NoteModes(CampGoods& goods) {
    const GameModeUnlockProgress progress = GameModeUnlockProgress::Load();
    for (const EGameMode mode : {EGameMode::NoConnector, EGameMode::Survivor, EGameMode::Pure})
        Note(goods, EnumName(mode), progress.IsUnlocked(mode));
}

}  // namespace

CampGoods CampGoods::OfProfile() {
    CampGoods goods;
    const RunProgressInputs& inputs = SaveManager::Instance()->MainProgress().Inputs;
    NotePeople(goods);
    NoteArmory(goods);
    NoteItems(goods, inputs);
    NoteLevels(goods, inputs);
    NoteModes(goods);
    const SceneUnlockProgress lands = SceneUnlockProgress::Load();
    for (const std::string_view land : SceneUnlockProgress::SceneIds)
        Note(goods, std::string(land), lands.IsUnlocked(land));
    for (const SkinDefinition& skin : SkinSelectionCatalog::Load()->definitions)
        Note(goods, skin.id, SkinSelectionSaveService::IsOwned(&skin));
    return goods;
}

bool CampGoods::Has(std::string_view name) const {
    return std::ranges::find(had, name) != had.end();
}

}  // namespace game
