#pragma once

#include "combat/ability_system/definitions/ability_types.h"
#include "combat/ability_system/values/handles.h"
#include "engine/time/cancellation.h"

#include <optional>
#include <vector>

namespace game {

class AbilitySystemComponent;
class GameplayAbilityDefinition;
class GameplayEventWaitSource;

// What one running ability has acquired: listeners, lasting cues, tags on its owner, and the token that ends
// its waits. All of it goes when the execution is cancelled or ends. What comes later is given back at once.
class AbilityExecutionScope {
public:
    void Initialize(AbilitySystemComponent& owner, AbilityExecutionHandle handle, AbilityHandle ability,
                    const GameplayAbilitySpec& spec, const GameplayAbilityDefinition& definition);

    bool IsActive() const { return active_; }
    AbilityExecutionHandle Handle() const { return handle_; }
    AbilityHandle Ability() const { return ability_; }
    const GameplayAbilitySpec& Spec() const { return spec_; }
    // Null once the execution has ended.
    const GameplayAbilityDefinition* Definition() const { return definition_; }
    AbilitySystemComponent* OwnerSystem() const { return owner_; }
    engine::CancellationToken GetCancellationToken() const;
    bool IsCancellationRequested() const { return cancellation_ && cancellation_->IsCancelled(); }

    void TrackListener(EventListenerHandle listener);
    void UntrackListener(EventListenerHandle listener);
    void TrackCue(CueHandle cue);
    void TrackTemporaryTag(GameplayTagId tag);
    void TrackWait(GameplayEventWaitSource& wait) { waits_.push_back(&wait); }
    void UntrackWait(const GameplayEventWaitSource& wait) { std::erase(waits_, &wait); }

    // Releases at once and signals the token; the execution ends when its run notices. May end inside this
    // call. Of several reasons the largest counts.
    void RequestCancellation(AbilityEndReason reason);
    void ReleaseOwnedResources();
    // A requested cancellation overrides how the run itself ended.
    AbilityEndReason ResolveEndReason(AbilityEndReason fallback) const;
    void Cleanup();

private:
    AbilitySystemComponent* owner_ = nullptr;
    AbilityExecutionHandle handle_;
    AbilityHandle ability_;
    GameplayAbilitySpec spec_;
    const GameplayAbilityDefinition* definition_ = nullptr;
    std::vector<EventListenerHandle> listeners_;
    std::vector<CueHandle> cues_;
    std::vector<GameplayTagId> temporaryTags_;
    std::vector<GameplayEventWaitSource*> waits_;
    // New for each execution: a wait that was left over must not end with a later one.
    std::optional<engine::CancellationSource> cancellation_;
    AbilityEndReason requestedEndReason_ = AbilityEndReason::Completed;
    bool resourcesReleased_ = false;
    bool active_ = false;
};

}  // namespace game
