#pragma once

#include "engine/base/ref.h"
#include "field/physics2d/world/collider_data.h"

namespace game {

enum class LightContactPhase { Enter, Stay, Exit };

class ColliderRegistry;
class ColliderSource;

// A contact as one of its two colliders sees it.
struct LightContactView {
    engine::Ref<ColliderSource> Other;
    // From this collider toward the other.
    Vector2 Normal;
    Vector2 ContactPoint;
    float Penetration = 0;
};

// What the physics world knows of a collider. The collider components implement it, together with
// engine::Tracked; whoever is registered must leave the registry before it dies.
class ColliderSource {
public:
    virtual std::int32_t ColliderId() const = 0;
    virtual bool IsActiveAndEnabled() const = 0;
    virtual bool IsStatic() const = 0;
    virtual std::int32_t Layer() const = 0;
    // Where the collider stands now: its transform, or its body's pose. False while it is switched off.
    virtual bool TryReadPose(LightColliderTransformData& pose) = 0;

    virtual void SyncRuntimeState(const LightColliderTransformData& pose) = 0;
    virtual LightColliderSnapshot CreateSnapshot() const = 0;
    virtual bool HasCollisionListeners() const = 0;
    // Whether telling it of such a contact reaches anybody. In a crowd thousands of contacts last from step
    // to step, and hardly anybody wants to hear that.
    virtual bool ListensTo(LightContactPhase phase) const = 0;

    virtual void Dispatch(LightContactPhase phase, const LightContactView& contact) = 0;

    // The place in the registry; changes when other colliders leave. −1 = not registered.
    std::int32_t RuntimeIndex() const { return place_.index; }

protected:
    ~ColliderSource() = default;

private:
    friend class ColliderRegistry;
    // With two physics systems at once, the one that registered last.
    struct Place {
        const ColliderRegistry* registry = nullptr;
        std::int32_t index = -1;
    } place_;
};

}  // namespace game
