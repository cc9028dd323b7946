#include "field/physics2d/world/event_dispatcher.h"

#include "engine/base/profiler_counter.h"
#include "engine/base/scratch_list.h"

#include <algorithm>

namespace game {
namespace {

using engine::ProfilerCounter;
ProfilerCounter EnterPairCounter(ProfilerCounter::kScripts, "LightPhysicsSystem.Events.EnterPairs");
ProfilerCounter StayPairCounter(ProfilerCounter::kScripts, "LightPhysicsSystem.Events.StayPairs");
ProfilerCounter ExitPairCounter(ProfilerCounter::kScripts, "LightPhysicsSystem.Events.ExitPairs");

// The keys of a crowd's contacts don't fit the cache, so a walk through them asks for those ahead of it.
void LookAhead(const KeyIndex& keys, const std::vector<LightCollisionManifold>& contacts, std::size_t at) {
    constexpr std::size_t kAhead = 16;
    if (at + kAhead < contacts.size()) keys.Prefetch(contacts[at + kAhead].PairKey);
}

void Report(LightContactPhase phase, const LightCollisionManifold& manifold) {
    for (const engine::Ref<ColliderSource>* self : {&manifold.First, &manifold.Second}) {
        // The first one's listeners may have switched off or destroyed the second.
        ColliderSource* collider = self->Get();
        if (collider && collider->ListensTo(phase) && collider->IsActiveAndEnabled())
            collider->Dispatch(phase, manifold.CreateInfoFor(collider));
    }
}

}  // namespace

void EventDispatcher::Dispatch(std::vector<LightCollisionManifold>& manifolds, std::int32_t frame) {
    if (counts_.frame != frame) counts_ = {.frame = frame};
    std::vector<LightCollisionManifold> current = std::move(spare_);
    current.swap(manifolds);
    currentKeys_.Clear();
    for (std::size_t at = 0; at < current.size(); ++at) {
        LookAhead(currentKeys_, current, at);
        currentKeys_.FindOrAdd(current[at].PairKey, static_cast<std::int32_t>(at));
    }

    // Who leaves while this step is told belongs to the next one.
    const std::size_t leftCount = left_.size();
    leftIds_.Clear();
    for (const std::int32_t id : left_) leftIds_.FindOrAdd(static_cast<std::uint32_t>(id), 0);

    const std::uint32_t clears = clears_, pass = ++passes_;
    // Which contacts of the step before go on. Worth nothing once a listener has started another pass.
    const engine::ScratchList<char> isLasting;
    isLasting->resize(previous_.size());
    // Most contacts last and stand in the same order as before: only where the lists part is one looked up.
    std::size_t expected = 0;
    const auto wasThere = [&](std::uint64_t pairKey) {
        if (expected >= previous_.size() || previous_[expected].PairKey != pairKey) {
            const std::int32_t found = previousKeys_.Find(pairKey);
            if (found < 0) return false;
            expected = static_cast<std::size_t>(found);
        }
        if (pass == passes_) isLasting[expected] = true;
        ++expected;
        return true;
    };
    for (std::size_t at = 0; leftCount > 0 && at < previous_.size(); ++at) {
        const LightCollisionManifold& contact = previous_[at];
        if (!IsInterrupted(contact.PairKey) || currentKeys_.Find(contact.PairKey) < 0) continue;
        ++counts_.exit;
        Report(LightContactPhase::Exit, LightCollisionManifold(contact));
    }
    for (std::size_t at = 0; at < current.size(); ++at) {
        const LightCollisionManifold& manifold = current[at];
        // A listener has ended the world, and with it all contacts.
        if (clears != clears_) return;
        const bool isNew = !wasThere(manifold.PairKey) || IsInterrupted(manifold.PairKey);
        ++(isNew ? counts_.enter : counts_.stay);
        Report(isNew ? LightContactPhase::Enter : LightContactPhase::Stay, manifold);
    }
    for (std::size_t at = 0; at < previous_.size(); ++at) {
        if (pass == passes_ && isLasting[at]) continue;
        if (currentKeys_.Find(previous_[at].PairKey) >= 0) continue;
        ++counts_.exit;
        const LightCollisionManifold ended = previous_[at];
        Report(LightContactPhase::Exit, ended);
    }
    if (clears != clears_) return;
    // A pass that a listener started may have taken some of them already.
    left_.erase(left_.begin(), left_.begin() + std::ptrdiff_t(std::min(leftCount, left_.size())));
    std::swap(previousKeys_, currentKeys_);
    previous_.swap(current);
    spare_.swap(current);
    spare_.clear();
    EnterPairCounter.Set(counts_.enter);
    StayPairCounter.Set(counts_.stay);
    ExitPairCounter.Set(counts_.exit);
}

bool EventDispatcher::IsInterrupted(std::uint64_t pairKey) const {
    return leftIds_.Find(pairKey >> 32) >= 0 || leftIds_.Find(pairKey & 0xFFFFFFFFu) >= 0;
}

void EventDispatcher::Clear() {
    ++clears_;
    left_.clear();
    previous_.clear();
    previousKeys_.Clear();
}

}  // namespace game
