/*
 * Runs what a single obstacle does over time: it answers damage and death with rewards or curses,
 * sends ghosts in night combat and spreads spores after a fight. Bindings share one reward
 * service, where shop rewards wait until they are delivered. A second service bends the directions
 * of a day wave towards live utopias and puts the original wave back afterwards.
 */
#include "field/obstacles/obstacle_runtime_binding.h"

#include "economy/coin_manager.h"
#include "economy/shop_controller.h"
#include "economy/shop_item_pool.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_grid_unit.h"
#include "economy/storage_box_item.h"
#include "engine/base/exact_math.h"
#include "engine/base/random.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/obstacle_base.h"
#include "field/grid/grid_map_manager.h"
#include "field/obstacles/cursed_vault_curse_service.h"
#include "field/obstacles/obstacle_ids.h"
#include "field/obstacles/obstacle_runtime_service.h"
#include "field/obstacles/obstacle_spawner.h"
#include "field/obstacles/obstacle_worm_movement.h"
#include "presentation/effects/particle_manager.h"
#include "presentation/floating_text/floating_text_manager.h"
#include "run/loop/level_manager.h"
#include "run/modes/survivor_weapon_slot.h"
#include "run/waves/spawn_manager.h"
#include "run/waves/wave_manager.h"

namespace game {
namespace {

constexpr std::string_view kGhostId = "GhostEnemy";
// Seconds into the combat until the first ghost, and from the first to the last.
constexpr float kFirstGhostDelay = 3, kGhostSpan = 10;
constexpr float kGhostScatter = 1.5f;
// After so many rounds a tomb stone calls as many ghosts again.
constexpr std::int32_t kRoundsPerGhostStep = 3;
// Degrees by which enemies stray from a utopia's direction.
constexpr float kUtopiaScatter = 18;

// A negative setting counts as 0, so no reward or number of ghosts falls below nothing.
std::int32_t CountOf(float value) {
    return std::max(0, ToInt32(value));
}

WaveManager* TryGetWaves() {
    const LevelManager* level = LevelManager::TryGetExisting();
    return level ? level->WaveManager() : nullptr;
}

}  // namespace

void ObstacleRewardService::QueueShopRewards(std::int32_t count) {
    pendingShopRewards = AddSaturating(pendingShopRewards, std::max(0, count));
}

void ObstacleRewardService::DeliverPendingShopRewards() {
    // The count is reset before the first drop, so a reward queued during delivery is kept for the
    // next one.
    for (std::int32_t left = std::exchange(pendingShopRewards, 0); left > 0; --left) DropReward(false);
}

void ObstacleRewardService::DropReward(bool isRare) {
    StorageBoxController* box = StorageBoxController::TryGetExisting();
    const ShopController* shop = ShopController::TryGetExisting();
    // Without a shop that has a pool, the pool is looked for in the world itself.
    ShopItemPool* pool =
        shop && shop->ItemPool() ? shop->ItemPool() : World::Current().FindFirst<ShopItemPool>();
    if (!box || !pool) return;
    std::string id =
        isRare ? pool->GetRandomLockedSafeRewardID() : pool->GetRandomSellableGeneIDByCurrentRules();
    // The picks of a pure run may have nothing of that kind, and yet the box isn't empty.
    for (const EItemRarity rarity : {EItemRarity::Rank2, EItemRarity::Rank1, EItemRarity::Rank3})
        if (id.empty()) id = pool->GetRandomSellableItemIDByExactRarity(rarity);
    StorageBoxItem* item = id.empty() ? nullptr : box->StoreNew(id);
    if (!item) return;
    box->SetStorageBoxOnSpawnPoint(item->GridUnit());
    item->ApplyPopForce();
}

void ObstacleRewardService::GiveCoin(Vector3 position, std::int32_t amount) {
    if (auto* coins = CoinManager::TryGetExisting(); coins && amount > 0)
        coins->GetCoinWithAnimation(position, amount);
}

ObstacleRuntimeBinding::ObstacleRuntimeBinding(ObstacleRuntimeService& service,
                                               ObstacleRewardService& rewardService,
                                               CursedVaultCurseService& curses, ObstacleBase& obstacle,
                                               const ObstacleRuntimeConfiguration& values)
    : owner(service),
      rewards(rewardService),
      cursedVaultCurses(curses),
      obstacle_(obstacle),
      configuration(values) {}

ObstacleBase* ObstacleRuntimeBinding::Obstacle() const {
    return obstacle_.Get();
}

// Tests kind and life together, so a rule can ask it of any binding, and a disposed one never
// passes.
bool ObstacleRuntimeBinding::IsLive(std::string_view id) const {
    // One that has been cleared away is still there until the frame ends, and must give nothing any more.
    return Id() == id && !isDisposed_ && obstacle_ && !obstacle_->IsDead() && !obstacle_->Object().IsDoomed();
}

// Must run before Tick, OnLevelState and OnCombatEnd, which use the biome behaviour made here
// without a check.
void ObstacleRuntimeBinding::Initialize() {
    subscriptions_ +=
        obstacle_->OnCombatDamageResolving.Subscribe(this, &ObstacleRuntimeBinding::HandleDamageResolving);
    subscriptions_ += obstacle_->OnUnitDead.Subscribe(this, &ObstacleRuntimeBinding::HandleDead);
    biome = std::make_unique<BiomeObstacleBehaviour>(*obstacle_, Id(), configuration.biome);
    if (Id() == ObstacleIds::kSilencePillar) owner.SetSilencePillarActive(true);
    if (Id() == ObstacleIds::kCursedVault) cursedVaultCurses.EnsureRegistered();
}

void ObstacleRuntimeBinding::Dispose() {
    // A second call does nothing, so the silence pillar is reported as gone only once for each
    // binding.
    if (std::exchange(isDisposed_, true)) return;
    subscriptions_.Clear();
    if (Id() == ObstacleIds::kSilencePillar) owner.SetSilencePillarActive(false);
    if (biome) biome->Dispose();
}

void ObstacleRuntimeBinding::Tick(float deltaTime) {
    biome->Tick(deltaTime);
    SpawnDueGhosts(deltaTime);
}

void ObstacleRuntimeBinding::OnLevelState(LevelState state) {
    // Ghosts still due are dropped at every change of state, and only a new combat plans more.
    ghostRemaining = 0;
    if (state == LevelState::Combat && Id() == ObstacleIds::kTombStone) PlanGhosts();
    // TryBeginShopRound is asked only in the shop state, and when it refuses, neither the worm's
    // move nor the shop behaviour runs.
    if (state != LevelState::Shop || !biome->TryBeginShopRound()) return;
    if (Id() == ObstacleIds::kWorm) ObstacleWormMovement(*obstacle_).Move();
    biome->OnShop();
}

void ObstacleRuntimeBinding::OnCombatEnd() {
    biome->OnCombatEnd();
    if (Id() == ObstacleIds::kCreepSpore) Grow();
}

void ObstacleRuntimeBinding::PlanGhosts() {
    const WaveManager* waves = TryGetWaves();
    SpawnManager* spawner = SpawnManager::TryGetExisting();
    // Ghosts come only at night; by day the count stays at 0 and SpawnDueGhosts has nothing to do.
    if (!waves || !spawner || !waves->CurrentWaveData() || !waves->CurrentWaveData()->Night()) return;
    // Whole-number division: round indices 0 to 2 give a factor of 1, 3 to 5 give 2, and 7 gives
    // 3.
    const std::int32_t factor = waves->CurrentWaveData()->RoundIndex() / kRoundsPerGhostStep + 1;
    const std::int32_t least = CountOf(configuration.tombStoneGhostMinimum);
    // A maximum below the minimum is raised to it, so the range for the draw is never reversed.
    const std::int32_t most = std::max(least, CountOf(configuration.tombStoneGhostMaximum));
    ghostRemaining =
        Random::Shared().RangeInclusive(MultiplySaturating(least, factor), MultiplySaturating(most, factor));
    ghostTimer = kFirstGhostDelay;
    // Six ghosts leave five gaps of 2 seconds, so they come 3, 5, 7, 9, 11 and 13 seconds into the
    // combat. A single ghost has no gap, and the division by 0 is avoided.
    ghostInterval = ghostRemaining > 1 ? kGhostSpan / static_cast<float>(ghostRemaining - 1) : 0;
    spawner->PrewarmEnemy(kGhostId, ghostRemaining);
}

void ObstacleRuntimeBinding::SpawnDueGhosts(float deltaTime) {
    SpawnManager* spawner = SpawnManager::TryGetExisting();
    if (ghostRemaining < 1 || !spawner || !IsLive(ObstacleIds::kTombStone)) return;
    // Adding the interval, instead of starting the timer anew, carries over the time by which a
    // frame was late. A long frame may send several ghosts at once.
    for (ghostTimer -= deltaTime; ghostRemaining > 0 && ghostTimer <= 0; ghostTimer += ghostInterval) {
        // Counted before the attempt, so a ghost that can't be spawned isn't tried again.
        --ghostRemaining;
        const Vector3 at =
            obstacle_->Transform().Position() + Random::Shared().InsideUnitCircle() * kGhostScatter;
        if (EnemyBase* ghost = spawner->SpawnEnemy(kGhostId, at))
            ghost->SetIgnoreWaveClearRequirementKill(true);
    }
}

// Adds at most one spore, on a free tile next to this one. The shuffle makes the direction random,
// and a tile that the spawner refuses leads to the next.
void ObstacleRuntimeBinding::Grow() {
    const GridMapManager* board = GridMapManager::TryGetExisting();
    auto* spawner = World::Current().FindFirst<ObstacleSpawner>();
    if (!board || !spawner || !IsLive(ObstacleIds::kCreepSpore)) return;
    const Vector2Int cell = board->WorldPosToGridPos(obstacle_->Transform().Position().XY());
    std::vector<GridTile*> free;
    for (const Vector2Int step : ObstacleSpawner::CardinalNeighborOffsets)
        if (GridTile* tile = board->GetTileByGridPos(cell + step); tile && !tile->gridUnit)
            free.push_back(tile);
    Random::Shared().Shuffle(free);
    for (GridTile* tile : free)
        if (spawner->TrySpawnObstacleOnTile(tile, ObstacleIds::kCreepSpore)) return;
}

void ObstacleRuntimeBinding::GiveCoin(std::int32_t amount) const {
    ObstacleRewardService::GiveCoin(obstacle_->Transform().Position(), amount);
}

void ObstacleRuntimeBinding::HandleDamageResolving(DamageInfo& hit) {
    // What the princess's gun does isn't cut to its share yet.
    const std::int32_t dealt = SurvivorWeaponSlot::IsHeld(hit.sourceObj.Get())
                                   ? SurvivorWeaponSlot::ResolveObstacleDamage(hit.damage)
                                   : hit.damage;
    // Damage beyond the remaining health is cut off, so a final blow of 500 on 20 health counts as
    // 20.
    const std::int32_t hp = obstacle_->Hp(), damage = Clamp(dealt, 0, hp);
    if (Id() == ObstacleIds::kGoldMine && !halfRewardGranted) {
        const std::int32_t half = obstacle_->MaxHp() / 2;
        // Only the hit that crosses the half counts. With 100 health at most, a hit from 50 to 49
        // pays, while a mine that is already below 50 when a run is continued doesn't pay again.
        halfRewardGranted = hp >= half && hp - damage < half;
        if (halfRewardGranted) GiveCoin(CountOf(configuration.goldMineCoinReward) / 2);
    } else if (Id() == ObstacleIds::kLockedSafe) {
        // At least 1, because the damage is divided by it below.
        const std::int32_t step = std::max(1, CountOf(configuration.lockedSafeDamageThreshold));
        // A continued run knows only the safe's health.
        const std::int32_t before = std::max(accumulatedDamage, obstacle_->MaxHp() - hp);
        accumulatedDamage = AddSaturating(before, damage);
        // Counts the thresholds passed by this hit. With a step of 100, going from 170 to 220
        // gives 2 - 1 = 1 trigger, and the 20 left over count towards the next.
        const std::int32_t triggers = accumulatedDamage / step - before / step;
        GiveCoin(MultiplySaturating(CountOf(configuration.lockedSafeCoinPerTrigger), triggers));
        if (auto* particles = ParticleManager::TryGetExisting())
            for (std::int32_t i = 0; i < triggers; ++i)
                particles->PlayOneShot(ParticleEffectId::OnLockedSafeDestroy,
                                       obstacle_->Transform().Position().XY());
    }
}

void ObstacleRuntimeBinding::HandleDead() {
    // Release may let go of the owner's reference, so this one keeps the binding alive until the
    // method ends.
    const std::shared_ptr<ObstacleRuntimeBinding> keepAlive = shared_from_this();
    // The other half was due when the health fell below half. One blow that breaks a full mine
    // pays both, one after the other.
    if (Id() == ObstacleIds::kGoldMine) GiveCoin(CountOf(configuration.goldMineCoinReward) / 2);
    if (Id() == ObstacleIds::kLockedSafe) ObstacleRewardService::DropRareReward();
    // These rewards wait in the service, whereas the safe's rare reward drops at once.
    if (Id() == ObstacleIds::kLegacyBox)
        rewards.QueueShopRewards(CountOf(configuration.legacyBoxRewardCount));
    if (Id() == ObstacleIds::kCursedVault) {
        GiveCoin(CountOf(configuration.cursedVaultCoinReward));
        // What the record calls a duration is the factor on the enemies' health.
        cursedVaultCurses.QueueCurse(CountOf(configuration.cursedVaultCurseCount),
                                     configuration.cursedVaultCurseDuration);
        // The coins are seen. Of the price, the coming fights show nothing but enemies that don't fall.
        if (auto* texts = FloatingTextManager::TryGetExisting())
            texts->ShowItemActionFailure(obstacle_->Transform().Position(), "VaultCursed");
    }
    // Comes last, because the rewards above still need the obstacle's position.
    owner.Release(obstacle_.Get());
}

ObstacleWaveOverrideService::Pull ObstacleWaveOverrideService::PullOf(
    std::span<const std::shared_ptr<ObstacleRuntimeBinding>> bindings) {
    Pull pull;
    const WaveManager* waves = TryGetWaves();
    // Night waves are left as they are, and so are waves without data: the empty pull has a share
    // of 0.
    if (!waves || !waves->CurrentWaveData() || waves->CurrentWaveData()->Night()) return pull;
    for (const auto& binding : bindings) {
        if (!binding->IsLive(ObstacleIds::kUtopia)) continue;
        const Vector2 way =
            (binding->Obstacle()->Transform().Position() - waves->Transform().Position()).XY();
        // A utopia on the wave centre itself points nowhere and is passed over.
        if (way.SquaredLength() <= 0.0001f) continue;
        // Atan2 gives angles from -180 to 180 degrees, and Repeat brings them into one turn: -90
        // becomes 270.
        pull.angles.push_back(Repeat(exact::Atan2(way.y, way.x) * kRadiansToDegrees, 360));
        // The strongest utopia sets the share; further ones add directions but no strength.
        pull.share = std::max(pull.share, Clamp01(binding->Configuration().utopiaBiasPercent * 0.01f));
    }
    return pull;
}

void ObstacleWaveOverrideService::Refresh(std::span<const std::shared_ptr<ObstacleRuntimeBinding>> bindings) {
    // Must come first, or a wave that is already bent would be taken for the original and bent
    // again.
    Restore();
    if (LevelManager::CurrentState() != LevelState::Combat) return;
    const auto [angles, bias] = PullOf(bindings);
    // A share above 0 also proves that there is at least one angle and that the wave manager has
    // data, so neither is checked again below.
    if (bias <= 0) return;

    WaveManager* waves = TryGetWaves();
    originalWave = waves->CurrentWaveData();
    // A wave's directions are weighed, and several may weigh more than 1 together.
    float weight = 0;
    for (const DistributionData& direction : originalWave->DistributionList())
        weight += direction.Probability;
    // With a total weight of 1, a bias of 0.6 and two utopias, each utopia gets 0.3, and the old
    // directions keep 0.4 between them.
    const float share = std::max(weight, 1.0f) * bias / static_cast<float>(angles.size());
    RoundRuntimeDataSnapshot bent = originalWave->CreateSnapshot();
    bent.DistributionList.clear();
    // At a full bias the old directions would weigh 0, so they are left out.
    if (bias < 1)
        for (const DistributionData& direction : originalWave->DistributionList())
            bent.DistributionList.push_back({.Position = waves->GetWaveProcessedPosition(direction),
                                             .Scatter = direction.Scatter,
                                             .Probability = direction.Probability * (1 - bias)});
    for (const float angle : angles)
        bent.DistributionList.push_back({.Position = angle, .Scatter = kUtopiaScatter, .Probability = share});
    overriddenWave = RoundRuntimeData::FromSnapshot(bent);
    waves->ExchangeWaveData(overriddenWave);
}

void ObstacleWaveOverrideService::Restore() {
    // Both pointers are emptied whatever happens next, so a second call changes nothing.
    const RoundRuntimeDataPtr original = std::exchange(originalWave, nullptr);
    const RoundRuntimeDataPtr overridden = std::exchange(overriddenWave, nullptr);
    // The original goes back only while the bent wave is still the current one. If another wave
    // has taken its place, that one stays.
    if (WaveManager* waves = TryGetWaves(); overridden && waves && waves->CurrentWaveData() == overridden)
        waves->ExchangeWaveData(original);
}

}  // namespace game
