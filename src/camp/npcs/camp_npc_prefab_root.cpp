#include "camp/npcs/camp_npc_prefab_root.h"

#include "engine/base/exact_math.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/world.h"

#include <numbers>

namespace game {

REGISTER_TYPE(CampNpcPrefabRoot)
    .Field("bodyAnchor", &CampNpcPrefabRoot::bodyAnchor)
    .Field("visualRoot", &CampNpcPrefabRoot::visualRoot)
    .Field("shadowRoot", &CampNpcPrefabRoot::shadowRoot)
    .Field("dialogueAnchor", &CampNpcPrefabRoot::dialogueAnchor)
    .Field("interactAnchor", &CampNpcPrefabRoot::interactAnchor)
    .Field("pendingDialogueIndicator", &CampNpcPrefabRoot::pendingDialogueIndicator)
    .Field("functionFacilityRoots", &CampNpcPrefabRoot::functionFacilityRoots)
    .Field("functionFacilityFocusTarget", &CampNpcPrefabRoot::functionFacilityFocusTarget)
    .Field("facilityRevealEffectPrefab", &CampNpcPrefabRoot::facilityRevealEffectPrefab)
    .Field("facilityDropHeight", &CampNpcPrefabRoot::facilityDropHeight)
    .Field("facilityDropDuration", &CampNpcPrefabRoot::facilityDropDuration)
    .Field("facilitySettleDuration", &CampNpcPrefabRoot::facilitySettleDuration)
    .Field("facilityRevealInterval", &CampNpcPrefabRoot::facilityRevealInterval)
    .Field("floating", &CampNpcPrefabRoot::floating)
    .Field("bobAmplitude", &CampNpcPrefabRoot::bobAmplitude)
    .Field("bobSpeed", &CampNpcPrefabRoot::bobSpeed);
MAY_STAY_EMPTY(CampNpcPrefabRoot, "bodyAnchor", "dialogueAnchor", "functionFacilityFocusTarget",
               "interactAnchor", "shadowRoot", "visualRoot");

void CampNpcPrefabRoot::OnCreate() {
    ResolveHierarchy();
    defaultFacesLeft_ = IsBodyFacingLeft();
    StandOnShadow();
    visualBasePosition_ = visualRoot->Transform().LocalPosition();
    if (pendingDialogueIndicator) {
        indicatorBasePosition_ = pendingDialogueIndicator->Transform().LocalPosition();
        indicatorBaseScale_ = pendingDialogueIndicator->Transform().LocalScale();
    }
    facility_.Record(functionFacilityRoots, Transform());
    phaseOffset_ = static_cast<float>(std::abs(InstanceId() % 1000)) * 0.013f;
}

void CampNpcPrefabRoot::Initialize(std::string_view npcId) {
    Object().SetName("CampNpc_" + std::string(npcId));
    SetExclamationVisible(false);
}

void CampNpcPrefabRoot::ResolveHierarchy() {
    const auto fill = [](Ref<SceneObject>& field, std::initializer_list<SceneObject*> candidates) {
        for (SceneObject* candidate : candidates)
            if (!field) field = candidate;
    };
    fill(bodyAnchor, {Object().FindChild("BodyHolder"), &Object()});
    fill(visualRoot, {bodyAnchor->FindChild("Visual"), Object().FindChild("Visual"), bodyAnchor.Get()});
    fill(shadowRoot, {bodyAnchor->FindChild("Shadow"), Object().FindChild("Shadow")});
    fill(dialogueAnchor, {Object().FindChild("DialogueAnchor")});
    fill(interactAnchor, {Object().FindChild("InteractAnchor")});
}

SpriteRenderer* CampNpcPrefabRoot::BodyRenderer() const {
    const SceneObject* body = visualRoot->FindChild("Body");
    SpriteRenderer* own = body ? body->TryGet<SpriteRenderer>() : nullptr;
    return own ? own : visualRoot->TryGetBelow<SpriteRenderer>(true);
}

void CampNpcPrefabRoot::StandOnShadow() const {
    const SpriteRenderer* body = BodyRenderer();
    if (floating || !shadowRoot || !body || !body->Sprite()) return;
    const Vector3 feet = bodyAnchor->Transform().PointToLocal(body->Bounds().center -
                                                              Vector3{0, body->Bounds().Size().y / 2, 0});
    engine::Transform& visual = visualRoot->Transform();
    visual.SetLocalPosition(visual.LocalPosition() +
                            Vector3{0, shadowRoot->Transform().LocalPosition().y - feet.y, 0});
}

void CampNpcPrefabRoot::OnUpdate() {
    const double time = Clock().UnscaledTime();
    if (visualRoot.Get() != &Object() && !facingTurnSequence_.IsActive()) {
        const double angle =
            (time + static_cast<double>(phaseOffset_)) * static_cast<double>(std::max(bobSpeed, 0.01f));
        const float lift = floating ? std::max(bobAmplitude, 0.0f) * (1 + exact::Sin(angle)) : 0;
        visualRoot->Transform().SetLocalPosition(visualBasePosition_ + Vector3{0, lift, 0});
    }
    if (!pendingDialogueIndicator || !pendingDialogueIndicator->IsActiveSelf()) return;
    const auto swing =
        exact::Sin(2 * std::numbers::pi * time / static_cast<double>(IndicatorFloatCycleDuration));
    pendingDialogueIndicator->Transform().SetLocalPosition(indicatorBasePosition_ +
                                                           Vector3{0, IndicatorFloatAmplitude * swing, 0});
}

void CampNpcPrefabRoot::SetExclamationVisible(bool isVisible) {
    if (!pendingDialogueIndicator || pendingDialogueIndicator->IsActiveSelf() == isVisible) return;
    engine::Transform& mark = pendingDialogueIndicator->Transform();
    indicatorRevealTween_.Kill();
    mark.SetLocalPosition(indicatorBasePosition_);
    mark.SetLocalScale(isVisible ? Vector3{} : indicatorBaseScale_);
    pendingDialogueIndicator->SetActive(isVisible);
    if (isVisible)
        indicatorRevealTween_ = ScaleTo(mark, indicatorBaseScale_, 0.25).SetEase(Ease::OutBack).SetUnscaled();
}

// ---- facing

bool CampNpcPrefabRoot::IsBodyFacingLeft() const {
    const SpriteRenderer* body = BodyRenderer();
    const engine::Transform& shown = body ? body->Transform() : visualRoot->Transform();
    const bool isMirrored = shown.PointToWorld({1, 0, 0}).x < shown.Position().x;
    return isMirrored != (body && body->FlipX());
}

// It hops, thins to a sliver, and lands mirrored.
Tween CampNpcPrefabRoot::PlayFacingTurn(Vector3 target) {
    const float direction = target.x - CharacterRoot().Transform().Position().x;
    if (facingTurnSequence_.IsActive()) return facingTurnSequence_;
    if (std::abs(direction) <= 0.01f || IsBodyFacingLeft() == (direction < 0)) return {};
    engine::Transform& visual = visualRoot->Transform();
    const Vector3 from = visual.LocalScale();
    const float width = std::copysign(std::max(std::abs(from.x), 0.01f), from.x);
    const auto withWidth = [from](float x) { return Vector3{x, from.y, from.z}; };
    Sequence turn;
    turn.Append(LocalMoveYTo(visual, visualBasePosition_.y + FacingTurnHopHeight, FacingTurnRiseDuration)
                    .SetEase(Ease::OutQuad))
        .Join(ScaleTo(visual, withWidth(0.12f * width), 0.085).SetEase(Ease::InQuad))
        .AppendCall([&visual, thin = withWidth(-0.12f * width)] { visual.SetLocalScale(thin); })
        .Append(LocalMoveYTo(visual, visualBasePosition_.y, FacingTurnLandDuration).SetEase(Ease::OutBounce))
        .Join(ScaleTo(visual, withWidth(-width), FacingTurnLandDuration).SetEase(Ease::OutBack));
    return facingTurnSequence_ = turn.SetUnscaled().LinkTo(Object());
}

Tween CampNpcPrefabRoot::PlayDefaultFacingTurn() {
    return PlayFacingTurn(CharacterRoot().Transform().Position() +
                          Vector3{defaultFacesLeft_ ? -1.0f : 1.0f, 0, 0});
}

// ---- the facility

engine::Transform& CampNpcPrefabRoot::FunctionFacilityFocusTarget() const {
    if (functionFacilityFocusAnchor_) return functionFacilityFocusAnchor_->Transform();
    if (functionFacilityFocusTarget) return *functionFacilityFocusTarget;
    return HasFunctionFacility() ? *facility_.First() : Transform();
}

// The camera gets a point of its own, so that it doesn't follow the falling piece.
bool CampNpcPrefabRoot::PrepareFunctionFacilityReveal() {
    if (!HasFunctionFacility()) return false;
    facility_.KillReveal(true);
    const Vector3 focus =
        (functionFacilityFocusTarget ? *functionFacilityFocusTarget : *facility_.First()).Position();
    if (!functionFacilityFocusAnchor_)
        functionFacilityFocusAnchor_ = World().Create("FunctionFacilityFocusAnchor", &Object());
    functionFacilityFocusAnchor_->Transform().SetPosition(focus);
    return facility_.PrepareReveal(facilityDropHeight);
}

Tween CampNpcPrefabRoot::PlayFunctionFacilityReveal() {
    return facility_.PlayReveal({facilityDropDuration, facilitySettleDuration, facilityRevealInterval,
                                 facilityRevealEffectPrefab, true},
                                Object());
}

}  // namespace game
