#include "mechanics/links/connector_runtime_service.h"

#include "combat/content/genes/gene_runtime_configurations.h"
#include "combat/content/towers/station_configurations.h"
#include "combat/content/towers/tower_tag_configuration.h"
#include "combat/session/combat_host_services.h"
#include "combat/session/gameplay_entity_map.h"
#include "combat/statuses/damage_negation_service.h"
#include "combat/statuses/host_damage_commit.h"
#include "combat/unit_state/state/unit_state.h"
#include "field/entities/base_register.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "field/maps/special_terrain_tiles.h"
#include "mechanics/links/attribute_runtime_service.h"
#include "mechanics/links/gameplay_coating_service.h"
#include "mechanics/links/grid_adjacency_rules.h"
#include "mechanics/links/link_manager.h"
#include "run/loop/level_manager.h"

#include <set>

namespace game {

namespace {

constexpr std::string_view kArmorConnectorGene = "P_ArmorConnector",
                           kArmorConnectorTower = "T_ArmorConnector";
constexpr std::string_view kConnectorGenes[] = {"P_Connector1", "P_Connector2", kArmorConnectorGene};
constexpr std::string_view kLocalGenes[] = {
    "P_BlackHoleDriver", "P_VeskSplitPrism", "P_BlightCrown",      "P_ReinforcedBeam",    "P_KiloweightLens",
    "P_BloodseaPrism",   "P_DominionCrown",  "P_Resonator",        "P_GoldenAlchemicPot", "P_IRLaser",
    "P_GildLens",        "P_BrokenChip",     "P_AccelHourglass",   "P_FocusLens",         "P_LeadManaOrb",
    "P_ShadePlate",      "P_BogLaserHub",    "P_SplitLens",        "P_BlastLaserHub",     "P_YggdrasilSeed",
    "P_ManaSplitter",    "P_CrownofGuns",    "P_OverheatedReactor"};

constexpr std::int32_t kDefendersForTagBonus = 3;
constexpr std::int32_t kNoTagEffect = -2, kTagEffectOff = -1, kTagEffectOn = 0;

UnitId UnitIdOf(const SceneObject& object) {
    const auto* entity = object.TryGet<EntityWithData>();
    return entity && entity->UnitState() ? entity->UnitState()->Id() : UnitId();
}

std::span<const Ref<GridUnit>> DirectLinksOf(const LinkManager& manager, const SceneObject& object) {
    const auto* linked = manager.AllLinks.Find(Ref(object.TryGet<GridUnit>()));
    return linked ? std::span(*linked) : std::span<const Ref<GridUnit>>();
}

// A mortgaged unit gives nothing but still receives; a disabled one does neither.
bool MayPass(const SceneObject& source, const SceneObject& target) {
    const auto *giver = source.TryGet<IGameplayHostAvailability>(),
               *taker = target.TryGet<IGameplayHostAvailability>();
    return giver && taker && !giver->IsMortgaged() && !giver->IsTemporarilyDisabled() &&
           !taker->IsTemporarilyDisabled();
}

bool HasEnoughDefenders(TowerBase& tower) {
    const auto isDefender = [&](const Ref<ILinkable>& unit) {
        return unit && GridAdjacencyRules::AreNeighbors(&tower.Object(), unit->GetSceneObject()) &&
               std::ranges::any_of(unit->Tags(), [](EItemTag tag) {
                   return tag == EItemTag::Defend || tag == EItemTag::AllPowerful;
               });
    };
    return std::ranges::count_if(tower.links, isDefender) >= kDefendersForTagBonus;
}

}  // namespace

bool ConnectorRules::IsConnectorGene(const GeneBase* gene) {
    return gene && IsConnectorGeneId(gene->ContentId());
}

bool ConnectorRules::IsGeneConnectorOutputAllowed(std::string_view contentId) {
    return std::ranges::count(kLocalGenes, contentId) == 0;
}

bool ConnectorRules::IsSourceAllowed(const SceneObject* source, bool allowRootMechanic) {
    if (!source) return false;
    const auto* gene = source->TryGet<GeneBase>();
    return allowRootMechanic || !gene || IsGeneConnectorOutputAllowed(gene->ContentId());
}

// ---- networks

// The networks of one link update. Armor connector towers chain only with each other; so do all others.
class ConnectorRuntimeService::Networks {
public:
    // The connectors from the one beside the source to the one beside the target.
    using Route = std::vector<UnitId>;

    struct Pair {
        Ref<FieldItem> target, source;
        std::int32_t applicationCount = 1;
        Route route;
    };

