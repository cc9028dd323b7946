/*
 * Turns bullets that fly into the front of an enemy's mirror. The processor offers each bullet to
 * its contacts; a contact tests the bullet's last step against a box before the enemy, asks the
 * bounce rules to turn it and pays one charge. A contact shares ownership of its trait state, and
 * the last charge consumes the trait.
 */
#include "field/enemies/traits/enemy_trait_refraction.h"

#include "field/bullets/bullet_runtime.h"
#include "field/bullets/enemy_projectile_bounce_rules.h"
#include "field/enemies/traits/enemy_trait_state.h"
#include "field/enemies/traits/trait_visuals.h"

namespace game {
namespace {

using RefractionContact = EnemyTraitService::RefractionContact;
using RefractionProcessor = EnemyTraitService::RefractionProcessor;

// Serves as a squared length, a cosine and a distance, so a change shifts all those tests at once.
constexpr float DirectionEpsilon = 0.0001f;
// The mirror's centre lies this many radii before its anchor.
constexpr float ShieldCenterFactor = 0.5f;
// Only this share of its depth, the one nearest to the enemy, turns bullets.
constexpr float ShieldForwardCollisionFraction = 1.0f / 3;
constexpr float kLeastHalfExtent = 0.01f;

// Narrows the part of a segment, from 0 to 1, to where it is within the box along one axis.
bool TryClipSegmentToBoxAxis(float start, float delta, float halfExtent, float& entry, float& exit) {
    // Nearly parallel to the box's faces, the division below would blow up; the start alone
    // decides, and entry and exit stay as they were.
    if (std::abs(delta) <= DirectionEpsilon) return std::abs(start) <= halfExtent;
    // A start of -2, a delta of 4 and a half extent of 1 give 0.25 and 0.75. A negative delta
    // swaps the two, hence the min and max below.
    const float first = (-halfExtent - start) / delta, second = (halfExtent - start) / delta;
    entry = std::max(entry, std::min(first, second));
    exit = std::min(exit, std::max(first, second));
    return entry <= exit;
}

// Keeps the rear third and the full width. A half depth of 3 becomes 1 and the centre moves back
// by 2, so a span of -3 to 3 becomes -3 to -1.
RefractionContact::Box LimitShieldForwardRange(const RefractionContact::Box& box, Vector2 forward) {
    const float depth = box.halfExtents.x * ShieldForwardCollisionFraction;
    return {box.center - forward * (box.halfExtents.x - depth), {depth, box.halfExtents.y}};
}

}  // namespace

// The state must already be owned by a shared_ptr, or shared_from_this throws. The visual is
// looked up once, here.
RefractionContact::RefractionContact(TraitState& state)
    : state_(state.shared_from_this()),
      refractionVisual_(state.Visual() ? state.Visual()->TryGet<RefractionVisual>() : nullptr),
      remainingCharges_(state.Configuration().refractionCharges) {}

bool RefractionContact::IsShieldActive() const {
    return remainingCharges_ > 0 && state_->IsCurrent() && !state_->Consumed() && !state_->Enemy().IsDead();
}

bool RefractionContact::TryReflectRuntime(BulletRuntime& bullet) {
    if (bullet.Identity.Kind != BulletKind::Projectile || !IsShieldActive() ||
        bullet.Refs.StandPoint == state_->Enemy().StandPoint())
        return false;
    const auto contact =
        TryResolveShieldContact(bullet.Motion.PrevPosition, bullet.Motion.Position, bullet.Motion.Direction,
                                EnemyProjectileBounceRules::GetRuntimeCollisionRadius(&bullet));
    // A charge is paid only once the bounce rules have accepted the turn; a refusal leaves the
    // count as it was.
    if (!contact || !EnemyProjectileBounceRules::TryReflectRuntime(bullet, contact->position,
                                                                   contact->reflectedDirection))
        return false;
    if (--remainingCharges_ <= 0) state_->ConsumeRefraction();
    return true;
}

std::optional<RefractionContact::Contact> RefractionContact::TryResolveShieldContact(
    Vector2 previousPosition, Vector2 position, Vector2 direction, float projectileRadius) const {
    if (direction.SquaredLength() <= DirectionEpsilon) return {};
    const Vector2 heading = direction.Normalized(), forward = Forward(state_->Enemy());
    const float against = Dot(heading, forward);
    // The cosine is -1 for a head-on bullet and positive for one from behind, which passes, as
    // does one flying along the mirror.
    if (against >= -DirectionEpsilon) return {};
    Box box = ResolveShieldCollisionBox(forward);
    // Growing the box by the bullet's radius lets the bullet's centre be tested as a mere point.
    box.halfExtents += Vector2::One() * std::max(projectileRadius, 0.0f);
    const auto point = TryGetSegmentOrientedBoxContact(previousPosition, position, box, forward);
    // The widened box can reach behind the enemy's position; a contact there does not count.
    if (!point || Dot(forward, *point - state_->Enemy().Transform().Position().XY()) < -DirectionEpsilon)
        return {};
    // Mirrors the heading about the facing: (-0.6, 0.8) against (1, 0) has a cosine of -0.6 and
    // becomes (0.6, 0.8).
    return Contact{*point, (heading - forward * (2 * against)).Normalized()};
}

RefractionContact::Box RefractionContact::ResolveShieldCollisionBox(Vector2 forward) const {
    Box box;
    if (!refractionVisual_ || !refractionVisual_->TryGetCollisionBox(box.center, box.halfExtents)) {
        constexpr float radius = EnemyTraitConfiguration::RefractionRadius;
        const engine::Transform* anchor = state_->Anchor("RefractionAnchor");
        const Vector2 origin = (anchor ? *anchor : state_->Enemy().Transform()).Position().XY();
        box = {origin + forward * (radius * ShieldCenterFactor),
               RefractionVisual::GetDefaultHalfExtents(radius)};
    }
    return LimitShieldForwardRange(box, forward);
}

std::optional<Vector2> RefractionContact::TryGetSegmentOrientedBoxContact(Vector2 start, Vector2 end,
                                                                          const Box& box, Vector2 forward) {
    const Vector2 side{-forward.y, forward.x}, offset = start - box.center, way = end - start;
    float entry = 0, exit = 1;
    // Both axes narrow the same entry and exit, so the segment must be within both extents at the
    // same time.
    for (const auto& [axis, halfExtent] :
         {std::pair{forward, box.halfExtents.x}, std::pair{side, box.halfExtents.y}})
        if (!TryClipSegmentToBoxAxis(Dot(offset, axis), Dot(way, axis),
                                     std::max(halfExtent, kLeastHalfExtent), entry, exit))
            return {};
    return start + way * entry;
}

// A registration left behind would refer to a destroyed processor.
RefractionProcessor::~RefractionProcessor() {
    if (!refractionShields_.empty()) BulletRuntimePreCollisionProcessorRegistry::Unregister(this);
}

void RefractionProcessor::Add(TraitState& state) {
    refractionShields_.push_back(std::make_shared<RefractionContact>(state));
    BulletRuntimePreCollisionProcessorRegistry::Register(this);
}

void RefractionProcessor::Remove(const TraitState& state) {
    const auto removed =
        std::erase_if(refractionShields_, [&](const auto& shield) { return &shield->State() == &state; });
    // The count keeps the removal of an unknown state from unregistering an already empty
    // processor.
    if (removed > 0 && refractionShields_.empty())
        BulletRuntimePreCollisionProcessorRegistry::Unregister(this);
}

// The newest mirror is asked first, and at most one turns the bullet.
void RefractionProcessor::Process(BulletRuntime& bullet) {
    for (std::size_t i = refractionShields_.size(); i-- > 0;) {
        // A bounce can shorten the list during this loop, so the index is checked anew and the
        // contact held by a shared copy.
        if (i >= refractionShields_.size()) continue;
        const auto shield = refractionShields_[i];
        if (shield->TryReflectRuntime(bullet)) return;
    }
}

}  // namespace game
