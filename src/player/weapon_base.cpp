/*
 * Gives a weapon its numbers, its targets and its shots. OnCreate copies the weapon record into
 * the fields, and the first call of RequireWeaponState turns those fields into a unit state, to
 * which attack bonuses are then added under named keys. Targeting fills currentTarget_ from a
 * circle search or from the player's lock, and MakeShot uses it to place the bullet. Shots and
 * damage read the unit state and not the fields, so a field changed after the state was made
 * doesn't reach them. OnDestroy takes the state out of its home before letting the home go.
 */
#include "player/weapon_base.h"

#include "catalog/records/weapon_data.h"
#include "combat/ability_system/abilities/ability_set.h"
#include "combat/ability_system/definitions/catalog_set.h"
#include "combat/ability_system/values/engine_services.h"
#include "combat/ability_system/world/gameplay_ability_system_world.h"
#include "combat/session/combat_session.h"
#include "combat/unit_state/inspection/unit_attribute_inspection.h"
#include "combat/unit_state/schema/combat_attribute_schema.h"
#include "combat/unit_state/service/unit_state_service.h"
#include "core/events/events_manager.h"
#include "engine/base/exact_math.h"
#include "engine/base/numbers.h"
#include "engine/base/scratch_list.h"
#include "engine/base/text.h"
#include "engine/content/assets.h"
#include "engine/content/instantiate.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/render/sprite_renderer.h"
#include "field/bullets/bullet_runtime_spawn_utility.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/detect_target_comp_base.h"
#include "field/entities/obstacle_base.h"
#include "field/entities/player_controller.h"
#include "field/physics2d/light_body.h"
#include "field/physics2d/light_physics_system.h"
#include "run/loop/level_manager.h"
#include "skills/skill_event_manager.h"

#include <limits>

namespace game {

REGISTER_TYPE(WeaponBase)
    .Field("weaponName", &WeaponBase::weaponName)
    .Field("fireRate", &WeaponBase::fireRate)
    .Field("damage", &WeaponBase::damage)
    .Field("range", &WeaponBase::range)
    .Field("critic", &WeaponBase::critic)
    .Field("critDamageMultiplier", &WeaponBase::critDamageMultiplier)
    .Field("bulletPrefab", &WeaponBase::bulletPrefab)
    .Field("bulletSpeed", &WeaponBase::bulletSpeed)
    .Field("pivot", &WeaponBase::pivot)
    .Field("firePoint", &WeaponBase::firePoint)
    .Field("rotationSpeed", &WeaponBase::rotationSpeed)
    .Field("autoFire", &WeaponBase::autoFire)
    .Field("detectionRadius", &WeaponBase::detectionRadius)
    .Field("targetSearchInterval", &WeaponBase::targetSearchInterval)
    .Field("targetLayer", &WeaponBase::targetLayer)
    .Field("manualTargetFXPrefab", &WeaponBase::manualTargetFXPrefab)
    .Field("manualTargetFXOffset", &WeaponBase::manualTargetFXOffset);
// The code copes with these being unset: OnCreate fills pivot and firePoint, Attack does nothing
// without a bullet, and the marker falls back on a prefab loaded by path.
MAY_STAY_EMPTY(WeaponBase, "bulletPrefab", "firePoint", "manualTargetFXPrefab", "pivot");

namespace {

// Squared, so the distance meant is 0.2.
constexpr float kMinStableAimDistanceSqr = 0.04f;
// Within this much sideways the facing is kept, so that a target straight above or below doesn't
// make the weapon flip back and forth.
constexpr float kFacingFlipDeadZone = 0.05f;
// A shot begins at least this far before its target.
constexpr float kPointBlank = 0.25f;
// A direction whose squared length is no more than this counts as none.
constexpr float kNoDirection = 0.0001f;
constexpr std::string_view kManualTargetFXResourcePath = "Prefabs/UI/AimAni";
constexpr const char* kDefinitionVersion = "1";

// Takes a snapshot of the weapon's fields. An interval of 0.5 in fireRate becomes an attack speed
// of 2, and zero stays 0. Range and bullet speed get infinite bounds, and the ability set is empty
// because the weapon is here only for its attributes.
GameplayUnitDefinitionPtr DefineWeapon(const WeaponBase& weapon, const std::string& id) {
    constexpr float kUnlimited = std::numeric_limits<float>::infinity();
    return GameplayUnitDefinitionBuilder{
        .id = id,
        .version = kDefinitionVersion,
        .attack = static_cast<float>(weapon.damage),
        .attackSpeed = weapon.fireRate > 0 ? 1 / weapon.fireRate : 0,
        .criticalChance = weapon.critic,
        .criticalMultiplier = weapon.critDamageMultiplier,
        .abilities = std::make_shared<const GameplayAbilitySet>(id, std::vector<AbilitySetAbility>(),
                                                                std::vector<GameplayEffectSpec>()),
        .additionalAttributes = {{EUnitProperty::AttackRange, weapon.range, -kUnlimited, kUnlimited,
                                  kUnlimited},
                                 {EUnitProperty::BulletSpeed, weapon.bulletSpeed, -kUnlimited, kUnlimited,
                                  kUnlimited}},
    }
        .Build();
}

}  // namespace

// Where the weapon's state lives: in the run's session, or, in the camp, in a small world of its own.
struct WeaponBase::StateHome {
    // Either session is set, or ownWorld and ownStates are. The private service is built on the
    // private world and is declared after it, so it is destroyed first.
    std::shared_ptr<CombatSession> session;
    std::shared_ptr<GameplayAbilitySystemWorld> ownWorld;
    std::unique_ptr<UnitStateService> ownStates;

