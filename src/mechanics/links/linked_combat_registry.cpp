/*
 * Keeps the combat rules that linked genes have lent to units, together with each rule's progress
 * towards its next mana. RegisterSource stores a gene's rule set, BindTarget makes or renews the
 * record of a unit, and SetContributions copies the rules into that record with a timer and a kill
 * counter for each copy. Progress can outlive a link: ClearTargetContributions hands it to the
 * suspension store while an update runs, and SetContributions takes it back. Removing a source
 * also strips its contributions from each target.
 */
#include "mechanics/links/linked_combat_registry.h"

#include "combat/unit_state/persistence/progress_arithmetic.h"
#include "engine/base/numbers.h"

#include <cmath>

namespace game {

// Pays for each whole interval that fits into the time, so one long frame can pay several times.
// With an interval of 2, 1.5 elapsed and 3 more seconds, the total is 4.5: the value is paid twice
// and 0.5 stays in elapsed.
std::int32_t LinkedCombatContribution::AdvanceInterval(float seconds) {
    // Such a rule has no interval to divide by, so it pays nothing and its timer stands still.
    if (rule.interval <= 0) return 0;
    const double total = static_cast<double>(elapsed) + seconds;
    elapsed = static_cast<float>(std::fmod(total, rule.interval));
    return ManaArithmetic::SaturatingMultiplyPositive(rule.value, ToInt32(std::floor(total / rule.interval)));
}

// Pays on the kill that brings the counter up to auxiliaryValue, then counts from zero again. With
// 3, two kills give 0 and the third gives the value; with 1 or less, each kill pays.
std::int32_t LinkedCombatContribution::AdvanceKill() {
    if (++counter < rule.auxiliaryValue) return 0;
    counter = 0;
    return rule.value;
}

void LinkedCombatTargetRegistration::RemoveSource(std::int32_t sourceId) {
    std::erase_if(Contributions, [&](const auto& one) { return one.sourceId == sourceId; });
}

// OwnerObject stays, so the registration can remain in the map and be bound to the object's next
// entity.
void LinkedCombatTargetRegistration::ReleaseEntity() {
    Contributions.clear();
    Entity = {};
    Ability = {};
}

LinkedCombatRegistry::LinkedCombatRegistry(const StatusSession& session)
    : session_(session),
      sources_(session),
      suspended_({}, [this](const SceneObject& unit, const std::vector<LinkedCombatContribution>& had) {
          // Appends, so that contributions the unit has received in the meantime are kept. A unit
          // without a registration gets nothing back.
          if (const TargetPtr target = FindTarget(&unit))
              target->Contributions.insert(target->Contributions.end(), had.begin(), had.end());
      }) {}

void LinkedCombatRegistry::RegisterSource(SceneObject& gene, EntityHandle entity,
                                          const LinkedCombatRuleSet& rules) {
    // Registering a gene again takes back what its earlier registration gave; units get the new
    // rules only when the link is applied again.
    RemoveSource(gene.InstanceId());
    sources_.Add(gene, entity, rules);
}

void LinkedCombatRegistry::RemoveSource(std::int32_t objectId) {
    if (!sources_.Remove(objectId)) return;
    for (const auto& [id, target] : targets_) target->RemoveSource(objectId);
}

LinkedCombatRegistry::TargetPtr LinkedCombatRegistry::BindTarget(SceneObject& unit, EntityHandle entity) {
    TargetPtr& target = targets_[unit.InstanceId()];
    if (!target) target = std::make_shared<LinkedCombatTargetRegistration>();
    // This has to happen before Entity is overwritten, since the comparison is what reveals a new
    // entity. Without it the contributions and the ability of the former entity would pass to the
    // new one.
    if (target->Entity != entity) target->ReleaseEntity();
    target->OwnerObject = unit;
    target->Entity = entity;
    return target;
}

LinkedCombatRegistry::TargetPtr LinkedCombatRegistry::FindTarget(const SceneObject* unit) const {
    const TargetPtr* known = unit ? targets_.Find(unit->InstanceId()) : nullptr;
    return known ? *known : nullptr;
}

bool LinkedCombatRegistry::IsCurrentTarget(const LinkedCombatTargetRegistration& target) const {
    return target.OwnerObject && session_.IsCurrent(target.OwnerObject.Get(), target.Entity);
}

void LinkedCombatRegistry::ClearTargetContributions(const SceneObject* unit) {
    const TargetPtr target = FindTarget(unit);
    if (!target) return;
    // The target is emptied first, so it no longer holds these contributions when Suspend is
    // called.
    std::vector<LinkedCombatContribution> cleared = std::exchange(target->Contributions, {});
    // Each round moves all contributions of the first one's source to the back and hands them over
    // as one group: A B A becomes B, then A A. The partition is stable because SetContributions
    // later matches them by position. When no update is running, they are simply dropped.
    while (suspended_.IsUpdating() && !cleared.empty()) {
        const auto isOther = [id = cleared.front().sourceId](const auto& one) { return one.sourceId != id; };
        const auto first = std::stable_partition(cleared.begin(), cleared.end(), isOther);
        const auto source = sources_.FindLive(first->sourceId);
        suspended_.Suspend(source ? source->OwnerObject.Get() : nullptr, target->OwnerObject.Get(),
                           {first, cleared.end()});
        cleared.erase(first, cleared.end());
    }
}

void LinkedCombatRegistry::SetContributions(LinkedCombatTargetRegistration& target,
                                            const LinkedCombatSourceRegistration& source,
                                            std::int32_t applicationCount) {
    const std::int32_t id = source.OwnerObject->InstanceId();
    target.RemoveSource(id);
    // Progress comes back only from the suspension. What RemoveSource has just dropped is not
    // looked at, so applying a link again without suspending it starts its timers and counters at
    // zero.
    const auto former = suspended_.Resume(source.OwnerObject.Get(), target.OwnerObject.Get());
    std::size_t number = 0;
    for (std::int32_t application = 0; application < applicationCount; ++application)
        for (std::int32_t i = 0; i < source.Providers.count; ++i, ++number) {
            // The number runs on over all copies of all rules: two applications of three rules use
            // 0 to 5. Each copy takes over the progress that had the same number, and copies
            // beyond the former size start fresh.
            LinkedCombatContribution& one =
                target.Contributions.emplace_back(LinkedCombatContribution{source.Providers.Get(i), id});
            if (!former || number >= former->size()) continue;
            one.elapsed = (*former)[number].elapsed;
            one.counter = (*former)[number].counter;
        }
}

void LinkedCombatRegistry::ResetIntervals() {
    for (const auto& [id, target] : targets_)
        for (LinkedCombatContribution& one : target->Contributions) one.ResetInterval();
}

// The object may be a source, a target or both, so both roles are ended. If the reusable state is
// kept, the emptied registration holds its place in the map until BindTarget uses it again.
void LinkedCombatRegistry::ReleaseEntity(std::int32_t objectId, bool forgetReusableState) {
    RemoveSource(objectId);
    if (const TargetPtr* target = targets_.Find(objectId)) (*target)->ReleaseEntity();
    if (forgetReusableState) targets_.Remove(objectId);
}

void LinkedCombatRegistry::Clear() {
    sources_.Clear();
    suspended_.Clear();
    // The map is already empty while the targets are released. Whoever still holds a TargetPtr
    // finds it without entity and contributions.
    for (const auto& [id, target] : std::exchange(targets_, {})) target->ReleaseEntity();
}

}  // namespace game
