#include "field/physics2d/demos/collider_listeners.h"

#include "engine/registry/register.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/world.h"
#include "field/physics2d/light_physics_system.h"

#include <algorithm>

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
            return other && other.Get() != own && other->IsActiveAndEnabled() &&
                   own->CanCollideWith(other.Get());
        })));
}

void LightPhysicsBenchmarkEngineOverlapListener::SetSource(PeerBody* source, LayerMask targets) {
    source_ = source;
    targets_ = targets;
}

bool LightPhysicsBenchmarkEngineOverlapListener::IsQueryReady() const {
    return IsActiveAndEnabled() && source_;
}

void LightPhysicsBenchmarkEngineOverlapListener::OnUpdate() {
    if (!IsQueryReady()) return SetCount(0);
    const PeerBodies& bodies = World().Module<PeerBodies>();
    const Vector2 center = Transform().Position().XY();
    if (source_->radius > 0)
        bodies.OverlapCircle(center, source_->radius, targets_, found_);
    else
        bodies.OverlapBox(center, source_->size, Transform().Angle(), targets_, found_);
    SetCount(static_cast<int>(std::count_if(found_.begin(), found_.end(), [&](const Ref<PeerBody>& other) {
        return other && other.Get() != source_.Get() && other->IsActiveAndEnabled();
    })));
}

}  // namespace game
