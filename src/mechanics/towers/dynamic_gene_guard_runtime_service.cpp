/*
 * Gives guard towers the effects of dynamic genes, link by link, and keeps the phantom spawners
 * that those genes create. RefreshGuardGeneLink sends a link to the method for its kind, which
 * recomputes what the link grants and records it in the link, so that a later refresh or release
 * can take back exactly that much. TickGeneGuardServices then runs the shared spawners and drops
 * those left without duration, so it has to come after the links. The observers cover spawners
 * from the whole registry, and feed phantom counts, expiries and shadow refraction to the gene
 * service.
 */
#include "mechanics/towers/dynamic_gene_guard_runtime_service.h"

#include "catalog/damage/damage_info.h"
#include "catalog/damage/damage_int_math.h"
#include "combat/statuses/spike_target_registry.h"
#include "engine/base/cleanup_batch.h"
#include "engine/base/scratch_list.h"
#include "engine/render/sprite_renderer.h"
#include "field/bullets/bullet_collision_relays.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/tower_base.h"
#include "field/physics2d/light_collider.h"
#include "mechanics/genes/dynamic_gene_records.h"
#include "mechanics/genes/dynamic_gene_runtime_service.h"
#include "mechanics/towers/guard_formation_service.h"
#include "mechanics/weight/weight_manager.h"
#include "meta/achievement_events.h"
#include "run/waves/spawn_manager.h"

#include <algorithm>

namespace game {
namespace {

using Service = DynamicGeneGuardRuntimeService;

// Seconds between two searches for touched enemies. How often one enemy can be hurt depends on the
// gene's touchDamageInterval instead.
constexpr float kThornScanSeconds = 0.05f;
constexpr float kLeastThornHalfSize = 0.55f;
// So that a sum of frame times doesn't fall just short of a whole step.
constexpr float kStepTolerance = 0.0001f;

// An upright rectangle, stored as its center and half its width and height. Boxes that merely
// share an edge count as touching.
struct Box {
    Vector2 center, halfSize;

