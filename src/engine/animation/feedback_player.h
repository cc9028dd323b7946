#pragma once

#include "engine/base/color.h"
#include "engine/registry/operations.h"
#include "engine/scene/component.h"
#include "engine/tween/tween.h"

#include <memory>
#include <vector>

namespace engine {

// One small effect of a feedback. A folder adds kinds of its own by registering a class with this base.
class Feedback {
public:
    virtual ~Feedback() = default;
    float delay = 0;
    // Starts it on the player's object, and says how long it lasts.
    virtual float Play(Component& player) = 0;
    // Ends it early and puts back what it changed.
    virtual void Stop() {}
};

// Plays a list of small effects together: a jump in size, a flash, a shake. Queues wait for `completed`,
// which comes exactly once for each play, also when the list is empty or the object is switched off midway.
class FeedbackPlayer : public Component {
public:
    std::vector<std::shared_ptr<Feedback>> effects;
    OperationList completed;

    // May be called again at any time.
    void Initialize() { Stop(); }
    // From the beginning, also while it plays.
    void Play();
    void Stop();
    bool IsPlaying() const { return isPlaying_; }
    // Seconds of the longest effect, as of the last play.
    float Duration() const { return duration_; }

    void OnDisable() override { Stop(); }
    // It may have been played while it was inactive.
    void OnDestroy() override { Stop(); }

private:
    float Begin(Feedback& effect);
    void Complete();

    bool isPlaying_ = false;
    float duration_ = 0;
    std::vector<Tween> calls_;
};

}  // namespace engine
