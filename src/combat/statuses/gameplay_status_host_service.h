/*
 * Puts statuses into effect on the units that carry them, standing behind many small host
 * interfaces so that each status sees just the calls it needs. A hit's spec goes through
 * TryResolve, which hands back the spec the target is to get; the status rules then ask the
 * matching CanApply method and report with the Add, Set and Remove methods. What is in force is
 * kept in one hidden set of tables, which the TryGet methods read for others. Attach has to come
 * first, since until then the world, the entity map and the freezing service are null.
 */
#pragma once

#include <memory>
#include <optional>

#include "combat/statuses/frozen_status_snapshot.h"
#include "combat/statuses/gameplay_status_catalog.h"

namespace engine {
class Material;
}

namespace game {

// Only pointers and references to these types appear below, so declarations are enough and
// includers are spared their headers.
class EnemyBase;
class FieldItem;
class FreezingService;
class GameplayAbilitySystemWorld;
class GameplayEntityMap;

// Does to real units what their statuses ask for, and remembers it, so that it can all be undone. It also
// decides at each hit which of a shot's statuses the target really gets.
//
// It is made before the statuses are registered, and changes nothing before Attach or after Clear.
class GameplayStatusHostService final : public IFrozenStatusHost,
                                        public ISlowStatusHost,
                                        public IWoundStatusHost,
                                        public IPlaguedStatusHost,
                                        public IColdVenomStatusHost,
                                        public IMagicProtectionStatusHost,
                                        public IInvincibleStatusHost,
                                        public IDebridementStatusHost,
                                        public IHeatPowerStatusHost,
                                        public IControlImmunityStatusHost,
                                        public IEnemyStatusHost,
                                        public ICorrosionStatusHost,
                                        public IItemDisruptionStatusHost,
                                        public IArmorStatusHost,
                                        public IGameplayEffectSpecResolver {
public:
    GameplayStatusHostService();
    // Has to be defined where Tables is complete, because destroying tables_ needs the full type;
    // defaulting it in this header would not compile.
    ~GameplayStatusHostService() override;

    // The world, entity map and freezing service are held as plain pointers without ownership, so
    // they must stay alive for as long as the host is attached.
    void Attach(GameplayAbilitySystemWorld& world, GameplayEntityMap& entityMap,
                const GameplayStatusCatalog& statusCatalog,
                const PoisonGameplayDefinitions& poisonDefinitions, FreezingService& freezing);
    // Undoes what is still in force on units; the effects themselves stay. Failures are thrown at the end.
    void Clear();
    void ForgetObject(std::int32_t objectId);

    // ---- reading
    bool TryGetFrozen(EntityHandle target, EffectHandle& effect, FrozenStatusSnapshot& snapshot) const;
    // As with the other TryGet methods, use the output arguments only after a true return.
    bool TryGetWound(EntityHandle target, EffectHandle& effect, std::int32_t& stacks) const;
    bool TryGetSlowDown(EntityHandle target, EffectHandle& effect, std::int32_t& stacks) const;
    bool TryGetPlagued(EntityHandle target, EffectHandle& effect, float& damageMultiplier) const;
    std::int32_t GetRegisteredWoundStack(EntityHandle target) const;
    bool HasDebuffImmunity(EntityHandle target) const;
    std::int32_t ItemDisruptionProjectionCount() const;

    // A hit offers its specs twice, before and after the critical roll; each gets through at most once.
    bool TryResolve(EntityHandle target, const GameplayEffectSpec& source,
                    GameplayEffectSpecResolveContext context, GameplayEffectSpec& resolved) override;

    // ---- for the status services
    // The look of the invincibility that is about to be applied.
    void PrepareInvincible(EntityHandle target, Material* material);
    // Takes the ability system from the caller, along with the reason that the removal is to
    // carry.
    void RemoveColdVenomEffects(EntityHandle target, AbilitySystemComponent& abilitySystem,
                                GameplayEffectRemovalReason reason);

    // ---- for the rules of the statuses
    bool CanApplyFireDamageTaken(EntityHandle target) const { return TryAcceptEnemy(target) != nullptr; }
    // Like the fire check, this asks just for an enemy and for a host that accepts updates;
    // TakesDebuffs plays no part in either.
    bool CanApplyIceDamageTaken(EntityHandle target) const { return TryAcceptEnemy(target) != nullptr; }
    // The effect handle identifies the bonus: the same handle must be given to
    // RemoveFireDamageTaken, so two effects on one target can be told apart. The ice pair works
    // alike.
    void AddFireDamageTaken(EntityHandle target, EffectHandle effect, float bonusPercent);
    void AddIceDamageTaken(EntityHandle target, EffectHandle effect, float bonusPercent);
    void RemoveFireDamageTaken(EntityHandle target, EffectHandle effect);
    void RemoveIceDamageTaken(EntityHandle target, EffectHandle effect);

    bool CanApplyFrozen(EntityHandle target) override;
    void AddFrozen(EntityHandle target, EffectHandle effect, float massFactor, EntityHandle source,
                   bool fromWaterPuddlePropagation) override;
    // Carries no mass factor, unlike AddFrozen, so a freeze that joins a running one brings no new
    // factor with it.
    void MergeFrozen(EntityHandle target, EffectHandle effect, EntityHandle source,
                     bool fromWaterPuddlePropagation) override;
    void RemoveFrozen(EntityHandle target, EffectHandle effect) override;
    bool CanApplySlowDown(EntityHandle target) override;
    void AddSlowDown(EntityHandle target, EffectHandle effect, std::int32_t stacks) override;
    void SetSlowDownStacks(EntityHandle target, EffectHandle effect, std::int32_t stacks) override;
    void RemoveSlowDown(EntityHandle target, EffectHandle effect) override;
    // Wound, plague and cold venom share the TakesDebuffs test, so a change there shifts all three
    // at once.
    bool CanApplyWound(EntityHandle target) override { return TakesDebuffs(target); }
    void AddWound(EntityHandle target, EffectHandle effect, std::int32_t stacks) override;
    void SetWoundStacks(EntityHandle target, EffectHandle effect, std::int32_t stacks) override;
    void RemoveWound(EntityHandle target, EffectHandle effect) override;
    bool CanApplyPlagued(EntityHandle target) override { return TakesDebuffs(target); }
    // There is no effect handle here, so the target alone identifies the state; the same holds for
    // the other SetActive methods.
    void SetPlaguedActive(EntityHandle target, bool active) override;
    bool CanApplyColdVenom(EntityHandle target) override { return TakesDebuffs(target); }
    float ResolveColdVenomFrozenDuration(EntityHandle target, float baseDuration) override;
    float ResolveColdVenomPoisonDuration(EntityHandle target, float baseDuration) override;

    // Shares its whole work with CleanseDebuffStatuses, so whatever that method learns to remove
    // is also removed by magic protection.
    void CleanseMagicProtectionDebuffs(EntityHandle target) override { CleanseDebuffStatuses(target); }
    void NotifyMagicProtectionConsumed(EntityHandle target, bool depleted) override;
    void CleanseDebuffStatuses(EntityHandle target) override;
    void SetForcedMovementImmunityActive(EntityHandle target, bool active) override;
    void SetKnockbackImmunityActive(EntityHandle target, bool active) override;
    std::int64_t GetMaximumHealth(EntityHandle target) override;
    void SetCorrosionActive(EntityHandle target, bool active) override;
    void ApplyHeatPowerBoost(EntityHandle target, float bonusSpeed) override;
    void RemoveHeatPowerBoost(EntityHandle target) override;

    // The call has no room for a material, so PrepareInvincible must hand over the look before
    // this switches the state on.
    void SetInvincibleActive(EntityHandle target, bool active) override;
    bool CanDisableAutomaticAttacks(EntityHandle target) override;
    void SetAutomaticAttacksDisabled(EntityHandle target, bool active) override;
    bool CanApplyCrippling(EntityHandle target) override;
    void SetCripplingChance(EntityHandle target, float blockChance) override;
    void RemoveCrippling(EntityHandle target) override;
    std::int64_t GetArmor(EntityHandle target) override;
    void SetArmor(EntityHandle target, std::int64_t armor) override;
    void AddArmor(EntityHandle target, std::int64_t armor) override;

private:
    // Defined outside this header, so the bookkeeping can change without touching the includers.
    struct Tables;

    // Does not depend on acceptingUpdates_, which makes it the lookup for work that must still
    // reach a unit while updates are refused.
    EnemyBase* TryGetEnemy(EntityHandle target) const;
    // Null too while the host accepts no updates.
    EnemyBase* TryAcceptEnemy(EntityHandle target) const;
    FieldItem* TryGetItem(EntityHandle target) const;
    AbilitySystemComponent* TryGetAbilitySystem(EntityHandle target) const;
    bool TakesDebuffs(EntityHandle target) const;
    // The caller must have found the enemy already; the reference is const, so the check cannot
    // alter the unit through it. The slow check follows the same pattern.
    bool PassesFreezeCheck(EntityHandle target, const EnemyBase& enemy) const;
    bool PassesSlowCheck(EntityHandle target, const EnemyBase& enemy) const;

    // Works on its own copy of the spec, so the source given to TryResolve stays as it was. An
    // empty result means that there is no spec to apply.
    std::optional<GameplayEffectSpec> Resolve(EntityHandle target, GameplayEffectSpec spec,
                                              GameplayEffectSpecResolveContext context) const;
    std::optional<GameplayEffectSpec> ResolveForEnemy(EntityHandle target, EnemyBase& enemy,
                                                      GameplayEffectSpec spec,
                                                      GameplayEffectSpecResolveContext context) const;
    std::optional<GameplayEffectSpec> ResolveFreeze(EntityHandle target, EnemyBase& enemy,
                                                    GameplayEffectSpec spec) const;
    // Returns a plain spec and not an optional one, so the conversion has no way to turn a hit
    // down; a refusal has to be decided by the caller.
    GameplayEffectSpec AsPoison(GameplayEffectSpec spec) const;

    std::unique_ptr<Tables> tables_;
    GameplayAbilitySystemWorld* world_ = nullptr;
    GameplayEntityMap* entityMap_ = nullptr;
    FreezingService* freezing_ = nullptr;
    // A catalog object of the host's own, whereas the three services above are merely pointed to.
    GameplayStatusCatalog definitions_;
    EffectRuntimeId poisonEffectId_;
    EffectConfigHandle poisonConfigHandle_;
    // While this is false TryAcceptEnemy returns null, and with it the fire and ice checks refuse
    // every target.
    bool acceptingUpdates_ = false;
};

}  // namespace game
