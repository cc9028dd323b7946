/*
 * Runs guard towers in combat, from registration through their frame loop to the effects of their
 * bullets and tags. Registration stores a configuration under the tower object's instance id, and
 * RunGuardMechanicAsync builds a binding from it, which it ticks until cancelled. A bullet carries
 * a pooled effect with a snapshot of the guard, and calls back here before damage and on a hit,
 * where the shooter is looked up again in case it has gone or been replaced. Tags can be
 * configured before or after registration and reach the binding through RefreshGuardTag. The
 * configurations and bindings are shared through GuardRuntimeService, and lookups find nothing
 * once either service is closed.
 */
#include "mechanics/towers/guard_combat_runtime_service.h"

#include "catalog/damage/damage_int_math.h"
#include "combat/content/rules/lifesteal_stack_limit.h"
#include "combat/content/towers/tower_tag_configuration.h"
#include "combat/session/gameplay_entity_map.h"
#include "combat/statuses/combat_runtime_utility.h"
#include "combat/statuses/projectile_status_service.h"
#include "core/vocabulary/item_family.h"
#include "engine/base/cleanup_batch.h"
#include "engine/base/random.h"
#include "engine/content/assets.h"
#include "field/bullets/bullet_runtime.h"
#include "field/bullets/bullet_runtime_spawn_capture.h"
#include "field/bullets/bullet_runtime_spawn_utility.h"
#include "field/bullets/explosion.h"
#include "field/bullets/projectile_runtime_service.h"
#include "field/entities/tower_base.h"
#include "mechanics/towers/guard_runtime_binding.h"
#include "mechanics/towers/guard_runtime_service.h"

#include <algorithm>

