/*
 * Plays the clips of named states and writes their values to an object and those below it. A list
 * for each world advances its live animators in the frame. Advance first follows the switches,
 * then moves time on, which calls events and enters followers, and at last writes the pose of the
 * clip chosen by then. States begin through Enter, which counts entries_; code that has called a
 * listener compares that count before it goes on.
 */
#include "engine/animation/animator.h"

#include "engine/base/hash.h"
#include "engine/base/log.h"
#include "engine/registry/register.h"
#include "engine/scene/hook_list.h"
#include "engine/scene/world.h"

#include <cmath>

namespace engine {

// All running animators of a world, in a fixed order.
class Animators {
public:
    // The frame hook keeps this address, so the object has to stay where it was built.
    explicit Animators(World& world) {
        world.AddToFrame(FramePlace::Animate, 0, [this, &world] { Step(world.Clock()); });
    }
    void Join(Animator& animator) { list_.Join(animator); }
    void Leave(Animator& animator) { list_.Leave(animator); }

private:
    void Step(const FrameClock& clock) {
        list_.Walk([&](Component& component) {
            auto& animator = static_cast<Animator&>(component);
            animator.Advance(animator.isUnscaled ? clock.UnscaledDelta() : clock.Delta());
        });
    }
    HookList list_;
};

namespace {

REGISTER_TYPE(DirectionClip)
    .Field("direction", &DirectionClip::direction)
    .Field("clip", &DirectionClip::clip);
REGISTER_TYPE(StateChange)
    .Field("when", &StateChange::when)
    .Field("is", &StateChange::is)
    .Field("to", &StateChange::to);
REGISTER_TYPE(AnimatorState)
    .Field("name", &AnimatorState::name)
    .Field("clip", &AnimatorState::clip)
    .Field("directions", &AnimatorState::directions)
    .Field("speed", &AnimatorState::speed)
    .Field("loops", &AnimatorState::loops)
    .Field("next", &AnimatorState::next)
    .Field("changes", &AnimatorState::changes);
REGISTER_TYPE(AnimatorController).Field("states", &AnimatorController::states);
REGISTER_TYPE(Animator)
    .Property("controller", &Animator::Controller, &Animator::SetController)
    .Field("speed", &Animator::speed)
    .Field("unscaled", &Animator::isUnscaled);

// A chain of states without length would never end.
constexpr int kMostChangesPerStep = 16;

}  // namespace

int AnimatorController::Find(std::string_view name) const {
    for (std::size_t i = 0; i < states.size(); ++i)
        if (states[i].name == name) return static_cast<int>(i);
    return -1;
}

int AnimatorController::Find(std::int32_t hash) const {
    for (std::size_t i = 0; i < states.size(); ++i)
        if (Animator::HashOf(states[i].name) == hash) return static_cast<int>(i);
    return -1;
}

// Large hashes come out negative, so a negative number is a valid hash, unlike the index −1 of
// Find.
std::int32_t Animator::HashOf(std::string_view state) {
    return static_cast<std::int32_t>(Fnv1a32(state));
}

// Enter reads the first clip's length, so the new controller must be in place before it. Switches
// and numbers stay as they were.
void Animator::SetController(Ref<AnimatorController> controller) {
    controller_ = std::move(controller);
    bound_.clear();
    Enter(0, 0);
}

void Animator::OnLiveChanged(bool isLive) {
    Animators& all = World().Module<Animators>();
    if (isLive) {
        all.Join(*this);
        return;
    }
    all.Leave(*this);
    // Switched off alone it freezes; an object that comes back begins anew.
    if (!Object().IsActive()) Enter(0, 0);
}

// A negative index turns into a huge one in the cast and fails the same range check. The pointer
// holds only until the next Enter or a change of the controller's states.
const AnimatorState* Animator::State() const {
    if (alone_.clip) return &alone_;
    if (!controller_ || static_cast<std::size_t>(state_) >= controller_->states.size()) return nullptr;
    return &controller_->states[static_cast<std::size_t>(state_)];
}

AnimationClip* Animator::ShownClip() const {
    const AnimatorState* state = State();
    if (!state) return nullptr;
    if (state->directions.empty()) return state->clip.Get();
    const Vector2 wanted{GetFloat("MoveX"), GetFloat("MoveY")};
    const DirectionClip* best = &state->directions.front();
    // Directions are compared at unit length, so a long one gains nothing: for (0.8, -0.6), (1, 0)
    // scores 0.8 and (0, -1) 0.6. On a tie, as with both numbers at 0, the earlier entry stays.
    for (const DirectionClip& candidate : state->directions)
        if (Dot(candidate.direction.Normalized(), wanted) > Dot(best->direction.Normalized(), wanted))
            best = &candidate;
    return best->clip.Get();
}

// The clip played alone has to go before ShownClip is asked, or it would give the length. Half of
// a 0.4 second clip starts at 0.2. No pose is written yet.
void Animator::Enter(int state, float normalizedTime) {
    state_ = state;
    alone_ = {};
    ++entries_;
    const AnimationClip* clip = ShownClip();
    time_ = clip ? normalizedTime * clip->length : 0;
}

void Animator::Play(std::string_view state, int, float normalizedTime) {
    const int found = FindState(state);
    if (found >= 0) return Enter(found, normalizedTime);
    // Some ask in every frame.
    if (unknownState_ == state) return;
    unknownState_ = state;
    LogWarning("There is no animation state '" + unknownState_ + "'.", Object().Path());
}

// Enter clears alone_, so the clip is filled in after it. It has no changes and no follower, so
// neither a switch nor its end leads out of it.
void Animator::PlayClip(Ref<AnimationClip> clip, float clipSpeed) {
    Enter(state_, 0);
    alone_.clip = std::move(clip);
    alone_.speed = clipSpeed;
}

// An unknown hash changes nothing and is not logged.
void Animator::Play(std::int32_t stateHash, int, float normalizedTime) {
    const int found = controller_ ? controller_->Find(stateHash) : -1;
    if (found >= 0) Enter(found, normalizedTime);
}

Animator::StateInfo Animator::CurrentState() const {
    const AnimatorState* state = State();
    if (!state) return {};
    const AnimationClip* clip = ShownClip();
    const float length = clip ? clip->length : 0;
    // A state without length reads as 1, ended, so whoever waits for its end is let go. The name
    // is a view into the state's own string.
    return {state->name, HashOf(state->name), length > 0 ? time_ / length : 1, length, state->loops};
}

float Animator::ClipLength(std::string_view name) const {
    if (!controller_) return 0;
    const auto isIt = [&](const Ref<AnimationClip>& clip) { return clip && clip->AssetName() == name; };
    for (const AnimatorState& state : controller_->states) {
        if (isIt(state.clip)) return state.clip->length;
        for (const DirectionClip& direction : state.directions)
            if (isIt(direction.clip)) return direction.clip->length;
    }
    return 0;
}

// A switch that was never set reads as false, and so already fulfils a change that asks for false.
bool Animator::GetBool(const std::string& name) const {
    const auto found = switches_.find(name);
    return found != switches_.end() && found->second;
}

float Animator::GetFloat(const std::string& name) const {
    const auto found = numbers_.find(name);
    return found == numbers_.end() ? 0 : found->second;
}

void Animator::ResetToFirstPose() {
    Enter(0, 0);
    WritePose();
}

void Animator::Advance(float seconds) {
    // Listeners of events may end it.
    const Ref<Animator> self(*this);
    // Switches come first, so that a state they lead to gets the whole step.
    FollowSwitches();
    MoveOn(seconds * speed);
    if (self) WritePose();
}

void Animator::FollowSwitches() {
    for (int i = 0; i < kMostChangesPerStep; ++i) {
        const AnimatorState* state = State();
        if (!state) return;
        int next = -1;
        // The first change that fits and names a known state wins; one with an unknown target
        // leaves the choice to those after it.
        for (const StateChange& change : state->changes)
            if (next < 0 && GetBool(change.when) == change.is) next = FindState(change.to);
        if (next < 0 || next == state_) return;
        Enter(next, 0);
    }
}

void Animator::MoveOn(float seconds) {
    for (int i = 0; i < kMostChangesPerStep && State(); ++i) {
        // Copies: a listener may change the controller.
        const bool loops = State()->loops;
        const float pace = State()->speed;
        const int next = State()->next.empty() ? -1 : FindState(State()->next);
        const Ref<AnimationClip> clip = ShownClip();
        const float length = clip ? clip->length : 0;
        const float from = time_, to = from + seconds * pace;
        const bool goesOn = !loops && next >= 0 && to >= length;
        // Set before the events, so that a listener sees the new time and a state it enters keeps
        // its own.
        time_ = to;
        const std::uint32_t entry = entries_;
        const Ref<Animator> self(*this);
        // An event at the very end belongs to it, though the next state begins at the same moment.
        if (clip) RaiseEvents(*clip, from, goesOn ? std::nextafter(to, to + 1) : to);
        if (!self || !goesOn || entry != entries_) return;
        // What is left of this step belongs to the follower.
        seconds = pace > 0 ? (to - length) / pace : 0;
        Enter(next, 0);
    }
}

// Needs a current state. The start counts and the end does not, so two steps that meet on an
// event's time do not both call it. Looping at length 0.5, a step from 0.6 to 1.4 covers rounds 1
// and 2 and calls an event of 0.25 at 0.75 and 1.25.
void Animator::RaiseEvents(const AnimationClip& clip, float from, float to) {
    if (clip.events.empty() || to <= from) return;
    const bool loops = State()->loops && clip.length > 0;
    const std::uint32_t entry = entries_;
    const Ref<Animator> self(*this);
    const Ref<const AnimationClip> alive(clip);
    // A long frame may hold several rounds; the rest of an absurd number is dropped.
    const float firstRound = loops ? std::floor(from / clip.length) : 0;
    const float lastRound = loops ? std::min(std::floor(to / clip.length), firstRound + 100) : 0;
    for (float round = firstRound; round <= lastRound; ++round)
        for (std::size_t i = 0; alive && i < clip.events.size(); ++i) {
            const float at = clip.events[i].time + round * clip.length;
            if (at >= from && at < to) Call(clip.events[i]);
            // A listener has begun something else.
            if (!self || entry != entries_) return;
        }
}

// Calls the operation on each component of that type on this object, not on children; an unknown
// name calls none. Without a dot nothing is looked up as an operation, as npos + 1 would wrap to 0
// and take the whole text.
void Animator::Call(const ClipEvent& event) {
    const std::size_t dot = event.call.find('.');
    const TypeInfo* type = TypeInfo::TryFind(std::string_view(event.call).substr(0, dot));
    const OperationInfo* operation = type && dot != event.call.npos
                                         ? type->FindOperation(std::string_view(event.call).substr(dot + 1))
                                         : nullptr;
    const Ref<SceneObject> object(Object());
    // Copied, as a listener may destroy the clip and the event with it.
    const std::int32_t given = event.number;
    for (std::size_t i = 0; operation && object && i < object->ComponentCount(); ++i) {
        Component& component = object->ComponentAt(i);
        void* target = type->From(component);
        if (!target) continue;
        std::int32_t number = given;
        void* const arguments[] = {&number};
        object->World().RunHook(component, [&](Component&) {
            operation->call(static_cast<char*>(target) + operation->offset,
                            operation->parameters.empty() ? nullptr : arguments);
        });
    }
}

void Animator::WritePose() {
    const Ref<AnimationClip> clip = ShownClip();
    if (!clip) return;
    auto found = bound_.find(clip);
    if (found == bound_.end()) found = bound_.emplace(clip, BoundClip(*clip, Object())).first;
    const float length = clip->length;
    const bool wraps = State()->loops && length > 0;
    try {
        // At length 1, time 1.3 becomes 0.3 when looping; without looping, 0.7 in a clip of 0.5 is
        // held at 0.5, the last pose.
        found->second.Apply(wraps ? time_ - std::floor(time_ / length) * length : std::min(time_, length));
    } catch (...) {
        // Told once. The states go on without their pictures: rules wait for them.
        LogException(std::current_exception(), Object().Path());
        // Later frames find the empty binding left here, so the clip is not tied again until
        // SetController clears the map.
        bound_.erase(clip);
        bound_.emplace(clip, BoundClip());
    }
}

}  // namespace engine
