/*
 * Lets objects on the field act on a bullet that touches them: a focus lens raises its damage, a
 * shade plate reflects it and a split lens replaces it with a fan of children. Each takes the
 * bullet in TryHandleRuntimeBullet and tells its caller by the result whether it dealt with it.
 * The focus lens and the plate remember bullets by instance id until combat ends or they are
 * disabled, and the plates share one count of gains per bullet. The proxies at the end supply a
 * collider that bullets can touch, and hold none of these rules.
 */
#include "field/bullets/bullet_collision_relays.h"

#include "catalog/damage/damage_int_math.h"
#include "engine/base/numbers.h"
#include "engine/base/scratch_list.h"
#include "engine/registry/register.h"
#include "engine/scene/process_hooks.h"
#include "field/bullets/bullet_world.h"
#include "field/bullets/projectile_bounce_runtime_utility.h"
#include "field/entities/obstacle_base.h"
#include "field/grid/grid_cells_group.h"
#include "field/grid/grid_unit.h"
#include "field/physics2d/light_collider.h"
#include "field/physics2d/light_composite_collider.h"
#include "run/loop/level_manager.h"
#include "skills/new_meta_skill_runtime.h"

namespace game {

REGISTER_TYPE(FocusLensCollisionRelay);
REGISTER_TYPE(ShadePlateCollisionRelay);
REGISTER_TYPE(SplitLensCollisionRelay);
REGISTER_TYPE(FissionWallBulletProxy);
REGISTER_TYPE(MirrorCrystalBulletProxy);

namespace {

// The cosine of 15 degrees: a pass within that of the last one is the same pass.
constexpr float kRepeatPassDirectionDotThreshold = 0.9659258f;
// In degrees, from the first child to the last.
constexpr float kDefaultSplitSpreadAngle = 30;
constexpr LayerMask kFriendlyBullets{Layers::kBullet, Layers::kPlayerBullet};

void SetMask(LightCompositeCollider2D& composite, LayerMask mask) {
    composite.SetCollisionMask(mask);
    composite.RefreshRuntimeColliders();
}

void SetMask(LightCollider2D& collider, LayerMask mask) {
    collider.SetCollisionMask(mask);
    collider.RefreshWorldShape();
}

constexpr std::int32_t kMostGainsWithoutEnd = 3;
// Bounces that have raised a bullet's damage, by its instance id and across all plates; the hook
// below empties it so that no ids outlive a reset.
std::unordered_map<std::int32_t, std::int32_t> mirrorGainsByBullet;
REGISTER_HOOK(ProcessStage::Reset, "ShadePlateCollisionRelay", [] { mirrorGainsByBullet.clear(); });

// Adds layers to those the collider meets already and takes none away; null is passed over.
template <class Collider>
void Widen(Collider* collider, LayerMask layers) {
    if (collider) SetMask(*collider, LayerMask(collider->CollisionMask().bits | layers.bits));
}

template <class Collider>
void RememberMasks(const SceneObject& root, std::vector<std::pair<Ref<Collider>, LayerMask>>& masks) {
    for (Collider* collider : root.GetAllBelow<Collider>(true))
        masks.emplace_back(collider, collider->CollisionMask());
}

// Colliders that are gone by now are skipped, and the list is emptied so that a second call
// changes nothing.
template <class Collider>
void RestoreMasks(std::vector<std::pair<Ref<Collider>, LayerMask>>& masks) {
    for (const auto& [collider, mask] : masks)
        if (collider) SetMask(*collider, mask);
    masks.clear();
}

template <class T>
void AddOnce(std::vector<T*>& list, T* item) {
    if (item && std::ranges::find(list, item) == list.end()) list.push_back(item);
}

bool IsFriendlyProjectile(const BulletRuntime& bullet) {
    return bullet.Identity.Kind == BulletKind::Projectile &&
           SplitLensCollisionRelay::IsPlayerOwnedStandPoint(bullet.Refs.StandPoint);
}

// A reduction of 30 gives 0.7; above 100 the result stays at 0, and for a negative one at 1.
float MultiplierAfterReduction(float percent) {
    return Clamp(100 - percent, 0.0f, 100.0f) / 100;
}

}  // namespace

// Does nothing while a subscription is held, or while there is no level yet; a later call tries
// again.
void BulletMemoryRelay::SubscribeCombatEnd() {
    if (LevelManager* level = combatEnd_ ? nullptr : LevelManager::TryGetExisting())
        combatEnd_ = level->OnCombatEnd.Subscribe(this, &BulletMemoryRelay::ResetState);
}

void BulletMemoryRelay::OnDisable() {
    combatEnd_.reset();
    ResetState();
}

void FocusLensCollisionRelay::Initialize(float bonusPercent, BonusProvider provider) {
    Configure(bonusPercent, std::move(provider));
    Widen(TryGet<LightCompositeCollider2D>(), kFriendlyBullets);
    Widen(TryGet<LightCollider2D>(), kFriendlyBullets);
}

void FocusLensCollisionRelay::Configure(float bonusPercent, BonusProvider provider) {
    SetEnabled(true);
    damageBonusProvider_ = std::move(provider);
    damageBonusPercent_ = std::max(0.0f, bonusPercent);
    SubscribeCombatEnd();
}

// Replaces the entry of this source, so setting it twice doesn't add up. A percent of 0 or less
// only removes it, which RemoveSourceDamageBonus relies on.
void FocusLensCollisionRelay::SetSourceDamageBonus(std::int32_t sourceKey, float percent) {
    std::erase_if(damageBonusPercentBySource_, [&](const auto& bonus) { return bonus.first == sourceKey; });
    if (percent > 0) damageBonusPercentBySource_.emplace_back(sourceKey, percent);
}

void FocusLensCollisionRelay::AddPassThroughHandler(IFocusLensPassThroughHandler* handler) {
    AddOnce(passThroughHandlers_, handler);
}

// The provider or else the stored percent is the base, and the sources are added to it: 20 stored
// with sources of 10 and 5 give 35, and a provider that returns 50 gives 65.
float FocusLensCollisionRelay::ResolveDamageBonusPercent() const {
    float percent = damageBonusProvider_ ? std::max(0.0f, damageBonusProvider_()) : damageBonusPercent_;
    for (const auto& [source, bonus] : damageBonusPercentBySource_) percent += bonus;
    return percent;
}

bool FocusLensCollisionRelay::BeginHandle(std::int32_t bulletId, Vector2 direction) {
    SubscribeCombatEnd();
    const auto [last, isFirst] = lastHandledDirectionByBullet_.try_emplace(bulletId, direction);
    // The direction is compared with that of the last counted pass, as a refused one isn't stored.
    // After a pass at 0 degrees one at 10 is refused, but one at 20 counts.
    if (!isFirst && Dot(last->second, direction) >= kRepeatPassDirectionDotThreshold) return false;
    last->second = direction;
    return true;
}

// True for each friendly projectile, also when the pass earns no bonus, since the bullet is still
// moved on through the lens.
bool FocusLensCollisionRelay::TryHandleRuntimeBullet(BulletRuntime& bullet, Vector2 contactPoint) {
    if (!IsFriendlyProjectile(bullet)) return false;
    const Vector2 direction = bounce::DirectionOrRight(bullet.Motion.Direction);
    if (BeginHandle(bullet.Identity.InstanceId, direction)) {
        const float percent = ResolveDamageBonusPercent();
        for (std::int32_t stack = 0; stack < stackCount_; ++stack) bounce::RaiseDamage(bullet, percent);
        for (std::size_t i = 0; i < passThroughHandlers_.size(); ++i)
            passThroughHandlers_[i]->OnRuntimeBulletPass(*this, bullet, contactPoint);
    }
    bounce::Place(bullet, {contactPoint + direction * bounce::EstimatePadding(bullet), direction});
    return true;
}

void ShadePlateCollisionRelay::Initialize(float bonusPercent, std::int32_t maximumBounces,
                                          bool reflectPlayerProjectiles) {
    Configure(bonusPercent, maximumBounces, reflectPlayerProjectiles);
    Widen(TryGet<LightCompositeCollider2D>(), {Layers::kBullet});
}

void ShadePlateCollisionRelay::Configure(float bonusPercent, std::int32_t maximumBounces,
                                         bool reflectPlayerProjectiles) {
    SetEnabled(true);
    reflectPlayerProjectiles_ = reflectPlayerProjectiles;
    maxBounceCount_ = std::max(0, maximumBounces);
    damageBonusPercent_ = std::max(0.0f, bonusPercent);
    SubscribeCombatEnd();
}

void ShadePlateCollisionRelay::ResetState() {
    bullets_.clear();
    mirrorGainsByBullet.clear();
}

ShadePlateResult ShadePlateCollisionRelay::TryHandleRuntimeBullet(BulletRuntime& bullet, Vector2 normal,
                                                                  Vector2 contactPoint) {
    if (!reflectPlayerProjectiles_ && bullet.Refs.StandPoint == UnitStandPoint::Player)
        return ShadePlateResult::NotHandled;
    // An enemy aims at a crystal only when it bars the last way to the dragon, and would never break it. At
    // an item he aims as at any other, and that one his shots can't harm.
    if (bullet.Refs.StandPoint == UnitStandPoint::Monster && bullet.Refs.TargetObject == &Object() &&
        Object().TryGet<ObstacleBase>())
        return ShadePlateResult::NotHandled;
    SubscribeCombatEnd();
    Memory& memory = bullets_[bullet.Identity.InstanceId];
    // The frame is stored even when the contact is refused. Several contacts with one plate in a
    // single frame therefore cost one bounce, and a plate with a maximum of 0 absorbs whatever
    // gets this far.
    if (std::exchange(memory.lastHandledFrame, Clock().Frame()) == Clock().Frame() ||
        memory.bounceCount >= maxBounceCount_)
        return ShadePlateResult::Absorbed;
    ++memory.bounceCount;

    const Vector2 direction = bounce::DirectionOrRight(bullet.Motion.Direction);
    // Turned round, the normal points from the plate back to the bullet. Without a usable one the
    // plate is taken to face the shot head-on, which sends it straight back.
    const Vector2 surface = bounce::IsUsable(normal) ? -normal.Normalized() : -direction;
    // However many mirrors it meets, a shot gains from no more bounces than one of them gives. Between two
    // crystals it may fly to and fro for as long as it likes.
    const std::int32_t mostGains = maxBounceCount_ == kWithoutEnd ? kMostGainsWithoutEnd : maxBounceCount_;
    if (std::int32_t& gains = mirrorGainsByBullet[bullet.Identity.InstanceId]; gains < mostGains) {
        ++gains;
        bounce::RaiseDamage(bullet, damageBonusPercent_);
        ProjectileBounceRuntimeUtility::ApplyRuntimeRulerBounceEffects(bullet);
    } else {
        // Past the cap only the life span is handled; neither the damage nor the ruler effects are
        // applied.
        ProjectileBounceRuntimeUtility::ApplyRuntimeBounceLifeSpan(bullet);
    }
    // Moved off the surface by its padding so that it doesn't start the new flight inside the
    // plate.
    bounce::Place(bullet, {contactPoint + surface * bounce::EstimatePadding(bullet),
                           bounce::Reflect(direction, surface)});
    return ShadePlateResult::Reflected;
}

void SplitLensCollisionRelay::OnCreate() {
    // A Retain may come before this, and then the lens has to stay enabled.
    if (retainCount_ == 0) SetEnabled(false);
}

SplitLensCollisionRelay* SplitLensCollisionRelay::ResolveForHit(const LightCollider2D* collider) {
    auto* lens = collider ? collider->Object().TryGetAbove<SplitLensCollisionRelay>() : nullptr;
    return lens && lens->IsActiveAndEnabled() ? lens : nullptr;
}

void SplitLensCollisionRelay::Retain(float damageReductionPercent, std::int32_t splitCount,
                                     SplitCallback onSplit) {
    RetainWithDamageMultiplier(MultiplierAfterReduction(damageReductionPercent), splitCount,
                               std::move(onSplit), false, false);
}

void SplitLensCollisionRelay::RetainWithDamageBonus(float bonusPercent, std::int32_t splitCount,
                                                    SplitCallback onSplit, bool damageOnRepeatedPass) {
    RetainWithDamageMultiplier(1 + bonusPercent / 100, splitCount, std::move(onSplit), damageOnRepeatedPass,
                               false);
}

void SplitLensCollisionRelay::RetainFromTemplate(float damageReductionPercent, std::int32_t splitCount) {
    RetainWithDamageMultiplier(MultiplierAfterReduction(damageReductionPercent), splitCount, {}, false, true);
}

// Each call overwrites the callback, the split count and the multiplier, so the last holder's
// values hold for all. Only the wish for damage on repeated passes adds up, and it lasts until the
// last release.
void SplitLensCollisionRelay::RetainWithDamageMultiplier(float multiplier, std::int32_t splitCount,
                                                         SplitCallback onSplit, bool damageOnRepeatedPass,
                                                         bool areMasksSet) {
    // Later holders would find masks already widened, so only the first one records them.
    if (retainCount_++ == 0 && !areMasksSet) {
        RememberMasks(Object(), compositeOriginalMasks_);
        RememberMasks(Object(), colliderOriginalMasks_);
    }
    SetEnabled(true);
    onSplitTriggered_ = std::move(onSplit);
    SetSplitCount(splitCount);
    damageMultiplier_ = std::max(0.0f, multiplier);
    applyDamageOnRepeatedPass_ = applyDamageOnRepeatedPass_ || damageOnRepeatedPass;
    if (!areMasksSet) WidenMasks();
}

void SplitLensCollisionRelay::WidenMasks() {
    for (auto* composite : Object().GetAllBelow<LightCompositeCollider2D>(true))
        Widen(composite, kFriendlyBullets);
    for (auto* collider : Object().GetAllBelow<LightCollider2D>(true)) Widen(collider, kFriendlyBullets);
}

// Until the last holder lets go nothing but the count changes. The last release puts back the
// masks and defaults, and also drops providers that were not removed.
void SplitLensCollisionRelay::Release() {
    retainCount_ = std::max(0, retainCount_ - 1);
    if (retainCount_ > 0) return;
    RestoreMasks(compositeOriginalMasks_);
    RestoreMasks(colliderOriginalMasks_);
    onSplitTriggered_ = nullptr;
    damageMultiplier_ = 1;
    splitCount_ = 1;
    applyDamageOnRepeatedPass_ = false;
    extraRuntimeEffectProviders_.clear();
    SetEnabled(false);
}

void SplitLensCollisionRelay::AddExtraRuntimeEffectProvider(ISplitLensExtraRuntimeEffectProvider* provider) {
    AddOnce(extraRuntimeEffectProviders_, provider);
}

std::int32_t SplitLensCollisionRelay::GetEffectiveSplitCount() const {
    return std::max(1, AddSaturating(splitCount_, NewMetaSkillRuntime::VenetianBlindsExtraSplitCount()));
}

Vector2 SplitLensCollisionRelay::ComputeSplitDirection(Vector2 baseDirection, std::int32_t index,
                                                       std::int32_t count) {
    // Also keeps the division by count - 1 below from being one by zero.
    if (count < 2) return baseDirection;
    // Spreads the children evenly about the old direction: 2 of them fly at -15 and 15 degrees, 3
    // at -15, 0 and 15.
    return BulletWorld::RotateOffset(
        baseDirection,
        kDefaultSplitSpreadAngle * (static_cast<float>(index) / static_cast<float>(count - 1) - 0.5f));
}

// Damage of 15 at a multiplier of 0.5 gives 7.5, cut to 7. Damage below 1 is passed on unchanged.
std::int32_t SplitLensCollisionRelay::ComputeChildDamage(std::int32_t damage) const {
    return damage < 1 ? damage
                      : DamageIntMath::TruncateToDamageInt(damageMultiplier_ * static_cast<float>(damage));
}

// A copy is called, since the callback may release the lens.
void SplitLensCollisionRelay::NotifySplitTriggered() const {
    if (const SplitCallback onSplit = onSplitTriggered_) onSplit();
}

SplitLensResult SplitLensCollisionRelay::TryHandleRuntimeBullet(BulletRuntime& bullet, Vector2 contactPoint,
                                                                BulletWorld& world) {
    if (GetEffectiveSplitCount() <= 1 || !IsFriendlyProjectile(bullet)) return SplitLensResult::NotHandled;
    // The marker is on the bullet, not in the lens, so a child isn't split by another lens either.
    if (HasSplitMarker(bullet)) {
        const Vector2 direction = bounce::DirectionOrRight(bullet.Motion.Direction);
        // Changes the child's damage again only when it comes from a clearly new direction, and
        // stores that direction for the next pass.
        if (applyDamageOnRepeatedPass_ &&
            Dot(direction, bullet.Motion.SplitLensLastPassDirection) < kRepeatPassDirectionDotThreshold) {
            bullet.Motion.SplitLensLastPassDirection = direction;
            bullet.Combat.Damage = ComputeChildDamage(bullet.Combat.Damage);
        }
        return SplitLensResult::PassedAgain;
    }
    // If no child could be made, the shot stays alive and the hit is left to the caller.
    if (!SpawnChildren(bullet, contactPoint, world)) return SplitLensResult::NotHandled;
    // Comes after the spawn, which still reads the lens; nothing of the lens is used afterwards,
    // so the callback may release it.
    NotifySplitTriggered();
    world.RequestEnd(&bullet);
    return SplitLensResult::Split;
}

bool SplitLensCollisionRelay::SpawnChildren(BulletRuntime& bullet, Vector2 contactPoint, BulletWorld& world) {
    const Vector2 direction = bounce::DirectionOrRight(bullet.Motion.Direction);
    const std::int32_t count = GetEffectiveSplitCount(), damage = ComputeChildDamage(bullet.Combat.Damage);
    bool hasSpawned = false;
    for (std::int32_t index = 0; index < count; ++index) {
        // A new list for each child, so the providers are asked anew and no child gets the effects
        // gathered for another.
        const ScratchList<BulletEffectPtr> extraEffects;
        for (std::size_t i = 0; i < extraRuntimeEffectProviders_.size(); ++i)
            extraRuntimeEffectProviders_[i]->AppendSplitRuntimeEffects(*extraEffects);
        // With |= the spawn runs for each index, also after one has succeeded.
        hasSpawned |=
            world.TrySpawnDerivedBullet(&bullet, {.direction = ComputeSplitDirection(direction, index, count),
                                                  .spawnPosition = contactPoint,
                                                  .damage = damage,
                                                  .targetObject = bullet.Refs.TargetObject.Get(),
                                                  .extraRuntimeEffects = *extraEffects,
                                                  .additionalFlags = BulletFlags::SplitLensDerived});
    }
    return hasSpawned;
}

LayerMask BulletProxy::GetBulletCollisionMask() {
    return {Layers::kDefault, Layers::kBullet, Layers::kPlayerBullet, Layers::kGroundedBullet};
}

std::optional<LightAABB> BulletProxy::ResolveProxyBounds(const GridUnit* gridUnit) {
    const GridCellsGroup* cells = gridUnit ? gridUnit->CellsGroup() : nullptr;
    if (!cells) return std::nullopt;
    std::optional<Bounds> bounds;
    for (const GridCell* cell : cells->Object().GetAllBelow<GridCell>(true)) {
        // Each cell reaches 0.5 to every side of its center: cells at (0, 0) and (1, 0) give a box
        // of 2 by 1 about (0.5, 0).
        const Bounds one{cells->Transform().PointToLocal(cell->Transform().Position()), {0.5f, 0.5f}};
        bounds = bounds ? bounds->Including(one) : one;
    }
    if (!bounds) return std::nullopt;
    return LightAABB(bounds->center.XY(), bounds->Size().XY());
}

// Hangs the object under the cells where there are any, since the box is measured in their space.
// An existing child of that name is used again, so repeated calls share one proxy.
SceneObject& BulletProxy::FindOrMakeObject(SceneObject& owner, std::string_view name, int layer) {
    const auto* gridUnit = owner.TryGet<GridUnit>();
    SceneObject& parent = gridUnit && gridUnit->CellsGroup() ? gridUnit->CellsGroup()->Object() : owner;
    SceneObject* object = parent.FindChild(name);
    if (!object) object = &parent.AddChild(std::string(name));
    object->SetLayer(layer);
    return *object;
}

void BulletProxy::Configure(const GridUnit* gridUnit, Vector2 sizeWithoutCells) {
    Transform().SetLocalPosition({});
    Transform().SetLocalRotation(Quaternion::Identity());
    Transform().SetLocalScale(Vector3::One());
    const LightAABB bounds = ResolveProxyBounds(gridUnit).value_or(LightAABB({}, sizeWithoutCells));
    proxyCollider_ = Object().GetOrAdd<LightBoxCollider2D>();
    proxyCollider_->SetStatic(true);
    proxyCollider_->SetTrigger(true);
    proxyCollider_->SetSize(bounds.size);
    proxyCollider_->SetOffset(bounds.center);
    proxyCollider_->SetEnabled(true);
    // Last of the collider's steps, as it refreshes the world shape with the size and offset set
    // above.
    SetMask(*proxyCollider_, GetBulletCollisionMask());
    SetEnabled(true);
}

void BulletProxy::Disable() {
    if (proxyCollider_) proxyCollider_->SetEnabled(false);
    SetEnabled(false);
}

// Each call adds a holder, so each needs its own Release.
FissionWallBulletProxy* FissionWallBulletProxy::AttachTo(SceneObject* owner) {
    if (!owner) return nullptr;
    auto& proxy = FindOrMakeObject(*owner, "__FissionWallBulletProxy", Layers::kEnemy)
                      .GetOrAdd<FissionWallBulletProxy>();
    proxy.Retain(owner->TryGet<GridUnit>());
    return &proxy;
}

void FissionWallBulletProxy::Retain(const GridUnit* gridUnit) {
    ++retainCount_;
    Configure(gridUnit, {3, 1});
}

void FissionWallBulletProxy::Release() {
    retainCount_ = std::max(0, retainCount_ - 1);
    if (retainCount_ == 0) Disable();
}

// Keeps no count, so one Release switches it off however often it was attached.
MirrorCrystalBulletProxy* MirrorCrystalBulletProxy::AttachTo(SceneObject* owner) {
    if (!owner) return nullptr;
    auto& proxy = FindOrMakeObject(*owner, "__MirrorCrystalBulletProxy", Layers::kGridUnit)
                      .GetOrAdd<MirrorCrystalBulletProxy>();
    proxy.Configure(owner->TryGet<GridUnit>(), {1, 1});
    return &proxy;
}

}  // namespace game
