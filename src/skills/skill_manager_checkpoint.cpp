// What a saved run holds of the skills: their levels, and the progress that levels do not restore.

#include "engine/base/cleanup_batch.h"
#include "engine/base/format.h"
#include "field/entities/entity_with_data.h"
#include "player/weapon_skill_data_catalog.h"
#include "player/weapon_skill_jack.h"
#include "player/weapon_skill_reward_catalog.h"
#include "skills/bonds/skill_bond_combat_effects.h"
#include "skills/bonds/skill_bond_runtime_service.h"
#include "skills/hud/skill_inventory_system.h"
#include "skills/new_meta_skill_helpers.h"
#include "skills/skill_data_manager.h"
#include "skills/skill_manager.h"
#include "skills/skill_registry.h"
#include "skills/skill_ui_manager.h"

#include <algorithm>

namespace game {
namespace {

bool IsValidProgress(std::string_view key, std::int32_t value) {
    // Outside a fight, where every checkpoint is taken, the bounty has no round: the smallest number says so.
    if (key == SkillBondCombatEffects::BountyKillRoundStateKey)
        return value >= -1 || value == std::numeric_limits<std::int32_t>::min();
    if (value < 0) return false;
    if (key == WeaponSkill_Jack::CheckpointKey ||
        key == SkillBondCombatEffects::BountyKillCoinCountStateKey ||
        key.starts_with(SkillBondCombatEffects::TwinFireworksStatePrefix))
        return true;
    const SkillDataSO* data = SkillDataManager::GetPersistentSkillData(key);
    return data && SkillRegistry::HasProgress(data->SkillClassName);
}

}  // namespace

SkillNumbers SkillManager::GetSkillIdAndLevel() const {
    SkillNumbers levels;
    for (const auto& skill : roster_->all) {
        const SkillDataSO* data = skill->SkillData();
        if (!WeaponSkillDataCatalog::IsWeaponSkillId(data->ID) || WeaponSkillRewardCatalog::IsReward(data))
            levels.InsertOrAssign(data->ID, skill->Stack());
    }
    return levels;
}

SkillNumbers SkillManager::GetSkillRuntimeStates() const {
    SkillNumbers progress;
    for (const auto& skill : roster_->all)
        if (const auto* counter = dynamic_cast<const ICheckpointSkillProgress*>(skill.get()))
            if (counter->HasCheckpointProgress())
                progress.InsertOrAssign(skill->SkillData()->ID, counter->CheckpointProgress());
    if (const ICheckpointSkillProgress* jack = NewMetaSkillHelpers::CarriedWeaponJack())
        progress.InsertOrAssign(std::string(WeaponSkill_Jack::CheckpointKey), jack->CheckpointProgress());
    SkillBondCombatEffects::ExportRuntimeStates(progress);
    return progress;
}

void SkillManager::ValidateSkillRuntimeState(std::string_view key, std::int32_t value) {
    if (!IsValidProgress(key, value)) ThrowInvalidOperation(Format("本局技能进度无效：{0}={1}", key, value));
}

void SkillManager::RestoreSkillRuntimeStates(const SkillNumbers& progressMap) {
    if (progressMap.empty()) return;
    for (const auto& [key, value] : progressMap) {
        ValidateSkillRuntimeState(key, value);
        auto* counter = key == WeaponSkill_Jack::CheckpointKey
                            ? NewMetaSkillHelpers::CarriedWeaponJack()
                            : dynamic_cast<ICheckpointSkillProgress*>(FindSkillById(key));
        if (counter) counter->SetCheckpointProgress(value);
    }
    SkillBondCombatEffects::RestoreRuntimeStates(progressMap);
}

// Each skill takes the same way in as one from a chest: the inventory makes its slot and announces it, and
// then each of its further levels.
void SkillManager::LoadSkillsFromDict(const SkillNumbers& skillMap) {
    ClearAllSkills();
    SkillInventorySystem& inventory = *Ref(Ref(SkillUIManager::Instance())->SkillInventorySystem());
    for (const auto& [id, savedLevel] : skillMap) {
        if (WeaponSkillDataCatalog::IsWeaponSkillId(id) && !WeaponSkillRewardCatalog::Get(id)) continue;
        SkillDataSO* data = SkillDataManager()->GetSkillData(id);
        if (!data) {
            GameLog::LogError("无法加载技能，找不到技能数据: " + id);
            continue;
        }
        const std::int32_t level = std::clamp(savedLevel, 1, SkillInventorySystem::kHighestLevel);
        GameLog::LogFormat("加载技能: {0} 等级: {1}", id, level);
        inventory.AddSkillItem(data, level);
        if (Skill* skill = FindSkill(data)) skill->MarkAsLoadedFromSave();
    }
}

void SkillManager::ClearAllSkills() {
    CombatCleanupBatch batch;
    batch.Run([&] { CleanupAllSkills(); });
    if (SkillUIManager* ui = SkillUIManager::TryGetExisting())
        for (const auto& skill : GetAllSkills()) batch.Run([&] { ui->RemoveSkill(skill->SkillData()); });
    activeSkills_.clear();
    passiveSkills_.clear();
    RebuildRoster();
    batch.Run(&SkillBondRuntimeService::Cleanup);
    ResetAllGlobalEffects();
    batch.ThrowIfFailed();
}

void SkillManager::NotifyRuntimeUnitRestored(EntityWithData* unit) {
    if (!unit || !unit->CombatEntity().IsValid()) return;
    const Ref<EntityWithData> restored = unit;
    const EntityHandle entity = unit->CombatEntity();
    for (const auto& skill : GetAllSkills()) {
        if (!restored || restored->CombatEntity() != entity) return;
        if (auto* handler = dynamic_cast<IRuntimeUnitRestoredHandler*>(skill.get()))
            handler->OnRuntimeUnitRestored(unit);
    }
}

}  // namespace game
