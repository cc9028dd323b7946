/*
 * Drives a unit's status bar: health, armor, damage number and attack warning. OnCreate finds the
 * unit and its cells, OnEnable subscribes to them and takes over the current state, and OnUpdate
 * advances what the events have set going. Health appears for a short time after a hit, while
 * armor stays as long as there is some. Layout is recalculated when the state is synchronized or
 * the footprint turns, and OnDisable drops the subscriptions and pending work.
 */
#include "ui/hud/item_status_bar_view.h"

#include "engine/registry/register.h"
#include "engine/render/camera.h"
#include "engine/render/material.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/text/label.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "field/grid/input/mouse_input_manager.h"
#include "presentation/camera/camera_controller.h"
#include "run/loop/level_manager.h"
#include "ui/hud/item_status_bar_layout_calculator.h"
#include "ui/hud/item_status_bar_target.h"
#include "ui/hud/item_status_bar_warning_view.h"

namespace game {

REGISTER_TYPE(ItemStatusBarView)
    .Field("hpForeground", &ItemStatusBarView::hpForeground)
    .Field("hpBackground", &ItemStatusBarView::hpBackground)
    .Field("shieldImage", &ItemStatusBarView::shieldImage)
    .Field("armorCanvasGroup", &ItemStatusBarView::armorCanvasGroup)
    .Field("armorText", &ItemStatusBarView::armorText)
    .Field("damageText", &ItemStatusBarView::damageText)
    .Field("armorRoot", &ItemStatusBarView::armorRoot)
    .Field("damageRoot", &ItemStatusBarView::damageRoot)
    .Field("warningView", &ItemStatusBarView::warningView)
    .Field("damageRefreshInterval", &ItemStatusBarView::damageRefreshInterval);

namespace {

// A hit shows the health bar for this long. The fill moves at the speed below, so losing half the
// bar takes 0.5 / 5 = 0.1 seconds.
constexpr double kHpVisibleSeconds = 2;
constexpr float kHpBarsPerSecond = 5;
constexpr float ArmorPulseDuration = 0.1f, ArmorFadeDuration = 0.5f, ShieldScanDuration = 1;
constexpr float kPulsePeak = 0.3f, kPulseGrowth = 0.15f;
constexpr float kShakeDegrees = 10, kShakeRadiansPerSecond = 50;
constexpr Color kScanEdgeColor{0, 128 / 255.0f, 200 / 255.0f, 1};

const PropertyId ScanProgressId = PropertyIdOf("_ScanProgress");
const PropertyId EdgeColorId = PropertyIdOf("_EdgeColor");

// A band of light that climbs over the shield; what it has not reached yet is still faint.
constexpr const char* kShieldFragment = R"(
vec4 Shade() {
    vec4 c = texture(_MainTex, vUv0.xy) * vTint;
    float ahead = vUv1.y - _ScanProgress;
    c.rgb += _EdgeColor.rgb * c.a * (0.4 + 1.2 * (1.0 - smoothstep(0.0, 0.2, abs(ahead))));
    return c * mix(1.0, 0.45, smoothstep(0.0, 0.15, ahead));
}
)";

// A progress of 1.2 is where the scan ends: with a black edge color the shield is drawn in full
// and without added light.
REGISTER_SHADER(
    {.name = "Custom/ShieldScan",
     .properties = {{"_MainTex", Ref<Texture>()}, {"_ScanProgress", 1.2f}, {"_EdgeColor", Color::Black()}},
     .fragment = kShieldFragment});

// A grid unit's own group comes first, then one found below the unit. Without a grid unit the
// group is looked for above the bar.
GridCellsGroup* ResolveCellsGroup(const SceneObject& bar) {
    const auto* unit = bar.TryGetAbove<GridUnit>();
    if (!unit) return bar.TryGetAbove<GridCellsGroup>();
    return unit->CellsGroup() ? unit->CellsGroup() : unit->Object().TryGetBelow<GridCellsGroup>(true);
}

void PlaceAtBoundary(SceneObject* element, float x, float boundary, bool isAbove) {
    if (!element) return;
    RectTransform& rect = element->Transform().MakeRect();
    rect.SetAnchors({0.5f, 0.5f}, {0.5f, 0.5f});
    // Puts the element's lower edge on the boundary, or its upper edge when it hangs. An element 1
    // high with its pivot in the middle runs from -0.5 to 0.5, so at a boundary of -1 it is placed
    // at -0.5 above or at -1.5 below.
    rect.SetAnchoredPosition({x, boundary - (isAbove ? rect.LocalRect().y : rect.LocalRect().YMax())});
}

// Keeps its height, and its distance from the edge's ends.
void PlaceOnEdge(Component* element, float left, float right) {
    if (!element) return;
    RectTransform& rect = element->Transform().MakeRect();
    rect.SetAnchors({left, rect.AnchorMin().y}, {right, rect.AnchorMax().y});
}

// Without a mouse manager only the gameplay gate decides.
bool IsHoverInputAllowed() {
    const MouseInputManager* mouse = MouseInputManager::TryGetExisting();
    return GameplayInputGate::CanHandleGameplayHover() &&
           (!mouse || (mouse->DragUnitInputEnabled() && mouse->TooltipInputEnabled()));
}

}  // namespace

