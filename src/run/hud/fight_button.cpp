/*
 * Runs a sign that drops into the shop, starts the fight when pressed and leaves again. Level
 * states, the board's intro and unit drags arrive as events, and RefreshPresentation turns the
 * state into a drop, a retreat or an instant hide. wantsVisible_ holds where the sign is heading,
 * so a repeated request doesn't restart its tween, and StopMoving clears old tweens before new
 * ones begin. The hotkey presses the same button as the pointer, whose listener checks
 * CanStartCombat once more. OnCreate has to run first, as it finds the button and the canvas
 * group.
 */
#include "run/hud/fight_button.h"

#include "economy/coin_manager.h"
#include "economy/shop_controller.h"
#include "economy/shop_slot.h"
#include "economy/storage_box_controller.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/render/material.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/graphics/graphic.h"
#include "engine/ui/widgets/button.h"
#include "field/grid/grid_map_intro_effect.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit_place_holder.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "field/grid/input/key_board_manager.h"
#include "run/loop/level_manager.h"
#include "skills/loot/skill_selection_system.h"
#include "skills/skill_ui_manager.h"
#include "tutorials/first_run/tutorial_coordinator.h"

namespace game {

REGISTER_TYPE(FightButton)
    .Field("signRoot", &FightButton::signRoot)
    .Field("dropHeight", &FightButton::dropHeight)
    .Field("duration", &FightButton::duration)
    .Field("startHidden", &FightButton::startHidden)
    .Field("AllowMove", &FightButton::AllowMove);
MAY_STAY_EMPTY(FightButton, "signRoot");

namespace {

// Leaving takes this share of the drop's time: 0.8 seconds at the default duration of 1.
constexpr float kRetractShare = 0.8f;
constexpr float kSwingDegrees = 5;
// Negative, so the band moves towards larger vScreen.x. A point meets it once in 1 / 0.6, about
// 1.7 seconds.
constexpr float kFlashSpeed = -0.6f;
// Slower than this the game is paused or being settled.
constexpr float kLeastTimeScaleForHotkey = 0.5f;

// A band of light runs across the picture "_Speed" times a second.
constexpr const char* kFlashFragment = R"(
vec4 Shade() {
    vec4 c = texture(_MainTex, vUv0.xy) * vTint;
    float along = fract(vScreen.x * 2.5 + vScreen.y * 0.7 + uTime * _Speed);
    float band = 1.0 - smoothstep(0.03, 0.12, abs(along - 0.5));
    c.rgb = mix(c.rgb, vec3(1.0, 0.93, 0.7) * c.a, band * 0.6);
    return c;
}
)";
// At the default speed of 0 the band stands still but is still drawn, which is why SetFlashing
// also takes the material off the face.
REGISTER_SHADER({.name = "UI/Flash",
                 .properties = {{"_MainTex", Ref<Texture>()}, {"_Speed", 0.0f}},
                 .fragment = kFlashFragment});

// One payable offer ends the search with false. Empty slots are skipped, and with nothing on offer
// the result is false too, so a sold-out shop doesn't set the sign flashing.
bool CanAffordNoOffer() {
    const ShopController* shop = ShopController::TryGetExisting();
    const CoinManager* coins = CoinManager::TryGetExisting();
    if (!shop || !coins) return false;
    bool hasOffer = false;
    for (const Ref<ShopSlot>& slot : shop->Slots()) {
        if (!slot || !slot->ShopItem()) continue;
        if (coins->CanPay(slot->Cost())) return false;
        hasOffer = true;
    }
    return hasOffer;
}

}  // namespace

FightButton::FightButton() = default;
FightButton::~FightButton() = default;

