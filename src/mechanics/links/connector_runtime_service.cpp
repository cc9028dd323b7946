/*
 * Keeps the registered connectors and, in a link update, joins what they touch into networks.
 * ApplyConnectorNetworks drops the previous marks and grants, links the weapon to the dragon's
 * neighbours, lets Networks collect the pairs of members, links them and then applies effects
 * along the routes. The coating grants noted on the way become armor when combat starts. Towers
 * are registered first and activated later; only an active armor connector tower gets its negate
 * chance from RefreshTag. Stored entity handles tell a current unit from an earlier one with the
 * same instance id.
 */
#include "mechanics/links/connector_runtime_service.h"

#include "combat/content/genes/gene_runtime_configurations.h"
#include "combat/content/rules/link_effect_targets.h"
#include "combat/content/towers/station_configurations.h"
#include "combat/content/towers/tower_tag_configuration.h"
#include "combat/session/combat_host_services.h"
#include "combat/session/gameplay_entity_map.h"
#include "combat/statuses/damage_negation_service.h"
#include "combat/unit_state/state/unit_state.h"
#include "core/vocabulary/item_family.h"
#include "engine/base/scratch_list.h"
#include "field/entities/base_register.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "field/maps/special_terrain_tiles.h"
#include "mechanics/genes/mana_runtime_service.h"
#include "mechanics/links/attribute_runtime_service.h"
#include "mechanics/links/connector_damage_transfer_service.h"
#include "mechanics/links/connector_route_index.h"
#include "mechanics/links/gameplay_coating_service.h"
#include "mechanics/links/grid_adjacency_rules.h"
#include "mechanics/links/link_manager.h"
#include "mechanics/towers/tower_mechanic_runtime_service.h"
#include "run/loop/level_manager.h"

#include <set>
#include <unordered_map>

