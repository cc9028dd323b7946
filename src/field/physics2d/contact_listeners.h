#pragma once

#include "core/prelude.h"
#include "engine/base/ref.h"
#include "engine/base/vector.h"

namespace game {

class LightCollider2D;

// A contact as one of its two colliders sees it.
struct LightCollisionInfo {
    Ref<LightCollider2D> Self;
    // In an exit it may be switched off or gone.
    Ref<LightCollider2D> Other;
    // Unit length, from Self toward Other.
    Vector2 Normal;
    Vector2 ContactPoint;
    float Penetration = 0;
};

// Components beside a collider hear of its contacts by implementing any of these. Whoever adds such a
// component later calls LightCollider2D::RefreshListenerCache.
class ILightCollisionEnterListener2D {
public:
    virtual void OnLightCollisionEnter(const LightCollisionInfo& info) = 0;

protected:
    ~ILightCollisionEnterListener2D() = default;
};

// In each physics step after the one that reported the enter.
class ILightCollisionStayListener2D {
public:
    virtual void OnLightCollisionStay(const LightCollisionInfo& info) = 0;

protected:
    ~ILightCollisionStayListener2D() = default;
};

// The info is that of the last step in which the two touched.
class ILightCollisionExitListener2D {
public:
    virtual void OnLightCollisionExit(const LightCollisionInfo& info) = 0;

protected:
    ~ILightCollisionExitListener2D() = default;
};

}  // namespace game
