/*
 * Plays a list of effects and reports their common end once. Play starts effects without delay at
 * once, schedules the others as delayed calls, and puts one more call for the end at the front of
 * calls_. A delayed effect that turns out longer replaces that call. Natural end, Stop and an
 * outside kill of the tweens all lead to Complete, where isPlaying_ lets only the first through.
 * The effects themselves mostly wrap one tween, which they complete before starting another.
 */
#include "engine/animation/feedback_player.h"

#include "engine/base/log.h"
#include "engine/registry/register.h"
#include "engine/render/particle_system.h"
#include "engine/render/sprite_renderer.h"
#include "engine/render/virtual_camera.h"
#include "engine/scene/object.h"
#include "engine/scene/world.h"

#include <algorithm>

namespace engine {
namespace {

// An effect whose target is unset or gone acts on the player's own object.
SceneObject& TargetOf(const Ref<SceneObject>& target, Component& player) {
    return target ? *target : player.Object();
}

// When all tweens are killed, as at a change of scene, the play ends with them.
Tween CallAtEnd(FeedbackPlayer& player, float seconds, std::function<void()> complete) {
    // The player is held by Ref, as the tween may be killed after it is gone. Code here that kills
    // this call on purpose clears OnKill first, or Stop would run.
    return DelayedCall(static_cast<double>(seconds), std::move(complete))
        .SetTarget(player)
        .OnKill([self = Ref(player)] {
            if (self) self->Stop();
        });
}

class ScalePunch : public Feedback {
public:
    Ref<SceneObject> target;
    float amount = 0.2f;
    float duration = 0.25f;
    int vibrato = 3;

    float Play(Component& player) override {
        // The earlier punch is brought to its end first, so that the new one doesn't take a
        // half-changed size as its starting point.
        tween_.Complete();
        tween_ = PunchScale(TargetOf(target, player).Transform(), {amount, amount, 0},
                            static_cast<double>(duration), vibrato);
        return duration;
    }
    void Stop() override { tween_.Complete(); }

private:
    Tween tween_;
};

class PositionShake : public Feedback {
public:
    Ref<SceneObject> target;
    Vector2 strength{0.1f, 0.1f};
    float duration = 0.25f;
    int vibrato = 12;

    float Play(Component& player) override {
        tween_.Complete();
        tween_ = ShakePosition(TargetOf(target, player).Transform(), strength, static_cast<double>(duration),
                               vibrato);
        return duration;
    }
    void Stop() override { tween_.Complete(); }

private:
    Tween tween_;
};

// Turns a sprite towards a colour and back.
class ColorFlash : public Feedback {
public:
    Ref<SpriteRenderer> target;
    Color color{1, 0.4f, 0.3f, 1};
    float duration = 0.15f;

    float Play(Component& player) override {
        tween_.Complete();
        SpriteRenderer* sprite = target ? target.Get() : player.Object().TryGetBelow<SpriteRenderer>(true);
        // Without a sprite the effect counts as zero seconds and doesn't hold up the end.
        if (!sprite) return 0;
        // Read after the earlier flash was completed, whose last write is the old colour;
        // otherwise a flash begun midway would keep a mixed colour for good.
        const Color before = sprite->Color();
        // The flash colour is there in full at t = 0, is half faded at 0.5, and at 1 the exact old
        // colour is written.
        tween_ = Progress(static_cast<double>(duration),
                          [sprite = Ref<SpriteRenderer>(sprite), before, flash = color](float t) {
                              if (sprite) sprite->SetColor(t >= 1 ? before : LerpUnclamped(flash, before, t));
                          });
        return duration;
    }
    void Stop() override { tween_.Complete(); }

private:
    Tween tween_;
};

class ParticleBurstFeedback : public Feedback {
public:
    Ref<ParticleSystem> system;

    float Play(Component&) override {
        if (system) system->Play();
        // The burst's own length isn't counted: only its delay can move the end of the play.
        return 0;
    }
    void Stop() override {
        if (system) system->StopEmitting();
    }
};

// Jolts the picture to and fro, less with each swing.
class CameraShake : public Feedback {
public:
    Vector2 strength{0, -0.1f};
    float duration = 0.3f;
    int swings = 3;

