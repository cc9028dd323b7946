/*
 * Drives three kinds of enemy attack that need no target: pulsing an aura, summoning waves and
 * building a statue. Each class does its work in HandleAttackLogic, where the aura and the
 * summoner count time in steps of kStep and the engineer hands its waiting to a coroutine.
 * isAttacking_ is set anew there from the period, the pending summons or the running build. Aura
 * instances share one counter that deals out their ticks; the other state belongs to the single
 * strategy and is dropped by ResetRuntimeState.
 */
#include "field/enemies/attacks/support_attack_strategies.h"

#include "combat/statuses/status_runtime_service.h"
#include "engine/base/exact_math.h"
#include "engine/base/random.h"
#include "engine/base/scratch_list.h"
#include "engine/scene/process_hooks.h"
#include "field/enemies/enemy_base.h"
#include "field/enemies/enemy_world.h"
#include "field/enemies/movement/enemy_movement_controller.h"
#include "field/enemies/presentation/summoner_hero_summon_effect.h"
#include "field/grid/grid_map_manager.h"
#include "field/obstacles/obstacle_spawner.h"
#include "field/physics2d/light_body.h"
#include "field/physics2d/light_collider.h"
#include "field/physics2d/light_physics_system.h"
#include "presentation/effects/particle_manager.h"
#include "run/waves/spawn_manager.h"

#include <algorithm>
#include <limits>