namespace game {

namespace {

constexpr std::string_view kArmorConnectorTower = "T_ArmorConnector";
constexpr std::string_view kLocalGenes[] = {
    "P_BlackHoleDriver", "P_VeskSplitPrism", "P_BlightCrown",      "P_ReinforcedBeam",    "P_KiloweightLens",
    "P_BloodseaPrism",   "P_DominionCrown",  "P_Resonator",        "P_GoldenAlchemicPot", "P_IRLaser",
    "P_GildLens",        "P_BrokenChip",     "P_AccelHourglass",   "P_FocusLens",         "P_LeadManaOrb",
    "P_ShadePlate",      "P_BogLaserHub",    "P_SplitLens",        "P_BlastLaserHub",     "P_YggdrasilSeed",
    "P_ManaSplitter",    "P_CrownofGuns",    "P_OverheatedReactor"};

constexpr std::int32_t kDefendersForTagBonus = 3;
// The first value answers for towers that are not registered armor connectors and for application
// indices other than 0. The other two tell whether enough defenders stand beside the tower.
constexpr std::int32_t kNoTagEffect = -2, kTagEffectOff = -1, kTagEffectOn = 0;

// Units without a unit state share the default id. They compare as equal, so only a stable sort
// keeps their order.
UnitId UnitIdOf(const FieldItem& unit) {
    return unit.UnitState() ? unit.UnitState()->Id() : UnitId();
}

// The span looks into the manager's own list and must not be kept across a change to AllLinks. A
// unit without an entry gives an empty span.
std::span<const Ref<GridUnit>> DirectLinksOf(const LinkManager& manager, const SceneObject& object) {
    const auto* linked = manager.AllLinks.Find(Ref(object.TryGet<GridUnit>()));
    return linked ? std::span(*linked) : std::span<const Ref<GridUnit>>();
}

// A mortgaged unit gives nothing but still receives; a disabled one does neither.
bool MayPass(const SceneObject& source, const SceneObject& target) {
    // An object without the availability interface can neither give nor take. Callers also pass
    // the same object twice to ask whether a unit works at all, and then being mortgaged is enough
    // to fail.
    const auto *giver = source.TryGet<IGameplayHostAvailability>(),
               *taker = target.TryGet<IGameplayHostAvailability>();
    return giver && taker && !giver->IsMortgaged() && !giver->IsTemporarilyDisabled() &&
           !taker->IsTemporarilyDisabled();
}

std::ptrdiff_t CountConnectorTagMatches(TowerBase& tower) {
    const auto isDefender = [&](const Ref<ILinkable>& unit) {
        // A link alone is not enough: the unit must also be a neighbour on the grid, so defenders
        // that are linked only through a distant connector don't count.
        return unit && GridAdjacencyRules::AreNeighbors(&tower.Object(), unit->GetSceneObject()) &&
               IsOfFamily(unit->Tags(), EItemTag::Defend);
    };
    return std::ranges::count_if(tower.links, isDefender);
}

// Whatever stands on a conduit tile or wears a beacon coating works as a connector. The flag has no other
// cause here, since the marks of the dragon's last network are gone by now.
bool IsRelay(const GridUnit& unit) {
    const auto* linkable = unit.TryGet<ILinkable>();
    return CrystalConduitTiles::IsRelayHost(&unit) || (linkable && linkable->ConnectByConnector());
}

bool HasEnoughDefenders(TowerBase& tower) {
    return CountConnectorTagMatches(tower) >= kDefendersForTagBonus;
}

}  // namespace

bool ConnectorRules::IsConnectorGeneId(std::string_view id) {
    return LinkEffectTargetRules::IsConnectorGene(id);
}

bool ConnectorRules::IsConnectorGene(const GeneBase* gene) {
    return gene && IsConnectorGeneId(gene->ContentId());
}

bool ConnectorRules::IsGeneConnectorOutputAllowed(std::string_view contentId) {
    return std::ranges::count(kLocalGenes, contentId) == 0;
}

bool ConnectorRules::IsSourceAllowed(const SceneObject* source, bool allowRootMechanic) {
    if (!source) return false;
    const auto* gene = source->TryGet<GeneBase>();
    // Only genes are held to the list of local genes. Any other source passes, and
    // allowRootMechanic lifts the restriction for genes too, but not the null check above.
    return allowRootMechanic || !gene || IsGeneConnectorOutputAllowed(gene->ContentId());
}

// ---- networks

// The networks of one link update.
class ConnectorRuntimeService::Networks {
public:
    // A pair has a direction: the target receives what the source gives. The opposite direction is
    // a pair of its own.
    struct ConnectorPair {
        Ref<FieldItem> target, source;
        std::int32_t applicationCount = 1;
        bool isArmor = false;
    };

    Networks(ConnectorRuntimeService& service, const LinkManager& manager)
        : service_(service), routes_(FindRoots(service, manager), weapon_) {}

    // Every two members that are not linked yet, in both directions.
    std::span<const ConnectorPair> CollectPairs() {
        // A network is walked from its first node by id. The nodes it reaches are noted here, so
        // that they don't start the same network again.
        std::set<const Node*> processed;
        for (const Node& root : routes_.Nodes()) {
            if (processed.contains(&root)) continue;
            std::vector<FieldItem*> members;
            const auto join = [&](FieldItem* member) {
                // A unit beside two connectors is an endpoint of both but must become one member.
                // AddPairs relies on this, since it looks for duplicates only among the pairs of
                // earlier networks.
                if (std::ranges::count(members, member) == 0) members.push_back(member);
            };
            bool reachesDragon = false;
            for (const ConnectorRouteIndex::Step& step : routes_.NetworkOf(root)) {
                processed.insert(step.node);
                reachesDragon |= step.node->Dragon;
                std::ranges::for_each(step.node->Endpoints, join);
            }
            if (reachesDragon && weapon_) join(weapon_);
            // The order of the members decides the order of the pairs, and with it the order in
            // which links and effects are applied. Sorting makes it follow the unit ids instead of
            // the course of the walk.
            std::ranges::stable_sort(members, {}, [](const FieldItem* member) { return UnitIdOf(*member); });
            // A dragon on its own is a network of one and gets no mark. With the weapon it makes
            // two, so both are marked even without a neighbour.
            if (reachesDragon && members.size() > 1) MarkAsJoinedToDragon(members);
            AddPairs(members, root.ArmorFamily);
        }
        // The span looks into pairs_, so it is valid only while this object lives and no further
        // pair is added.
        return *pairs_;
    }