    Networks(ConnectorRuntimeService& service, const LinkManager& manager) : service_(service) {
        for (const auto& [id, source] : service.sources_) AddRoot(source, manager);
        for (const auto& [unit, linked] : manager.AllLinks)
            if (unit && CrystalConduitTiles::IsRelayHost(unit.Get()) &&
                !service.sources_.contains(unit->Object().InstanceId()))
                AddRoot({.Owner = unit->Object(),
                         .Entity = service.session_.entityMap.GetRegisteredEntity(&unit->Object()),
                         .Kind = ConnectorKind::Terrain,
                         .AbilityActive = true},
                        manager);
        std::ranges::stable_sort(nodes_, {}, &Node::unit);
    }

    // Every two members that are not linked yet, in both directions.
    std::vector<Pair> CollectPairs() {
        std::set<const Node*> processed;
        for (const Node& root : nodes_) {
            if (processed.contains(&root)) continue;
            std::vector<FieldItem*> members;
            bool reachesDragon = false;
            for (const Step& step : Walk(root.isArmor, [&](const Node& node) { return &node == &root; })) {
                processed.insert(step.node);
                reachesDragon |= step.node->isDragon;
                for (FieldItem* member : step.node->endpoints)
                    if (std::ranges::count(members, member) == 0) members.push_back(member);
            }
            if (reachesDragon && weapon_ && std::ranges::count(members, weapon_) == 0)
                members.push_back(weapon_);
            std::ranges::stable_sort(members, {},
                                     [](const FieldItem* member) { return UnitIdOf(member->Object()); });
            AddPairs(members, root.isArmor, reachesDragon);
        }
        return std::move(pairs_);
    }

private:
    struct Node {
        const SceneObject* object;
        UnitId unit;
        bool isArmor, isDragon;
        // The connector itself and everything linked to it.
        std::vector<FieldItem*> endpoints;
    };
    struct Step {
        const Node* node;
        Route route;
    };

    void AddRoot(const ConnectorSource& source, const LinkManager& manager) {
        if (!service_.IsActiveConnector(source, manager)) return;
        Node node{source.Owner.Get(),
                  UnitIdOf(*source.Owner),
                  source.Kind == ConnectorKind::ArmorTower,
                  source.Kind == ConnectorKind::Dragon,
                  {}};
        if (auto* self = source.Owner->TryGet<FieldItem>()) node.endpoints.push_back(self);
        for (const Ref<GridUnit>& linked : DirectLinksOf(manager, *source.Owner))
            if (auto* item = linked ? linked->TryGet<FieldItem>() : nullptr) node.endpoints.push_back(item);
        nodes_.push_back(std::move(node));
    }

    // The princess's weapon counts as standing beside the dragon.
    bool Touches(const Node& node, const SceneObject& object) const {
        return (node.isDragon && weapon_ && &weapon_->Object() == &object) ||
               std::ranges::any_of(node.endpoints,
                                   [&](const FieldItem* item) { return &item->Object() == &object; });
    }

    // Breadth first through one family, so each connector is reached by its shortest route.
    std::vector<Step> Walk(bool isArmor, FunctionRef<bool(const Node&)> isSeed) const {
        std::vector<Step> steps;
        const auto visit = [&](const Node& node, Route route) {
            if (node.isArmor != isArmor || std::ranges::count(steps, &node, &Step::node) > 0) return;
            route.push_back(node.unit);
            steps.push_back({&node, std::move(route)});
        };
        for (const Node& node : nodes_)
            if (isSeed(node)) visit(node, {});
        for (std::size_t next = 0; next < steps.size(); ++next)
            for (const Node& node : nodes_)
                if (Touches(*steps[next].node, *node.object)) visit(node, steps[next].route);
        return steps;
    }

    const Route& ResolveRoute(bool isArmor, const FieldItem& source, const FieldItem& target) {
        const auto [walk, isNew] = walks_.try_emplace({&source, isArmor});
        if (isNew)
            walk->second = Walk(isArmor, [&](const Node& node) { return Touches(node, source.Object()); });
        for (const Step& step : walk->second)
            if (Touches(*step.node, target.Object())) return step.route;
        throw Error(ErrorKind::InvalidOperation, "连接器网络中的来源与目标缺少可重建路径。");
    }

    void AddPairs(const std::vector<FieldItem*>& members, bool isArmor, bool reachesDragon) {
        const std::int32_t count = isArmor ? 1 : service_.applicationCount_;
        for (FieldItem* target : members)
            for (FieldItem* source : members) {
                if (source == target) continue;
                if (reachesDragon) {
                    service_.dragonMarks_[target->Object().InstanceId()] = target;
                    target->SetConnectByConnector(true);
                }
                if (target->HasLink(source)) continue;
                const auto [known, isNew] = pairIndices_.try_emplace({target, source}, pairs_.size());
                if (isNew) pairs_.push_back({target, source, count, ResolveRoute(isArmor, *source, *target)});
                std::int32_t& kept = pairs_[known->second].applicationCount;
                kept = std::max(kept, count);
            }
    }