    StateHome() {
        if (const auto* level = LevelManager::TryGetExisting()) {
            // A level without a session is an error and not a reason for a private world: the
            // weapon's numbers would then live apart from the run's.
            if (!level->GameplaySession()) ThrowInvalidOperation("战斗武器必须等待会话绑定。");
            session = level->GameplaySession()->shared_from_this();
            return;
        }
        const auto catalogs = std::make_shared<GameplayCatalogSet>();
        const auto schema = std::make_shared<const CombatAttributeSchema>(catalogs);
        // The schema takes the catalogs while they are still open, and the world is created only
        // once they are sealed.
        catalogs->Seal();
        const auto services = std::make_shared<GameplayServiceSet>();
        services->clock = std::make_shared<EngineGameplayClock>();
        ownWorld = GameplayAbilitySystemWorld::Create(catalogs, services);
        ownStates = std::make_unique<UnitStateService>(*ownWorld, schema);
    }

    UnitStateService& States() const { return session ? *session->UnitStates() : *ownStates; }
};

WeaponBase::WeaponBase() = default;
WeaponBase::~WeaponBase() = default;

// The order counts. The data may change weaponName and the numbers, firePoint falls back on pivot,
// and OnAwake may rely on all of these. The picture is looked up last, so that it is found below
// the pivot as OnAwake leaves it.
void WeaponBase::OnCreate() {
    ApplyWeaponData();
    playerController_ = Object().TryGetAbove<PlayerController>();
    if (!owner && playerController_) owner = playerController_->Object();
    if (!pivot) pivot = Transform();
    if (!firePoint) firePoint = pivot;
    OnAwake();
    sr_ = pivot->Object().TryGetBelow<SpriteRenderer>();
}

// A skill may ask for its attack for the first time from within another unit's command, where no state can be
// made.
void WeaponBase::OnStart() {
    const auto* level = LevelManager::TryGetExisting();
    // In a level whose session isn't bound yet, StateHome would throw, so the state is then left
    // to its first use.
    if (!level || level->GameplaySession()) RequireWeaponState();
}

// The state is removed while its home still exists, and not at all if the service has already been
// disposed. A session is shared and is only let go; a private world is disposed here, its states
// before the world itself.
void WeaponBase::OnDestroy() {
    ClearManualLockedTarget();
    if (HasLiveState()) stateHome_->States().Remove(weaponState_->Id());
    weaponState_ = nullptr;
    if (const auto home = std::exchange(stateHome_, nullptr); home && home->ownWorld) {
        home->ownStates->Dispose();
        home->ownWorld->Dispose();
    }
}

// An explicit name wins. Otherwise the object's name is used without the ending that instantiated
// copies get, so Bow(Clone) looks for Bow.
std::string WeaponBase::ResolveWeaponDataId() const {
    constexpr std::string_view kCopy = "(Clone)";
    if (!weaponName.empty()) return weaponName;
    return Name().ends_with(kCopy) ? Name().substr(0, Name().size() - kCopy.size()) : Name();
}

void WeaponBase::ApplyWeaponData() {
    const std::string id = ResolveWeaponDataId();
    weaponData_ = id.empty() ? nullptr : Load<WeaponDataSO>(std::string(WeaponDataResourceFolder) + id);
    // Without a record the fields keep the values they already have.
    if (!weaponData_) return;
    if (!weaponData_->ID.empty()) weaponName = weaponData_->ID;
    // The record's AttackSpeed serves as an interval: DefineWeapon inverts fireRate, so 0.5 in the
    // record ends up as an attack speed of 2.
    fireRate = std::max(weaponData_->AttackSpeed, 0.0f);
    damage = RoundToInt(std::max(weaponData_->Damage, 0.0f));
    // Both get the same number, so the weapon looks for targets just as far as it counts them in
    // range.
    range = detectionRadius = std::max(weaponData_->Range, 0.0f);
    critic = std::max(weaponData_->CritRate, 0.0f);
    // Zero or less means that the record sets none, and the multiplier already on the weapon
    // stays. The other numbers are raised to zero instead.
    if (weaponData_->CritDamageMultiplier > 0) critDamageMultiplier = weaponData_->CritDamageMultiplier;
}

// The weapon's own object is the last resort, so the result is never null and callers use it
// without a check.
SceneObject* WeaponBase::GetSource() const {
    return owner ? owner.Get() : playerController_ ? &playerController_->Object() : &Object();
}

bool WeaponBase::IsInCombat() {
    return LevelManager::CurrentState() == LevelState::Combat;
}

// ---- numbers

bool WeaponBase::HasLiveState() const {
    // stateHome_ needs no test of its own: RequireWeaponState sets it before the state, and
    // OnDestroy clears the state first. The service can be disposed while the weapon still exists.
    return weaponState_ && !stateHome_->States().IsDisposed();
}

// Makes the home and the state on first use, and throws where StateHome does.
UnitState& WeaponBase::RequireWeaponState() {
    if (weaponState_) return *weaponState_;
    if (!stateHome_) stateHome_ = std::make_unique<StateHome>();
    UnitStateService& states = stateHome_->States();
    const std::string id = "Weapon." + ResolveWeaponDataId();
    // A definition is registered once for each id in a service. Another weapon with the same id
    // there reuses it, with the numbers it was registered with.
    if (!states.TryGetDefinition(id, kDefinitionVersion)) states.RegisterDefinition(DefineWeapon(*this, id));
    weaponState_ = states.Create(id, kDefinitionVersion, UnitContext::Field);
    return *weaponState_;
}

// The value is no part of the identity. That is how RemoveAttackContribution can build a source
// with value 0 and still name the one that was set under this key.
UnitAttributeSourcePtr WeaponBase::MakeAttackSource(std::string_view sourceKey, float value) {
    const UnitState& state = RequireWeaponState();
    return UnitAttributeSource::Create(
        {.target = state.Id(),
         .identity = AttributeSourceIdentity::Create({.ruleId = sourceKey,
                                                      .instanceKey = "Attack",
                                                      .originalUnit = state.Id(),
                                                      .runSourceId = {},
                                                      .contentId = state.Definition().Id(),
                                                      .contentVersion = kDefinitionVersion}),
         .attributeKey = InternedText("Combat.Attack"),
         .value = value,
         .scope = AttributeSourceScope::Field});
}

void WeaponBase::SetAttackContribution(std::string_view sourceKey, float value) {
    // Has to come before the state is asked for: after OnDestroy both pointers are null, and
    // RequireWeaponState would make a new state that is not cleaned up again.
    if (IsDestroyed() || (stateHome_ && stateHome_->States().IsDisposed())) return;
    if (IsBlank(sourceKey) || !std::isfinite(value)) ThrowArgument("玩家武器攻击来源输入无效。", "value");
    // Skills set their bonus again in every frame.
    if (weaponState_ && GetAttackContribution(sourceKey) == value) return;
    // This makes the state if there is none yet, so weaponState_ can be used below.
    const UnitAttributeSourcePtr source = MakeAttackSource(sourceKey, value);
    // A bonus of zero is removed and not stored, so idle skills leave no empty sources behind.
    if (ApproximatelyZero(value))
        weaponState_->RemoveSource(source->StableId());
    else
        weaponState_->SetSource(source);
}

// Percent bonuses are taken from the attack without any percent bonus, so they add up and don't
// compound. With attack 10, 50 and 20 percent give 5 and 2, in either order, and the total is 17.
// The result is stored as a fixed amount, so it has to be set again when the rest of the attack
// changes.
void WeaponBase::SetAttackPercentContribution(std::string_view sourceKey, float percent) {
    if (IsDestroyed() || (stateHome_ && stateHome_->States().IsDisposed())) return;
    // A key stays in the list after its bonus is removed. That does no harm to the sum, since a
    // removed bonus counts as 0.
    if (std::ranges::count(percentKeys_, sourceKey) == 0) percentKeys_.emplace_back(sourceKey);
    float attack = RequireWeaponState().ReadScalar(EUnitProperty::Atk);
    for (const std::string& key : percentKeys_) attack -= GetAttackContribution(key);
    // The subtraction may leave a hair less than the whole number that is meant.
    SetAttackContribution(sourceKey, std::floor(std::floor(attack + 0.001f) * percent / 100 + 0.001f));
}

// Does nothing without a live state, so a removal doesn't create one.
void WeaponBase::RemoveAttackContribution(std::string_view sourceKey) {
    if (HasLiveState() && !IsBlank(sourceKey))
        weaponState_->RemoveSource(MakeAttackSource(sourceKey, 0)->StableId());
}

float WeaponBase::GetAttackContribution(std::string_view sourceKey) const {
    if (!HasLiveState() || IsBlank(sourceKey)) return 0;
    return weaponState_->SumActiveAttributeSources(sourceKey, EUnitProperty::Atk,
                                                   EPropertyBonusType::AddValue);
}

// Rounds down: an attack of 12.9 deals 12.
std::int32_t WeaponBase::GetCurrentDamage() {
    return FloorToInt(RequireWeaponState().ReadScalar(EUnitProperty::Atk));
}

std::int32_t WeaponBase::GetCurrentDamageExcludingContribution(std::string_view sourceKey) {
    return FloorToInt(RequireWeaponState().ReadScalarWithoutRule(EUnitProperty::Atk, sourceKey));
}

UnitAttributeView WeaponBase::CaptureAttackView() {
    return RequireWeaponState().CaptureAttributeView(EUnitProperty::Atk);
}

// ---- shots

BulletInfo WeaponBase::GetBulletInfo() {
    BulletInfo info;
    // Skills may change the damage of this shot; their result goes into the bullet and isn't
    // written back to the weapon's state.
    info.damage = SkillEventManager::ModifyValue(ESkillTriggerType::OnPlayerAttacked, GetCurrentDamage());
    const UnitState& state = RequireWeaponState();
    info.speed = state.ReadScalar(EUnitProperty::BulletSpeed);
    info.CriHitRate = state.ReadScalar(EUnitProperty::CriHitRate);
    info.CriHitDamage = state.ReadScalar(EUnitProperty::CriHitDamage);
    info.sourceID = owner ? owner->Name() : "";
    info.standPoint = UnitStandPoint::Player;
    return info;
}

// An empty result makes MakeShot leave the extra hit rule off.
std::optional<ProjectileHitRuleSpec> WeaponBase::TryBuildAttackHitRule() const {
    return std::nullopt;
}

BulletRuntimeSpawnOptions WeaponBase::MakeShot(BulletInfo& info, Vector2 direction) const {
    BulletRuntimeSpawnOptions shot;
    shot.BulletObjectTemplate = bulletPrefab.Get();
    // The options only point at info, so it must outlive the spawn. Attack keeps it in a local for
    // that long.
    shot.BulletInfo = &info;
    shot.SourceObject = GetSource();
    shot.SpawnPosition = firePoint->Position();
    // The muzzle may reach past a target that stands right at her feet.
    if (currentTarget_) {
        // With the pivot at 0, the muzzle at 1 and a target at 0.8 on the line of fire, the target
        // lies 0.2 behind the muzzle, so the shot starts at 0.55 instead. The second test leaves
        // the muzzle alone when the target is well beyond it but off to the side of the direction.
        const Vector2 target = currentTarget_->Transform().Position().XY();
        if (Dot(target - shot.SpawnPosition.XY(), direction) < kPointBlank &&
            Distance(target, ResolveStableAimOrigin().XY()) <
                Distance(shot.SpawnPosition.XY(), ResolveStableAimOrigin().XY()) + kPointBlank)
            shot.SpawnPosition = Vector3(target - direction * kPointBlank, shot.SpawnPosition.z);
        // Measured after the start may have moved, so in the example above it is 0.25.
        shot.DistanceToTarget = Distance(target, shot.SpawnPosition.XY());
    }
    shot.Direction = direction;
    const auto rule = TryBuildAttackHitRule();
    shot.HasExtraHitRule = rule.has_value();
    if (rule) shot.ExtraHitRule = *rule;
    return shot;
}

void WeaponBase::Attack(Vector3 direction) {
    if (!CanAttack() || !bulletPrefab || !firePoint) return;
    // Kept for later too: it stands in when a target is too close to give a direction of its own.
    lastShootDir_ = direction.Normalized();
    BulletInfo info = GetBulletInfo();
    // The feedback plays only when a bullet was really spawned.
    if (BulletRuntimeSpawnUtility::Spawn(MakeShot(info, lastShootDir_.XY()))) OnAttackFeedback();
}

void WeaponBase::PlayWeaponAttackScaleFeedback() {
    PlayAttackScalePunch(sr_ ? sr_->Transform() : pivot ? *pivot : Transform());
}

// ---- targets

bool WeaponBase::IsLivingHostileEnemy(const EnemyBase* enemy) {
    // Less than 1 health counts as dead even if the enemy doesn't say so yet. A null enemy gives
    // false.
    return enemy && enemy->Object().IsActive() && !enemy->IsDead() && enemy->Hp() >= 1 &&
           enemy->CheckOppositeStandPoint(UnitStandPoint::Player) &&
           !DetectTargetCompBase::IsGhosted(&enemy->Object());
}

// An enemy must be alive and hostile, and an obstacle must not be dead. An active object that is
// neither of the two is accepted.
bool WeaponBase::IsValidAttackTarget(SceneObject* target) {
    if (!target || !target->IsActive() || DetectTargetCompBase::IsGhosted(target)) return false;
    if (const auto* enemy = target->TryGet<EnemyBase>()) return IsLivingHostileEnemy(enemy);
    const auto* obstacle = target->TryGet<ObstacleBase>();
    return !obstacle || !obstacle->IsDead();
}

void WeaponBase::NotifyTargetSelected(const SceneObject* target) {
    if (target && target->TryGet<ObstacleBase>()) EventsManager::CallEvent<EventType::T0_OnObstacleClick>();
}

void WeaponBase::SetTarget(SceneObject* target) {
    currentTarget_ = target;
    hasFindTarget_ = target != nullptr;
    NotifyTargetSelected(target);
}

// A collider may sit on a child, so the search climbs to the first object that is a unit. It ends
// there: a friendly or ghosted unit gives null, and its parents aren't tried.
SceneObject* WeaponBase::ResolveTargetObject(const LightCollider2D* collider) const {
    for (SceneObject* object = collider ? &collider->Object() : nullptr; object; object = object->Parent())
        if (const auto* unit = object->TryGet<IUnit>()) {
            const bool isHostile = unit->CheckOppositeStandPoint(UnitStandPoint::Player);
            return isHostile && !DetectTargetCompBase::IsGhosted(object) ? object : nullptr;
        }
    return nullptr;
}

// Whatever results held is cleared first, even when there is no physics system to ask. A unit with
// several colliders appears once, and the list isn't sorted by distance.
void WeaponBase::GetTargetsInRange(std::vector<Ref<SceneObject>>& results, Vector2 center, float radius,
                                   LayerMask layers) {
    results.clear();
    LightPhysicsSystem* physics = LightPhysicsSystem::Instance();
    if (!physics) return;
    const ScratchList<Ref<LightCollider2D>> colliders;
    physics->Queries().OverlapCircle(center, radius, layers, *colliders);
    for (const Ref<LightCollider2D>& collider : colliders) {
        const Ref<SceneObject> target = ResolveTargetObject(collider.Get());
        // A unit's colliders mostly come one after another, so the search runs from the end.
        if (target && target->IsActive() &&
            std::find(results.rbegin(), results.rend(), target) == results.rend())
            results.push_back(target);
    }
}

SceneObject* WeaponBase::GetNearestTarget() {
    const Vector2 origin = Transform().Position().XY();
    const ScratchList<Ref<SceneObject>> candidates;
    GetTargetsInRange(*candidates, origin, detectionRadius, targetLayer);
    currentTarget_ = nullptr;
    float nearestSquared = std::numeric_limits<float>::max();
    for (const Ref<SceneObject>& candidate : candidates) {
        const float squared = (candidate->Transform().Position().XY() - origin).SquaredLength();
        // Distance is compared first, so the fuller check runs only for candidates that could win.
        // Of two equally near ones the first found stays.
        if (squared >= nearestSquared || !IsValidAttackTarget(candidate.Get())) continue;
        if (manualLockedTarget_ &&
            !(candidate->TryGet<EnemyBase>() && IsTargetWithinAttackRange(candidate.Get())))
            continue;
        currentTarget_ = candidate;
        nearestSquared = squared;
    }
    // Finding a target doesn't raise the flag here; the search only lowers it.
    if (!currentTarget_) hasFindTarget_ = false;
    return currentTarget_.Get();
}

// A target exactly on the edge is in range. With a radius of zero nothing is.
bool WeaponBase::IsTargetWithinAttackRange(const SceneObject* target) const {
    return target && detectionRadius > 0 &&
           Distance(ResolveStableAimOrigin().XY(), target->Transform().Position().XY()) <= detectionRadius;
}

// Asking uses the turn up. With an interval of 0.5, a yes at time 10 means no until 10.5.
bool WeaponBase::TakeSearchTurn() {
    if (Clock().Time() < nextSearchTime_) return false;
    nextSearchTime_ = Clock().Time() + targetSearchInterval;
    return true;
}

void WeaponBase::RefreshTarget() {
    // The lock is asked first, so a search turn isn't spent here while the lock decides the
    // target.
    if (!TryUseManualLockedTarget() && TakeSearchTurn()) GetNearestTarget();
}

// ---- the target that the player has locked

bool WeaponBase::ToggleManualLockedTarget(SceneObject* target) {
    // Null or the same target again releases the lock, while a target refused below leaves the old
    // lock standing.
    if (!target || manualLockedTarget_ == target) {
        ClearManualLockedTarget();
        return false;
    }
    if (!CanManuallyLockTarget(target)) return false;
    ClearManualLockedTarget();
    manualLockedTarget_ = target;
    TryUseManualLockedTarget();
    hasFindTarget_ = static_cast<bool>(currentTarget_);
    NotifyTargetSelected(target);
    return true;
}

void WeaponBase::ClearManualLockedTarget() {
    if (currentTarget_ == manualLockedTarget_) currentTarget_ = nullptr;
    manualLockedTarget_ = nullptr;
    hasFindTarget_ = false;
    if (const auto marker = std::exchange(manualTargetFXInstance_, nullptr)) {
        // Hidden first, so that the marker is gone from view even if its destruction takes effect
        // later.
        marker->SetActive(false);
        World().Destroy(*marker);
    }
}

// True means that a lock is in force, not that there is something to shoot at: currentTarget_ may
// still be null.
bool WeaponBase::TryUseManualLockedTarget() {
    if (manualLockedTarget_.Id() == 0) return false;
    if (!IsValidAttackTarget(manualLockedTarget_.Get())) {
        ClearManualLockedTarget();
        return false;
    }
    if (IsTargetWithinAttackRange(manualLockedTarget_.Get())) {
        currentTarget_ = manualLockedTarget_;
    } else {
        // While the locked target is out of range, another enemy may be shot at, and it is kept as
        // long as it is valid and in range. Without one the search time is set back to 0, so that
        // a new search runs at once and not after the interval.
        const bool hasStandIn = currentTarget_ != manualLockedTarget_ &&
                                IsValidAttackTarget(currentTarget_.Get()) &&
                                IsTargetWithinAttackRange(currentTarget_.Get());
        if (!hasStandIn) nextSearchTime_ = 0;
        if (TakeSearchTurn()) GetNearestTarget();
    }
    UpdateManualLockVisual();
    return true;
}

void WeaponBase::UpdateManualLockVisual() {
    // An inactive target ends the whole lock, not just its marker.
    if (!manualLockedTarget_ || !manualLockedTarget_->IsActive()) return ClearManualLockedTarget();
    if (!manualTargetFXInstance_) {
        const auto marker =
            manualTargetFXPrefab ? manualTargetFXPrefab : Load<SceneObject>(kManualTargetFXResourcePath);
        // Without a prefab the lock works as usual, just unmarked.
        if (!marker) return;
        manualTargetFXInstance_ = Instantiate(*marker, Placement{.active = true});
    }
    manualTargetFXInstance_->Transform().SetPosition(LightBody2D::SeenPosition(*manualLockedTarget_) +
                                                     manualTargetFXOffset);
}

// ---- aiming

Vector3 WeaponBase::ResolveStableAimOrigin() const {
    return pivot ? pivot->Position() : GetSource()->Transform().Position();
}

// Very close to the origin a small step of the target would swing the aim widely, so the last
// shot's direction is used there, and before the first shot the side the weapon faces. The result
// isn't normalized.
Vector3 WeaponBase::ResolveStableAimDirection(const SceneObject* target) const {
    const Vector3 offset =
        target ? target->Transform().Position() - ResolveStableAimOrigin() : Vector3::Zero();
    if (offset.SquaredLength() > kMinStableAimDistanceSqr) return offset;
    if (lastShootDir_.SquaredLength() > kNoDirection) return lastShootDir_;
    return {isFacingRight_ ? 1.0f : -1.0f, 0};
}

// Depth is dropped before the length is tested, so an aim straight along z counts as none. The
// last shot and then plain right step in, which gives a direction of length 1 in each case.
Vector2 WeaponBase::ResolveShotDirection(Vector3 aim) const {
    for (const Vector3 direction : {aim, lastShootDir_})
        if (direction.XY().SquaredLength() > kNoDirection) return direction.XY().Normalized();
    return {1, 0};
}

// The facing stays at an x of 0.03, turns right at 0.06 and left at -0.06.
bool WeaponBase::ShouldFaceRightWithDeadZone(Vector3 direction) const {
    return std::abs(direction.x) <= kFacingFlipDeadZone ? isFacingRight_ : direction.x > 0;
}

void WeaponBase::TurnPivotToward(float degrees, bool facesRight) {
    if (!pivot) return;
    // Turns by a share of the remaining angle, so it slows as it gets there; the clamp stops a
    // long frame from turning too far.
    pivot->SetRotation(SlerpUnclamped(pivot->Rotation(), Quaternion::FromZ(degrees),
                                      Clamp01(rotationSpeed * Clock().Delta())));
    // The new facing is stored in the same step, and the scale is touched only when the side
    // really changes.
    if (std::exchange(isFacingRight_, facesRight) == facesRight) return;
    // Mirrored, so that it isn't held upside down.
    Vector3 scale = pivot->LocalScale();
    // Taking the absolute value first makes the sign right whatever it was, and keeps the size:
    // 1.2 becomes -1.2 on the left and 1.2 again on the right.
    scale.y = facesRight ? std::abs(scale.y) : -std::abs(scale.y);
    pivot->SetLocalScale(scale);
}

// An aim with almost no length leaves both angle and facing as they are.
void WeaponBase::TurnPivotToward(Vector3 aim) {
    if (aim.SquaredLength() > kNoDirection)
        TurnPivotToward(exact::Atan2(aim.y, aim.x) * kRadiansToDegrees, ShouldFaceRightWithDeadZone(aim));
}

}  // namespace game
