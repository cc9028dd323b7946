/*
 * Keeps refused ability activations and effect applications in a fixed ring and renders them as
 * text. The two Record methods drop successes, and everything while recording is disabled, then
 * pass an entry to Add, which overwrites the oldest once the ring is full. The text methods read
 * the same ring back through head_ and count_.
 */
#include "combat/ability_system/diagnostics/rejection_history.h"

#include "engine/base/format.h"

#include <algorithm>

namespace game {

void GameplayRejectionHistory::RecordAbility(double time, EntityHandle owner, AbilityHandle ability,
                                             const AbilityActivationResult& result) {
    if (!enabled_ || result.Succeeded()) return;
    Add({.time = time, .owner = owner, .ability = ability, .abilityStatus = result.status});
}

void GameplayRejectionHistory::RecordEffect(double time, EntityHandle owner, const GameplayEffectSpec& spec,
                                            const EffectApplyResult& result) {
    if (!enabled_ || result.Succeeded()) return;
    Add({.time = time,
         .owner = owner,
         .source = spec.source.entity,
         .effect = spec.effectRuntimeId,
         .effectReason = result.rejectReason,
         .isEffect = true});
}

void GameplayRejectionHistory::Add(const Entry& entry) {
    entries_[static_cast<std::size_t>(head_)] = entry;
    head_ = (head_ + 1) % kCapacity;
    count_ = std::min(count_ + 1, kCapacity);
}

void GameplayRejectionHistory::AppendTo(std::vector<std::string>& lines) const {
    for (std::int32_t i = 0; i < count_; ++i) {
        // head_ is the next slot to write, so head_ - count_ leads to the oldest entry; adding
        // kCapacity keeps the sum from going negative. After 130 records head_ is 2 and count_ is
        // 128, so i = 0 reads slot 2 and i = 127 reads slot 1.
        const Entry& entry = entries_[static_cast<std::size_t>((head_ - count_ + i + kCapacity) % kCapacity)];
        if (entry.isEffect)
            lines.push_back(engine::Format("{0:F3} Effect {1} Owner={2} Source={3} Rejected={4}", entry.time,
                                           entry.effect.value, entry.owner.ToString(),
                                           entry.source.ToString(), NameOf(entry.effectReason)));
        else
            lines.push_back(engine::Format("{0:F3} Ability {1} Owner={2} Rejected={3}", entry.time,
                                           entry.ability.ToString(), entry.owner.ToString(),
                                           NameOf(entry.abilityStatus)));
    }
}

void GameplayRejectionHistory::CopyTo(std::vector<std::string>& lines) const {
    lines.clear();
    AppendTo(lines);
}

}  // namespace game
