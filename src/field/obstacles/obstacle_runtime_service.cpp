/*
 * Keeps one binding for each registered obstacle, keyed by the instance id of its object, and
 * passes ticks, level states and the end of combat on to them. Register and Release change that
 * map, then refresh the adjacency effects and the wave override, which are worked out from a copy
 * of all bindings. Questions about neighbours go to the adjacency service, owed items to the
 * reward service. The subscriptions are made on first need and dropped by Clear, after which the
 * service can fill up again; after Dispose it can't.
 */
#include "field/obstacles/obstacle_runtime_service.h"

#include "field/entities/obstacle_base.h"
#include "field/grid/grid_unit.h"
#include "field/obstacles/obstacle_adjacency_service.h"
#include "field/obstacles/obstacle_ids.h"
#include "field/obstacles/obstacle_placement_rules.h"
#include "field/obstacles/obstacle_runtime_binding.h"
#include "mechanics/links/link_manager.h"
#include "run/loop/level_manager.h"
#include "save/format/save_fields.h"
#include "save/save_manager.h"

namespace game {

// More than all boxes that fit on a board can owe.
constexpr std::int32_t kMostSavedShopRewards = 40;

REGISTER_SAVE_FIELDS({SaveField::Of<std::int32_t>("ObstaclePendingShopRewards", {.run = 60}, RunOnlyKeys)});

ObstacleRuntimeService::ObstacleRuntimeService(AttributeContributionService& attributeContributions,
                                               CursedVaultCurseService& curses)
    : cursedVaultCurses(curses),
      adjacency(
          std::make_unique<ObstacleAdjacencyService>(attributeContributions, [this] { RefreshAdjacency(); })),
      rewards(std::make_unique<ObstacleRewardService>()),
      waveOverride(std::make_unique<ObstacleWaveOverrideService>()) {}

// Defaulted here and not in the header, because the header only declares the classes behind the
// unique_ptrs and deleting them needs their full definitions.
ObstacleRuntimeService::~ObstacleRuntimeService() = default;

// Callers walk this copy because a behaviour may register or release obstacles while it is being
// called, which would change the map under the loop.
std::vector<ObstacleRuntimeService::Binding> ObstacleRuntimeService::CopyBindings() const {
    std::vector<Binding> copy;
    for (const auto& [id, binding] : bindings) copy.push_back(binding);
    return copy;
}

void ObstacleRuntimeService::EnsurePlantSubscriptions() {
    // The flag goes up before subscribing, so later calls return at once until Clear lowers it
    // again.
    if (disposed || std::exchange(subscribed, true)) return;
    if (auto* links = LinkManager::Instance())
        subscriptions_ += links->OnUpdateLinks.Subscribe(this, &ObstacleRuntimeService::RefreshAdjacency);
    if (auto* level = LevelManager::Instance())
        subscriptions_ += level->OnCombatEnd.Subscribe(this, &ObstacleRuntimeService::HandleCombatEnd);
    subscriptions_ +=
        LevelManager::OnSwitchLevelState.Subscribe(this, &ObstacleRuntimeService::HandleLevelState);
}

void ObstacleRuntimeService::Register(ObstacleBase* obstacle,
                                      const ObstacleRuntimeConfiguration& configuration) {
    if (disposed || !obstacle) return;
    // Registering an obstacle twice replaces its binding. Releasing the old one first disposes it
    // and keeps wineBucketCount right.
    Release(obstacle);
    EnsurePlantSubscriptions();
    const auto binding = std::make_shared<ObstacleRuntimeBinding>(*this, *rewards, cursedVaultCurses,
                                                                  *obstacle, configuration);
    // Stored before Initialize, so whatever Initialize sets off can already find the obstacle.
    bindings.InsertOrAssign(obstacle->Object().InstanceId(), binding);
    if (binding->Id() == ObstacleIds::kWineBucket) ++wineBucketCount;
    binding->Initialize();
    RefreshAdjacency();
    RefreshWaveOverride();
}

void ObstacleRuntimeService::Release(ObstacleBase* obstacle) {
    const Binding* found = disposed || !obstacle ? nullptr : bindings.Find(obstacle->Object().InstanceId());
    if (!found) return;
    // This copy keeps the binding alive once the map has let go of it. It leaves the map before
    // Dispose, so a lookup made during disposal no longer finds it.
    const Binding binding = *found;
    bindings.Remove(obstacle->Object().InstanceId());
    if (binding->Id() == ObstacleIds::kWineBucket) --wineBucketCount;
    binding->Dispose();
    RefreshAdjacency();
    RefreshWaveOverride();
}

void ObstacleRuntimeService::Tick(float deltaTime) {
    if (adjacency->IsRefreshOwed()) RefreshAdjacency();
    tickBuffer.clear();
    for (const auto& [id, binding] : bindings) tickBuffer.push_back(binding);
    // Goes by index and copies each pointer, because a tick may call Clear: that empties the
    // buffer, the size check then ends the loop, and the copy keeps the running binding alive.
    for (std::size_t i = 0; i < tickBuffer.size(); ++i)
        if (const Binding binding = tickBuffer[i]; !binding->Disposed()) binding->Tick(deltaTime);
}

void ObstacleRuntimeService::HandleLevelState(LevelState state) {
    if (disposed) return;
    // A continued shop has had its delivery; what is owed now is for the next one.
    if (state == LevelState::Shop && !SaveManager::IsRunBeingRestored()) rewards->DeliverPendingShopRewards();
    for (const Binding& binding : CopyBindings())
        if (!binding->Disposed()) binding->OnLevelState(state);
    RefreshWaveOverride();
}

void ObstacleRuntimeService::HandleCombatEnd() {
    if (disposed) return;
    // Copied before the fruit trees advance, so an obstacle that this step registers isn't told of
    // the end of a combat it wasn't in.
    const std::vector<Binding> before = CopyBindings();
    BiomeObstacleBehaviour::AdvanceLegacyFruitTrees();
    for (const Binding& binding : before)
        if (!binding->Disposed()) binding->OnCombatEnd();
}

void ObstacleRuntimeService::RefreshAdjacency() {
    if (!disposed) adjacency->Refresh(CopyBindings());
}

void ObstacleRuntimeService::RefreshWaveOverride() {
    if (!disposed) waveOverride->Refresh(CopyBindings());
}

std::vector<float> ObstacleRuntimeService::WaveDirections() const {
    return disposed ? std::vector<float>() : ObstacleWaveOverrideService::PullOf(CopyBindings()).angles;
}

bool ObstacleRuntimeService::HasUniversalTags(const SceneObject* unit) const {
    return adjacency->Biome().HasUniversalTags(unit);
}

bool ObstacleRuntimeService::HasSeekerTracking(const SceneObject* unit) const {
    return adjacency->Biome().HasSeekerTracking(unit);
}

bool ObstacleRuntimeService::ReduceIncomingDamage(const SceneObject* unit, DamageInfo& hit) const {
    return adjacency->Biome().ReduceIncomingDamage(unit, hit);
}

bool ObstacleRuntimeService::TryGetWineDamageRange(TowerBase* tower, std::int32_t& minimum,
                                                   std::int32_t& maximum) {
    // With no wine bucket registered, a null tower is passed instead of the real one.
    return adjacency->TryGetWineDamageRange(wineBucketCount > 0 ? tower : nullptr, bindings, minimum,
                                            maximum);
}

// Adds up the rewards of the live shafts beside the unit and pays once: shafts set to 3 and 2 give
// 5 coins at the unit's position. A negative reward counts as 0.
void ObstacleRuntimeService::NotifyItemDying(GridUnit* unit) {
    if (disposed || !unit) return;
    std::int32_t coins = 0;
    for (const GridUnit* neighbor : ObstaclePlacementRules::FindNeighbors(unit)) {
        const Binding* binding = bindings.Find(neighbor->Object().InstanceId());
        if (binding && (*binding)->IsLive(ObstacleIds::kMineShaft))
            coins =
                AddSaturating(coins, std::max(0, ToInt32((*binding)->Configuration().mineShaftCoinReward)));
    }
    ObstacleRewardService::GiveCoin(unit->Transform().Position(), coins);
}

void ObstacleRuntimeService::SetSilencePillarActive(bool isActive) {
    // A count and not a flag, so with two pillars active, switching one off leaves 1 and skills
    // stay blocked.
    if (!disposed) activeSilencePillarCount = std::max(0, activeSilencePillarCount + (isActive ? 1 : -1));
}

std::int32_t ObstacleRuntimeService::PendingShopRewards() const {
    return rewards->PendingShopRewards();
}

void ObstacleRuntimeService::RestorePendingShopRewards(std::int32_t count) {
    // The restored number replaces what was pending and isn't added to it.
    rewards->ClearPending();
    // A damaged number must not bury the shop for good.
    rewards->QueueShopRewards(std::min(count, kMostSavedShopRewards));
    // The box that owes them may have been the last obstacle.
    if (count > 0) EnsurePlantSubscriptions();
}

void ObstacleRuntimeService::Clear() {
    subscriptions_.Clear();
    subscribed = false;
    const std::vector<Binding> all = CopyBindings();
    // Emptied before the bindings are disposed, so a Release called from a disposal finds nothing
    // and returns.
    bindings.clear();
    tickBuffer.clear();
    // Failures are held back until ThrowIfFailed, so one failing disposal doesn't keep the rest
    // from being cleaned up.
    CombatCleanupBatch batch;
    for (const Binding& binding : all) batch.Dispose(binding);
    // Reset after the disposals, so whatever they did to the pillar count, it ends at 0.
    wineBucketCount = activeSilencePillarCount = 0;
    batch.Run([&] { adjacency->Clear(); });
    batch.Run([&] { waveOverride->Restore(); });
    rewards->ClearPending();
    batch.ThrowIfFailed();
}

void ObstacleRuntimeService::Dispose() {
    // The flag is set first, so refreshes and releases set off by Clear return early, and a second
    // Dispose does nothing.
    if (!std::exchange(disposed, true)) Clear();
}

}  // namespace game