    // Only pairs whose source has something to give need one.
    std::span<const UnitId> RouteOf(const ConnectorPair& pair) {
        // The search has to use the family that made the pair. The other family may have no chain
        // between the two units, and Resolve would throw.
        return routes_.Resolve(pair.isArmor, *pair.source, *pair.target);
    }

private:
    using Node = ConnectorRouteIndex::Node;

    // Static, because it runs in the constructor's initializer list while routes_ doesn't exist
    // yet.
    static std::vector<Node> FindRoots(const ConnectorRuntimeService& service, const LinkManager& manager) {
        std::vector<Node> roots;
        const auto add = [&](const ConnectorSource& source) {
            auto* connector =
                service.IsActiveConnector(source, manager) ? source.Owner->TryGet<FieldItem>() : nullptr;
            if (!connector) return;
            Node node{.Connector = connector,
                      .Id = UnitIdOf(*connector),
                      .ArmorFamily = source.Kind == ConnectorKind::ArmorTower,
                      .Dragon = source.Kind == ConnectorKind::Dragon,
                      .Endpoints = {connector}};
            // The connector already heads its own endpoints. Linked connectors are added like
            // other units, and that is how the index finds chains from one connector to the next.
            // Linked grid units that are no field items are left out.
            for (const Ref<GridUnit>& linked : DirectLinksOf(manager, *source.Owner))
                if (auto* item = linked ? linked->TryGet<FieldItem>() : nullptr)
                    node.Endpoints.push_back(item);
            roots.push_back(std::move(node));
        };
        for (const auto& [id, source] : service.connectorSources_) add(source);
        // Relays get a temporary source that is never stored, so Activate can't find it and the
        // ability has to be on from the start. A registered connector is skipped here even when it
        // is inactive, so standing on a conduit tile doesn't bring it in by another way.
        for (const auto& [unit, linked] : manager.AllLinks)
            if (unit && IsRelay(*unit) && !service.connectorSources_.contains(unit->Object().InstanceId()))
                add({.Owner = unit->Object(),
                     .Entity = service.session_.entityMap.GetRegisteredEntity(&unit->Object()),
                     .Kind = ConnectorKind::Terrain,
                     .AbilityActive = true});
        return roots;
    }

    // The map remembers whose flag was set, so that ClearDragonMarks can visit exactly these units
    // in the next update. The instance id as key keeps a unit from being recorded twice.
    void MarkAsJoinedToDragon(const std::vector<FieldItem*>& members) {
        for (FieldItem* member : members) {
            service_.connectorDragonMarks_[member->Object().InstanceId()] = member;
            member->SetConnectByConnector(true);
        }
    }

    void AddPairs(const std::vector<FieldItem*>& members, bool isArmor) {
        // Armor networks pass effects on once. Other networks repeat them as often as the weapon's
        // skill setting asks.
        const std::int32_t count = isArmor ? 1 : service_.applicationCount_;
        // Three members with no links among them give six pairs, one for each target and source.
        for (FieldItem* target : members) {
            std::vector<std::size_t>& pairsOfTarget = pairsOf_[target];
            // Only another network can have joined the same two.
            const std::vector<std::size_t> known = pairsOfTarget;
            pairsOfTarget.reserve(known.size() + members.size());
            for (FieldItem* source : members) {
                // No link is added for a pair until all networks have been collected. Otherwise
                // this test would skip pairs that a later network still has to compare by count.
                if (source == target || target->HasLink(source)) continue;
                const auto same = std::ranges::find_if(
                    known, [&](std::size_t index) { return pairs_[index].source == source; });
                if (same != known.end()) {
                    // Two networks that join the same units share one pair, so its effects are
                    // applied in one call with the larger count. An armor pair with count 1 rises
                    // to 3 when another network brings 3, but it keeps its family, which RouteOf
                    // needs.
                    std::int32_t& kept = pairs_[*same].applicationCount;
                    kept = std::max(kept, count);
                    continue;
                }
                pairsOfTarget.push_back(pairs_->size());
                pairs_->push_back({target, source, count, isArmor});
            }
        }
    }