    ConnectorRuntimeService& service_;
    FieldItem* weapon_ = PocketDimensionAdjacency::GetWeapon();
    std::vector<Node> nodes_;
    std::map<std::pair<const FieldItem*, bool>, std::vector<Step>> walks_;
    std::vector<Pair> pairs_;
    std::map<std::pair<const FieldItem*, const FieldItem*>, std::size_t> pairIndices_;
};

void ConnectorRuntimeService::ApplyConnectorNetworks(LinkManager* manager) {
    if (disposed_ || !manager) return;
    ClearDragonMarks();
    coatingArmorGrants_.clear();
    for (const auto& [unit, linked] : manager->AllLinks)
        for (const Ref<GridUnit>& source : linked)
            if (unit && source) RegisterLinkedCoatingArmorGrant(unit->Object(), source->Object());
    ApplyPocketAdjacency(*manager);
    if (LevelManager* level = LevelManager::TryGetExisting(); level && level != level_.Get()) {
        level_ = level;
        combatStart_ =
            level->OnCombatStart.Subscribe(this, &ConnectorRuntimeService::GrantLinkedCoatingArmor);
    }

    const std::vector<Networks::Pair> pairs = Networks(*this, *manager).CollectPairs();
    for (const Networks::Pair& pair : pairs)
        if (pair.target && pair.source) pair.target->AddLink(pair.source.Get());
    AttributeRuntimeService& attributes = *session_.services.AttributeRuntime();
    for (const Networks::Pair& pair : pairs) {
        if (!pair.target || !pair.source || !MayPass(pair.source->Object(), pair.target->Object())) continue;
        SceneObject &target = pair.target->Object(), &source = pair.source->Object();
        if (attributes.HasConnectorLinkProvider(&source, false))
            attributes.ApplyConnectorLinkEffects(&target, &source, pair.applicationCount, false, pair.route);
        RegisterLinkedCoatingArmorGrant(target, source);
    }
}

// The princess's weapon is linked to the dragon's neighbours, as if it stood in the dragon's place.
void ConnectorRuntimeService::ApplyPocketAdjacency(LinkManager& manager) {
    GridUnit* dragon = PocketDimensionAdjacency::GetDragon();
    const Ref<TowerBase> weapon = PocketDimensionAdjacency::GetWeapon();
    if (!dragon || !weapon || !manager.AllLinks.Find(Ref(dragon))) return;
    std::vector<Ref<GridUnit>> neighbours;
    for (const Ref<GridUnit>& unit : DirectLinksOf(manager, dragon->Object()))
        if (unit && &unit->Object() != &weapon->Object() && std::ranges::count(neighbours, unit) == 0)
            neighbours.push_back(unit);
    weapon->ApplyLinks(neighbours);
    for (const Ref<GridUnit>& unit : neighbours)
        if (auto* linkable = unit ? unit->TryGet<ILinkable>() : nullptr) linkable->AddLink(weapon.Get());
    weapon->ApplyLinkContributions(applicationCount_);
    for (const Ref<GridUnit>& unit : neighbours) {
        if (!unit || !weapon) continue;
        if (unit->TryGet<EntityWithData>())
            session_.services.AttributeRuntime()->ApplyLinkEffects(&unit->Object(), &weapon->Object(), 1,
                                                                   true, false);
        if (auto* tower = unit->TryGet<TowerBase>()) tower->RefreshLinkDependentBonuses();
        RegisterLinkedCoatingArmorGrant(weapon->Object(), unit->Object());
        RegisterLinkedCoatingArmorGrant(unit->Object(), weapon->Object());
    }
}

bool ConnectorRuntimeService::IsInDragonNetwork(const SceneObject* unit) const {
    return unit && dragonMarks_.contains(unit->InstanceId());
}

// The flag has two causes, the dragon's network and a laser coating; it stays while the other holds.
void ConnectorRuntimeService::ClearDragonMarks() {
    for (const auto& [id, unit] : std::exchange(dragonMarks_, {}))
        if (unit)
            unit->SetConnectByConnector(session_.services.Coatings()->GetExistingCoatingID(&unit->Object()) ==
                                        "P_LaserCoating");
}

// ---- the armor of glass coatings

void ConnectorRuntimeService::RegisterLinkedCoatingArmorGrant(SceneObject& target, SceneObject& source) {
    const std::int32_t armor = session_.services.Coatings()->GetLinkedCoatingArmor(&source);
    if (armor < 1 || !MayPass(source, target)) return;
    const auto isSame = [&](const auto& grant) {
        return grant.Target.Get() == &target && grant.Source.Get() == &source;
    };
    if (std::ranges::any_of(coatingArmorGrants_, isSame)) return;
    const GameplayEntityMap& entities = session_.entityMap;
    coatingArmorGrants_.push_back({target, source, entities.GetRegisteredEntity(&target),
                                   entities.GetRegisteredEntity(&source), armor});
}

void ConnectorRuntimeService::GrantLinkedCoatingArmor() {
    const auto isPresent = [&](const Ref<SceneObject>& unit, EntityHandle entity) {
        return unit && unit->IsActive() && session_.IsCurrent(unit.Get(), entity);
    };
    for (const LinkedCoatingArmorGrant& grant : std::vector(coatingArmorGrants_)) {
        if (!isPresent(grant.Target, grant.TargetEntity) || !isPresent(grant.Source, grant.SourceEntity) ||
            session_.services.Coatings()->GetLinkedCoatingArmor(grant.Source.Get()) <= 0)
            continue;
        if (auto* unit = grant.Target->TryGet<FieldItem>(); unit && !unit->IsDead())
            unit->AddArmor(grant.Armor);
    }
}

// ---- connectors

ConnectorSource& ConnectorRuntimeService::Register(SceneObject& owner, ConnectorKind kind) {
    if (sources_.contains(owner.InstanceId())) RemoveSource(owner.InstanceId(), {});
    return sources_[owner.InstanceId()] = {.Owner = owner,
                                           .Entity = session_.entityMap.GetRegisteredEntity(&owner),
                                           .Kind = kind,
                                           .AbilityActive = kind == ConnectorKind::Gene};
}

bool ConnectorRuntimeService::TryRegisterGene(GeneBase* gene,
                                              const ConnectorGeneConfiguration& configuration) {
    if (disposed_ || !gene || std::ranges::count(kConnectorGenes, configuration.contentId) == 0) return false;
    Register(gene->Object(), ConnectorKind::Gene);
    return true;
}

bool ConnectorRuntimeService::TryRegisterTower(TowerBase* tower,
                                               const ConnectorTowerConfiguration& configuration) {
    const bool isDragon = BaseRegister::IsDragonTowerId(configuration.contentId);
    if (disposed_ || !tower || (!isDragon && configuration.contentId != kArmorConnectorTower)) return false;
    const auto previous = sources_.find(tower->Object().InstanceId());
    const float tagChance = previous == sources_.end() ? 0 : previous->second.TagNegateChance;
    ConnectorSource& source =
        Register(tower->Object(), isDragon ? ConnectorKind::Dragon : ConnectorKind::ArmorTower);
    source.BaseNegateChance = configuration.baseNegateChance;
    source.TagNegateChance = tagChance;
    return true;
}

void ConnectorRuntimeService::RemoveSource(std::int32_t objectId, EntityHandle expectedEntity) {
    if (const auto found = sources_.find(objectId); found != sources_.end()) {
        const ConnectorSource source = found->second;
        if (expectedEntity.IsValid() && expectedEntity != source.Entity) return;
        sources_.erase(found);
        SetNegateChance(source, 0);
        ClearDragonMarks();
    }
    const auto isGone = [&](const Ref<SceneObject>& unit) { return !unit || unit->InstanceId() == objectId; };
    std::erase_if(coatingArmorGrants_,
                  [&](const auto& grant) { return isGone(grant.Target) || isGone(grant.Source); });
}

ConnectorSource* ConnectorRuntimeService::FindByEntity(EntityHandle entity) {
    const SceneObject* object = session_.entityMap.TryGetObject(entity);
    const auto found = object ? sources_.find(object->InstanceId()) : sources_.end();
    return found != sources_.end() && found->second.Entity == entity ? &found->second : nullptr;
}

void ConnectorRuntimeService::Activate(EntityHandle entity) {
    ConnectorSource* source = FindByEntity(entity);
    if (!source) return;
    source->AbilityActive = true;
    RefreshTag(source->Owner->TryGet<TowerBase>());
}

void ConnectorRuntimeService::Deactivate(EntityHandle entity) {
    ConnectorSource* source = FindByEntity(entity);
    if (!source) return;
    source->AbilityActive = false;
    SetNegateChance(*source, 0);
}

void ConnectorRuntimeService::SetDragonConnectable(bool isConnectable) {
    if (LinkManager* manager = LinkManager::TryGetExisting(); manager && !disposed_)
        manager->SetDragonConnectable(isConnectable);
}

bool ConnectorRuntimeService::IsSameUnit(const ConnectorSource& source) const {
    return source.Owner &&
           (!source.Entity.IsValid() || session_.entityMap.GetEntity(source.Owner.Get()) == source.Entity);
}

bool ConnectorRuntimeService::IsActiveConnector(const ConnectorSource& source,
                                                const LinkManager& manager) const {
    if (!source.AbilityActive || !IsSameUnit(source) || !source.Owner->IsActive()) return false;
    if (source.Kind == ConnectorKind::Dragon &&
        !(manager.dragonConnect && PocketDimensionAdjacency::HasMapOccupancy(source.Owner.Get())))
        return false;
    return MayPass(*source.Owner, *source.Owner);
}

bool ConnectorRuntimeService::IsActiveDragon(const SceneObject* owner, const LinkManager* manager) const {
    const auto found = owner && manager ? sources_.find(owner->InstanceId()) : sources_.end();
    return found != sources_.end() && found->second.Kind == ConnectorKind::Dragon &&
           IsActiveConnector(found->second, *manager);
}

void ConnectorRuntimeService::Dispose() {
    if (std::exchange(disposed_, true)) return;
    ClearDragonMarks();
    coatingArmorGrants_.clear();
    combatStart_.Disconnect();
    applicationCount_ = 1;
    if (LinkManager* manager = LinkManager::TryGetExisting()) manager->dragonConnect = false;
    for (const auto& [id, source] : std::exchange(sources_, {})) SetNegateChance(source, 0);
}

// ---- armor connectors

bool ConnectorRuntimeService::TryTransferPostArmorDamage(ILinkable* protectedUnit, DamageInfo& hit) {
    if (disposed_ || !protectedUnit || hit.armorConnectorDamageTransferred || hit.damage <= 0) return false;
    const auto rank = [](const GeneBase& gene) {
        return std::tuple(gene.Armor(), gene.Hp(), -gene.Object().InstanceId());
    };
    GeneBase* receiver = nullptr;
    for (const Ref<ILinkable>& unit : protectedUnit->GetLinks()) {
        auto* gene = dynamic_cast<GeneBase*>(unit.Get());
        if (!gene || gene->ContentId() != kArmorConnectorGene || gene->IsDead() || gene->Hp() <= 0) continue;
        if (!receiver || rank(*gene) > rank(*receiver)) receiver = gene;
    }
    if (!receiver) return false;
    DamageInfo moved = hit.CloneForDamageTransfer();
    moved.armorConnectorDamageTransferred = true;
    moved.hitObj = moved.targetObj = receiver->Object();
    moved.hitPosition = receiver->Transform().Position();
    HostDamageCommit::CommitDamage(receiver, moved);
    hit.damage = 0;
    return true;
}

bool ConnectorRuntimeService::TryConfigureTag(TowerBase* tower, const TowerTagConfiguration& configuration,
                                              std::vector<EItemTag>& affectedTags) {
    if (disposed_ || !tower || configuration.contentId != kArmorConnectorTower) return false;
    const auto known = sources_.find(tower->Object().InstanceId());
    ConnectorSource& source =
        known != sources_.end() ? known->second : Register(tower->Object(), ConnectorKind::ArmorTower);
    source.TagNegateChance = configuration.primaryMagnitude;
    if (std::ranges::count(affectedTags, EItemTag::Defend) == 0) affectedTags.push_back(EItemTag::Defend);
    return true;
}

const ConnectorSource* ConnectorRuntimeService::FindArmorTower(const TowerBase* tower) const {
    const auto found = tower ? sources_.find(tower->Object().InstanceId()) : sources_.end();
    return found != sources_.end() && found->second.Kind == ConnectorKind::ArmorTower &&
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
    SetNegateChance(*source, source->BaseNegateChance + (hasBonus ? source->TagNegateChance : 0));
}

bool ConnectorRuntimeService::TryGetTagEffectState(TowerBase* tower, std::int32_t applicationIndex,
                                                   std::int32_t& state) const {
    state = kNoTagEffect;
    if (!FindArmorTower(tower)) return false;
    if (applicationIndex == 0) state = HasEnoughDefenders(*tower) ? kTagEffectOn : kTagEffectOff;
    return true;
}

std::int32_t ConnectorRuntimeService::GetConnectorTagEffectState(TowerBase* tower,
                                                                 std::int32_t applicationIndex) const {
    std::int32_t state = kNoTagEffect;
    TryGetTagEffectState(tower, applicationIndex, state);
    return state;
}

}  // namespace game
