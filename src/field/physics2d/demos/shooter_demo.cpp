/*
 * Runs a small shooter: a player who walks and fires, enemies who chase him, and bullets that hurt
 * them. The bootstrap builds the actors and hands each its settings through Configure, since those
 * components register no fields. The player asks the bootstrap for bullets, a bullet that meets an
 * enemy calls TakeDamage, and a beaten enemy destroys its object. The bootstrap notices that
 * through its emptied reference, which frees room for the next wave. Positions are worked out in
 * world space and turned local when an actor is created.
 */
#include "field/physics2d/demos/shooter_demo.h"

#include "engine/base/exact_math.h"
#include "engine/base/numbers.h"
#include "engine/base/random.h"
#include "engine/input/input.h"
#include "engine/registry/register.h"
#include "engine/scene/world.h"
#include "field/physics2d/demos/demo_common.h"
#include "field/physics2d/demos/shooter_look.h"
#include "field/physics2d/light_collider.h"

#include <algorithm>

namespace game {
namespace {

using namespace LightPhysicsDemoCommon;

// Nearer than this there is no direction.
constexpr float kSmallestDistanceSqr = 1e-4f;
// Keeps a spawnInterval of zero or less from bringing a wave in every update.
constexpr float kShortestSpawnInterval = 0.1f;
// Pictures are a little larger than the circles that collide.
constexpr float kPictureScale = 1.25f;

Vector2 DirectionAt(float angle) {
    return {exact::Cos(angle), exact::Sin(angle)};
}

// How far the first one has to go until there is room between the two.
Vector2 WayApart(const Component& first, const Component& second, float room) {
    const Vector2 between = (first.Transform().Position() - second.Transform().Position()).XY();
    const float distance = between.Length();
    // An empty way means that nobody has to move, and push skips it.
    if (distance >= room) return {};
    // On the same spot any way is as good.
    const Vector2 direction = distance > 0.001f ? between / distance : Vector2{1, 0};
    // Just the missing part: at a distance of 0.6 with room 1 the way is 0.4 long.
    return direction * (room - distance);
}

// Actors share one layer, so bullets can also meet the player and each other; the bullet sorts
// that out when it is told of a contact. As triggers they report without being held apart, which
// is left to OnLateUpdate.
void ConfigureLightCollider(LightCollider2D& collider) {
    collider.SetStatic(false);
    collider.SetTrigger(true);
    collider.SetCollisionMask(LayerMask{GetDefaultLayer()});
}

void AddCircleCollider(SceneObject& actor, float radius) {
    actor.Add<LightCircleCollider2D>([&](LightCircleCollider2D& circle) {
        ConfigureLightCollider(circle);
        circle.SetRadius(radius);
    });
}

}  // namespace

REGISTER_TYPE(LightPhysicsShooterDemoBootstrap)
    .Field("autoCreateWorld", &LightPhysicsShooterDemoBootstrap::autoCreateWorld)
    .Field("worldSize", &LightPhysicsShooterDemoBootstrap::worldSize)
    .Field("gridCellSize", &LightPhysicsShooterDemoBootstrap::gridCellSize)
    .Field("playerMoveSpeed", &LightPhysicsShooterDemoBootstrap::playerMoveSpeed)
    .Field("playerFireRate", &LightPhysicsShooterDemoBootstrap::playerFireRate)
    .Field("playerRadius", &LightPhysicsShooterDemoBootstrap::playerRadius)
    .Field("playerColor", &LightPhysicsShooterDemoBootstrap::playerColor)
    .Field("bulletSize", &LightPhysicsShooterDemoBootstrap::bulletSize)
    .Field("bulletMoveSpeed", &LightPhysicsShooterDemoBootstrap::bulletMoveSpeed)
    .Field("bulletDamage", &LightPhysicsShooterDemoBootstrap::bulletDamage)
    .Field("bulletLifeTime", &LightPhysicsShooterDemoBootstrap::bulletLifeTime)
    .Field("bulletColor", &LightPhysicsShooterDemoBootstrap::bulletColor)
    .Field("enemyRadius", &LightPhysicsShooterDemoBootstrap::enemyRadius)
    .Field("enemyMaxHealth", &LightPhysicsShooterDemoBootstrap::enemyMaxHealth)
    .Field("enemyMoveSpeed", &LightPhysicsShooterDemoBootstrap::enemyMoveSpeed)
    .Field("enemyHitFlashDuration", &LightPhysicsShooterDemoBootstrap::enemyHitFlashDuration)
    .Field("enemyColor", &LightPhysicsShooterDemoBootstrap::enemyColor)
    .Field("enemyHitColor", &LightPhysicsShooterDemoBootstrap::enemyHitColor)
    .Field("initialEnemyCount", &LightPhysicsShooterDemoBootstrap::initialEnemyCount)
    .Field("maxEnemyCount", &LightPhysicsShooterDemoBootstrap::maxEnemyCount)
    .Field("enemiesPerWave", &LightPhysicsShooterDemoBootstrap::enemiesPerWave)
    .Field("spawnInterval", &LightPhysicsShooterDemoBootstrap::spawnInterval)
    .Field("spawnRadiusMin", &LightPhysicsShooterDemoBootstrap::spawnRadiusMin)
    .Field("spawnRadiusMax", &LightPhysicsShooterDemoBootstrap::spawnRadiusMax)
    .Field("elbowRoom", &LightPhysicsShooterDemoBootstrap::elbowRoom)
    .Field("enemySortingOrder", &LightPhysicsShooterDemoBootstrap::enemySortingOrder)
    .Field("playerSortingOrder", &LightPhysicsShooterDemoBootstrap::playerSortingOrder)
    .Field("bulletSortingOrder", &LightPhysicsShooterDemoBootstrap::bulletSortingOrder)
    .Field("playerPicture", &LightPhysicsShooterDemoBootstrap::playerPicture)
    .Field("bulletPicture", &LightPhysicsShooterDemoBootstrap::bulletPicture)
    .Field("shadowPicture", &LightPhysicsShooterDemoBootstrap::shadowPicture)
    .Field("puffPicture", &LightPhysicsShooterDemoBootstrap::puffPicture)
    .Field("enemyPictures", &LightPhysicsShooterDemoBootstrap::enemyPictures)
    .Field("shot", &LightPhysicsShooterDemoBootstrap::shot);
REGISTER_TYPE(LightPhysicsShooterDemoPlayer);
REGISTER_TYPE(LightPhysicsShooterDemoBullet);
REGISTER_TYPE(LightPhysicsShooterDemoEnemy);

// ---- the game

void LightPhysicsShooterDemoBootstrap::OnCreate() {
    EnsureWorld(Object(), autoCreateWorld, worldSize, gridCellSize);
    // The player has to come first: SpawnEnemy does nothing without one.
    CreatePlayer();
    // Negative settings count as zero, and the limit wins: 20 wanted with a limit of 8 gives 8.
    SpawnEnemies(std::min(std::max(initialEnemyCount, 0), std::max(maxEnemyCount, 0)));
    spawnTimer_ = std::max(kShortestSpawnInterval, spawnInterval);
}

void LightPhysicsShooterDemoBootstrap::OnUpdate() {
    // Done before counting, so that destroyed enemies do not take up room.
    DropBeatenEnemies();
    const int room = maxEnemyCount - static_cast<int>(enemies_.size());
    // Leaving here also stops the timer, so the wait goes on from where it stood once there is
    // room again.
    if (!player_ || room < 1) return;
    spawnTimer_ -= Clock().Delta();
    if (spawnTimer_ > 0) return;
    // Set anew rather than added to, so a long frame brings one wave and not several.
    spawnTimer_ = std::max(kShortestSpawnInterval, spawnInterval);
    // With room for 2 and waves of 5, two appear.
    SpawnEnemies(std::min(room, std::max(enemiesPerWave, 1)));
}

// After everybody has walked: enemies make room for each other, then all of them for the player.
void LightPhysicsShooterDemoBootstrap::OnLateUpdate() {
    if (elbowRoom <= 0 || !player_) return;
    // The clamp can swallow part of a push at the border, so enemies crowded there may stay closer
    // than elbowRoom.
    const auto push = [this](LightPhysicsShooterDemoEnemy& enemy, Vector2 way) {
        if (way == Vector2{}) return;
        const Vector3 position = enemy.Transform().Position();
        enemy.Transform().SetPosition({ClampWorldPosition(position.XY() + way, enemyRadius), position.z});
    };
    // The loops below follow the references without checking, so empty ones have to go first.
    DropBeatenEnemies();
    // With j below i each pair comes up once. There is a single pass: pushing one pair can crowd
    // another, and what remains is left to the next frame.
    for (std::size_t i = 0; i < enemies_.size(); ++i)
        for (std::size_t j = 0; j < i; ++j) {
            // Each takes half: 0.6 apart with elbowRoom 1, both move by 0.2.
            const Vector2 way = WayApart(*enemies_[i], *enemies_[j], elbowRoom) / 2;
            push(*enemies_[i], way);
            push(*enemies_[j], -way);
        }
    // The player stays put, so the enemy goes the whole way. Coming last, this push has the final
    // word over those between enemies.
    for (const auto& enemy : enemies_) push(*enemy, WayApart(*enemy, *player_, elbowRoom));
}

void LightPhysicsShooterDemoBootstrap::DropBeatenEnemies() {
    // Whatever removed an enemy, its emptied reference adds one to the count, and it does so once
    // because it is erased here.
    beatenCount_ += static_cast<int>(std::erase_if(enemies_, [](const auto& enemy) { return !enemy; }));
}

LightPhysicsShooterDemoBootstrap::Actor LightPhysicsShooterDemoBootstrap::CreateActor(
    std::string name, Vector2 localPosition, float radius, const Color& color, int sortingOrder,
    const Ref<Sprite>& picture) {
    SceneObject& actor = CreateActorRoot(Object(), std::move(name), localPosition, GetDefaultLayer());
    const Vector2 size{2 * radius, 2 * radius};
    // Without a picture the actor is a plain circle exactly as large as its collider, with neither
    // shadow nor gait.
    if (!picture) return {actor, CreateVisual(actor, GetCircleSprite(), size, color, sortingOrder)};
    if (shadowPicture) {
        SpriteRenderer& shadow = CreateVisual(actor, shadowPicture, Vector2::One(), Color::White(), -10);
        // A little above the lower edge of the circle: 0.85 of the radius below its centre.
        shadow.Transform().SetLocalPosition({0, -0.85f * radius, 0});
    }
    // A radius of 0.5 gives a picture 1.25 wide over a collider 1 wide.
    SpriteRenderer& visual = CreateVisual(actor, picture, size * kPictureScale, color, sortingOrder);
    // The gait goes on the picture's object, not on the root, so the collider's object is left
    // alone. SpawnEnemy looks for it there.
    visual.Object().Add<LightPhysicsShooterDemoGait>();
    return {actor, visual};
}

void LightPhysicsShooterDemoBootstrap::CreatePlayer() {
    const Actor actor =
        CreateActor("Shooter Player", {}, playerRadius, playerColor, playerSortingOrder, playerPicture);
    AddCircleCollider(actor.root, playerRadius);
    LightPhysicsShooterDemoPlayer& player = actor.root.Add<LightPhysicsShooterDemoPlayer>();
    player.Configure(*this, playerMoveSpeed, playerFireRate, playerRadius);
    // From here on enemies can be spawned and waves can run.
    player_ = player;
    if (shot) shot->follow = actor.root.Transform();
}

void LightPhysicsShooterDemoBootstrap::SpawnEnemies(int count) {
    for (int i = 0; i < count; ++i) SpawnEnemy();
}

void LightPhysicsShooterDemoBootstrap::SpawnEnemy() {
    // Both the place and the target of an enemy come from the player.
    if (!player_) return;
    const Vector2 center = player_->Transform().Position().XY();
    // Any angle of the full circle, in radians.
    const Vector2 direction = DirectionAt(Random::Shared().Range(0.0f, 2 * kPi));
    const float distance = Random::Shared().Range(spawnRadiusMin, spawnRadiusMax);
    Vector2 place = ClampWorldPosition(center + direction * distance, enemyRadius);
    // In a corner the way out is short: nobody appears on top of the player.
    const float nearest = player_->Radius() + enemyRadius + 0.5f;
    if (Distance(place, center) < nearest)
        place = ClampWorldPosition(center + direction * nearest, enemyRadius);

    const int serial = enemySerial_++;
    // Pictures are dealt in turn: with three of them, serials 0, 1, 2 and 3 get pictures 0, 1, 2
    // and 0. An empty list must be caught first, as the remainder would divide by zero.
    const Ref<Sprite> picture = enemyPictures.empty()
                                    ? nullptr
                                    : enemyPictures[static_cast<std::size_t>(serial) % enemyPictures.size()];
    const Actor actor = CreateActor("Shooter Enemy " + std::to_string(serial), WorldToLocalPosition(place),
                                    enemyRadius, enemyColor, enemySortingOrder, picture);
    // Enemies drawn as plain circles have no gait, hence the check.
    if (auto* gait = actor.renderer.TryGet<LightPhysicsShooterDemoGait>())
        gait->target = player_->Transform();
    AddCircleCollider(actor.root, enemyRadius);
    LightPhysicsShooterDemoEnemy& enemy = actor.root.Add<LightPhysicsShooterDemoEnemy>();
    enemy.Configure({player_->Transform(), actor.renderer, enemyMaxHealth, enemyMoveSpeed,
                     enemyHitFlashDuration, enemyColor, enemyHitColor, puffPicture});
    // Listed so that it counts against maxEnemyCount and takes part in the pushing.
    enemies_.emplace_back(enemy);
}

void LightPhysicsShooterDemoBootstrap::SpawnBullet(Vector2 worldOrigin, Vector2 direction) {
    // The player passes the whole way to the pointer, so its length must not reach the offset
    // below.
    direction = direction.Normalized();
    // The bullet starts just outside the player's circle: radius 0.4 and length 0.5 put its centre
    // 0.4 + 0.25 + 0.08 = 0.73 away.
    const Vector2 start = worldOrigin + direction * (playerRadius + bulletSize.x * 0.5f + 0.08f);
    SceneObject& bullet =
        CreateActorRoot(Object(), "Shooter Bullet", WorldToLocalPosition(start), GetDefaultLayer());
    // Only the x scale is used for a picture, so its proportions survive: a length of 0.5 for a
    // picture 2 wide scales both axes by 0.25. The plain square is stretched to bulletSize
    // instead.
    const Vector2 scale = bulletPicture ? bulletSize / bulletPicture->Size().x : bulletSize;
    CreateVisual(bullet, bulletPicture ? bulletPicture : GetSquareSprite(),
                 bulletPicture ? Vector2{scale.x, scale.x} : scale, bulletColor, bulletSortingOrder);
    // Turns the long side into the line of flight: a direction of {0, 1} gives 90 degrees.
    bullet.Transform().SetAngle(exact::Atan2(direction.y, direction.x) * kRadiansToDegrees);
    LightBoxCollider2D& collider = bullet.Add<LightBoxCollider2D>([&](LightBoxCollider2D& box) {
        ConfigureLightCollider(box);
        box.SetSize(bulletSize);
    });
    bullet.Add<LightPhysicsShooterDemoBullet>().Configure(direction, bulletMoveSpeed, bulletDamage,
                                                          bulletLifeTime);
    // The bullet component was added after the collider, so the collider has to look for its
    // listeners again.
    collider.RefreshListenerCache();
}

// The field is centred on this object. The radius is taken off so the whole circle stays inside:
// 12 wide with radius 0.5 allows 5.5 to each side. A circle too large for the field ends up in the
// middle, because the half size never falls below zero.
Vector2 LightPhysicsShooterDemoBootstrap::ClampWorldPosition(Vector2 position, float radius) const {
    const Vector2 center = Transform().Position().XY();
    const Vector2 half{std::max(worldSize.x * 0.5f - radius, 0.0f),
                       std::max(worldSize.y * 0.5f - radius, 0.0f)};
    return {Clamp(position.x, center.x - half.x, center.x + half.x),
            Clamp(position.y, center.y - half.y, center.y + half.y)};
}

Vector2 LightPhysicsShooterDemoBootstrap::WorldToLocalPosition(Vector2 position) const {
    return Transform().PointToLocal(position).XY();
}

// ---- the player

void LightPhysicsShooterDemoPlayer::Configure(LightPhysicsShooterDemoBootstrap& owner, float moveSpeed,
                                              float fireRate, float radius) {
    owner_ = owner;
    moveSpeed_ = moveSpeed;
    fireRate_ = fireRate;
    radius_ = radius;
    // Zero lets the first shot go at once.
    fireCooldown_ = 0;
}

void LightPhysicsShooterDemoPlayer::OnUpdate() {
    if (!owner_) return;
    // Walking comes first, so bullets leave from this frame's position.
    Walk();
    Shoot();
}

void LightPhysicsShooterDemoPlayer::Walk() {
    const Input& input = Input::Shared();
    // Opposite keys cancel out to zero.
    const auto held = [&](char key) { return input.IsHeld(key) ? 1.0f : 0.0f; };
    Vector2 way{held('d') - held('a'), held('w') - held('s')};
    // Keeps diagonals from being faster: {1, 1} becomes about {0.71, 0.71}. Standing still has
    // length zero and is not normalized.
    if (way.SquaredLength() > 1) way = way.Normalized();
    const Vector3 position = Transform().Position();
    const Vector2 next = position.XY() + way * (moveSpeed_ * Clock().Delta());
    Transform().SetPosition({owner_->ClampWorldPosition(next, radius_), position.z});
}

void LightPhysicsShooterDemoPlayer::Shoot() {
    const Input& input = Input::Shared();
    if (!input.IsMouseHeld(0)) {
        // Letting go clears the wait, so the next press fires right away.
        fireCooldown_ = 0;
        return;
    }
    // Looked up when first needed and kept; if the reference empties, the lookup is repeated.
    if (!camera_) camera_ = World().Module<Cameras>().Main();
    if (!camera_) return;
    fireCooldown_ -= Clock().Delta();
    const Vector3 position = Transform().Position();
    // The pointer is projected onto the player's plane: a camera at z -10 and a player at 0 give a
    // depth of 10.
    const float depth = position.z - camera_->Transform().Position().z;
    const Vector2 aim = camera_->ScreenToWorld({input.Pointer(), depth}).XY() - position.XY();
    if (aim.SquaredLength() < kSmallestDistanceSqr) {
        // Without a direction no shots are saved up.
        fireCooldown_ = std::max(fireCooldown_, 0.0f);
        return;
    }
    // A long frame fires all the shots that it owes.
    while (fireCooldown_ <= 0) {
        owner_->SpawnBullet(position.XY(), aim);
        // Added rather than set, so the overshoot carries over. At 4 shots a second a frame of 0.6
        // s takes the wait from 0 to -0.6; three shots bring it to 0.15. The lower limit on the
        // rate keeps the division finite, and the loop ends because each shot adds time.
        fireCooldown_ += 1 / std::max(fireRate_, 0.01f);
    }
}

// ---- bullets

void LightPhysicsShooterDemoBullet::Configure(Vector2 direction, float moveSpeed, int damage,
                                              float lifeTime) {
    direction_ = direction.Normalized();
    moveSpeed_ = moveSpeed;
    damage_ = damage;
    remainingLifeTime_ = lifeTime;
    isConsumed_ = false;
}

void LightPhysicsShooterDemoBullet::OnUpdate() {
    Transform().Translate(direction_ * (moveSpeed_ * Clock().Delta()));
    // Life is counted in seconds, so the reach is about speed times life: 10 units a second for 2
    // seconds make 20.
    remainingLifeTime_ -= Clock().Delta();
    if (remainingLifeTime_ <= 0) World().Destroy(Object());
}

void LightPhysicsShooterDemoBullet::OnLightCollisionEnter(const LightCollisionInfo& info) {
    // Once consumed, further contacts are ignored, so one bullet hurts one enemy even when it
    // touches several.
    if (isConsumed_ || !info.Other) return;
    auto* enemy = info.Other->TryGet<LightPhysicsShooterDemoEnemy>();
    // The player and other bullets have no such component, so the bullet flies on.
    if (!enemy) return;
    isConsumed_ = true;
    enemy->TakeDamage(damage_);
    World().Destroy(Object());
}

// ---- enemies

void LightPhysicsShooterDemoEnemy::Configure(const Traits& traits) {
    traits_ = traits;
    health_ = traits.maxHealth;
    hitFlashTimer_ = 0;
    if (traits_.renderer) traits_.renderer->SetColor(traits_.normalColor);
}

void LightPhysicsShooterDemoEnemy::OnUpdate() {
    // Called before the early return, so enemies also walk while no flash is running.
    Chase();
    if (hitFlashTimer_ <= 0) return;
    hitFlashTimer_ -= Clock().Delta();
    // The normal colour is put back once, in the frame in which the timer runs out.
    if (hitFlashTimer_ <= 0 && traits_.renderer) traits_.renderer->SetColor(traits_.normalColor);
}

void LightPhysicsShooterDemoEnemy::Chase() {
    if (!traits_.target) return;
    const Vector2 way = (traits_.target->Position() - Transform().Position()).XY();
    if (way.SquaredLength() < kSmallestDistanceSqr) return;
    const float step = traits_.moveSpeed * Clock().Delta();
    // The last step is cut short so that the enemy does not overshoot and jitter: with 0.1 to go
    // and a step of 0.2 it moves 0.1.
    Transform().Translate(step < way.Length() ? way.Normalized() * step : way);
}

void LightPhysicsShooterDemoEnemy::TakeDamage(int amount) {
    // A hit during a flash starts the full time again.
    hitFlashTimer_ = traits_.hitFlashDuration;
    // Noted before the subtraction, so that dying happens once. Health 3 with hits of 2 goes to 1,
    // then to -1 and the enemy is destroyed; a further hit finds it already beaten and leaves.
    const bool wasAlive = health_ > 0;
    health_ -= amount;
    if (traits_.renderer) traits_.renderer->SetColor(traits_.hitColor);
    if (health_ > 0 || !wasAlive) return;
    // The puff is made while the object and its renderer are still at hand, and is drawn one step
    // above the enemy.
    if (traits_.renderer)
        LightPhysicsShooterDemoPuff::Show(Object(), traits_.puff, traits_.renderer->SortingOrder() + 1);
    World().Destroy(Object());
}

}  // namespace game
