/*
 * Turns the seeds around a bullet's hit into enhanced fruits or gold cones, and draws lightning to
 * them. An effect is rented with its owner, entity, kind and radius, and spends itself on the
 * first hit. ExecuteFirstHit then resolves the tower, has the executor change the seeds, and uses
 * the buffers it filled for the lightning and for the notice to the tower mechanics. An activation
 * can end the tower or the session, so both are checked again after it.
 */
#include "seeds/seed_activation.h"

#include "catalog/damage/damage_int_math.h"
#include "combat/content/towers/laser_tower_theme.h"
#include "combat/content/towers/tower_mechanic_configuration.h"
#include "engine/content/assets.h"
#include "engine/content/instantiate.h"
#include "field/bullets/bullet_runtime.h"
#include "field/bullets/bullet_sources.h"
#include "field/bullets/projectile_runtime_service.h"
#include "field/entities/tower_base.h"
#include "mechanics/towers/tower_mechanic_runtime_service.h"
#include "presentation/effects/lightning_fx.h"
#include "seeds/fruit_damage_runtime_utility.h"

namespace game {
namespace {

constexpr std::string_view kLightningResourcePath = "Prefabs/Effect/Lightning";
constexpr int kInitialPoolCountPerStyle = 2;
constexpr float kLightningSeconds = 0.25f;

// Points count as the same only when their coordinates are exactly equal, so two cones on one spot
// get a single bolt.
void AddOnce(std::vector<Vector3>& points, Vector2 point) {
    if (std::ranges::count(points, Vector3(point, 0)) == 0) points.emplace_back(point, 0);
}

}  // namespace

// If the tower goes, or comes to stand for another entity, the loop stops at once. The count
// returned then leaves out the seed just handled, and for gold no positions have been collected
// yet.
std::int32_t SeedActivationExecutor::Activate(TowerBase* tower, SeedManager& manager, Vector3 center,
                                              float radius, std::int32_t damage, bool gold,
                                              float damageBonusPercent, SeedActivationBuffers& buffers) {
    const Ref<TowerBase> source = tower;
    const EntityHandle entity = tower ? tower->CombatEntity() : EntityHandle();
    if (!entity.IsValid()) return 0;
    buffers.createdHandles.clear();
    buffers.activatedPositions.clear();
    manager.QuerySeedsInRadiusNonAlloc(center.XY(), radius, buffers.seeds);
    // What is read from the tower is the same for all seeds of this activation, so it is fetched
    // once, before the first of them can change anything.
    const float bonusPercent = FruitDamageRuntimeUtility::ResolveTotalFruitDamageBonusPercent(tower);
    const std::string id = tower->ContentId();
    const std::int32_t entityId = SourceEntityIdOf(tower);

    std::int32_t count = 0;
    SeedReadonlyData seed;
    for (const SeedHandle handle : buffers.seeds) {
        // A handle from the query may no longer resolve once earlier seeds have been activated, so
        // it is looked up anew. Fruits in the radius are left alone.
        if (!manager.TryGetReadonly(handle, seed) || seed.IsFruit) continue;
        const bool isActivated =
            gold ? manager.ActivateSeedAsGoldConeFromStoredSource(handle, 1, damage, id, tower, entityId,
                                                                  bonusPercent, &buffers.createdHandles)
                 : manager.ActivateSeedFromStoredSource(handle, true, 1, damage, id, tower, entityId,
                                                        bonusPercent,
                                                        {.activationDamageBonusPercent = damageBonusPercent});
        // What follows from a new fruit can be the tower's end.
        if (!source || source->CombatEntity() != entity) return count;
        if (!isActivated) continue;
        ++count;
        // An enhanced fruit is marked at its seed's position, as read before the activation. Gold
        // cones are marked after the loop, from the handles that were created.
        if (!gold) AddOnce(buffers.activatedPositions, seed.Position);
    }
    for (const SeedHandle cone : buffers.createdHandles)
        if (manager.TryGetReadonly(cone, seed)) AddOnce(buffers.activatedPositions, seed.Position);
    return count;
}

void SeedActivationLightningPool::Initialize() {
    // Ends the effects of an earlier call first, so that calling this twice doesn't leave them
    // behind.
    Shutdown();
    template_ = Load<SceneObject>(kLightningResourcePath);
    if (!template_)
        return GameLog::WarnOnce("[正式战斗] 未找到种子激活闪电特效资源：Prefabs/Effect/Lightning");
    // Two rounds over two styles make four idle effects.
    for (int i = 0; i < kInitialPoolCountPerStyle; ++i)
        for (const bool gold : {false, true}) Create(gold);
}

void SeedActivationLightningPool::Shutdown() {
    template_ = nullptr;
    for (auto* style : {&normalPool_, &goldPool_})
        for (const Ref<LightningFx>& effect : std::exchange(*style, {}))
            if (effect) effect->World().Destroy(effect->Object());
}

LightningFx* SeedActivationLightningPool::Create(bool gold) {
    const LightningFx* original = template_ ? template_->TryGet<LightningFx>() : nullptr;
    // Without a usable template nothing is pooled, and Play quietly draws nothing.
    if (!original) return nullptr;
    LightningFx& effect = Instantiate(*original);
    // Gold is coloured once, when the effect is made, which is why the two styles can't share a
    // pool.
    if (gold) effect.SetColors(LaserTowerVisualTheme::Yellow.start, LaserTowerVisualTheme::Yellow.end);
    effect.Object().SetActive(false);
    (gold ? goldPool_ : normalPool_).emplace_back(effect);
    return &effect;
}

void SeedActivationLightningPool::Play(Vector3 origin, std::span<const Vector3> targets, bool gold) {
    if (targets.empty()) return;
    const std::vector<Ref<LightningFx>>& style = gold ? goldPool_ : normalPool_;
    // Idle means present but inactive. If all are busy a new one is added, so a pool grows to the
    // largest number needed at once and keeps that size until the shutdown.
    const auto idle = std::ranges::find_if(
        style, [](const Ref<LightningFx>& effect) { return effect && !effect->Object().IsActiveSelf(); });
    if (LightningFx* effect = idle != style.end() ? idle->Get() : Create(gold))
        effect->PlayManualLinks(origin, targets, kLightningSeconds,
                                [](LightningFx& done) { done.Object().SetActive(false); });
}

void SeedActivationFirstHitEffect::OnHit(BulletRuntime& bullet, const BulletHitContext& hit, BulletWorld&) {
    // Taking the owner out before anything else makes the effect act only once, even if the
    // activation leads to another hit.
    const Ref<SceneObject> owner = std::exchange(ownerObject_, nullptr);
    const auto* tower = owner ? owner->TryGet<TowerBase>() : nullptr;
    if (!tower || !tower->ProjectileRuntime()) return;
    // The effect may be recycled and rented again before this returns.
    const auto self = shared_from_this();
    // The buffers are held locally during the call, so a new use of this effect can't write into
    // them. They are moved back afterwards to keep their memory for the next time.
    SeedActivationBuffers buffers = std::move(buffers_);
    tower->ProjectileRuntime()->ExecuteTowerSeedActivationFirstHit(owner.Get(), ownerEntity_, kind_, bullet,
                                                                   hit, radius_, buffers);
    buffers_ = std::move(buffers);
}

void SeedActivationRuntimeService::Initialize() {
    firstHitEffectPool_.Initialize(SeedActivationFirstHitEffect::InitialPoolCount);
    lightningPool_.Initialize();
}

void SeedActivationRuntimeService::Dispose() {
    lightningPool_.Shutdown();
    firstHitEffectPool_.Shutdown();
}

BulletEffectPtr SeedActivationRuntimeService::RentFirstHitEffect(SceneObject* owner, EntityHandle entity,
                                                                 TowerMechanicKind kind, float radius) {
    if (!session_.isActive()) return nullptr;
    const auto effect = firstHitEffectPool_.Rent();
    // Reset clears only the owner, so the other fields still hold the last rental's values until
    // they are set here.
    effect->ownerObject_ = owner;
    effect->ownerEntity_ = entity;
    effect->kind_ = kind;
    effect->radius_ = radius;
    return effect;
}

void SeedActivationRuntimeService::ExecuteFirstHit(SceneObject* owner, EntityHandle entity,
                                                   TowerMechanicKind kind, BulletRuntime& bullet,
                                                   const BulletHitContext& hit, float radius,
                                                   SeedActivationBuffers& buffers) {
    SeedManager* manager = SeedManager::TryGetExisting();
    // Written as a negation so that a radius that is not a number is refused too.
    if (!session_.isActive() || !manager || !(radius > 0)) return;
    TowerMechanicRuntimeService& mechanics = *session_.services.TowerMechanics();
    TowerBase* tower = mechanics.TryResolveSeedActivationTarget(owner, entity, kind);
    if (!tower) return;
    // A bullet without positive damage falls back on the tower's attack, rounded half to even:
    // 12.5 gives 12, and 13.5 gives 14.
    const std::int32_t damage = bullet.Combat.Damage > 0 ? bullet.Combat.Damage
                                                         : DamageIntMath::TruncateToDamageInt(RoundHalfToEven(
                                                               tower->ReadPropertyValue(EUnitProperty::Atk)));
    const bool gold = kind == TowerMechanicKind::GoldConeGun;
    const std::int32_t count =
        SeedActivationExecutor::Activate(tower, *manager, hit.HitPosition, radius, damage, gold, 0, buffers);
    if (count == 0 || !session_.isActive()) return;
    lightningPool_.Play(hit.HitPosition, buffers.activatedPositions, gold);
    // The created handles are empty unless the kind is gold, since only that branch fills them.
    mechanics.NotifySeedActivationCompleted(owner, entity, kind, count, buffers.createdHandles);
}

}  // namespace game
