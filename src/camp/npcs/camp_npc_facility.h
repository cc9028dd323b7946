#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"
#include "engine/tween/tween.h"

#include <span>
#include <vector>

namespace game {

// The things that somebody builds in the camp: hidden until they are paid for, then dropped in one by one.
class FacilityPieces {
public:
    struct FacilityPose {
        Ref<engine::Transform> Root;
        Vector3 LocalPosition;
        Quaternion LocalRotation;
        Vector3 LocalScale;
    };
    struct Reveal {
        float dropDuration, settleDuration, interval;
        Ref<SceneObject> effect;
        // The piece flashes white, and the effect is as large as it.
        bool flashes;
    };

    void Record(std::span<const Ref<engine::Transform>> pieces, const engine::Transform& owner);
    engine::Transform* First() const { return poses_.empty() ? nullptr : poses_.front().Root.Get(); }
    // Answers how many pieces changed.
    std::int32_t SetUnlocked(bool isUnlocked);
    // False when there is nothing to reveal.
    bool PrepareReveal(float dropHeight);
    Tween PlayReveal(const Reveal& reveal, SceneObject& owner);
    void RestoreFinalPose() const;
    void KillReveal(bool restoreFinalPose);

private:
    std::vector<FacilityPose> poses_;
    Tween revealSequence_;
};

// Pieces of somebody's facility that stand in the scene itself, away from their keeper.
class CampNpcSceneFacilityAnchor : public Component {
public:
    std::string npcId;
    std::vector<Ref<engine::Transform>> facilityRoots;
    Ref<engine::Transform> focusTarget;
    Ref<SceneObject> revealEffectPrefab;
    float dropHeight = 0.18f, dropDuration = 0.14f, settleDuration = 0.1f, revealInterval = 0.18f;

    static CampNpcSceneFacilityAnchor* Find(std::string_view npcId);
    static std::int32_t SetAllUnlocked(bool isUnlocked);

    engine::Transform& FocusTarget() const;
    std::int32_t SetUnlocked(bool isUnlocked) { return pieces_.SetUnlocked(isUnlocked); }
    bool PrepareReveal() { return pieces_.PrepareReveal(dropHeight); }
    Tween PlayReveal() {
        return pieces_.PlayReveal({dropDuration, settleDuration, revealInterval, revealEffectPrefab, false},
                                  Object());
    }

    void OnCreate() override;
    void OnStart() override;
    void OnDisable() override { pieces_.KillReveal(true); }

private:
    FacilityPieces pieces_;
};

}  // namespace game
