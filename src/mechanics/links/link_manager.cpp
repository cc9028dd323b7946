/*
 * Keeps the links between units in step with the board and applies what they give. An update
 * collects the placed units, asks the path finder for neighbours, tells both ends of each pair
 * that was gained or lost, then clears and reapplies the effects of the units and lets listeners
 * run. Snapshots of the inspected units from before and after become the change texts. An update
 * asked for during another one is run as a further pass by the outer call, so passes never
 * overlap. The rest handles deaths, the session's mana and when floating texts may appear.
 */
#include "mechanics/links/link_manager.h"

#include "combat/session/combat_session.h"
#include "core/events/events_manager.h"
#include "economy/virtual_coin_manager.h"
#include "engine/base/scope_exit.h"
#include "engine/registry/register.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_map_path_finder.h"
#include "field/grid/grid_tile.h"
#include "field/grid/grid_unit.h"
#include "field/grid/grid_unit_place_holder.h"
#include "field/obstacles/obstacle_runtime_service.h"
#include "mechanics/genes/economy_charge_service.h"
#include "mechanics/genes/fixed_asset_service.h"
#include "mechanics/genes/mortgage_runtime_service.h"
#include "mechanics/links/connector_runtime_service.h"
#include "mechanics/links/grid_adjacency_rules.h"
#include "mechanics/links/link_auxiliary_texts.h"
#include "mechanics/links/link_stat_texts.h"
#include "mechanics/towers/tower_tag_runtime_service.h"
#include "mechanics/weight/weight_manager.h"
#include "player/tower_weapon.h"
#include "presentation/floating_text/floating_text_manager.h"
#include "run/loop/level_manager.h"
#include "run/modes/survivor_weapon_slot.h"
#include "run/waves/spawn_manager.h"
#include "save/save_manager.h"
#include "skills/skill_event_manager.h"

