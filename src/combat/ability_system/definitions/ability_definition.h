#pragma once

#include "combat/ability_system/definitions/ability_types.h"
#include "combat/ability_system/tags/tag_query.h"

#include <memory>
#include <span>
#include <string>
#include <vector>

namespace game {

class GameplayAbility;
class GameplayAbilityDefinition;

// `assetId` and `logic` are required.
struct GameplayAbilityDefinitionBuilder {
    std::string assetId;
    GameplayAbilityExecutionPolicy executionPolicy = GameplayAbilityExecutionPolicy::Instant;
    GameplayAbilityReactivationPolicy reactivationPolicy = GameplayAbilityReactivationPolicy::AllowConcurrent;
    // The owner's tags end a running execution when they match one of these.
    std::vector<GameplayTagQuery> cancellationQueries;
    GameplayTagQuery requiredTags;
    GameplayTagQuery blockedByTags;
    std::vector<GameplayTagId> executionGrantedTags;
    std::vector<GameplayAbilityCost> costs;
    EffectRuntimeId cooldownEffect;
    float cooldownDuration = 0;  // seconds
    std::shared_ptr<GameplayAbility> logic;

    std::shared_ptr<const GameplayAbilityDefinition> Build() const;
};

// One kind of ability. Never changes; its logic is shared by all owners and executions.
class GameplayAbilityDefinition {
public:
    explicit GameplayAbilityDefinition(const GameplayAbilityDefinitionBuilder& builder);

    const std::string& AssetId() const { return data_.assetId; }
    GameplayAbilityExecutionPolicy ExecutionPolicy() const { return data_.executionPolicy; }
    GameplayAbilityReactivationPolicy ReactivationPolicy() const { return data_.reactivationPolicy; }
    std::span<const GameplayTagQuery> CancellationQueries() const { return data_.cancellationQueries; }
    const GameplayTagQuery& RequiredTags() const { return data_.requiredTags; }
    const GameplayTagQuery& BlockedByTags() const { return data_.blockedByTags; }
    std::span<const GameplayTagId> ExecutionGrantedTags() const { return data_.executionGrantedTags; }
    // One for each attribute, float ones first.
    std::span<const GameplayAbilityCost> Costs() const { return data_.costs; }
    EffectRuntimeId CooldownEffect() const { return data_.cooldownEffect; }
    float CooldownDuration() const { return data_.cooldownDuration; }
    GameplayAbility& Logic() const { return *data_.logic; }

private:
    GameplayAbilityDefinitionBuilder data_;
};

}  // namespace game
