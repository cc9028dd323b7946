#include "field/physics2d/world/event_dispatcher.h"

#include "engine/base/profiler_counter.h"
#include "engine/base/scratch_list.h"

#include <algorithm>
#include <tuple>

namespace game {
namespace {

using engine::ProfilerCounter;
ProfilerCounter EnterPairCounter(ProfilerCounter::kScripts, "LightPhysicsSystem.Events.EnterPairs");
ProfilerCounter StayPairCounter(ProfilerCounter::kScripts, "LightPhysicsSystem.Events.StayPairs");
ProfilerCounter ExitPairCounter(ProfilerCounter::kScripts, "LightPhysicsSystem.Events.ExitPairs");

// The order in which the pipeline lists them.
bool IsBefore(const LightCollisionManifold& a, const LightCollisionManifold& b) {
    return std::tie(a.HasStatic, a.First, a.Second) < std::tie(b.HasStatic, b.First, b.Second);
}

}  // namespace

void EventDispatcher::Dispatch(const ColliderRegistry& registry,
                               std::vector<LightCollisionManifold>& manifolds, std::int32_t frame) {
    if (counts_.frame != frame) counts_ = {.frame = frame};
    Step current = std::exchange(spare_, {});
    current.contacts.swap(manifolds);
    if (current.placesRevision != registry.PlacesRevision()) {
        current.colliders.assign(registry.Colliders().begin(), registry.Colliders().end());
        current.placesRevision = registry.PlacesRevision();
    }

    // Who leaves while this step is told belongs to the next one.
    const std::size_t leftCount = left_.size();
    leftIds_.Clear();
    for (const std::int32_t id : left_) leftIds_.FindOrAdd(static_cast<std::uint32_t>(id), 0);

    const std::uint32_t clears = clears_;
    std::uint32_t pass = ++passes_;
    const engine::ScratchList<char> isLasting, isNew;
    Compare(current, *isLasting, *isNew);
    const auto report = [&](LightContactPhase phase, const Step& step, std::size_t at) {
        Report(phase, step, at);
        // A listener has started another pass: its contacts are now the ones before.
        if (std::exchange(pass, passes_) != passes_) Compare(current, *isLasting, *isNew);
    };

    for (std::size_t at = 0; leftCount > 0 && at < previous_.contacts.size(); ++at) {
        if (!isLasting[at] || !IsInterrupted(previous_.contacts[at].PairKey)) continue;
        ++counts_.exit;
        report(LightContactPhase::Exit, previous_, at);
    }
    for (std::size_t at = 0; at < current.contacts.size(); ++at) {
        // A listener has ended the world, and with it all contacts.
        if (clears != clears_) return;
        const LightCollisionManifold& contact = current.contacts[at];
        if (isNew[at] || IsInterrupted(contact.PairKey)) {
            ++counts_.enter;
            report(LightContactPhase::Enter, current, at);
        } else {
            ++counts_.stay;
            if (contact.IsStayHeard) report(LightContactPhase::Stay, current, at);
        }
    }
    for (std::size_t at = 0; at < previous_.contacts.size(); ++at) {
        if (isLasting[at]) continue;
        ++counts_.exit;
        report(LightContactPhase::Exit, previous_, at);
    }
    if (clears != clears_) return;
    // A pass that a listener started may have taken some of them already.
    left_.erase(left_.begin(), left_.begin() + std::ptrdiff_t(std::min(leftCount, left_.size())));
    spare_ = std::exchange(previous_, std::move(current));
    spare_.contacts.clear();
    EnterPairCounter.Set(counts_.enter);
    StayPairCounter.Set(counts_.stay);
    ExitPairCounter.Set(counts_.exit);
}

// Tells which contacts of the step before go on, and which of the current ones are new. Most last and stand
// in the same order as before, so a walk along both lists leaves few to be looked up: those that begin or
// end, and those of a collider whose place has changed.
void EventDispatcher::Compare(const Step& current, std::vector<char>& isLasting, std::vector<char>& isNew) {
    const std::vector<LightCollisionManifold>&before = previous_.contacts, &now = current.contacts;
    isLasting.assign(before.size(), false);
    isNew.assign(now.size(), false);
    endedKeys_.Clear();
    const engine::ScratchList<std::size_t> begun;
    std::size_t old = 0;
    const auto passOver = [&] {
        endedKeys_.FindOrAdd(before[old].PairKey, static_cast<std::int32_t>(old));
        ++old;
    };
    for (std::size_t at = 0; at < now.size(); ++at) {
        while (old < before.size() && before[old].PairKey != now[at].PairKey &&
               IsBefore(before[old], now[at]))
            passOver();
        if (old < before.size() && before[old].PairKey == now[at].PairKey)
            isLasting[old++] = true;
        else
            begun->push_back(at);
    }
    while (old < before.size()) passOver();
    for (const std::size_t at : begun) {
        const std::int32_t found = endedKeys_.Find(now[at].PairKey);
        if (found >= 0)
            isLasting[static_cast<std::size_t>(found)] = true;
        else
            isNew[at] = true;
    }
}

void EventDispatcher::Report(LightContactPhase phase, const Step& step, std::size_t at) {
    // Copies: a listener may have another pass take the step's place.
    const LightCollisionManifold contact = step.contacts[at];
    const engine::Ref<ColliderSource> pair[] = {step.colliders[static_cast<std::size_t>(contact.First)],
                                                step.colliders[static_cast<std::size_t>(contact.Second)]};
    for (const bool isFirst : {true, false}) {
        // The first one's listeners may have switched off or destroyed the second.
        ColliderSource* collider = pair[!isFirst].Get();
        if (collider && collider->ListensTo(phase) && collider->IsActiveAndEnabled())
            collider->Dispatch(phase, {pair[isFirst], isFirst ? contact.Normal : -contact.Normal,
                                       contact.ContactPoint, contact.Penetration});
    }
}

bool EventDispatcher::IsInterrupted(std::uint64_t pairKey) const {
    return leftIds_.Find(pairKey >> 32) >= 0 || leftIds_.Find(pairKey & 0xFFFFFFFFu) >= 0;
}

void EventDispatcher::Clear() {
    ++clears_;
    left_.clear();
    previous_.contacts.clear();
}

bool EventDispatcher::HadContact(std::int32_t colliderId) const {
    const auto id = static_cast<std::uint32_t>(colliderId);
    return std::ranges::any_of(previous_.contacts, [id](const LightCollisionManifold& contact) {
        return contact.PairKey >> 32 == id || (contact.PairKey & 0xFFFFFFFFu) == id;
    });
}

}  // namespace game
