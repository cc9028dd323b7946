#include "ui/recipe_help/quick_combine_preview.h"

#include "core/language/localization_kit.h"
#include "economy/combinable_unit.h"
#include "economy/combination_manager.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/render/camera.h"
#include "engine/storage/preferences.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/toggle.h"
#include "field/entities/unit_persistence_binding.h"
#include "field/grid/grid_unit_place_holder.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "field/grid/input/key_board_manager.h"
#include "presentation/audio/audio_manager.h"
#include "ui/tooltips/tooltip_displayer.h"

namespace game {

REGISTER_TYPE(QuickCombinePreviewPanel)
    .Field("content", &QuickCombinePreviewPanel::content)
    .Field("panelRect", &QuickCombinePreviewPanel::panelRect)
    .Field("canvasGroup", &QuickCombinePreviewPanel::canvasGroup)
    .Field("title", &QuickCombinePreviewPanel::title)
    .Field("targetImage", &QuickCombinePreviewPanel::targetImage)
    .Field("tooltipAnchor", &QuickCombinePreviewPanel::tooltipAnchor)
    .Field("tooltipTargetPosition", &QuickCombinePreviewPanel::tooltipTargetPosition)
    .Field("slide", &QuickCombinePreviewPanel::slide);
MAY_STAY_EMPTY(QuickCombinePreviewPanel, "tooltipAnchor");
REGISTER_TYPE(QuickCombinePreviewManager)
    .Field("previewPanel", &QuickCombinePreviewManager::previewPanel)
    .Field("previewAnchorWorldXThreshold", &QuickCombinePreviewManager::previewAnchorWorldXThreshold);
REGISTER_TYPE(QuickCombinePreviewToggle);

namespace {

constexpr float kCellSize = 67.5f;
constexpr double kKeyFadeSeconds = 0.15;

bool ReadChoice() {
    return Preferences::Shared().GetInt(QuickCombinePreviewManager::PREF_KEY_ENABLED, 1) == 1;
}

void StoreChoice(bool isEnabled) {
    Preferences::Shared().SetInt(QuickCombinePreviewManager::PREF_KEY_ENABLED, isEnabled ? 1 : 0);
    Preferences::Shared().Flush();
}

// The product is a new item, whatever its parts have grown by or have been coated with. Nobody would guess
// that.
std::string TitleFor(const CombinableUnit& first, const CombinableUnit& second) {
    std::string title = "QuickCombine_Title";
    for (const CombinableUnit* part : {&first, &second}) {
        const auto& kept = CombinationManager::GetCombinationPersistence(part)->PersistenceMetadata();
        if (kept->HasGrown()) return "QuickCombine_TitleGrown";
        if (kept->TryGetAttachment(UnitAttachmentSlot::Coating)) title = "QuickCombine_TitleCoated";
    }
    return title;
}

}  // namespace

void QuickCombinePreviewPanel::SetTitle(std::string key) {
    if (title) LocalizationKit::SetLocalization(title.Get(), "UI_Gameplay", std::move(key));
}

void QuickCombinePreviewPanel::ApplySide(bool showOnRight) {
    currentShowOnRight_ = showOnRight;
    const Vector3 mirror{showOnRight ? -1.0f : 1.0f, 1, 1};
    content->Transform().SetLocalScale(mirror);
    // Pictures and words are turned back, to read right.
    for (int i = 0; i < panelRect->ChildCount(); ++i) panelRect->Child(i).Transform().SetLocalScale(mirror);
}

void QuickCombinePreviewPanel::Show(const std::string& sourceA, const std::string& sourceB,
                                    const std::string& target, bool showOnRight) {
    if (sourceA.empty() || sourceB.empty() || target.empty())
        return GameLog::LogWarning("[QuickCombinePreviewPanel] Invalid preview data");
    targetId_ = target;
    ApplySide(showOnRight);
    if (targetImage) recipe_help::ShowItemPicture(*targetImage, target, kCellSize);
    content->SetActive(true);
    isShowing_ = true;
    isHiding_ = isHiddenByAlt_ = false;
    slide.SlideIn(*panelRect, *canvasGroup, false);
    pendingTooltip_.Stop();
    pendingTooltip_ = StartRoutine(ShowTooltipNextFrame());
}

void QuickCombinePreviewPanel::Hide() {
    if (!isShowing_ || std::exchange(isHiding_, true)) return;
    HideTooltip();
    slide.SlideOut(*panelRect, *canvasGroup, false).OnComplete([this] { HideImmediate(); });
}

void QuickCombinePreviewPanel::HideImmediate() {
    isShowing_ = isHiding_ = isHiddenByAlt_ = false;
    HideTooltip();
    slide.Put(*panelRect, *canvasGroup, false, false);
    content->SetActive(false);
}

void QuickCombinePreviewPanel::OnUpdate() {
    const auto* keys = KeyBoardManager::TryGetExisting();
    if (!isShowing_ || isHiding_ || !keys) return;
    if (isHiddenByAlt_ ? keys->GetKeyUp(EKeyBoardType::TooltipToggle)
                       : keys->GetKeyDown(EKeyBoardType::TooltipToggle))
        SetHiddenByKey(!isHiddenByAlt_);
}

void QuickCombinePreviewPanel::SetHiddenByKey(bool isHidden) {
    isHiddenByAlt_ = isHidden;
    KillTweens(*canvasGroup);
    FadeTo(*canvasGroup, isHidden ? 0 : 1, kKeyFadeSeconds).SetUnscaled();
    isHidden ? HideTooltip() : ShowTooltip(false);
}

Routine QuickCombinePreviewPanel::ShowTooltipNextFrame() {
    co_await NextFrame();
    ShowTooltip(true);
}

void QuickCombinePreviewPanel::ShowTooltip(bool slidesIn) {
    currentTooltipTween_.Kill();
    recipe_help::HideItemTooltip();
    SceneObject& anchor = tooltipAnchor ? *tooltipAnchor : targetImage ? targetImage->Object() : Object();
    TooltipDisplayer* tooltip = recipe_help::ShowItemTooltip(targetId_, anchor);
    isTooltipShown_ = tooltip != nullptr;
    if (!tooltip || !tooltip->UIPanel) return;

    const Vector2 corner{currentShowOnRight_ ? 1.0f : 0.0f, 1};
    const Vector2 position{currentShowOnRight_ ? -tooltipTargetPosition.x : tooltipTargetPosition.x,
                           tooltipTargetPosition.y};
    tooltip->ApplyAnchoredLayoutAndFit({position, corner, corner, corner, false, true}, !slidesIn);
    if (!slidesIn) return;
    // It comes the same way as the panel.
    RectTransform& rect = tooltip->UIPanel->Transform().MakeRect();
    const Vector2 resting = rect.AnchoredPosition();
    rect.SetAnchoredPosition(
        resting +
        Vector2{slide.GetHiddenPosX(currentShowOnRight_) - slide.GetShownPosX(currentShowOnRight_), 0});
    currentTooltipTween_ = AnchoredMoveXTo(rect.Owner(), resting.x, slide.slideInDuration)
                               .SetEase(slide.slideInEase)
                               .SetUnscaled()
                               .OnComplete([tooltip] { tooltip->RefreshLayoutAndFitToScreen(true, false); });
}

void QuickCombinePreviewPanel::HideTooltip() {
    currentTooltipTween_.Kill();
    pendingTooltip_.Stop();
    if (std::exchange(isTooltipShown_, false)) recipe_help::HideItemTooltip();
}

void QuickCombinePreviewManager::OnCreate() {
    Singleton::OnCreate();
    LoadSettings();
}

void QuickCombinePreviewManager::LoadSettings() {
    isPreviewEnabled_ = ReadChoice();
}

void QuickCombinePreviewManager::SaveSettings() const {
    StoreChoice(isPreviewEnabled_);
}

void QuickCombinePreviewManager::SetPreviewEnabled(bool isEnabled) {
    isPreviewEnabled_ = isEnabled;
    SaveSettings();
    if (isEnabled) return;
    EndDrag();
    if (previewPanel) previewPanel->HideImmediate();
}

void QuickCombinePreviewManager::OnEnable() {
    subscriptions_ += GridUnitPlaceHolder::OnBeginDragGridUnit.Subscribe([this](GridUnit* unit) {
        if (isPreviewEnabled_ && unit) currentPickedCombinableUnit_ = unit->TryGet<CombinableUnit>();
    });
    subscriptions_ += GridUnitPlaceHolder::OnEndDragGridUnit.Subscribe([this](GridUnit*) { EndDrag(); });
    subscriptions_ +=
        GridUnitPlaceHolder::OnPlaceGridUnit.Subscribe([this](const PlaceContext&) { EndDrag(); });
}

void QuickCombinePreviewManager::EndDrag() {
    currentPickedCombinableUnit_ = nullptr;
    ShowPreview({});
}

void QuickCombinePreviewManager::OnUpdate() {
    const auto* combinations = CombinationManager::TryGetExisting();
    const auto* hand = GridUnitPlaceHolder::TryGetExisting();
    if (!currentPickedCombinableUnit_ || !combinations || !hand) return;
    CombinableUnit* partner = FindPartner();
    const CombinableData* recipe =
        partner ? combinations->FindRecipe(currentPickedCombinableUnit_->ID(), partner->ID()) : nullptr;
    if (!recipe) return ShowPreview({});
    float x = 0;
    const bool showOnRight = hand->TryGetCurrentPreviewAnchorWorldX(x) && x < previewAnchorWorldXThreshold;
    ShowPreview({partner, recipe, showOnRight});
}

void QuickCombinePreviewManager::ShowPreview(const Preview& preview) {
    if (std::exchange(shown_, preview) == preview || !previewPanel) return;
    if (!preview.recipe) return previewPanel->Hide();
    const auto& [ingredients, result] = *preview.recipe;
    previewPanel->SetTitle(TitleFor(*currentPickedCombinableUnit_, *preview.partner));
    previewPanel->Show(ingredients[0], ingredients[1], result, preview.showOnRight);
}

// The one that a release would take, so that the player gets what is shown. Over an offer it would take none:
// there the panel tells what the two are good for.
CombinableUnit* QuickCombinePreviewManager::FindPartner() {
    const GridUnitPlaceHolder& hand = *GridUnitPlaceHolder::Instance();
    if (CombinableUnit* partner = hand.FindCombinationPartner()) return partner;
    const auto* partners =
        CombinationManager::Instance()->GetCombinableIds(currentPickedCombinableUnit_->ID());
    const Camera* camera = World().Module<Cameras>().Main();
    if (!partners || !camera) return nullptr;
    const Vector3 screenPoint = hand.dragUnit && hand.dragUnit->Object().IsActive()
                                    ? camera->WorldToScreen(hand.dragUnit->Position())
                                    : GameplayInputGate::PointerScreenPosition();
    for (CombinableUnit* offer : offerProbe_.OffersAt(World(), screenPoint.XY(), true))
        if (currentPickedCombinableUnit_ != offer) return partners->Contains(offer->ID()) ? offer : nullptr;
    return nullptr;
}

void QuickCombinePreviewToggle::OnCreate() {
    Toggle& toggle = Get<Toggle>();
    toggle.SetOnWithoutNotice(ReadChoice());
    toggle.valueChanged.listeners.Add(this, [](bool isOn) {
        Audio::AudioManager::Instance().PlayCheckBoxSFX(isOn);
        auto* previews = QuickCombinePreviewManager::TryGetExisting();
        previews ? previews->SetPreviewEnabled(isOn) : StoreChoice(isOn);
    });
}

}  // namespace game
