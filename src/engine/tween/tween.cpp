/*
 * Gives callers a handle onto a shared run. Setters write straight into the run and need one to be
 * there, whereas control calls such as Pause or Kill do nothing on an empty handle. A sequence
 * builds its timeline by adding parts at times derived from its current length. The functions that
 * act on many tweens choose from the list of active runs first and act afterwards. Linking to an
 * object goes through a component placed on it, which kills its tweens from its own hooks.
 */
#include "engine/tween/tween.h"

#include "engine/base/error.h"
#include "engine/scene/component.h"
#include "engine/scene/object.h"
#include "engine/tween/tween_run.h"

#include <algorithm>

namespace engine {
namespace {

// Hangs on an object and ends what is linked to it.
class TweenLinks : public Component {
public:
    struct Link {
        // Weak, so that a link never prolongs the life of a finished run.
        std::weak_ptr<detail::TweenRun> run;
        bool endOnDeactivate;
    };
    std::vector<Link> links;

    void Add(Link link) {
        // Clearing out finished runs here keeps the list short on an object that is animated again
        // and again.
        std::erase_if(links, [](const Link& old) {
            const auto run = old.run.lock();
            return !run || run->isOver;
        });
        links.push_back(std::move(link));
    }
    void OnDisable() override { End(false); }
    void OnDestroy() override { End(true); }

private:
    void End(bool all) {
        // Walks a copy, because a kill callback may link another tween to this object and so
        // change the vector. Deactivation ends just the links that asked for it, destruction ends
        // all.
        for (const Link& link : std::vector<Link>(links))
            if (const auto run = link.run.lock(); run && (all || link.endOnDeactivate)) run->Kill();
    }
};

template <class Match>
int ForAll(const Match& match, void (detail::TweenRun::*act)()) {
    // Callbacks may end others: hold them all first.
    std::vector<std::shared_ptr<detail::TweenRun>> chosen;
    for (detail::TweenRun* run : detail::ActiveTweens())
        if (match(*run)) chosen.push_back(run->shared_from_this());
    int count = 0;
    for (const auto& run : chosen) {
        // An earlier callback in this loop may have ended this one already; it is then neither
        // touched nor counted.
        if (run->isOver) continue;
        ((*run).*act)();
        ++count;
    }
    return count;
}

}  // namespace

Tween& Tween::SetEase(Ease ease, float overshoot) {
    run_->ease = ease;
    run_->overshoot = overshoot;
    // A curve takes precedence when the run eases, so one set earlier must go or this ease would
    // have no effect.
    run_->curve.reset();
    return *this;
}
Tween& Tween::SetEase(const Curve& curve) {
    run_->curve = curve;
    return *this;
}
Tween& Tween::SetDelay(double seconds) {
    run_->delay = std::max(seconds, 0.0);
    return *this;
}
Tween& Tween::SetClock(TweenClock clock) {
    run_->SetClock(clock);
    return *this;
}
Tween& Tween::SetLoops(int count, LoopKind kind) {
    // Any negative count becomes −1, and 0 becomes 1: −5 gives −1, 0 gives 1, 3 stays 3.
    run_->loops = count < 0 ? -1 : std::max(count, 1);
    run_->loopKind = kind;
    return *this;
}
Tween& Tween::SetRelative(bool relative) {
    run_->isRelative = relative;
    return *this;
}
Tween& Tween::SetId(std::string id) {
    run_->id = std::move(id);
    return *this;
}
Tween& Tween::SetTarget(Tracked& target) {
    run_->target = target.GetLife();
    return *this;
}
Tween& Tween::ClearTarget() {
    run_->target = {};
    return *this;
}
Tween& Tween::LinkTo(SceneObject& object, bool endOnDeactivate) {
    // On an object that was never active the component's hooks will not run, but this life ends as well.
    run_->link = object.GetLife();
    // A destroyed object has no hooks left to wait for, so the tween ends here.
    if (object.IsDestroyed())
        Kill();
    else
        object.GetOrAdd<TweenLinks>().Add({run_, endOnDeactivate});
    return *this;
}
Tween& Tween::SetReusable(bool reusable) {
    run_->isReusable = reusable;
    return *this;
}
Tween& Tween::OnStart(std::function<void()> call) {
    run_->onStart = std::move(call);
    return *this;
}
Tween& Tween::OnUpdate(std::function<void()> call) {
    run_->onUpdate = std::move(call);
    return *this;
}
Tween& Tween::OnStep(std::function<void()> call) {
    run_->onStep = std::move(call);
    return *this;
}
Tween& Tween::OnComplete(std::function<void()> call) {
    run_->onComplete = std::move(call);
    return *this;
}
Tween& Tween::OnKill(std::function<void()> call) {
    run_->onKill = std::move(call);
    return *this;
}

bool Tween::IsActive() const {
    return run_ && !run_->isOver;
}
bool Tween::IsPlaying() const {
    return IsActive() && !run_->isPaused && !run_->isComplete;
}
bool Tween::IsDone() const {
    // An empty handle counts as done, so a routine waiting on it goes on. A completed reusable
    // tween is done and still active.
    return !run_ || run_->isOver || run_->isComplete;
}
double Tween::Elapsed() const {
    return run_ ? run_->Position() : 0;
}
double Tween::Duration() const {
    return run_ ? run_->TotalLength() : 0;
}

Tween& Tween::Pause() {
    if (run_) run_->isPaused = true;
    return *this;
}
Tween& Tween::Play() {
    if (run_) run_->isPaused = false;
    return *this;
}
void Tween::Kill() {
    if (run_) run_->Kill();
}
void Tween::Complete() {
    if (run_) run_->Complete();
}
void Tween::Rewind() {
    if (run_) run_->Rewind();
}
void Tween::Restart(bool withDelay) {
    if (run_) run_->Restart(withDelay);
}
void Tween::Seek(double seconds) {
    if (run_) run_->Seek(seconds);
}
void Tween::Advance(double seconds) {
    if (IsPlaying()) run_->Step(seconds);
}

Sequence::Sequence() : Tween(std::make_shared<detail::SequenceRun>()) {
    // Launching needs a shared pointer that already owns the run, so it follows the base
    // constructor.
    Run()->Launch();
}
detail::SequenceRun& Sequence::Parts() const {
    return static_cast<detail::SequenceRun&>(*Run());
}

Sequence& Sequence::Append(const Tween& tween) {
    // Must be noted before Add, which moves the length. Without delays, appending 2 s and then 1 s
    // leaves this at 2 and the length at 3; joining 4 s then starts at 2 and stretches the length
    // to 6.
    Parts().lastAppended = Parts().length;
    Parts().Add(Parts().length, tween);
    return *this;
}
Sequence& Sequence::Join(const Tween& tween) {
    Parts().Add(Parts().lastAppended, tween);
    return *this;
}
Sequence& Sequence::Insert(double atSeconds, const Tween& tween) {
    Parts().Add(atSeconds, tween);
    return *this;
}
Sequence& Sequence::AppendInterval(double seconds) {
    // The gap counts as the last appended item, so a following Join starts where the gap begins,
    // not where it ends.
    Parts().lastAppended = Parts().length;
    Parts().length += seconds;
    return *this;
}
Sequence& Sequence::AppendCall(std::function<void()> call) {
    Parts().lastAppended = Parts().length;
    Parts().Add(Parts().length, std::move(call));
    return *this;
}
Sequence& Sequence::InsertCall(double atSeconds, std::function<void()> call) {
    Parts().Add(atSeconds, std::move(call));
    return *this;
}

int KillTweens(const Tracked& target, std::string_view id) {
    return ForAll(
        [&](const auto& run) { return run.target == target.GetLife() && (id.empty() || run.id == id); },
        &detail::TweenRun::Kill);
}
int CompleteTweens(const Tracked& target, std::string_view id) {
    return ForAll(
        [&](const auto& run) { return run.target == target.GetLife() && (id.empty() || run.id == id); },
        &detail::TweenRun::Complete);
}
int KillTweens(std::string_view id) {
    return ForAll([&](const auto& run) { return run.id == id; }, &detail::TweenRun::Kill);
}
int KillTweensBelow(SceneObject& root) {
    std::vector<std::int32_t> ids;
    root.VisitBelow([&](SceneObject& object) { ids.push_back(object.Transform().InstanceId()); });
    // Sorted for the binary search below, which is run once for each active tween.
    std::sort(ids.begin(), ids.end());
    return ForAll(
        [&](const auto& run) { return std::binary_search(ids.begin(), ids.end(), run.target.Id()); },
        &detail::TweenRun::Kill);
}
void KillAllTweens() {
    ForAll([](const auto&) { return true; }, &detail::TweenRun::Kill);
}
int CountTweens() {
    // A sequence counts as one, since its parts leave the list when they are added. Completed
    // reusable tweens are still included.
    return static_cast<int>(detail::ActiveTweens().size());
}

}  // namespace engine
