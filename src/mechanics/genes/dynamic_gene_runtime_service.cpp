/*
 * Keeps one record per registered gene and one link per gene and unit that it reaches, and drives
 * them from game events, a frame tick and a weight flush. A gene has to be registered before its
 * links can be applied, and each link stands both in links_ and in an index by target, which have
 * to change together. While links are being updated, cleared ones are suspended rather than
 * disposed, so that an unchanged link goes on with what it has gathered. DirectionalGenes has to
 * be set before initialisation, which starts it. Shutdown empties every list and gives back what
 * the genes hold in other services.
 */
#include "mechanics/genes/dynamic_gene_runtime_service.h"

#include "combat/statuses/periodic_healing_removal_service.h"
#include "core/events/events_manager.h"
#include "core/logging/game_log.h"
#include "economy/virtual_coin_manager.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "mechanics/genes/directional_gene_service.h"
#include "mechanics/genes/dynamic_gene_records.h"
#include "mechanics/genes/gene_runtime_utility.h"
#include "mechanics/genes/mana_change_event_service.h"
#include "mechanics/links/link_manager.h"
#include "mechanics/towers/guard_runtime_service.h"
#include "mechanics/weight/weight_manager.h"
#include "presentation/effects/armor_effect_pool.h"
#include "run/loop/level_manager.h"
#include "seeds/seed_manager.h"

