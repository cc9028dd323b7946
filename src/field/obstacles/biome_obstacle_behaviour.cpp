/*
 * Gives each kind of map obstacle its own effect, chosen by comparing `id`: some act in combat
 * through Tick, some in the shop, some when combat ends. Tick works only while the obstacle stands
 * and combat lasts, and `clock` moves only there, so cooldowns stand still outside combat.
 * TryBeginShopRound and OnCombatEnd compare round marks kept on the obstacle, so that a repeated
 * call in one round is refused. A player's root has this object as its source and is given up
 * through ReleasePlayerRoot. The rest finds free tiles and puts fruit or a successor obstacle on
 * them.
 */
#include "field/obstacles/biome_obstacle_behaviour.h"

#include "combat/statuses/frozen_effect_service.h"
#include "combat/unit_state/state/unit_state.h"
#include "core/language/localization_kit.h"
#include "engine/base/exact_math.h"
#include "engine/base/ordered_set.h"
#include "engine/base/random.h"
#include "engine/base/scratch_list.h"
#include "engine/content/assets.h"
#include "field/bullets/bullet_collision_relays.h"
#include "field/bullets/bullet_effect_manager.h"
#include "field/bullets/bullet_runtime.h"
#include "field/bullets/bullet_world_driver.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/gene_base.h"
#include "field/entities/obstacle_base.h"
#include "field/entities/obstacle_emergence_presentation.h"
#include "field/entities/player_controller.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit_manager.h"
#include "field/obstacles/obstacle_ids.h"
#include "field/obstacles/obstacle_placement_rules.h"
#include "field/obstacles/obstacle_runtime_service.h"
#include "field/obstacles/obstacle_spawner.h"
#include "field/physics2d/light_composite_collider.h"
#include "field/physics2d/light_physics_system.h"
#include "mechanics/links/link_manager.h"
#include "presentation/floating_text/floating_text_manager.h"
#include "run/loop/level_manager.h"
#include "run/waves/spawn_manager.h"
#include "save/save_manager.h"

#include <cmath>

