/*
 * Collects weapon settings per tower and turns them, together with direct requests from callers,
 * into statuses and first-hit areas written onto shots. Settings go in through the setters and
 * wait in maps keyed by the tower's entity; when a tower builds a shot, its passive abilities read
 * them back through the two runtime interfaces and pass them on with the event of that shot. Other
 * callers skip the maps and append through a slot, a capture or a flying bullet. Initialize has to
 * run first, because the service counts as active while it has a binding.
 */
#pragma once

#include <array>
#include <memory>
#include <optional>
#include <span>
#include <unordered_map>

#include "combat/ability_system/definitions/effect_types.h"
#include "combat/statuses/effects/weapon_passive_abilities.h"
#include "core/prelude.h"

namespace engine {
class SceneObject;
}

namespace game {

class AbilitySystemComponent;
class BulletRuntime;
class BulletRuntimeSpawnCapture;
class ProjectileEffectSpecs;
class ProjectileEffectSpecWriter;
class ProjectileHitRuleWriter;
class TowerBase;
struct GameplayEvent;
struct GameplayStatusCatalog;
struct GameplayTooltipSnapshot;
struct PoisonGameplayDefinitions;
struct ProjectileHitRuleSpec;
struct StatusSession;

// Where a shot keeps its statuses: pass them, the shot's capture, or the writer pointer of an event. An empty
// one gets a rented writer with the first status.
struct ShotStatusSlot {
    // None of the constructors is explicit, so a call can name its shot directly as the first
    // argument. This one needs an actual pointer variable to refer to; a temporary does not bind.
    ShotStatusSlot(ProjectileEffectSpecWriter*& slot) : writer(slot) {}
    ShotStatusSlot(ProjectileEffectSpecs& specs);
    ShotStatusSlot(BulletRuntimeSpawnCapture& capture);

