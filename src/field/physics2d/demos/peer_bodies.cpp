/*
 * Wraps a Box2D world so that scene components can own bodies in it, be moved by it and be
 * searched by overlap. A PeerBody creates its b2Body when enabled and destroys it when disabled;
 * the body's user data points back to the component. In each fixed step the world advances, free
 * bodies pass their positions to their objects, and then the stored contact news go to the
 * listeners. Carried bodies go the other way: Place writes both the object and the body.
 */
#include "field/physics2d/demos/peer_bodies.h"

#include "engine/base/numbers.h"
#include "engine/registry/register.h"
#include "engine/scene/world.h"

#include <box2d/box2d.h>

#include <algorithm>
#include <utility>

namespace game {
namespace {

b2Vec2 ToPeer(Vector2 v) {
    return {v.x, v.y};
}
Vector2 FromPeer(b2Vec2 v) {
    return {v.x, v.y};
}
// OnEnable stores this pointer and OnDisable destroys the body, so it holds for as long as the
// fixture exists.
PeerBody& OwnerOf(b2Fixture& fixture) {
    return *reinterpret_cast<PeerBody*>(fixture.GetBody()->GetUserData().pointer);
}

}  // namespace

REGISTER_TYPE(PeerBody);

// The library calls back while its world is locked, so news are kept until the step is over.
class PeerBodies::Contacts final : public b2ContactListener {
public:
    // Held as a reference rather than a plain pointer, because the body may be gone by the time
    // the news are told.
    struct News {
        Ref<PeerBody> body;
        bool isEnter;
    };
    std::vector<News> news;