    float Play(Component& player) override {
        // A jolt is strongest halfway, so those that last longer peak one after the other.
        float share = 1;
        // With the default values the jolts are -0.1 over 0.1 seconds, 0.06 over 0.2 and -0.036
        // over 0.3. All are emitted at once; the factor of -0.6 turns the direction and weakens
        // each.
        for (int swing = 1; swing <= swings; ++swing, share *= -0.6f)
            player.World().Module<CameraImpulses>().Emit(
                strength * share, duration * static_cast<float>(swing) / static_cast<float>(swings));
        return duration;
    }
};

REGISTER_TYPE(Feedback).Field("delay", &Feedback::delay);
REGISTER_TYPE(ScalePunch)
    .Base<Feedback>()
    .Field("target", &ScalePunch::target)
    .Field("amount", &ScalePunch::amount)
    .Field("duration", &ScalePunch::duration)
    .Field("vibrato", &ScalePunch::vibrato);
REGISTER_TYPE(PositionShake)
    .Base<Feedback>()
    .Field("target", &PositionShake::target)
    .Field("strength", &PositionShake::strength)
    .Field("duration", &PositionShake::duration)
    .Field("vibrato", &PositionShake::vibrato);
REGISTER_TYPE(ColorFlash)
    .Base<Feedback>()
    .Field("target", &ColorFlash::target)
    .Field("color", &ColorFlash::color)
    .Field("duration", &ColorFlash::duration);
REGISTER_TYPE(ParticleBurstFeedback).Base<Feedback>().Field("system", &ParticleBurstFeedback::system);
REGISTER_TYPE(CameraShake)
    .Base<Feedback>()
    .Field("strength", &CameraShake::strength)
    .Field("duration", &CameraShake::duration)
    .Field("swings", &CameraShake::swings);
REGISTER_TYPE(FeedbackPlayer)
    .Field("effects", &FeedbackPlayer::effects)
    .Field("completed", &FeedbackPlayer::completed)
    .Operation("Play", &FeedbackPlayer::Play)
    .Operation("Stop", &FeedbackPlayer::Stop);

}  // namespace

// An effect that fails leaves the others alone, and the end still comes.
float FeedbackPlayer::Begin(Feedback& effect) {
    try {
        return effect.Play(*this);
    } catch (...) {
        LogException(std::current_exception(), Object().Path());
        // Zero leaves the play's duration to the other effects.
        return 0;
    }
}

void FeedbackPlayer::Play() {
    Stop();
    // Whoever heard of the end has begun it anew already.
    if (isPlaying_) return;
    isPlaying_ = true;
    duration_ = 0;
    for (const auto& effect : effects) {
        if (!effect) continue;
        if (effect->delay <= 0) {
            duration_ = std::max(duration_, Begin(*effect));
            continue;
        }
        // The call shares ownership of the effect, so it stays alive even if the list is changed
        // before the delay is over.
        calls_.push_back(DelayedCall(static_cast<double>(effect->delay), [this, effect] {
                             const float length = Begin(*effect);
                             // Longer than was known: the end moves.
                             if (effect->delay + length <= duration_) return;
                             duration_ = effect->delay + length;
                             // The front is the call for the end, put there after the loop in
                             // Play. Its OnKill is cleared so that replacing it doesn't stop the
                             // play. For a delay of 0.5 and a length of 0.3, with an end known at
                             // 0.5, the new one comes 0.3 seconds from now, at 0.8.
                             calls_.front().OnKill({}).Kill();
                             calls_.front() = CallAtEnd(*this, length, [this] { Complete(); });
                         }).SetTarget(*this));
        // The length isn't known until the effect begins, so only its delay counts for now.
        duration_ = std::max(duration_, effect->delay);
    }
    // At the next frame at the earliest, so that whoever starts it can still begin to wait.
    calls_.insert(calls_.begin(), CallAtEnd(*this, duration_, [this] { Complete(); }));
}

void FeedbackPlayer::Stop() {
    if (!isPlaying_) return;
    // Pending calls go first, so that no delayed effect can start after the effects are stopped.
    // OnKill is cleared because it would call Stop again from inside this loop.
    for (Tween& call : calls_) call.OnKill({}).Kill();
    for (const auto& effect : effects)
        if (effect) effect->Stop();
    Complete();
}

void FeedbackPlayer::Complete() {
    if (!isPlaying_) return;
    // The state is reset before `completed` runs, since a listener may call Play at once and fill
    // calls_ anew.
    isPlaying_ = false;
    calls_.clear();
    completed.Run();
}

}  // namespace engine
