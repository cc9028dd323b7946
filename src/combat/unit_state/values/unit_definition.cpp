/*
 * Checks a unit's definition once, when it is built, and then answers which properties such a unit
 * has. Build hands a copy of the builder to the constructor, which throws on bad data, so a
 * finished definition has passed every check here. SupportsProperty leans on that: core properties
 * cannot hide among the additional ones.
 */
#include "combat/unit_state/values/unit_definition.h"

#include "engine/base/enumerators.h"
#include "engine/base/error.h"
#include "engine/base/holds.h"
#include "engine/base/text.h"

#include <algorithm>
#include <cmath>

namespace game {
namespace {

constexpr float kInfinity = std::numeric_limits<float>::infinity();

bool IsFinite(std::initializer_list<float> values) {
    return std::all_of(values.begin(), values.end(), [](float value) { return std::isfinite(value); });
}

// A limit may be endless upwards only.
bool IsLimit(float maximum) {
    // NaN fails the comparison and is refused along with negative infinity.
    return maximum > -kInfinity;
}

// These have no place among the additional attributes; CheckAdditional refuses them there.
bool IsCore(EUnitProperty property) {
    switch (property) {
        case EUnitProperty::Atk:
        case EUnitProperty::AttackSpeed:
        case EUnitProperty::CriHitRate:
        case EUnitProperty::CriHitDamage:
        case EUnitProperty::MoveSpeed: return true;
        default: return false;
    }
}

void CheckAdditional(const std::vector<UnitAttributeBase>& attributes) {
    for (std::size_t i = 0; i < attributes.size(); ++i) {
        const EUnitProperty property = attributes[i].property;
        // Looks only at the entries before this one, so the second of two equal properties is the
        // one that throws.
        const auto earlier = attributes.begin() + static_cast<std::ptrdiff_t>(i);
        const bool isRepeated = std::any_of(attributes.begin(), earlier, [&](const UnitAttributeBase& other) {
            return other.property == property;
        });
        if (property == EUnitProperty::None || isRepeated) ThrowArgument("单位标量定义缺失身份或重复。");
        if (IsCore(property)) ThrowArgument("核心属性不能在附加定义中重复声明。");
    }
}

}  // namespace

GameplayUnitDefinitionPtr GameplayUnitDefinitionBuilder::Build() const {
    return std::make_shared<const GameplayUnitDefinition>(*this);
}

GameplayUnitDefinition::GameplayUnitDefinition(GameplayUnitDefinitionBuilder builder)
    : data_(std::move(builder)) {
    const bool isRole = Holds(kEvery<GameplayUnitRole>, data_.role);
    // Health, mana and move speed may be 0, but mass must be above 0.
    if (IsBlank(data_.id) || data_.health < 0 || data_.mana < 0 || IsBlank(data_.version) ||
        !data_.abilities || !isRole ||
        !IsFinite({data_.attack, data_.attackSpeed, data_.criticalChance, data_.criticalMultiplier,
                   data_.moveSpeed, data_.mass}) ||
        data_.moveSpeed < 0 || data_.mass <= 0)
        ThrowArgument("单位定义包含缺失 ID、无效数值或缺失 AbilitySet。");
    if (!IsLimit(data_.attackSpeedMaximum) || !IsLimit(data_.attackMaximum) || data_.armorMaximum < 0)
        ThrowArgument("单位定义的属性上限无效。");
    if (!IsDefined(data_.maximumHealthRounding)) ThrowOutOfRange("maximumHealthRounding");
    CheckAdditional(data_.additionalAttributes);
}

// The order of the tests matters, as each settles some roles for good. A tower asked for MoveSpeed
// passes them all, reaches the additional attributes and gets false, because a core property is
// never listed there.
bool GameplayUnitDefinition::SupportsProperty(EUnitProperty property) const {
    switch (property) {
        case EUnitProperty::Hp:
        case EUnitProperty::MaxHp:
        case EUnitProperty::Armor: return Role() != GameplayUnitRole::Enemy;
        default: break;
    }
    // A Gene has the health and armor properties answered above and nothing else.
    if (Role() == GameplayUnitRole::Gene) return false;
    if (property == EUnitProperty::Atk || property == EUnitProperty::AttackSpeed) return true;
    // Returns before the additional attributes are searched, so those listed for an enemy do not
    // count here.
    if (Role() == GameplayUnitRole::Enemy) return property == EUnitProperty::MoveSpeed;
    if (property == EUnitProperty::CriHitRate || property == EUnitProperty::CriHitDamage) return true;
    return std::any_of(data_.additionalAttributes.begin(), data_.additionalAttributes.end(),
                       [&](const UnitAttributeBase& attribute) { return attribute.property == property; });
}

}  // namespace game
