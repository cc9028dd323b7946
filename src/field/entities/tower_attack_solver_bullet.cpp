/*
 * Turns a booked attack into bullets. An attack runs through a chain of decorators that ends in a
 * base strategy; the default one freezes the attack's numbers in a snapshot, checks the targets
 * and spawns a fan at once or a line over several updates. Decorators and external attacks pass
 * their changes through scope_, which is put back when their call ends, so later bullets of a line
 * read the snapshot instead. Both arrangements share one spawn path, where speed, skills and
 * listeners have their say before the request goes to the bullet world. The chain must have been
 * built before an attack does anything.
 */
#include "field/entities/tower_attack_solver_bullet.h"

#include "catalog/damage/damage_int_math.h"
#include "combat/unit_state/state/unit_state.h"
#include "core/logging/game_log.h"
#include "engine/base/guid.h"
#include "engine/base/numbers.h"
#include "engine/base/random.h"
#include "engine/base/scope_exit.h"
#include "engine/base/scratch_list.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "field/bullets/bullet_info.h"
#include "field/bullets/bullet_runtime_spawn_capture.h"
#include "field/bullets/bullet_template_asset.h"
#include "field/bullets/bullet_world_driver.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "mechanics/towers/guard_tower_runtime_query.h"
#include "player/princess_shots.h"
#include "presentation/effects/muzzle_flashes.h"
#include "run/modes/survivor_weapon_slot.h"
#include "skills/bonds/skill_bond_combat_effects.h"
#include "skills/catalogue/global_bonus_skills.h"
#include "skills/skill_event_manager.h"

#include <limits>

