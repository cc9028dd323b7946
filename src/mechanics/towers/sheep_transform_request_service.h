#pragma once

#include "combat/ability_system/damage/gameplay_source.h"
#include "mechanics/towers/pending_sheep_transform_queue.h"

namespace game {

class SheepReplacementService;

// Accepts transforms, and carries them out a frame later, when no hit is holding on to the enemy any more.
class SheepTransformRequestService {
public:
    using ResolveSource = std::function<GameplaySource(TowerBase* tower, SceneObject* fallback)>;

    SheepTransformRequestService(SheepRuntimeService& runtime, ResolveSource resolveSource)
        : runtime_(runtime), resolveSource_(std::move(resolveSource)) {}

    bool CanStart(EnemyBase* enemy, bool rollDifficultyResistance) const;
    // An empty id means "Sheep".
    bool Begin(EnemyBase* enemy, TowerBase* sourceTower, std::string_view sheepEnemyId,
               std::function<void(EnemyBase*)> onTransformed = {},
               std::optional<BombSheepSnapshot> bombConfig = {});
    void Tick(std::int32_t frame, SheepReplacementService& replacement);

private:
    SheepRuntimeService& runtime_;
    ResolveSource resolveSource_;
};

}  // namespace game
