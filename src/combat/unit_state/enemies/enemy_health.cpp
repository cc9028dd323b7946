/*
 * Computes the whole-number health an enemy starts with and keeps it in the integer attributes of
 * its ability system. Initialization multiplies three base factors and rounds up, then applies the
 * registered multipliers to that result with a second rounding. The binding clamps what it writes
 * and reads through the component until CaptureDeath, after which it answers from its own copy.
 * Writes have no effect before Bind, and Clear returns to the unbound state.
 */
#include "combat/unit_state/enemies/enemy_health.h"

#include "combat/ability_system/component/ability_system_component.h"
#include "combat/unit_state/schema/combat_attribute_schema.h"
#include "combat/unit_state/state/unit_state.h"
#include "engine/base/error.h"
#include "engine/base/text.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace game {

// ---- EnemyHealthArithmetic

std::int64_t EnemyHealthArithmetic::CeilClamped(double value) {
    // 2^63 is exact as a double, while the int64 maximum is not. Casting a value this large would
    // be undefined, so the comparison comes first; just below it doubles are already whole, and
    // ceil cannot reach it.
    constexpr double kTwoTo63 = 9223372036854775808.0;
    // Written so that NaN gives 0.
    if (!(value > 0)) return 0;
    return value >= kTwoTo63 ? std::numeric_limits<std::int64_t>::max()
                             : static_cast<std::int64_t>(std::ceil(value));
}

std::int64_t EnemyHealthArithmetic::Scale(std::int64_t value, float multiplier) {
    // The float product of 100 and 1.1f lands on 110. Widening before the multiplication would
    // keep the small excess of 1.1f and round up to 111.
    const float product = static_cast<float>(value) * multiplier;
    return std::max<std::int64_t>(1, CeilClamped(static_cast<double>(product)));
}

// ---- EnemyHealthInitialization

namespace {

void RequireRule(std::string_view ruleId) {
    if (IsBlank(ruleId)) ThrowArgument("生成生命输入必须声明规则。");
}

}  // namespace

void EnemyHealthInitialization::Reset(float contentHealth, float waveFactor, float curseReduction) {
    contentHealth_ = contentHealth;
    waveFactor_ = waveFactor;
    curseReduction_ = curseReduction;
    multipliers_.clear();
}

void EnemyHealthInitialization::SetMultiplier(std::string_view ruleId, float multiplier) {
    RequireRule(ruleId);
    // Only occurrence 0 is replaced, so entries from AddMultiplier under the same rule stay, and
    // the replaced one keeps its place in the list.
    const auto existing = std::find_if(multipliers_.begin(), multipliers_.end(), [&](const auto& input) {
        return input.occurrence == 0 && input.ruleId == ruleId;
    });
    if (existing != multipliers_.end())
        existing->multiplier = multiplier;
    else
        multipliers_.push_back({std::string(ruleId), 0, multiplier});
}

std::int32_t EnemyHealthInitialization::AddMultiplier(std::string_view ruleId, float multiplier) {
    RequireRule(ruleId);
    std::int32_t latest = 0;
    for (const MultiplierInput& input : multipliers_)
        if (input.ruleId == ruleId) latest = std::max(latest, input.occurrence);
    multipliers_.push_back({std::string(ruleId), latest + 1, multiplier});
    return latest + 1;
}

std::int64_t EnemyHealthInitialization::CalculateBeforeCallbacks() const {
    const float health = contentHealth_ * waveFactor_ * curseReduction_;
    return std::max<std::int64_t>(1, EnemyHealthArithmetic::CeilClamped(static_cast<double>(health)));
}

std::int64_t EnemyHealthInitialization::CalculateAfterCallbacks(std::int64_t initialHealth) const {
    // The multipliers are combined before a single rounding: 1.2 and 1.1 give 1.32, so 88 becomes
    // 116.16 and then 117. With none registered the product is 1, but the health still passes
    // through float.
    float product = 1;
    for (const MultiplierInput& input : multipliers_) product *= input.multiplier;
    return EnemyHealthArithmetic::Scale(initialHealth, product);
}

std::vector<AttributeDependencyInput> EnemyHealthInitialization::CaptureInputs(const UnitState& state,
                                                                               bool afterCallbacks) const {
    const std::int64_t initialHealth = CalculateBeforeCallbacks();
    std::vector<AttributeDependencyInput> inputs = {
        {state.Id(), "Content.Health.Float", state.Version(), contentHealth_},
        {UnitId(), "Enemy.Wave.HealthFactor", 0, waveFactor_},
        {UnitId(), "Skill.CursedDoll.HealthFactor", 0, curseReduction_},
        {state.Id(), "FloatProduct.Ceil.ClampLong.Minimum1", state.Version(), initialHealth}};
    // The index in the key records the order of registration; the occurrence tells repeated
    // entries of one rule apart.
    for (std::size_t i = 0; i < multipliers_.size(); ++i) {
        const MultiplierInput& input = multipliers_[i];
        inputs.emplace_back(
            UnitId(),
            "Callback." + std::to_string(i) + "." + input.ruleId + "." + std::to_string(input.occurrence), 0,
            input.multiplier);
    }
    if (afterCallbacks)
        inputs.emplace_back(state.Id(), "LongTimesFloat.Ceil.ClampLong.Minimum1", state.Version(),
                            CalculateAfterCallbacks(initialHealth));
    return inputs;
}

