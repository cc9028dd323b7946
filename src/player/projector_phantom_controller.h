#pragma once

#include "core/prelude.h"
#include "engine/base/color.h"
#include "engine/scene/component.h"
#include "field/entities/attack_wait.h"
#include "field/entities/detect_target_comp_base.h"

#include <functional>
#include <map>

namespace engine {
class SpriteRenderer;
}

namespace game {

class TowerBase;

// A translucent copy of a tower that hovers somewhere else and fires that tower's attack from there. Some
// enemies shorten its life by touching it.
class ProjectorPhantomController : public Component {
public:
    static constexpr Color PhantomTint{0.72f, 0.48f, 1, 0.5f};
    static constexpr float HoverAmplitude = 0.08f, HoverFrequency = 1.35f;
    static constexpr float FadeDuration = 0.2f;
    static constexpr float ShadowPurgeBaseRange = 0.45f, ShadowPurgeRepeatCooldown = 0.5f;

    // With a negative lifetime it stays until the combat ends. It fades when `isValid` says no.
    void Initialize(TowerBase* tower, float phantomLifetime, std::function<bool()> isValid = {});
    void BeginFadeOut();
    void ReduceRemainingLifetime(float seconds);
    // Where it hovers right now.
    Vector2 ResolveCurrentAnchorPosition() const;

    void OnCreate() override;
    void OnUpdate() override;

private:
    struct PurgeContact {
        double shadowPurgeCooldownUntil = 0;
        bool isTouching = false;
    };

    void CopyLook();
    void RefreshVisualState();
    void TickShadowPurge();
    void TickAttack(float seconds);
    void FindTargets();

    Ref<TowerBase> sourceTower_;
    Ref<SpriteRenderer> sourceRenderer_;
    Ref<SpriteRenderer> phantomRenderer_;
    std::function<bool()> validityCheck_;
    Vector2 anchorPosition_;
    float phaseOffset_ = 0;
    float remainingLifetime_ = 0;
    float elapsedLifetime_ = 0;
    bool untilCombatEnds_ = false;
    // The alpha at which it began to fade; empty before that.
    std::optional<float> fadeOutStartAlpha_;
    AttackWait attackWait_;
    std::int32_t remainingAmmo_ = 0;
    TargetList targets_;
    // By the enemies' instance ids.
    std::map<std::int32_t, PurgeContact> shadowPurgeContacts_;
    Subscription levelStates_;
};

}  // namespace game