float ItemStatusBarView::Glide::Advance(float seconds) {
    // The clamp makes a long frame end at exactly 1, so the animation lands on its final value.
    elapsed += seconds;
    return Clamp01(elapsed / duration);
}

ItemStatusBarView::ItemStatusBarView() = default;
ItemStatusBarView::~ItemStatusBarView() = default;

void ItemStatusBarView::OnCreate() {
    target_ = ItemStatusBarTargetResolver::ResolveFrom(Object());
    cellsGroup_ = ResolveCellsGroup(Object());
    ownerTower_ = Object().TryGetAbove<TowerBase>();
    if (shieldImage && shieldImage->Material()) {
        // The scan writes into the material, so this bar works on a copy and leaves others with
        // the same material alone.
        shieldMaterial_ = shieldImage->Material()->Copy();
        shieldImage->SetMaterial(shieldMaterial_.get());
    }
    // The resting scale and rotation must be read before ResetArmorAnimation, which already writes
    // both from these fields.
    if (HasArmorVisuals()) {
        armorTextBaseScale_ = armorText->Transform().LocalScale();
        shieldBaseRotation_ = shieldImage->Transform().LocalRotation();
    }
    ResetArmorAnimation();
    SetHpVisible(false);
    damageDisplayController_.Initialize(target_.get(), damageText.Get(), damageRoot.Get(),
                                        damageRefreshInterval);
    RefreshWarningState();
}

void ItemStatusBarView::OnEnable() {
    // Without a target the bar subscribes to nothing, not even to rounds and settings.
    if (!target_) return;
    // An armor change merely sets a flag, so several in one frame lead to a single UpdateArmor in
    // the next update. Initialization resets the armor first, so that the synchronization treats
    // it as newly gained.
    target_->Subscribe({.onInitialized =
                            [this] {
                                ResetArmorAnimation();
                                SyncCurrentState();
                            },
                        .onDead = [this] { HandleDead(); },
                        .onDamaged = [this] { HandleDamaged(); },
                        .onArmorChanged = [this] { armorRefreshPending_ = true; }},
                       subscriptions_);
    subscriptions_ += LevelManager::OnSwitchRound.Subscribe(
        [this](std::int32_t, std::int32_t) { damageDisplayController_.Refresh(true); });
    subscriptions_ += ItemStatusBarDamageDisplaySettings::SettingsChanged.Subscribe(
        [this] { damageDisplayController_.Refresh(true); });
    if (cellsGroup_) subscriptions_ += cellsGroup_->OnCellsRotate.Subscribe([this] { RefreshLayout(); });
    if (ownerTower_) {
        // Entering and leaving share this handler; it is copied into both subscriptions because
        // the local one ends with the block.
        const auto hover = [this](bool isHovered) {
            isTowerHovered_ = isHovered;
            RefreshHoverHint();
        };
        subscriptions_ += ownerTower_->OnMouseEnterEvent.Subscribe([hover] { hover(true); });
        subscriptions_ += ownerTower_->OnMouseExitEvent.Subscribe([hover] { hover(false); });
        // The attack may change while the pointer rests on the tower, and the hint has to follow.
        subscriptions_ += ownerTower_->UnitPropertyChanged.Subscribe([this](EUnitProperty property, float) {
            if (property == EUnitProperty::Atk) RefreshHoverHint();
        });
    }
    // Events raised while the bar was disabled were missed, so the state is read afresh.
    SyncCurrentState();
}

