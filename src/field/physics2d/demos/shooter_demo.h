#pragma once

#include "engine/base/color.h"
#include "engine/render/camera.h"
#include "engine/render/sprite_renderer.h"
#include "engine/render/virtual_camera.h"
#include "field/physics2d/contact_listeners.h"

#include <vector>

namespace game {

class LightPhysicsShooterDemoEnemy;
class LightPhysicsShooterDemoPlayer;

// A little game seen from above: the player walks with W A S D and shoots where the pointer is, enemies run
// at them. Every hit is found by the physics world's contact events. This builds the game when its scene
// begins.
class LightPhysicsShooterDemoBootstrap final : public Component {
public:
    bool autoCreateWorld = true;
    Vector2 worldSize{40, 24};
    float gridCellSize = 1;
    float playerMoveSpeed = 4;
    // Shots per second.
    float playerFireRate = 8;
    float playerRadius = 0.45f;
    Color playerColor = Color::Black();
    Vector2 bulletSize{0.9f, 0.24f};
    float bulletMoveSpeed = 10;
    int bulletDamage = 1;
    float bulletLifeTime = 4;
    Color bulletColor{1, 0.9f, 0.2f, 1};
    float enemyRadius = 0.45f;
    int enemyMaxHealth = 3;
    float enemyMoveSpeed = 3.2f;
    float enemyHitFlashDuration = 0.1f;
    Color enemyColor = Color::White();
    Color enemyHitColor{1, 0, 0, 1};
    int initialEnemyCount = 6;
    int maxEnemyCount = 12;
    int enemiesPerWave = 1;
    float spawnInterval = 1.2f;
    float spawnRadiusMin = 6;
    float spawnRadiusMax = 9;
    // What enemies keep between their middle and that of the player and of each other. Without it they all
    // run onto one spot, where no shot reaches them.
    float elbowRoom = 0;
    int enemySortingOrder = 0;
    int playerSortingOrder = 10;
    int bulletSortingOrder = 20;

    // Without pictures everybody is a disc, and shots are bars.
    Ref<Sprite> playerPicture, bulletPicture, shadowPicture, puffPicture;
    // In turn.
    std::vector<Ref<Sprite>> enemyPictures;
    // Follows the player when there is one.
    Ref<VirtualCamera> shot;

    void OnCreate() override;
    void OnUpdate() override;
    void OnLateUpdate() override;

    void SpawnBullet(Vector2 worldOrigin, Vector2 direction);
    // Keeps a circle inside the world.
    Vector2 ClampWorldPosition(Vector2 position, float radius) const;
    const std::vector<Ref<LightPhysicsShooterDemoEnemy>>& Enemies() const { return enemies_; }
    LightPhysicsShooterDemoPlayer* Player() const { return player_.Get(); }
    int BeatenCount() const { return beatenCount_; }

private:
    struct Actor {
        SceneObject& root;
        SpriteRenderer& renderer;
    };
    Actor CreateActor(std::string name, Vector2 localPosition, float radius, const Color& color,
                      int sortingOrder, const Ref<Sprite>& picture);
    Vector2 WorldToLocalPosition(Vector2 position) const;
    void CreatePlayer();
    void SpawnEnemies(int count);
    void SpawnEnemy();
    void DropBeatenEnemies();

    std::vector<Ref<LightPhysicsShooterDemoEnemy>> enemies_;
    Ref<LightPhysicsShooterDemoPlayer> player_;
    float spawnTimer_ = 0;
    int enemySerial_ = 0;
    int beatenCount_ = 0;
};

class LightPhysicsShooterDemoPlayer final : public Component {
public:
    void Configure(LightPhysicsShooterDemoBootstrap& owner, float moveSpeed, float fireRate, float radius);
    float Radius() const { return radius_; }
    void OnUpdate() override;

private:
    void Walk();
    void Shoot();

    Ref<LightPhysicsShooterDemoBootstrap> owner_;
    float moveSpeed_ = 0, fireRate_ = 0, radius_ = 0;
    float fireCooldown_ = 0;
    Ref<Camera> camera_;
};

// Flies straight on until its time is up or it has hurt one enemy.
class LightPhysicsShooterDemoBullet final : public Component, public ILightCollisionEnterListener2D {
public:
    void Configure(Vector2 direction, float moveSpeed, int damage, float lifeTime);
    void OnUpdate() override;
    void OnLightCollisionEnter(const LightCollisionInfo& info) override;

private:
    Vector2 direction_{1, 0};
    float moveSpeed_ = 0;
    int damage_ = 0;
    float remainingLifeTime_ = 0;
    bool isConsumed_ = false;
};

class LightPhysicsShooterDemoEnemy final : public Component {
public:
    struct Traits {
        Ref<class Transform> target;
        Ref<SpriteRenderer> renderer;
        int maxHealth;
        float moveSpeed;
        float hitFlashDuration;
        Color normalColor, hitColor;
        // Shown where it falls; may be none.
        Ref<Sprite> puff;
    };
    void Configure(const Traits& traits);
    void TakeDamage(int amount);
    int Health() const { return health_; }
    void OnUpdate() override;

private:
    void Chase();

    Traits traits_{};
    int health_ = 0;
    float hitFlashTimer_ = 0;
};

}  // namespace game
