#pragma once

#include "engine/animation/clip.h"
#include "engine/scene/component.h"

#include <map>
#include <string_view>

namespace engine {

// One of several clips for a state: the one that fits the parameters "MoveX" and "MoveY" best is played.
struct DirectionClip {
    Vector2 direction;
    Ref<AnimationClip> clip;
};

// Leaves a state as soon as a switch has this value.
struct StateChange {
    std::string when;
    bool is = true;
    std::string to;
};

struct AnimatorState {
    std::string name;
    Ref<AnimationClip> clip;
    std::vector<DirectionClip> directions;
    float speed = 1;
    bool loops = false;
    // Where it goes when its clip has ended; empty: it stays in its last pose.
    std::string next;
    std::vector<StateChange> changes;
};

// States by name; the first one is where an animator begins. Shared by all animators that use it.
class AnimatorController : public DataAsset {
public:
    std::vector<AnimatorState> states;

    // −1 when there is none.
    int Find(std::string_view name) const;
    int Find(std::int32_t hash) const;
};

// Plays states on its object and those below. Poses are written after tweens and before the late hooks. Rules
// wait for it, so it keeps time also where nothing is drawn.
class Animator : public Component {
public:
    static std::int32_t HashOf(std::string_view state);

    struct StateInfo {
        std::string_view name;
        std::int32_t hash = 0;
        // In clip lengths: beyond 1 when it has ended or began again.
        float normalizedTime = 0;
        float length = 0;
        bool loops = false;
        bool IsName(std::string_view other) const { return name == other; }
    };

    AnimatorController* Controller() const { return controller_.Get(); }
    void SetController(Ref<AnimatorController> controller);

    // From inside the call on it is the current state. An unknown one is logged and changes nothing.
    void Play(std::string_view state, int layer = 0, float normalizedTime = 0);
    void Play(std::int32_t stateHash, int layer = 0, float normalizedTime = 0);
    // A clip without a state, at a speed of its own; it stays in its last pose until something else is
    // played.
    void PlayClip(Ref<AnimationClip> clip, float clipSpeed = 1);
    bool HasState(std::string_view state) const { return FindState(state) >= 0; }
    bool HasState(std::int32_t hash) const { return controller_ && controller_->Find(hash) >= 0; }
    StateInfo CurrentState() const;
    // Seconds, without the state's speed; 0 when no state has such a clip.
    float ClipLength(std::string_view clip) const;

    void SetBool(const std::string& name, bool value) { switches_[name] = value; }
    bool GetBool(const std::string& name) const;
    void SetFloat(const std::string& name, float value) { numbers_[name] = value; }
    float GetFloat(const std::string& name) const;

    float speed = 1;
    // Moves on real time: fades go on while the game stands still.
    bool isUnscaled = false;

    // Moves on by so many seconds and writes the pose now, also on an inactive object.
    void Advance(float seconds);
    void EvaluateNow() { Advance(0); }
    // The default state's first pose.
    void ResetToFirstPose();

    void OnLiveChanged(bool isLive) override;

private:
    friend class Animators;
    int FindState(std::string_view name) const { return controller_ ? controller_->Find(name) : -1; }
    const AnimatorState* State() const;
    AnimationClip* ShownClip() const;
    void Enter(int state, float normalizedTime);
    void FollowSwitches();
    void MoveOn(float seconds);
    void RaiseEvents(const AnimationClip& clip, float from, float to);
    void Call(const ClipEvent& event);
    void WritePose();

    Ref<AnimatorController> controller_;
    int state_ = 0;
    // Counts up with each state that begins, so that whoever ran a listener sees whether it went elsewhere.
    std::uint32_t entries_ = 0;
    // Holds a clip that is played without a state, and wins over the controller's while it has one.
    AnimatorState alone_;
    std::string unknownState_;
    // Seconds in the clip; counts on when the clip loops or has ended.
    float time_ = 0;
    std::map<std::string, bool, std::less<>> switches_;
    std::map<std::string, float, std::less<>> numbers_;
    // Clips that were played are kept tied to their objects.
    std::map<Ref<AnimationClip>, BoundClip> bound_;
};

}  // namespace engine