void ItemStatusBarView::OnDisable() {
    // The handlers hold this, so they must go while the view is disabled. The health images may
    // stay enabled here; SyncCurrentState hides them at the next enabling.
    subscriptions_.Clear();
    hideHpAt_.reset();
    ResetArmorAnimation();
    armorRefreshPending_ = isTowerHovered_ = false;
}

void ItemStatusBarView::OnUpdate() {
    // The unit turns with its footprint; the bar stays upright.
    constexpr float kUprightEnough = 0.999999f;
    // For a rotation, w is the cosine of half the angle, so turns of up to about 0.16 degrees are
    // left alone and the transform is not written in every frame.
    if (engine::Transform* canvas = Transform().Parent(); canvas && canvas->Rotation().w <= kUprightEnough)
        canvas->SetRotation(Quaternion::Identity());
    // This comes before the animations, so a fade or pulse started here already advances in this
    // frame. The flag is cleared before the work.
    if (std::exchange(armorRefreshPending_, false)) UpdateArmor();
    FitPicture();
    AnimateHp();
    AnimateArmor();
    damageDisplayController_.Refresh(false);
    RefreshWarningState();
}

void ItemStatusBarView::FitPicture() {
    const float scale = CameraController::MarkScale();
    // The transforms are written only when the scale has changed.
    if (std::exchange(pictureScale_, scale) == scale) return;
    // The bars are as long as the unit is wide.
    for (Image* bar : {hpForeground.Get(), hpBackground.Get()})
        if (bar) bar->Transform().SetLocalScale({1, scale, 1});
    if (armorRoot) armorRoot->Transform().SetLocalScale({scale, scale, 1});
}

void ItemStatusBarView::SyncCurrentState() {
    armorRefreshPending_ = false;
    SetHpVisible(false);
    RefreshLayout();
    // Start and end are equal and the fill is set at once: a new state appears without gliding
    // from the old one.
    hpFill_ = {.from = HpShare(), .to = HpShare()};
    if (hpForeground) hpForeground->SetFillAmount(hpFill_.to);
    UpdateArmor();
    damageDisplayController_.Refresh(true);
    RefreshWarningState();
}

void ItemStatusBarView::RefreshLayout() {
    // Without cells or a valid layout the parts keep the places they had.
    if (!cellsGroup_ || !cellsGroup_->HasCells()) return;
    const auto layout = ItemStatusBarLayoutCalculator::TryCalculate(cellsGroup_->Cells());
    if (!layout) return;
    RectTransform& rect = Transform().MakeRect();
    rect.SetAnchoredPosition({0, layout->BarRootY});
    rect.SetWidth(static_cast<float>(cellsGroup_->Cells().Rows()));
    for (Image* image : {hpForeground.Get(), hpBackground.Get()})
        PlaceOnEdge(image, layout->EdgeLeft, layout->EdgeRight);
    // Both anchors lie on the right end of the unit's edge, so the warning follows that point and
    // is not stretched.
    PlaceOnEdge(warningView.Get(), layout->EdgeRight, layout->EdgeRight);
    PlaceAtBoundary(armorRoot.Get(), layout->ArmorCenterX, layout->BoundaryY, layout->ArmorAboveBoundary);
    PlaceAtBoundary(damageRoot.Get(), layout->DamageCenterX, layout->BoundaryY, layout->DamageAboveBoundary);
    // The number's room has to be set before the forced refresh, which writes the text anew.
    damageDisplayController_.SetWidth(cellsGroup_->Cells().Rows());
    damageDisplayController_.Refresh(true);
}

// ---- health

