#pragma once

#include "core/scene/singleton.h"
#include "run/difficulty/run_difficulty_state.h"

namespace game {

class DifficultyProfile;
class IDifficultyEnemy;
class RoundRuntimeData;
struct RunDifficultySnapshot;

// The difficulty of the run that is being played.
class DifficultyManager : public Singleton<DifficultyManager> {
public:
    // UNBUILT: must give the run's snapshot; null before a run has begun.
    const RunDifficultySnapshot* CurrentSnapshot() const { return nullptr; }
    // UNBUILT: must let every active modifier rewrite the round's snapshot.
    std::shared_ptr<RoundRuntimeData> BuildRoundRuntimeData(std::shared_ptr<RoundRuntimeData> round) {
        return round;
    }
    // UNBUILT: must take back the bonuses that modifiers gave the enemy when it was spawned.
    static void ClearEnemySpawnAttributeSources(IDifficultyEnemy* /*enemy*/) {}
    // UNBUILT: must take the enemies' resistance off the damage.
    double ModifyIncomingEnemyDamage(double amount) const { return amount; }
    // UNBUILT: both must roll the enemies' resistance against being executed.
    bool TryRollEnemyExecuteResist(IDifficultyEnemy* /*enemy*/, std::string_view /*action*/) { return false; }
    bool ShouldIgnoreSheepTransform(IDifficultyEnemy* /*enemy*/) { return false; }
    // UNBUILT: both must read the modifiers that the player has chosen.
    std::vector<DifficultyModifierSnapshotEntry> GetActiveModifiersInCurrentSelectionById(
        std::string_view /*id*/) const {
        return {};
    }
    float GetResolvedValueInCurrentSelection(std::string_view /*id*/) const { return 0; }
    // UNBUILT: must take up the difficulty of a restored run.
    void Init(bool /*force*/) {}
    // UNBUILT: must fix the difficulty of a new run.
    void BeginRun(std::int32_t /*seed*/) {}
    // UNBUILT: must apply the modifiers of the shop.
    void NotifyEnterShop() {}
    // UNBUILT: must end them.
    void NotifyExitShop() {}
    // UNBUILT: must apply the modifiers to the units on the field.
    void RefreshLiveDifficultyEffects() {}
    // UNBUILT: must answer the tiers and modifiers.
    const DifficultyProfile* Profile() const { return nullptr; }
};

}  // namespace game
