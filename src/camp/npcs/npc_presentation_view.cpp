/*
 * Builds a rig of pivots and sprites for one camp person and animates it frame by frame.
 * Initialize copies the person's catalog entry and dresses the rig from it; OnUpdate then turns
 * the clock into one swing value that drives body, tool and shadow. The body's horizontal flip is
 * the record of which way the person faces, and the tool is laid out again from it. While a facing
 * turn runs, its tween owns the body pivot and OnUpdate stands aside. BuildRig must have run
 * before a part is touched.
 */
#include "camp/npcs/npc_presentation_view.h"

#include "camp/rescue/in_run_event_catalog.h"
#include "core/logging/game_log.h"
#include "engine/base/exact_math.h"
#include "engine/content/assets.h"
#include "engine/content/instantiate.h"
#include "engine/registry/register.h"
#include "engine/render/material.h"
#include "engine/render/sorting_group.h"
#include "engine/render/sprite.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/world.h"

#include <algorithm>
#include <bit>

namespace game {

REGISTER_TYPE(NpcPresentationView);

namespace {

using People = InRunEventCatalog;

constexpr const char* CharacterSortingLayer = "Unit";
// The scale floor matters because BodyScale is a divisor for the tool's place and size. The speed
// floor lets MoveHoppingTo arrive even when it is given zero or a negative speed.
constexpr float kLeastScale = 0.01f, kLeastSpeed = 0.1f, kArrivalDistance = 0.05f;
// Equals 0.38 + 0.34, which is what OnUpdate gives a shadow of full size. Change them together, or
// the shadow's tone jumps on the first update.
constexpr float kShadowAlpha = 0.72f;
constexpr float kExclamationHeight = 1.35f;

// Reuses a child that the prefab already brings, so the rig comes out the same from the prefab and
// from a bare object.
SceneObject& FindOrCreate(SceneObject& parent, const char* name) {
    SceneObject* found = parent.FindChild(name);
    return found ? *found : parent.World().Create(name, &parent);
}

SpriteRenderer& MakePart(SceneObject& parent, const char* name, std::int32_t order) {
    auto& renderer = FindOrCreate(parent, name).GetOrAdd<SpriteRenderer>();
    renderer.SetSortingLayerName(CharacterSortingLayer);
    renderer.SetSortingOrder(order);
    return renderer;
}

void SetAlphaOf(SpriteRenderer& renderer, float alpha) {
    renderer.SetColor(renderer.Color().WithAlpha(alpha));
}

}  // namespace

NpcPresentationView& NpcPresentationView::Create(std::string_view npcId, SceneObject* parent) {
    const Ref<SceneObject> model = Load<SceneObject>(PrefabPath);
    SceneObject& object = model ? Instantiate(*model, {.parent = parent})
                                : engine::World::Current().Create("NpcPresentation", parent);
    auto& view = object.GetOrAdd<NpcPresentationView>();
    view.Initialize(npcId);
    return view;
}

bool NpcPresentationView::UsesDirectionalVisual(std::string_view npcId) {
    constexpr std::string_view kDirectional[] = {People::AssistantRobotNpcId, People::AntiquarianNpcId,
                                                 People::BlacksmithNpcId,     People::BookSpiritNpcId,
                                                 People::IllusionistNpcId,    People::CookNpcId};
    return std::ranges::find(kDirectional, npcId) != std::end(kDirectional);
}

// ---- the rig

void NpcPresentationView::BuildRig() {
    // OnCreate, Initialize and SetCharacterSortingOrder all call this, so the group doubles as the
    // mark that the rig is built.
    if (sortingGroup_) return;
    sortingGroup_ = Object().GetOrAdd<SortingGroup>();
    sortingGroup_->SetSortingLayerName(CharacterSortingLayer);
    sortingGroup_->SetSortingOrder(CharacterSortingOrder);
    SceneObject& body = FindOrCreate(Object(), "BodyPivot");
    SceneObject& tool = FindOrCreate(body, "ToolPivot");
    SceneObject& exclamation = FindOrCreate(Object(), "ExclamationPivot");
    bodyPivot_ = body.Transform();
    toolPivot_ = tool.Transform();
    exclamationPivot_ = exclamation.Transform();
    // Order 1 is left free between shadow and body for a tool that is held behind the body.
    shadowRenderer_ = MakePart(Object(), "Shadow", 0);
    bodyRenderer_ = MakePart(body, "Body", 2);
    toolRenderer_ = MakePart(tool, "Tool", 3);
    exclamationRenderer_ = MakePart(exclamation, "Exclamation", 8);
    exclamationRenderer_->Object().SetLayer(Layers::kUI);
}

void NpcPresentationView::Initialize(std::string_view npcId) {
    BuildRig();
    const NpcPresentationEntry* entry = InRunEventNpcVisualCatalog::Get(npcId);
    // An unknown id leaves a default entry, whose NpcId is empty; the object's name below still
    // shows the id that was asked for.
    entry_ = entry ? *entry : NpcPresentationEntry{};
    entry_.BodyScale = std::max(entry_.BodyScale, kLeastScale);
    entry_.ToolScale = std::max(entry_.ToolScale, kLeastScale);
    Object().SetName("NpcPresentation_" + std::string(npcId));
    // Keeps people from bobbing in step. Instance id -1234 leaves -234, then 234, and so a shift
    // of about 3.04 seconds. Taking the remainder before abs avoids overflow on the lowest
    // integer.
    phaseOffset_ = static_cast<float>(std::abs(InstanceId() % 1000)) * 0.013f;

    bodyRenderer_->SetSprite(entry_.BodySprite);
    toolRenderer_->SetSprite(entry_.ToolSprite);
    toolRenderer_->SetSortingOrder(entry_.ToolBehindBody ? 1 : 3);
    if (const InRunEventNpcVisualCatalog* catalog = InRunEventNpcVisualCatalog::Instance()) {
        shadowRenderer_->SetSprite(catalog->CharacterShadow);
        exclamationRenderer_->SetSprite(catalog->ExclamationMark);
        if (catalog->CharacterMaterial)
            for (const auto& part : {bodyRenderer_, toolRenderer_})
                part->SetSharedMaterial(catalog->CharacterMaterial);
    }
    // Has to follow the sprite assignments, since it reads them back.
    for (const auto& part : {toolRenderer_, shadowRenderer_}) part->SetEnabled(part->Sprite() != nullptr);
    exclamationRenderer_->SetEnabled(false);

    ResetBodyPose();
    // Puts the middle of the picture on the pivot, wherever the sprite's own pivot lies: a centre
    // at y 0.5 moves the picture down by 0.5. ResolveShadowBasePosition counts on this.
    bodyRenderer_->Transform().SetLocalPosition(entry_.BodySprite ? -entry_.BodySprite->Bounds().center.XY()
                                                                  : Vector2{});
    // The tool hangs below the body and inherits its scale, so that scale is divided out: with
    // BodyScale 2 and ToolScale 1 the local scale is 0.5, and the tool appears at 1.
    toolPivot_->SetLocalScale(Vector3::One() * (entry_.ToolScale / entry_.BodyScale));
    PlaceTool(0);
    shadowRenderer_->Transform().SetLocalPosition(ResolveShadowBasePosition());
    SetAlpha(1);
}

SceneObject& NpcPresentationView::DialogueAnchor() const {
    return bodyPivot_ ? bodyPivot_->Object() : Object();
}

// Restores place and size but not rotation. StartFacingTurn needs it both before it measures the
// body and once the tween is done.
void NpcPresentationView::ResetBodyPose() const {
    bodyPivot_->SetLocalPosition(entry_.BodyOffset);
    bodyPivot_->SetLocalScale(Vector3::One() * entry_.BodyScale);
}

Vector3 NpcPresentationView::ResolveShadowBasePosition() const {
    if (entry_.Floating) return entry_.ShadowOffset;
    // The feet are half a scaled picture below the centre. A sprite 2 high at scale 1.5 has them
    // 1.5 down, so with BodyOffset.y at 1 the shadow starts at -0.5, before ShadowOffset is added.
    const float halfHeight = entry_.BodySprite ? entry_.BodySprite->Size().y / 2 * entry_.BodyScale : 0;
    return entry_.BodyOffset - Vector2{0, halfHeight} + entry_.ShadowOffset;
}

void NpcPresentationView::PlaceTool(float motion) const {
    // Facing comes first because AlignToolSpriteToGrip reads the flip that is set here.
    ApplyToolFacing();
    ApplyToolPositionForFacing();
    ApplyToolRotation(motion);
    AlignToolSpriteToGrip();
}

void NpcPresentationView::ApplyToolFacing() const {
    // Without FlipToolOutward the tool is mirrored together with the body; with it, exactly when
    // the body is not.
    toolRenderer_->SetFlipX(entry_.FlipToolOutward != IsFacingLeft());
}

// The tool's place doesn't follow the body's scale.
void NpcPresentationView::ApplyToolPositionForFacing() const {
    const Vector2 offset = entry_.ToolOffset;
    // Dividing cancels the body's scale: an x of 0.6 at BodyScale 1.5 becomes 0.4 locally and 0.6
    // again once scaled, or -0.6 when facing left.
    toolPivot_->SetLocalPosition(Vector2{IsFacingLeft() ? -offset.x : offset.x, offset.y} / entry_.BodyScale);
}

// The cook and the mage hold theirs still.
void NpcPresentationView::ApplyToolRotation(float motion) const {
    float angle = entry_.ToolBaseAngle;
    // A swinging tool keeps the sign of its base angle on both sides, while a still one mirrors
    // it. With a base of 30, the first sways between 26 and 34 at rest, and the second shows 30 or
    // -30.
    if (NpcId() != People::CookNpcId && NpcId() != People::MagicianNpcId)
        angle += motion * (traveling_ ? 7.0f : 4.0f);
    else if (IsFacingLeft())
        angle = -angle;
    toolPivot_->SetLocalRotation(Quaternion::FromZ(angle));
}

void NpcPresentationView::AlignToolSpriteToGrip() const {
    const Sprite* tool = entry_.ToolSprite.Get();
    if (!tool) return;
    // Measures from the sprite's pivot to the grip. For a tool 2 high with its pivot at 0.5 and
    // its anchor at 0.2, the grip's y is -0.6, so the picture moves up 0.6 and the hand falls on
    // the tool pivot. A flipped picture needs the opposite shift in x.
    const Vector2 grip{(Clamp01(entry_.ToolSpriteAnchor.x) - tool->Pivot().x) * tool->Size().x,
                       (Clamp01(entry_.ToolSpriteAnchor.y) - tool->Pivot().y) * tool->Size().y};
    toolRenderer_->Transform().SetLocalPosition(Vector2{toolRenderer_->FlipX() ? grip.x : -grip.x, -grip.y});
}

// ---- what others set

void NpcPresentationView::SetCharacterRenderingLayer(std::string_view layerName) {
    const LayerMask layer = LayerMask::OfNames({layerName});
    // An empty mask has no lowest bit, so the count of trailing zeros below would be the mask's
    // full width and not a layer. The mark is left out of the loop and stays on the UI layer.
    if (layer.bits == 0)
        return GameLog::LogWarning("[InRunEvent] Missing character rendering layer: " +
                                   std::string(layerName));
    for (const auto& part : {bodyRenderer_, toolRenderer_, shadowRenderer_})
        part->Object().SetLayer(std::countr_zero(layer.bits));
}

void NpcPresentationView::SetCharacterSortingOrder(std::int32_t order) {
    BuildRig();
    sortingGroup_->SetSortingOrder(order);
}

bool NpcPresentationView::IsFacingLeft() const {
    return bodyRenderer_->FlipX();
}

void NpcPresentationView::SetFacingDirection(Vector3 direction) {
    // A nearly vertical direction names no side, so the old facing stands.
    if (std::abs(direction.x) <= 0.001f) return;
    bodyRenderer_->SetFlipX(direction.x < 0);
    PlaceTool(0);
}

void NpcPresentationView::SetAlpha(float alpha) {
    // Remembered because OnUpdate works out the shadow's alpha anew and has to multiply this in.
    alpha_ = Clamp01(alpha);
    for (const auto& part : {bodyRenderer_, toolRenderer_, exclamationRenderer_}) SetAlphaOf(*part, alpha_);
    SetAlphaOf(*shadowRenderer_, kShadowAlpha * alpha_);
}

void NpcPresentationView::SetExclamationVisible(bool isVisible) {
    isVisible = isVisible && exclamationRenderer_->Sprite();
    // Asking for the state it already has must not restart the reveal. When the state does change,
    // the old tween is killed first, or it would go on scaling the pivot.
    if (isVisible == exclamationRenderer_->IsEnabled()) return;
    exclamationRevealTween_.Kill();
    exclamationRenderer_->SetEnabled(isVisible);
    exclamationPivot_->SetLocalScale(isVisible ? Vector3{} : Vector3::One());
    if (isVisible)
        exclamationRevealTween_ = ScaleTo(*exclamationPivot_, 1, 0.25).SetEase(Ease::OutBack).SetUnscaled();
}

// ---- motion

void NpcPresentationView::OnUpdate() {
    // The turn animates the same pivot; writing the position here as well would undo its jump.
    if (facingTurnSequence_.IsActive()) return;
    const double time = Clock().UnscaledTime() + static_cast<double>(phaseOffset_);
    const auto motion = exact::Sin(time * (traveling_ ? 11 : 2.6));
    // The absolute value turns each half swing into a hop, about 3.5 a second on the move. Lift
    // runs from 0 to 0.22 when travelling, from -0.01 to 0.25 when floating and from 0 to 0.025
    // when standing.
    const float lift = traveling_        ? std::abs(motion) * 0.22f
                       : entry_.Floating ? motion * 0.13f + 0.12f
                                         : std::abs(motion) * 0.025f;
    bodyPivot_->SetLocalPosition(entry_.BodyOffset + Vector2{0, lift});
    bodyPivot_->SetLocalRotation(Quaternion::FromZ(motion * (traveling_ ? 2.2f : 1.4f)));
    PlaceTool(motion);

    // The higher the body, the smaller and paler its shadow.
    const float size = Clamp(1 - 0.7f * std::abs(lift), 0.68f, 1.0f);
    shadowRenderer_->Transform().SetLocalScale({size, size, 1});
    // At a lift of 0.22 the size is about 0.85 and the alpha about 0.67, against 0.72 on the
    // ground.
    SetAlphaOf(*shadowRenderer_, (0.38f + 0.34f * size) * alpha_);
    exclamationPivot_->SetLocalPosition({0, kExclamationHeight + 0.08f * exact::Sin(4 * time), 0});
}

Routine NpcPresentationView::PlayFacingTurn(Vector3 target) {
    const float direction = target.x - Transform().Position().x;
    // Finishes at once for people who don't turn, for a target almost straight above or below, and
    // for one already faced.
    if (!UsesDirectionalVisual(NpcId()) || std::abs(direction) <= 0.01f || IsFacingLeft() == (direction < 0))
        co_return;
    StartFacingTurn(direction);
    // Whoever waits may outlive the view.
    for (const Tween turn = facingTurnSequence_; turn.IsActive();) co_await NextFrame();
}

// It jumps, thins to a sliver, and lands facing the other way.
void NpcPresentationView::StartFacingTurn(float direction) {
    facingTurnSequence_.Kill();
    // A turn that was cut short may have left the body thin. Without this reset, the next line
    // would take the sliver for the full size.
    ResetBodyPose();
    const Vector3 full = bodyPivot_->LocalScale(), thin{full.x * 0.12f, full.y, full.z};
    Sequence turn;
    turn.Append(LocalMoveYTo(*bodyPivot_, entry_.BodyOffset.y + 0.2f, 0.1).SetEase(Ease::OutQuad))
        .Join(ScaleTo(*bodyPivot_, thin, 0.085).SetEase(Ease::InQuad))
        .AppendCall([this, direction] {
            // Runs after both joined tweens, at 0.1 seconds, when the body is at 12% of its width
            // and the flip hardly shows.
            SetFacingDirection({direction, 0, 0});
        })
        .Append(LocalMoveYTo(*bodyPivot_, entry_.BodyOffset.y, 0.12).SetEase(Ease::OutBounce))
        .Join(ScaleTo(*bodyPivot_, full, 0.12).SetEase(Ease::OutBack));
    facingTurnSequence_ = turn.SetUnscaled().LinkTo(Object()).OnComplete([this] { ResetBodyPose(); });
}

Routine NpcPresentationView::MoveHoppingTo(Vector3 target, float speed) {
    const Ref<NpcPresentationView> self(this);
    traveling_ = true;
    while (Distance(Transform().Position(), target) > kArrivalDistance) {
        const Vector3 from = Transform().Position();
        // MoveTowards doesn't pass the target, so a long frame ends on it instead of swinging back
        // and forth.
        const Vector3 next =
            MoveTowards(from, target, std::max(speed, kLeastSpeed) * Clock().UnscaledDelta());
        Transform().SetPosition(next);
        SetFacingDirection(next - from);
        co_await NextFrame();
        // The view may have been destroyed during the wait, so this test comes before any member
        // is used again.
        if (!self) co_return;
    }
    // Closes the last gap of up to 0.05, so the person ends exactly on the target.
    Transform().SetPosition(target);
    traveling_ = false;
}

}  // namespace game