    ConnectorRuntimeService& service_;
    // Must stay declared before routes_. Members are initialised in the order of their
    // declaration, and the constructor passes this one on to routes_.
    FieldItem* weapon_ = PocketDimensionAdjacency::GetWeapon();
    ConnectorRouteIndex routes_;
    // There are thousands where connectors join the whole board.
    ScratchList<ConnectorPair> pairs_;
    std::unordered_map<const FieldItem*, std::vector<std::size_t>> pairsOf_;
};

void ConnectorRuntimeService::ApplyConnectorNetworks(LinkManager* manager) {
    if (disposed_ || !manager) return;
    // This has to come before the networks are built, because IsRelay reads the same flag. A
    // member still flagged from the last update would count as a connector itself and draw its own
    // neighbours into the network.
    ClearDragonMarks();
    linkedCoatingArmorGrants_.clear();
    RegisterDirectCoatingArmorGrants(*manager);
    // Comes before the pairs are collected, so that the weapon's links to the dragon's neighbours
    // already exist and HasLink keeps them from being paired again.
    ApplyPocketAdjacency(*manager);
    EnsureConnectorLevelSubscription();

    Networks networks(*this, *manager);
    const std::span<const Networks::ConnectorPair> pairs = networks.CollectPairs();
    // All links are made before the first effect is applied, so an effect that looks at the links
    // of a unit finds the whole network.
    for (const Networks::ConnectorPair& pair : pairs)
        if (pair.target && pair.source) pair.target->AddLink(pair.source.Get());
    AttributeRuntimeService& attributes = *session_.services.AttributeRuntime();
    // A unit is the source of as many pairs as its network has other members, and most units give nothing.
    std::unordered_map<const FieldItem*, bool> givers;
    const auto gives = [&](FieldItem& source) {
        const auto [known, isNew] = givers.try_emplace(&source);
        if (isNew) known->second = attributes.HasConnectorLinkProvider(&source.Object(), false);
        return known->second;
    };
    for (const Networks::ConnectorPair& pair : pairs) {
        if (!pair.target || !pair.source) continue;
        SceneObject &target = pair.target->Object(), &source = pair.source->Object();
        // The route comes last because the first one asked of a source costs a search. Sources
        // that give nothing, or may not pass anything on, never cause one.
        if (gives(*pair.source) && MayPass(source, target))
            attributes.ApplyConnectorLinkEffects(&target, &source, pair.applicationCount, false,
                                                 networks.RouteOf(pair));
        // Registered whether or not the source gives link effects, since coating armor is a
        // separate matter with its own check of both units.
        RegisterLinkedCoatingArmorGrant(target, source);
    }
    // Guns that count what they are linked to have so far seen only their neighbours.
    std::set<const FieldItem*> refreshed;
    // A tower is the target of many pairs but needs only one refresh, and that must follow the
    // loop above so that it sees all the links and effects.
    for (const Networks::ConnectorPair& pair : pairs) {
        if (!pair.target || !refreshed.insert(pair.target.Get()).second) continue;
        auto* tower = dynamic_cast<TowerBase*>(pair.target.Get());
        if (!tower) continue;
        if (auto* mana = tower->ManaRuntime()) mana->RefreshManaAdjacentRecipients(tower);
        if (auto* mechanics = tower->TowerMechanics())
            mechanics->RefreshTowerMechanicLinkDependentBonuses(tower);
    }
}

// The princess's weapon is linked to the dragon's neighbours, as if it stood in the dragon's place.
void ConnectorRuntimeService::ApplyPocketAdjacency(LinkManager& manager) {
    GridUnit* dragon = PocketDimensionAdjacency::GetDragon();
    const Ref<TowerBase> weapon = PocketDimensionAdjacency::GetWeapon();
    // Without an entry in AllLinks the dragon has no links in this update, and the weapon gets
    // none in its place.
    if (!dragon || !weapon || !manager.AllLinks.Find(Ref(dragon))) return;
    std::vector<Ref<GridUnit>> neighbours;
    // The neighbours are copied without duplicates and without the weapon, which would otherwise
    // be linked to itself.
    for (const Ref<GridUnit>& unit : DirectLinksOf(manager, dragon->Object()))
        if (unit && &unit->Object() != &weapon->Object() && std::ranges::count(neighbours, unit) == 0)
            neighbours.push_back(unit);
    // Both directions are linked before any contribution is applied: the weapon's side here, the
    // neighbours' side in the loop below.
    weapon->ApplyLinks(neighbours);
    for (const Ref<GridUnit>& unit : neighbours)
        if (auto* linkable = unit ? unit->TryGet<ILinkable>() : nullptr) linkable->AddLink(weapon.Get());
    weapon->ApplyLinkContributions(applicationCount_);
    for (const Ref<GridUnit>& unit : neighbours) {
        if (!unit || !weapon) continue;
        // The weapon's effects reach a neighbour with a count of 1, whereas the weapon takes its
        // own contributions with applicationCount_.
        if (unit->TryGet<EntityWithData>())
            session_.services.AttributeRuntime()->ApplyLinkEffects(&unit->Object(), &weapon->Object(), 1,
                                                                   true, false);
        if (auto* tower = unit->TryGet<TowerBase>()) tower->RefreshLinkDependentBonuses();
        RegisterLinkedCoatingArmorGrant(weapon->Object(), unit->Object());
        RegisterLinkedCoatingArmorGrant(unit->Object(), weapon->Object());
    }
}

// Asks the marks and not the flag on the unit, because a beacon coating sets that flag without any
// dragon.
bool ConnectorRuntimeService::IsInDragonNetwork(const SceneObject* unit) const {
    return unit && connectorDragonMarks_.contains(unit->InstanceId());
}

// The flag has two causes, the dragon's network and a laser coating; it stays while the other holds.
void ConnectorRuntimeService::ClearDragonMarks() {
    // The map is emptied before the first flag changes, so IsInDragonNetwork already answers no
    // during the loop. A unit with a beacon coating keeps its flag.
    for (const auto& [id, unit] : std::exchange(connectorDragonMarks_, {}))
        if (unit)
            unit->SetConnectByConnector(session_.services.Coatings()->GetExistingCoatingID(&unit->Object()) ==
                                        ConnectorRules::BeaconCoatingId);
}

// ---- the armor of glass coatings

void ConnectorRuntimeService::RegisterDirectCoatingArmorGrants(const LinkManager& manager) {
    for (const auto& [unit, linked] : manager.AllLinks)
        for (const Ref<GridUnit>& source : linked)
            if (unit && source) RegisterLinkedCoatingArmorGrant(unit->Object(), source->Object());
}

void ConnectorRuntimeService::EnsureConnectorLevelSubscription() {
    LevelManager* level = LevelManager::TryGetExisting();
    // This runs in each link update, so the comparison keeps the handler from being attached again
    // to the same level.
    if (!level || level == connectorLevelManager_.Get()) return;
    connectorLevelManager_ = level;
    combatStart_ = level->OnCombatStart.Subscribe(this, &ConnectorRuntimeService::GrantLinkedCoatingArmor);
}

void ConnectorRuntimeService::RegisterLinkedCoatingArmorGrant(SceneObject& target, SceneObject& source) {
    const std::int32_t armor = session_.services.Coatings()->GetLinkedCoatingArmor(&source);
    if (armor < 1 || !MayPass(source, target)) return;
    const auto isSame = [&](const auto& grant) {
        return grant.Target.Get() == &target && grant.Source.Get() == &source;
    };
    // The same two units can meet through a direct link, the weapon's adjacency and a network.
    // Only the first meeting counts, or the target would get the armor several times.
    if (std::ranges::any_of(linkedCoatingArmorGrants_, isSame)) return;
    const GameplayEntityMap& entities = session_.entityMap;
    // The entities are recorded now and compared when combat starts, so a grant doesn't pass to
    // another unit that has taken the place of either one.
    linkedCoatingArmorGrants_.push_back({target, source, entities.GetRegisteredEntity(&target),
                                         entities.GetRegisteredEntity(&source), armor});
}

void ConnectorRuntimeService::GrantLinkedCoatingArmor() {
    const auto isPresent = [&](const Ref<SceneObject>& unit, EntityHandle entity) {
        return unit && unit->IsActive() && session_.IsCurrent(unit.Get(), entity);
    };
    // Works on a copy, so that a link update set off by the added armor can't invalidate the loop.
    for (const LinkedCoatingArmorGrant& grant : std::vector(linkedCoatingArmorGrants_)) {
        // The source must still have a coating that shares armor at this moment, but the amount is
        // the one noted in the link update. Grants from different sources add up: two of 5 make
        // two calls of AddArmor with 5 each.
        if (!isPresent(grant.Target, grant.TargetEntity) || !isPresent(grant.Source, grant.SourceEntity) ||
            session_.services.Coatings()->GetLinkedCoatingArmor(grant.Source.Get()) <= 0)
            continue;
        if (auto* unit = grant.Target->TryGet<FieldItem>(); unit && !unit->IsDead())
            unit->AddArmor(grant.Armor);
    }
}

// ---- connectors

ConnectorSource& ConnectorRuntimeService::Register(SceneObject& owner, ConnectorKind kind) {
    // An earlier registration is removed in full, which also resets its negate chance and drops
    // its grants. The new one starts active only for a gene; towers wait for Activate.
    if (connectorSources_.contains(owner.InstanceId())) RemoveSource(owner.InstanceId(), {});
    return connectorSources_[owner.InstanceId()] = {.Owner = owner,
                                                    .Entity = session_.entityMap.GetRegisteredEntity(&owner),
                                                    .Kind = kind,
                                                    .AbilityActive = kind == ConnectorKind::Gene};
}

bool ConnectorRuntimeService::TryRegisterGene(GeneBase* gene,
                                              const ConnectorGeneConfiguration& configuration) {
    if (disposed_ || !gene || !ConnectorRules::IsConnectorGeneId(configuration.contentId)) return false;
    Register(gene->Object(), ConnectorKind::Gene);
    return true;
}

bool ConnectorRuntimeService::TryRegisterTower(TowerBase* tower,
                                               const ConnectorTowerConfiguration& configuration) {
    const bool isDragon = BaseRegister::IsDragonTowerId(configuration.contentId);
    if (disposed_ || !tower || (!isDragon && configuration.contentId != kArmorConnectorTower)) return false;
    const auto previous = connectorSources_.find(tower->Object().InstanceId());
    // TryConfigureTag may have stored the tag chance before the tower is registered. It has to be
    // read before Register, which replaces the entry and invalidates the iterator.
    const float tagChance = previous == connectorSources_.end() ? 0 : previous->second.TagNegateChance;
    ConnectorSource& source =
        Register(tower->Object(), isDragon ? ConnectorKind::Dragon : ConnectorKind::ArmorTower);
    source.BaseNegateChance = configuration.baseNegateChance;
    source.TagNegateChance = tagChance;
    return true;
}

void ConnectorRuntimeService::RemoveSource(std::int32_t objectId, EntityHandle expectedEntity) {
    if (const auto found = connectorSources_.find(objectId); found != connectorSources_.end()) {
        // A copy, because the entry is erased before SetNegateChance uses it. When the handle
        // belongs to an older entity the method leaves at once, and the grants of the newer unit
        // stay as well.
        const ConnectorSource source = found->second;
        if (expectedEntity.IsValid() && expectedEntity != source.Entity) return;
        connectorSources_.erase(found);
        SetNegateChance(source, 0);
        ClearDragonMarks();
    }
    // Runs even if no connector had this id, since coated units with grants need not be
    // connectors. Grants whose units no longer exist go at the same time.
    const auto isGone = [&](const Ref<SceneObject>& unit) { return !unit || unit->InstanceId() == objectId; };
    std::erase_if(linkedCoatingArmorGrants_,
                  [&](const auto& grant) { return isGone(grant.Target) || isGone(grant.Source); });
}

ConnectorSource* ConnectorRuntimeService::FindByEntity(EntityHandle entity) {
    const SceneObject* object = session_.entityMap.TryGetObject(entity);
    const auto found = object ? connectorSources_.find(object->InstanceId()) : connectorSources_.end();
    // The stored handle has to match too, so an outdated registration under the same instance id
    // is not returned.
    return found != connectorSources_.end() && found->second.Entity == entity ? &found->second : nullptr;
}

void ConnectorRuntimeService::Activate(EntityHandle entity) {
    ConnectorSource* source = FindByEntity(entity);
    if (!source) return;
    // The flag must be set first, because RefreshTag does nothing for an inactive source. It also
    // does nothing for genes and dragons.
    source->AbilityActive = true;
    RefreshTag(source->Owner->TryGet<TowerBase>());
}

void ConnectorRuntimeService::Deactivate(EntityHandle entity) {
    ConnectorSource* source = FindByEntity(entity);
    if (!source) return;
    // Only the effect ends. The entry and both chances remain, so a later Activate can compute the
    // same total again.
    source->AbilityActive = false;
    SetNegateChance(*source, 0);
}

void ConnectorRuntimeService::SetDragonConnectable(bool isConnectable) {
    if (LinkManager* manager = LinkManager::TryGetExisting(); manager && !disposed_)
        manager->SetDragonConnectable(isConnectable);
}

bool ConnectorRuntimeService::IsSameUnit(const ConnectorSource& source) const {
    // A source that had no valid entity when it was registered is judged by its owner alone.
    return source.Owner &&
           (!source.Entity.IsValid() || session_.entityMap.GetEntity(source.Owner.Get()) == source.Entity);
}

bool ConnectorRuntimeService::IsActiveConnector(const ConnectorSource& source,
                                                const LinkManager& manager) const {
    // IsSameUnit comes before the owner is used, because it is also the null check. A dragon
    // additionally needs dragonConnect and a place on the map.
    if (!source.AbilityActive || !IsSameUnit(source) || !source.Owner->IsActive()) return false;
    if (source.Kind == ConnectorKind::Dragon &&
        !(manager.dragonConnect && PocketDimensionAdjacency::HasMapOccupancy(source.Owner.Get())))
        return false;
    // The connector has to be able to give to itself, so a mortgaged one carries no network
    // although it could still receive.
    return MayPass(*source.Owner, *source.Owner);
}

bool ConnectorRuntimeService::IsActiveDragon(const SceneObject* owner, const LinkManager* manager) const {
    const auto found =
        owner && manager ? connectorSources_.find(owner->InstanceId()) : connectorSources_.end();
    // A null manager has already led to the end iterator above, so it is never dereferenced here.
    return found != connectorSources_.end() && found->second.Kind == ConnectorKind::Dragon &&
           IsActiveConnector(found->second, *manager);
}

void ConnectorRuntimeService::Dispose() {
    // The flag is set first, so a second call returns at once and later registrations and link
    // updates are refused.
    if (std::exchange(disposed_, true)) return;
    ClearDragonMarks();
    linkedCoatingArmorGrants_.clear();
    combatStart_.Disconnect();
    applicationCount_ = 1;
    if (LinkManager* manager = LinkManager::TryGetExisting()) manager->dragonConnect = false;
    for (const auto& [id, source] : std::exchange(connectorSources_, {})) SetNegateChance(source, 0);
}

// ---- armor connectors

bool ConnectorRuntimeService::TryTransferPostArmorDamage(ILinkable* protectedUnit, DamageInfo& hit) {
    return !disposed_ && ConnectorDamageTransferService::TryTransferPostArmorDamage(protectedUnit, hit);
}

bool ConnectorRuntimeService::TryConfigureTag(TowerBase* tower, const TowerTagConfiguration& configuration,
                                              std::vector<EItemTag>& affectedTags) {
    if (disposed_ || !tower || configuration.contentId != kArmorConnectorTower) return false;
    const auto known = connectorSources_.find(tower->Object().InstanceId());
    // The tag may arrive before the tower itself. It then gets an inactive entry with a base
    // chance of 0, which TryRegisterTower completes later.
    ConnectorSource& source = known != connectorSources_.end()
                                  ? known->second
                                  : Register(tower->Object(), ConnectorKind::ArmorTower);
    // Only stored here. It takes effect with the next RefreshTag.
    source.TagNegateChance = configuration.primaryMagnitude;
    if (std::ranges::count(affectedTags, EItemTag::Defend) == 0) affectedTags.push_back(EItemTag::Defend);
    return true;
}

const ConnectorSource* ConnectorRuntimeService::FindArmorTower(const TowerBase* tower) const {
    const auto found = tower ? connectorSources_.find(tower->Object().InstanceId()) : connectorSources_.end();
    return found != connectorSources_.end() && found->second.Kind == ConnectorKind::ArmorTower &&
                   IsSameUnit(found->second)
               ? &found->second
               : nullptr;
}

void ConnectorRuntimeService::SetNegateChance(const ConnectorSource& source, float chance) const {
    if (source.Owner)
        session_.services.DamageNegation()->SetChancePercent(source.Owner.Get(), ConnectorNegateSourceKey,
                                                             chance);
}

void ConnectorRuntimeService::RefreshTag(TowerBase* tower) {
    const ConnectorSource* source = FindArmorTower(tower);
    if (!source || !source->AbilityActive) return;
    const bool hasBonus = HasEnoughDefenders(*tower) && MayPass(tower->Object(), tower->Object());
    // The total is computed anew from the stored parts, so repeated calls don't add up. With a
    // base of 10 and a tag chance of 15, three neighbouring defenders give 25 and two give 10.
    SetNegateChance(*source, source->BaseNegateChance + (hasBonus ? source->TagNegateChance : 0));
}

bool ConnectorRuntimeService::TryGetTagEffectState(TowerBase* tower, std::int32_t applicationIndex,
                                                   std::int32_t& state) const {
    state = kNoTagEffect;
    if (!FindArmorTower(tower)) return false;
    // Only the first application reports on or off. Later ones keep kNoTagEffect, although the
    // method still returns true for the tower.
    if (applicationIndex == 0) state = HasEnoughDefenders(*tower) ? kTagEffectOn : kTagEffectOff;
    return true;
}

std::int32_t ConnectorRuntimeService::GetConnectorTagEffectState(TowerBase* tower,
                                                                 std::int32_t applicationIndex) const {
    // The returned bool can be ignored, because state holds kNoTagEffect when the tower is not a
    // registered armor connector.
    std::int32_t state = kNoTagEffect;
    TryGetTagEffectState(tower, applicationIndex, state);
    return state;
}

}  // namespace game
