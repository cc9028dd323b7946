#pragma once

#include <vector>

#include "core/prelude.h"
#include "engine/base/event.h"

namespace engine {
class SpriteRenderer;
}

namespace game {

class DetectTargetCompBase;
class LightCollider2D;
class LightCompositeCollider2D;
class TowerBase;
struct DamageInfo;

// Makes a tower lie low as a trap: it doesn't shoot, nobody aims at it or hurts it, and in combat enemies
// walk over it. Dispose gives back all that it changed.
class TrapBodyState {
public:
    explicit TrapBodyState(TowerBase& tower);
    TrapBodyState(const TrapBodyState&) = delete;

    void EnsureUntargetable() const;
    // The colliders that enemies must touch, found anew when one of them is gone.
    const std::vector<Ref<LightCollider2D>>& RefreshTouchColliders();
    void Dispose();

private:
    template <class Part, class Setting>
    using Captured = std::vector<std::pair<Ref<Part>, Setting>>;
    struct CompositeSettings {
        bool isTrigger = false, areCollidersActive = false;
    };

    bool AllowSelfDamage(const DamageInfo& hit) const;
    void OnLevelState(bool isCombat);
    void SetCombat(bool isCombat);

    Ref<TowerBase> tower_;
    Ref<SceneObject> object_;
    Captured<LightCompositeCollider2D, CompositeSettings> composites_;
    Captured<LightCollider2D, bool> colliders_;
    Captured<DetectTargetCompBase, bool> detectors_;
    Captured<SpriteRenderer, std::int32_t> renderers_;
    std::vector<Ref<LightCollider2D>> touchColliders_;
    SubscriptionBag subscriptions_;
};

}  // namespace game
