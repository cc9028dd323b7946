/*
 * An execution collects what it acquires in lists and gives it back once, guarded by a flag.
 * Initialize opens the lists, the Track calls for listeners, cues and tags fill them, and a
 * cancellation or Cleanup empties them. Callbacks run during a release can come back into the same
 * scope, so the steps allow for fields that change under them.
 */
#include "combat/ability_system/abilities/ability_execution_scope.h"

#include "combat/ability_system/abilities/event_wait_source.h"
#include "combat/ability_system/component/ability_system_component.h"

#include <algorithm>

namespace game {

// Relies on Cleanup having emptied the lists of the execution before: they are not cleared here.
void AbilityExecutionScope::Initialize(AbilitySystemComponent& owner, AbilityExecutionHandle handle,
                                       AbilityHandle ability, const GameplayAbilitySpec& spec,
                                       const GameplayAbilityDefinition& definition) {
    owner_ = &owner;
    handle_ = handle;
    ability_ = ability;
    spec_ = spec;
    definition_ = &definition;
    cancellation_.emplace();
    requestedEndReason_ = AbilityEndReason::Completed;
    resourcesReleased_ = false;
    active_ = true;
}

engine::CancellationToken AbilityExecutionScope::GetCancellationToken() const {
    return cancellation_ ? cancellation_->Token() : engine::CancellationToken();
}

void AbilityExecutionScope::TrackListener(EventListenerHandle listener) {
    if (!resourcesReleased_)
        listeners_.push_back(listener);
    else if (owner_)
        owner_->Events().Unregister(listener);
}

// Order is not kept: taking a from [a, b, c] leaves [c, b]. A listener that a release has already
// taken out is not found, and nothing happens.
void AbilityExecutionScope::UntrackListener(EventListenerHandle listener) {
    const auto found = std::find(listeners_.begin(), listeners_.end(), listener);
    if (found == listeners_.end()) return;
    *found = listeners_.back();
    listeners_.pop_back();
}

void AbilityExecutionScope::TrackCue(CueHandle cue) {
    if (!cue.IsValid()) return;
    if (!resourcesReleased_)
        cues_.push_back(cue);
    else if (owner_)
        owner_->Cues().Stop(cue, GameplayCueEvent::Removed);
}

void AbilityExecutionScope::TrackTemporaryTag(GameplayTagId tag) {
    if (!resourcesReleased_)
        temporaryTags_.push_back(tag);
    else if (owner_)
        owner_->Tags().RemoveTag(tag);
}

void AbilityExecutionScope::RequestCancellation(AbilityEndReason reason) {
    if (!active_) return;
    // The tags that go now may ask for the cancellation again, with a smaller reason.
    requestedEndReason_ = std::max(requestedEndReason_, reason);
    // A nested request finds the resources released and cancels the token itself; the outer call
    // sees that and does not cancel twice. A failed release is held back so that the token is
    // still signalled.
    FirstFailure failure;
    failure.Run([&] { ReleaseOwnedResources(); });
    // The run may end inside this, and the scope with it.
    if (cancellation_ && !cancellation_->IsCancelled()) failure.Run([&] { cancellation_->Cancel(); });
    failure.ThrowIfAny();
}

void AbilityExecutionScope::ReleaseOwnedResources() {
    if (std::exchange(resourcesReleased_, true) || !owner_) return;
    // A reference of its own, since a Cleanup inside the loops sets owner_ to null.
    AbilitySystemComponent& owner = *owner_;
    // Taken out first: the tags' listeners may end this execution while we are at it.
    auto listeners = std::exchange(listeners_, {});
    auto cues = std::exchange(cues_, {});
    auto tags = std::exchange(temporaryTags_, {});
    FirstFailure failure;
    for (const EventListenerHandle listener : listeners) owner.Events().Unregister(listener);
    for (const CueHandle cue : cues) failure.Run([&] { owner.Cues().Stop(cue, GameplayCueEvent::Removed); });
    for (const GameplayTagId tag : tags) failure.Run([&] { owner.Tags().RemoveTag(tag); });
    // The lists keep their memory for the next execution.
    const auto giveBack = [](auto& member, auto& list) {
        // Swapped only into an empty list, so entries tracked meanwhile are not lost.
        list.clear();
        if (member.empty()) member.swap(list);
    };
    giveBack(listeners_, listeners);
    giveBack(cues_, cues);
    giveBack(temporaryTags_, tags);
    failure.ThrowIfAny();
}

// Must be asked before Cleanup, which drops the token source and sets the reason back to
// Completed.
AbilityEndReason AbilityExecutionScope::ResolveEndReason(AbilityEndReason fallback) const {
    return IsCancellationRequested() ? requestedEndReason_ : fallback;
}

void AbilityExecutionScope::Cleanup() {
    FirstFailure failure;
    // Needs owner_, so it comes before the fields are cleared. In the loop below the index is
    // checked again, as one Abandon may take several waits off: if the first of three calls
    // removes two, index 1 is skipped and 0 follows.
    failure.Run([&] { ReleaseOwnedResources(); });
    // Waits that the run began and never awaited. From the back: each takes itself off the list.
    for (std::size_t i = waits_.size(); i-- > 0;)
        if (i < waits_.size()) waits_[i]->Abandon();
    owner_ = nullptr;
    definition_ = nullptr;
    spec_ = {};
    requestedEndReason_ = AbilityEndReason::Completed;
    active_ = false;
    ability_ = {};
    handle_ = {};
    cancellation_.reset();
    // Thrown last, so that a failed release still leaves the fields reset.
    failure.ThrowIfAny();
}

}  // namespace game
