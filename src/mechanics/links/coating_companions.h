#pragma once

#include "core/prelude.h"
#include "engine/base/color.h"
#include "engine/base/event.h"
#include "engine/scene/layers.h"

#include <string_view>
#include <vector>

namespace engine {
class Material;
class SceneObject;
class SpriteRenderer;
}  // namespace engine

namespace game {

class IDamageable;
class LightCollider2D;
class LightCompositeCollider2D;
class TowerBase;

// Shows a coating: a copy of the unit's picture in the coating's material, just in front of it. It wears off
// as the unit loses health.
class CoatingOverlayView {
public:
    CoatingOverlayView(SceneObject& owner, std::string_view coatingId);
    void Tick(float seconds);
    // It fades, and goes by itself.
    void Dispose();
    // At once.
    void Remove() { LieOn(nullptr); }

private:
    void LieOn(SpriteRenderer* picture);

    Ref<SceneObject> owner_;
    Ref<TowerBase> tower_;
    Ref<SpriteRenderer> main_, overlay_;
    Ref<IDamageable> damageable_;
    Ref<Material> material_;
    Color color_ = Color::White();
    // Where the gleam of an alloy is, from 0 to 1; empty for other coatings.
    std::optional<float> shine_;
};

// A ghost is no target for enemies and takes no damage from them; in combat they walk through it.
class CoatingGhostBody : public Receiver {
public:
    explicit CoatingGhostBody(SceneObject& owner);
    void SetGhost(bool isGhost);
    void Dispose();

private:
    struct Composite {
        Ref<LightCompositeCollider2D> collider;
        LayerMask mask;
        bool isTrigger, isActive;
    };
    struct Plain {
        Ref<LightCollider2D> collider;
        bool isTrigger;
    };

    Ref<SceneObject> owner_;
    std::vector<Composite> composites_;
    std::vector<Plain> bodies_;
    SubscriptionBag events_;
    bool originallyGhosted_;
};

}  // namespace game
