/*
 * Replaces the base attack of an orbit tower with bullets that circle it on one or more tracks.
 * ActivateOrbit installs a solver whose attack calls FireOrbitBullets, which spawns bullets for
 * each live target and track. Each bullet carries a pooled effect, and its OnTick places it anew
 * from the tower's current speed, range and track count. The effects refer to the binding weakly
 * and remember its activation, so bullets leave their orbit by themselves once that ends.
 */
#include <algorithm>

#include "catalog/damage/damage_int_math.h"
#include "engine/base/exact_math.h"
#include "engine/base/numbers.h"
#include "engine/base/scope_exit.h"
#include "field/bullets/bullet_runtime.h"
#include "field/bullets/bullet_runtime_spawn_utility.h"
#include "field/entities/tower_attack_solver_bullet.h"
#include "field/entities/tower_base.h"
#include "mechanics/genes/mana_mechanic_runtime_binding.h"
#include "mechanics/towers/tower_mechanic_math.h"

namespace game {
namespace {

using namespace mechanic_math;
using Binding = ManaMechanicRuntimeBinding;

constexpr std::string_view kOrbitAttackOverrideId = "GameplayAbility.Passive.ManaOrbit";
constexpr float kSmallestRadius = 0.5f;
constexpr float kMinimumInnerRadius = 2;
constexpr float kPreferredTrackGap = 1;
// How far a new bullet starts behind the last one of its track.
constexpr float kPreferredArcGap = 0.75f;

// The binding owns this solver, so it is held weakly here; a shared pointer back would keep both
// alive for good.
class ManaOrbitAttackSolver final : public IAttackSolver {
public:
    explicit ManaOrbitAttackSolver(std::weak_ptr<Binding> binding) : binding_(std::move(binding)) {}

