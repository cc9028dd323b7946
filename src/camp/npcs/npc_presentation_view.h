#pragma once

#include "camp/npcs/in_run_event_npc_visual_catalog.h"
#include "engine/scene/component.h"
#include "engine/scene/routine.h"
#include "engine/tween/tween.h"

namespace engine {
class SortingGroup;
class SpriteRenderer;
}  // namespace engine

namespace game {

// Draws one of the camp's people: a body that bobs, hops and turns, its tool, its shadow, and a mark when it
// has something to say. All of it moves on unscaled time.
class NpcPresentationView : public Component {
public:
    static constexpr std::string_view PrefabPath = "Prefabs/Level/InRunEvents/NpcPresentationView";
    static constexpr std::int32_t CharacterSortingOrder = 120;

    static NpcPresentationView& Create(std::string_view npcId, SceneObject* parent = nullptr);
    void Initialize(std::string_view npcId);
    // These turn to face whom they speak to.
    static bool UsesDirectionalVisual(std::string_view npcId);

    const std::string& NpcId() const { return entry_.NpcId; }
    SceneObject& DialogueAnchor() const;

    void SetExclamationVisible(bool isVisible);
    void SetTraveling(bool isTraveling) { traveling_ = isTraveling; }
    void SetCharacterRenderingLayer(std::string_view layerName);
    void SetCharacterSortingOrder(std::int32_t order);
    void SetFacingDirection(Vector3 direction);
    bool IsFacingLeft() const;
    void SetAlpha(float alpha);

    Routine PlayFacingTurn(Vector3 target);
    // World units a second.
    Routine MoveHoppingTo(Vector3 target, float speed);

    void OnCreate() override { BuildRig(); }
    void OnUpdate() override;
    void OnDestroy() override { facingTurnSequence_.Kill(); }

private:
    void BuildRig();
    void ResetBodyPose() const;
    // `motion` swings from −1 to 1.
    void PlaceTool(float motion) const;
    void ApplyToolFacing() const;
    void ApplyToolPositionForFacing() const;
    void ApplyToolRotation(float motion) const;
    void AlignToolSpriteToGrip() const;
    void StartFacingTurn(float direction);
    Vector3 ResolveShadowBasePosition() const;

    NpcPresentationEntry entry_;
    Ref<SortingGroup> sortingGroup_;
    Ref<engine::Transform> bodyPivot_, toolPivot_, exclamationPivot_;
    Ref<SpriteRenderer> bodyRenderer_, toolRenderer_, shadowRenderer_, exclamationRenderer_;
    Tween exclamationRevealTween_, facingTurnSequence_;
    float phaseOffset_ = 0, alpha_ = 1;
    bool traveling_ = false;
};

}  // namespace game
