#pragma once

#include "mechanics/towers/pending_sheep_transform_queue.h"

namespace game {

// Puts a sheep in the place of an enemy, which leaves the field without dying.
class SheepReplacementService {
public:
    explicit SheepReplacementService(SheepRuntimeService& runtime) : runtime_(runtime) {}

    // Removes the pending effect. True when the enemy may still be replaced.
    bool ReleasePending(const PendingSheepTransformRegistration& registration) const;
    void CompletePending(const PendingSheepTransformRegistration& registration);
    // Null when the enemy stays.
    EnemyBase* Transform(EnemyBase* enemy, const std::string& sheepEnemyId,
                         const std::function<void(EnemyBase*)>& onTransformed,
                         const std::optional<BombSheepSnapshot>& bombConfig);

private:
    SheepRuntimeService& runtime_;
};

}  // namespace game