namespace game {

REGISTER_ENUM(EMutilBulletSpawnArrange).All();

REGISTER_TYPE(TowerAttackSolver_Bullet)
    .Base<TowerAttackSolverBase>()
    .Field("BulletPrefab", &TowerAttackSolver_Bullet::BulletPrefab)
    .Field("runtimeTemplate", &TowerAttackSolver_Bullet::runtimeTemplate)
    .Field("BulletSpawnArrangeType", &TowerAttackSolver_Bullet::BulletSpawnArrangeType)
    .Field("alineShootInterval", &TowerAttackSolver_Bullet::alineShootInterval)
    .Field("shootPosition", &TowerAttackSolver_Bullet::shootPosition);
// Without shootPosition a line leaves from the tower's own position. Without BulletPrefab a shot
// needs a template from a decorator or a resolver, or else its spawn fails with a warning.
MAY_STAY_EMPTY(TowerAttackSolver_Bullet, "BulletPrefab", "runtimeTemplate", "shootPosition");

// What held when an attack began. Its later bullets still start from this.
struct TowerAttackSolver_Bullet::AttackExecutionSnapshot {
    // Empty for the tower's own attack. It also decides from where the range to the targets is
    // measured.
    std::optional<Vector3> externalPosition;
    // Held by value, since the caller's override numbers need to last only as long as the external
    // attack. The speed bonus isn't in it yet: each bullet adds that to a copy.
    BulletInfo bulletInfo;
    Ref<SceneObject> bulletTemplate;
};

// One target's line of bullets. It outlives the attack that began it, so it carries all that it
// needs from the scope of that time.
struct TowerAttackSolver_Bullet::AlineAttackSequence {
    Ref<SceneObject> target;
    // The aim at the start of the attack, for a bullet whose own aim comes out as zero.
    Vector2 fallbackDirection;
    AttackExecutionSnapshot snapshot;
    float randomDegrees = 0;
    std::int32_t remainingShots = 0;
    double nextShotTime = 0;
};

namespace {

// Stands in when alineShootInterval is zero or negative; otherwise the line would fire a bullet
// every update.
constexpr float kDefaultAlineSeconds = 0.1f;

// The inner end of the chain. It holds a Ref and tests it, because a shared strategy can be kept
// by others beyond the life of its solver.
class DefaultBulletAttack final : public IAttackSolver {
public:
    explicit DefaultBulletAttack(TowerAttackSolver_Bullet& owner) : owner_(owner) {}
    void ExecuteAttack() override {
        if (owner_) owner_->ShootBulletBase();
    }

private:
    Ref<TowerAttackSolver_Bullet> owner_;
};

Vector2 Turned(Vector2 direction, float degrees) {
    return (Quaternion::FromZ(degrees) * Vector3(direction)).XY();
}

// The width is that of the whole cone, centered on the aim: 10 gives a turn of up to 5 degrees to
// either side.
float RandomSpread(float widthDegrees) {
    return widthDegrees * (Random::Shared().Unit() - 0.5f);
}

void ShowMuzzleFlash(TowerBase& tower, const BulletTemplateAsset& bullet, Vector2 origin, Vector2 direction) {
    MuzzleFlashes* flashes = MuzzleFlashes::TryGetExisting();
    if (!flashes || bullet.kind != BulletKind::Projectile || !bullet.sprite) return;
    // A tower without a grid unit, or one held as a weapon, has no cells group to give to the
    // flash.
    const bool hasToken = tower.gridUnit && !SurvivorWeaponSlot::IsHeld(&tower.Object());
    flashes->Show(origin, direction, bullet.sprite.Get(), hasToken ? tower.gridUnit->CellsGroup() : nullptr);
}

}  // namespace

// Each decorator gets an id of its own, so that one can be removed while others of the same type
// stay.
AttackDecorator::AttackDecorator(AttackSolverPtr wrapped, TowerAttackSolver_Bullet* solver)
    : _wrapped(std::move(wrapped)), _solver(solver), modifierID_(NewGuidWithHyphens()) {}

// Defined here and not in the header, because the vector of sequences needs the complete
// AlineAttackSequence when it is built and destroyed.
TowerAttackSolver_Bullet::TowerAttackSolver_Bullet() = default;
TowerAttackSolver_Bullet::~TowerAttackSolver_Bullet() = default;

void TowerAttackSolver_Bullet::OnCreate() {
    TowerAttackSolverBase::OnCreate();
    RebuildStrategyChain();
}

void TowerAttackSolver_Bullet::OnUpdate() {
    TowerAttackSolverBase::OnUpdate();
    TickAlineAttackSequences();
}

void TowerAttackSolver_Bullet::OnDisable() {
    // The bullets still due in a line are lost; enabling the solver again doesn't resume them.
    activeAlineAttackSequences_.clear();
    TowerAttackSolverBase::OnDisable();
}

// ---- the chain

void TowerAttackSolver_Bullet::RebuildStrategyChain() {
    // Made once and then kept beneath an override, so that clearing the override finds it again.
    if (!baseAttack_) baseAttack_ = std::make_shared<DefaultBulletAttack>(*this);
    AttackSolverPtr strategy = baseAttackOverride_ ? baseAttackOverride_ : baseAttack_;
    // A copy is walked, so that a decorator whose Rebuild adds or removes modifiers can't
    // invalidate the iterators.
    const auto modifiers = modifiers_;
    // Wrapping goes from the last to the first, which leaves the first one added outermost. With A
    // and then B added, B wraps the base and A wraps B, so an attack runs A, B, base.
    for (auto modifier = modifiers.rbegin(); modifier != modifiers.rend(); ++modifier)
        strategy = (*modifier)->Rebuild(std::move(strategy), this);
    // Set only when the whole chain stands: if a Rebuild throws, the former chain stays in use.
    currentStrategy_ = std::move(strategy);
}

void TowerAttackSolver_Bullet::AddAttackModifier(std::shared_ptr<AttackDecorator> modifier) {
    if (!modifier) ThrowArgumentNull("modifier");
    modifiers_.push_back(std::move(modifier));
    RebuildStrategyChain();
}

void TowerAttackSolver_Bullet::RemoveModifiers(FunctionRef<bool(const AttackDecorator&)> match) {
    // All matches go before the one rebuild, which also runs when nothing matched.
    std::erase_if(modifiers_, [&](const auto& modifier) { return match(*modifier); });
    RebuildStrategyChain();
}

// The id is taken by value: a caller may pass the id of the very modifier that is erased, and a
// reference to it would dangle while the rest are still compared.
void TowerAttackSolver_Bullet::RemoveModifierByID(std::string id) {
    RemoveModifiers([&](const AttackDecorator& modifier) { return modifier.ModifierID() == id; });
}

void TowerAttackSolver_Bullet::SetBaseAttackOverride(std::string_view overrideId, AttackSolverPtr solver) {
    if (!solver || overrideId.empty()) return;
    // The former override and its id are kept until the rebuild has succeeded.
    AttackSolverPtr previous = std::exchange(baseAttackOverride_, solver);
    std::string previousId = std::exchange(baseAttackOverrideId_, std::string(overrideId));
    try {
        RebuildStrategyChain();
    } catch (...) {
        // Roll back only what this call has set. A decorator may have set another override during
        // the rebuild, and that one must stay. The former chain needs no repair, as a failed
        // rebuild doesn't replace it.
        if (baseAttackOverride_ == solver && baseAttackOverrideId_ == overrideId) {
            baseAttackOverride_ = std::move(previous);
            baseAttackOverrideId_ = std::move(previousId);
        }
        throw;
    }
}

void TowerAttackSolver_Bullet::ClearBaseAttackOverride(std::string_view overrideId,
                                                       const IAttackSolver* expectedSolver) {
    // The owner is known by the solver object itself, not by the id alone: the same id may have
    // been set again with a new solver.
    if (!baseAttackOverride_ || baseAttackOverride_.get() != expectedSolver) return;
    if (!baseAttackOverrideId_.empty() && baseAttackOverrideId_ != overrideId) return;
    // The chain is dropped too, so that a failing rebuild leaves no chain rather than one that
    // still runs the cleared override. An attack under way holds its own reference to the chain.
    baseAttackOverride_ = currentStrategy_ = nullptr;
    baseAttackOverrideId_.clear();
    RebuildStrategyChain();
}

// Swaps the base strategy until the tower's next OnTowerAttack; the decorators stay around it.
// Without a tower there is no event to end the swap, so nothing is changed.
void TowerAttackSolver_Bullet::TempReplaceBaseStrategy(AttackSolverPtr solver) {
    if (!solver || !parentTower) return;
    const bool isOverridden = baseAttackOverride_ != nullptr;
    // Names a member and not a local, so the listener may still write through it after this method
    // has returned. The choice is made once: the listener restores the same slot that was
    // replaced.
    AttackSolverPtr& slot = isOverridden ? baseAttackOverride_ : baseAttack_;
    const AttackSolverPtr previous = std::exchange(slot, std::move(solver));
    RebuildStrategyChain();
    // The listener holds its own subscription, and so ends it after the one attack.
    const auto once = std::make_shared<Subscription>();
    *once = parentTower->OnTowerAttack.Subscribe(
        this, [this, &slot, previous, isOverridden, id = baseAttackOverrideId_, once] {
            slot = previous;
            if (isOverridden) baseAttackOverrideId_ = id;
            once->Disconnect();
            RebuildStrategyChain();
        });
}

// ---- attacks

void TowerAttackSolver_Bullet::RunChain() {
    // Held here: the attack may rebuild the chain that it runs through.
    const AttackSolverPtr chain = currentStrategy_;
    // The attack is reported only after it has run, and also when the strategy found no target to
    // shoot at.
    chain->ExecuteAttack();
    // Tested again, since the attack itself may have ended the tower.
    if (parentTower) parentTower->CallOnTowerAttack();
}

void TowerAttackSolver_Bullet::ExecuteAttack() {
    if (!currentStrategy_) return;
    // An attack begun inside another one starts with an empty scope, so it doesn't inherit the
    // position, count or template of the outer one. The scope is put back even when the chain
    // throws.
    const ScopeExit restore([this, outer = std::exchange(scope_, {})] { scope_ = outer; });
    RunChain();
}

void TowerAttackSolver_Bullet::ExecuteWithAdditionalProjectiles(IAttackSolver& wrapped, std::int32_t count) {
    const std::int32_t outer = scope_.decoratorProjectileCount;
    // Added in 64 bits, so that the sum can't wrap before it is checked. A decorator with 1 around
    // one with 2 gives 3 to the inner part, and the count is back at 1 when the inner call
    // returns.
    scope_.decoratorProjectileCount = ToInt32Checked(std::int64_t{outer} + count);
    const ScopeExit restore([&] { scope_.decoratorProjectileCount = outer; });
    wrapped.ExecuteAttack();
}

void TowerAttackSolver_Bullet::ExecuteWithShotModifiers(IAttackSolver& wrapped, float baseAttackPercent,
                                                        float impulse, SceneObject* bulletTemplate) {
    const ScopeExit restore([this, outer = scope_] { scope_ = outer; });
    // Null counts as well: it hides the template of an outer decorator, and the shot falls back to
    // BulletPrefab.
    scope_.bulletTemplate = bulletTemplate;
    scope_.baseAttackPercent += baseAttackPercent;
    scope_.impulse += impulse;
    wrapped.ExecuteAttack();
}

void TowerAttackSolver_Bullet::ExecuteExternalAttack(const TargetList& externalTargets, Vector3 spawnPosition,
                                                     engine::Transform* attackVisualTransform,
                                                     const BulletInfo* overrideBulletInfo,
                                                     std::int32_t additionalProjectileCount) {
    if (externalTargets.empty() || !parentTower || !currentStrategy_) return;
    // Copied before the swap, so the caller may even pass lockedTargets itself.
    const ScratchList<Ref<SceneObject>> otherTargets;
    *otherTargets = externalTargets;
    // Strategies read lockedTargets, so the external targets take their place there for the length
    // of the call, while the tower's own wait in the scratch list.
    lockedTargets.swap(*otherTargets);
    // Set up before the visual override begins, so that all three changes are undone however the
    // attack ends. The tower is tested because it may be gone by then.
    const ScopeExit restore([&, outer = std::exchange(scope_, {})] {
        if (parentTower) parentTower->EndAttackVisualOverride();
        scope_ = outer;
        lockedTargets.swap(*otherTargets);
    });
    scope_.externalPosition = spawnPosition;
    scope_.visualTransform = attackVisualTransform;
    // Only the pointer is kept: the numbers must live until this call returns. Lines that go on
    // after it use their snapshot's copy.
    scope_.overrideBulletInfo = overrideBulletInfo;
    scope_.externalProjectileCount = additionalProjectileCount;
    parentTower->BeginAttackVisualOverride(attackVisualTransform);
    RunChain();
}

std::optional<Vector3> TowerAttackSolver_Bullet::TryGetExternalAttackSpawnPosition() const {
    return scope_.externalPosition;
}

std::int64_t TowerAttackSolver_Bullet::AdditionalProjectileCount() const {
    // Two 32-bit counts can't overflow a 64-bit sum.
    return std::int64_t{scope_.decoratorProjectileCount} + scope_.externalProjectileCount;
}

// ---- the numbers and the template of a shot

void TowerAttackSolver_Bullet::FillExternalAttackBulletInfo(BulletInfo& destination) {
    // Override numbers are taken whole: neither the shot modifiers nor the princess's attack
    // skills touch them.
    if (scope_.overrideBulletInfo) return CopyBulletInfo(*scope_.overrideBulletInfo, destination);
    parentTower->FillBulletInfo(destination);
    // This replaces the damage rather than adding to it, so it has to come before the skills
    // change that value.
    ApplyShotModifiers(destination);
    // What she fires with her own hands is an attack of the princess; what a phantom of it fires isn't.
    if (destination.standPoint == UnitStandPoint::Player && !scope_.externalPosition)
        destination.damage =
            SkillEventManager::ModifyValue(ESkillTriggerType::OnPlayerAttacked, destination.damage);
}

void TowerAttackSolver_Bullet::ApplyShotModifiers(BulletInfo& destination) const {
    const UnitState* state = parentTower ? parentTower->UnitState() : nullptr;
    if (!state) return;
    // Without a percentage the damage that the tower filled in stands. With one, the attack is
    // read anew from the unit state, with the percentage included.
    if (scope_.baseAttackPercent != 0)
        destination.damage = DamageIntMath::TruncateToDamageInt(
            state->ReadScalarForShot(EUnitProperty::Atk, 0, scope_.baseAttackPercent));
    if (scope_.impulse != 0)
        destination.strenth =
            state->ReadScalarForShot(EUnitProperty::BulletImpulseStrenth, scope_.impulse, 0);
}

void TowerAttackSolver_Bullet::CopyBulletInfo(const BulletInfo& source, BulletInfo& destination) {
    destination = source;
}

SceneObject* TowerAttackSolver_Bullet::ResolveBulletPrefabForShot() const {
    SceneObject* current = scope_.bulletTemplate ? scope_.bulletTemplate.Get() : BulletPrefab.Get();
    const auto resolvers = OnResolveBulletPrefab.Capture();
    // Each listener is given the choice of those before it, so the last one that answers with a
    // template wins.
    for (std::size_t i = 0; i < resolvers.Count(); ++i)
        if (SceneObject* replacement = resolvers.Call(i, current)) current = replacement;
    return current;
}

void TowerAttackSolver_Bullet::NotifyRuntimeSpawnCaptureBuilt(BulletRuntimeSpawnCapture& capture,
                                                              SceneObject* bulletTemplate) {
    OnRuntimeSpawnCaptureBuilt.Raise(capture, bulletTemplate);
}

// Takes over what is fired and in which arrangement. The spawn point, the listeners and the chain
// remain this solver's own. The fields are overwritten even when the answer is false because the
// source has no BulletPrefab.
bool TowerAttackSolver_Bullet::TryCopyProjectileConfigFrom(const TowerAttackSolver_Bullet* source) {
    if (!source) return false;
    BulletPrefab = source->BulletPrefab;
    runtimeTemplate = source->runtimeTemplate;
    BulletSpawnArrangeType = source->BulletSpawnArrangeType;
    alineShootInterval = source->alineShootInterval;
    return static_cast<bool>(BulletPrefab);
}

// ---- the default attack

TowerAttackSolver_Bullet::AttackExecutionSnapshot TowerAttackSolver_Bullet::CaptureExecutionSnapshot() {
    AttackExecutionSnapshot snapshot;
    // Filled once for each attack, so skills that change the princess's damage are asked once and
    // not for each bullet.
    FillExternalAttackBulletInfo(snapshot.bulletInfo);
    snapshot.externalPosition = scope_.externalPosition;
    snapshot.bulletTemplate = ResolveBulletPrefabForShot();
    return snapshot;
}

bool TowerAttackSolver_Bullet::HasValidTargetForExecution(const AttackExecutionSnapshot& snapshot) {
    if (!snapshot.externalPosition) return IfHaveValidTarget();
    return std::ranges::any_of(lockedTargets, [&](const Ref<SceneObject>& target) {
        return IsTargetValidForExecution(target.Get(), snapshot);
    });
}

bool TowerAttackSolver_Bullet::IsTargetValidForExecution(const SceneObject* target,
                                                         const AttackExecutionSnapshot& snapshot) const {
    // A bullet that has just left may have led to the tower's own end.
    if (!target || !target->IsActiveSelf() || !parentTower || !parentTower->UnitState()) return false;
    if (!snapshot.externalPosition) return IfTargetValid(target);
    const float range = parentTower->ReadPropertyValue(EUnitProperty::AttackRange);
    const Vector2 offset = (target->Transform().Position() - *snapshot.externalPosition).XY();
    // The edge counts as in range: with range 5 an offset of (3, 4) gives 25 <= 25. The sign is
    // tested apart, since a range of -3 would square to 9 and a range of 0 would still accept a
    // target on the very spot.
    return range > 0 && offset.SquaredLength() <= range * range;
}

Vector3 TowerAttackSolver_Bullet::ResolveSpawnPosition(bool preferShootPosition) const {
    return ResolveSpawnPosition(scope_.externalPosition, preferShootPosition);
}

// The first place that applies wins: the external position, the guard formation, the muzzle of a
// held weapon, shootPosition if preferred, then the tower itself.
Vector3 TowerAttackSolver_Bullet::ResolveSpawnPosition(const std::optional<Vector3>& external,
                                                       bool preferShootPosition) const {
    if (external) return *external;
    TowerBase* tower = parentTower.Get();
    if (const auto formation = GuardTowerRuntimeQuery::TryGetDynamicTowerPosition(tower)) return *formation;
    const bool isHeld = tower && SurvivorWeaponSlot::IsHeld(&tower->Object());
    if (const auto* view = isHeld ? tower->TryGet<SurvivorHeldWeaponView>() : nullptr) {
        // The slot prepares the shot before the muzzle is read, so keep this order. It also means
        // that asking for the position of a held weapon is more than a plain read.
        SurvivorWeaponSlot::Current()->PrepareHeldWeaponShot(tower);
        return view->MuzzlePosition();
    }
    if (preferShootPosition && shootPosition) return shootPosition->Position();
    return tower ? tower->Transform().Position() : Vector3::Zero();
}

Vector2 TowerAttackSolver_Bullet::ResolveDirectionToTarget(const SceneObject* target, Vector3 origin,
                                                           Vector2 fallback) {
    const Vector2 offset = target ? (target->Transform().Position() - origin).XY() : Vector2::Zero();
    // An offset of zero has no direction and can't be normalized; it takes the fallback, as a
    // missing target does.
    return offset.SquaredLength() > std::numeric_limits<float>::denorm_min() ? offset.Normalized() : fallback;
}

// Needs a tower. A target right on the muzzle is aimed at from the tower's center: with the tower
// at (0, 0) and both others at (2, 0) the aim is (1, 0). If all three coincide, the result is
// zero.
Vector2 TowerAttackSolver_Bullet::ResolveAim(const SceneObject& target, Vector3 origin) const {
    const Vector2 fromTower = ResolveDirectionToTarget(&target, parentTower->Transform().Position(), {});
    return ResolveDirectionToTarget(&target, origin, fromTower);
}

void TowerAttackSolver_Bullet::ShootBulletBase() {
    if (!parentTower || !parentTower->UnitState()) return;
    const AttackExecutionSnapshot snapshot = CaptureExecutionSnapshot();
    if (!HasValidTargetForExecution(snapshot)) return;
    // The count is for each target, not shared among them. At zero or below, neither arrangement
    // fires.
    const std::int32_t count = ToInt32(parentTower->ReadPropertyValue(EUnitProperty::BulletNum) +
                                       static_cast<float>(AdditionalProjectileCount()));
    const float stepDegrees = parentTower->ReadPropertyValue(EUnitProperty::BulletSplitAngle);
    const float randomDegrees = parentTower->ReadPropertyValue(EUnitProperty::RandomBulletSplitAngle);

    // A copy is walked, because a spawned bullet may lead to changes in lockedTargets.
    const ScratchList<Ref<SceneObject>> targets;
    *targets = lockedTargets;
    for (const Ref<SceneObject>& target : targets) {
        // Tested again for each target, as the bullets for the one before may have changed what is
        // valid.
        if (!IsTargetValidForExecution(target.Get(), snapshot)) continue;
        const Vector2 aim = ResolveAim(*target, ResolveSpawnPosition(snapshot.externalPosition, false));
        if (BulletSpawnArrangeType == EMutilBulletSpawnArrange::aline) {
            StartAlineAttackSequence({target, aim, snapshot, randomDegrees, count});
            continue;
        }
        for (std::int32_t i = 0; i < count; ++i) {
            // Fans of an even count lean to one side. With a step of 10 degrees, 3 bullets leave
            // at -10, 0 and 10, while 4 leave at -10, 0, 10 and 20. The random part is drawn for
            // each bullet.
            const float degrees =
                stepDegrees * static_cast<float>(FanStep(i, count)) + RandomSpread(randomDegrees);
            SpawnBulletAuto(snapshot.bulletTemplate.Get(),
                            ResolveSpawnPosition(snapshot.externalPosition, false), target.Get(),
                            Turned(aim, degrees), true, &snapshot.bulletInfo);
        }
    }
}

// ---- bullets in a line

float TowerAttackSolver_Bullet::GetAlineShootInterval() const {
    return alineShootInterval > 0 ? alineShootInterval : kDefaultAlineSeconds;
}

void TowerAttackSolver_Bullet::StartAlineAttackSequence(AlineAttackSequence sequence) {
    // The first bullet leaves at once, and only a line with bullets left is queued. Of 3 bullets,
    // one flies now and two wait.
    if (sequence.remainingShots >= 1 && TryFireAlineShot(sequence) && sequence.remainingShots > 0)
        activeAlineAttackSequences_.push_back(std::move(sequence));
}

bool TowerAttackSolver_Bullet::TryFireAlineShot(AlineAttackSequence& sequence) {
    const AttackExecutionSnapshot& snapshot = sequence.snapshot;
    if (!IsTargetValidForExecution(sequence.target.Get(), snapshot)) return false;
    // The origin and the aim are found anew for each bullet, so a line follows the tower and its
    // target, while damage and template stay those of the snapshot.
    const Vector3 origin = ResolveSpawnPosition(snapshot.externalPosition, true);
    Vector2 aim = ResolveAim(*sequence.target, origin);
    if (Approximately(aim, Vector2::Zero())) aim = sequence.fallbackDirection;
    SpawnBulletAuto(snapshot.bulletTemplate.Get(), origin, sequence.target.Get(),
                    Turned(aim, RandomSpread(sequence.randomDegrees)), false, &snapshot.bulletInfo);
    --sequence.remainingShots;
    // Counted from this shot and not from when it was due: a slow frame delays the rest of the
    // line instead of bunching it up.
    sequence.nextShotTime = Clock().Time() + GetAlineShootInterval();
    return true;
}

void TowerAttackSolver_Bullet::TickAlineAttackSequences() {
    if (activeAlineAttackSequences_.empty()) return;
    if (!parentTower || parentTower->IsDead()) return activeAlineAttackSequences_.clear();
    // A shot may start another attack, or switch the solver off: the list is walked apart from that.
    const ScratchList<AlineAttackSequence> running;
    running->swap(activeAlineAttackSequences_);
    for (AlineAttackSequence& sequence : running) {
        // Leaving here also drops the sequences not yet walked, as they are only in the local
        // list.
        if (!IsLive()) return;
        // A shot due within the clock's drift counts as due, so that a rounding error doesn't cost
        // it another frame.
        const bool isDue = sequence.nextShotTime <= Clock().Time() + FrameClock::kDrift;
        // A target that is no longer valid ends its line for good; the bullets left aren't given
        // to another target. A line that isn't due yet is kept without testing its target.
        if (isDue && !TryFireAlineShot(sequence)) continue;
        if (sequence.remainingShots > 0 && IsLive())
            activeAlineAttackSequences_.push_back(std::move(sequence));
    }
}

// ---- one bullet

void TowerAttackSolver_Bullet::SpawnBulletAuto(SceneObject* bulletTemplate, Vector3 spawnPosition,
                                               SceneObject* target, Vector2 direction, bool isRandomSpeed,
                                               const BulletInfo* bulletInfo) {
    std::string reason;
    if (TrySpawnRuntimeBullet(bulletTemplate, spawnPosition, target, direction, isRandomSpeed, bulletInfo,
                              reason))
        return;
    GameLog::LogWarning("BulletRuntime 生成失败: " + (bulletTemplate ? bulletTemplate->Name() : "null") +
                        "，原因: " + reason);
}

bool TowerAttackSolver_Bullet::TrySpawnRuntimeBullet(SceneObject* bulletTemplate, Vector3 spawnPosition,
                                                     SceneObject* target, Vector2 direction,
                                                     bool isRandomSpeed, const BulletInfo* bulletInfo,
                                                     std::string& unsupportedReason) {
    TowerBase* tower = parentTower.Get();
    if (!tower || !tower->UnitState() || !bulletTemplate) {
        unsupportedReason = "父塔或子弹 prefab 为空";
        return false;
    }
    BulletTemplateAsset* resolved =
        BulletRuntimeTemplateRegistry::TryResolve(bulletTemplate, &unsupportedReason);
    if (!resolved) return false;

    BulletInfo info = BuildShotBulletInfo(isRandomSpeed, bulletInfo);
    BulletRuntimeSpawnCapture capture;
    // Here the tower's mechanisms, mana and genes add their rules and effects.
    BulletRuntimeSpawnCaptureBuilder::TryBuild(&info, tower, tower->GetSource(), resolved, true, capture);
    // Listeners see the capture after the tower's effects are in, but before the bond and princess
    // effects and before the request is made from it.
    NotifyRuntimeSpawnCaptureBuilt(capture, bulletTemplate);
    SkillBondCombatEffects::ApplySonicLockPenetrationBonus(*capture.Info, resolved->chaseTarget);
    PrincessShots::AppendEffects(tower->GetSource(), capture);

    BulletSpawnRequest request = capture.ToRequest(resolved);
    request.SourceTower = tower;
    request.SourceObject = tower->GetSource();
    request.TargetObject = target;
    request.SpawnPosition = spawnPosition.XY();
    request.Direction = direction;
    request.BulletLayer = bulletTemplate->Layer();
    ShowMuzzleFlash(*tower, *resolved, request.SpawnPosition, direction);
    if (BulletWorldDriver::Spawn(request)) return true;
    // With a driver present, a missing direction is given as the reason. A fan can run into that
    // when target, muzzle and tower coincide, since only lines have a fallback direction.
    unsupportedReason = BulletWorldDriver::Instance() ? "子弹没有飞行方向" : "BulletWorldDriver 尚未初始化";
    return false;
}

// Works on a copy, so each bullet of a fan draws its own speed from the same base and no bonus
// piles up. At speed 10 the draw adds between 1 and 2.
BulletInfo TowerAttackSolver_Bullet::BuildShotBulletInfo(bool isRandomSpeed, const BulletInfo* bulletInfo) {
    BulletInfo info;
    if (bulletInfo)
        CopyBulletInfo(*bulletInfo, info);
    else
        FillExternalAttackBulletInfo(info);
    // The bullets of a fan differ a little in speed, so that they don't fly as one wall.
    GiveSpeed(info, isRandomSpeed ? Random::Shared().Range(info.speed / 10, info.speed / 5) : 0);
    return info;
}

BulletInfo TowerAttackSolver_Bullet::AskNextBullet() {
    BulletInfo info;
    FillExternalAttackBulletInfo(info);
    // A replaced base strategy decides for itself how it fires, so its numbers are given without
    // the speed step of the default attack.
    if (baseAttackOverride_) return info;
    const bool isFan = BulletSpawnArrangeType == EMutilBulletSpawnArrange::split;
    // The middle between the tenth and the fifth that a fan bullet may gain: at speed 20 that is
    // 3, between 2 and 4.
    GiveSpeed(info, isFan ? info.speed * 0.15f : 0);
    return info;
}

void TowerAttackSolver_Bullet::GiveSpeed(BulletInfo& info, float extra) const {
    // The tower and its unit state must exist here. The bonuses are added before the clamp, so
    // they can't push the speed past the property's limits.
    info.speed = parentTower->UnitState()->ClampScalarValue(
        EUnitProperty::BulletSpeed, info.speed + extra + Skill_AirPump::GlobalBulletSpeedBonus);
    const float damagePerSpeed = Skill_AirPump::GlobalDamageBonusPerBulletSpeed;
    // The bonus is based on the clamped speed and rounds up: at speed 10, with 0.02 per unit of
    // speed, damage 7 becomes 1.2 * 7 = 8.4 and so 9. A bullet with damage below 1 gains nothing.
    if (info.damage >= 1 && damagePerSpeed > 0)
        info.damage = DamageIntMath::TruncateToDamageInt(
            std::ceil((info.speed * damagePerSpeed + 1) * static_cast<float>(info.damage)));
}

}  // namespace game
