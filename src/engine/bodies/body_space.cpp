/*
 * Carries bodies and colliders into a Box2D world and the results back out. Attach makes fixtures
 * from a collider's shapes, and their user data leads from a contact or query back to the
 * collider. Around a step the order is Prepare, Step, Read: Prepare hands over settings and
 * velocities, Step simulates and gathers the meetings, and Read fetches the pose and ends a
 * requested move. The mass is worked out only when builtMass_ differs from the wanted one, so
 * whatever spoils the mass sets that field to 0.
 */
#include "engine/bodies/body_space.h"

#include "engine/bodies/bodies.h"

#include <box2d/box2d.h>

#include <algorithm>
#include <cmath>
#include <numbers>

namespace engine {
namespace {

const b2Vec2 kGravity{0, -9.81f};
// With fewer a heap of sixty never lies still.
constexpr int kVelocityRounds = 20, kPositionRounds = 10;
// Degrees times this are radians, and dividing by it goes back: the game's fields hold degrees,
// the library wants radians.
constexpr float kRadians = std::numbers::pi_v<float> / 180;
// The library cuts longer ways within one step.
constexpr float kLongestStep = 0.99f * b2_maxTranslation, kWidestTurn = 0.99f * b2_maxRotation;

b2Vec2 ToBox(Vector2 v) {
    return {v.x, v.y};
}
Vector2 FromBox(const b2Vec2& v) {
    return {v.x, v.y};
}

// Undoes the cast made in Attach. The pointer is a plain address, so a collider must be detached
// before it goes away.
Collider* ColliderOf(b2Fixture* fixture) {
    return reinterpret_cast<Collider*>(fixture->GetUserData().pointer);
}

// Both sides must agree: if a accepts b's layer but b doesn't accept a's, they don't touch.
bool MayTouch(const Collider& a, const Collider& b) {
    return a.contactLayers.Has(b.Object().Layer()) && b.contactLayers.Has(a.Object().Layer());
}

// Filled by hand: the library's own function drops corners that lie close together, and makes a unit box of
// what is left of a small form.
b2PolygonShape PolygonOf(const ConvexShape& shape) {
    b2PolygonShape polygon;
    polygon.m_count = shape.count;
    for (int i = 0; i < shape.count; ++i) {
        const Vector2 a = shape.corners[static_cast<std::size_t>(i)];
        // The remainder leads from the last corner back to the first and closes the outline.
        const Vector2 way = shape.corners[static_cast<std::size_t>((i + 1) % shape.count)] - a;
        polygon.m_vertices[i] = ToBox(a);
        // Points outwards when the corners run counterclockwise: a lower side with way {1, 0} gets
        // the normal {0, -1}. Neighbouring corners must differ, as the length of the side divides
        // here.
        polygon.m_normals[i] = ToBox(Vector2{way.y, -way.x} / way.Length());
    }
    polygon.m_centroid = ToBox(MassOf({&shape, 1}).center);
    return polygon;
}

Meeting MeetingOf(b2Contact& contact) {
    Meeting meeting{
        ColliderOf(contact.GetFixtureA()), ColliderOf(contact.GetFixtureB()), false, false, 0, {}};
    meeting.isTrigger = meeting.a->IsTrigger() || meeting.b->IsTrigger();
    // The library computes no contact points for sensors, so the count stays 0.
    if (meeting.isTrigger) return meeting;
    b2WorldManifold manifold;
    contact.GetWorldManifold(&manifold);
    // The world manifold doesn't say how many of its points are filled; the local one does. Its
    // normal goes from fixture A to B, which is the order of a and b in the meeting.
    meeting.pointCount = contact.GetManifold()->pointCount;
    for (int i = 0; i < meeting.pointCount; ++i)
        meeting.points[i] = {FromBox(manifold.points[i]), FromBox(manifold.normal)};
    return meeting;
}

}  // namespace

// Hears from the library in the middle of a step, while the world is locked, so it only notes
// meetings down and switches contacts off.
class BodySpace::Listener final : public b2ContactListener {
public:
    // Two that touch and part within one step are found only here.
    void BeginContact(b2Contact* contact) override {
        // Pairs with a trigger are gathered by Step from the contact list instead.
        if (contact->GetFixtureA()->IsSensor() || contact->GetFixtureB()->IsSensor()) return;
        Meeting meeting = MeetingOf(*contact);
        meeting.isBrief = true;
        if (MayTouch(*meeting.a, *meeting.b)) begun.push_back(meeting);
    }
    // Layers may change at any time, so they are asked here and not when the library pairs two up.
    void PreSolve(b2Contact* contact, const b2Manifold*) override {
        // Switching off holds for the current step only; the library turns the contact on again at
        // its next update, so the layers are asked each time.
        if (!MayTouch(*ColliderOf(contact->GetFixtureA()), *ColliderOf(contact->GetFixtureB())))
            contact->SetEnabled(false);
    }
    std::vector<Meeting> begun;
};

BodySpace::BodySpace()
    : listener_(std::make_unique<Listener>()), world_(std::make_unique<b2World>(kGravity)) {
    // The world keeps a bare pointer to the listener. In the class listener_ stands before world_,
    // so the world is destroyed first.
    world_->SetContactListener(listener_.get());
    // Who rests still hears every step that it touches something, and of triggers switched on around it.
    world_->SetAllowSleeping(false);
}
// Defined here, where Listener and b2World are complete types, as the unique pointers need to
// delete them.
BodySpace::~BodySpace() = default;

b2Body* BodySpace::AddHost() {
    // The default definition is a static body at the origin. ApplySettings gives it another type
    // when a Body owns it.
    const b2BodyDef plain;
    return world_->CreateBody(&plain);
}

void BodySpace::RemoveHost(b2Body* host) {
    // The fixtures on the host are destroyed with it, so colliders must be detached first or their
    // fixtures_ would dangle.
    world_->DestroyBody(host);
}

void BodySpace::Place(b2Body* host, const Body::Pose& pose) {
    // SetTransform updates the search tree for every fixture, which is spared when the pose is the
    // same.
    if (FromBox(host->GetPosition()) != pose.position || host->GetAngle() != pose.angle)
        host->SetTransform(ToBox(pose.position), pose.angle);
}

ShapePlace BodySpace::PlacementOf(const b2Body* host) {
    const b2Transform& t = host->GetTransform();
    // The two axes of the turned host, then its position: at 90 degrees x is {0, 1} and y is {-1,
    // 0}. There is no scale in it, since the shapes already contain theirs.
    return {{t.q.c, t.q.s}, {-t.q.s, t.q.c}, FromBox(t.p)};
}

// Makes one fixture for each convex shape and appends it to fixtures_, so a collider that is
// already attached needs Detach first. No density is given; ApplySettings sets the mass of the
// whole body.
void BodySpace::Attach(Collider& collider) {
    b2FixtureDef definition;
    definition.userData.pointer = reinterpret_cast<std::uintptr_t>(&collider);
    definition.friction = std::max(0.0f, collider.Friction());
    definition.restitution = std::max(0.0f, collider.Bounciness());
    definition.isSensor = collider.IsTrigger();
    for (const ConvexShape& shape : collider.shapes_) {
        const auto add = [&](const b2Shape& form) {
            definition.shape = &form;
            // The library copies the form, so the local ones below may go out of scope.
            collider.fixtures_.push_back(collider.host_->CreateFixture(&definition));
        };
        if (shape.count == 1) {
            b2CircleShape disc;
            disc.m_p = ToBox(shape.corners[0]);
            disc.m_radius = shape.radius;
            add(disc);
        } else if (shape.count == 2) {
            b2EdgeShape edge;
            edge.SetTwoSided(ToBox(shape.corners[0]), ToBox(shape.corners[1]));
            add(edge);
        } else {
            add(PolygonOf(shape));
        }
    }
    // Forces the next ApplySettings to work out mass and centre from the new set of shapes.
    if (collider.body_) collider.body_->builtMass_ = 0;
}

void BodySpace::Detach(Collider& collider) {
    // The host must still be the one the fixtures were made on.
    for (b2Fixture* fixture : collider.fixtures_) collider.host_->DestroyFixture(fixture);
    collider.fixtures_.clear();
    if (collider.body_) collider.body_->builtMass_ = 0;
}

void BodySpace::ApplySimulated(Body& body) {
    body.host_->SetEnabled(body.IsSimulated());
}

// Mass comes last: most other settings make the library forget it.
void BodySpace::ApplySettings(Body& body) {
    // Indexed by BodyKind, so the order must follow that enumeration; the library numbers its own
    // types differently.
    static constexpr b2BodyType kTypes[] = {b2_dynamicBody, b2_kinematicBody, b2_staticBody};
    b2Body& host = *body.host_;
    // Only on a real change, because SetType makes the library reset its mass data and drop its
    // contacts.
    if (const b2BodyType type = kTypes[static_cast<std::size_t>(body.kind)]; host.GetType() != type) {
        host.SetType(type);
        body.builtMass_ = 0;
    }
    if (host.IsFixedRotation() != body.isRotationFrozen) {
        host.SetFixedRotation(body.isRotationFrozen);
        body.builtMass_ = 0;
    }
    host.SetBullet(body.isContinuous);
    host.SetLinearDamping(std::max(0.0f, body.damping));
    host.SetAngularDamping(std::max(0.0f, body.angularDamping));
    host.SetGravityScale(body.gravityScale);

    const float mass = std::max(body.mass, kSmallestMass);
    if (body.kind != BodyKind::Dynamic || body.builtMass_ == mass) return;
    // Triggers weigh nothing, unless there is nothing else.
    std::vector<ConvexShape> solid, all;
    for (const Collider* collider : body.colliders_) {
        all.insert(all.end(), collider->shapes_.begin(), collider->shapes_.end());
        if (!collider->IsTrigger())
            solid.insert(solid.end(), collider->shapes_.begin(), collider->shapes_.end());
    }
    ShapeMass form = MassOf(solid);
    if (form.area <= 0) form = MassOf(all);
    // With no area at all, as with nothing but edges, the body gets its centre at the origin and a
    // moment of 0.5 for each unit of mass: mass 2 turns with inertia 1.
    if (form.area <= 0) form = {1, {}, 0.5f};
    // Rounding must not leave a body far from its centre without resistance to turning.
    const float least = form.center.SquaredLength() * 1.0001f + 1e-6f;
    // The library expects inertia about the host's origin and subtracts mass times the squared
    // distance of the centre. With the centre at {2, 0} that is 4 for each unit of mass, and the
    // lower limit of about 4.0004 keeps the rest above zero.
    const b2MassData data{mass, ToBox(form.center), mass * std::max(form.moment / form.area, least)};
    host.SetMassData(&data);
    body.builtMass_ = mass;
}

void BodySpace::ApplyTorqueImpulse(Body& body, float impulse) {
    if (body.kind != BodyKind::Dynamic || body.isRotationFrozen) return;
    // The mass or shapes may have changed since the last step, and the moment below must be the
    // current one.
    ApplySettings(body);
    const b2Body& host = *body.host_;
    // GetInertia is about the origin; this moves it to the centre of mass. An impulse of 1 on a
    // moment of 2 adds 0.5 radians, about 28.6 degrees, a second. It goes into the field, which
    // Prepare hands on.
    const float moment = host.GetInertia() - host.GetMass() * host.GetLocalCenter().LengthSquared();
    if (moment > 0) body.angularVelocity += impulse / moment / kRadians;
}

void BodySpace::Prepare(Body& body, float seconds) {
    ApplySettings(body);
    b2Body& host = *body.host_;
    // One sum tests both parts: an infinity or a NaN in either leaves it not finite.
    if (!std::isfinite(body.velocity.x + body.velocity.y) || body.kind == BodyKind::Static)
        body.velocity = {};
    if (!std::isfinite(body.angularVelocity) || body.kind == BodyKind::Static || body.isRotationFrozen)
        body.angularVelocity = 0;
    body.spin_ = body.angularVelocity * kRadians;
    Vector2 velocity = body.velocity;
    float spin = body.spin_;

    // A move is a velocity that lasts one step; nothing else may bend it.
    if (body.isMoving_) {
        // A way of 0.5 in a step of 0.02 seconds becomes a velocity of 25. A way too long for one
        // step is jumped instead, with no velocity left over.
        const Vector2 way = body.target_.position - body.pose_.position;
        const bool isFar = way.Length() > kLongestStep;
        if (isFar) Place(&host, {body.target_.position, host.GetAngle()});
        velocity = isFar ? Vector2{} : way / seconds;
        // Holds for this step only, as ApplySettings writes the body's own values again in the
        // next Prepare.
        host.SetGravityScale(0);
        host.SetLinearDamping(0);
    }
    if (body.isTurning_) {
        // Not wrapped to one turn: from 350 to 370 degrees it goes 20 forwards.
        const float turn = body.target_.angle - body.pose_.angle;
        const bool isFar = std::abs(turn) > kWidestTurn;
        if (isFar) Place(&host, {FromBox(host.GetPosition()), body.target_.angle});
        spin = isFar ? 0 : turn / seconds;
        host.SetAngularDamping(0);
    }
    host.SetLinearVelocity(ToBox(velocity));
    host.SetAngularVelocity(spin);
}

void BodySpace::Read(Body& body) {
    const b2Body& host = *body.host_;
    body.pose_ = {FromBox(host.GetPosition()), host.GetAngle()};
    // During a move the host's velocity is that of the move, so the body's field keeps what it had
    // before.
    if (!body.isMoving_) body.velocity = FromBox(host.GetLinearVelocity());
    // Kept as it was written where nothing changed it: converting back and forth would wear it away.
    if (!body.isTurning_ && host.GetAngularVelocity() != body.spin_)
        body.angularVelocity = host.GetAngularVelocity() / kRadians;
    body.isMoving_ = body.isTurning_ = false;
}

void BodySpace::Step(float seconds) {
    listener_->begun.clear();
    world_->Step(seconds, kVelocityRounds, kPositionRounds);
    meetings_.clear();
    for (b2Contact* contact = world_->GetContactList(); contact; contact = contact->GetNext()) {
        const bool isTrigger = contact->GetFixtureA()->IsSensor() || contact->GetFixtureB()->IsSensor();
        // The contact list also holds pairs whose boxes merely come close. Solid ones are asked
        // whether they touch; trigger pairs pass unchecked, and whoever reads the meetings must
        // look.
        if (!isTrigger && !contact->IsTouching()) continue;
        const Meeting meeting = MeetingOf(*contact);
        // Asked again because PreSolve only disables the response, while the contact itself still
        // counts as touching.
        if (MayTouch(*meeting.a, *meeting.b)) meetings_.push_back(meeting);
    }
    // A pair that began in this step and still touches is listed twice, first as lasting and then
    // as brief.
    meetings_.insert(meetings_.end(), listener_->begun.begin(), listener_->begun.end());
}

void BodySpace::CollectNear(const Rect& box, std::vector<Collider*>& found) {
    struct Query final : b2QueryCallback {
        bool ReportFixture(b2Fixture* fixture) override {
            Collider* collider = ColliderOf(fixture);
            // A collider with several fixtures is reported for each; the number of the query marks
            // it as taken. Numbers start at 1, so a new collider with 0 isn't skipped.
            if (collider->query_ != number) found->push_back(collider);
            collider->query_ = number;
            // True lets the search go on to the next fixture.
            return true;
        }
        std::vector<Collider*>* found;
        std::uint32_t number;
    } query;
    query.found = &found;
    query.number = ++query_;
    b2AABB around;
    around.lowerBound = {box.x, box.y};
    around.upperBound = {box.XMax(), box.YMax()};
    world_->QueryAABB(&query, around);
}

}  // namespace engine
