#pragma once

#include <string_view>
#include <unordered_map>
#include <vector>

#include "combat/statuses/effects/poison_status.h"
#include "combat/statuses/pooled_map.h"
#include "combat/unit_state/contributions/contribution_handles.h"

namespace game {

class AttributeContributionService;
class GameplayAbilitySystemWorld;
class GameplayEntityMap;
class PoisonRuntimeService;

// The game's side of the poison: who may be poisoned, what skills add to it, whom its damage is credited to,
// and how it slows. To poison somebody, use PoisonRuntimeService.
class PoisonGameplayService final : public IPoisonGameplayService {
public:
    // With what skills add to it.
    static float ExtendDuration(float baseDuration);

    void AttachRuntime(GameplayAbilitySystemWorld& world, GameplayEntityMap& entityMap,
                       GameplayTagId debuffImmunityTag);
    void BindRuntime(PoisonRuntimeService* runtime) { runtimeService_ = runtime; }
    void UnbindRuntime(const PoisonRuntimeService* runtime);
    bool IsRuntimeBound(const PoisonRuntimeService* runtime) const { return runtime == runtimeService_; }
    void Clear();

    // Each content id has a number, its source type, from 1; 0 is none.
    std::int32_t RegisterSource(EntityHandle entity, std::string_view contentId);
    std::int32_t SourceTypeOf(std::string_view contentId);
    void UnregisterSource(EntityHandle entity);
    std::int32_t GetSourceTypeId(EntityHandle entity) const;

    void SetPoisonGunStack(EntityHandle tower, std::int32_t stacks);
    // 0 for a tower that is no poison gun.
    std::int32_t GetPoisonGunStack(EntityHandle tower) const;
    // The invalid handle for a target without poison.
    EffectHandle TryGetEffect(EntityHandle target) const;
    void SettlePoisonAndGrantArmor(EntityHandle target, EntityHandle source,
                                   std::int32_t settledStacksPerArmor, std::int32_t armorPerSettledStack);

    bool CanApplyPoison(EntityHandle target) override;
    std::int32_t ResolveIncomingPoisonStacks(std::int32_t stacks) override;
    std::int32_t ResolvePeriodicDamage(EntityHandle target, std::int32_t effectiveStack,
                                       std::int32_t totalStack, float damagePerStack,
                                       std::int32_t triggerCount) override;
    float ResolveCriticalChance() override;
    float ResolveCriticalMultiplier() override;
    float ResolveSlowPercent(std::int32_t totalStack) override;
    void SetSlowPercent(EntityHandle target, float percent) override;
    void NotifyStackChanged(EntityHandle target, std::int32_t previous, std::int32_t current,
                            std::int32_t added) override;
    std::optional<PoisonDamageSource> TryResolveDamageSource(
        const PoisonSourceContribution& contribution) override;
    void ReportDamage(EntityHandle target, const PoisonSourceContribution& contribution,
                      std::int32_t damage) override;
    void RegisterEffect(EntityHandle target, EffectHandle effect) override;
    void UnregisterEffect(EntityHandle target, EffectHandle effect) override;

private:
    struct PoisonSlowSource {
        AttributeContributionService* Contributions = nullptr;
        AttributeContributionHandle Handle;
    };

    PooledMap<EntityHandle, PoisonSlowSource> slowSources_;
    PooledMap<EntityHandle, EffectHandle> effectsByTarget_;
    std::unordered_map<EntityHandle, std::int32_t> poisonGunStacks_;
    std::unordered_map<EntityHandle, std::int32_t> sourceTypeByEntity_;
    // By source type − 1.
    std::vector<InternedText> sourceIds_;
    GameplayAbilitySystemWorld* world_ = nullptr;
    GameplayEntityMap* entityMap_ = nullptr;
    GameplayTagId debuffImmunityTag_;
    PoisonRuntimeService* runtimeService_ = nullptr;
};

}  // namespace game
