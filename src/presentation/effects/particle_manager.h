#pragma once

#include "core/scene/singleton.h"
#include "engine/base/color.h"

#include <map>
#include <optional>

namespace engine {
class ParticleSystem;
}

namespace game {

class EnemyHitParticleEmitter;

// The value is the index of the effect's template in the manager.
enum class ParticleEffectId : std::int32_t {
    OnEnemyHit,
    OnEnemyDie,
    OnEnemyDiePersist,
    OnTowerDie,
    OnTowerPlace,
    OnTowerCombination,
    OnTowerHit,
    OnChunkOpen,
    OnObstacleDestroy,
    OnCoinGet,
    OnChestOpen,
    OnMagicProtectionBreak,
    OnGoldMineDestroy,
    OnObstacleHit,
    OnSafeOpen,
    OnSafeFailed,
    OnAetheriumDestroy,
    OnAncientTentacleDestroy,
    OnCreepSporeDestroy,
    OnCursedVaultDestroy,
    OnLegcyBoxDestroy,
    OnLockedSafeDestroy,
    OnMagicStoneDestroy,
    OnMineShaftDestroy,
    OnSilencePillarDestroy,
    OnTombStoneDestroy,
    OnUtopiaDestroy,
    OnWineBucketDestroy,
    OnRefractionBreak,
    OnBushDestroy,
    OnIvyThornsDestroy,
    OnMirrorCrystalDestroy,
    OnSeekerCrystalDestroy,
    OnMagneticVeinDestroy,
    OnSnowBallDestroy,
    OnSnowmanDestroy,
    OnFrostfiendStoneDestroy,
    OnRemainsDestroy,
    OnUniversalClayDestroy,
    OnWormDestroy,
    OnWormEggsDestroy,
};

// Plays one-shot particle effects from pools. Nobody has to stop or return one: each goes back after its own
// delay. The calls give the system that plays, or null.
class ParticleManager : public Singleton<ParticleManager> {
public:
    // Those behind the last ParticleEffectId are reached by their name, with or without "Particle_".
    std::vector<Ref<ParticleSystem>> particleTemplates;
    std::vector<float> pooledEffectReleaseDelays;
    Ref<SceneObject> deathParticlePrewarmRoot;
    // How many instances a pool starts from, and how many idle ones it keeps.
    std::int32_t defaultCapacity = 50, maxSize = 100;
    std::int32_t enemyDeathDefaultCapacity = 100, enemyDeathMaxSize = 200;
    std::int32_t enemyDeathPersistDefaultCapacity = 100, enemyDeathPersistMaxSize = 200;

    ParticleManager();
    ~ParticleManager() override;

    // The effect's up axis is turned toward the normal.
    ParticleSystem* PlayOneShot(ParticleEffectId id, Vector2 position, Vector2 normal = {0, 1},
                                std::optional<Color> color = {});
    ParticleSystem* PlayOneShot(std::string_view name, Vector2 position, Vector2 normal = {0, 1},
                                std::optional<Color> color = {});
    // The particles start turned by a random angle in degrees.
    ParticleSystem* PlayOneShotRandomRotation(ParticleEffectId id, Vector2 position, float minAngle = 0,
                                              float maxAngle = 360);
    ParticleSystem* PlayOneShotRandomRotation(std::string_view name, Vector2 position, float minAngle = 0,
                                              float maxAngle = 360);

    // In between, the pools of the enemies' deaths are filled a few instances at a time.
    void BeginDeathParticlePrewarm() { isPrewarming_ = true; }
    void EndDeathParticlePrewarm() { isPrewarming_ = false; }

    // Warns of a name that it doesn't know.
    std::optional<std::int32_t> TryGetParticlePoolIndex(std::string_view name) const;
    float GetPooledEffectReleaseDelay(std::int32_t index) const;

    void OnCreate() override;
    void OnLateUpdate() override;
    void OnDisable() override;

private:
    class Pool;
    class StandardPool;
    class DeathParticlePool;
    struct Shot;
    struct ScheduledRelease {
        std::int32_t PoolIndex;
        Ref<ParticleSystem> Particle;
        double ReleaseTime;
    };

    void CreatePool(std::int32_t index);
    void BuildNameTable();
    ParticleSystem* PlayOneShotInternal(std::optional<std::int32_t> index, const Shot& shot);
    void ReleaseExpiredParticles();

    std::vector<std::unique_ptr<Pool>>
        pools_;  // By index; none for the hit emitter and for what is forbidden.
    std::unique_ptr<EnemyHitParticleEmitter> enemyHitEmitter_;
    std::map<std::string, std::int32_t, std::less<>> particleIds_;
    std::vector<ScheduledRelease> scheduledReleases_;
    bool isPrewarming_ = false;
};

}  // namespace game