    bool Touches(const Box& other) const {
        return std::abs(center.x - other.center.x) <= halfSize.x + other.halfSize.x &&
               std::abs(center.y - other.center.y) <= halfSize.y + other.halfSize.y;
    }
};

// Without a sprite the box is a square around position. With one, the center comes from the
// sprite's bounds and position is ignored. A leastHalfSize of 0 turns an enemy without a sprite
// into a single point, which can still touch a guard.
Box BoxOf(const SpriteRenderer* picture, Vector2 position, float leastHalfSize) {
    if (!picture || !picture->Sprite()) return {position, Vector2::One() * leastHalfSize};
    const Bounds bounds = picture->Bounds();
    return {bounds.center.XY(),
            {std::max(bounds.extents.x, leastHalfSize), std::max(bounds.extents.y, leastHalfSize)}};
}

// The link's pointer is emptied before the formation is told, so each suppression is removed once
// however often this is called. A formation that has already gone needs nothing.
void ReleaseHold(DynamicGeneLink& link) {
    if (const auto formation = std::exchange(link.GuardFormation, {}).lock())
        formation->RemoveCombatFollowSuppression();
}

void DealThornDamage(TowerBase& tower, EnemyBase& enemy, std::int32_t damage) {
    DamageInfo hit;
    hit.damage = damage;
    hit.sourceID = tower.ContentId();
    hit.sourceObj = tower.Object();
    hit.sourceTower = tower;
    hit.sourceKind = DamageSourceKind::Skill;
    hit.hitObj = hit.targetObj = enemy.Object();
    hit.hitPosition = enemy.Transform().Position();
    // The modifiers have to be in the hit before the enemy takes it. The achievement then gets the
    // resolved damage, not the amount asked for, and nothing if the hit wasn't committed.
    SpikeDamageRuntimeUtility::ApplyModifiers(hit, &tower);
    if (const HostDamageResult result = enemy.TakeCombatDamageWithResult(hit); result.Committed)
        AchievementEvents::TriggerSpikeDamage(result.ResolvedDamage);
}

}  // namespace

// ---- shadow refraction

GeneShadowRefractionBinding::GeneShadowRefractionBinding(const DynamicGeneLink& link) : link_(link) {
    // Covers the spawners that the tower has at this moment. Later ones have to be passed to
    // Attach.
    GuardPhantomRegistry::Spawners spawners;
    if (link.Tower && link.Tower->GuardPhantoms())
        link.Tower->GuardPhantoms()->AppendServices(link.Tower.Get(), spawners);
    for (const auto& spawner : spawners) Attach(*spawner);
}

void GeneShadowRefractionBinding::Attach(GuardPhantomService& spawner) {
    // Taking out the same spawner first keeps it in the list once, so Dispose removes the listener
    // once for each spawner. Expired entries go along the way.
    std::erase_if(spawners_,
                  [&](const auto& known) { return known.expired() || known.lock().get() == &spawner; });
    spawners_.push_back(spawner.weak_from_this());
    spawner.AddLifecycleListener(this, true);
}

void GeneShadowRefractionBinding::OnGuardShadowPhantomCreated(GuardPhantomService&, TowerBase&, std::int32_t,
                                                              SceneObject& visual) {
    auto* relay = visual.TryGetBelow<FocusLensCollisionRelay>(true);
    if (!relay) return;
    relays_.emplace_back(relay);
    // A new lens gets its bonus at once and needn't wait for the next Refresh.
    Apply(*relay, BonusPercent());
}

// An unusable link gives 0, which makes Apply withdraw this gene's share while the relay stays in
// the list for when the link is usable again.
float GeneShadowRefractionBinding::BonusPercent() const {
    return link_.IsUsable() ? link_.Scaled(link_.Source->Guard.refractionDamagePercent) : 0;
}

// A lens without any bonus lets bullets alone.
void GeneShadowRefractionBinding::Apply(FocusLensCollisionRelay& relay, float bonusPercent) const {
    // The bonus is stored under the source's id, so several genes can strengthen one lens. It has
    // to be set before HasAnyDamageBonus is asked, and the lens stays on while another source
    // still gives it something. The source is read even for a bonus of 0, so it must still exist
    // during Dispose.
    relay.SetSourceDamageBonus(link_.Source->ObjectId, bonusPercent);
    relay.SetEnabled(relay.HasAnyDamageBonus());
    if (auto* collider = relay.TryGet<LightCircleCollider2D>())
        collider->SetEnabled(relay.HasAnyDamageBonus());
}

void GeneShadowRefractionBinding::Refresh() {
    std::erase_if(relays_, [](const auto& relay) { return !relay; });
    for (const auto& relay : relays_) Apply(*relay, BonusPercent());
}

void GeneShadowRefractionBinding::Dispose() {
    // Both lists are emptied before they are walked, so a second call finds nothing to do. The
    // spawners hold a plain pointer to this object, which is why it has to leave them before it is
    // destroyed.
    for (const auto& known : std::exchange(spawners_, {}))
        if (const auto spawner = known.lock()) spawner->RemoveLifecycleListener(this);
    for (const auto& relay : std::exchange(relays_, {}))
        if (relay) Apply(*relay, 0);
}

// ---- watching all spawners

void Service::InitializeGenePhantomObservers() {
    if (disposed_) return;
    // Clearing first lets this run again without handling an event twice. The subscriptions come
    // before the walk over existing spawners, and Observe skips those it already knows, so none is
    // missed or counted double.
    subscriptions_.Clear();
    subscriptions_ += phantomRegistry_.ServiceAdded.Subscribe(
        [this](GuardPhantomService* spawner, TowerBase* tower) { Observe(spawner, tower); });
    subscriptions_ += phantomRegistry_.ServiceRemoved.Subscribe(
        [this](GuardPhantomService* spawner, TowerBase*) { observedPhantoms_.erase(spawner); });
    subscriptions_ +=
        phantomRegistry_.PhantomExpired.Subscribe([this](GuardPhantomService*, TowerBase*, std::int32_t,
                                                         float) { genes_.HandleGuardPhantomExpired(); });
    GuardPhantomRegistry::Spawners spawners;
    phantomRegistry_.AppendAllServices(spawners);
    for (const auto& spawner : spawners) Observe(spawner.get(), spawner->OwnerTower());
}

void Service::Observe(GuardPhantomService* spawner, const TowerBase* tower) {
    if (observedPhantoms_.contains(spawner)) return;
    // The subscription lives in the map entry and ends when ServiceRemoved erases it. The handler
    // adds to count, which keeps what other subscribers have put there.
    observedPhantoms_[spawner] =
        spawner->ProjectileCountModifier.Subscribe([this](TowerBase& owner, std::int32_t& count) {
            count += genes_.ResolveGuardPhantomProjectileCount(&owner);
        });
    genes_.AttachDynamicGeneShadowRefractions(spawner, tower);
}

// ---- the links

void Service::RefreshGuardGeneLink(DynamicGeneLink& link, float deltaSeconds) {
    using enum DynamicGeneKind;
    if (disposed_) return;
    if (link.Is(ThornNest)) RefreshThornNest(link, deltaSeconds);
    if (link.Is(MechaNest)) RefreshMechaNest(link);
    if (link.Is(SuctionCup) || link.Is(GlacialCup)) RefreshCup(link, deltaSeconds);
    if (link.Is(ShadowMaker) || link.Is(GildedShadow) || link.Is(LeadShadow)) RefreshShadowMaker(link);
    if (!link.Is(ShadowRefraction)) return;
    // Made at the first refresh and kept. The binding holds a reference to the link, so the link
    // must stay at its address for as long as the binding exists.
    if (!link.ShadowRefraction) link.ShadowRefraction = std::make_unique<GeneShadowRefractionBinding>(link);
    link.ShadowRefraction->Refresh();
}

void Service::ReleaseGuardGeneLink(DynamicGeneLink& link) {
    ReleaseHold(link);
    // The recorded duration is exactly what this link added to the shared spawner, so subtracting
    // it leaves the shares of other links alone. Both fields are emptied even if the spawner has
    // gone, and a second call changes nothing.
    const float duration = std::exchange(link.PhantomDuration, 0.0f);
    if (const auto spawner = std::exchange(link.PhantomService, {}).lock()) {
        spawner->RemoveSpawnModifier(&link);
        spawner->SetPace(&link, 0);
        spawner->AddBonusDuration(-duration);
    }
}

void Service::RefreshMechaNest(DynamicGeneLink& link) const {
    const bool isUsable = link.IsUsable();
    if (!isUsable) ReleaseHold(link);
    link.SetAttribute(isUsable ? link.Scaled(link.Source->Guard.stationaryAttackPercent) : 0);
    GuardFormationService* formation = isUsable ? genes_.TryResolveGuardFormation(link.Tower.Get()) : nullptr;
    // While the same formation is held, nothing is added, or the suppressions would pile up with
    // each refresh. When none can be found, a usable link keeps the hold it has.
    if (!formation || formation == link.GuardFormation.lock().get()) return;
    ReleaseHold(link);
    link.GuardFormation = formation->weak_from_this();
    formation->AddCombatFollowSuppression(false);
}

void Service::RefreshCup(DynamicGeneLink& link, float deltaSeconds) const {
    const GuardGeneConfiguration& gene = link.Source->Guard;
    const GuardFormationService* formation =
        link.IsUsable() ? genes_.TryResolveGuardFormation(link.Tower.Get()) : nullptr;
    // Elapsed counts up while the formation stands still and falls to 0 as soon as it moves, is
    // missing or the link is unusable, which also takes the bonus away.
    link.Elapsed = formation && formation->IsStationaryForGuardEffects() ? link.Elapsed + deltaSeconds : 0;
    const float steps = gene.stationaryGrowthInterval > 0
                            ? std::floor((link.Elapsed + kStepTolerance) / gene.stationaryGrowthInterval)
                            : 0;
    // With an interval of 2, 5 percent a step and a maximum of 20, 7 seconds give 3 steps and 15
    // percent, and 10 seconds give 25, cut to 20. The cap comes before Scaled, so the final value
    // can lie above it.
    link.SetAttribute(link.Scaled(
        std::min(gene.maximumStationaryAttackPercent, steps * gene.attackPercentPerStationaryStep)));
}

// All such genes on one tower share a spawner. The quickest sets its pace, and their durations add up.
void Service::RefreshShadowMaker(DynamicGeneLink& link) {
    // The link holds its spawner weakly, as phantomServices_ is the owner. After a spawner has
    // been dropped, the next usable refresh therefore makes or joins another. Only the link that
    // creates one starts it.
    const GuardGeneConfiguration& gene = link.Source->Guard;
    std::shared_ptr<GuardPhantomService> spawner = link.PhantomService.lock();
    if (!spawner) {
        if (!link.IsUsable()) return;
        auto& shared = phantomServices_[link.TargetObjectId];
        const bool isNew = !shared;
        if (isNew)
            shared = std::make_shared<GuardPhantomService>(
                phantomRegistry_, GuardPhantomService::Settings{.spawnInterval = gene.phantomSpawnInterval});
        link.PhantomService = spawner = shared;
        if (isNew) spawner->Start(link.Tower.Get());
        if (link.Is(DynamicGeneKind::GildedShadow)) spawner->AddSpawnModifier(&link);
    }
    // For LeadShadow with 4 seconds, 0.5 more for each 100 of weight and a weight of 250, two
    // whole steps give 5 seconds. A negative weight counts as 0.
    float seconds = gene.phantomDuration;
    if (link.Is(DynamicGeneKind::LeadShadow) && gene.weightPerDurationStep > 0)
        seconds +=
            gene.phantomDurationPerWeightStep *
            std::floor(std::max(0.0f, WeightManager::GetWeight(link.Target())) / gene.weightPerDurationStep);
    seconds = link.IsUsable() ? link.Scaled(seconds) : 0;
    if (Approximately(seconds, link.PhantomDuration)) return;
    // Only the difference is passed on, as the spawner keeps a sum over its links: going from 4 to
    // 6 seconds adds 2, and becoming unusable afterwards adds -6. A pace of 0 withdraws this
    // link's say in the interval.
    spawner->AddBonusDuration(seconds - std::exchange(link.PhantomDuration, seconds));
    spawner->SetPace(&link, seconds > 0 ? gene.phantomSpawnInterval : 0);
}

void Service::RefreshThornNest(DynamicGeneLink& link, float deltaSeconds) const {
    const SpawnManager* spawner = SpawnManager::TryGetExisting();
    const GuardFormationService* formation =
        link.IsUsable() ? genes_.TryResolveGuardFormation(link.Tower.Get()) : nullptr;
    if (!spawner || !formation || !formation->IsCombatFollowActive()) return;
    // Here Elapsed counts down to the next search, and it stands still while the guard isn't
    // following in combat. Time beyond zero is dropped, so a long frame brings one search, not
    // several.
    link.Elapsed -= deltaSeconds;
    if (link.Elapsed > 0) return;
    link.Elapsed = kThornScanSeconds;

    const GuardGeneConfiguration& gene = link.Source->Guard;
    std::int32_t stacks = 0, spikeDamage = 0;
    if (!SpikeHostQuery::TryGetState(link.Target(), stacks, spikeDamage)) return;
    // A gene of 50 percent on 20 spike damage gives 10 before scaling. The product is formed in
    // double to keep large values exact.
    const std::int32_t damage = link.Scaled(
        DamageIntMath::RoundToDamageInt(static_cast<double>(gene.spikeDamagePercent) * spikeDamage / 100));
    if (damage < 1) return;

    const Box guard = BoxOf(formation->TryGetCurrentVisualSpriteRenderer(),
                            *formation->TryGetCurrentWorldPosition(), kLeastThornHalfSize);
    const double now = link.Tower->Clock().Time();
    // Entries whose time has come are erased, so that try_emplace below can succeed for those
    // enemies again and the map doesn't keep enemies long gone.
    std::erase_if(link.NextThornDamage, [&](const auto& spared) { return spared.second <= now; });
    // Enemies are gathered before any is hurt, since damage can change the list being walked. The
    // touch test comes before try_emplace, so only enemies really touched start their waiting
    // time: with an interval of 0.5, one touched at 10 is spared until 10.5.
    ScratchList<EnemyLife> touching;
    for (const Ref<EnemyBase>& enemy : spawner->EnemyList())
        if (enemy && guard.Touches(BoxOf(enemy->Sr(), enemy->Transform().Position().XY(), 0)) &&
            link.NextThornDamage
                .try_emplace(enemy->InstanceId(), now + static_cast<double>(gene.touchDamageInterval))
                .second)
            touching->emplace_back(enemy.Get());
    std::ranges::reverse(*touching);
    // An earlier blow may have ended an enemy's life or removed the tower, so both are checked
    // again before each blow.
    for (const EnemyLife& life : touching)
        if (life.IsCurrent() && link.Tower) DealThornDamage(*link.Tower, *life.Get(), damage);
}

// ---- the genes' own spawners

void Service::TickGeneGuardServices() {
    // Works on a copy, because removing a target changes phantomServices_ during the walk. The
    // copied pointers also keep each spawner alive through its own tick.
    ScratchList<std::pair<std::int32_t, std::shared_ptr<GuardPhantomService>>> spawners;
    for (const auto& [objectId, spawner] : phantomServices_) spawners->emplace_back(objectId, spawner);
    for (const auto& [objectId, spawner] : spawners) {
        // Durations that were added and taken back may leave a crumb.
        if (spawner->IsActive() && spawner->CurrentPhantomDuration() > kStepTolerance)
            spawner->Tick();
        else
            RemoveGeneGuardTarget(objectId);
    }
}

void Service::RemoveGeneGuardTarget(std::int32_t objectId) {
    const auto* stored = phantomServices_.Find(objectId);
    if (!stored) return;
    // This copy keeps the spawner alive once the map has let go of it. The entry goes first, so a
    // nested call for the same id returns early, and the links are cleared before the spawner is
    // disposed.
    const std::shared_ptr<GuardPhantomService> spawner = *stored;
    phantomServices_.Remove(objectId);
    CombatCleanupBatch batch;
    batch.Run([&] { genes_.ClearDynamicGenePhantomLinks(spawner.get()); });
    batch.Dispose(spawner);
    batch.ThrowIfFailed();
}

void Service::Dispose() {
    if (std::exchange(disposed_, true)) return;
    CombatCleanupBatch batch;
    // The loop ends even when a removal fails, because RemoveGeneGuardTarget takes the entry out
    // before it runs anything that may throw. The subscriptions are cleared afterwards, so
    // removals are still heard until then.
    while (!phantomServices_.empty())
        batch.Run([&] { RemoveGeneGuardTarget(phantomServices_.begin()->first); });
    subscriptions_.Clear();
    observedPhantoms_.clear();
    batch.ThrowIfFailed();
}

}  // namespace game