float ItemStatusBarView::HpShare() const {
    // A maximum below 1 gives 0 and avoids dividing by zero. Otherwise 30 of 120 gives 0.25.
    if (!target_ || target_->MaxHp() < 1) return 0;
    return Clamp01(static_cast<float>(target_->Hp()) / static_cast<float>(target_->MaxHp()));
}

void ItemStatusBarView::SetHpVisible(bool isVisible) {
    // Showing again restarts the time: hits at seconds 10 and 11 keep the bar until 13.
    hideHpAt_ = isVisible ? std::optional(Clock().Time() + kHpVisibleSeconds) : std::nullopt;
    for (Image* image : {hpForeground.Get(), hpBackground.Get()})
        if (image) image->SetEnabled(isVisible);
}

void ItemStatusBarView::HandleDamaged() {
    SetHpVisible(true);
    damageDisplayController_.Refresh(true);
    RefreshWarningState();
}

void ItemStatusBarView::HandleDead() {
    // An armor change still waiting from the fatal hit is dropped, or the next update would
    // animate it on a dead unit.
    armorRefreshPending_ = false;
    SetHpVisible(false);
    if (warningView) warningView->HideDialogue();
    RefreshWarningState();
}

// Health is read while the bar shows: a gene tells of a hit before its health has fallen.
void ItemStatusBarView::AnimateHp() {
    if (!hpForeground) return;
    // While the bar is visible, a share that differs from the goal starts a new glide from the
    // fill on screen, so a second hit in mid-glide causes no jump. From 0.8 to 0.5 it takes 0.3 /
    // 5 = 0.06 seconds. Changes while the bar is hidden are caught up when it next shows.
    if (hideHpAt_ && HpShare() != hpFill_.to) {
        const float shown = hpForeground->FillAmount();
        hpFill_ = {
            .from = shown, .to = HpShare(), .duration = std::abs(HpShare() - shown) / kHpBarsPerSecond};
    }
    if (hpFill_.IsRunning())
        hpForeground->SetFillAmount(
            Lerp(hpFill_.from, hpFill_.to, SmoothStep(hpFill_.Advance(Clock().UnscaledDelta()))));
    if (hideHpAt_ && Clock().Time() >= *hideHpAt_) SetHpVisible(false);
}

// ---- armor

void ItemStatusBarView::UpdateArmor() {
    if (!HasArmorVisuals() || !target_) return;
    // Going from 0 to 5 starts the fade, the scan and the pulse; from 5 to 3 changes the text and
    // pulses; from 3 to 0 fades out, with the text at 0 and no pulse.
    const std::int32_t armor = target_->SupportsArmor() ? target_->Armor() : 0;
    const bool isShown = armor >= 1;
    // An armor update hides the health bar. A hit shows health at once but its armor change waits
    // for the update, so a hit that costs armor ends with health hidden.
    SetHpVisible(false);
    if (std::exchange(armorUIShown_, isShown) != isShown) {
        // The fade starts from the current alpha, so armor regained during a fade-out does not
        // flicker. The object must be active for fading out too; AnimateArmor switches it off at
        // the end.
        armorFade_ = {
            .from = armorCanvasGroup->Alpha(), .to = isShown ? 1.0f : 0.0f, .duration = ArmorFadeDuration};
        armorCanvasGroup->Object().SetActive(true);
        if (isShown) shieldScan_ = {.duration = ShieldScanDuration};
        armorPulse_ = {};
        ApplyArmorPulse(1);
    }
    // After a reset displayedArmor_ is empty and equals no number, so the text is written even for
    // 0.
    if (std::exchange(displayedArmor_, armor) == armor) return;
    armorText->SetText(ToText(armor));
    if (isShown) armorPulse_ = {.duration = ArmorPulseDuration};
}

void ItemStatusBarView::ResetArmorAnimation() {
    armorFade_ = armorPulse_ = shieldScan_ = {};
    armorUIShown_ = false;
    // Emptied rather than set to 0, to make the next UpdateArmor write its text.
    displayedArmor_.reset();
    if (!HasArmorVisuals()) return;
    armorCanvasGroup->SetAlpha(0);
    armorCanvasGroup->Object().SetActive(false);
    // A progress of 1 is the resting state of both: base scale and rotation for the pulse, and no
    // light for the scan.
    ApplyArmorPulse(1);
    ApplyShieldScan(1);
}

