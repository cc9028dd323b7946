#pragma once

#include <memory>

#include "combat/ability_system/values/handles.h"
#include "core/prelude.h"

namespace engine {
class SceneObject;
}

namespace game {

class AbilitySystemComponent;
class EnemyBase;
class PoisonEffectState;
class TowerBase;
struct ActiveGameplayEffect;
struct GameplaySource;
struct PoisonGameplayDefinitions;
struct PoisonStatusContent;
struct StatusSession;

// How the game poisons enemies, reads their poison, settles it and takes it away. Once disposed it answers 0
// or false.
class PoisonRuntimeService {
public:
    // Good until the poison changes.
    struct PoisonEffect {
        AbilitySystemComponent* abilitySystem = nullptr;
        const ActiveGameplayEffect* effect = nullptr;
        const PoisonEffectState* state = nullptr;

        explicit operator bool() const { return state != nullptr; }
    };

    PoisonRuntimeService(const StatusSession& session, const PoisonGameplayDefinitions& definitions);
    void Dispose();

    // A negative delta takes stacks away. True says that the service is live, not that anything was applied.
    bool TryApplyPoison(EnemyBase* enemy, TowerBase* sourceTower, SceneObject* sourceObject,
                        std::int32_t stackDelta);
    bool TryApplyPoison(EnemyBase* enemy, TowerBase* sourceTower, SceneObject* sourceObject,
                        std::int32_t stackDelta, float duration, float damagePerStack);
    // The princess's own, credited to the skill.
    void ApplySkillPoison(EnemyBase& enemy, std::string_view skillId, std::int32_t stacks);

    PoisonEffect TryGetPoisonEffect(const EnemyBase* enemy) const;
    std::int32_t GetPoisonStack(const EnemyBase* enemy) const;
    // The damage that one stack has still to deal.
    float GetRemainingDamageMultiplier(const EnemyBase* enemy) const;
    std::int32_t GetPoisonGunStack(const TowerBase* tower) const;

    // Deals all remaining ticks at once and tells for how many stacks. The poison stays.
    std::int32_t SettleRemainingDamage(EnemyBase* enemy);
    void SettlePoisonAndGrantArmor(EntityHandle target, EntityHandle source,
                                   std::int32_t settledStacksPerArmor, std::int32_t armorPerSettledStack);
    std::int32_t RemovePoisonStacks(EnemyBase* enemy, std::int32_t requested);
    void RemovePoison(SceneObject* target);

private:
    void Apply(EnemyBase& enemy, const GameplaySource& source, std::int32_t stacks, float duration,
               float damagePerStack);

    const StatusSession& session_;
    std::shared_ptr<const PoisonStatusContent> poison_;
    bool active_ = true;
};

}  // namespace game