    void BeginContact(b2Contact* contact) override { Note(*contact, true); }
    void EndContact(b2Contact* contact) override { Note(*contact, false); }

private:
    void Note(b2Contact& contact, bool isEnter) {
        // Both sides are told, so one contact leaves two entries.
        for (b2Fixture* fixture : {contact.GetFixtureA(), contact.GetFixtureB()})
            news.push_back({OwnerOf(*fixture), isEnter});
    }
};

// contacts_ is declared before world_, so it is created first and destroyed last: the world keeps
// a bare pointer to it.
PeerBodies::PeerBodies(World& world)
    : contacts_(std::make_unique<Contacts>()), world_(std::make_unique<b2World>(b2Vec2{0, 0})) {
    world_->SetContactListener(contacts_.get());
    // Resting bodies stay part of the simulation instead of dropping out of it.
    world_->SetAllowSleeping(false);
    world.AddToFrame(FramePlace::FixedStep, 0, [this, &world] { Step(world.Clock().FixedDelta()); });
}

// Defined here, where Contacts is complete, as the unique_ptr needs that to delete it.
PeerBodies::~PeerBodies() = default;

void PeerBodies::Step(float seconds) {
    world_->Step(seconds, 8, 3);
    for (b2Body* body = world_->GetBodyList(); body; body = body->GetNext()) {
        const auto& owner = *reinterpret_cast<PeerBody*>(body->GetUserData().pointer);
        // Static and carried bodies take their place from their object, so nothing is copied back
        // for them.
        if (owner.kind != PeerBody::Kind::Free) continue;
        class Transform& transform = owner.Transform();
        // The simulation is flat, so the object keeps its own z.
        transform.SetPosition({FromPeer(body->GetPosition()), transform.Position().z});
    }
    // The list is taken out first. A listener that disables a body can cause new EndContact calls,
    // and those land in a fresh list for the next step instead of changing the one being walked.
    for (const Contacts::News& news : std::exchange(contacts_->news, {})) {
        // An earlier listener may have disabled this body, and destroying a body ends its contacts
        // too.
        if (!news.body || !news.body->IsActiveAndEnabled()) continue;
        for (auto* listener : news.body->Object().GetAll<IPeerContactListener>())
            news.isEnter ? listener->OnPeerContactEnter() : listener->OnPeerContactExit();
    }
}

namespace {

// The library answers with enlarged boxes: each is tested exactly.
template <class Shape>
void FindTouching(const b2World& world, const Shape& shape, const b2Transform& place, LayerMask layers,
                  std::vector<Ref<PeerBody>>& found) {
    struct Callback final : b2QueryCallback {
        bool ReportFixture(b2Fixture* fixture) override {
            PeerBody& owner = OwnerOf(*fixture);
            // The layer is compared first because that is cheaper than the exact shape test.
            if (layers.Has(owner.Object().Layer()) &&
                b2TestOverlap(shape, 0, fixture->GetShape(), 0, *place, fixture->GetBody()->GetTransform()))
                found->emplace_back(owner);
            // True asks for the next candidate; false would end the search at the first one.
            return true;
        }
        const Shape* shape;
        const b2Transform* place;
        LayerMask layers;
        std::vector<Ref<PeerBody>>* found;
    } callback;
    callback.shape = &shape;
    callback.place = &place;
    callback.layers = layers;
    callback.found = &found;
    found.clear();
    b2AABB area;
    shape.ComputeAABB(&area, place, 0);
    world.QueryAABB(&callback, area);
}

}  // namespace

void PeerBodies::OverlapCircle(Vector2 center, float radius, LayerMask layers,
                               std::vector<Ref<PeerBody>>& found) const {
    b2CircleShape circle;
    circle.m_radius = radius;
    FindTouching(*world_, circle, b2Transform(ToPeer(center), b2Rot(0)), layers, found);
}

void PeerBodies::OverlapBox(Vector2 center, Vector2 size, float degrees, LayerMask layers,
                            std::vector<Ref<PeerBody>>& found) const {
    b2PolygonShape box;
    // Box2D takes half extents: a size of 2 by 1 becomes 1 and 0.5.
    box.SetAsBox(size.x / 2, size.y / 2);
    FindTouching(*world_, box, b2Transform(ToPeer(center), b2Rot(degrees * kDegreesToRadians)), layers,
                 found);
}

void PeerBody::OnEnable() {
    b2BodyDef definition;
    // The library lets only dynamic bodies meet others, so carried ones are dynamic too; there is no gravity.
    definition.type = kind == Kind::Static ? b2_staticBody : b2_dynamicBody;
    // Hits change the speed but never turn the body; its angle changes through Place.
    definition.fixedRotation = true;
    definition.position = ToPeer(Transform().Position().XY());
    definition.angle = Transform().Angle() * kDegreesToRadians;
    definition.linearVelocity = ToPeer(startVelocity_);
    definition.userData.pointer = reinterpret_cast<std::uintptr_t>(this);
    body_ = World().Module<PeerBodies>().world_->CreateBody(&definition);

    b2CircleShape circle;
    circle.m_radius = radius;
    b2PolygonShape box;
    if (radius <= 0) box.SetAsBox(size.x / 2, size.y / 2);
    b2FixtureDef fixture;
    fixture.shape = radius > 0 ? static_cast<b2Shape*>(&circle) : &box;
    // Box2D works out the mass as density times area, so dividing by the area gives the wanted
    // mass. A 2 by 1 box of mass 3 gets density 1.5.
    fixture.density = mass / (radius > 0 ? kPi * radius * radius : size.x * size.y);
    fixture.isSensor = isTrigger;
    fixture.restitution = bounciness;
    fixture.friction = friction;
    // It has room for 16 layers, which covers all that can touch anything here.
    fixture.filter.categoryBits = static_cast<std::uint16_t>(1u << Object().Layer());
    // Two bodies meet when each one's mask contains the other's category, so both sides have to
    // agree.
    fixture.filter.maskBits = static_cast<std::uint16_t>(mask.bits);
    body_->CreateFixture(&fixture);
}

void PeerBody::OnDisable() {
    if (!body_) return;
    // Read while the body still exists, so that enabling it again resumes with the same speed.
    startVelocity_ = LinearVelocity();
    World().Module<PeerBodies>().world_->DestroyBody(std::exchange(body_, nullptr));
}

Vector2 PeerBody::LinearVelocity() const {
    return body_ ? FromPeer(body_->GetLinearVelocity()) : startVelocity_;
}

void PeerBody::SetLinearVelocity(Vector2 velocity) {
    // Remembered even without a body, so a speed set before enabling is used at creation.
    startVelocity_ = velocity;
    if (body_) body_->SetLinearVelocity(ToPeer(velocity));
}

void PeerBody::Place(Vector2 position, float degrees) {
    class Transform& transform = Transform();
    transform.SetPosition({position, transform.Position().z});
    transform.SetAngle(degrees);
    if (body_) body_->SetTransform(ToPeer(position), degrees * kDegreesToRadians);
}

}  // namespace game
