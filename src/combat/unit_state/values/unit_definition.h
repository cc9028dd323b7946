#pragma once

#include "combat/ability_system/values/integer_rounding.h"
#include "combat/unit_state/values/attribute_source.h"

#include <limits>

namespace game {

class GameplayAbilitySet;
class GameplayUnitDefinition;
using GameplayUnitDefinitionPtr = std::shared_ptr<const GameplayUnitDefinition>;

// No item and no enemy has more.
constexpr std::int32_t kMostArmor = 99999;

enum class GameplayUnitRole : std::int32_t { Unspecified, Tower, Gene, Enemy, Boss };

// Fill in what differs from a weak unit without limits, then Build().
struct GameplayUnitDefinitionBuilder {
    std::string id;
    std::string version;
    std::int64_t health = 0;
    std::int64_t armor = 0;
    std::int64_t mana = 0;
    float attack = 0;
    float attackSpeed = 0;
    float criticalChance = 0;
    float criticalMultiplier = 1;
    float moveSpeed = 0;
    float mass = 1;
    GameplayUnitRole role = GameplayUnitRole::Unspecified;
    std::shared_ptr<const GameplayAbilitySet> abilities = nullptr;
    // Scalars beyond the core ones above, each at most once.
    std::vector<UnitAttributeBase> additionalAttributes = {};
    float attackSpeedMaximum = std::numeric_limits<float>::infinity();
    float attackMaximum = std::numeric_limits<float>::infinity();
    std::int64_t armorMaximum = std::numeric_limits<std::int64_t>::max();
    GameplayIntegerRounding maximumHealthRounding = GameplayIntegerRounding::TowardZero;

    // Argument errors for what is missing or contradicts itself.
    GameplayUnitDefinitionPtr Build() const;
};

// What a unit of one content starts with. Never changes; `Version` says from which state of the content it
// was made.
class GameplayUnitDefinition {
public:
    explicit GameplayUnitDefinition(GameplayUnitDefinitionBuilder builder);

    const std::string& Id() const { return data_.id; }
    const std::string& Version() const { return data_.version; }
    // The base of maximum health.
    std::int64_t Health() const { return data_.health; }
    std::int64_t Armor() const { return data_.armor; }
    std::int64_t Mana() const { return data_.mana; }
    float Attack() const { return data_.attack; }
    float AttackSpeed() const { return data_.attackSpeed; }
    float CriticalChance() const { return data_.criticalChance; }
    float CriticalMultiplier() const { return data_.criticalMultiplier; }
    float MoveSpeed() const { return data_.moveSpeed; }
    float Mass() const { return data_.mass; }
    GameplayUnitRole Role() const { return data_.role; }
    const std::shared_ptr<const GameplayAbilitySet>& Abilities() const { return data_.abilities; }
    std::span<const UnitAttributeBase> AdditionalAttributes() const { return data_.additionalAttributes; }
    float AttackSpeedMaximum() const { return data_.attackSpeedMaximum; }
    float AttackMaximum() const { return data_.attackMaximum; }
    std::int64_t ArmorMaximum() const { return data_.armorMaximum; }
    GameplayIntegerRounding MaximumHealthRounding() const { return data_.maximumHealthRounding; }

    // Whether screens show the property and links may raise it.
    bool SupportsProperty(EUnitProperty property) const;

private:
    GameplayUnitDefinitionBuilder data_;
};

}  // namespace game
