#pragma once

#include "combat/ability_system/damage/gameplay_source.h"

#include <memory>

namespace game {

class AbilitySystemComponent;

// One bonus at one AttributeContributionService. The default one means that there is none; a stale one never
// names a newer bonus.
struct AttributeContributionHandle {
    // The service's number, never used twice.
    std::int64_t scope = 0;
    std::int64_t id = 0;

    constexpr bool IsValid() const { return scope != 0 && id > 0; }
    constexpr bool operator==(const AttributeContributionHandle&) const = default;
    constexpr std::int32_t GetHashCode() const {
        return CombineHash(static_cast<std::int32_t>(scope), static_cast<std::int32_t>(id));
    }
};

enum class ArmorContributionKind : std::int32_t { Keep, CombatStart, CombatEnd };

// The armor effects of the statuses, which keep one part for each source.
class IArmorContributions {
public:
    virtual ~IArmorContributions() = default;
    // False unless the owner has this very effect and it holds a part of the source.
    virtual bool RemoveContribution(AbilitySystemComponent& owner, ArmorContributionKind kind,
                                    const GameplaySource& source, EffectHandle expectedEffect) = 0;
};

// One source's part of an armor effect.
class ArmorContributionHandle {
public:
    ArmorContributionHandle() = default;
    ArmorContributionHandle(std::weak_ptr<IArmorContributions> content,
                            const std::shared_ptr<AbilitySystemComponent>& owner,
                            const GameplaySource& source, ArmorContributionKind kind, EffectHandle effect);

    // The owner still plays as the same unit.
    bool IsValid() const;
    bool Remove() const;
    EffectHandle Effect() const { return effect_; }

private:
    std::weak_ptr<IArmorContributions> content_;
    std::weak_ptr<AbilitySystemComponent> owner_;
    EntityHandle entity_;
    GameplaySource source_;
    ArmorContributionKind kind_ = ArmorContributionKind::Keep;
    EffectHandle effect_;
};

}  // namespace game
