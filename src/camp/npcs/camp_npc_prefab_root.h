#pragma once

#include "camp/npcs/camp_npc_facility.h"

namespace engine {
class SpriteRenderer;
}

namespace game {

// The root of somebody's template in the camp: the body that floats or turns, the mark over it, and the
// facility.
class CampNpcPrefabRoot : public Component {
public:
    static constexpr float IndicatorFloatAmplitude = 0.12f, IndicatorFloatCycleDuration = 1.2f;
    static constexpr float FacingTurnHopHeight = 0.2f;
    static constexpr double FacingTurnRiseDuration = 0.1, FacingTurnLandDuration = 0.12;

    // Left open, they are the children "BodyHolder", "Visual", "Shadow", "DialogueAnchor" and
    // "InteractAnchor".
    Ref<SceneObject> bodyAnchor, visualRoot, shadowRoot, dialogueAnchor, interactAnchor;
    Ref<SceneObject> pendingDialogueIndicator;
    std::vector<Ref<engine::Transform>> functionFacilityRoots;
    Ref<engine::Transform> functionFacilityFocusTarget;
    Ref<SceneObject> facilityRevealEffectPrefab;
    float facilityDropHeight = 0.18f, facilityDropDuration = 0.14f;
    float facilitySettleDuration = 0.1f, facilityRevealInterval = 0.18f;
    bool floating = false;
    float bobAmplitude = 0.025f, bobSpeed = 2.6f;

    void Initialize(std::string_view npcId);
    SceneObject& CharacterRoot() const { return bodyAnchor ? *bodyAnchor : Object(); }
    SceneObject& DialogueAnchor() const { return dialogueAnchor ? *dialogueAnchor : Object(); }
    SceneObject& InteractAnchor() const { return interactAnchor ? *interactAnchor : CharacterRoot(); }
    SpriteRenderer* BodyRenderer() const;
    void SetExclamationVisible(bool isVisible);

    bool IsBodyFacingLeft() const;
    // Both give no tween when the body faces that way already.
    Tween PlayFacingTurn(Vector3 target);
    Tween PlayDefaultFacingTurn();

    bool HasFunctionFacility() const { return facility_.First() != nullptr; }
    engine::Transform& FunctionFacilityFocusTarget() const;
    void SetFunctionFacilityUnlocked(bool isUnlocked) { facility_.SetUnlocked(isUnlocked); }
    bool PrepareFunctionFacilityReveal();
    Tween PlayFunctionFacilityReveal();

    void OnCreate() override;
    void OnUpdate() override;

private:
    void ResolveHierarchy();
    void StandOnShadow() const;

    FacilityPieces facility_;
    Ref<SceneObject> functionFacilityFocusAnchor_;
    Vector3 visualBasePosition_, indicatorBasePosition_, indicatorBaseScale_;
    Tween indicatorRevealTween_, facingTurnSequence_;
    float phaseOffset_ = 0;
    bool defaultFacesLeft_ = false;
};

}  // namespace game
