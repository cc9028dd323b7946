/*
 * Runs the gene effects that hang on damage, death, kills and wear: bursts into neighbours, spike
 * stacks, revival, coins, reflected poison and attack growth. The service keeps a source for a
 * registered gene and a link for a pair of source and target. Fragile genes act from their source
 * and get no links; the others act through links that listen to events, are ticked, or are asked
 * by the service. A gene has to be registered before ApplyLink can find it. Removal goes through
 * End, which empties the lists before it disposes anything, so callbacks that lead back here no
 * longer find the old entries.
 */
#include "combat/statuses/damage_lifecycle_service.h"

#include <algorithm>
#include <cmath>

#include "catalog/damage/damage_int_math.h"
#include "combat/content/genes/item_configurations.h"
#include "combat/content/rules/link_effect_targets.h"
#include "combat/content/towers/station_configurations.h"
#include "combat/statuses/poison_runtime_service.h"
#include "combat/statuses/simulated_destruction_dispatcher.h"
#include "combat/statuses/spike_target_registry.h"
#include "combat/statuses/status_session.h"
#include "combat/unit_state/state/unit_state.h"
#include "core/events/events_manager.h"
#include "economy/coin_manager.h"
#include "economy/virtual_coin_manager.h"
#include "engine/base/numbers.h"
#include "engine/base/random.h"
#include "engine/base/scope_exit.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/maps/special_terrain_tiles.h"
#include "mechanics/genes/gene_runtime_utility.h"
#include "mechanics/links/grid_adjacency_rules.h"
#include "mechanics/weight/durability_decay.h"
#include "presentation/floating_text/floating_text_manager.h"
#include "run/loop/level_manager.h"
#include "save/save_manager.h"

