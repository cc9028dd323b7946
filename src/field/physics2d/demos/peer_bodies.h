#pragma once

#include "core/prelude.h"
#include "engine/base/vector.h"
#include "engine/scene/component.h"
#include "engine/scene/layers.h"

#include <memory>
#include <vector>

class b2Body;
class b2World;

namespace game {

class PeerBody;

// Hears when its object's peer body touches another and leaves it, after the step.
class IPeerContactListener {
public:
    virtual void OnPeerContactEnter() = 0;
    virtual void OnPeerContactExit() = 0;

protected:
    ~IPeerContactListener() = default;
};

// Box2D, the general physics that the light world is compared with, as far as the benchmark scenes need it:
// world.Module<PeerBodies>(). Nothing of the game uses it.
class PeerBodies {
public:
    explicit PeerBodies(World& world);
    ~PeerBodies();

    // Bodies of these layers whose shapes touch the circle or box; the list is cleared first.
    void OverlapCircle(Vector2 center, float radius, LayerMask layers,
                       std::vector<Ref<PeerBody>>& found) const;
    void OverlapBox(Vector2 center, Vector2 size, float degrees, LayerMask layers,
                    std::vector<Ref<PeerBody>>& found) const;

private:
    friend class PeerBody;
    class Contacts;
    void Step(float seconds);

    std::unique_ptr<Contacts> contacts_;
    std::unique_ptr<b2World> world_;
};

// One body with one shape. Fill the settings before it wakes up.
class PeerBody final : public Component {
public:
    enum class Kind {
        Static,
        // Moved by hand: see Place.
        Carried,
        // Moved by its speed and by those it hits.
        Free,
    };
    Kind kind = Kind::Carried;
    // A box of this size, or a circle when there is a radius.
    Vector2 size;
    float radius = 0;
    // Only tells of contacts.
    bool isTrigger = false;
    LayerMask mask = LayerMask::All();
    float mass = 1;
    float bounciness = 0;
    float friction = 0;

    Vector2 LinearVelocity() const;
    void SetLinearVelocity(Vector2 velocity);
    // Moves the body and its object.
    void Place(Vector2 position, float degrees);

    void OnEnable() override;
    void OnDisable() override;

private:
    friend class PeerBodies;
    b2Body* body_ = nullptr;
    Vector2 startVelocity_;
};

}  // namespace game
