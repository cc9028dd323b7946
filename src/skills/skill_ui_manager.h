#pragma once

#include "core/scene/singleton.h"
#include "core/vocabulary/game_mode.h"
#include "core/vocabulary/level_state.h"
#include "engine/scene/routine.h"
#include "skills/loot/loot_chest_save_data.h"

#include <set>
#include <span>

namespace game {

class SkillDataSO;
class SkillInventorySystem;
class SkillSelectionSystem;

// Stands between the run and the screens of the skills. It places the chests of a loot phase, grants what is
// chosen from them and ends the phase after the last; its events tell what the inventory holds.
class SkillUIManager : public Singleton<SkillUIManager> {
public:
    // A chest was resolved, with or without a skill.
    static Event<> OnSkillSelected;
    // The last chest of the loot phase was resolved.
    static Event<> OnAllSkillSelected;
    static Event<SkillDataSO*> OnSkillAdded;
    static Event<SkillDataSO*> OnSkillRemoved;
    // Once for each level gained.
    static Event<SkillDataSO*> OnSkillLevelUp;
    // An owned skill shows another record from now on.
    static Event<SkillDataSO*> OnSkillDisplayChanged;

    static void CallSkillAdded(SkillDataSO* skillData);
    static void CallSkillRemoved(SkillDataSO* skillData);
    static void CallSkillLevelUp(SkillDataSO* skillData);
    static void CallSkillDisplayChanged(SkillDataSO* skillData);

    game::SkillSelectionSystem* SkillSelectionSystem() const { return selection_.Get(); }
    game::SkillInventorySystem* SkillInventorySystem() const { return inventory_.Get(); }
    // With all its levels.
    void RemoveSkill(SkillDataSO* skillData);

    // ---- placing chests: where the wave's last enemy fell, or at a given place
    void SpawnSkillChest();
    void SpawnSkillChest(Vector3 position);
    void SpawnTokenChest();
    // Each call takes the next number of this loot phase.
    LootChestSeedContext BuildLootChestSeedContext(LootChestType type, LootChestSource source);
    static bool IsLootChestAllowed(EGameMode mode, bool isTokenChest);
    static bool TokenChestsAllowed();

    // ---- resolving them
    // The loot phase lasts until every id that was handed out has come back.
    std::int32_t RegisterLootChest();
    // Null leaves the chest without a choice.
    void CallSkillSelected(std::int32_t chestId, SkillDataSO* skillData);
    // A choice that needs no chest.
    void CallSkillSelected(SkillDataSO* skillData);
    void CallAllSkillsSelected(std::int32_t chestId, std::span<const Ref<SkillDataSO>> skills);
    // While it is set, gameplay input is locked and no other chest opens.
    void SetChestOpeningState(bool isOpening);
    bool IsChestOpening() const { return _isChestOpening; }

    // ---- saved runs
    std::vector<LootChestSaveData> ExportUnopenedLootChestSaveData() const;
    std::int32_t ExportNextLootChestSequence() const { return _lootChestSequence; }
    void RestoreLootChestSequence(std::int32_t nextSequence);

    void OnCreate() override;
    void OnEnable() override;
    void OnDisable() override;

private:
    void OnSwitchLevelState(LevelState state);
    void SpawnSkillChestAt(Vector3 position, LootChestSource source);
    void SpawnChestsOfRound();
    void FocusCameraOnLoot();
    void Resolve(std::int32_t chestId, std::span<const Ref<SkillDataSO>> skills, std::string_view refusal);
    void Grant(SkillDataSO& skillData);
    Routine EndLootAfterRestore();
    void EndLootWhenDone();

    Ref<game::SkillSelectionSystem> selection_;
    Ref<game::SkillInventorySystem> inventory_;
    std::set<std::int32_t> pendingLootChestIds;
    std::int32_t nextLootChestId = 0;
    bool _isChestOpening = false;
    std::int32_t _lootChestSequence = 0;
    bool hasEndedLoot_ = false;
};

}  // namespace game