    // Refers to the shot's own pointer instead of copying it, so a writer rented during one append
    // is found by the next append on that shot. The slot owns nothing and must not outlive the
    // shot data it was made from.
    ProjectileEffectSpecWriter*& writer;
};

// Puts statuses and area rules on shots, merging what one source adds twice, and runs the weapons of towers
// that do so by themselves. "TryAppend" answers whether the service is active, not whether it added anything.
class ProjectileStatusService final : public IProjectileStatusPassiveRuntime,
                                      public IProjectileAreaPassiveRuntime {
public:
    // Both this and the destructor are defined out of line, because Binding is incomplete here and
    // unique_ptr needs the full type to delete it. Defaulting them in the header would break files
    // that include it.
    ProjectileStatusService();
    ~ProjectileStatusService() override;

    // Before this call binding_ is null and the TryAppend calls answer false, which a caller must
    // not take for a refused status.
    void Initialize(const StatusSession& session, const GameplayStatusCatalog& statusDefinitions,
                    const PoisonGameplayDefinitions& poisonDefinitions);
    void Dispose();
    // Not the opposite of active: a new service that was never initialized is inactive too, yet
    // answers false here.
    bool IsDisposed() const { return disposed_; }

    // Gives the tower an entity when it has none. Without any unit, the environment is the source.
    GameplaySource ResolveStatusSource(TowerBase* sourceTower, SceneObject* sourceObject) const;

    // ---- the weapons of towers
    void SetConfig(EntityHandle tower, const ProjectileStatusPassiveConfig& config);
    void SetPlagueGunConfig(EntityHandle tower, float radius, float duration);
    void SetAcidPoolConfig(EntityHandle tower, const AcidPoolWeaponPassiveConfig& config);
    void SetLavaPoolConfig(EntityHandle tower, const LavaPoolWeaponPassiveConfig& config);
    // Erasing a missing key does nothing, so this and its three siblings can be called twice or
    // for a tower without the weapon. Each touches its own map and leaves the handles in
    // passiveAbilities_ alone.
    void RemoveConfig(EntityHandle tower) { configurations_.erase(tower); }
    void RemovePlagueGunConfig(EntityHandle tower) { plagueGunConfigurations_.erase(tower); }
    void RemoveAcidPoolConfig(EntityHandle tower) { acidPoolConfigurations_.erase(tower); }
    void RemoveLavaPoolConfig(EntityHandle tower) { lavaPoolConfigurations_.erase(tower); }
    // The optional holds a copy, which outlasts later changes to the map. To alter the weapon,
    // pass the changed copy to SetConfig.
    std::optional<ProjectileStatusPassiveConfig> TryGetRegisteredConfig(EntityHandle tower) const;
    std::optional<PlagueGunPassiveConfig> TryGetRegisteredPlagueGunConfig(EntityHandle tower) const;
    std::optional<AcidPoolWeaponPassiveConfig> TryGetRegisteredAcidPoolConfig(EntityHandle tower) const;
    std::optional<LavaPoolWeaponPassiveConfig> TryGetRegisteredLavaPoolConfig(EntityHandle tower) const;
    void SetAcidPoolDurationBonus(EntityHandle tower, float bonus);
    void SetLavaPoolDurationBonus(EntityHandle tower, float bonus);
    void SetAreaBonuses(EntityHandle tower, float durationBonus, std::int32_t damageBonus);
    // Grants or removes the four passive abilities. A weapon without its ability loses its configuration.
    void SynchronizeAbilities(AbilitySystemComponent& owner, const GameplaySource& source, bool plague,
                              bool acid, bool lava, bool status);
    void Release(EntityHandle tower);

    // What those abilities do while their tower builds a shot.
    std::optional<ProjectileStatusPassiveConfig> TryGetConfig(EntityHandle tower) const override {
        // The interface and direct callers share one lookup, so both get the same answer. The
        // three other weapons below follow this pattern.
        return TryGetRegisteredConfig(tower);
    }
    void AppendConfiguration(GameplayEvent& event, EntityHandle tower,
                             const ProjectileStatusPassiveConfig& config) override;
    std::optional<PlagueGunPassiveConfig> TryGetPlagueGunConfig(EntityHandle tower) const override {
        return TryGetRegisteredPlagueGunConfig(tower);
    }
    void AppendPlagueGunConfiguration(GameplayEvent& event, EntityHandle tower,
                                      const PlagueGunPassiveConfig& config) override;
    std::optional<AcidPoolWeaponPassiveConfig> TryGetAcidPoolConfig(EntityHandle tower) const override {
        return TryGetRegisteredAcidPoolConfig(tower);
    }
    void AppendAcidPoolConfiguration(GameplayEvent& event, EntityHandle tower,
                                     const AcidPoolWeaponPassiveConfig& config) override;
    std::optional<LavaPoolWeaponPassiveConfig> TryGetLavaPoolConfig(EntityHandle tower) const override {
        return TryGetRegisteredLavaPoolConfig(tower);
    }
    void AppendLavaPoolConfiguration(GameplayEvent& event, EntityHandle tower,
                                     const LavaPoolWeaponPassiveConfig& config) override;

    // ---- statuses on a shot that is being built
    bool TryAppendProjectilePoison(ShotStatusSlot shot, TowerBase* sourceTower, SceneObject* sourceObject,
                                   std::int32_t stackDelta, float baseDuration = 2, float damagePerStack = 1);
    bool TryAppendProjectilePoisonSettlement(ShotStatusSlot shot, TowerBase* sourceTower,
                                             SceneObject* sourceObject, std::int32_t poisonStack,
                                             std::int32_t settledPoisonStackPerArmor,
                                             std::int32_t armorPerSettledPoisonStack);
    bool TryAppendProjectilePoisonAfterWound(ShotStatusSlot shot, TowerBase* sourceTower,
                                             SceneObject* sourceObject, std::int32_t poisonStack,
                                             std::int32_t woundStack, std::int32_t woundThreshold,
                                             float poisonMultiplier);
    void AppendProjectilePoisonChances(ShotStatusSlot shot, TowerBase* sourceTower,
                                       std::span<const ProjectilePoisonChanceConfig> configs);
    bool TryAppendProjectileFrozen(ShotStatusSlot shot, TowerBase* sourceTower, SceneObject* sourceObject,
                                   float duration, float massFactor = 2, bool accumulateDuration = false);
    bool TryAppendProjectileFrozenOnSlowDown(ShotStatusSlot shot, TowerBase* sourceTower,
                                             SceneObject* sourceObject, float chancePercent,
                                             float frozenDuration);
    bool TryAppendProjectileFrozenOnCriticalHit(ShotStatusSlot shot, TowerBase* sourceTower,
                                                SceneObject* sourceObject, float chancePercent,
                                                float frozenDuration);
    // The duration comes before the condition here, whereas the two calls above take the chance
    // first. Mixing them up compiles, because a float turns into an integer silently: 2.5 seconds
    // would end up as 2 required stacks.
    bool TryAppendProjectileFrozenOnPoison(ShotStatusSlot shot, TowerBase* sourceTower,
                                           SceneObject* sourceObject, float frozenDuration,
                                           std::int32_t requiredPoisonStacks);
    bool TryAppendProjectileSlowDown(ShotStatusSlot shot, TowerBase* sourceTower, SceneObject* sourceObject,
                                     std::int32_t stackDelta, float duration);
    bool TryAppendProjectileWound(ShotStatusSlot shot, TowerBase* sourceTower, SceneObject* sourceObject,
                                  std::int32_t stackDelta);
    bool TryAppendProjectileColdVenom(ShotStatusSlot shot, TowerBase* sourceTower, SceneObject* sourceObject,
                                      bool greater);
    // The acid of one of the princess's skills, to which its poison is credited.
    void AppendSkillAcidEffects(ShotStatusSlot shot, std::string_view skillId, float groundedDuration,
                                std::int32_t poisonStack);
    // Takes a finished source, so a caller without a tower or scene object can still say who gets
    // the credit. The two defaults repeat the 2 and 1 of TryAppendProjectilePoison; change them
    // together if acid is to go on matching plain poison.
    void AppendProjectileAcidEffects(ShotStatusSlot shot, const GameplaySource& source,
                                     float groundedDuration, std::int32_t poisonStack,
                                     float poisonBaseDuration = 2, float poisonDamagePerStack = 1);
    bool TryAppendProjectileFireDamageTaken(ShotStatusSlot shot, TowerBase* sourceTower,
                                            SceneObject* sourceObject, float duration, float bonusPercent);
    bool TryAppendProjectileIceDamageTaken(ShotStatusSlot shot, TowerBase* sourceTower,
                                           SceneObject* sourceObject, float duration, float bonusPercent);

    // What these bring to an enemy who has none of it yet, but for what comes only by chance.
    void Tell(GameplayTooltipSnapshot& card, std::span<const GameplayEffectSpec> statuses) const;

    // ---- statuses on a bullet that flies already
    bool TryAppendRuntimeProjectilePoison(BulletRuntime* bullet, TowerBase* sourceTower,
                                          std::int32_t stackDelta);
    // True when the bullet carries any poison.
    bool MultiplyRuntimeProjectilePoisonStacks(BulletRuntime* bullet, float multiplier);

    // ---- areas that a shot leaves at its first hit
    void AppendProjectilePlagueFogRule(ProjectileHitRuleWriter& rules, const GameplaySource& source,
                                       float radius, float plaguedDuration);
    void AppendProjectileAcidPoolWeaponRule(ProjectileHitRuleWriter& rules, const GameplaySource& source,
                                            TowerBase* sourceTower,
                                            const AcidPoolWeaponPassiveConfig& config);
    void AppendProjectileLavaPoolWeaponRule(ProjectileHitRuleWriter& rules, const GameplaySource& source,
                                            TowerBase* sourceTower,
                                            const LavaPoolWeaponPassiveConfig& config);
    // From here on the whole capture is asked for, not a slot: an area is a hit rule with a writer
    // of its own, and a slot leads to the effect writer alone.
    bool TryAppendProjectilePlagueFog(BulletRuntimeSpawnCapture& capture, TowerBase* sourceTower,
                                      SceneObject* sourceObject, float radius, float plaguedDuration);
    // The pool calls share the order scale, tick interval, damage, duration. Damage is the integer
    // between the floats, so a duration put in its place loses its fraction without an error.
    bool TryAppendProjectileAcidPool(BulletRuntimeSpawnCapture& capture, TowerBase* sourceTower,
                                     SceneObject* sourceObject, float scale, float tickInterval,
                                     std::int32_t damage, float duration);
    bool TryAppendProjectileToxicAcidPool(BulletRuntimeSpawnCapture& capture, TowerBase* sourceTower,
                                          SceneObject* sourceObject, float scale, float tickInterval,
                                          std::int32_t damage, float duration, std::int32_t poisonStacks,
                                          std::int32_t poolCount);
    bool TryAppendProjectileLavaPool(BulletRuntimeSpawnCapture& capture, TowerBase* sourceTower,
                                     SceneObject* sourceObject, float scale, float tickInterval,
                                     std::int32_t damage, float duration);
    bool TryAppendProjectileHitRule(BulletRuntimeSpawnCapture& capture, const ProjectileHitRuleSpec& rule);

private:
    struct Binding;
    struct PassiveRegistration {
        // Weak, so this record does not keep the component of a removed tower alive. Lock it
        // before use and expect null once the owner is gone.
        std::weak_ptr<AbilitySystemComponent> Owner;
        // Plague gun, acid pool, lava pool, statuses.
        std::array<AbilityHandle, 4> abilities;
    };

    void ThrowIfDisposed() const;
    // Handles one of the four abilities. The slot is an index into PassiveRegistration::abilities
    // and must match abilityId in the order given there, for example 1 with the acid pool; a wrong
    // pair would mix up the handles of two weapons.
    bool SynchronizeAbility(AbilitySystemComponent& owner, EntityHandle entity, std::size_t slot,
                            bool required, AbilityRuntimeId abilityId, const GameplaySource& source);
    void ClearConfigurations();
    void AppendColdVenom(ShotStatusSlot shot, const GameplaySource& source, bool greater);
    void AppendFirstHitAreas(GameplayEvent& event, const ProjectileStatusPassiveConfig& config);

    // Null while the service is not active.
    std::unique_ptr<Binding> binding_;
    std::unordered_map<EntityHandle, PassiveRegistration> passiveAbilities_;
    // A map per kind of weapon lets one tower have several at once, for example a plague gun and a
    // lava pool, while the unique key keeps it to one configuration of each kind.
    std::unordered_map<EntityHandle, ProjectileStatusPassiveConfig> configurations_;
    std::unordered_map<EntityHandle, PlagueGunPassiveConfig> plagueGunConfigurations_;
    std::unordered_map<EntityHandle, AcidPoolWeaponPassiveConfig> acidPoolConfigurations_;
    std::unordered_map<EntityHandle, LavaPoolWeaponPassiveConfig> lavaPoolConfigurations_;
    bool disposed_ = false;
};

}  // namespace game