namespace game {

REGISTER_TYPE(LinkManager);

namespace {

using Units = std::vector<Ref<GridUnit>>;
using LinkGraph = LinkManager::LinkGraph;

// The living towers, then the living genes, in the order in which they came.
Units CollectUnits(bool withDragon, bool onlyPlaced) {
    Units units;
    auto* spawner = SpawnManager::TryGetExisting();
    if (!spawner) return units;
    const auto collect = [&](const FieldItem* item) {
        if (!item || item->IsDead() || !item->gridUnit) return;
        const bool isDragon = item->gridUnit->UnitType() == GridUnitType::Basement;
        // The dragon is let in by withDragon alone, since IsPlacedGridUnit says no to a unit of
        // type Basement that is not held.
        if (isDragon ? withDragon : !onlyPlaced || LinkManager::IsPlacedGridUnit(&item->Object()))
            units.push_back(item->gridUnit);
    };
    for (const Ref<TowerBase>& tower : spawner->TowerList()) collect(tower.Get());
    for (const Ref<GeneBase>& gene : spawner->GeneList()) collect(gene.Get());
    return units;
}

LinkGraph FindLinks(const Units& placed) {
    LinkGraph graph;
    const auto* map = GridMapManager::TryGetExisting();
    GridMapPathFinder* finder = map ? map->PathFinder() : nullptr;
    for (const Ref<GridUnit>& unit : placed) {
        // A held unit is not looked up on the map but still gets an empty entry. ApplyEachLink
        // takes an entry, even an empty one, as the sign to call ApplyLinkContributions.
        if (SurvivorWeaponSlot::IsHeld(&unit->Object())) {
            graph[unit] = {};
            continue;
        }
        const std::vector<GridUnit*> neighbours =
            finder ? finder->FindNeighborUnits(unit.Get()) : std::vector<GridUnit*>();
        // Without an entry the unit still goes through ApplyLinks with an empty list, but its
        // ApplyLinkContributions is left out.
        if (neighbours.empty()) continue;
        Units& linked = graph[unit];
        linked.reserve(neighbours.size());
        for (GridUnit* neighbour : neighbours)
            if (const auto* item = neighbour->TryGet<FieldItem>(); item && !item->IsDead())
                linked.emplace_back(neighbour);
    }
    return graph;
}

// The links of the one graph that the other lacks.
LinkGraph Difference(const LinkGraph& graph, const LinkGraph& without) {
    LinkGraph difference;
    for (const auto& [unit, linked] : graph) {
        const Units* known = without.Find(unit);
        if (known && *known == linked) continue;
        // From A: B, C to A: C, D the added links are A: D and the removed ones A: B. The entry is
        // created only on a hit, so a list that merely changed its order yields an empty graph and
        // no event.
        for (const Ref<GridUnit>& other : linked)
            if (!known || std::ranges::count(*known, other) == 0) difference[unit].push_back(other);
    }
    return difference;
}

ILinkable* LinkableOf(const Ref<GridUnit>& unit) {
    return unit ? unit->TryGet<ILinkable>() : nullptr;
}

LinkGraph GetAddedLinks(const LinkGraph& before, const LinkGraph& after) {
    return Difference(after, before);
}

LinkGraph GetRemovedLinks(const LinkGraph& before, const LinkGraph& after) {
    return Difference(before, after);
}

void AddLinks(const LinkGraph& added) {
    if (added.empty()) return;
    for (const auto& [unit, linked] : added)
        for (const Ref<GridUnit>& other : linked) {
            ILinkable *first = LinkableOf(unit), *second = LinkableOf(other);
            if (!unit || !other) {
                GameLog::LogError("新增连接失败：给空物品添加连接");
            } else if (!first || !second) {
                GameLog::LogError("添加连接失败：给空物品添加连接");
            } else {
                first->AddLink(second);
                second->AddLink(first);
            }
        }
    // Sent once for the whole batch. At this point the lost links are not yet removed and AllLinks
    // still holds the old graph.
    SkillEventManager::TriggerSkillEvent(ESkillTriggerType::OnLinkChanged);
}

void RemoveLinks(const LinkGraph& removed) {
    if (removed.empty()) return;
    for (const auto& [unit, linked] : removed)
        for (const Ref<GridUnit>& other : linked) {
            ILinkable *first = LinkableOf(unit), *second = LinkableOf(other);
            if (!unit || !other) {
                // No error: it is the usual end of a unit that was sold since the last update.
                GameLog::LogInfo("移除连接失败：给空物品移除连接");
            } else if (!first || !second) {
                GameLog::LogError("移除连接失败：因子或塔为空");
            } else {
                first->RemoveLink(second);
                second->RemoveLink(first);
            }
        }
    SkillEventManager::TriggerSkillEvent(ESkillTriggerType::OnLinkChanged);
}

std::vector<Ref<SceneObject>> BuildUnitsToInspect(const Units& units, const TowerWeapon* weapon) {
    std::vector<Ref<SceneObject>> objects;
    for (const Ref<GridUnit>& unit : units)
        if (unit) objects.emplace_back(unit->Object());
    // ApplyEachLink clears the weapon's link effects along with those of the units, so its numbers
    // are compared as well.
    if (weapon) objects.emplace_back(weapon->Object());
    return objects;
}

// The services of the first of these units that has any.
CombatHostServicesPtr ServicesOf(std::span<const Ref<GridUnit>> units) {
    for (const Ref<GridUnit>& unit : units)
        if (const auto* entity = unit ? unit->TryGet<EntityWithData>() : nullptr;
            entity && entity->Services())
            return entity->Services();
    return nullptr;
}

}  // namespace

LinkManager::LinkManager()
    : statTexts_(std::make_unique<LinkStatTexts>(*this)),
      auxiliaryTexts_(std::make_unique<LinkAuxiliaryTexts>(*this)) {}

// Defined here because the unique pointers must see the complete types of both text helpers to
// delete them.
LinkManager::~LinkManager() = default;

void LinkManager::OnEnable() {
    EventsManager::AddEventListening<EventType::T1_OnTowerDead>(this, &LinkManager::OnTowerDead);
    EventsManager::AddEventListening<EventType::T1_OnGeneDead>(this, &LinkManager::OnGeneDead);
    subscriptions_ +=
        OnGameplaySnapshotChanged.Subscribe(this, [this](const std::vector<GameplaySnapshotChange>& changes) {
            StartRoutine(statTexts_->Show(changes));
        });
    subscriptions_ += WeightManager::OnUnitWeightChanged.Subscribe(
        this, [this](SceneObject* object, float before, float after) {
            auxiliaryTexts_->OnUnitWeightChanged(object, before, after);
        });
    subscriptions_ +=
        GridUnitPlaceHolder::OnBeginDragGridUnit.Subscribe(this, [this](GridUnit*) { isDragging_ = true; });
    subscriptions_ +=
        GridUnitPlaceHolder::OnEndDragGridUnit.Subscribe(this, [this](GridUnit*) { isDragging_ = false; });
    subscriptions_ += LevelManager::OnSwitchLevelState.Subscribe(this, &LinkManager::OnLevelStateChanged);
    subscriptions_ += World().sceneLoaded.Subscribe(this, [this](Scene&) { RestartTexts(); });
    // Mana has a connection of its own, as it must follow the session while the other
    // subscriptions last until OnDisable.
    SubscribeMana();
}

void LinkManager::OnDisable() {
    EventsManager::RemoveEvent<EventType::T1_OnTowerDead>(this, &LinkManager::OnTowerDead);
    EventsManager::RemoveEvent<EventType::T1_OnGeneDead>(this, &LinkManager::OnGeneDead);
    subscriptions_.Clear();
    manaSubscription_.Disconnect();
    ClearWeightFloatingState();
}

void LinkManager::BindGameplaySession(CombatSession* session) {
    // Binding the same session again keeps its connection. For a new one the old connection is cut
    // first; if the manager is disabled, the next OnEnable subscribes.
    if (std::exchange(gameplaySession_, session) == session) return;
    manaSubscription_.Disconnect();
    if (IsActiveAndEnabled()) SubscribeMana();
}

void LinkManager::UnbindGameplaySession(const CombatSession* session) {
    // A session that ends after its successor was bound must not cut the successor's connection.
    if (session == gameplaySession_) BindGameplaySession(nullptr);
}

void LinkManager::SubscribeMana() {
    if (!gameplaySession_) return;
    manaSubscription_ =
        gameplaySession_->SubscribeManaDelta([this](SceneObject* object, std::int32_t delta, std::int32_t) {
            auto* texts = FloatingTextManager::TryGetExisting();
            // Only gains are shown. Unlike weight, a gain during an open scope is dropped and not
            // made up for later.
            if (delta > 0 && texts && CanShowAuxiliaryFloatingText(object, false))
                texts->ShowManaGainText(object, static_cast<float>(delta));
        });
}

bool LinkManager::IsPlacedGridUnit(const SceneObject* object) {
    if (!object) return false;
    const auto* unit = object->TryGet<GridUnit>();
    // An object without a GridUnit counts as placed, and a held one does whatever its type or its
    // cells on the map.
    if (!unit || SurvivorWeaponSlot::IsHeld(object)) return true;
    return unit->UnitType() != GridUnitType::Basement && PocketDimensionAdjacency::HasMapOccupancy(object);
}

bool LinkManager::IsUnitAlive(const SceneObject* object) {
    const auto* item = object ? object->TryGet<FieldItem>() : nullptr;
    return object && !(item && item->IsDead());
}

// ---- updates

void LinkManager::SetDragonConnectable(bool isConnectable) {
    GameLog::LogFormat("SetDragonConnectable: {0}", isConnectable);
    dragonConnect = isConnectable;
    UpdateLinks();
}

void LinkManager::UpdateBoardLinks() {
    if (LinkManager* board = TryGetExisting()) board->UpdateLinks();
}

void LinkManager::UpdateLinks() {
    // Pass 0 takes the request back before it works. A listener that calls UpdateLinks during it
    // sets the flag again and returns at the next line, and the outer loop then runs pass 1.
    // Callers inside an update therefore come back before their change has been applied.
    linkUpdateRequested_ = true;
    if (std::exchange(processingLinkUpdates_, true)) return;
    // Runs after an exception too. If processingLinkUpdates_ stayed true, every later call would
    // return at once; and the weight texts deferred during the update need their flush scheduled
    // now.
    const ScopeExit finish([this] {
        processingLinkUpdates_ = linkUpdateRequested_ = false;
        auxiliaryTexts_->ScheduleDeferredWeightFloatingFlush();
    });
    for (int pass = 0; std::exchange(linkUpdateRequested_, false); ++pass) {
        // The limit counts passes that have run: if it were 8, passes 0 to 7 would work and a
        // request still standing after them would throw.
        if (pass == MaxLinkPropagationPasses)
            ThrowInvalidOperation(
                Format("连接刷新连续重入超过 {0} 轮，请检查拓扑变更来源。", MaxLinkPropagationPasses));
        UpdateLinksCore();
    }
}

void LinkManager::GiveWhatWasMissed(const SceneObject& awakened) {
    constexpr const char* kId = "GiveWhatWasMissed";
    if (std::ranges::none_of(sleepers_, [&](const auto& unit) { return unit.Get() == &awakened; })) return;
    // Units that wake together share one update, as each replaces the call that is waiting.
    KillTweens(*this, kId);
    DelayedCall(*this, kId, 0, [this] { UpdateLinks(); });
}

void LinkManager::UpdateLinksCore() {
    const Units placed = CollectUnits(dragonConnect, true);
    LinkGraph graph = FindLinks(placed);
    // The graphs are compared before the swap below, and the swap must precede
    // ApplyLinksAndMortgages, whose steps read the new lists from AllLinks.
    AddLinks(GetAddedLinks(AllLinks, graph));
    RemoveLinks(GetRemovedLinks(AllLinks, graph));
    AllLinks.swap(graph);

    auto* weapon = World().FindFirst<TowerWeapon>();
    const std::vector<Ref<SceneObject>> inspected = BuildUnitsToInspect(placed, weapon);
    // Taken before any effect is cleared, so that an effect taken off and given back unchanged in
    // the steps below does not show as a change.
    const LinkStatTexts::Snapshots before = statTexts_->CaptureGameplaySnapshots(inspected);
    ApplyLinksAndMortgages(placed, weapon);
    ClearPaths();

    // Listeners build on each other's results, so they run again until the numbers stand still.
    CombatCleanupBatch listenerFailures;
    LinkStatTexts::Snapshots after = statTexts_->CaptureGameplaySnapshots(inspected);
    // If the first cycle changes a number and the second none, the loop ends after two. At
    // MaxTopologyRefreshPasses it stops without an error, and without listeners it does not run.
    for (int cycle = 0; cycle < MaxTopologyRefreshPasses && OnUpdateLinks.HasListeners(); ++cycle) {
        const auto listeners = OnUpdateLinks.Capture();
        for (std::size_t i = 0; i < listeners.Count(); ++i) listenerFailures.Run([&] { listeners.Call(i); });
        const auto previous = std::exchange(after, statTexts_->CaptureGameplaySnapshots(inspected));
        if (LinkStatTexts::AreGameplaySnapshotsEqual(previous, after)) break;
    }
    statTexts_->DetectGameplaySnapshotChanges(before, std::move(after));
    // Thrown only now, after the other listeners have had their turn and the changes have been
    // noted. It ends UpdateLinks, and a request still waiting is dropped.
    listenerFailures.ThrowIfFailed();
}

// Listeners of the coins hear of the whole update as one change.
void LinkManager::ApplyLinksAndMortgages(std::span<const Ref<GridUnit>> placed, TowerWeapon* weapon) {
    auto coinChanges = VirtualCoinManager::BeginChangeBatch();
    if (const CombatHostServicesPtr services =
            gameplaySession_ ? gameplaySession_->HostServices() : nullptr) {
        services->Mortgages()->BeginTopologyUpdate();
        // Runs whenever the block is left, so also after the commit. It matters when an exception
        // on the way would leave the topology update open.
        const ScopeExit dropUncommitted([&] { services->Mortgages()->CancelTopologyUpdate(); });
        ApplyAllLinks(placed, weapon);
        services->FixedAssets()->RefreshTerrainContributions();
        services->EconomyCharge()->RefreshAvailability();
        for (const Ref<GridUnit>& unit : placed)
            if (ILinkable* linkable = LinkableOf(unit))
                services->EconomyCharge()->CollectMortgageLinks(linkable);
        services->Mortgages()->CommitTopologyUpdate();
    } else {
        ApplyAllLinks(placed, weapon);
    }
    // Comes after the commit, so coins that the mortgages move still belong to the batch.
    coinChanges.Dispose();
}

void LinkManager::ApplyAllLinks(std::span<const Ref<GridUnit>> placed, TowerWeapon* weapon) {
    // Rebuilt in each pass: GiveWhatWasMissed asks this list whether a unit slept through the
    // latest one.
    sleepers_.clear();
    for (const Ref<GridUnit>& unit : placed)
        if (const auto* entity = unit->TryGet<EntityWithData>(); entity && entity->IsTemporarilyDisabled())
            sleepers_.emplace_back(unit->Object());
    const CombatHostServicesPtr services = ServicesOf(placed);
    const auto apply = [&] { ApplyEachLink(placed, weapon, services.get()); };
    services ? services->AttributeRuntime()->RunLinkUpdate(apply) : apply();
}

// Each step is done for all units before the next begins: what a unit gives depends on its own links.
void LinkManager::ApplyEachLink(std::span<const Ref<GridUnit>> placed, TowerWeapon* weapon,
                                const CombatHostServices* services) {
    struct Member {
        Ref<ILinkable> linkable;
        // Points into AllLinks. That holds because an UpdateLinks called from one of the steps
        // only leaves a request, so the map is not swapped while members is in use.
        const Units* linked;
    };
    std::vector<Member> members;
    members.reserve(placed.size());
    for (const Ref<GridUnit>& unit : placed) members.push_back({LinkableOf(unit), AllLinks.Find(unit)});
    const auto forEach = [&](auto step) {
        for (const auto& [linkable, linked] : members)
            if (linkable) step(*linkable, linked);
    };
    // A dragon that is no unit of its own here still ends networks, and would keep what they once gave it.
    if (!dragonConnect)
        for (const Ref<GridUnit>& unit : CollectUnits(true, true))
            if (ILinkable* dragon = LinkableOf(unit); dragon && unit->UnitType() == GridUnitType::Basement) {
                // The dragon is not among the members here, so the steps below would pass it by.
                dragon->ClearLinkTopology();
                dragon->ClearLinkEffects();
            }
    // All old topology is gone before the obstacles refresh their adjacency, and all old effects
    // before the first unit applies its links; otherwise what one unit gives to another could be
    // wiped by the other's clearing.
    if (weapon) weapon->ClearLinkTopology();
    forEach([](ILinkable& unit, const Units*) { unit.ClearLinkTopology(); });
    if (services) services->Obstacles()->RefreshAdjacency();
    if (weapon) weapon->ClearLinkEffects();
    forEach([](ILinkable& unit, const Units*) { unit.ClearLinkEffects(); });
    forEach([](ILinkable& unit, const Units* linked) {
        unit.ApplyLinks(linked ? std::span(*linked) : std::span<const Ref<GridUnit>>());
    });
    forEach([](ILinkable& unit, const Units* linked) {
        if (linked) unit.ApplyLinkContributions();
    });
    // Comes last, when the contributions of the single units are in place.
    if (services) services->Connectors()->ApplyConnectorNetworks(this);
}

void LinkManager::OnTowerDead(TowerBase* tower) {
    if (auto* spawner = SpawnManager::TryGetExisting()) std::erase(spawner->TowerList(), Ref(tower));
    OnUnitDead(tower->Object(), tower->gridUnit.Get());
}

void LinkManager::OnGeneDead(GeneBase* gene) {
    if (auto* spawner = SpawnManager::TryGetExisting()) std::erase(spawner->GeneList(), Ref(gene));
    OnUnitDead(gene->Object(), gene->gridUnit.Get());
}

void LinkManager::OnUnitDead(SceneObject& object, GridUnit* unit) {
    auxiliaryTexts_->Forget(object);
    // All tiles are searched because a unit can lie on several. They are freed before the update
    // so that the path finder no longer meets the unit there.
    if (const auto* map = GridMapManager::TryGetExisting(); map && unit)
        for (const Ref<GridTile>& tile : map->gridTiles)
            if (tile && tile->gridUnit.Get() == unit) tile->ResetGridUnit();
    UpdateLinks();
}

// ---- texts

void LinkManager::OnLevelStateChanged(LevelState state) {
    if (state == LevelState::Standby) RestartTexts();
}

void LinkManager::RestartTexts() {
    // While the stat texts are suppressed, CanShowAuxiliaryFloatingText refuses the others too.
    // Weight left from before is dropped, so it is not added to the first change afterwards.
    statTexts_->Suppress();
    ClearWeightFloatingState();
}

void LinkManager::ResetGameplaySnapshotBaseline() {
    // An update that fails is only logged; the baseline is still taken from the numbers as they
    // stand.
    try {
        UpdateLinks();
    } catch (...) {
        GameLog::LogWarning("[ResetGameplaySnapshotBaseline] UpdateLinks failed: " +
                            ToError(std::current_exception()).Message());
    }
    const auto inspected =
        BuildUnitsToInspect(CollectUnits(dragonConnect, false), World().FindFirst<TowerWeapon>());
    statTexts_->StartFrom(statTexts_->CaptureGameplaySnapshots(inspected));
    GameLog::LogFormat("[LinkManager] Gameplay snapshot baseline reset with {0} units", inspected.size());
}

void LinkManager::RefreshGameplaySnapshotBaseline(std::span<SceneObject* const> objects) {
    const std::vector<Ref<SceneObject>> units(objects.begin(), objects.end());
    statTexts_->Rebaseline(statTexts_->CaptureGameplaySnapshots(units));
}

void LinkManager::UpdateWaitingStatTexts() {
    statTexts_->UpdateWaiting();
}

bool LinkManager::CanShowAuxiliaryFloatingText(const SceneObject* object, bool ignoreScope) const {
    // The test for life also turns null away, which the object->TryGet below relies on.
    if (!IsUnitAlive(object) || statTexts_->IsSuppressed() ||
        (auxiliaryTexts_->IsScopeOpen() && !ignoreScope))
        return false;
    if (SaveManager::IsRunBeingRestored()) return false;
    const auto* tower = object->TryGet<TowerBase>();
    return !tower || !tower->IsBasement();
}

void LinkManager::ShowAuxiliaryStatChange(SceneObject* object, const std::string& text, bool isBuff) {
    auto* texts = FloatingTextManager::TryGetExisting();
    if (text.empty() || !texts || !CanShowAuxiliaryFloatingText(object, false)) return;
    if (isBuff)
        texts->ShowStatBuffChange(object->Transform().Position(), text);
    else
        texts->ShowStatDebuffChange(object->Transform().Position(), text);
}

void LinkManager::BeginSuppressAuxiliaryFloatingText() {
    // Scopes nest, so each call needs its EndSuppressAuxiliaryFloatingText; until the last one,
    // mana and stat texts are dropped.
    auxiliaryTexts_->BeginScope();
}

void LinkManager::EndSuppressAuxiliaryFloatingText() {
    auxiliaryTexts_->EndScope();
}

void LinkManager::CapturePlacedUnitWeightBaseline(SceneObject* object) {
    // For a unit that comes to the board while a scope is open. BeginScope has not seen it, and
    // without a baseline EndScope would defer nothing for it.
    auxiliaryTexts_->CaptureAuxiliaryWeightBaseline(object);
}

void LinkManager::ClearWeightFloatingState() {
    auxiliaryTexts_->Clear();
}

std::int32_t LinkManager::GetTagEffectState(TowerBase* tower, std::int32_t applyIndex) {
    return tower && tower->TowerTags() ? tower->TowerTags()->GetEffectState(tower, applyIndex) : -2;
}

}  // namespace game
