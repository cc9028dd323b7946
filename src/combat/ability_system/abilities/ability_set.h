#pragma once

#include "combat/ability_system/definitions/effect_types.h"
#include "combat/ability_system/values/handles.h"

#include <span>
#include <string>
#include <vector>

namespace game {

class GameplayCatalogSet;

struct AbilitySetAbility {
    AbilityRuntimeId definition;
    bool activateOnGrant = false;
};

// Abilities and lasting effects that are granted and revoked together.
class GameplayAbilitySet {
public:
    GameplayAbilitySet(std::string id, std::vector<AbilitySetAbility> abilities,
                       std::vector<GameplayEffectSpec> effects);

    const std::string& Id() const { return id_; }
    std::span<const AbilitySetAbility> Abilities() const { return abilities_; }
    std::span<const GameplayEffectSpec> Effects() const { return effects_; }

    // Each effect must be an instance of its own that can be taken back: that is what belongs to one grant.
    void Validate(const GameplayCatalogSet& catalogs) const;

private:
    std::string id_;
    std::vector<AbilitySetAbility> abilities_;
    std::vector<GameplayEffectSpec> effects_;
};

// One grant of a set to one owner.
struct AbilitySetHandle {
    EntityHandle owner;
    std::int32_t index = 0;
    std::int32_t generation = 0;

    constexpr bool IsValid() const { return owner.IsValid() && generation > 0; }
    constexpr bool operator==(const AbilitySetHandle&) const = default;
    constexpr std::int32_t GetHashCode() const {
        return CombineHash(CombineHash(owner.GetHashCode(), index), generation);
    }
};

}  // namespace game