void FightButton::OnCreate() {
    if (!signRoot) signRoot = Object();
    // Read before HideImmediately moves the sign up, or the resting place would be lost. A rest at
    // y = -40 with a dropHeight of 600 gives a start at y = 560.
    finalPosition_ = signRoot->Transform().MakeRect().AnchoredPosition();
    startPosition_ = finalPosition_ + Vector2{0, dropHeight};
    initialAngle_ = signRoot->Transform().LocalAngle();
    canvasGroup_ = signRoot->GetOrAdd<CanvasGroup>();
    button_ = Object().TryGetBelow<Button>(true);
    if (Graphic* face = button_->TargetGraphic(); face && face->Material()) {
        // A copy, so that changing _Speed leaves the button's shared material alone. The face goes
        // without it until SetFlashing puts it on.
        flashMaterial_ = face->Material()->Copy();
        face->SetMaterial(nullptr);
    }
    HideImmediately();
    button_->clicked.listeners.Add(this, &FightButton::TryStartCombat);
}

void FightButton::OnEnable() {
    subscriptions_ +=
        LevelManager::OnSwitchLevelState.Subscribe([this](LevelState) { RefreshPresentation(); });
    subscriptions_ += GridMapIntroEffect::OnPlaybackChanged.Subscribe([this](bool isPlaying) {
        introPlaying_ = isPlaying;
        RefreshPresentation();
    });
    subscriptions_ += GridUnitPlaceHolder::OnBeginDragGridUnit.Subscribe([this](GridUnit*) {
        isDragging_ = true;
        button_->SetInteractable(false);
    });
    subscriptions_ += GridUnitPlaceHolder::OnEndDragGridUnit.Subscribe([this](GridUnit*) {
        isDragging_ = false;
        button_->SetInteractable(CanShow() && wantsVisible_);
    });
    // The intro may have begun before this subscribed, so its present state is read once here.
    introPlaying_ = IsIntroPlaying();
    RefreshPresentation();
}

void FightButton::OnDisable() {
    subscriptions_.Clear();
    // The end of a drag goes unheard after unsubscribing, and a stale flag would keep the button
    // off at the next drop.
    isDragging_ = false;
    HideImmediately();
}

void FightButton::OnUpdate() {
    // Polled here because none of the events above reports a change of coins or offers.
    RefreshFlash();
    const KeyBoardManager* keys = KeyBoardManager::TryGetExisting();
    if (!keys || !keys->GetKeyDown(EKeyBoardType::Start) || !CanStartCombat()) return;
    if (Clock().TimeScale() < kLeastTimeScaleForHotkey || IsStartHotkeyBlockedByTutorial()) return;
    GameLog::LogInfo("FightButton Invoke");
    button_->Click();
}

bool FightButton::IsIntroPlaying() {
    const GridMapManager* grid = GridMapManager::TryGetExisting();
    const auto* intro = grid ? grid->TryGet<GridMapIntroEffect>() : nullptr;
    return intro && intro->IsPlaying();
}

bool FightButton::IsStartHotkeyBlockedByTutorial() {
    const TutorialCoordinator* tutorials = TutorialCoordinator::TryGetExisting();
    return tutorials && tutorials->IsTutorialRunning();
}

// The event's flag and the live query must both deny an intro. Without a level state the
// comparison is false, so the sign stays away.
bool FightButton::CanShow() const {
    return !introPlaying_ && !IsIntroPlaying() && LevelManager::CurrentState() == LevelState::Shop;
}

bool FightButton::CanStartCombat() const {
    const GridUnitPlaceHolder* hand = GridUnitPlaceHolder::TryGetExisting();
    if (isDragging_ || (hand && (hand->IsHoldingUnit() || hand->IsProductOnItsWay()))) return false;
    const StorageBoxController* storage = StorageBoxController::TryGetExisting();
    if (storage && storage->IsHandingOver()) return false;
    return CanShow() && wantsVisible_ && !GameplayInputGate::IsLocked() && button_->CanBeUsed() &&
           canvasGroup_->Alpha() > 0 && canvasGroup_->BlocksPointer();
}