void ItemStatusBarView::AnimateArmor() {
    if (!HasArmorVisuals()) return;
    if (armorFade_.IsRunning()) {
        const float t = armorFade_.Advance(Clock().UnscaledDelta());
        // Eases out: halfway through the time, 0.5 * 1.5 = 0.75 of the way is done.
        armorCanvasGroup->SetAlpha(Lerp(armorFade_.from, armorFade_.to, t * (2 - t)));
        // Advance may just have ended the fade, and then the object stays active only if there is
        // armor to show.
        if (!armorFade_.IsRunning()) armorCanvasGroup->Object().SetActive(armorUIShown_);
    }
    if (shieldScan_.IsRunning()) ApplyShieldScan(shieldScan_.Advance(Clock().UnscaledDelta()));
    // The pulse runs on the clock's ordinary delta, unlike the fade and the scan, which use the
    // unscaled one.
    if (armorPulse_.IsRunning()) ApplyArmorPulse(armorPulse_.Advance(Clock().Delta()));
}

void ItemStatusBarView::ApplyArmorPulse(float progress) {
    // Rises to 1 at a progress of 0.3 and falls back to 0 at 1, which makes the text at most 1.15
    // times its base size.
    const float swell = progress < kPulsePeak ? progress / kPulsePeak : (1 - progress) / (1 - kPulsePeak);
    armorText->Transform().SetLocalScale(armorTextBaseScale_ * (1 + kPulseGrowth * SmoothStep(swell)));
    // The swing dies away with the progress: at 0.3 it is 0.7 * 10 * sin(1.5), about 7 degrees,
    // and at 1 it is 0, so the shield ends upright.
    const float shake =
        (1 - progress) * kShakeDegrees * std::sin(kShakeRadiansPerSecond * progress * ArmorPulseDuration);
    shieldImage->Transform().SetLocalRotation(shieldBaseRotation_ * Quaternion::FromZ(shake));
}

// The band climbs from −0.2 to 1.2 and slows down; its light is brightest halfway.
void ItemStatusBarView::ApplyShieldScan(float t) {
    if (!shieldMaterial_) return;
    const float rise = 2 * t, fall = 2 * t - 1;
    // The two branches meet at 1 when t is 0.5, and the light is 0 at both ends, so the band
    // neither jumps nor leaves a glow behind.
    const float light =
        t < 0.5f ? rise + rise * rise * (1 - rise) : 1 + fall * fall * (1.2345738f * fall - 2.2345738f);
    // At t = 1 the bracket is 0.3323816 - 1.3323816 + 2 = 1, giving 1.4 - 0.2 = 1.2. Halfway
    // through the time the band is already at about 0.79.
    shieldMaterial_->SetFloat(ScanProgressId, 1.4f * t * (t * (0.3323816f * t - 1.3323816f) + 2) - 0.2f);
    shieldMaterial_->SetColor(EdgeColorId, (kScanEdgeColor * light).WithAlpha(1));
}

// ---- the warning

void ItemStatusBarView::RefreshWarningState() {
    // This runs in every update as well, so it also catches changes that raise no event here.
    // Without a target the warning is hidden.
    if (warningView)
        warningView->SetWarningVisible(target_ && target_->NeedsAttackWarning(), &warningView->Transform());
}

void ItemStatusBarView::RefreshHoverHint() {
    if (!warningView) return;
    RefreshWarningState();
    // Leaving hides the dialogue even when hover input is blocked; the input check below applies
    // to showing it.
    if (!isTowerHovered_) return warningView->HideDialogue();
    const Camera* camera = World().Module<Cameras>().Main();
    // The flag tells whether the bar is in the left half of the screen; without a main camera it
    // is false.
    if (IsHoverInputAllowed())
        warningView->ShowHoverHint(camera && camera->WorldToViewport(Transform().Position()).x < 0.5f);
}

}  // namespace game
