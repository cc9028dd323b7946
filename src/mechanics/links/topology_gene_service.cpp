/*
 * Lifts the towers joined by beams to the attack of the strongest among them, and lets scales add
 * the weight of the unit before them to the one behind. Genes register here, and each update of
 * the links works out both effects again from the board. In between, a changed weight is answered
 * at once, while a changed attack is noted with its frame and left to a later Tick. The flag
 * recalculating_ keeps the service from answering changes that it makes itself. What has been
 * given is remembered, so that it can be taken back when a gene leaves or the service is disposed
 * of.
 */
#include "mechanics/links/topology_gene_service.h"

#include "combat/session/combat_host_services.h"
#include "combat/unit_state/contributions/attribute_contribution_service.h"
#include "combat/unit_state/state/unit_state.h"
#include "engine/base/scope_exit.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_cells_group.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_map_path_finder.h"
#include "field/grid/grid_tile.h"
#include "field/grid/grid_unit.h"
#include "field/maps/special_terrain_tiles.h"
#include "mechanics/genes/electronic_scale_modifier_service.h"
#include "mechanics/links/grid_adjacency_rules.h"
#include "mechanics/links/link_manager.h"
#include "mechanics/weight/weight_manager.h"

namespace game {

namespace {

constexpr std::string_view kBeam = "P_ReinforcedBeam", kScale = "P_ElectronicScale";
// By clockwise quarter turns.
constexpr Vector2Int kFacings[] = {{0, 1}, {1, 0}, {0, -1}, {-1, 0}};

bool IsAlive(const FieldItem* item) {
    // The unit state is asked for as well, because the code below reads its id and version without
    // checking.
    return item && !item->IsDead() && item->UnitState();
}

// A gene that is mortgaged or asleep stays registered and is only passed over, so it works again
// at a later refresh without registering anew.
bool IsWorking(const Ref<GeneBase>& gene, std::string_view contentId) {
    return IsAlive(gene.Get()) && gene->ContentId() == contentId && !gene->IsMortgaged() &&
           !gene->IsTemporarilyDisabled() && gene->gridUnit && gene->gridUnit->CellsGroup();
}

template <class Item>
void DropDeadAndSort(std::vector<Ref<Item>>& items) {
    // The order of the steps matters. Null and dead items go first, since sorting reads the unit
    // state; sorting then brings equal items together, which std::unique needs in order to find
    // them.
    std::erase_if(items, [](const Ref<Item>& item) { return !IsAlive(item.Get()); });
    std::ranges::sort(items, {}, [](const Ref<Item>& item) { return item->UnitState()->Id(); });
    items.erase(std::unique(items.begin(), items.end()), items.end());
}

std::vector<Ref<TowerBase>> TowersAround(const GeneBase& beam, GridMapPathFinder& finder) {
    std::vector<Ref<TowerBase>> towers;
    for (const GridUnit* unit : finder.FindNeighborUnits(beam.gridUnit.Get())) {
        // A beam beside the dragon reaches the weapon too, although that is not itself the
        // neighbour.
        if (unit && unit == PocketDimensionAdjacency::GetDragon())
            towers.emplace_back(PocketDimensionAdjacency::GetWeapon());
        if (unit) towers.emplace_back(unit->TryGet<TowerBase>());
    }
    // Neighbours that are no towers are null here. They pass this filter and are dropped by
    // DropDeadAndSort.
    std::erase_if(towers, [](const Ref<TowerBase>& tower) {
        return tower && LinkEffectReach::IsCutOffFromGenes(&tower->Object());
    });
    DropDeadAndSort(towers);
    return towers;
}

GridUnit* OccupantAt(const GridMapManager& map, Vector2Int cell) {
    const GridTile* tile = map.GetTileByGridPos(cell);
    return tile ? tile->gridUnit.Get() : nullptr;
}

// A unit without an entry counts as 0, so callers can add or subtract without asking whether it is
// listed.
float WeightIn(std::span<const std::pair<Ref<SceneObject>, float>> weights, const Ref<SceneObject>& unit) {
    for (const auto& [object, weight] : weights)
        if (object == unit) return weight;
    return 0;
}

}  // namespace

bool TopologyGeneService::Supports(std::string_view contentId) {
    return contentId == kBeam || contentId == kScale;
}

// Nothing is worked out here: the gene takes part from the next refresh on. Registering the same
// object again replaces its entry.
bool TopologyGeneService::Register(GeneBase* gene, std::string_view contentId) {
    if (disposed_ || !gene || !Supports(contentId)) return false;
    if (genes_.empty())
        weightChanges_ =
            WeightManager::OnWeightChanged.Subscribe(this, &TopologyGeneService::RecalculateScaleWeights);
    genes_[gene->Object().InstanceId()] = gene;
    EnsureLinkSubscription();
    return true;
}

void TopologyGeneService::Remove(std::int32_t objectId) {
    // The refresh no longer finds the gene, and so takes back what only this one has given.
    if (genes_.erase(objectId) > 0) Refresh();
}

// The link manager may come into being after the first gene, or be replaced by another. Tick
// therefore asks again, and a manager that is already known is not subscribed to twice.
void TopologyGeneService::EnsureLinkSubscription() {
    LinkManager* manager = LinkManager::TryGetExisting();
    if (!manager || manager == linkManager_.Get()) return;
    linkManager_ = manager;
    linkUpdates_ = manager->OnUpdateLinks.Subscribe(this, &TopologyGeneService::Refresh);
}

void TopologyGeneService::Tick() {
    if (genes_.empty()) return;
    EnsureLinkSubscription();
    // The comparison is strict: a change noted in frame 100 is answered by the first Tick of frame
    // 101 or later.
    if (beamRefreshFrame_ && linkManager_ && *beamRefreshFrame_ < linkManager_->Clock().Frame())
        RecalculateBeamAttack();
}

void TopologyGeneService::Refresh() {
    if (disposed_ || recalculating_ || !GridMapManager::TryGetExisting()) return;
    // Each of the three sets and clears recalculating_ itself, so they must run one after another
    // and not inside each other. The attack comes after the topology because it reads the
    // components built there.
    RecalculateScaleWeights();
    RebuildBeamTopology();
    RecalculateBeamAttack();
}

void TopologyGeneService::Dispose() {
    // The flag is set first, so that a second call does nothing and no change made below starts a
    // new calculation.
    if (std::exchange(disposed_, true)) return;
    linkUpdates_.Disconnect();
    weightChanges_.Disconnect();
    attackChanges_.Clear();
    genes_.clear();
    // With beamComponents_ emptied no tower counts as joined any more, so all of them lose the
    // bonus.
    ReleaseBeamTowers(std::exchange(beamComponents_, {}));
    SetScaleWeights({});
}

// ---- beams

void TopologyGeneService::RebuildBeamTopology() {
    recalculating_ = true;
    const ScopeExit end([this] { recalculating_ = false; });
    attackChanges_.Clear();
    // The old components are kept until the new ones are complete. Towers found in both keep their
    // bonus in between instead of losing it and getting it back.
    const std::vector<BeamComponent> before = std::exchange(beamComponents_, {});
    GridMapPathFinder* finder = GridMapManager::TryGetExisting()->PathFinder();
    for (const auto& [id, beam] : genes_) {
        if (!finder || !IsWorking(beam, kBeam) || !PocketDimensionAdjacency::HasMapOccupancy(&beam->Object()))
            continue;
        const std::vector<Ref<TowerBase>> around = TowersAround(*beam, *finder);
        // It swallows every component with which it shares a tower.
        BeamComponent joined{around, {beam}};
        // Say one beam joins towers 1 and 2, another 3 and 4, and a third touches 2 and 3. The
        // third takes in both components, and sorting leaves one with the towers 1 to 4 and three
        // beams. Comparing with its own neighbours is enough, since the components so far share no
        // tower.
        std::erase_if(beamComponents_, [&](const BeamComponent& other) {
            if (std::ranges::find_first_of(other.towers, around) == other.towers.end()) return false;
            joined.towers.insert(joined.towers.end(), other.towers.begin(), other.towers.end());
            joined.beams.insert(joined.beams.end(), other.beams.begin(), other.beams.end());
            return true;
        });
        DropDeadAndSort(joined.towers);
        beamComponents_.push_back(std::move(joined));
    }
    ReleaseBeamTowers(before);
    for (const BeamComponent& component : beamComponents_)
        for (const Ref<TowerBase>& tower : component.towers) {
            if (!tower) continue;
            // The subscriptions are made only after the release above, so the bonuses taken away
            // there do not ask for a refresh.
            attackChanges_ +=
                tower->UnitPropertyChanged.Subscribe(this, [this](EUnitProperty property, float /*value*/) {
                    if (property == EUnitProperty::Atk) RequestBeamRefresh();
                });
        }
}

// All changes of one frame are answered together, in a later one.
void TopologyGeneService::RequestBeamRefresh() {
    // Only the first change sets the frame. Later ones do not push it back, so towers whose attack
    // changes in each frame cannot put off the answer forever.
    if (!recalculating_ && !beamRefreshFrame_ && linkManager_)
        beamRefreshFrame_ = linkManager_->Clock().Frame();
}

// Takes the bonus from those of the towers that no beam joins any more.
void TopologyGeneService::ReleaseBeamTowers(const std::vector<BeamComponent>& components) {
    for (const BeamComponent& component : components)
        for (const Ref<TowerBase>& tower : component.towers) {
            const auto holdsIt = [&](const BeamComponent& now) {
                return std::ranges::count(now.towers, tower) > 0;
            };
            if (tower && std::ranges::none_of(beamComponents_, holdsIt))
                session_.services.AttributeContributions()->Remove(&tower->Object(), BeamAttackSource);
        }
}

void TopologyGeneService::RecalculateBeamAttack() {
    if (disposed_ || recalculating_) return;
    recalculating_ = true;
    const ScopeExit end([this] { recalculating_ = false; });
    // Whatever led here, the calculation answers a waiting request as well, so that Tick does not
    // repeat it.
    beamRefreshFrame_.reset();
    AttributeContributionService& contributions = *session_.services.AttributeContributions();
    const AttributeSourceIdentityPtr identity =
        AttributeSourceIdentity::Create({.ruleId = BeamAttackSource,
                                         .instanceKey = "Component",
                                         .originalUnit = {},
                                         .runSourceId = "Topology.ReinforcedBeam",
                                         .contentId = kBeam,
                                         .contentVersion = "1"});
    // The components are copied, so dropping the dead here leaves the stored ones as they were
    // built.
    for (BeamComponent component : std::vector(beamComponents_)) {
        DropDeadAndSort(component.towers);
        DropDeadAndSort(component.beams);
        std::vector<float> attacks;
        std::vector<AttributeDependencyInput> dependencies;
        float highest = 0;
        for (const Ref<TowerBase>& tower : component.towers) {
            // The attack is read without the bonus of the beams, or else an earlier bonus would
            // count as the tower's own and could never sink again. Towers with 10 and 25 get 15
            // and 0, and the same when this runs again.
            attacks.push_back(contributions.ReadWithoutSource(*tower, EUnitProperty::Atk, BeamAttackSource));
            highest = std::max(highest, attacks.back());
            dependencies.emplace_back(tower->UnitState()->Id(), InternedText("Attack.WithoutReinforcedBeam"),
                                      tower->UnitState()->Version(), attacks.back());
        }
        // The highest attack can come from any tower of the component, and the beams hold it
        // together. Each bonus therefore names all of them as what it depends on.
        for (const Ref<GeneBase>& beam : component.beams)
            dependencies.emplace_back(beam->UnitState()->Id(), InternedText("Topology.ReinforcedBeam"),
                                      beam->UnitState()->Version(), 1);
        // The dead were dropped before the attacks were read, so both lists have the same length
        // and order, and index i means the same tower in each.
        for (std::size_t i = 0; i < attacks.size(); ++i)
            if (component.towers[i])
                contributions.Set(&component.towers[i]->Object(), BeamAttackSource, EUnitProperty::Atk,
                                  EPropertyBonusType::AddValue, highest - attacks[i], {}, identity,
                                  dependencies);
    }
}

// ---- scales

// From the top row down and from left to right. It reads three tiles for each scale, so nothing is kept
// that could go stale.
std::vector<TopologyGeneService::ScaleTransfer> TopologyGeneService::FindScaleTransfers() const {
    // The caller has to make sure that there is a map.
    const GridMapManager& map = *GridMapManager::TryGetExisting();
    std::vector<ScaleTransfer> transfers;
    for (const auto& [id, scale] : genes_) {
        if (!IsWorking(scale, kScale)) continue;
        const Vector2Int position = map.WorldPosToGridPos(scale->Transform().Position().XY());
        // A scale that does not occupy the cell under it, such as one lifted off the board, moves
        // nothing.
        if (OccupantAt(map, position) != scale->gridUnit.Get()) continue;
        const auto itemOf = [&own = scale->gridUnit](const GridUnit* unit) {
            const bool isItem =
                unit && unit != own.Get() &&
                (unit->UnitType() == GridUnitType::Tower || unit->UnitType() == GridUnitType::Prop);
            return isItem ? &unit->Object() : nullptr;
        };
        // After one turn the scale faces right: at (3, 2) it takes the weight from (4, 2) and
        // gives it to (2, 2).
        const Vector2Int facing = kFacings[scale->gridUnit->CellsGroup()->GetRotationTimes() % 4];
        const GridUnit* behind = OccupantAt(map, position - facing);
        SceneObject* source = itemOf(OccupantAt(map, position + facing));
        SceneObject* target = itemOf(behind);
        // A basement is no item, but the princess's weapon can be reached through it. This holds
        // only for the side that receives.
        if (behind && behind->UnitType() == GridUnitType::Basement)
            if (const TowerBase* tower = PocketDimensionAdjacency::ResolveTowerAt(behind);
                tower && PocketDimensionAdjacency::IsPrincessWeapon(&tower->Object()))
                target = &tower->Object();
        if (source && target && !LinkEffectReach::IsCutOffFromGenes(target))
            transfers.push_back({scale, position, source, target});
    }
    // The row is negated so that higher ones come first: (1, 5), then (4, 5), then (0, 3). The
    // order counts, because a scale passes on only what those before it have moved.
    std::ranges::sort(transfers, {},
                      [](const ScaleTransfer& one) { return std::pair(-one.position.y, one.position.x); });
    return transfers;
}

void TopologyGeneService::RecalculateScaleWeights() {
    // Setting the weights below reports changes of weight, which lead back here. The flag ends
    // that circle.
    if (disposed_ || recalculating_ || !GridMapManager::TryGetExisting()) return;
    recalculating_ = true;
    const ScopeExit end([this] { recalculating_ = false; });
    // A negative bonus is ignored, so a scale passes on at least the whole weight.
    const float ratio =
        1 + std::max(0.0f, session_.services.ElectronicScaleModifiers()->TransferRatioBonus());
    Weights nextScaleWeights;
    for (const ScaleTransfer& transfer : FindScaleTransfers()) {
        // A scale also passes on what earlier ones have moved onto its source.
        const float weight =
            WeightManager::GetWeightExcludingRuntimeBonusSource(transfer.source.Get(), ScaleWeightSource) +
            WeightIn(nextScaleWeights, transfer.source);
        const auto times = static_cast<float>(SnowAmplifierTiles::GetMultiplier(&transfer.gene->Object()));
        // Several scales may serve the same target, and their weights add up in one entry.
        auto entry = std::ranges::find(nextScaleWeights, transfer.target, &Weights::value_type::first);
        if (entry == nextScaleWeights.end())
            entry = nextScaleWeights.emplace(nextScaleWeights.end(), transfer.target, 0.0f);
        entry->second += std::max(0.0f, weight * ratio * times);
    }
    SetScaleWeights(std::move(nextScaleWeights));
}

void TopologyGeneService::SetScaleWeights(Weights nextScaleWeights) {
    // Only the differences are passed on: from 10 to 14 adds 4, from 10 to 6 removes 4, and an
    // unchanged weight causes no call. A unit missing from the new list loses all it had, which is
    // how an empty list clears everything.
    const Weights before = std::exchange(scaleWeights_, nextScaleWeights);
    for (const auto& [unit, weight] : before)
        if (const float loss = weight - WeightIn(nextScaleWeights, unit); unit && loss > 0)
            WeightManager::RemoveBonusWeight(unit.Get(), loss, ScaleWeightSource);
    for (const auto& [unit, weight] : nextScaleWeights)
        if (const float gain = weight - WeightIn(before, unit); unit && gain > 0)
            WeightManager::AddBonusWeight(unit.Get(), gain, ScaleWeightSource);
}

}  // namespace game
