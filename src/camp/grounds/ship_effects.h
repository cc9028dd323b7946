#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"
#include "engine/scene/routine.h"

namespace engine {
class AnimationClip;
class Animator;
class ParticleSystem;
class SpriteRenderer;
}  // namespace engine

namespace game {

struct ElectricPointData {
    Ref<engine::Transform> point;
    Ref<AnimationClip> clip;
};

// The wreck's leaks: each point crackles by itself, now after a pause, now again at once. The sprite on this
// object is never shown; it is the model of theirs.
class ShipElectric : public Component {
public:
    // Entries that lack the point or the clip are left out.
    std::vector<ElectricPointData> electricPoints;
    // Seconds.
    float minIdleTime = 0.2f, maxIdleTime = 1.6f, minChainGap = 0.05f, maxChainGap = 0.2f;
    float chainChance = 0.35f;
    float minPlaySpeed = 0.85f, maxPlaySpeed = 1.2f;
    bool enableDebugLog = true;

    // For the developer's tools.
    void DebugPlayAllNow();
    void DebugPlayPoint1Now() { DebugPlayPointNow(0); }
    void DebugPlayPoint2Now() { DebugPlayPointNow(1); }
    void DebugPlayPoint3Now() { DebugPlayPointNow(2); }
    void DebugPlayPoint4Now() { DebugPlayPointNow(3); }
    void DebugStopAllNow();
    void DebugRebuildRuntimePoints();
    void DebugPrintCurrentConfig();

    void OnCreate() override;
    void OnEnable() override { RestartAll(false); }
    void OnDisable() override { StopAll(); }
    void OnDestroy() override { DestroyRuntimePoints(); }

private:
    struct RuntimeElectricPoint {
        ElectricPointData config;
        Ref<SpriteRenderer> spriteRenderer;
        Ref<Animator> animator;
        RoutineHandle routine;

        bool IsWhole() const { return config.point && config.clip && spriteRenderer && animator; }
        void SetShown(bool isShown) const;
    };

    void BuildRuntimePoints();
    void DestroyRuntimePoints();
    void Restart(std::size_t index, bool isImmediate);
    void RestartAll(bool isImmediate);
    void StopAll();
    Routine Crackle(std::size_t index, bool isImmediate);
    void DebugPlayPointNow(std::size_t index);
    bool CheckHasPoints() const;
    std::string Describe(std::size_t index) const;
    void Log(const std::string& message) const;

    Ref<SpriteRenderer> templateRenderer_;
    std::vector<RuntimeElectricPoint> runtimePoints_;
};

// A shower of sparks every few seconds. The blacksmith's forge copies its particles.
class ShipSpark : public Component {
public:
    Ref<ParticleSystem> sparkParticle;
    // Seconds.
    float minInterval = 2, maxInterval = 5;

    ParticleSystem* SparkParticle() const { return sparkParticle.Get(); }

    void OnEnable() override { showers_ = StartRoutine(Shower()); }
    void OnDisable() override { showers_.Stop(); }

private:
    Routine Shower();

    RoutineHandle showers_;
};

// The mark that floats over the ship until the camp's guide has shown it.
class ShipExclamationMarkHint : public Component {
public:
    // The altars have such a mark too: nobody can be rescued until their guide was heard.
    std::string guideArea = "item";
    float floatAmplitude = 0.2f, floatCycleDuration = 1.2f;

    void OnCreate() override;
    void OnEnable() override;
    void OnUpdate() override;
    void OnDisable() override;

private:
    Routine RefreshOnceSavesExist();
    void Refresh();

    Vector3 baseLocalPosition_;
    SubscriptionBag guideEvents_;
    RoutineHandle deferredRefresh_;
    bool isVisible_ = false;
};

}  // namespace game
