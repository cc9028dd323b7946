#pragma once

#include "core/prelude.h"
#include "engine/base/color.h"
#include "engine/base/event.h"

#include <string_view>

namespace engine {
class Material;
class SceneObject;
class SpriteRenderer;
}  // namespace engine

namespace game {

class IDamageable;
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

// A ghost is no target for enemies and takes no damage from them; in combat everybody walks through it. The
// player's shots and the princess still touch it.
class CoatingGhostBody : public Receiver {
public:
    explicit CoatingGhostBody(SceneObject& owner);
    void Dispose();

private:
    void SetGhost(bool isGhost);

    Ref<SceneObject> owner_;
    SubscriptionBag events_;
    // As traps are.
    bool originallyGhosted_;
};

}  // namespace game
