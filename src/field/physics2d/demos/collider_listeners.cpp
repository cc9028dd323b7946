/*
 * Recolours a sprite by how many other colliders its actor touches, on either of two physics
 * systems. Each overlap listener searches anew in OnUpdate, filters the results and hands their
 * number to SetCount, which stores it and picks the colour. Configure has to supply the renderer
 * and SetSource the collider first: without a source the count is zero, and without a renderer
 * only the number is kept.
 */
#include "field/physics2d/demos/collider_listeners.h"

#include "engine/bodies/bodies.h"
#include "engine/registry/register.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/world.h"
#include "field/physics2d/light_physics_system.h"

#include <algorithm>
#include <cmath>

namespace game {

REGISTER_TYPE(LightPhysicsBenchmarkLightCollisionListener);
REGISTER_TYPE(LightPhysicsBenchmarkLightOverlapListener);
REGISTER_TYPE(LightPhysicsBenchmarkEngineTriggerListener);
REGISTER_TYPE(LightPhysicsBenchmarkEngineOverlapListener);

void LightPhysicsBenchmarkTint::Configure(SpriteRenderer* renderer, const Color& normal,
                                          const Color& colliding) {
    renderer_ = renderer;
    normalColor_ = normal;
    collidingColor_ = colliding;
    SetCount(0);
}

void LightPhysicsBenchmarkTint::SetCount(int count) {
    // A leave event can come after OnDisable has already set the count to 0. Without the clamp it
    // would become -1, and the next contact would only bring it back to 0 and show no tint.
    count_ = std::max(count, 0);
    if (renderer_) renderer_->SetColor(count_ < 1 ? normalColor_ : collidingColor_);
}

void LightPhysicsBenchmarkLightOverlapListener::SetSource(LightPhysicsSystem* system, LightCollider2D* source,
                                                          LayerMask targets) {
    system_ = system;
    source_ = source;
    targets_ = targets;
}

bool LightPhysicsBenchmarkLightOverlapListener::IsQueryReady() const {
    return IsActiveAndEnabled() && system_ && source_;
}

void LightPhysicsBenchmarkLightOverlapListener::OnUpdate() {
    // A search that can't run counts as nothing found, so an old number and its tint don't linger.
    if (!IsQueryReady()) return SetCount(0);
    source_->RefreshWorldShape();
    // All actors of a frame share one view: only the first search brings it up to date.
    LightPhysicsQueries& queries = system_->Queries().BeginBatch();
    if (const auto* circle = dynamic_cast<const LightCircleCollider2D*>(source_.Get()))
        queries.OverlapCircle(circle->WorldCenter(), circle->WorldRadius(), targets_, found_);
    else if (const auto* box = dynamic_cast<const LightBoxCollider2D*>(source_.Get()))
        queries.OverlapBox(box->WorldCenter(), box->WorldSize(), Transform().Angle(), targets_, found_);
    const LightCollider2D* own = source_.Get();
    SetCount(
        static_cast<int>(std::count_if(found_.begin(), found_.end(), [&](const Ref<LightCollider2D>& other) {
            // The search covers the source's own place and may return the source, which mustn't
            // count as its own neighbour. With itself, one disabled and one matching collider
            // found, the count is 1.
            return other && other.Get() != own && other->IsActiveAndEnabled() &&
                   own->CanCollideWith(other.Get());
        })));
}

void LightPhysicsBenchmarkEngineOverlapListener::SetSource(Collider* source, LayerMask targets) {
    source_ = source;
    targets_ = targets;
}

bool LightPhysicsBenchmarkEngineOverlapListener::IsQueryReady() const {
    return IsActiveAndEnabled() && source_;
}

void LightPhysicsBenchmarkEngineOverlapListener::OnUpdate() {
    if (!IsQueryReady()) return SetCount(0);
    Bodies& bodies = World().Module<Bodies>();
    const Vector2 center = Transform().PointToWorld(source_->Offset()).XY();
    // A mirrored actor has a negative scale, hence the absolute values below. Under a scale of (2,
    // -3) a radius of 0.5 becomes 1.5 by the larger axis, and a 1 by 1 box becomes 2 by 3.
    const Vector3 scale = Transform().WorldScale();
    if (const auto* circle = dynamic_cast<const CircleCollider*>(source_.Get()))
        bodies.OverlapCircle(center, circle->Radius() * std::max(std::fabs(scale.x), std::fabs(scale.y)),
                             found_, targets_);
    else if (const auto* box = dynamic_cast<const BoxCollider*>(source_.Get()))
        bodies.OverlapBox(center, {std::fabs(scale.x * box->Size().x), std::fabs(scale.y * box->Size().y)},
                          Transform().Angle(), found_, targets_);
    SetCount(static_cast<int>(std::count_if(found_.begin(), found_.end(), [&](const Collider* other) {
        return other != source_.Get() && other->IsActiveAndEnabled();
    })));
}

}  // namespace game
