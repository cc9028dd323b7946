#pragma once

#include "combat/unit_state/persistence/unit_snapshot.h"

namespace game {

struct DragonSkillUsageSaveRecord {
    std::string SkillId;
    std::int32_t UsedCount = 0;
};

// A tower or gene that fell in combat, as the dragon can bring it back.
struct DragonDestroyedItemRecord {
    std::string ItemId;
    // Weapons come back first.
    bool IsWeapon = false;
    std::int32_t RotationTimes = 0;
    std::int32_t MaximumHealth = 1;
    float Reward = 0;
    std::optional<UnitPersistentSnapshot> Snapshot;
};

// What a saved run holds of the dragon's skills.
struct DragonSkillRunState {
    std::vector<DragonSkillUsageSaveRecord> Usage;
    std::vector<DragonDestroyedItemRecord> DestroyedItems;
    bool GamblePending = false;
    bool DragonforgePending = false;
    bool GreatHaulPending = false;
    std::int32_t WaveRound = -1;
    std::int32_t WaveUsedCount = 0;
    // Files hold it; it is always 0.
    float RemainingCooldown = 0;
};

}  // namespace game
