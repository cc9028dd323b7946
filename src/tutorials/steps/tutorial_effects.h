/*
 * Describes small animations of a view and a bundle of settings that owns one of each kind.
 * EffectBase turns the public calls into hooks, in which the subclasses change the view. An effect
 * needs Initialize before Play, and then Update in each frame until IsPlaying turns false or Stop
 * is called. Reset goes last and readies it for another view.
 */
#pragma once

#include "core/prelude.h"
#include "engine/base/exact_math.h"
#include "engine/scene/object.h"

#include <optional>

namespace game {
inline namespace TutorialSystem {

// Animates a guide's view, in real time.
class IEffect {
public:
    virtual ~IEffect() = default;
    // A fade ends by itself; floating and pulse go on until they are stopped or reset, or the view
    // is gone.
    virtual bool IsPlaying() const = 0;
    virtual void Initialize(SceneObject& view) = 0;
    virtual void Play() = 0;
    virtual void Stop() = 0;
    virtual void Update() = 0;
    virtual void Reset() = 0;
};

class EffectBase : public IEffect {
public:
    bool IsPlaying() const override { return isPlaying_; }
    void Initialize(SceneObject& view) override;
    void Play() override;
    void Stop() override;
    void Update() override;
    void Reset() override;

protected:
    // None of these runs once the view is gone.
    virtual void OnPlay() {}
    virtual void OnStop() = 0;
    virtual void OnUpdate() = 0;
    virtual void OnReset() {}

    Ref<SceneObject> target_;
    // Seconds since it began.
    float time_ = 0;
    bool isPlaying_ = false;
};

class FadeInEffect : public EffectBase {
public:
    float duration = 0.3f, startAlpha = 0, endAlpha = 1;

    void SetDuration(float seconds) { duration = std::max(seconds, 0.01f); }

private:
    void OnPlay() override { SetAlpha(startAlpha); }
    void OnStop() override { SetAlpha(endAlpha); }
    void OnUpdate() override;
    void OnReset() override { SetAlpha(startAlpha); }
    void SetAlpha(float alpha) const;
};

// Only the starting values differ: alpha goes from 1 to 0 in 0.1 s.
class FadeOutEffect : public FadeInEffect {
public:
    FadeOutEffect();
};

class FloatingEffect : public EffectBase {
public:
    // The speed is in radians a second.
    float amplitude = 10, speed = 2;
    Vector2 direction{0, 1};

    // Moves the centre of the swing. Set before Play, it also keeps OnPlay from reading the
    // position off the view.
    void UpdateBasePosition(Vector2 position) { basePosition_ = position; }
    Vector2 GetCurrentOffset() const;

private:
    void OnPlay() override;
    void OnStop() override { OnUpdate(); }
    void OnUpdate() override;
    void OnReset() override { basePosition_.reset(); }

    std::optional<Vector2> basePosition_;
};

class PulseEffect : public EffectBase {
public:
    float speed = 2, scaleAmplitude = 0.1f, alphaAmplitude = 0.2f, baseAlpha = 0.3f;

    void Initialize(SceneObject& view) override;

private:
    // Leaves the graphic at baseAlpha, not at the alpha it had before the pulse.
    void OnStop() override { Swing(0); }
    void OnUpdate() override { Swing(exact::Sin(time_ * speed)); }
    void OnReset() override { target_->Transform().SetLocalScale(originalScale_); }
    void Swing(float amount) const;

    // Taken by Initialize, so the view must not be in mid-pulse at that moment.
    Vector3 originalScale_{1, 1, 1};
};

struct EffectSettings {
    using Effects = std::vector<IEffect*>;

    bool floatingEnabled = false, fadeInEnabled = false, pulseEnabled = false, fadeOutEnabled = false;
    FloatingEffect floatingEffect;
    FadeInEffect fadeInEffect;
    PulseEffect pulseEffect;
    FadeOutEffect fadeOutEffect;

    // Includes the exit fade, which GetEnabledEffects leaves out.
    std::int32_t EnabledCount() const {
        return floatingEnabled + fadeInEnabled + pulseEnabled + fadeOutEnabled;
    }
    // The pointers lead into this object, so it must stay in place as long as the list is used.
    Effects GetEnabledEffects();
    Effects GetEnabledExitEffects();
    // Both answer what is playing now.
    Effects InitializeAndPlay(SceneObject& view);
    // Does not stop the effects that are already playing.
    Effects InitializeAndPlayExit(SceneObject& view);
    static void StopAll(Effects& running);
};

}  // namespace TutorialSystem
}  // namespace game
