#pragma once

#include "combat/statuses/status_session.h"

#include <map>
#include <memory>

namespace game {

struct CoatingRuntimeConfiguration;

// What a coating does while it sits on a unit. Everything is undone when it comes off.
class CoatingRuntimeService {
public:
    explicit CoatingRuntimeService(const StatusSession& session) : session_(session) {}
    void Tick(float deltaSeconds);
    void Dispose();

    // While `restoring`, a diamond coating keeps the health input that was saved, and heals nothing.
    bool ApplyNewCoating(SceneObject* owner, const CoatingRuntimeConfiguration& configuration,
                         bool restoring);
    // The same without the link update, for a caller that is undoing a failed one.
    bool StartCoating(SceneObject* owner, const CoatingRuntimeConfiguration& configuration, bool restoring);
    // With a valid handle, only the coating of that entity.
    bool RemoveNewCoating(SceneObject* owner, EntityHandle expected = {});
    // Charms and walls have no attack, and a coating that raises it would be lost on them.
    static bool IsWastedOn(const SceneObject& unit, std::string_view coatingId);
    // Empty without one.
    std::string GetExistingCoatingId(const SceneObject* owner) const;
    std::int32_t GetLinkedCoatingArmor(const SceneObject* owner) const;

    bool DiamondCoatingKeepsOriginalTags() const { return coatingDiamondKeepTags_; }
    void SetCoatingDiamondKeepTags(bool keepsTags);
    // The attack that a glass-coated tower has for each point of its armor.
    float ArmorAttackRatio() const { return coatingArmorAttackRatio_; }
    void SetCoatingArmorAttackRatio(float ratio);

private:
    class CoatingState;
    using StatePtr = std::shared_ptr<CoatingState>;

    const CoatingState* FindCurrent(const SceneObject* owner) const;
    // For a handler of the failure with which a coating started.
    [[noreturn]] void DiscardAndRethrow(const SceneObject& owner);
    // For all states, also when the visit adds or removes some.
    template <class Visit>
    void ForEachState(Visit visit);

    const StatusSession& session_;
    // By the instance ids of the units' objects.
    std::map<std::int32_t, StatePtr> coatingStates_;
    bool coatingDiamondKeepTags_ = false;
    float coatingArmorAttackRatio_ = 0;
    bool disposed_ = false;
};

}  // namespace game