namespace game {
namespace {

// The views point at string literals, so a pending summon can hold its id for as long as it waits
// without copying it.
constexpr std::string_view kDefaultSummonCandidateIds[] = {"Common", "Strong",   "Armor",    "Assassin",
                                                           "Archer", "Suicider", "Wizard",   "Priest",
                                                           "Mage",   "Knight",   "Engineer", "Rider"};

// A pulse waits for its bucket's tick, and statuses run out by frames, which may span several ticks.
constexpr float kAuraOverlapTicks = 2 * AuraAttackStrategy::AuraUpdateBucketCount;

// The bucket the next aura to be initialised will get. The hook sets it back to 0, so the dealing
// starts from the same place after a process reset.
std::int32_t nextAuraBucketIndex = 0;
REGISTER_HOOK(ProcessStage::Reset, "AuraAttackStrategy", [] { nextAuraBucketIndex = 0; });

void PlayBuildDust(const GridTile& tile) {
    if (ParticleManager* particles = ParticleManager::TryGetExisting())
        particles->PlayOneShot(ParticleEffectId::OnTowerPlace, tile.Transform().Position().XY());
}

// The rows and columns of the dragon are the ways in. A statue there would shut its own builder out, and with
// enough of them everybody.
bool IsLevelWithDragon(const GridMapManager& grid, Vector2Int cell) {
    const auto holdsDragon = [&](Vector2Int other) {
        const GridTile* tile = grid.GetTileByGridPos(other);
        return tile && tile->OccupantType() == GridUnitType::Basement;
    };
    for (int x = 0; x < grid.mapSize.x; ++x)
        if (holdsDragon({x, cell.y})) return true;
    for (int y = 0; y < grid.mapSize.y; ++y)
        if (holdsDragon({cell.x, y})) return true;
    return false;
}

// Whether somebody who is called there would stand on the ground, and not on an item or in a stone.
bool HasRoomToStand(Vector2 place) {
    // Without a physics system every place counts as free. Triggers and inactive colliders do not
    // take up room; one solid collider touching the circle is enough to refuse the place.
    constexpr float kRadius = 0.3f;
    LightPhysicsSystem* physics = LightPhysicsSystem::Instance();
    if (!physics) return true;
    physics->SynchronizeQueries();
    ScratchList<Ref<LightCollider2D>> found;
    physics->Queries().BeginBatch().OverlapCircle(
        place, kRadius, LayerMask{Layers::kGridUnit, Layers::kObstacle, Layers::kBase}, *found);
    return std::ranges::none_of(*found, [](const Ref<LightCollider2D>& collider) {
        return collider && collider->IsActiveAndEnabled() && !collider->IsTrigger();
    });
}

// Shows where a statue is about to stand.
Routine KeepRaisingDust(Ref<GridTile> tile, float duration) {
    constexpr float kPuffSeconds = 0.4f;
    // Puffs fall strictly inside the duration, since Build raises the dust for the start and the
    // finish itself. With 1 second they come at 0.4 and 0.8; with 0.4 or less there are none. The
    // tile is tested after each wait because it may be gone by then.
    for (float left = duration; left > kPuffSeconds; left -= kPuffSeconds) {
        co_await Delay(kPuffSeconds);
        if (tile) PlayBuildDust(*tile);
    }
}

}  // namespace

// ---- aura

void AuraAttackStrategy::Init(EnemyBase& owner, EnemyAttackController& controller,
                              DetectTargetCompBase* detector) {
    EnemyAttackStrategy::Init(owner, controller, detector);
    // Takes the current bucket and moves the counter on, wrapping at the count: 0, 1, 2, 3, then 0
    // again.
    auraBucketIndex_ = std::exchange(nextAuraBucketIndex, (nextAuraBucketIndex + 1) % AuraUpdateBucketCount);
}

void AuraAttackStrategy::ResetRuntimeState() {
    EnemyAttackStrategy::ResetRuntimeState();
    auraBucketIndex_ = 0;
}

void AuraAttackStrategy::HandleAttackLogic() {
    // A period of zero or less switches the aura off, and must return here: the loop below would
    // never end with it.
    const float period = Data().AuraDuration;
    isAttacking_ = period > 0;
    if (!isAttacking_) return;
    // Time is added before the bucket test, so ticks spent waiting are not lost. For bucket 0 and
    // a period of 10 ticks counted from tick 0, pulses fall on ticks 12, 20 and 32, which keeps
    // the average rate.
    attackTimer_ += kStep;
    if (EnemyWorld::FixedTickIndex() % AuraUpdateBucketCount != auraBucketIndex_) return;
    while (attackTimer_ >= period) {
        attackTimer_ -= period;
        ApplyAuraEffect();
    }
}

void AuraAttackStrategy::ApplyAuraEffect() {
    SpawnManager* spawner = SpawnManager::TryGetExisting();
    if (!spawner) return;
    ApplyEffectTo(*owner_);
    ScratchList<Ref<EnemyBase>> allies;
    spawner->GetEnemiesInRange(owner_->StandPoint(), owner_->Transform().Position(), Data().AuraRange,
                               *allies);
    // The owner has already had its pulse and may be in the list as well. Taking it out avoids a
    // second one and keeps the reported count right, where the 1 added stands for the owner.
    std::erase(*allies, owner_);
    for (const Ref<EnemyBase>& ally : allies)
        if (ally) ApplyEffectTo(*ally);
    NotifyAttackPerformed(&owner_->Object(), static_cast<std::int32_t>(allies->size()) + 1);
}

// A status lasts until the next pulse, however late that comes, so an ally that stays near keeps it.
void AuraAttackStrategy::ApplyEffectTo(EnemyBase& target) const {
    StatusRuntimeService* statuses = target.StatusRuntime();
    if (!statuses) return;
    const EnemyDataSO& data = Data();
    // The period plus 8 ticks. The regeneration call is the one that is given no duration.
    const float duration = data.AuraDuration + kAuraOverlapTicks * kStep;
    switch (data.AuraEffectType) {
        case EnemyAuraEffectType::None: break;
        case EnemyAuraEffectType::Regen:
            statuses->ApplyEnemyAuraRegeneration(&target, owner_.Get(), data.AuraAmount, data.AuraBonusType);
            break;
        case EnemyAuraEffectType::AttackBuff:
            statuses->ApplyEnemyAuraAttackBuff(&target, owner_.Get(), data.AuraAmount, data.AuraBonusType,
                                               duration);
            break;
        case EnemyAuraEffectType::DebuffImmune:
            statuses->ApplyEnemyAuraDebuffImmunity(&target, owner_.Get(), duration);
            break;
        case EnemyAuraEffectType::KnockbackImmune:
            statuses->ApplyEnemyAuraKnockbackImmunity(&target, owner_.Get(), duration);
            break;
    }
}

// ---- summons

void SummonAttackStrategy::ResetRuntimeState() {
    EnemyAttackStrategy::ResetRuntimeState();
    pendingSummonRequests_.clear();
}

// The time to the next wave counts from when the last one has fully appeared.
void SummonAttackStrategy::HandleAttackLogic() {
    ProcessPendingSummons();
    // The timer stands still while summons are pending, as the first condition cuts off the
    // addition. With an interval of 5 seconds and a slowest summon of 2, waves start about 7
    // seconds apart.
    if (pendingSummonRequests_.empty() && (attackTimer_ += kStep) >= Data().SummonInterval) {
        attackTimer_ -= Data().SummonInterval;
        ExecuteSummonWave();
    }
    isAttacking_ = !pendingSummonRequests_.empty();
}

void SummonAttackStrategy::ProcessPendingSummons() {
    SpawnManager* spawner = SpawnManager::TryGetExisting();
    if (!spawner) return;
    // Runs backwards so that erasing an entry does not shift those still to be visited. The second
    // bound matters if spawning shortens the list by other means, such as a reset.
    for (std::size_t i = pendingSummonRequests_.size(); i-- > 0 && i < pendingSummonRequests_.size();) {
        if ((pendingSummonRequests_[i].RemainingDelay -= kStep) > 0) continue;
        // Copied and erased before the spawn, so the list is already in order should SpawnEnemy
        // lead back into this strategy.
        const PendingSummonRequest request = pendingSummonRequests_[i];
        pendingSummonRequests_.erase(pendingSummonRequests_.begin() + static_cast<std::ptrdiff_t>(i));
        if (EnemyBase* summoned = spawner->SpawnEnemy(request.SummonId, request.SpawnPosition))
            summoned->SetIgnoreWaveClearRequirementKill(true);
    }
}

void SummonAttackStrategy::ExecuteSummonWave() {
    constexpr float kLeastSquaredOffset = 1e-4f;
    constexpr int kMostTries = 20;
    const auto* source = owner_->TryGet<SummonerHeroSummonEffectSource>();
    const SummonBand band = source ? source->Band() : SummonBand();
    // A wave has at least one summon, even when the data says zero or less.
    const std::int32_t count = std::max(1, Data().SummonCountPerWave);
    for (std::int32_t i = 0; i < count; ++i) {
        const std::string_view id = Random::Shared().Pick(kDefaultSummonCandidateIds);
        Vector2 offset = GetRandomPointInAnnulus(band.minRadius, band.maxRadius);
        const Vector3 here = owner_->Transform().Position();
        // Draws again up to 20 times while the place is taken. The last draw is used as it is, so
        // a crowded ring still yields its full count.
        for (int tries = 0; tries < kMostTries && !HasRoomToStand((here + offset).XY()); ++tries)
            offset = GetRandomPointInAnnulus(band.minRadius, band.maxRadius);
        const Vector3 position = here + offset;
        const float delay = Random::Shared().Range(band.minDelay, band.maxDelay);
        // The effect gets the same place and delay as the request, so the two match. An offset no
        // longer than 0.01 gives no usable direction, and the owner's facing stands in for it.
        if (source)
            source->PlaySummonEffect(
                position, offset.SquaredLength() > kLeastSquaredOffset ? offset : owner_->ForwardDirection(),
                delay);
        pendingSummonRequests_.push_back({id, position, delay});
    }
    // Reported when the wave is called, before its members appear.
    NotifyAttackPerformed(&owner_->Object(), count);
}

// Drawing the squared radius evenly makes equal areas equally likely. Between 1 and 3 the square
// runs from 1 to 9; its middle, 5, gives a radius of about 2.24, with half the ring's area on
// either side. A negative minimum becomes 0, and a maximum below the minimum is raised to it.
Vector2 SummonAttackStrategy::GetRandomPointInAnnulus(float minRadius, float maxRadius) {
    minRadius = std::max(0.0f, minRadius);
    maxRadius = std::max(maxRadius, minRadius);
    const float angle = Random::Shared().Range(0.0f, 2 * kPi);
    const float radius = std::sqrt(Random::Shared().Range(minRadius * minRadius, maxRadius * maxRadius));
    return Vector2{exact::Cos(angle), exact::Sin(angle)} * radius;
}

// ---- the engineer

void EngineerBuildAttackStrategy::ResetRuntimeState() {
    EnemyAttackStrategy::ResetRuntimeState();
    engineerHasBuiltStatue_ = engineerIsBuilding_ = false;
    // A build still waiting would otherwise finish after the reset and use up the new life's
    // statue.
    buildRoutine_.Stop();
}

void EngineerBuildAttackStrategy::HandleAttackLogic() {
    isAttacking_ = engineerIsBuilding_;
    if (engineerIsBuilding_ || engineerHasBuiltStatue_) return;
    GridTile* tile = TryFindEngineerBuildTile();
    if (!tile) return;
    // Set before the routine starts, because Build clears engineerIsBuilding_ itself. Motion
    // already under way is then cancelled so the engineer does not slide on while building.
    isAttacking_ = engineerIsBuilding_ = true;
    if (EnemyMovementController* movement = owner_->MovementController()) movement->ClearExternalMotion();
    if (LightBody2D* body = owner_->Rb()) body->SetLinearVelocity({});
    buildRoutine_ = owner_->StartRoutine(Build(tile, Data().BuildDuration));
}

// Searches the engineer's own cell and the eight around it for the nearest tile that is empty and
// not level with the dragon. On equal distance the first one scanned wins, that is the lower x,
// then the lower y. With null the caller simply tries again on a later tick.
GridTile* EngineerBuildAttackStrategy::TryFindEngineerBuildTile() const {
    const GridMapManager* grid = GridMapManager::TryGetExisting();
    if (!grid || !grid->gridTilesMap) return nullptr;
    const Vector2 position = owner_->Transform().Position().XY();
    Vector2Int cell;
    grid->TryWorldPosToGridPosNoClamp(position, cell);
    GridTile* nearest = nullptr;
    float least = std::numeric_limits<float>::max();
    for (int x = -1; x <= 1; ++x)
        for (int y = -1; y <= 1; ++y) {
            GridTile* tile = grid->GetTileByGridPos(cell + Vector2Int{x, y});
            if (!tile || tile->gridUnit || IsLevelWithDragon(*grid, cell + Vector2Int{x, y})) continue;
            const float distance = (tile->Transform().Position().XY() - position).SquaredLength();
            if (distance >= least) continue;
            least = distance;
            nearest = tile;
        }
    return nearest;
}

// When the tile refuses the statue, the engineer looks for another one in its next tick.
Routine EngineerBuildAttackStrategy::Build(Ref<GridTile> tile, float duration) {
    PlayBuildDust(*tile);
    // Started as a separate routine and not awaited, so the dust runs alongside the delay and adds
    // nothing to it.
    owner_->StartRoutine(KeepRaisingDust(tile, duration));
    if (duration > 0) co_await Delay(duration);
    // Cleared ahead of the checks so that every early exit frees the engineer.
    // engineerHasBuiltStatue_ is set only after a successful spawn, which is what leaves a failed
    // build open to another try.
    engineerIsBuilding_ = false;
    if (!CanContinueAttackRuntime() || !tile) co_return;
    auto* spawner = owner_->World().FindFirst<ObstacleSpawner>();
    if (!spawner || !spawner->TrySpawnObstacleOnTile(tile.Get(), std::string(DefaultBuildObstacleId)))
        co_return;
    engineerHasBuiltStatue_ = true;
    NotifyAttackPerformed(&tile->Object(), 1);
    PlayBuildDust(*tile);
}

}  // namespace game