namespace game {

namespace {

using enum DynamicGeneKind;
using Self = DynamicGeneRuntimeService;

// Works for sources and links alike, since both have HasFailed. The flag belongs to the record and
// not to the step: after a first exception the step is still tried in later frames, but nothing
// more is logged for that record, even if another step of it fails.
template <class Record, class Step>
void RunStepOf(Record& record, Step&& step) {
    try {
        step();
    } catch (...) {
        if (!std::exchange(record.HasFailed, true)) GameLog::LogException(std::current_exception());
    }
}

}  // namespace

// The session is held by reference, so it has to outlive this service.
DynamicGeneRuntimeService::DynamicGeneRuntimeService(const StatusSession& session)
    : session_(session), suspendedLinks_([](const LinkPtr& link) { link->Dispose(); }) {}

// Weights and virtual coins that genes hold in other services are given back by DisposeRuntime,
// not here.
DynamicGeneRuntimeService::~DynamicGeneRuntimeService() = default;

// ---- beginning and end

void DynamicGeneRuntimeService::InitializeDynamicGeneGameplay() {
    // Without this a second initialisation would register every handler twice. It also empties
    // sources_, so genes have to be registered after this call.
    ShutdownDynamicGeneGameplay();
    subscriptions_ += LevelManager::OnSwitchLevelState.Subscribe([this](LevelState state) {
        if (state == LevelState::Shop) OnDynamicGeneShopEntered();
    });
    subscriptions_ += session_.services.ManaChanges()->SubscribeDelta(
        [this](SceneObject* owner, std::int32_t delta, std::int32_t) {
            OnDynamicGeneManaChanged(owner, delta);
        });
    guardIntegration_ =
        std::make_shared<DynamicGeneGuardRuntimeService>(*session_.services.GuardPhantoms(), *this);
    guardIntegration_->InitializeGenePhantomObservers();
    DirectionalGenes->Start();
    subscriptions_ += SeedManager::OnSeedPlaced.Subscribe(
        [this](const SeedEventPayload& seed, bool) { OnDynamicGeneSeedPlaced(seed); });
    // The handler only raises a flag, which the next FlushWeightConsumers takes. Ten weight
    // changes before one flush therefore still lead to one refresh of each link.
    subscriptions_ += WeightManager::OnWeightChanged.Subscribe([this] {
        // What an update of the links changes is shown by that update.
        const LinkManager* links = LinkManager::TryGetExisting();
        if (!links || !links->IsUpdatingLinks()) pendingGuillotineWeightFloatingText_ = true;
    });
    // These five registrations are not held by subscriptions_, so clearing that bag does not end
    // them. Shutdown has to name each one again with the same event and method.
    EventsManager::AddEventListening<EventType::T1_OnTowerDead>(this, &Self::OnDynamicGeneTowerDestroyed);
    EventsManager::AddEventListening<EventType::T1_OnGeneDead>(this, &Self::OnDynamicGeneDestroyed);
    EventsManager::AddEventListening<EventType::T2_OnEnemyDead>(this, &Self::OnDynamicGeneEnemyDead);
    EventsManager::AddEventListening<EventType::T2_OnEnemyDeadIndividual>(this,
                                                                          &Self::OnDynamicGeneEnemyKilled);
    EventsManager::AddEventListening<EventType::T2_OnEnemyDead>(this, &Self::OnDynamicGeneFrozenDeath);
    EnsureDynamicGeneSubscriptions();
}

// This comes before any guard stands, so the phantoms that outlive a combat are counted before they are
// cleared.
void DynamicGeneRuntimeService::EnsureDynamicGeneSubscriptions() {
    LevelManager* level = LevelManager::TryGetExisting();
    // Makes the call cheap enough for every tick and every registration. Only a different manager,
    // or none, leads to new subscriptions, and the old ones are dropped first.
    if (dynamicGeneLevelManager_.Get() == level) return;
    dynamicGeneLevelManager_ = level;
    levelSubscriptions_.Clear();
    if (!level) return;
    levelSubscriptions_ += level->OnCombatStart.Subscribe([this] { OnDynamicGeneCombatStart(); });
    levelSubscriptions_ += level->OnCombatEnd.Subscribe([this] { OnDynamicGeneCombatEnd(); });
}

void DynamicGeneRuntimeService::ShutdownDynamicGeneGameplay() {
    subscriptions_.Clear();
    levelSubscriptions_.Clear();
    // Forgetting the manager matters as much as clearing the subscriptions: otherwise the next
    // initialisation would find the same manager, return early and never hear of combat again.
    dynamicGeneLevelManager_ = nullptr;
    EventsManager::RemoveEvent<EventType::T1_OnTowerDead>(this, &Self::OnDynamicGeneTowerDestroyed);
    EventsManager::RemoveEvent<EventType::T1_OnGeneDead>(this, &Self::OnDynamicGeneDestroyed);
    EventsManager::RemoveEvent<EventType::T2_OnEnemyDead>(this, &Self::OnDynamicGeneEnemyDead);
    EventsManager::RemoveEvent<EventType::T2_OnEnemyDeadIndividual>(this, &Self::OnDynamicGeneEnemyKilled);
    EventsManager::RemoveEvent<EventType::T2_OnEnemyDead>(this, &Self::OnDynamicGeneFrozenDeath);
    pendingGuillotineWeightFloatingText_ = false;

    CombatCleanupBatch batch;
    batch.Run([this] { acidPools_.Clear(); });
    // The index goes first, so that whatever a link does while it is disposed finds no links by
    // target.
    targetLinks_.Clear();
    formerHealers_.clear();
    // Taken out of the member now but disposed only after the links, so that the guards' service
    // still exists while they end.
    const auto guards = std::exchange(guardIntegration_, nullptr);
    for (const LinkPtr& link : std::exchange(links_, {})) batch.Dispose(link);
    batch.Run([this] { suspendedLinks_.Clear(); });
    batch.Dispose(guards);
    // Sources are released after the links that act for them. The map is emptied before the walk,
    // so a call that comes back in here finds no source.
    for (const auto& entry : std::exchange(sources_, {}))
        batch.Run([&] { ReleaseDynamicGeneOwnedState(*entry.second); });
    batch.Run([this] { session_.services.HealingRemovals()->Clear(); });
    batch.Run([this] { DirectionalGenes->Clear(); });
    batch.ThrowIfFailed();
}

void DynamicGeneRuntimeService::DisposeRuntime() {
    // The flag is set before the work, so a nested or second call returns at once, and no gene can
    // be registered during the teardown.
    if (std::exchange(disposed_, true)) return;
    CombatCleanupBatch batch;
    batch.Run([this] { ShutdownDynamicGeneGameplay(); });
    batch.Dispose(&acidPools_);
    batch.ThrowIfFailed();
}

// ---- sources

void DynamicGeneRuntimeService::RegisterDynamicGeneSource(GeneBase* gene, EntityHandle entity,
                                                          const GeneDefinition& definition) {
    if (disposed_ || !gene) return;
    // A gene that is registered again starts with a new record; the links, weight and coins of the
    // old one go first.
    RemoveDynamicGeneSource(gene->Object().InstanceId());
    const auto source = std::make_shared<DynamicGeneSource>(*gene, entity, definition);
    if (source->Is(SoulCage)) {
        source->SoulCageArmorFx = ArmorEffectPool::LoadDefaultPrefab();
        ArmorEffectPool::Prewarm(source->SoulCageArmorFx.Get());
    }
    sources_.InsertOrAssign(source->ObjectId, source);
    if (definition.directional) DirectionalGenes->Register(gene, *definition.directional);
    // The callback holds a bare pointer on purpose. A shared one would let the source own itself
    // through its own lens, and it would never be freed.
    if (definition.lens)
        source->Lens = std::make_unique<GeneLensBinding>(*gene, source->VirtualCoinKey, *definition.lens,
                                                         [lens = source.get()] { return lens->IsUsable(); });
    if (source->Is(BloodleadIngot))
        source->OverhealHandler = gene->OnOverheal.Subscribe(
            [ingot = source.get()](std::int32_t amount) { OnBloodleadOverheal(*ingot, amount); });
    EnsureDynamicGeneSubscriptions();
}

void DynamicGeneRuntimeService::RemoveDynamicGeneSource(std::int32_t objectId) {
    // Every released unit comes here: a tower loses the spawner that genes gave it.
    if (guardIntegration_) guardIntegration_->RemoveGeneGuardTarget(objectId);
    DirectionalGenes->Remove(objectId);
    if (!sources_.Contains(objectId)) return;
    // This copy keeps the record alive once it has left the map. As source and links leave the
    // lists before anything is released, a nested call for the same id ends at the check above.
    const SourcePtr source = sources_.At(objectId);
    sources_.Remove(objectId);
    const auto links = TakeLinks([&](const DynamicGeneLink& link) { return link.Source == source; });

    CombatCleanupBatch batch;
    batch.Run([&] { ReleaseDynamicGeneOwnedState(*source); });
    for (const LinkPtr& link : links) batch.Dispose(link);
    batch.ThrowIfFailed();
}

void DynamicGeneRuntimeService::ReleaseDynamicGeneOwnedState(DynamicGeneSource& source) {
    // Set first, because a running tick walks a copy of the sources and skips released ones by
    // this flag.
    source.IsReleased = true;
    if (source.Lens) source.Lens->Dispose();
    source.OverhealHandler.Disconnect();
    VirtualCoinManager::Unregister(source.VirtualCoinKey);
    if (source.Is(BloodleadIngot))
        WeightManager::RemoveBonusWeightContribution(source.Object(), kBloodleadWeightKey);
    if (source.Is(PhantomWeight))
        WeightManager::RemoveBonusWeightContribution(source.Object(), kPhantomWeightKey);
    // Both removals run as one batch of weight changes.
    if (source.Is(YggdrasilSeed))
        WeightManager::RunWeightChangeBatch([&] {
            WeightManager::RemoveFixedWeight(source.Object());
            WeightManager::RemoveBonusWeightContribution(source.Object(), kYggdrasilWeightKey);
        });
    SaveGrowth(source);
}

bool DynamicGeneRuntimeService::HasDynamicGeneSource(std::int32_t objectId, const SceneObject* source) const {
    const SourcePtr* found = sources_.Find(objectId);
    // The id alone is not enough: the object has to match too. The test for null keeps a source
    // whose gene is gone from matching a null argument.
    return found && source && (*found)->Object() == source;
}

std::vector<Self::SourcePtr> DynamicGeneRuntimeService::SourcesOf(DynamicGeneKind kind) const {
    std::vector<SourcePtr> found;
    for (const auto& [id, source] : sources_)
        if (source->Is(kind)) found.push_back(source);
    return found;
}

// ---- links

bool DynamicGeneRuntimeService::CanLink(const DynamicGeneSource& source, const SceneObject& target) const {
    // Refuses a gene that is gone, a gene that would reach itself, a directional gene, and one
    // with a lens unless it is a BlossomMirror.
    if (!source.Gene || source.Object() == &target || (source.Lens && !source.Is(BlossomMirror)) ||
        DirectionalGenes->ContainsSource(source.ObjectId))
        return false;
    // Refuses a second link between the same two, and for one-per-target genes any second of that
    // kind. If two such genes reach one tower, the one applied first has it. Suspended links are
    // not in the index, so during an update the order of application decides anew.
    for (const LinkPtr& link : LinksTo(&target))
        if (link->Source.get() == &source || (source.Traits.isOnePerTarget && link->Is(source.Traits.kind)))
            return false;
    return source.Traits.Accepts(target.TryGet<TowerBase>(), target.TryGet<GeneBase>());
}

void DynamicGeneRuntimeService::ApplyDynamicGeneLink(SceneObject* target, AbilitySystemComponent* system,
                                                     std::int32_t sourceId, std::int32_t applicationCount,
                                                     std::span<const UnitId> route) {
    const SourcePtr* source = sources_.Find(sourceId);
    if (!source || !target || !system || !CanLink(**source, *target)) return;
    const LinkPtr link =
        ResumeOrMakeLink(*source, *target->TryGet<FieldItem>(), *system, applicationCount, route);
    // Both refreshes happen right away, so a new or resumed link need not wait for the next tick
    // or flush.
    if (guardIntegration_) guardIntegration_->RefreshGuardGeneLink(*link, 0);
    RefreshDynamicGeneAttribute(*link);
}

Self::LinkPtr DynamicGeneRuntimeService::ResumeOrMakeLink(const SourcePtr& source, FieldItem& host,
                                                          const AbilitySystemComponent& system,
                                                          std::int32_t applicationCount,
                                                          std::span<const UnitId> route) {
    // Three outcomes: an unchanged suspended link is resumed as the same object; one whose count
    // or route has changed is replaced by a new link that takes over its progress; otherwise a new
    // link starts from nothing. With a count of 1 before and 2 now, the second case applies.
    const LinkPtr former = suspendedLinks_.Resume(source->Object(), &host.Object()).value_or(LinkPtr());
    // A gene registered anew has another source record, and a unit may have another entity, so the
    // same two objects alone don't make the same pair.
    const bool isSamePair = former && former->Source == source && former->TargetEntity == system.Owner();
    // Counts below 1 are compared as 1, so a request for 0 still matches a link with a count of 1.
    const bool goesOn = isSamePair && former->ApplicationCount == std::max(1, applicationCount) &&
                        std::ranges::equal(former->Route, route);
    const LinkPtr link =
        goesOn ? former
               : std::make_shared<DynamicGeneLink>(*this, source, host, system, applicationCount, route);
    // The link is listed before it resumes or starts, so that what it asks of this service then
    // already finds it.
    links_.push_back(link);
    targetLinks_.Add(link->TargetObjectId, link);
    if (goesOn) {
        link->Resume();
        return link;
    }
    // The former link is read before it is disposed, and the new one starts only when it has the
    // progress.
    if (isSamePair) link->TakeOver(*former);
    if (former) former->Dispose();
    link->Start();
    return link;
}

void DynamicGeneRuntimeService::ClearDynamicGeneLinks(const SceneObject* target) {
    // Also ends the call for a null target, for which LinksTo gives an empty span.
    if (LinksTo(target).empty()) return;
    const std::int32_t id = target->InstanceId();
    // The healers are noted before the links are taken out below. If a unit is cleared twice
    // before the next tick, try_emplace keeps the first row, which is the one its healing effect
    // was built from.
    if (auto healers = HealersOf(id); suspendedLinks_.IsUpdating() && !healers.empty())
        formerHealers_.try_emplace(id, std::move(healers));
    CombatCleanupBatch batch;
    for (const LinkPtr& link :
         TakeLinks([id](const DynamicGeneLink& any) { return any.TargetObjectId == id; })) {
        if (!suspendedLinks_.IsUpdating()) {
            batch.Dispose(link);
            continue;
        }
        batch.Run([&] { link->Suspend(); });
        suspendedLinks_.Suspend(link->Source->Object(), link->Target(), link);
    }
    batch.ThrowIfFailed();
}

std::vector<Self::LinkPtr> DynamicGeneRuntimeService::HealersOf(std::int32_t targetId) const {
    std::vector<LinkPtr> healers;
    std::ranges::copy_if(targetLinks_.Get(targetId), std::back_inserter(healers),
                         [](const LinkPtr& link) { return link->HealsPeriodically(); });
    return healers;
}

// A unit's healers share one effect, and the first sets its pace. So where another row of them has come
// together, all begin anew.
void DynamicGeneRuntimeService::RenewHealing() {
    for (const auto& [id, former] : std::exchange(formerHealers_, {})) {
        const std::vector<LinkPtr> healers = HealersOf(id);
        // Compares the same link objects in the same order, so resumed healers in their old order
        // keep their effect. If A, B has become B, A, the rows differ and healing is renewed.
        if (healers == former) continue;
        // All are removed before any is added again. In a single loop, a healer not yet removed
        // would keep the old effect, and its pace, alive.
        for (const LinkPtr& link : healers) RunStepOf(*link, [&] { link->RemovePeriodicHealing(); });
        for (const LinkPtr& link : healers) RunStepOf(*link, [&] { link->RefreshPeriodicHealing(); });
    }
}

// The newest comes first.
template <class Match>
std::vector<Self::LinkPtr> DynamicGeneRuntimeService::TakeLinks(Match match) {
    // Collects first and erases afterwards, as erasing would upset the walk over links_. Nothing
    // is ended here: the caller has to dispose or suspend what it gets.
    std::vector<LinkPtr> taken;
    std::copy_if(links_.rbegin(), links_.rend(), std::back_inserter(taken),
                 [&](const LinkPtr& link) { return match(*link); });
    for (const LinkPtr& link : taken) {
        std::erase(links_, link);
        targetLinks_.Remove(link->TargetObjectId, link);
    }
    return taken;
}

std::span<const Self::LinkPtr> DynamicGeneRuntimeService::LinksTo(const SceneObject* target) const {
    return target ? targetLinks_.Get(target->InstanceId()) : std::span<const LinkPtr>();
}

std::span<const Self::LinkPtr> DynamicGeneRuntimeService::LinksTo(const TowerBase* tower) const {
    return LinksTo(tower ? &tower->Object() : nullptr);
}

std::vector<Self::LinkPtr> DynamicGeneRuntimeService::LinksOf(const DynamicGeneSource& source) const {
    std::vector<LinkPtr> found;
    for (const LinkPtr& link : links_)
        if (link->Source.get() == &source) found.push_back(link);
    return found;
}

// ---- the frame

void DynamicGeneRuntimeService::TickDynamicGeneGameplay(float deltaSeconds) {
    if (disposed_) return;
    session_.services.HealingRemovals()->Flush();
    // Comes before the links are ticked, so that they meet healing already in its new order.
    RenewHealing();
    acidPools_.Tick(deltaSeconds);
    EnsureDynamicGeneSubscriptions();
    const bool inCombat = GeneRuntimeUtility::IsCombatActive();

    // Steps may add or remove genes, so the walk uses a copy. A gene removed on the way is kept
    // alive by it but skipped, and one added on the way waits for the next frame.
    for (const auto& [id, source] : sources_) tickSources_.push_back(source);
    for (const SourcePtr& source : tickSources_)
        if (!source->IsReleased) RunStepOf(*source, [&] { TickSource(*source, deltaSeconds, inCombat); });
    // Newest first, and again a copy, since a step may dispose other links.
    tickLinks_.assign(links_.rbegin(), links_.rend());
    for (const LinkPtr& link : tickLinks_)
        if (!link->IsDisposed()) RunStepOf(*link, [&] { TickLink(*link, deltaSeconds, inCombat); });
    tickLinks_.clear();
    // The local pointer keeps the guards' service alive even if a step inside it leads to a
    // shutdown.
    if (const auto guards = guardIntegration_) guards->TickGeneGuardServices();
    // Chosen after the guards have ticked, so phantoms are counted as they stand at the end of
    // this frame. Out of combat it is null, so no gilded shadow counts.
    const DynamicGeneSource* counting = inCombat ? ShadowThatCounts() : nullptr;
    for (const SourcePtr& source : tickSources_)
        if (source->Is(GildedShadow) && !source->IsReleased)
            RunStepOf(*source, [&] { RefreshGildedShadowVirtualCoins(*source, source.get() == counting); });
    // The next tick appends to this list, so it has to be left empty. Clearing also lets go of
    // sources removed during the tick.
    tickSources_.clear();
    DirectionalGenes->Tick();
}

void DynamicGeneRuntimeService::FlushWeightConsumers() {
    if (!IsSessionCurrent()) return;
    // Taken before the refreshes, so a weight change that they cause raises the flag for the next
    // flush instead of being lost.
    const bool showText = std::exchange(pendingGuillotineWeightFloatingText_, false);
    // The list is shared with the tick, so a flush must not run from inside a link's tick step: it
    // would empty the list being walked.
    tickLinks_.clear();
    for (const LinkPtr& link : links_)
        if (ConsumesWeightAttribute(*link)) tickLinks_.push_back(link);
    for (const LinkPtr& link : tickLinks_)
        RunStepOf(*link, [&] { RefreshDynamicGeneAttribute(*link, showText); });
    tickLinks_.clear();
}

std::int32_t DynamicGeneRuntimeService::CountActivePhantoms() const {
    return session_.services.Guards()->CountAllActivePhantoms();
}

}  // namespace game