void FightButton::TryStartCombat() {
    if (!CanStartCombat()) return;
    // A choice that its eye has hidden comes first: during it no chest would open.
    if (SkillUIManager* choices = SkillUIManager::TryGetExisting(); choices && choices->IsChestOpening())
        return choices->SkillSelectionSystem()->ShowHiddenCards();
    LevelManager::TryGetExisting()->SwitchState(LevelState::Combat);
}

void FightButton::RefreshPresentation() {
    const LevelState state = LevelManager::CurrentState().value_or(LevelState::Standby);
    // The retreat below is forced, so the sign leaves even while AllowMove is false; a drop still
    // respects AllowMove.
    if (introPlaying_ || IsIntroPlaying() || state == LevelState::Standby)
        HideImmediately();
    else if (CanShow())
        DropSign();
    else
        RetractSign(true);
}

void FightButton::DropSign() {
    if (!CanShow() || !AllowMove || wantsVisible_) return;
    wantsVisible_ = true;
    StopMoving();
    canvasGroup_->SetAlpha(1);
    SetTakesInput(true);
    engine::Transform& sign = signRoot->Transform();
    sign.MakeRect().SetAnchoredPosition(startPosition_);
    AnchoredMoveTo(sign, finalPosition_, duration).SetEase(Ease::OutBack).SetUnscaled();
    PunchAngle(sign, kSwingDegrees, duration, 5, 0.5f).SetUnscaled();
}

void FightButton::RetractSign(bool force) {
    if (!force && !AllowMove) return;
    // Comes before the wantsVisible_ test, so input is shut off even if the sign is already
    // leaving or gone.
    SetTakesInput(false);
    if (!std::exchange(wantsVisible_, false)) return;
    SetFlashing(false);
    StopMoving();
    canvasGroup_->SetAlpha(1);
    AnchoredMoveTo(signRoot->Transform(), startPosition_, kRetractShare * duration)
        .SetEase(Ease::InBack)
        .SetUnscaled()
        .OnComplete([group = canvasGroup_] { group->SetAlpha(0); });
}

void FightButton::RetractSignWithFade() {
    if (!AllowMove) return;
    // Goes first, because it kills the canvas group's tweens and sets its alpha to 1; a fade begun
    // earlier would be lost.
    RetractSign();
    FadeTo(*canvasGroup_, 0, kRetractShare * duration).SetUnscaled();
}

void FightButton::HideImmediately() {
    if (!signRoot || !canvasGroup_) return;
    wantsVisible_ = false;
    SetFlashing(false);
    StopMoving();
    canvasGroup_->SetAlpha(0);
    SetTakesInput(false);
    signRoot->Transform().MakeRect().SetAnchoredPosition(startPosition_);
}

void FightButton::SetTakesInput(bool takesInput) {
    canvasGroup_->SetInteractable(takesInput);
    canvasGroup_->SetBlocksPointer(takesInput);
    // A drag in progress keeps the button off even when the sign drops; the end of the drag turns
    // it on again.
    if (button_) button_->SetInteractable(takesInput && !isDragging_);
}

void FightButton::StopMoving() {
    KillTweens(*canvasGroup_);
    KillTweens(signRoot->Transform());
    // A swing cut short would leave the sign tilted, so its angle is put back.
    signRoot->Transform().SetLocalAngle(initialAngle_);
}

void FightButton::RefreshFlash() {
    SetFlashing(wantsVisible_ && LevelManager::CurrentState() == LevelState::Shop && CanAffordNoOffer());
}

void FightButton::SetFlashing(bool isFlashing) {
    // The new value is stored even where there is no material. An unchanged one returns here, so
    // OnUpdate can call this every frame without touching the material.
    if (std::exchange(isFlashing_, isFlashing) == isFlashing || !flashMaterial_ || !button_) return;
    flashMaterial_->SetFloat(PropertyIdOf("_Speed"), isFlashing ? kFlashSpeed : 0);
    if (Graphic* face = button_->TargetGraphic())
        face->SetMaterial(isFlashing ? flashMaterial_.get() : nullptr);
}

}  // namespace game
