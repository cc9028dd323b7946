#pragma once

#include "combat/ability_system/values/handles.h"
#include "engine/time/task.h"
#include "engine/time/waits.h"
#include "field/bullets/bullet_info.h"
#include "mechanics/towers/guard_phantom_registry.h"

#include <functional>

namespace engine {
class SpriteRenderer;
}

namespace game {

class BulletRuntime;
class BulletRuntimeSpawnCapture;
class EnemyBase;
class GameplayEntityMap;
class GuardFormationService;
class GuardRuntimeBinding;
class GuardRuntimeService;
class ProjectileHitRuleWriter;
class ProjectileRuntimeService;
enum class EItemTag : std::int32_t;
struct BulletHitContext;
struct DamageInfo;
struct GuardProjectileSnapshot;
struct GuardRuntimeConfiguration;
struct GuardTowerConfiguration;
struct SeedActivationBuffers;
struct TowerTagConfiguration;

// The door to the guard towers, for the session, for bullets, tags, skills and tooltips. Whatever is asked of
// a tower that is no guard does nothing.
class GuardCombatRuntimeService {
public:
    using AddTemporaryRage = std::function<void(TowerBase*, SceneObject* source, std::int32_t stack,
                                                std::int32_t rounds, bool isGreater)>;

    GuardCombatRuntimeService(GuardRuntimeService& runtime, GameplayEntityMap& entityMap,
                              ProjectileRuntimeService& projectileRuntime,
                              std::function<bool()> isSessionActive, AddTemporaryRage addTemporaryRage);
    void Dispose() { disposed_ = true; }

    bool TryRegisterGuardTower(TowerBase* tower, const GuardTowerConfiguration& configuration);
    void RemoveGuardTower(std::int32_t objectId);
    // Ticks the tower's binding in every frame. It lasts until the token is cancelled, for any tower.
    Task<void> RunGuardMechanicAsync(EntityHandle entity, CancellationToken token);

    // ---- skills, the princess's projector and tooltips

    GuardFormationService* TryGetGuardFormation(const TowerBase* tower) const;
    SpriteRenderer* TryGetGuardVisualRenderer(const TowerBase* tower) const;
    void AppendGuardPhantomServices(const TowerBase* tower, GuardPhantomRegistry::Spawners& results) const;
    bool TrySpawnGuardSkillPhantom(const TowerBase* tower, float duration, std::int32_t guaranteedExtraCount);
    // Only a bloodbound sentry's phantoms fire other shots than it does.
    std::optional<BulletInfo> BuildExternalPhantomBulletInfo(TowerBase* tower) const;
    std::int32_t GetGuardLifestealStack(const TowerBase* tower) const;
    std::int32_t CountActivePhantoms() const;

    // ---- bullets

    void AppendGuardProjectileRules(TowerBase* tower, ProjectileHitRuleWriter& writer) const;
    void AppendGuardProjectileRuntimeEffects(TowerBase* tower, BulletRuntimeSpawnCapture& capture);
    // Just before the damage, which the mark therefore doesn't raise yet.
    void ApplyGuardProjectileMark(TowerBase* tower, EntityHandle entity,
                                  const GuardProjectileSnapshot& snapshot, EnemyBase* enemy, DamageInfo& hit);
    void ApplyGuardProjectileHit(TowerBase* tower, EntityHandle entity, BulletRuntime& bullet,
                                 const BulletHitContext& hit, const GuardProjectileSnapshot& snapshot,
                                 bool isFirstHit, SeedActivationBuffers& buffers);

    // ---- tags

    bool TryConfigureGuardTag(TowerBase* tower, const TowerTagConfiguration& configuration,
                              std::vector<EItemTag>& affectedTags);
    // The state is −2 for no such effect, −1 while it is off, and else its count of neighbours, or 0 for a
    // met threshold.
    bool TryGetGuardTagEffectState(const TowerBase* tower, std::int32_t applyIndex,
                                   std::int32_t& state) const;
    void RefreshGuardTag(TowerBase* tower);

private:
    bool IsClosed() const;
    GuardRuntimeConfiguration* FindConfiguration(const TowerBase* tower) const;
    std::shared_ptr<GuardRuntimeBinding> FindBinding(const TowerBase* tower) const;
    // Only while the tower that fired still lives, in a running session.
    std::shared_ptr<GuardRuntimeBinding> FindShooter(const TowerBase* tower, EntityHandle entity) const;
    void SpawnGuardMarkedExplosion(TowerBase& tower, const GuardProjectileSnapshot& snapshot,
                                   Vector3 position) const;

    GuardRuntimeService& runtime_;
    GameplayEntityMap& entityMap_;
    ProjectileRuntimeService& projectileRuntime_;
    std::function<bool()> isSessionActive_;
    AddTemporaryRage addTemporaryRage_;
    bool disposed_ = false;
};

}  // namespace game