namespace game {
namespace {

using Item = DamageLifecycleKind;

constexpr std::int32_t kFragileStepCount = 5;
// What thorns have given a unit in this run, in the unit's state.
const GrowthKey kThornSpikesKey("Gene.GlitchyThorn.Spikes");
// Without this floor, an interval of 0 would make even a stopped clock, which stands at 0, report
// that it is due.
constexpr float kMinimumDecayInterval = 0.01f;
// Takes up float rounding at the limits. FragileSteps adds it to a percentage from 0 to 100, while
// the link's Tick subtracts it from a share from 0 to 1.
constexpr float kHealthShareTolerance = 0.0001f;
// The critical multiplier for an owner that isn't a tower, which has no such property read for it.
constexpr float kGeneCriticalMultiplier = 2;

// Looks the gene up in the configuration table; a unit that is no gene, or isn't in the table, is
// no detonator.
bool IsDetonator(const SceneObject& unit) {
    const auto* gene = unit.TryGet<GeneBase>();
    const auto* known =
        gene ? DamageLifecycleConfiguration::Table().TryFindFixed(gene->ContentId()) : nullptr;
    return known && known->kind == Item::ChainedDetonator;
}

// Passes the whole count from the unit's state and not a difference, so a repeated call, such as
// after a restore, hands over the same total.
void ShowThornSpikes(SpikeTargetRegistry& spikes, FieldItem& unit) {
    if (const UnitState* state = unit.UnitState())
        spikes.SetNamedStack(&unit.Object(), kThornSpikesKey,
                             ClampToInt32(state->GetPersistentMechanismInteger(kThornSpikesKey)));
}

std::int32_t CountOf(float configured) {
    return DamageIntMath::TruncateToDamageInt(configured);
}

// Health below 0 counts as 0, and the divisor is the greatest of maximum, current health and 1. So
// the share stays between 0 and 1, even for 120 health of 100, and nothing is divided by 0.
float HealthShare(const FieldItem& unit) {
    return static_cast<float>(std::max(unit.Hp(), 0)) /
           static_cast<float>(std::max({unit.MaxHp(), unit.Hp(), 1}));
}

// The whole fifths of its health that the unit has lost.
std::int32_t FragileSteps(const FieldItem& unit) {
    // At 60 of 100 health, 40 percent is lost, which makes 2 steps; the tolerance keeps rounding
    // from turning that into 1. The step size is a whole-number division, so it is exact just for
    // counts that divide 100.
    const float lostPercent = 100 - 100 * HealthShare(unit) + kHealthShareTolerance;
    return std::clamp(FloorToInt(lostPercent / (100 / kFragileStepCount)), 0, kFragileStepCount);
}

// Counts only unbroken time: it starts again whenever it doesn't run.
class DecayClock {
public:
    bool Advance(bool isRunning, float deltaTime, float interval) {
        elapsed_ = isRunning ? elapsed_ + deltaTime : 0;
        if (elapsed_ < std::max(kMinimumDecayInterval, interval)) return false;
        // Time beyond the interval is dropped: with an interval of 1, a frame of 2.5 seconds gives
        // one beat and not two.
        elapsed_ = 0;
        return true;
    }
    float Elapsed() const { return elapsed_; }
    // Lets a link that is built again go on from the time its predecessor had reached.
    void SetElapsed(float seconds) { elapsed_ = seconds; }

private:
    float elapsed_ = 0;
};

// Writes both saves so that the spent revival lasts. A failed save is logged and goes no further,
// so it can't break off the rescue that called it; during a scene reload nothing is written.
void SaveRevival() {
    SaveManager* saves = SaveManager::TryGetExisting();
    if (!saves || saves->IsReloadingScene()) return;
    try {
        saves->SaveLevel();
        saves->SaveAutoSave();
    } catch (const std::exception& failure) {
        GameLog::LogError(std::string("[PhoenixAsh] 保存复活状态失败: ") + failure.what());
    }
}

}  // namespace

void SimulatedDestructionDispatcher::Dispose() {
    // Set first, because a Dispatch that is still running tests it before it calls the next
    // listener.
    disposed_ = true;
    Destroyed.Clear();
    visited_.clear();
}

// Listeners can dispatch further objects from inside this call. visited_ holds the ids of the
// whole chain, so an object takes part once and a ring such as A, B, A ends at the second A.
void SimulatedDestructionDispatcher::Dispatch(SceneObject* owner) {
    if (disposed_ || !owner || std::ranges::find(visited_, owner->InstanceId()) != visited_.end()) return;
    // isOutermost is read before the owner is added, so it is true just for the call that began
    // the chain. That call clears the list, even when a listener throws; a nested call must not,
    // or the ring would run on.
    const ScopeExit endChain([this, isOutermost = visited_.empty()] {
        if (isOutermost) visited_.clear();
    });
    visited_.push_back(owner->InstanceId());
    damageSource_(owner);
    const auto listeners = Destroyed.Capture();
    for (std::size_t i = 0; i < listeners.Count() && !disposed_; ++i) listeners.Call(i, owner);
}

// What one registered gene does by itself, and the settings its links read. Links share ownership,
// so a source outlives its place in the service's list while a link still holds it.
class DamageLifecycleService::DamageLifecycleSource
    : public std::enable_shared_from_this<DamageLifecycleSource> {
public:
    DamageLifecycleSource(const CombatHostServices& services, GeneBase& gene,
                          const DamageLifecycleConfiguration& configuration)
        : Gene(&gene),
          ObjectId(gene.Object().InstanceId()),
          item(configuration.kind),
          Configuration(configuration),
          services_(services) {}

    void Apply() {
        if (!IsFragile()) return;
        // Starts from the health already lost, so a gene registered at 50 of 100 begins at step 2
        // and doesn't burst for old damage.
        fragileSteps_ = FragileSteps(*Gene);
        // The event is shared by all genes, hence the comparison. shared_from_this keeps the
        // source alive while Hurt runs, since a burst can lead to its removal.
        hurt_ = GeneBase::OnAnyHpDamaged.Subscribe([this](GeneBase* gene) {
            if (gene == Gene.Get()) shared_from_this()->Hurt();
        });
    }

    void Dispose() {
        Disposed = true;
        hurt_.Disconnect();
    }

    // These two have no links: they burst as they lose health.
    bool IsFragile() const { return item == Item::ChainedDetonator || item == Item::GlitchyThorn; }
    bool IsLive() const { return !Disposed && Gene; }
    bool IsInCombat() const { return level_ && level_->State() == LevelState::Combat; }
    // Asked anew at each use and not stored, so the amount follows what the tiles say at that
    // moment.
    float SnowMultiplier() const {
        return Gene ? static_cast<float>(SnowAmplifierTiles::GetMultiplier(&Gene->Object())) : 1;
    }
    std::int32_t Amplified(std::int32_t count) const {
        return DamageIntMath::Multiply(count, SnowMultiplier());
    }

    void Tick(float deltaTime) {
        // Outside combat the clock is set back, so a fight begins with a full interval.
        const bool wears = item == Item::GlitchyThorn && Gene && !Gene->IsDead() && IsInCombat();
        if (decay_.Advance(wears, deltaTime, Configuration.decayInterval))
            DurabilityDecay::Apply(&Gene->Object(), &Gene->Object(), Configuration.durabilityLoss);
    }

    void Damaged() {
        if (!IsLive() || !IsFragile()) return;
        // A copy, because the effects below can change the gene's links while the loop runs. For
        // the same reason IsLive is asked again for each unit.
        const std::vector<Ref<ILinkable>> linked(Gene->links.begin(), Gene->links.end());
        for (const Ref<ILinkable>& unit : linked) {
            if (!IsLive()) return;
            const Ref<SceneObject> neighbour = unit ? unit->GetSceneObject() : nullptr;
            // A link alone isn't enough: the unit must also lie next to the gene, be another
            // object and not be cut off from genes.
            if (neighbour.Get() == &Gene->Object() ||
                !GridAdjacencyRules::AreNeighbors(&Gene->Object(), neighbour.Get()) ||
                LinkEffectReach::IsCutOffFromGenes(neighbour.Get()))
                continue;
            if (item == Item::GlitchyThorn) {
                // The thorn gives its neighbours lasting spikes, while the detonator sets off
                // their simulated destruction and passes over other detonators.
                GiveSpikes(neighbour->TryGet<FieldItem>());
            } else if (!IsDetonator(*neighbour)) {
                // The limit is worked out again in each round and Disposed is tested, since a
                // dispatch can change the surroundings or remove this source.
                for (std::int32_t i = 0;
                     !Disposed && i < Amplified(CountOf(Configuration.simulatedDestructionCount)); ++i)
                    services_.SimulatedDestruction()->Dispatch(neighbour.Get());
            }
        }
    }

    void Dying() {
        // The last burst comes once, and just when the gene dies before all five steps were
        // counted. A gene whose damage event already brought it to step 5 has burst for that.
        if (!std::exchange(dying_, true) && fragileSteps_ < kFragileStepCount) Damaged();
    }

    const Ref<GeneBase> Gene;
    // Kept apart from the reference, so the source can still be found and removed by id when the
    // gene itself is gone.
    const std::int32_t ObjectId;
    const Item item;
    const DamageLifecycleConfiguration Configuration;
    bool Disposed = false;

private:
    // They are the unit's for good, so its state counts them.
    void GiveSpikes(FieldItem* unit) const {
        UnitState* state = unit && !unit->IsDead() ? unit->UnitState() : nullptr;
        // Nobody strikes a trap, and no star is lit beside it.
        if (!state || !LinkEffectTargetRules::CanApply(Gene->GetEntityData(), unit->GetEntityData())) return;
        // The new total goes into the state first, held at the integer limit, and the registry is
        // then brought in line with it.
        state->SetMechanismValue(
            kThornSpikesKey,
            AddSaturating(ClampToInt32(state->GetPersistentMechanismInteger(kThornSpikesKey)),
                          Amplified(CountOf(Configuration.spikeStacks))));
        ShowThornSpikes(*services_.Spikes(), *unit);
    }

    // Gives one dispatch for each step lost: falling from 100 to 35 of 100 health makes three. The
    // steps are never taken back, so healing and losing the same health again doesn't burst twice.
    void Hurt() {
        while (IsLive() && fragileSteps_ < FragileSteps(*Gene)) {
            // Counted before the dispatch, so damage that the dispatch causes doesn't answer for
            // the same step again.
            ++fragileSteps_;
            services_.SimulatedDestruction()->Dispatch(&Gene->Object());
        }
    }

    const CombatHostServices& services_;
    // Looked up once, when the source is made. Without a level IsInCombat is false, so nothing
    // wears.
    const Ref<LevelManager> level_ = LevelManager::TryGetExisting();
    Subscription hurt_;
    DecayClock decay_;
    std::int32_t fragileSteps_ = 0;
    bool dying_ = false;
};

// One source's effect on one target. It undoes on Dispose what it gave, apart from revivals, coins
// and wear, which stay.
class DamageLifecycleService::DamageLifecycleLink : public Receiver,
                                                    public std::enable_shared_from_this<DamageLifecycleLink> {
public:
    DamageLifecycleLink(const DamageLifecycleService& service, SourcePtr source, FieldItem& target)
        : Source(std::move(source)),
          Target(&target),
          TargetId(target.Object().InstanceId()),
          service_(service),
          tower_(target.Object().TryGet<TowerBase>()) {}

    bool Is(Item item, std::int32_t targetId) const { return Source->item == item && TargetId == targetId; }

    void Apply() {
        const DamageLifecycleConfiguration& configuration = Source->Configuration;
        switch (Source->item) {
            case Item::PhoenixAsh:
                // shared_from_this keeps the link alive until the call returns, even when the
                // revival leads to its removal.
                subscriptions_.Add(Target->OnUnitDeadBefore.Subscribe(
                    [this] { return shared_from_this()->PreventDeath(); }));
                break;
            case Item::GoldenThorn: {
                // Both coin events lead to the same new calculation; the number they bring is
                // ignored, because CoinChanged reads the effective coins itself.
                const auto coinChanged = [this](std::int32_t) { shared_from_this()->CoinChanged(); };
                subscriptions_.Add(CoinManager::OnUpdateCoin.Subscribe(coinChanged));
                subscriptions_.Add(VirtualCoinManager::OnVirtualCoinChanged.Subscribe(coinChanged));
                // Coins already held raise no event, so the first stacks are worked out at once.
                CoinChanged();
                break;
            }
            case Item::CorrosiveSpike:
                // This spike both answers hits and gives fixed stacks, so it goes on into the next
                // case.
                subscriptions_.Add(
                    Target->OnCombatDamageResolving.Subscribe([this](DamageInfo& hit) { Hurt(hit); }));
                [[fallthrough]];
            case Item::CrystalSpike: UpdateSpikeContribution(CountOf(configuration.spikeStacks)); break;
            case Item::MidasClip:
                EventsManager::AddEventListening<EventType::T2_OnEnemyDeadIndividual>(
                    this, &DamageLifecycleLink::Killed);
                break;
            // MeltdownCore works from Tick, and FragGrenade is looked up by the service at an
            // explosion kill, so neither subscribes to anything.
            default: break;
        }
    }

    void Dispose() {
        disposed_ = true;
        subscriptions_.Clear();
        if (Source->item == Item::MidasClip)
            EventsManager::RemoveEvent<EventType::T2_OnEnemyDeadIndividual>(this,
                                                                            &DamageLifecycleLink::Killed);
        // The count is set to 0 before the stacks are taken back, so a second call or one from
        // inside takes back nothing more.
        AddSpikes(-std::exchange(spikeContribution_, 0));
    }

    void Tick(float deltaTime) {
        if (Source->item != Item::MeltdownCore || !IsLive()) return;
        const DamageLifecycleConfiguration& configuration = Source->Configuration;
        // With a minimum of 50 percent the limit is 0.4999, so a target at exactly half its health
        // still wears. Below the limit the clock stops and starts again from 0.
        const float threshold =
            std::clamp(configuration.minimumHealthPercent, 0.f, 100.f) * 0.01f - kHealthShareTolerance;
        const bool wears = !Target->IsDead() && Source->IsInCombat() && HealthShare(*Target) >= threshold;
        // Snow makes the loss larger and leaves the interval as it is.
        if (decay_.Advance(wears, deltaTime, configuration.decayInterval))
            DurabilityDecay::Apply(&Target->Object(), &Source->Gene->Object(),
                                   configuration.durabilityLoss * Source->SnowMultiplier());
    }

    DecayClock& Decay() { return decay_; }

    const SourcePtr Source;
    const Ref<FieldItem> Target;
    const std::int32_t TargetId;

private:
    bool IsLive() const { return !disposed_ && Source->IsLive() && Target; }
    const CombatHostServices& Services() const { return service_.session_.services; }

    // Returns the registry's answer, which is what the caller books; a missing target or a delta
    // of 0 changes nothing.
    std::int32_t AddSpikes(std::int32_t delta) const {
        return Target && delta != 0 ? Services().Spikes()->ApplyRuntimeStack(&Target->Object(), delta) : 0;
    }

    void UpdateSpikeContribution(std::int32_t desired) {
        if (!IsLive()) return;
        // Just the difference is applied: with 4 desired, a multiplier of 2 and 5 already given, 3
        // more are added.
        const std::int32_t applied = AddSpikes(Source->Amplified(desired) - spikeContribution_);
        // Applying stacks can lead to this link's own disposal. Dispose then took back the old
        // contribution without the new part, so that part is removed here.
        if (disposed_)
            AddSpikes(-applied);
        else
            spikeContribution_ += applied;
    }

    void CoinChanged() {
        UpdateSpikeContribution(Source->Configuration.SpikesFromCoins(VirtualCoinManager::EffectiveCoin()));
    }

    // The mark is in the unit's state, so a unit rises once in a run, whichever ash it is linked to.
    bool PreventDeath() {
        UnitState* state = IsLive() ? Target->UnitState() : nullptr;
        if (!state || phoenixConsumed_ || state->PhoenixAshRevivedUsed()) return false;
        const std::int32_t recovery = Source->Configuration.ResolveRevivalHealth(Target->MaxHp());
        // Leaves both marks untouched, so the revival isn't spent when there is no health to give.
        if (recovery <= 0) return false;
        // Both marks are set before the health changes, so whatever SetHp sets off already finds
        // the revival spent.
        phoenixConsumed_ = true;
        state->SetPhoenixAshRevivedUsed(true);
        Target->SetHp(recovery);
        if (FloatingTextManager* texts = FloatingTextManager::TryGetExisting())
            texts->ShowUnitRecoveryText(Target->Transform().Position(), static_cast<float>(recovery));
        // Comes after the mark and the health, so the save holds both.
        SaveRevival();
        return true;
    }

    void Hurt(const DamageInfo& hit) const {
        // Poison goes back just for an enemy's attack with a known, living attacker; damage from
        // other kinds of sources gets no answer.
        if (!IsLive() || hit.sourceKind != DamageSourceKind::EnemyAttack || !hit.sourceObj) return;
        EnemyBase* attacker = hit.sourceObj->TryGetAbove<EnemyBase>();
        if (attacker && !attacker->IsDead())
            service_.reflectPoison_(attacker, tower_.Get(), &Target->Object());
    }

    void Killed(EnemyBase*, std::int32_t killerEntityId) {
        // The event reports kills by anyone, so the killer's entity id is compared with the linked
        // tower's.
        if (!IsLive() || !tower_ || tower_->Persistence()->EntityID() != killerEntityId) return;
        // Several clips on one tower pay once, by the first one's numbers.
        const auto first = std::ranges::find_if(
            service_.links_, [&](const LinkPtr& link) { return link->Is(Item::MidasClip, TargetId); });
        const DamageLifecycleConfiguration& configuration = Source->Configuration;
        if (first->get() != this || configuration.coinsPerKill <= 0) return;
        CoinManager* coins = CoinManager::TryGetExisting();
        if (coins && Random::Shared().Chance(configuration.killCoinChance))
            coins->GetCoinWithAnimation(ECoinSpawnPos::Player, CountOf(configuration.coinsPerKill));
    }

    const DamageLifecycleService& service_;
    const Ref<TowerBase> tower_;
    SubscriptionBag subscriptions_;
    DecayClock decay_;
    // The stacks that this link has given its target and has to take back.
    std::int32_t spikeContribution_ = 0;
    bool phoenixConsumed_ = false;
    bool disposed_ = false;
};

DamageLifecycleService::SourcePtr DamageLifecycleService::FindSource(std::int32_t objectId) const {
    for (const SourcePtr& source : sources_)
        if (source->ObjectId == objectId) return source;
    return nullptr;
}

// Takes the finished entries out of both lists, then disposes the links and after them the
// sources. The predicates run while the lists are being changed, so they must not touch them.
void DamageLifecycleService::End(FunctionRef<bool(const DamageLifecycleLink&)> isLinkOver,
                                 FunctionRef<bool(const DamageLifecycleSource&)> isSourceOver) {
    const auto takeOut = [](auto& list, const auto& isOver) {
        std::remove_reference_t<decltype(list)> taken;
        std::erase_if(list, [&](const auto& entry) {
            if (!isOver(*entry)) return false;
            taken.push_back(entry);
            return true;
        });
        return taken;
    };
    const auto links = takeOut(links_, isLinkOver);
    const auto sources = takeOut(sources_, isSourceOver);
    std::vector<std::exception_ptr> failures;
    const auto dispose = [&](const auto& entry) {
        try {
            entry->Dispose();
        } catch (...) {
            // A failure is kept and the rest are still disposed, so one bad entry can't leave the
            // others subscribed. All failures are then thrown together.
            failures.push_back(std::current_exception());
        }
    };
    std::ranges::for_each(links, dispose);
    std::ranges::for_each(sources, dispose);
    if (!failures.empty()) throw Error(ErrorKind::Aggregate, "伤害生命周期清理失败。", {}, failures);
}

void DamageLifecycleService::Dispose() {
    // Set before the cleaning, so that a callback during End can't register a gene again.
    disposed_ = true;
    End([](const auto&) { return true; }, [](const auto&) { return true; });
}

void DamageLifecycleService::Tick(float deltaTime) {
    const ScopeExit release([this] {
        sourceBuffer_.clear();
        linkBuffer_.clear();
    });
    // The loops run over copies, since a tick can add or remove entries. The buffers are members,
    // so their memory is used again; clearing them at the end lets go of removed entries.
    sourceBuffer_ = sources_;
    for (const SourcePtr& source : sourceBuffer_)
        if (!source->Disposed) source->Tick(deltaTime);
    // Copied after the sources have run, so links they added or removed are taken into account.
    linkBuffer_ = links_;
    for (const LinkPtr& link : linkBuffer_) link->Tick(deltaTime);
}

void DamageLifecycleService::Register(GeneBase* gene, const DamageLifecycleConfiguration& configuration) {
    if (disposed_ || !gene) return;
    // A gene registered again starts afresh: its old source goes, along with the links from it and
    // to it.
    Remove(gene->Object().InstanceId());
    // Asked again because the disposal in Remove can lead back here and close the service or
    // register the same gene.
    if (disposed_ || ContainsSource(gene->Object().InstanceId())) return;
    sources_.push_back(std::make_shared<DamageLifecycleSource>(session_.services, *gene, configuration));
    sources_.back()->Apply();
}

void DamageLifecycleService::Remove(std::int32_t objectId) {
    End(
        [&](const DamageLifecycleLink& link) {
            return link.TargetId == objectId || link.Source->ObjectId == objectId;
        },
        [&](const DamageLifecycleSource& source) { return source.ObjectId == objectId; });
}

// Links a registered source to a unit if the item suits it. A refusal is silent, whether the
// source is unknown or fragile, the target is no field item, or the two are the same object.
void DamageLifecycleService::ApplyLink(SceneObject* target, std::int32_t sourceId) {
    const SourcePtr source = FindSource(sourceId);
    FieldItem* unit = target ? target->TryGet<FieldItem>() : nullptr;
    if (!source || !source->IsLive() || source->IsFragile() || !unit || target->InstanceId() == sourceId)
        return;
    const TowerBase* tower = target->TryGet<TowerBase>();
    const bool isDragon = tower && tower->IsBasement();
    const Item item = source->item;
    // The clip pays for the kills of a tower, so other units get no link.
    if (item == Item::MidasClip && !tower) return;
    // The blasts of traps are explosions too.
    if (item == Item::FragGrenade && !GeneRuntimeUtility::IsWeapon(tower) &&
        !(tower && TrapTowerConfiguration::Table().TryFindRow(tower->ContentId(), 0)))
        return;
    if (item == Item::PhoenixAsh && isDragon) return;
    // The core wears its target out, so it needs a direct neighbour and spares the dragon.
    if (item == Item::MeltdownCore &&
        (isDragon || !GridAdjacencyRules::AreNeighbors(&source->Gene->Object(), target)))
        return;
    // The same pair is linked once; a second link would give its stacks and its wear twice.
    for (const LinkPtr& link : links_)
        if (link->Source == source && link->TargetId == target->InstanceId()) return;
    const auto link = std::make_shared<DamageLifecycleLink>(*this, source, *unit);
    links_.push_back(link);
    // Takes up the time that ClearLinks put aside, so rebuilding the links doesn't set the wear
    // back to 0.
    if (const auto elapsed = wear_.Resume(&source->Gene->Object(), target))
        link->Decay().SetElapsed(*elapsed);
    link->Apply();
}

void DamageLifecycleService::ClearLinks(const SceneObject* target) {
    // Ends the links that point at the target and leaves the sources alone, so ApplyLink can build
    // them again.
    if (!target) return;
    // The clocks have to be stored before End, which takes these links away. Outside an update the
    // time is dropped, and the next link starts from 0.
    for (const LinkPtr& link : links_)
        if (wear_.IsUpdating() && link->Target && link->TargetId == target->InstanceId() &&
            link->Source->Gene)
            wear_.Suspend(&link->Source->Gene->Object(), &link->Target->Object(), link->Decay().Elapsed());
    End([&](const DamageLifecycleLink& link) { return link.TargetId == target->InstanceId(); },
        [](const auto&) { return false; });
}

void DamageLifecycleService::Damaged(const SceneObject* owner) {
    if (const SourcePtr source = owner ? FindSource(owner->InstanceId()) : nullptr) source->Damaged();
}

void DamageLifecycleService::NotifyUnitRestored(FieldItem& unit) const {
    if (!disposed_) ShowThornSpikes(*session_.services.Spikes(), unit);
}

// Leads to the source's last burst; a gene that was never registered is passed over.
void DamageLifecycleService::NotifyDamageLifecycleGeneDying(const GeneBase* gene) {
    if (const SourcePtr source = gene ? FindSource(gene->Object().InstanceId()) : nullptr) source->Dying();
}

bool DamageLifecycleService::HasDamageLifecycleExplosionListener(const TowerBase* tower) const {
    return tower && std::ranges::any_of(links_, [&](const LinkPtr& link) {
               return link->Is(Item::FragGrenade, tower->Object().InstanceId());
           });
}

void DamageLifecycleService::NotifyDamageLifecycleExplosionKill(TowerBase* tower, EnemyBase*) {
    if (!HasDamageLifecycleExplosionListener(tower) || !GeneRuntimeUtility::IsCombatActive()) return;
    // A copy, because raising the attack can lead to a change of the links. Each live grenade
    // linked to the tower adds its own growth, under the logical id of its gene.
    const std::vector<LinkPtr> links = links_;
    for (const LinkPtr& link : links) {
        const DamageLifecycleSource& source = *link->Source;
        if (link->Is(Item::FragGrenade, tower->Object().InstanceId()) && source.IsLive())
            GeneRuntimeUtility::AddPermanentAttack(
                tower, source.Configuration.attackGrowthPerDestruction, "Growth.FragGrenade",
                source.Gene->Persistence()->LogicalId(), "P_FragGrenade", "1", "Attack");
    }
}

// Adds up the linked crystals: 30 percent with a multiplier of 2 and another 30 with 1 make 90. A
// negative setting counts as 0, and the sum stops at 100.
float DamageLifecycleService::GetCrystalSpikeCriticalChancePercent(const SceneObject* owner) const {
    float chance = 0;
    for (const LinkPtr& link : links_)
        if (owner && link->Is(Item::CrystalSpike, owner->InstanceId()))
            chance += std::max(0.f, link->Source->Configuration.spikeCriticalChancePercent) *
                      link->Source->SnowMultiplier();
    return std::min(chance, 100.f);
}

void DamageLifecycleService::ModifyDamageLifecycleSpike(DamageInfo& hit, EntityWithData* owner) const {
    const float chance = owner ? GetCrystalSpikeCriticalChancePercent(&owner->Object()) : 0;
    if (chance <= 0 || !Random::Shared().Chance(chance)) return;
    TowerBase* tower = owner->Object().TryGet<TowerBase>();
    // The critical hit is decided here, so the roll is marked as resolved and the rate set to 0.
    hit.isCrit = hit.criticalRollResolved = true;
    hit.CriHitRate = 0;
    // A tower uses its own critical damage, but never less than 1, so a critical hit can't weaken
    // the spike.
    hit.CriHitDamage = tower ? std::max(1.f, tower->ReadPropertyValue(EUnitProperty::CriHitDamage))
                             : kGeneCriticalMultiplier;
    // Also clears the source tower when the owner isn't a tower.
    hit.sourceTower = tower;
}

}  // namespace game
