#pragma once

#include <memory>
#include <optional>

#include "combat/statuses/gameplay_status_catalog.h"
#include "combat/statuses/tower_tag_effect_config.h"
#include "core/prelude.h"
#include "core/vocabulary/unit_property.h"
#include "engine/base/vector.h"

namespace engine {
class Material;
class SceneObject;
}  // namespace engine

namespace game {

struct TowerTagConfiguration;
class EnemyBase;
class FrozenFogRuntimeService;
class IceLavaService;
class TowerBase;
class WoundRuntimeService;
struct StatusSession;

// Starts and ends the statuses of a combat session, and applies those that others ask for. While it is not
// active it does nothing.
class StatusRuntimeService {
public:
    // What areas of lava do to those who stand in them.
    static constexpr float DefaultAreaElementalDamageTakenDuration = 1;
    static constexpr float DefaultAreaElementalDamageTakenBonusPercent = 50;

    static GameplayStatusCatalog RegisterStatusDefinitions(GameplayCatalogSet& catalogs,
                                                           GameplayStatusHostService& statusHost,
                                                           const CombatAttributeSchema& attributes,
                                                           const PoisonGameplayDefinitions& poisonDefinitions,
                                                           ProjectileStatusService& projectileStatuses,
                                                           ITimedSkillStatusHost& timedSkills);

    StatusRuntimeService(const StatusSession& session, GameplayStatusHostService& statusHost,
                         ProjectileStatusService& projectileStatuses);
    ~StatusRuntimeService();

    // Once the session has its freezing, water and tag services.
    void InitializeStatusGameplay(const GameplayStatusCatalog& definitions,
                                  const PoisonGameplayDefinitions& poisonDefinitions);
    // Every step runs, whatever fails.
    void DisposeRuntime();

    bool IsActive() const;
    bool CombatPhaseActive() const;
    const StatusSession& Session() const { return session_; }
    // Empty once disposed.
    const GameplayStatusCatalog& Definitions() const { return definitions_; }
    GameplayStatusHostService* GameplayService() const { return &statusHost_; }
    ProjectileStatusService* ProjectileStatuses() const { return &projectileStatuses_; }
    WoundRuntimeService* Wounds() const { return wounds_.get(); }
    FrozenFogRuntimeService* FrozenFogRuntime() const { return frozenFog_.get(); }
    IceLavaService* IceLava() const { return iceLava_.get(); }
    std::int32_t ItemDisruptionProjectionCount() const;

    // Makes no entities. Without any unit, the environment is the source.
    GameplaySource ResolveStatusSource(TowerBase* sourceTower, SceneObject* sourceObject) const;

    // ---- towers and genes
    EffectHandle ApplyInvincible(SceneObject* target, float duration, Material* material);
    void RemoveInvincible(SceneObject* target);
    void ApplyManaGainLock(SceneObject* target, float duration);
    void ApplyDisabledItem(SceneObject* target, float duration);
    void ApplyCrippling(SceneObject* target, float blockChance);

    // ---- enemies
    EffectHandle ApplyEnemyAuraAttackBuff(EnemyBase* target, EnemyBase* source, float value,
                                          EPropertyBonusType bonusType, float duration);
    EffectHandle ApplyEnemyAuraDebuffImmunity(EnemyBase* target, EnemyBase* source, float duration);
    EffectHandle ApplyEnemyAuraKnockbackImmunity(EnemyBase* target, EnemyBase* source, float duration);
    void ApplyEnemyAuraRegeneration(EnemyBase* target, EnemyBase* source, float amount,
                                    EPropertyBonusType bonusType);
    EffectHandle ApplyRiderChargeImmunity(EnemyBase* target);
    void RemoveEnemyControlImmunity(EnemyBase* target, EffectHandle effect);
    // Freeze, slow, wounds, plague and cold venom.
    void RemoveDebuffStatuses(SceneObject* targetObject);

    // ---- what bullets leave behind
    void TriggerFrozenFogKillWatchers(EnemyBase* enemy, SceneObject* killingSourceObject);
    void PreloadToxicAcidPoolRuntimeResource();
    void PreloadLavaPoolRuntimeResource();
    // ---- what towers have from the tags of their neighbours
    static std::optional<TowerTagEffectConfig> TryResolveTowerTagEffectConfig(
        const TowerTagConfiguration& configuration);
    // Adds the tags that the tower reacts to; false when it has no tag effect.
    static bool TryGetTowerTagEffectRequirements(const TowerTagConfiguration& configuration,
                                                 std::vector<EItemTag>& affectedTags);
    // Hands the magnitudes to the service that owns the effect.
    void ApplyTowerTagEffectValues(TowerBase& tower, const TowerTagEffectConfig& config, float magnitude,
                                   float secondaryMagnitude);
    void ResetTowerTagEffectValues(SceneObject& towerObject, const TowerTagEffectConfig& config);

private:
    void SetProjectileStatusTagBonus(EntityHandle tower, TowerTagEffectKind kind, float magnitude);
    AbilitySystemComponent* TryEnsureEntity(SceneObject* target) const;
    template <class MakeSpec>
    EffectHandle ApplyBetweenEnemies(EnemyBase* target, EnemyBase* source, MakeSpec makeSpec);

    const StatusSession& session_;
    GameplayStatusHostService& statusHost_;
    ProjectileStatusService& projectileStatuses_;
    GameplayStatusCatalog definitions_;
    std::unique_ptr<WoundRuntimeService> wounds_;
    std::unique_ptr<FrozenFogRuntimeService> frozenFog_;
    std::unique_ptr<IceLavaService> iceLava_;
    bool disposed_ = false;
};

}  // namespace game
