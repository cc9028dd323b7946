#pragma once

#include <span>
#include <string>
#include <vector>

#include "combat/ability_system/definitions/active_effect.h"

namespace game {

// One source's share of a poison.
struct PoisonSourceContribution {
    EntityHandle Source;
    // Where the source's content id stands in the poison service's table; 0 is none.
    std::int32_t SourceTypeId = 0;
    std::int32_t Stacks = 0;
    double LastApplyTime = 0;
};

// Who poisoned one target with how many stacks. The most recent source is the last.
class PoisonEffectState final : public ICustomEffectState {
public:
    // The shares as they were when a hit was submitted: they may change before it is committed.
    struct PendingDamage {
        std::int32_t token = 0;  // 0 while the slot is free
        std::int32_t totalStack = 0;
        std::vector<PoisonSourceContribution> sources;
    };

    std::span<const PoisonSourceContribution> Sources() const { return sources_; }
    std::int32_t SourceCount() const { return static_cast<std::int32_t>(sources_.size()); }
    std::int32_t TotalStackCount() const { return totalStackCount_; }
    float DamagePerStack() const { return damagePerStack_; }
    const PoisonSourceContribution& GetSource(std::int32_t index) const;

    void Initialize(const GameplayEffectSpec& spec, double time, std::int32_t stacks);
    void InitializeRestored(float damagePerStack) { damagePerStack_ = damagePerStack; }
    void AddContribution(const GameplaySource& source, std::int32_t stackDelta, double time);
    void RestoreContribution(EntityHandle entity, std::int32_t sourceTypeId, std::int32_t stacks);
    // Both tell how many stacks went. The most recent sources lose theirs first.
    std::int32_t RemoveSource(EntityHandle entity);
    std::int32_t RemoveStacks(std::int32_t requested);
    void ClearContributions();
    void SetTotalStackCount(std::int32_t requested, const GameplaySource& fallbackSource, double time);

    // The token under which the present shares are kept.
    std::int32_t CapturePendingDamage();
    // Good until the next capture.
    const PendingDamage* TryGetPendingDamage(std::int32_t token) const;
    void DiscardPendingDamage(std::int32_t token);
    std::int32_t PendingDamageCount() const;

    void Reset() override;
    std::string Capture(IGameplayPersistentEntityResolver& entities) const;
    void Restore(const std::string& data, IGameplayPersistentEntityResolver& entities);

private:
    void RecomputeTotal();

    std::vector<PoisonSourceContribution> sources_;
    // Free slots keep their memory, so that ticking allocates nothing.
    std::vector<PendingDamage> pendingDamageSlots_;
    std::int32_t nextPendingDamageToken_ = 0;
    std::int32_t totalStackCount_ = 0;
    float damagePerStack_ = 0;
};

}  // namespace game
