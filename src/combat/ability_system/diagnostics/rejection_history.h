#pragma once

#include "combat/ability_system/definitions/ability_types.h"
#include "combat/ability_system/definitions/effect_types.h"

#include <array>
#include <string>
#include <vector>

namespace game {

// The latest activations and effects that were refused. Off until somebody looks for a reason.
class GameplayRejectionHistory {
public:
    struct Entry {
        double time = 0;
        EntityHandle owner;
        EntityHandle source;
        AbilityHandle ability;
        EffectRuntimeId effect;
        AbilityActivationStatus abilityStatus = AbilityActivationStatus::Activated;
        EffectRejectReason effectReason = EffectRejectReason::None;
        bool isEffect = false;
    };
    static constexpr std::int32_t kCapacity = 128;

    bool IsEnabled() const { return enabled_; }
    void SetEnabled(bool enabled) { enabled_ = enabled; }

    // What succeeded or was queued leaves no entry.
    void RecordAbility(double time, EntityHandle owner, AbilityHandle ability,
                       const AbilityActivationResult& result);
    void RecordEffect(double time, EntityHandle owner, const GameplayEffectSpec& spec,
                      const EffectApplyResult& result);
    void Add(const Entry& entry);
    void Clear() { head_ = count_ = 0; }
    std::int32_t Count() const { return count_; }

    // One line each, the oldest first.
    void AppendTo(std::vector<std::string>& lines) const;
    // The same, in place of what the list held.
    void CopyTo(std::vector<std::string>& lines) const;

private:
    std::array<Entry, kCapacity> entries_;
    std::int32_t head_ = 0;
    std::int32_t count_ = 0;
    bool enabled_ = false;
};

}  // namespace game