namespace game {
namespace {

constexpr std::string_view kFreezeWaveTemplate = "Prefabs/Effect/BulletRuntime/FX_Bullet_FrozenForcewave";
constexpr std::string_view kFruitId = "P_RedFruit", kFruitTreeId = "P_RedFruitTree";
const NoteKey kLastGrowthRoundKey("ObstaclePlant.LastGrowthRound");
// All in seconds.
constexpr float kLeastPulseInterval = 0.05f, kRootCheckInterval = 0.1f, kLeastRootCooldown = 0.1f;
constexpr float kFrozenMassFactor = 2;
constexpr float kFreezeWaveDepth = 0.2f;
constexpr float kRootNoticeLift = 0.35f;
// Nearer than this a shot has no direction toward the vein.
constexpr float kLeastMagneticDistance = 0.05f;

GridTile* OriginTileOf(const GridUnit& unit) {
    const GridMapManager* board = GridMapManager::TryGetExisting();
    return board ? board->GetTileByWorldPos(unit.CellsGroup()->Pivot()) : nullptr;
}

}  // namespace

BiomeObstacleBehaviour::BiomeObstacleBehaviour(ObstacleBase& host, std::string contentId,
                                               const BiomeObstacleConfiguration& values)
    : obstacle(host), id(std::move(contentId)), config(values) {
    timer = id == ObstacleIds::kSnowman ? config.freezeInterval : config.healInterval;
    if (id == ObstacleIds::kMirrorCrystal) BecomeMirror();
}

void BiomeObstacleBehaviour::BecomeMirror() {
    SceneObject& object = obstacle->Object();
    mirror = object.GetOrAdd<ShadePlateCollisionRelay>();
    mirror->Initialize(config.reflectionBonus, ShadePlateCollisionRelay::kWithoutEnd, false);
    mirrorBulletProxy = MirrorCrystalBulletProxy::AttachTo(&object);
    constexpr LayerMask kShots{Layers::kBullet, Layers::kPlayerBullet};
    // Shots are added to what each collider already meets; replacing the mask would end its other
    // collisions.
    for (LightCompositeCollider2D* collider : object.GetAllBelow<LightCompositeCollider2D>(true))
        collider->SetCollisionMask(LayerMask(collider->CollisionMask().bits | kShots.bits));
}

void BiomeObstacleBehaviour::Dispose() {
    // This goes first, so that Tick and the round effects stop here. The notice uses the stored
    // position, not the obstacle. A second call finds no root and no proxy left to release.
    disposed = true;
    ReleasePlayerRoot(true);
    if (mirrorBulletProxy) mirrorBulletProxy->Release();
    mirrorBulletProxy = nullptr;
    if (mirror) mirror->SetEnabled(false);
}

bool BiomeObstacleBehaviour::IsStanding() const {
    return !disposed && obstacle && !obstacle->IsDead();
}

Vector2 BiomeObstacleBehaviour::Center() const {
    return obstacle->Transform().Position().XY();
}

void BiomeObstacleBehaviour::Tick(float deltaTime) {
    if (!IsStanding() || deltaTime <= 0 || !LevelManager::IsInCombat()) return;
    // A root that ran out on its own is noticed here, so that the player still gets the release
    // notice and `rootedPlayer` is emptied.
    if (rootedPlayer && !rootedPlayer->HasMovementRoot(this)) ReleasePlayerRoot(true);
    clock += deltaTime;
    if (id == ObstacleIds::kMagneticVein) {
        BendProjectiles(deltaTime);
    } else if (id == ObstacleIds::kVineThicket && (timer -= deltaTime) <= 0) {
        timer = kRootCheckInterval;
        RootNearby();
    } else if (id == ObstacleIds::kSnowman && IsPulseDue(deltaTime, config.freezeInterval)) {
        FreezeNearby();
        PlaySnowmanFreezeEffect();
    } else if (id == ObstacleIds::kUniversalClay && IsPulseDue(deltaTime, config.healInterval)) {
        HealNeighbors();
    }
}

// Adds the interval to what is left instead of starting afresh, so the rhythm holds with uneven
// frames: with interval 2, 0.1 left and a frame of 0.3, the timer falls to -0.2 and goes on from
// 1.8. After a long frame the overdue pulses come one per tick. The least interval matters for a
// setting of 0, which would otherwise leave the timer at or below 0 and pulse on every tick.
bool BiomeObstacleBehaviour::IsPulseDue(float deltaTime, float interval) {
    timer -= deltaTime;
    if (timer > 0) return false;
    timer += std::max(kLeastPulseInterval, interval);
    return true;
}

void BiomeObstacleBehaviour::BendProjectiles(float deltaTime) const {
    const BulletWorldDriver* driver = BulletWorldDriver::Instance();
    if (!driver) return;
    const Vector2 center = Center();
    for (BulletRuntime* bullet : driver->ActiveBullets()) {
        if (!bullet || !bullet->Active || bullet->Identity.Kind != BulletKind::Projectile) continue;
        const Vector2 way = center - bullet->Motion.Position;
        const float distance = way.Length();
        // A radius of 0 ends here too, since no distance above 0.05 lies within it, so the
        // division below never has a zero divisor.
        if (distance <= kLeastMagneticDistance || distance > config.magneticRadius) continue;
        // The pull falls evenly from nearly full at the vein to 0 at the edge. With radius 4,
        // force 2 and a step of 0.1, a shot at distance 1 gets 0.75 * 2 * 0.1 = 0.15 toward the
        // centre, so direction (1, 0) with the vein straight above becomes (1, 0.15) before it is
        // normalized.
        const float pull = (1 - distance / config.magneticRadius) * config.magneticForce * deltaTime;
        const Vector2 bent = bullet->Motion.Direction + way / distance * pull;
        // Pull and direction can cancel out, and so short a vector gives no usable direction; the
        // shot then keeps its old one.
        if (bent.SquaredLength() < 0.0001f) continue;
        bullet->Motion.Direction = bent.Normalized();
        if (bullet->HasFlag(BulletFlags::RotateToVelocity))
            bullet->Visual.Rotation = exact::Atan2(bent.y, bent.x) * kRadiansToDegrees;
    }
}

void BiomeObstacleBehaviour::FreezeNearby() const {
    LightPhysicsSystem* physics = LightPhysicsSystem::Instance();
    if (!physics || config.freezeRadius <= 0) return;
    const ScratchList<Ref<LightCollider2D>> hits;
    physics->Queries().OverlapCircle(Center(), config.freezeRadius, LayerMask{Layers::kEnemy}, *hits);
    // An enemy with several colliders in the circle is frozen once. Colliders with no EnemyBase
    // above them add a null, which the loop below skips.
    OrderedSet<Ref<EnemyBase>> enemies;
    for (const Ref<LightCollider2D>& hit : hits) enemies.Add(hit->Object().TryGetAbove<EnemyBase>());
    for (const Ref<EnemyBase>& enemy : enemies) {
        if (!enemy || enemy->IsDead() || !enemy->FrozenEffects()) continue;
        bool wasApplied = false;
        enemy->FrozenEffects()->TryApply(enemy.Get(), nullptr, &obstacle->Object(), config.freezeDuration,
                                         kFrozenMassFactor, false, wasApplied);
    }
}

void BiomeObstacleBehaviour::PlaySnowmanFreezeEffect() const {
    BulletEffectManager* effects = BulletEffectManager::Instance();
    const Ref<SceneObject> wave = Load<SceneObject>(kFreezeWaveTemplate);
    if (!effects || !wave || config.freezeRadius <= 0) return;
    BulletVisualEffectRequest request;
    request.Config.Enabled = true;
    request.Config.ObjectTemplate = wave;
    request.Config.PositionMode = BulletEffectPositionMode::AreaCenter;
    request.Config.ScaleMode = BulletEffectScaleMode::AreaRadius;
    request.BulletPosition = Vector3(Center(), kFreezeWaveDepth);
    request.RootScale = Vector3::One() * config.freezeRadius;
    request.WorldZ = kFreezeWaveDepth;
    effects->Play(request);
}

void BiomeObstacleBehaviour::HealNeighbors() const {
    for (const GridUnit* unit : ObstaclePlacementRules::FindNeighbors(obstacle->gridUnit.Get())) {
        auto* item = unit->TryGet<FieldItem>();
        if (!item || item->IsDead() || item->Hp() >= item->MaxHp()) continue;
        if (auto* tower = unit->TryGet<TowerBase>())
            tower->RecoverHp(config.healing, false);
        else
            item->RecoverHp(config.healing);
    }
}

void BiomeObstacleBehaviour::RootNearby() {
    PlayerController* player = PlayerController::MainPlayer();
    if (config.rootDuration <= 0 || !player || clock < nextPlayerRoot) return;
    if (Distance(player->TouchCenter(), Center()) > ResolveRootTriggerRadius(config.rootRadius)) return;
    if (rootedPlayer != player) ReleasePlayerRoot(true);
    // Read before the root is applied, since afterwards a fresh root and a renewed one look alike,
    // and only a fresh one gets a notice.
    const bool wasRooted = player->HasMovementRoot(this);
    rootedPlayer = player;
    rootNoticePosition = Center() + Vector2{0, kRootNoticeLift};
    player->ApplyMovementRoot(config.rootDuration, this);
    if (!wasRooted && player->HasMovementRoot(this)) ShowRootNotice(false);
    // Counted from the start of the root, not from its end: duration 2 and cooldown 5 leave 3
    // seconds free. It is spent even if the root did not take hold.
    nextPlayerRoot = clock + std::max(config.rootCooldown, kLeastRootCooldown);
}

void BiomeObstacleBehaviour::ReleasePlayerRoot(bool showNotice) {
    // Emptied first, so that a repeated call neither removes nor announces the root again.
    const Ref<PlayerController> player = std::exchange(rootedPlayer, nullptr);
    if (!player) return;
    player->RemoveMovementRoot(this);
    if (showNotice) ShowRootNotice(true);
}

void BiomeObstacleBehaviour::ShowRootNotice(bool isReleased) const {
    FloatingTextManager* texts = FloatingTextManager::TryGetExisting();
    if (!texts || !LevelManager::IsInCombat()) return;
    const std::string text = LocalizationKit::GetLocalizedText(
        "FloatingText", isReleased ? "MovementRootReleased" : "MovementRoot");
    if (isReleased)
        texts->ShowStatBuffChange(rootNoticePosition, text);
    else
        texts->ShowStatDebuffChange(rootNoticePosition, text);
}

bool BiomeObstacleBehaviour::TryBeginShopRound() {
    const LevelManager* level = LevelManager::TryGetExisting();
    if (!IsStanding() || !level || SaveManager::IsRunBeingRestored() || level->Round() <= 0) return false;
    // The round is marked even when the skip flag then refuses it, and the flag is used up: an
    // obstacle that hatched before the shop of round 5 is refused there and passes in round 6. The
    // tests above touch neither mark, so failing them costs no turn.
    if (std::exchange(obstacle->LastShopEffectRound, level->Round()) == level->Round()) return false;
    return !std::exchange(obstacle->SkipNextShopEffect, false);
}

void BiomeObstacleBehaviour::OnShop() {
    auto* spawner = World::Current().FindFirst<ObstacleSpawner>();
    if (id != ObstacleIds::kFrostfiendStone || !spawner) return;
    for (std::int32_t i = 0; i < config.snowballCount; ++i)
        if (!spawner->TrySpawnObstacleOnTile(FindEmptyTile(nullptr), ObstacleIds::kSnowBall)) return;
}

void BiomeObstacleBehaviour::OnCombatEnd() {
    // Done before the checks below, so that an obstacle that has died doesn't keep its hold on the
    // player.
    ReleasePlayerRoot(false);
    const LevelManager* level = LevelManager::TryGetExisting();
    if (!IsStanding() || !level || std::exchange(obstacle->LastGrowthRound, level->Round()) == level->Round())
        return;
    if (id == ObstacleIds::kRedFruitBush) SpawnFruit(obstacle->gridUnit.Get(), config.fruitCount);
    // With hatchRounds 2 the first combat end counts 1 and the second hatches. If no worm could be
    // placed, the count stays and, being at least 2, leads to another try next round.
    if (id == ObstacleIds::kWormEggs && ++obstacle->GrowthRounds >= config.hatchRounds)
        ReplaceObstacle(ObstacleIds::kWorm);
}

void BiomeObstacleBehaviour::ReplaceObstacle(std::string_view replacementId) {
    auto* spawner = World::Current().FindFirst<ObstacleSpawner>();
    GridUnitManager* units = GridUnitManager::TryGetExisting();
    GridUnit* unit = obstacle->gridUnit.Get();
    GridTile* tile = unit ? OriginTileOf(*unit) : nullptr;
    if (!spawner || !units || !tile) return;
    // The old unit must leave the tile before the new one can take it, and it goes back if the
    // spawn fails. What may be missing was checked earlier, so a return up there changes nothing.
    units->UnregisterUnitFromGridTile(unit);
    if (!spawner->TrySpawnObstacleOnTile(tile, replacementId)) return units->RegisterUnitToGridTile(unit);
    tile->gridUnit->Get<ObstacleBase>().SkipNextShopEffect = true;
    if (ObstacleRuntimeService* service = obstacle->Obstacles()) service->Release(obstacle.Get());
    World::Current().Destroy(obstacle->Object());
    LinkManager::UpdateBoardLinks();
}

// Without a unit any empty tile will do. With one, only the four side neighbours of its pivot
// count: from (3, 3), the tile (3, 4) is 1 step away and (4, 4) is 2. Null when none is free.
GridTile* BiomeObstacleBehaviour::FindEmptyTile(const GridUnit* unit) {
    const GridMapManager* board = GridMapManager::TryGetExisting();
    if (!board) return nullptr;
    const Vector2Int origin = unit ? board->WorldPosToGridPos(unit->CellsGroup()->Pivot()) : Vector2Int();
    std::vector<GridTile*> candidates;
    int index = 0;
    for (const Ref<GridTile>& tile : board->gridTiles) {
        const Vector2Int way = board->IndexToGridPos(index++) - origin;
        if (tile && !tile->gridUnit && (!unit || std::abs(way.x) + std::abs(way.y) == 1))
            candidates.push_back(tile.Get());
    }
    return candidates.empty() ? nullptr : Random::Shared().Pick(candidates);
}

// Each fruit fills its tile, so the next search passes it over; with count 3 and two free
// neighbours, two are placed and the loop ends.
void BiomeObstacleBehaviour::SpawnFruit(const GridUnit* source, std::int32_t count) {
    while (count-- > 0 && TryPlaceRedFruit(FindEmptyTile(source))) {
    }
    LinkManager::UpdateBoardLinks();
}

bool BiomeObstacleBehaviour::TryPlaceRedFruit(GridTile* tile) {
    GridUnitManager* units = GridUnitManager::TryGetExisting();
    return tile && units && SpawnManager::TryGetExisting() &&
           units->SpawnUnit(&tile->Transform(), std::string(kFruitId)) != nullptr;
}

void BiomeObstacleBehaviour::AdvanceLegacyFruitTrees() {
    const LevelManager* level = LevelManager::TryGetExisting();
    if (!level || !GridMapManager::TryGetExisting()) return;
    const std::int64_t round = level->Round();
    for (GeneBase* gene : World::Current().FindAll<GeneBase>()) {
        UnitState* state = gene->UnitState();
        if (gene->IsDead() || gene->ContentId() != kFruitTreeId || !state ||
            state->Context() != UnitContext::Field)
            continue;
        const GridTile* tile = OriginTileOf(*gene->gridUnit);
        if (!tile || tile->gridUnit != gene->gridUnit) continue;
        // Counted from 1, since a tree that has never borne reads 0.
        if (state->GetPersistentMechanismInteger(kLastGrowthRoundKey) == round + 1) continue;
        // Marked before the fruit is placed, so a tree with no free neighbour loses its turn for
        // the round.
        state->SetMechanismValue(kLastGrowthRoundKey, round + 1);
        SpawnFruit(gene->gridUnit.Get(), 1);
    }
    LinkManager::UpdateBoardLinks();
}

// The motion is added and configured at the worm's first move and used again for later ones.
void BiomeObstacleBehaviour::PlayWormMove(ObstacleBase& worm, Vector3 previousPosition) {
    auto* motion = worm.TryGet<ObstacleEmergencePresentation>();
    if (!motion) {
        motion = &worm.Object().Add<ObstacleEmergencePresentation>();
        motion->Configure(&worm);
    }
    motion->PlayBurrow(previousPosition);
}

bool BiomeObstacleBehaviour::HasAdjacentObstacle(const GridUnit* unit, std::string_view obstacleId) {
    return ObstaclePlacementRules::HasLiveNeighborObstacle(unit, obstacleId);
}

}  // namespace game
