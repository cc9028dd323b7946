#pragma once

#include "combat/unit_state/values/attribute_source.h"

#include <memory>
#include <span>
#include <string>
#include <vector>

namespace game {

class AbilitySystemComponent;
class CombatAttributeSchema;
class UnitState;

// Health is a whole number made of float factors, always rounded up.
struct EnemyHealthArithmetic {
    // 0 for NaN and what is not positive; stops at the largest int64.
    static std::int64_t CeilClamped(double value);
    // At least 1. The product is taken in single precision.
    static std::int64_t Scale(std::int64_t value, float multiplier);
};

// The health with which an enemy spawns: that of its content, times the wave's factor and the curse's, then
// times what difficulty rules register while it spawns.
class EnemyHealthInitialization {
public:
    struct MultiplierInput {
        std::string ruleId;
        // 0 for one that is set; those that are added count from 1.
        std::int32_t occurrence = 0;
        float multiplier = 0;
    };

    // For the next enemy.
    void Reset(float contentHealth, float waveFactor, float curseReduction);
    // One for each rule: a later one replaces it.
    void SetMultiplier(std::string_view ruleId, float multiplier);
    // One more of the rule; answers which one.
    std::int32_t AddMultiplier(std::string_view ruleId, float multiplier);

    std::int64_t CalculateBeforeCallbacks() const;
    std::int64_t CalculateAfterCallbacks(std::int64_t initialHealth) const;
    // How the health came about, for the unit's state to explain.
    std::vector<AttributeDependencyInput> CaptureInputs(const UnitState& state, bool afterCallbacks) const;

    float ContentHealth() const { return contentHealth_; }
    float WaveFactor() const { return waveFactor_; }
    float CurseReduction() const { return curseReduction_; }
    std::span<const MultiplierInput> Multipliers() const { return multipliers_; }

private:
    std::vector<MultiplierInput> multipliers_;
    float contentHealth_ = 0;
    float waveFactor_ = 0;
    float curseReduction_ = 0;
};

// Reads an enemy's health, writes it while the enemy is being set up, and remembers the last values once it
// is dead. Unbound it reads 1.
class EnemyHealthBinding {
public:
    void Bind(const std::shared_ptr<AbilitySystemComponent>& target, const CombatAttributeSchema& schema);
    void Clear();

    void BeginInitialization() { initializing_ = true; }
    void CompleteInitialization() { initializing_ = false; }
    bool IsCurrent() const;
    bool CanWrite() const { return !deathCaptured_ && IsCurrent(); }
    bool CanInitialize() const { return initializing_ && CanWrite(); }

    std::int64_t Health() const;
    std::int64_t MaximumHealth() const;

    // These do nothing unless CanWrite().
    void Set(std::int64_t current, std::int64_t maximum);
    void SetCurrent(std::int64_t value);
    void SetMaximum(std::int64_t maximum, bool fillCurrent);
    // What was taken or given.
    std::int64_t Damage(std::int64_t amount);
    std::int64_t Recover(std::int64_t amount, bool clipExistingOverflow);
    // Freezes both values.
    void CaptureDeath();

private:
    std::shared_ptr<AbilitySystemComponent> abilitySystem_;
    EntityHandle entity_;
    IntegerAttributeId health_;
    IntegerAttributeId maximumHealth_;
    bool deathCaptured_ = false;
    bool initializing_ = false;
    std::int64_t deathHealth_ = 0;
    std::int64_t deathMaximumHealth_ = 0;
};

}  // namespace game
