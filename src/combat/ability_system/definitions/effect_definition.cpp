/*
 * Turns a builder into a shared, constant definition, or throws if its values contradict each
 * other. The checks run on the definition's own copy, so the builder can be changed and used
 * again.
 */
#include "combat/ability_system/definitions/effect_definition.h"

#include "combat/ability_system/definitions/effect_logic.h"
#include "engine/base/error.h"
#include "engine/base/text.h"

#include <cmath>

namespace game {

std::shared_ptr<const GameplayEffectDefinition> GameplayEffectDefinitionBuilder::Build() const {
    return std::make_shared<const GameplayEffectDefinition>(*this);
}

GameplayEffectDefinition::GameplayEffectDefinition(const GameplayEffectDefinitionBuilder& builder)
    : data_(builder) {
    const auto refuse = [](const char* message) { engine::ThrowArgument(message, "builder"); };
    if (engine::IsBlank(data_.assetId)) refuse("GameplayEffect AssetId 不能为空。");
    // NaN passes any comparison with 0 unnoticed, so finiteness is tested separately. A duration
    // of 0 is refused only for the type Duration.
    if (!std::isfinite(data_.duration) ||
        (data_.durationType == GameplayEffectDurationType::Duration && data_.duration <= 0))
        refuse("Duration Effect 必须配置正持续时间。");
    if (!std::isfinite(data_.period) || data_.period < 0 ||
        (data_.durationType == GameplayEffectDurationType::Instant && data_.period > 0))
        refuse("Instant Effect 不能配置 Period，Period 也不能为负数。");
    if (data_.stacking.maximumStacks < 1) refuse("GameplayEffect 必须配置有效的叠层策略。");
    // Logic() dereferences this pointer without a check, so it must never stay null.
    if (!data_.logic) data_.logic = EmptyGameplayEffectLogic::Instance();
}

}  // namespace game
