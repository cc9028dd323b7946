#pragma once

#include <vector>
#include "combat/ability_system/values/handles.h"
#include "core/prelude.h"
#include "engine/render/sprite_renderer.h"
#include "engine/time/waits.h"
#include "field/bullets/bullet_info.h"

#include <cstdint>

namespace game {

enum class EItemTag : std::int32_t;
struct TowerTagConfiguration;
class BulletRuntime;
class BulletRuntimeSpawnCapture;
class EnemyBase;
class ProjectileHitRuleWriter;
struct BulletHitContext;
struct DamageInfo;
struct GuardProjectileSnapshot;
struct SeedActivationBuffers;

class TowerBase;
struct GuardTowerConfiguration;

// Runs the guard towers during combat.
class GuardCombatRuntimeService {
public:
    // UNBUILT: must keep the services and hooks that the session hands in.
    template <class... Dependencies>
    explicit GuardCombatRuntimeService(Dependencies&&...) {}

    // UNBUILT: must bind a tower of the guard family.
    bool TryRegisterGuardTower(TowerBase*, const GuardTowerConfiguration&) { return {}; }
    // UNBUILT: must give what moves the guard; null for other towers.
    class GuardFormationService* TryGetGuardFormation(const TowerBase*) const {
        return nullptr;
    }
    // UNBUILT: must unbind the tower.
    void RemoveGuardTower(std::int32_t /*objectId*/) {}
    // UNBUILT: must drop everything and do nothing from then on.
    void Dispose() {}
    // UNBUILT: must refresh a guard tower's tag effect from its links.
    void RefreshGuardTag(TowerBase*) {}
    // UNBUILT: must add a bloodbound sentry's life steal.
    void AppendGuardProjectileRules(TowerBase*, ProjectileHitRuleWriter&) {}
    // UNBUILT: must add a marking guard's effect, or a frost effigy's freeze.
    void AppendGuardProjectileRuntimeEffects(TowerBase*, BulletRuntimeSpawnCapture&) {}
    // UNBUILT: must mark the enemy before the damage.
    void ApplyGuardProjectileMark(TowerBase*, EntityHandle, const GuardProjectileSnapshot&, EnemyBase*,
                                  DamageInfo&) {}
    // UNBUILT: must activate the seeds around a grove warden's first hit.
    void ApplyGuardProjectileHit(TowerBase*, EntityHandle, BulletRuntime&, const BulletHitContext&,
                                 const GuardProjectileSnapshot&, bool /*isFirstHit*/,
                                 SeedActivationBuffers&) {}
    // UNBUILT: must give the picture of the figure that walks for a guard tower.
    SpriteRenderer* TryGetGuardVisualRenderer(const TowerBase*) const { return nullptr; }
    // UNBUILT: must give the shot of a guard's phantom.
    std::optional<BulletInfo> BuildExternalPhantomBulletInfo(TowerBase*) { return std::nullopt; }
    // UNBUILT: these two must answer true for a tower whose tag effect is this service's.
    bool TryConfigureGuardTag(TowerBase*, const TowerTagConfiguration&,
                              std::vector<EItemTag>& /*affectedTags*/) {
        return false;
    }
    bool TryGetGuardTagEffectState(const TowerBase*, std::int32_t /*applyIndex*/,
                                   std::int32_t& /*state*/) const {
        return false;
    }
    // UNBUILT: must run the loop of a guard tower. For every tower it ends only with the token.
    Task<void> RunGuardMechanicAsync(EntityHandle, CancellationToken token) { co_await Never(token); }
    // UNBUILT: these two must answer for tooltips.
    std::int32_t GetGuardLifestealStack(const TowerBase*) const { return 0; }
    std::int32_t CountActivePhantoms() const { return 0; }
};

}  // namespace game