    void ExecuteAttack() override {
        if (const auto binding = binding_.lock()) binding->FireOrbitBullets();
    }

private:
    std::weak_ptr<Binding> binding_;
};

Vector2 Outward(float angle) {
    return {exact::Cos(angle), exact::Sin(angle)};
}

// The direction of travel at that angle. At angle 0 a sign of 1 gives (0, 1), which is
// counter-clockwise.
Vector2 Tangent(float angle, float sign) {
    return {-sign * exact::Sin(angle), sign * exact::Cos(angle)};
}

bool IsOrbitLive(const Binding& binding) {
    return binding.IsActive() && !binding.Tower->IsDead();
}

float SpeedOf(const Binding& binding) {
    return std::max(0.f, binding.Tower->ReadPropertyValue(EUnitProperty::BulletSpeed));
}

// Read anew on each call, so circling bullets move to a new radius when the range or the number of
// tracks changes.
float RadiusOf(const Binding& binding, std::int32_t trackIndex) {
    return Binding::TrackRadius(binding.Tower->ReadPropertyValue(EUnitProperty::AttackRange),
                                binding.OrbitTrackCount(), trackIndex);
}

}  // namespace

void ManaOrbitRuntimeEffect::Prepare(const std::shared_ptr<Binding>& source, std::int32_t trackIndex,
                                     float angle, Transform* center) {
    source_ = source;
    // SetManaMechanicPassiveConfig restarts the same binding object, so a weak pointer alone could
    // not tell an old activation from a new one.
    activation_ = source->ActivationVersion();
    center_ = center ? center : &source->Tower->Transform();
    trackIndex_ = trackIndex;
    angle_ = angle;
    // Gives a bullet that is released before its first orbit step a speed to leave with, as it is
    // spawned with speed 0.
    lastLinearSpeed_ = SpeedOf(*source);
    released_ = false;
}

void ManaOrbitRuntimeEffect::OnTick(BulletRuntime& bullet, float deltaTime, BulletWorld&) {
    if (released_) return;
    BulletMotion& motion = bullet.Motion;
    const auto source = source_.lock();
    if (!source || source->ActivationVersion() != activation_ || !IsOrbitLive(*source) || !center_) {
        // From now on the position is no longer written here, and the bullet keeps the direction
        // of its last tick. Resetting the source makes IsCircling false, so its track can drop it.
        released_ = true;
        source_.reset();
        motion.Speed = lastLinearSpeed_;
        return;
    }
    const float speed = SpeedOf(*source), radius = RadiusOf(*source, trackIndex_),
                sign = DirectionSign(trackIndex_);
    // Only a positive speed is remembered, so a bullet that stood still when released can still
    // fly off.
    if (speed > 0) lastLinearSpeed_ = speed;
    // Linear speed over radius gives radians per second: speed 6 at radius 3 for 0.5 seconds turns
    // it by 1 radian. The radius is at least kSmallestRadius, so this never divides by 0.
    angle_ += sign * speed / radius * deltaTime;
    motion.Speed = speed;
    motion.Direction = Tangent(angle_, sign);
    // Computed from the centre and not from the last position, so the bullet follows a moving
    // centre and does not drift off its track.
    motion.Position = center_->Position().XY() + Outward(angle_) * radius;
    // The heading is a quarter turn from the outward angle, to the side of the turning direction.
    if (bullet.HasFlag(BulletFlags::RotateToVelocity))
        bullet.Visual.Rotation = angle_ * kRadiansToDegrees + sign * 90;
}

void Binding::ActivateOrbit() {
    if (!Tower->attackSolver) return;
    orbitAttackSolver_ =
        std::make_shared<ManaOrbitAttackSolver>(std::static_pointer_cast<Binding>(shared_from_this()));
    Tower->attackSolver->SetBaseAttackOverride(kOrbitAttackOverrideId, orbitAttackSolver_);
}

void Binding::DeactivateOrbit() {
    // This only forgets the bullets. Those still flying release themselves at their next tick.
    tracks_.clear();
    const auto solver = std::exchange(orbitAttackSolver_, nullptr);
    if (solver && Tower && Tower->attackSolver)
        Tower->attackSolver->ClearBaseAttackOverride(kOrbitAttackOverrideId, solver.get());
}

// The first track is free, and maximumTrackBonus limits only the earned ones. With 9 earned, a
// maximum of 5 and 2 given, the result is 1 + 5 + 2 = 8. The total never exceeds
// MaximumOrbitTrackCount.
std::int32_t Binding::OrbitTrackCount() const {
    const std::int32_t earned =
        Config.kind == Kind::AstralAegis
            ? PerStep(Tower ? Tower->Armor() : 0, Config.armorPerTrack, Config.trackPerStep)
            : PerStep(state_.currentMana, Config.manaPerTrack, Config.trackPerStep);
    const std::int32_t given =
        SaturatingAddPositive(state_.tagIntegerBonus, service_.GlobalManaOrbitTrackBonus());
    return 1 + std::min(MaximumOrbitTrackCount - 1,
                        SaturatingAddPositive(std::min(earned, Config.maximumTrackBonus), given));
}

float Binding::TrackRadius(float attackRange, std::int32_t trackCount, std::int32_t trackIndex) {
    const float outer = std::max(kSmallestRadius, attackRange);
    if (trackCount < 2) return outer;
    // Tracks move closer together when space is short. Range 5 with 3 tracks gives 5, 4 and 3;
    // range 4 with 5 tracks gives a gap of 0.5 and ends at 2. At a range of 2 or less the gap is 0
    // and all tracks share one radius.
    const float gap = std::clamp((outer - kMinimumInnerRadius) / static_cast<float>(trackCount - 1), 0.f,
                                 kPreferredTrackGap);
    return outer - gap * static_cast<float>(std::clamp(trackIndex, 0, trackCount - 1));
}

void Binding::FireOrbitBullets() {
    if (!IsOrbitLive(*this) || !Tower->attackSolver || !Tower->attackSolver->BulletPrefab) return;
    const TowerAttackSolver_Bullet& solver = *Tower->attackSolver;
    const Vector3 origin = solver.TryGetExternalAttackSpawnPosition().value_or(Tower->Transform().Position());
    const Ref<Transform> center = solver.GetExternalAttackVisualTransform();
    const std::int32_t tracks = OrbitTrackCount();
    const std::int32_t bulletsPerTrack =
        std::max(1, RoundToInt(Tower->ReadPropertyValue(EUnitProperty::BulletNum)));
    // One more bullet is one more in all, and not one on each track.
    const std::int32_t onFirstTrack = SaturatingAddPositive(
        bulletsPerTrack, DamageIntMath::ClampToDamageInt(solver.AdditionalProjectileCount()));
    // A copy, since spawning may change the locked targets during the loop.
    const TargetList targets = solver.lockedTargets;
    for (const Ref<SceneObject>& target : targets) {
        if (!target || !target->IsActive()) continue;
        const Vector3 way = target->Transform().Position() - origin;
        // Each target gets a full set. With 3 tracks, 1 bullet per track and 1 additional, that is
        // 2 + 1 + 1 = 4 bullets per target. The state is checked before every bullet, because a
        // spawn may end the orbit.
        for (std::int32_t track = 0; track < tracks; ++track)
            for (std::int32_t i = 0; i < (track == 0 ? onFirstTrack : bulletsPerTrack) && IsOrbitLive(*this);
                 ++i)
                SpawnOrbitBullet(track, exact::Atan2(way.y, way.x), origin, center.Get());
    }
}

void Binding::SpawnOrbitBullet(std::int32_t trackIndex, float targetAngle, Vector3 origin,
                               Transform* center) {
    const auto index = static_cast<std::size_t>(trackIndex);
    if (tracks_.size() <= index) tracks_.resize(index + 1);
    // Ended bullets are dropped from both ends, while one in the middle waits until it reaches an
    // end. The last entry has to be circling, as the next angle is taken from it.
    std::deque<OrbitBullet>& track = tracks_[index];
    while (!track.empty() && !track.front().IsCircling()) track.pop_front();
    while (!track.empty() && !track.back().IsCircling()) track.pop_back();
    const float radius = RadiusOf(*this, trackIndex),
                sign = ManaOrbitRuntimeEffect::DirectionSign(trackIndex);
    // The gap is an arc length, so it is divided by the radius: 0.75 at radius 3 is 0.25 radians
    // behind. The target's direction matters only on an empty track.
    const float angle =
        track.empty() ? targetAngle : track.back().effect->CurrentAngle() - sign * kPreferredArcGap / radius;

    const auto effect = service_.orbitEffectPool_->Rent();
    effect->Prepare(std::static_pointer_cast<Binding>(shared_from_this()), trackIndex, angle, center);
    // Effects are reused, so the rental version tells this bullet from a later one with the same
    // effect object.
    track.push_back({effect, effect->RentalVersion()});
    bool isFired = false;
    // Returns the effect to the pool if the spawn fails or something throws before it succeeds.
    const ScopeExit giveBack([&] {
        if (!isFired) effect->Recycle();
    });

    BulletInfo info;
    Tower->attackSolver->FillExternalAttackBulletInfo(info);
    // OnTick moves the bullet along the orbit, so it starts with no speed of its own.
    info.speed = 0;
    const Vector2 start = origin.XY() + Outward(angle) * radius;
    isFired = BulletRuntimeSpawnUtility::Spawn(
        {.BulletObjectTemplate = Tower->attackSolver->ResolveBulletPrefabForShot(),
         .BulletInfo = &info,
         .SourceObject = Tower->GetSource(),
         .SourceTower = Tower.Get(),
         .SpawnPosition = {start.x, start.y, origin.z},
         .Direction = Tangent(angle, sign),
         .ExtraRuntimeEffect = effect,
         .UseProvidedBulletInfoDirectly = true});
}

}  // namespace game