namespace game {
namespace {

using enum GuardKind;
using Service = GuardCombatRuntimeService;

constexpr float kLifeStealPercent = 15;
// Both are below zero, so they can't be mistaken for the 0 or the number of matches that an effect
// in force reports.
constexpr std::int32_t kNoSuchTagEffect = -2, kTagEffectOff = -1;

// A neighbor that belongs to both families counts once. A mortgaged or disabled tower has no
// matches at all, which switches its own tag effect off.
std::int32_t CountGuardTagMatches(const TowerBase& tower, const GuardTraits::TagRule& rule) {
    if (tower.IsMortgaged() || tower.IsTemporarilyDisabled()) return 0;
    return static_cast<std::int32_t>(std::ranges::count_if(tower.links, [&](const Ref<ILinkable>& link) {
        return tower.IsAdjacentLink(link.Get()) &&
               (IsOfFamily(link->Tags(), EItemTag::Guard) || IsOfFamily(link->Tags(), rule.secondaryTag));
    }));
}

}  // namespace

// ---- the effect on a bullet

BulletEffectPtr GuardProjectileRuntimeEffect::Rent(Pool& pool, ProjectileRuntimeService& projectileRuntime,
                                                   TowerBase* tower, EntityHandle entity,
                                                   const GuardProjectileSnapshot& snapshot) {
    // All that the last user left is overwritten here except hit_, which relies on Reset having
    // cleared it.
    const auto effect = pool.Rent();
    effect->pool_ = &pool;
    effect->projectileRuntime_ = &projectileRuntime;
    effect->tower_ = tower;
    effect->entity_ = entity;
    effect->snapshot_ = snapshot;
    return effect;
}

// The null pointers also switch the effect off: without projectileRuntime_ the hit callbacks do
// nothing, and without pool_ no derived effect is made. The entity and snapshot can stay, as Rent
// replaces them.
void GuardProjectileRuntimeEffect::Reset() {
    pool_ = nullptr;
    projectileRuntime_ = nullptr;
    tower_ = nullptr;
    hit_ = false;
}

void GuardProjectileRuntimeEffect::BeforeDamage(EnemyBase* enemy, DamageInfo& hit) {
    if (projectileRuntime_)
        projectileRuntime_->ApplyGuardProjectileMark(tower_.Get(), entity_, snapshot_, enemy, hit);
}

void GuardProjectileRuntimeEffect::OnHit(BulletRuntime& bullet, const BulletHitContext& hit,
                                         BulletWorld& /*world*/) {
    // True for the first hit of this bullet only. One that passes through three enemies reports
    // true, false, false.
    const bool isFirstHit = !std::exchange(hit_, true);
    if (projectileRuntime_)
        projectileRuntime_->ApplyGuardProjectileHit(tower_.Get(), entity_, bullet, hit, snapshot_, isFirstHit,
                                                    buffers_);
}

BulletEffectPtr GuardProjectileRuntimeEffect::CreateDerivedEffect(BulletRuntime&, Vector2, Vector3,
                                                                  std::int32_t, SceneObject*) {
    // The derived bullet keeps the shooter and the snapshot but gets an effect of its own, so its
    // first hit counts anew even if the parent has already hit something.
    return pool_ ? Rent(*pool_, *projectileRuntime_, tower_.Get(), entity_, snapshot_) : nullptr;
}

void GuardProjectileRuntimeState::Initialize() {
    SeedLightningPool.Initialize();
    EffectPool.Initialize(GuardProjectileRuntimeEffect::InitialPoolCount);
    SplitProxyTemplate = Load<SceneObject>("Prefabs/Effect/GuardSplitProxy");
    ExplosionTemplate = Load<SceneObject>("Prefabs/Bullet/Bullet_Explosion");
}

void GuardProjectileRuntimeState::Shutdown() {
    SeedLightningPool.Shutdown();
    EffectPool.Shutdown();
    SplitProxyTemplate = ExplosionTemplate = nullptr;
}

// ---- the session's guards

void GuardRuntimeService::Initialize() {
    if (disposed_) ThrowInvalidOperation("守卫服务已经关闭，不能重新初始化。");
    projectileState_.Initialize();
}

void GuardRuntimeService::RemoveBinding(std::int32_t objectId) {
    const auto* stored = Bindings.Find(objectId);
    if (!stored) return;
    // The copy keeps the binding alive while it is disposed. It leaves the map first, so code that
    // runs during its disposal no longer finds it, and a repeated removal does nothing.
    const std::shared_ptr<GuardRuntimeBinding> binding = *stored;
    Bindings.Remove(objectId);
    binding->Dispose();
}

void GuardRuntimeService::Remove(std::int32_t objectId) {
    Configurations.Remove(objectId);
    RemoveBinding(objectId);
}

void GuardRuntimeService::Clear() {
    // The bindings move to a local list and both maps are emptied before anything is disposed, so
    // a callback from a binding can't change a map that is being walked.
    std::vector<std::shared_ptr<GuardRuntimeBinding>> bindings;
    for (const auto& [objectId, binding] : Bindings) bindings.push_back(binding);
    Bindings.clear();
    Configurations.clear();
    CombatCleanupBatch batch;
    batch.Run([&] { commanderMarks_.Clear(); });
    for (const auto& binding : bindings) batch.Dispose(binding);
    batch.ThrowIfFailed();
}

void GuardRuntimeService::Dispose() {
    // Raising the flag first makes a second or nested call return at once. The bindings then go
    // before the formations, laser lines and phantoms, and each step has its own place in the
    // batch, so one failure doesn't keep the others from running.
    if (std::exchange(disposed_, true)) return;
    CombatCleanupBatch batch;
    batch.Run([&] { Clear(); });
    batch.Run([&] { projectileState_.Shutdown(); });
    batch.Dispose(&commanderMarks_);
    batch.Dispose(&formations_);
    batch.Dispose(&laserLines_);
    batch.Dispose(&phantoms_);
    batch.ThrowIfFailed();
}

// ---- registering and running

Service::GuardCombatRuntimeService(GuardRuntimeService& runtime, GameplayEntityMap& entityMap,
                                   ProjectileRuntimeService& projectileRuntime,
                                   std::function<bool()> isSessionActive, AddTemporaryRage addTemporaryRage)
    : runtime_(runtime),
      entityMap_(entityMap),
      projectileRuntime_(projectileRuntime),
      isSessionActive_(std::move(isSessionActive)),
      addTemporaryRage_(std::move(addTemporaryRage)) {}

bool Service::IsClosed() const {
    return disposed_ || runtime_.IsDisposed();
}

// Gives null for a null tower, an unknown one or a closed service, so callers need only one check.
// The pointer is good only until the tower is registered again or removed, and shouldn't be kept.
GuardRuntimeConfiguration* Service::FindConfiguration(const TowerBase* tower) const {
    const auto* stored =
        tower && !IsClosed() ? runtime_.Configurations.Find(tower->Object().InstanceId()) : nullptr;
    return stored ? stored->get() : nullptr;
}

// Returns shared ownership, so the binding outlives the caller's work even if the tower is removed
// meanwhile.
std::shared_ptr<GuardRuntimeBinding> Service::FindBinding(const TowerBase* tower) const {
    const auto* stored =
        tower && !IsClosed() ? runtime_.Bindings.Find(tower->Object().InstanceId()) : nullptr;
    return stored ? *stored : nullptr;
}

// The entity must match as well as the object. A bullet fired under an earlier binding, whose
// entity was another, no longer acts for the tower.
std::shared_ptr<GuardRuntimeBinding> Service::FindShooter(const TowerBase* tower, EntityHandle entity) const {
    auto binding = FindBinding(tower);
    return binding && isSessionActive_() && binding->Entity() == entity && binding->IsActive() ? binding
                                                                                               : nullptr;
}

bool Service::TryRegisterGuardTower(TowerBase* tower, const GuardTowerConfiguration& values) {
    const GuardTraits* traits = GuardTraits::Find(values.contentId);
    if (IsClosed() || !tower || !traits) return false;
    GuardRuntimeConfiguration configuration{.Tower = tower, .Traits = *traits, .Values = values};
    // Its tag may have been configured first.
    if (const GuardRuntimeConfiguration* old = FindConfiguration(tower); old && &old->Traits == traits) {
        configuration.HasTag = old->HasTag;
        configuration.TagValue = old->TagValue;
    }
    // A binding made from the former configuration is taken down before that configuration is
    // replaced.
    runtime_.RemoveBinding(tower->Object().InstanceId());
    runtime_.Configurations[tower->Object().InstanceId()] =
        std::make_shared<GuardRuntimeConfiguration>(configuration);
    return true;
}

void Service::RemoveGuardTower(std::int32_t objectId) {
    if (!disposed_) runtime_.Remove(objectId);
}

Task<void> Service::RunGuardMechanicAsync(EntityHandle entity, CancellationToken token) {
    TowerBase* tower = entityMap_.TryGetTower(entity);
    // Also covers an entity without a tower, since a null tower has no configuration. The task
    // then waits for its cancellation, as it would for a guard, and doesn't finish early.
    if (!FindConfiguration(tower)) {
        co_await Never(token);
        co_return;
    }
    const std::int32_t objectId = tower->Object().InstanceId();
    const auto binding = std::make_shared<GuardRuntimeBinding>(runtime_, runtime_.Configurations.At(objectId),
                                                               entity, addTemporaryRage_);
    // An older binding of the same tower is disposed before its place is taken, as overwriting the
    // entry alone would skip its Dispose.
    runtime_.RemoveBinding(objectId);
    runtime_.Bindings[objectId] = binding;

    CombatCleanupBatch batch;
    try {
        // The binding must already be in the map here, because RefreshGuardTag looks it up there.
        binding->Start();
        RefreshGuardTag(tower);
        while (!token.IsCancelled()) {
            // An inactive binding is skipped but the loop goes on, so it ticks again once it is
            // active.
            if (binding->IsActive()) binding->Tick();
            co_await TryNextFrame(token);
        }
    } catch (...) {
        // The exception is kept until the binding has been cleaned up, and ThrowIfFailed passes it
        // on at the end.
        batch.Record(std::current_exception());
    }
    // The entry may by now belong to a newer run for the same tower, which must not be removed. If
    // RemoveBinding has already disposed this binding, the call below is its second, so its
    // Dispose has to bear that.
    if (const auto* stored = runtime_.Bindings.Find(objectId); stored && *stored == binding)
        runtime_.Bindings.Remove(objectId);
    batch.Dispose(binding);
    batch.ThrowIfFailed();
}

// ---- questions

GuardFormationService* Service::TryGetGuardFormation(const TowerBase* tower) const {
    return IsClosed() ? nullptr : runtime_.Formations()->TryGet(tower);
}

SpriteRenderer* Service::TryGetGuardVisualRenderer(const TowerBase* tower) const {
    const GuardFormationService* formation = TryGetGuardFormation(tower);
    return formation ? formation->TryGetCurrentVisualSpriteRenderer() : nullptr;
}

void Service::AppendGuardPhantomServices(const TowerBase* tower,
                                         GuardPhantomRegistry::Spawners& results) const {
    if (!IsClosed()) runtime_.Phantoms()->AppendServices(tower, results);
}

bool Service::TrySpawnGuardSkillPhantom(const TowerBase* tower, float duration,
                                        std::int32_t guaranteedExtraCount) {
    // Needs a binding that is active, not just a registered tower. The result says that the
    // request was passed on, not how many phantoms appeared.
    const auto binding = FindBinding(tower);
    if (!binding || !binding->IsActive()) return false;
    binding->EnsurePhantoms().SpawnShadowPetPhantoms(duration, guaranteedExtraCount);
    return true;
}

std::optional<BulletInfo> Service::BuildExternalPhantomBulletInfo(TowerBase* tower) const {
    const GuardRuntimeConfiguration* guard = FindConfiguration(tower);
    if (!guard || !guard->Is(BloodboundSentry)) return std::nullopt;
    // Works on the tower's current shot and changes only the multiplier for life steal. Other
    // kinds of guard get no value, which is different from an unchanged shot.
    BulletInfo shot = tower->GetBulletInfo();
    shot.lifeStealRecoveryMultiplier = guard->Values.phantomLifestealMultiplier;
    return shot;
}

std::int32_t Service::GetGuardLifestealStack(const TowerBase* tower) const {
    const GuardRuntimeConfiguration* guard = FindConfiguration(tower);
    return guard && guard->Is(BloodboundSentry) ? LifestealStackLimit::Clamp(guard->Values.lifesteal) : 0;
}

std::int32_t Service::CountActivePhantoms() const {
    return IsClosed() ? 0 : runtime_.CountAllActivePhantoms();
}

// ---- bullets

void Service::AppendGuardProjectileRules(TowerBase* tower, ProjectileHitRuleWriter& writer) const {
    // The rule needs a running binding, while GetGuardLifestealStack is content with a
    // configuration. Outside RunGuardMechanicAsync the tower therefore has a stack but adds no
    // rule.
    const auto binding = FindBinding(tower);
    if (!binding || !binding->Config().Is(BloodboundSentry)) return;
    ProjectileHitRuleSpec rule;
    rule.Type = ProjectileHitRuleType::LifeSteal;
    rule.Chance = kLifeStealPercent;
    rule.Amount = GetGuardLifestealStack(tower);
    rule.SourceTower = tower;
    writer.Add(rule);
}

void Service::AppendGuardProjectileRuntimeEffects(TowerBase* tower, BulletRuntimeSpawnCapture& capture) {
    const auto binding = FindBinding(tower);
    if (!binding) return;
    const GuardRuntimeConfiguration& guard = binding->Config();
    // FrostEffigy is served by the status service and gets no guard effect, whatever its traits
    // say. For the others the snapshot fixes the values at the moment of the shot, and the entity
    // lets FindShooter recognize the shooter later.
    if (guard.Is(FrostEffigy))
        tower->ProjectileStatuses()->TryAppendProjectileFrozen(capture, tower, &tower->Object(),
                                                               guard.Values.primary);
    else if (guard.Traits.marks || guard.Is(GroveWarden))
        capture.RuntimeEffects.push_back(
            GuardProjectileRuntimeEffect::Rent(runtime_.ProjectileState().EffectPool, projectileRuntime_,
                                               tower, binding->Entity(), GuardProjectileSnapshot::Of(guard)));
}

void Service::ApplyGuardProjectileMark(TowerBase* tower, EntityHandle entity,
                                       const GuardProjectileSnapshot& snapshot, EnemyBase* enemy,
                                       DamageInfo& hit) {
    if (!snapshot.Marks || !FindShooter(tower, entity)) return;
    // Taken before the explosion below, which may end the enemy's life, so that the mark is meant
    // for the life that was hit.
    const EnemyLife life(enemy);
    // The mark is applied last, so the hit that first marks an enemy sets off nothing and the next
    // one on it does. A marked enemy is marked again with each such hit.
    if (runtime_.CommanderMarks()->IsMarked(enemy)) {
        if (snapshot.Kind == BlastMarshal) SpawnGuardMarkedExplosion(*tower, snapshot, hit.hitPosition);
        if (snapshot.Kind == BastionMarshal &&
            Random::Shared().Chance(snapshot.Primary + snapshot.TagMagnitude))
            CombatRuntimeUtility::AddArmorToSelfAndAdjacent(tower, RoundToInt(snapshot.Secondary));
    }
    runtime_.CommanderMarks()->Apply(life.Get());
}

void Service::SpawnGuardMarkedExplosion(TowerBase& tower, const GuardProjectileSnapshot& snapshot,
                                        Vector3 position) const {
    BulletInfo shot = tower.GetBulletInfo();
    // The tag raises the share in proportion and isn't added to it. A secondary of 50 with a tag
    // of 20 gives 0.5 * 1.2 = 0.6, so a shot of 40 damage explodes for 24. Small shots still do at
    // least 1.
    const float share = snapshot.Secondary / 100 * (1 + snapshot.TagMagnitude / 100);
    const std::int32_t damage = std::max(1, DamageIntMath::Multiply(shot.damage, share));
    AreaBulletSpawn blast = Explosion::Make(&tower, &shot, snapshot.Primary, damage).ToArea(shot);
    blast.objectTemplate = runtime_.ProjectileState().ExplosionTemplate.Get();
    blast.position = position;
    blast.skipProjectileBuilding = true;
    BulletRuntimeSpawnUtility::SpawnAreaBullet(blast);
}

void Service::ApplyGuardProjectileHit(TowerBase* tower, EntityHandle entity, BulletRuntime& bullet,
                                      const BulletHitContext& hit, const GuardProjectileSnapshot& snapshot,
                                      bool isFirstHit, SeedActivationBuffers& buffers) {
    // Only the first hit of a GroveWarden bullet activates seeds, so one that pierces several
    // enemies does so once. The shooter must still be running, and a session without a seed
    // manager is left alone.
    const auto binding = isFirstHit && snapshot.Kind == GroveWarden ? FindShooter(tower, entity) : nullptr;
    SeedManager* seeds = SeedManager::TryGetExisting();
    if (!binding || !seeds) return;
    const std::int32_t count = SeedActivationExecutor::Activate(
        tower, *seeds, hit.HitPosition, snapshot.Primary, bullet.Combat.Damage, false, 0, buffers);
    // Activate fills buffers.activatedPositions, so the lightning can be played only after it. The
    // binding is told the count even when it is 0.
    runtime_.ProjectileState().SeedLightningPool.Play(hit.HitPosition, buffers.activatedPositions, false);
    binding->SeedsActivated(count);
}

// ---- tags

bool Service::TryConfigureGuardTag(TowerBase* tower, const TowerTagConfiguration& configuration,
                                   std::vector<EItemTag>& affectedTags) {
    const GuardTraits* traits = GuardTraits::Find(configuration.contentId);
    if (IsClosed() || !tower || !traits || !traits->tag) return false;
    // May create the entry, for a tag that arrives before its tower is registered. Such a
    // configuration has only default values, and TryRegisterGuardTower later carries the tag over
    // into the full one. An entry with other traits is replaced.
    auto& guard = runtime_.Configurations[tower->Object().InstanceId()];
    if (!guard || &guard->Traits != traits)
        guard = std::make_shared<GuardRuntimeConfiguration>(
            GuardRuntimeConfiguration{.Tower = tower, .Traits = *traits});
    guard->HasTag = true;
    // A magnitude of 0 means that none was given, so the default of the traits is used. The value
    // is only stored here, and RefreshGuardTag has to run before a binding gets it.
    guard->TagValue =
        configuration.primaryMagnitude != 0 ? configuration.primaryMagnitude : traits->tag->defaultValue;
    // The list is shared with the caller and may already hold these tags, so each is added only if
    // it is missing.
    for (const EItemTag tag : {EItemTag::Guard, traits->tag->secondaryTag})
        if (tag != EItemTag::None && std::ranges::find(affectedTags, tag) == affectedTags.end())
            affectedTags.push_back(tag);
    return true;
}

bool Service::TryGetGuardTagEffectState(const TowerBase* tower, std::int32_t applyIndex,
                                        std::int32_t& state) const {
    state = kNoSuchTagEffect;
    const GuardRuntimeConfiguration* guard = FindConfiguration(tower);
    if (!guard || !guard->HasTag) return false;
    // The tower has a tag but only one effect, at index 0. Other indexes return true with the
    // state left at kNoSuchTagEffect.
    if (applyIndex != 0) return true;
    const GuardTraits::TagRule& rule = *guard->Traits.tag;
    const std::int32_t matches = CountGuardTagMatches(*tower, rule);
    // With a threshold of 3, two matches give -1 and three or more give 0. With a threshold of 0
    // the effect grows with its neighbors: none gives -1, and four give 4.
    state = matches < std::max(1, rule.threshold) ? kTagEffectOff : rule.threshold > 0 ? 0 : matches;
    return true;
}

void Service::RefreshGuardTag(TowerBase* tower) {
    const auto binding = FindBinding(tower);
    if (!binding || !binding->Config().HasTag) return;
    const GuardTraits::TagRule& rule = *binding->Config().Traits.tag;
    const std::int32_t matches = CountGuardTagMatches(*tower, rule);
    // A threshold makes the tag count once, however far it is passed. Without one it counts for
    // each match, so a value of 10 with three matches gives 30. A result of 0 is passed on too, so
    // the binding hears when the last match has gone.
    const std::int32_t times = rule.threshold <= 0 ? matches : matches >= rule.threshold ? 1 : 0;
    binding->ApplyTag(binding->Config().TagValue * static_cast<float>(times));
}

}  // namespace game
