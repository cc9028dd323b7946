/*
 * Keeps one source for each registered gene and one link for each pair of source and target, and
 * changes both through a queue. Requests to register, remove, link or clear become closures that
 * Mutate runs one by one, so an effect that asks for another change doesn't alter the maps in the
 * middle of a step. links_ and linkIndex_ hold the same pairs and must change together: the map
 * finds a link by its pair, the index finds the pairs of an object. Tick runs sources first, then
 * links. Once disposed_ is set, requests for new ones are dropped.
 */
#include "mechanics/genes/economy_charge_service.h"

#include "combat/content/rules/link_effect_targets.h"
#include "economy/virtual_coin_manager.h"
#include "engine/base/scope_exit.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "mechanics/genes/economy_charge_source.h"
#include "mechanics/genes/mortgage_runtime_service.h"
#include "mechanics/links/connector_runtime_service.h"
#include "mechanics/links/grid_adjacency_rules.h"

namespace game {

namespace {

using Kind = EconomyGeneKind;

// The cast to 32 unsigned bits keeps a negative target id from filling the source half with ones:
// source 1 and target 2 give 0x0000000100000002.
std::uint64_t KeyOf(EntityLinkIndex::Pair pair) {
    return std::uint64_t{static_cast<std::uint32_t>(pair.source)} << 32 |
           static_cast<std::uint32_t>(pair.target);
}

// Runs steps that must not stop each other, and fails once for all of them.
class Failures {
public:
    template <class Step>
    void Run(Step&& step) {
        try {
            step();
        } catch (...) {
            failures_.push_back(std::current_exception());
        }
    }
    void ThrowIfAny(const char* message) const {
        if (!failures_.empty()) throw Error(ErrorKind::Aggregate, message, {}, failures_);
    }

private:
    std::vector<std::exception_ptr> failures_;
};

void ReleaseRegistrations(const std::vector<std::shared_ptr<EconomyChargeLink>>& links,
                          const std::vector<std::shared_ptr<EconomyChargeSource>>& sources = {}) {
    Failures failures;
    for (const auto& link : links) failures.Run([&] { link->Dispose(); });
    for (const auto& source : sources) failures.Run([&] { source->Dispose(); });
    failures.ThrowIfAny("经济来源或链接清理失败。");
}

bool CanLink(const EconomyChargeSource& source, const SceneObject& target, bool throughConnector) {
    if (source.IsDisposed() || !source.Gene() || &source.Gene()->Object() == &target) return false;
    const auto* tower = target.TryGet<TowerBase>();
    const auto* gene = target.TryGet<GeneBase>();
    if ((!tower && !gene) || LinkEffectReach::IsCutOffFromGenes(&target)) return false;
    if (throughConnector && gene && ConnectorRules::IsConnectorGeneId(gene->ContentId())) return false;
    switch (source.Kind()) {
        case Kind::MoneyTree: return tower != nullptr;
        case Kind::EnergyCell:
            // A direct link needs a neighbor, while a connector carries the cell's effect over any
            // distance.
            return tower &&
                   (throughConnector || GridAdjacencyRules::AreNeighbors(&source.Gene()->Object(), &target));
        case Kind::EnergyShield: return !tower || !tower->IsBasement();
        default: return true;
    }
}

EItemRarity RankOf(const SceneObject& unit) {
    if (const auto* tower = unit.TryGet<TowerBase>(); tower && tower->Data()) return tower->Data()->RankLevel;
    const auto* gene = unit.TryGet<GeneBase>();
    return gene && gene->Data() ? static_cast<EItemRarity>(gene->Data()->RankLevel) : EItemRarity::Rank1;
}

}  // namespace

// The outermost call drains the queue and nested ones just append and return, so their change
// isn't done yet when they come back: B, asked for inside A, runs after A has ended. Failures of
// both come out of the outermost call.
void EconomyChargeService::Mutate(std::function<void()> mutation) {
    mutations_.push_back(std::move(mutation));
    if (std::exchange(applyingMutation_, true)) return;
    Failures failures;
    while (!mutations_.empty()) {
        const std::function<void()> next = std::move(mutations_.front());
        mutations_.pop_front();
        failures.Run(next);
    }
    // Cleared before the throw, or each later request would wait in the queue for ever.
    applyingMutation_ = false;
    failures.ThrowIfAny("经济来源或链接更新失败。");
}

// ---- sources

void EconomyChargeService::Register(GeneBase* gene, const EconomyChargeConfiguration& configuration) {
    if (disposed_ || !gene) return;
    // The gene may be gone when its turn comes, so the closure holds a Ref and tests it again.
    Mutate([this, waiting = Ref<GeneBase>(gene), configuration] {
        if (!disposed_ && waiting) RegisterSource(*waiting, configuration);
    });
}

void EconomyChargeService::RegisterSource(GeneBase& gene, const EconomyChargeConfiguration& configuration) {
    const std::int32_t id = gene.Object().InstanceId();
    RemoveRegistrations(id);
    // The removal can run effects that dispose the service; disposed_ is set at once then, while
    // the clean-up waits behind this step.
    if (disposed_) return;
    const auto source =
        std::make_shared<EconomyChargeSource>(gene, configuration, *this, *session_.services.FixedWeights());
    sources_.InsertOrAssign(id, source);
    source->Apply();
}

void EconomyChargeService::Remove(std::int32_t objectId) {
    // While a mutation runs, a registration of this object may still be waiting in the queue,
    // unseen by the maps, so the request is queued without looking.
    if (applyingMutation_ || ContainsSource(objectId) || linkIndex_.Contains(objectId) ||
        session_.services.Mortgages()->Contains(objectId))
        Mutate([this, objectId] { RemoveRegistrations(objectId); });
}

void EconomyChargeService::RemoveRegistrations(std::int32_t objectId) {
    auto coins = VirtualCoinManager::BeginChangeBatch();
    session_.services.Mortgages()->Remove(objectId);
    const std::vector<LinkPtr> links = TakeLinks(objectId, false);
    std::vector<SourcePtr> sources;
    // Held here before the map lets go, so that the source is still alive for its Dispose.
    if (const SourcePtr* source = sources_.Find(objectId)) sources.push_back(*source);
    sources_.Remove(objectId);
    ReleaseRegistrations(links, sources);
    coins.Dispose();
}

EconomyChargeSource* EconomyChargeService::TryGetSource(const SceneObject* owner) const {
    const SourcePtr* source = owner ? sources_.Find(owner->InstanceId()) : nullptr;
    return source ? source->get() : nullptr;
}

void EconomyChargeService::CopySources(std::vector<SourcePtr>& into) const {
    into.clear();
    for (const auto& [id, source] : sources_) into.push_back(source);
}

void EconomyChargeService::Dispose() {
    if (std::exchange(disposed_, true)) return;
    // Runs on leaving, also when the clean-up throws.
    const ScopeExit silence([this] { chargeCompletions_.Dispose(); });
    Mutate([this] { ClearRegistrations(); });
}

void EconomyChargeService::ClearRegistrations() {
    std::vector<LinkPtr> links;
    for (const auto& [key, link] : links_) links.push_back(link);
    std::vector<SourcePtr> sources;
    CopySources(sources);
    // The maps are empty before the first Dispose runs, so code called from there finds no
    // half-released record.
    links_.clear();
    sources_.clear();
    linkIndex_.Clear();
    ReleaseRegistrations(links, sources);
}

// ---- links

void EconomyChargeService::ApplyLink(SceneObject* target, std::int32_t sourceId) {
    const SourcePtr* source = disposed_ ? nullptr : sources_.Find(sourceId);
    // Just these two kinds act on a directly linked unit through a link; a charger or shield
    // reaches its neighbors from its own source, in CompleteCharge.
    if (source && ((*source)->Kind() == Kind::MoneyTree || (*source)->Kind() == Kind::EnergyCell))
        RequestLink(target, *source, false);
}

bool EconomyChargeService::ApplyConnectorLink(SceneObject* target, SceneObject* sourceObject) {
    const SourcePtr* source =
        disposed_ || !sourceObject ? nullptr : sources_.Find(sourceObject->InstanceId());
    if (!source) return false;
    const Kind kind = (*source)->Kind();
    if (kind != Kind::MoneyTree && kind != Kind::EnergyCell && kind != Kind::Charger &&
        kind != Kind::EnergyShield)
        return false;
    RequestLink(target, *source, kind != Kind::MoneyTree);
    // True means that the request was made; CanLink may still refuse it.
    return true;
}

void EconomyChargeService::RequestLink(SceneObject* target, SourcePtr source, bool throughConnector) {
    Mutate([this, waiting = Ref<SceneObject>(target), source = std::move(source), throughConnector] {
        if (!disposed_ && waiting) AddLink(*waiting, *source, throughConnector);
    });
}

void EconomyChargeService::AddLink(SceneObject& target, const EconomyChargeSource& source,
                                   bool throughConnector) {
    if (!CanLink(source, target, throughConnector)) return;
    const EntityLinkIndex::Pair pair{source.Gene()->Object().InstanceId(), target.InstanceId()};
    // A pair that exists keeps its link and its charge, so a repeated request changes nothing.
    if (links_.Contains(KeyOf(pair))) return;
    const auto link =
        std::make_shared<EconomyChargeLink>(source, *target.TryGet<FieldItem>(), *this,
                                            *session_.services.AttributeContributions(), chargeCompletions_);
    // The link is entered before Apply because an energy cell counts the cells on its tower there,
    // itself included: the second cell must find 2 copies, not 1, or it would take too large a
    // share.
    links_.InsertOrAssign(KeyOf(pair), link);
    linkIndex_.Add(pair);
    // A charge put aside by ClearLinks goes on where it was: 2.5 seconds saved are 2.5 seconds
    // here.
    if (const auto elapsed = charges_.Resume(link->Source(), &target)) link->SetElapsed(*elapsed);
    link->Apply();
}

void EconomyChargeService::ClearLinks(SceneObject* target) {
    if (!target) return;
    Mutate([this, id = target->InstanceId()] {
        const std::vector<LinkPtr> links = TakeLinks(id, true);
        // Progress is kept only while the links are being updated, when the same pair may be added
        // again; otherwise it is lost with the link.
        for (const LinkPtr& link : links)
            if (charges_.IsUpdating() && link->IsCharging())
                charges_.Suspend(link->Source(), link->Target(), link->Elapsed());
        ReleaseRegistrations(links);
    });
}

std::vector<EconomyChargeService::LinkPtr> EconomyChargeService::TakeLinks(std::int32_t objectId,
                                                                           bool targetOnly) {
    std::vector<EntityLinkIndex::Pair> pairs;
    // The keys are copied first, since the loop shrinks the index. The links come back still
    // active, and the caller has to dispose them.
    linkIndex_.CopyKeys(objectId, pairs, targetOnly);
    std::vector<LinkPtr> taken;
    for (const EntityLinkIndex::Pair pair : pairs) {
        taken.push_back(links_.At(KeyOf(pair)));
        links_.Remove(KeyOf(pair));
        linkIndex_.Remove(pair);
    }
    return taken;
}

void EconomyChargeService::CollectMortgageLinks(ILinkable* target) {
    const SceneObject* unit = target ? target->GetSceneObject() : nullptr;
    if (!unit) return;
    const std::vector<Ref<GeneBase>> contracts = target->GetLinks().GetMortgageSources();
    for (const Ref<GeneBase>& contract : contracts)
        if (const EconomyChargeSource* source = contract ? TryGetSource(&contract->Object()) : nullptr)
            session_.services.Mortgages()->SetLink(contract->Object().InstanceId(), unit->InstanceId(),
                                                   source->Configuration().MortgageCoins(RankOf(*unit)));
}

void EconomyChargeService::RefreshAvailability() {
    std::vector<SourcePtr> sources;
    CopySources(sources);
    // True forces a refresh even where neither availability nor multiplier has changed.
    for (const SourcePtr& source : sources) source->RefreshAvailability(true);
}

// ---- the frame

void EconomyChargeService::Tick(float deltaSeconds) {
    CopySources(tickSources_);
    for (const SourcePtr& source : tickSources_)
        if (!source->IsDisposed() && source->Gene() && !source->Gene()->IsDead()) source->Tick(deltaSeconds);
    // Collected after the sources have run, so links they removed don't tick and links they added
    // do.
    tickLinks_.clear();
    for (const auto& [key, link] : links_) tickLinks_.push_back(link);
    for (const LinkPtr& link : tickLinks_) link->Tick(deltaSeconds);
}

void EconomyChargeService::FlushWeightConsumers() {
    std::vector<SourcePtr> changed;
    for (const auto& [id, source] : sources_)
        if (source->HasWeightChanged()) changed.push_back(source);
    for (const SourcePtr& source : changed) source->FlushWeightConsumer();
}

// ---- questions

std::int32_t EconomyChargeService::CountCopies(const SceneObject* target, EconomyGeneKind kind) const {
    std::int32_t count = 0;
    // Adds copies rather than links: two links with 1 and 2 copies give 3.
    for (const auto& [key, link] : links_)
        if (link->Kind() == kind && link->Target() == target) count += link->EffectCopies();
    return count;
}

IChargeAcceleratable* EconomyChargeService::TryGetAcceleratable(const SceneObject* owner) const {
    if (!owner) return nullptr;
    if (EconomyChargeSource* source = TryGetSource(owner); source && source->IsCharging()) return source;
    // With several charging links to the same object, the first one met takes the whole
    // acceleration.
    for (const auto& [key, link] : links_)
        if (link->Target() == owner && link->IsCharging()) return link.get();
    return nullptr;
}

void EconomyChargeService::Accelerate(const SceneObject* owner, float seconds) const {
    if (IChargeAcceleratable* charge = TryGetAcceleratable(owner)) charge->AccelerateCharge(seconds);
}

void EconomyChargeService::Fill(const SceneObject* owner) const {
    if (IChargeAcceleratable* charge = TryGetAcceleratable(owner)) charge->FillCharge();
}

bool EconomyChargeService::OpenSafe(const SceneObject* owner) {
    const SourcePtr* source = disposed_ || !owner ? nullptr : sources_.Find(owner->InstanceId());
    // The temporary shared pointer keeps the source alive if opening the safe removes it.
    return source && SourcePtr(*source)->OpenSafe();
}

std::optional<EconomyChargeSnapshot> EconomyChargeService::TryGetSnapshot(const GeneBase* gene) const {
    const EconomyChargeSource* source = gene ? TryGetSource(&gene->Object()) : nullptr;
    if (!source) return std::nullopt;
    return source->GetSnapshot();
}

}  // namespace game