// ---- EnemyHealthBinding

void EnemyHealthBinding::Bind(const std::shared_ptr<AbilitySystemComponent>& target,
                              const CombatAttributeSchema& schema) {
    if (!target) ThrowArgumentNull("target");
    abilitySystem_ = target;
    entity_ = target->Owner();
    health_ = schema.Health;
    maximumHealth_ = schema.MaximumHealth;
    // Has to be reset before Set, because CanWrite refuses while a death is captured.
    deathCaptured_ = false;
    initializing_ = true;
    Set(1, 1);
}

void EnemyHealthBinding::Clear() {
    *this = {};
}

bool EnemyHealthBinding::IsCurrent() const {
    // The owner is compared anew on each call, so a component that has passed to another entity is
    // neither read nor written.
    return abilitySystem_ && abilitySystem_->Owner() == entity_ && abilitySystem_->IsOperational();
}

std::int64_t EnemyHealthBinding::Health() const {
    if (deathCaptured_) return deathHealth_;
    return IsCurrent() ? abilitySystem_->IntegerAttributes().Get(health_) : 1;
}

std::int64_t EnemyHealthBinding::MaximumHealth() const {
    if (deathCaptured_) return deathMaximumHealth_;
    return IsCurrent() ? abilitySystem_->IntegerAttributes().Get(maximumHealth_) : 1;
}

void EnemyHealthBinding::Set(std::int64_t current, std::int64_t maximum) {
    if (!CanWrite()) return;
    GameplayIntegerAttributeSet& integers = abilitySystem_->IntegerAttributes();
    integers.RunTransaction([&] {
        // The maximum goes first because the cap on current health reads it back: Set(200, 100)
        // stores 100 and 100.
        integers.Set(maximumHealth_, std::max<std::int64_t>(1, maximum));
        integers.Set(health_, std::max<std::int64_t>(0, std::min(current, integers.Get(maximumHealth_))));
    });
}

void EnemyHealthBinding::SetCurrent(std::int64_t value) {
    // No cap at the maximum here, so 120 of 100 is possible; Recover can clip it.
    if (CanWrite()) abilitySystem_->IntegerAttributes().Set(health_, std::max<std::int64_t>(0, value));
}

void EnemyHealthBinding::SetMaximum(std::int64_t maximum, bool fillCurrent) {
    if (!CanWrite()) return;
    GameplayIntegerAttributeSet& integers = abilitySystem_->IntegerAttributes();
    integers.RunTransaction([&] {
        integers.Set(maximumHealth_, std::max<std::int64_t>(1, maximum));
        const std::int64_t allowed = integers.Get(maximumHealth_);
        // Without filling, current health can only fall: 80 of 100 becomes 50 under a maximum of
        // 50, while a higher maximum leaves it at 80.
        integers.Set(health_, fillCurrent ? allowed : std::min(integers.Get(health_), allowed));
    });
}

std::int64_t EnemyHealthBinding::Damage(std::int64_t amount) {
    if (amount < 1 || !CanWrite()) return 0;
    const std::int64_t applied = std::min(amount, Health());
    SetCurrent(Health() - applied);
    return applied;
}

std::int64_t EnemyHealthBinding::Recover(std::int64_t amount, bool clipExistingOverflow) {
    if (amount < 1 || !CanWrite()) return 0;
    const std::int64_t health = Health();
    const std::int64_t maximum = MaximumHealth();
    if (health < maximum) {
        // Limiting the amount to the missing health also keeps a huge amount from overflowing the
        // sum. At 90 of 100, recovering 50 gives 10.
        const std::int64_t applied = std::min(amount, maximum - health);
        SetCurrent(health + applied);
        return applied;
    }
    // Clipping lowers health yet still returns 0, as nothing was recovered.
    if (clipExistingOverflow && health > maximum) SetCurrent(maximum);
    return 0;
}

void EnemyHealthBinding::CaptureDeath() {
    if (deathCaptured_) return;
    // Both getters switch to the stored copies once the flag is set, so the flag comes last. A
    // repeated call returns early and keeps the first values.
    deathHealth_ = Health();
    deathMaximumHealth_ = MaximumHealth();
    deathCaptured_ = true;
}

}  // namespace game
