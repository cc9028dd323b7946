#pragma once

#include "combat/unit_state/contributions/attribute_contribution_service.h"

namespace game {

// One bonus slot of a rule that moves with the rule from unit to unit: a coating's, a skill's. It has at most
// one bonus at a time. Changes that still wait lapse when a newer direct one overtakes them, and when the
// binding goes away.
class AttributeContributionBinding {
public:
    AttributeContributionBinding(std::string_view ruleId, EUnitProperty property, EPropertyBonusType bonus,
                                 std::string_view instanceSlot);
    ~AttributeContributionBinding();
    AttributeContributionBinding(AttributeContributionBinding&&) noexcept = default;
    AttributeContributionBinding& operator=(AttributeContributionBinding&&) noexcept;

    // Now. No owner, or 0, clears.
    void Set(const IUnitHost* owner, float value,
             std::span<const AttributeDependencyInput> dependencies = {});
    void Set(AttributeContributionService* service, std::int32_t objectId, EntityHandle entity, float value,
             std::span<const AttributeDependencyInput> dependencies = {});
    // As a state command, if the owner still is the same unit then. `beforeCommit` may call it off.
    void SetAndThen(const IUnitHost* owner, float value, std::function<void()> beforeCommit = {},
                    std::function<void()> committed = {}, std::function<void()> failed = {});
    void Clear();
    // `committed` runs also when the removal fails.
    void ClearAndThen(const IUnitHost* owner, std::function<void()> committed);
    void CancelPendingChanges();

    // As it was given; 0 when the slot is empty or lives elsewhere.
    float GetValue(const IUnitHost* owner) const;
    float GetValue(const AttributeContributionService* service, std::int32_t objectId,
                   EntityHandle entity) const;

private:
    struct Slot;
    class SourceCommand;

    // Shared with the commands that wait.
    std::shared_ptr<Slot> slot_;
};

}  // namespace game
