#pragma once

#include "combat/statuses/gameplay_status_catalog.h"
#include "combat/statuses/owned_status_effect.h"
#include "core/prelude.h"
#include "engine/base/ordered_map.h"
#include "engine/base/vector.h"

#include <memory>

namespace engine {
class SceneObject;
}

namespace game {

class EnemyBase;
class PlunderDebtService;
struct DamageInfo;
struct EnemyTraitConfiguration;
struct StatusSession;

// Holds the traits of the enemies of a combat session, at most one for each enemy.
class EnemyTraitService {
public:
    class TraitState;
    class FlashQuery;
    class RefractionContact;
    class RefractionProcessor;

    EnemyTraitService(const StatusSession& session, GameplayStatusCatalog statuses,
                      std::shared_ptr<const PoisonResistanceStatusContent> poisonResistance);
    ~EnemyTraitService();

    static bool Supports(std::string_view id);
    // True when the enemy holds a trait afterwards. One that it held before stays, and the new one is left
    // out.
    bool Register(EnemyBase* enemy, std::string_view id, const EnemyTraitConfiguration& configuration);

    // A trait that is used up isn't held.
    bool HasTrait(const EnemyBase* enemy, std::string_view id) const {
        return FindHeld(enemy, id) != nullptr;
    }
    bool IsShapeShiftImmune(const EnemyBase* enemy) const { return HasTrait(enemy, "GE_ET_AntiMagic"); }
    float GetRefractionRadius(const EnemyBase* enemy) const;
    float GetPhantomLifetimeReduction(const EnemyBase* enemy) const;
    bool HasHeatPowerBoost(const EnemyBase* enemy) const;
    std::int32_t TraitCount() const { return static_cast<std::int32_t>(traits_.size()); }

    // Once for each hit.
    void ResolveCriticalImmunity(EnemyBase* enemy, DamageInfo& hit);
    void NotifyMagicProtectionConsumed(EnemyBase* enemy, bool isDepleted);
    void SetCommanderMarked(EnemyBase* enemy, bool isMarked);

    // Each is empty when the enemy can't take a status.
    OwnedStatusEffect ApplyMagicProtection(EnemyBase* enemy, std::int32_t protectionHits);
    OwnedStatusEffect ApplyDebridement(EnemyBase* enemy, float period, float maximumHealthFraction,
                                       std::int32_t woundStacksPerPeriod);
    OwnedStatusEffect ApplyCorrosion(EnemyBase* enemy, float healPercent);
    OwnedStatusEffect ApplyHeatPowerBoost(EnemyBase* enemy, float dashDistanceEquivalent);
    OwnedStatusEffect ApplyStoneSkin(EnemyBase* enemy, std::int32_t immuneWoundStacks);
    OwnedStatusEffect ApplyPoisonResistance(EnemyBase* enemy, float cleansePeriod, float cleansePercent);
    bool TryConsumeMagicProtection(EnemyBase* enemy, float incomingDamage);

    static Vector2 Forward(const EnemyBase& enemy);
    // Puts the enemy up to this much nearer to the dragon, where there is room for it.
    static void Flash(EnemyBase* enemy, float distance);

    void Tick(float deltaTime);
    void FlushWeightConsumers();
    void Release(SceneObject* owner);
    void Clear();
    void Dispose();

    const StatusSession& Session() const { return session_; }
    PlunderDebtService& PlunderDebts() { return *plunderDebt_; }
    RefractionProcessor& Refraction() { return *refraction_; }

private:
    // Shared, because a rule may end its own trait.
    using StatePtr = std::shared_ptr<TraitState>;

    bool IsActive() const;
    // Also that of an enemy whose death is being told.
    EntityHandle FindEntity(const EnemyBase* enemy) const;
    StatePtr Find(const EnemyBase* enemy) const;
    StatePtr FindHeld(const EnemyBase* enemy, std::string_view id) const;
    AbilitySystemComponent* TryGetStatusTarget(const EnemyBase* enemy) const;
    void CopyStatesTo(std::vector<StatePtr>& states) const;

    const StatusSession& session_;
    GameplayStatusCatalog statusDefinitions_;
    std::shared_ptr<const PoisonResistanceStatusContent> poisonResistance_;
    std::unique_ptr<PlunderDebtService> plunderDebt_;
    std::unique_ptr<RefractionProcessor> refraction_;
    // By the instance id of the enemy's object.
    OrderedMap<std::int32_t, StatePtr> traits_;
    bool weightConsumersDirty_ = false;
    bool disposed_ = false;
};

}  // namespace game
