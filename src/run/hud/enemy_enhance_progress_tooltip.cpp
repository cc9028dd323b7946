/*
 * Fills, sizes and places one panel that serves two uses. For a flag, ShowTooltip() writes the
 * round's caption and the enemies' trait into the label and puts the panel at its home position.
 * For other targets, ShowDetails() swaps the label for a scrolling text built on first use, moves
 * the panel next to the target and pushes it back inside the canvas. Both uses share the panel's
 * width, position and children, so each entry sets again what the other may have changed.
 * OnCreate() must come first, because it records the home position before anything moves the
 * panel.
 */
#include "run/hud/enemy_enhance_progress_tooltip.h"

#include "catalog/records/enemy_tag.h"
#include "core/language/localization_kit.h"
#include "engine/base/numbers.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/canvas.h"
#include "engine/ui/canvas/points.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/graphics/masks.h"
#include "engine/ui/layout/layout_element.h"
#include "engine/ui/layout/layouts.h"
#include "engine/ui/layout/line_layout.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/scroll_view.h"
#include "run/hud/enemy_enhance_manager.h"
#include "run/hud/enemy_enhance_progress_system.h"
#include "run/waves/endless_level_manager.h"
#include "ui/widgets/looks/rarity_color_controller.h"

#include <cmath>

namespace game {

REGISTER_TYPE(EnemyEnhanceProgressTooltip)
    .Field("tooltip", &EnemyEnhanceProgressTooltip::tooltip)
    .Field("panelRect", &EnemyEnhanceProgressTooltip::panelRect)
    .Field("icon", &EnemyEnhanceProgressTooltip::icon)
    .Field("iconPlaceholder", &EnemyEnhanceProgressTooltip::iconPlaceholder)
    .Field("label", &EnemyEnhanceProgressTooltip::label)
    .Field("tooltipRectTransform", &EnemyEnhanceProgressTooltip::tooltipRectTransform)
    .Field("enemyTooltipWidth", &EnemyEnhanceProgressTooltip::enemyTooltipWidth)
    .Field("difficultyTooltipWidth", &EnemyEnhanceProgressTooltip::difficultyTooltipWidth)
    .Field("offset", &EnemyEnhanceProgressTooltip::offset)
    .Field("rarityColorController", &EnemyEnhanceProgressTooltip::rarityColorController)
    .Field("redMaskMaterial", &EnemyEnhanceProgressTooltip::redMaskMaterial);
// Both have a fallback: SetIconVisible() skips a missing placeholder, and MovedRect() uses
// `tooltip` instead.
MAY_STAY_EMPTY(EnemyEnhanceProgressTooltip, "iconPlaceholder", "tooltipRectTransform");

namespace {

constexpr std::string_view kTable = "Tooltip";
// Of the details, in canvas units.
constexpr LayoutPadding kDefaultPadding{30, 30, 30, 30};
// Limits for the details' text box: kSpareHeight stays free on top of the padding, and what
// remains is held between the other two.
constexpr float kSpareHeight = 120, kLeastHeight = 80, kMostHeight = 640;
constexpr float kCanvasMargin = 12;
// Small enough for all custom rules at once.
constexpr float kLeastFontSize = 19;

// By how much a span must move to lie within another; its lower end wins.
float PushInside(float min, float max, float limitMin, float limitMax) {
    // With limits 12 to 100, a span 5 to 25 gives 7 and a span 90 to 110 gives −10. A span 0 to
    // 200 fits neither way and gives 12, so its lower end is aligned and the rest sticks out.
    if (min < limitMin) return limitMin - min;
    return max > limitMax ? limitMax - max : 0;
}

// Without a level manager, or without data for the round, the answer is false and the caption goes
// without the boss wording.
bool IsBossRound(std::int32_t round) {
    EndlessLevelManager* rounds = EndlessLevelManager::TryGetExisting();
    const RoundRuntimeDataPtr data = rounds ? rounds->GetRoundData(round) : nullptr;
    return data && data->IsBossWave();
}

}  // namespace

void EnemyEnhanceProgressTooltip::OnCreate() {
    // Read before ShowDetails() can move the panel; ShowTooltip() returns to this point each time.
    homePosition_ = MovedRect().AnchoredPosition();
}

RectTransform& EnemyEnhanceProgressTooltip::MovedRect() const {
    return (tooltipRectTransform ? tooltipRectTransform : tooltip)->Transform().MakeRect();
}

// `flag` must not be null, as its tag and round are read here. The lines before the text undo what
// ShowDetails() leaves behind: the other width, the moved position, the visible scroll box and the
// hidden label.
void EnemyEnhanceProgressTooltip::ShowTooltip(EnemyEnhanceProgressFlag* flag) {
    currentFlag_ = flag;
    panelRect->Transform().MakeRect().SetWidth(enemyTooltipWidth);
    MovedRect().SetAnchoredPosition(homePosition_);
    if (detailsScroll_) detailsScroll_->Object().SetActive(false);
    label->Object().SetActive(true);
    tooltip->SetActive(true);
    SetTooltipData(flag->EnemyTag(), flag->Round());
    // The layout is rebuilt once the text is set, so the panel takes its new size now.
    Layouts::RebuildNow(*panelRect);
    ApplyRedMask();
}

void EnemyEnhanceProgressTooltip::HideTooltip() {
    currentFlag_ = nullptr;
    if (tooltip) tooltip->SetActive(false);
}

// `round` counts from 0 while MaxRound() is a count: of 10 rounds, round 9 is the final one, since
// 9 + 1 == 10. That test comes first, so the last round still reads as final when it is also the
// current one. In endless mode it is skipped, and without the row of flags the plain number is
// used.
std::string EnemyEnhanceProgressTooltip::GetRoundDescription(std::int32_t round) {
    const auto* rounds = EndlessLevelManager::TryGetExisting();
    const auto* row = EnemyEnhanceProgressSystem::TryGetExisting();
    if (row && (!rounds || !rounds->IsEndlessMode()) && round + 1 == row->MaxRound())
        return LocalizationKit::GetLocalizedText(kTable, "FinalRound");
    if (row && round == row->CurrentRound()) return LocalizationKit::GetLocalizedText(kTable, "CurrentRound");
    return LocalizationKit::GetLocalizedText(kTable, "RoundN", TextArguments{round + 1});
}

void EnemyEnhanceProgressTooltip::SetTooltipData(const EnemyTagSO* tag, std::int32_t round) {
    std::string caption = GetRoundDescription(round);
    if (IsBossRound(round)) caption = LocalizationKit::GetLocalizedText(kTable, "WithBoss", {caption});
    SetIconVisible(tag != nullptr);
    // A round without a trait still gets its caption, followed by the default text, and shows no
    // icon.
    if (!tag) return label->SetText(caption + LocalizationKit::GetLocalizedText(kTable, "EnemyTagDefault"));
    icon->SetSprite(tag->Icon);
    const EnemyTagTexts texts(*tag);
    const std::string name = LocalizationKit::GetLocalizedText(EnemyTagTexts::kTable, texts.nameKey);
    const std::string description = LocalizationKit::GetLocalizedText(
        EnemyTagTexts::kTable, texts.descriptionKey, texts.descriptionArguments);
    label->SetText(LocalizationKit::GetLocalizedText(kTable, "EnemyTagFormat", {caption, name, description}));
}

void EnemyEnhanceProgressTooltip::SetIconVisible(bool isVisible) {
    if (icon) icon->Object().SetActive(isVisible);
    if (iconPlaceholder) iconPlaceholder->SetActive(isVisible);
}

void EnemyEnhanceProgressTooltip::ApplyRedMask() {
    if (rarityColorController && redMaskMaterial) rarityColorController->SetMaterial(redMaskMaterial);
}

// ---- details

void EnemyEnhanceProgressTooltip::ShowDetails(const SceneObject& target, std::string_view description) {
    // The panel no longer speaks for a flag, so CurrentFlag() must not name the one shown before.
    currentFlag_ = nullptr;
    panelRect->Transform().MakeRect().SetWidth(difficultyTooltipWidth);
    tooltip->SetActive(true);
    SetTooltipPosition(target);
    SetIconVisible(false);
    EnsureDetailsScroll();
    label->Object().SetActive(false);
    detailsScroll_->Object().SetActive(true);
    detailsLabel_->SetText(description);

    // The panel has to stand below a Canvas, as the result is used unchecked. Sizing, rebuilding
    // and clamping follow in this order because each needs the result of the one before.
    const RectTransform& canvas = Object().TryGetAbove<Canvas>()->Root().Transform().MakeRect();
    SizeDetails(canvas);
    Layouts::RebuildNow(*panelRect);
    ClampDetailsToCanvas(canvas);
    ApplyRedMask();
}

void EnemyEnhanceProgressTooltip::ScrollDetails(PointerEvent* event) {
    // The box outlives its use and is merely switched off for flags, so its being there does not
    // mean that it shows.
    if (detailsScroll_ && detailsScroll_->Object().IsActive()) detailsScroll_->OnScroll(event);
}

// Goes from the target's world position to the screen and from there into the space of the moved
// object's parent, as the two may be seen by different cameras. If the parent has no rect or the
// conversion fails, the panel stays where it is.
void EnemyEnhanceProgressTooltip::SetTooltipPosition(const SceneObject& target) {
    engine::Transform& moved = MovedRect().Owner();
    const RectTransform* parent = moved.Parent() ? moved.Parent()->TryRect() : nullptr;
    Camera* camera = CameraOf(moved);
    const Vector2 screen = WorldToScreen(CameraOf(target.Transform()), target.Transform().Position());
    Vector2 local;
    if (!parent || !ScreenToLocal(*parent, screen, camera, local)) return;
    moved.SetLocalPosition({local.x + offset.x, local.y + offset.y, 0});
}

void EnemyEnhanceProgressTooltip::EnsureDetailsScroll() {
    // Built once and then reused; ShowTooltip() and ShowDetails() only switch it off and on.
    if (detailsScroll_) return;
    SceneObject& box = panelRect->AddChild("DifficultyDetails");
    box.SetLayer(panelRect->Layer());
    box.Transform().MakeRect();
    box.Add<RectMask>();
    box.Add<LayoutElement>();

    SceneObject& text = box.AddChild("Text");
    text.SetLayer(panelRect->Layer());
    detailsLabel_ = text.Add<Label>();
    detailsLabel_->CopyStyleFrom(*label);
    detailsLabel_->SetHorizontal(HorizontalAlign::Left);
    detailsLabel_->SetVertical(VerticalAlign::Top);
    detailsLabel_->SetPointerTarget(false);
    // SizeDetails() picks the font size itself, and automatic sizing would interfere with its
    // measuring.
    detailsLabel_->SetAutoSize(false);
    detailsLabel_->SetWraps(true);
    detailsLabel_->Rect().SetAll({0, 1}, {1, 1}, {0, 1}, {}, {});

    detailsScroll_ = box.Add<ScrollView>();
    detailsScroll_->SetContent(text);
}

// Finds the largest font size, going down from the label's own, at which the text fits the room,
// then gives box and text their heights. With padding of 60 in all and a width of 650, lines wrap
// at 590.
void EnemyEnhanceProgressTooltip::SizeDetails(const RectTransform& canvas) {
    const auto* layout = panelRect->TryGet<HorizontalLayout>();
    const LayoutPadding padding = layout ? layout->Padding() : kDefaultPadding;
    const float width = difficultyTooltipWidth - padding.Along(LayoutAxis::Horizontal);
    // The floor keeps the division below from blowing up while the panel is scaled to nothing.
    const float scale =
        std::max(0.01f, std::abs(panelRect->Transform().WorldScale().y / canvas.Owner().WorldScale().y));
    // The canvas height is turned into the panel's own units first. A canvas 1080 high at scale 1
    // with padding of 60 leaves 900, which is cut to 640.
    const float room = Clamp(canvas.Size().y / scale - padding.Along(LayoutAxis::Vertical) - kSpareHeight,
                             kLeastHeight, kMostHeight);
    // The whole list should be seen at once: a finger has no wheel to scroll it with.
    const auto heightAt = [&](float fontSize) {
        // Measuring also sets the size, so the label keeps the last one tried.
        detailsLabel_->SetSize(fontSize);
        return std::ceil(detailsLabel_->PreferredHeight(width));
    };
    float textHeight = heightAt(label->Size());
    // A label of size 24 goes through 23, 22 and so on to 19 and stops at the first that fits. If
    // none does, the text stays taller than the box and has to be scrolled.
    for (float fontSize = label->Size() - 1; textHeight > room && fontSize >= kLeastFontSize; --fontSize)
        textHeight = heightAt(fontSize);
    const Vector2 size{width, std::min(textHeight, room)};

    detailsScroll_->Transform().MakeRect().SetSizeDelta(size);
    // The preferred size is set along with the rect's, so that the rebuild in ShowDetails() lays
    // the panel out around this box.
    detailsScroll_->Get<LayoutElement>().SetPreferredWidth(size.x);
    detailsScroll_->Get<LayoutElement>().SetPreferredHeight(size.y);
    detailsLabel_->Rect().SetHeight(textHeight);
    // A previous text may have been left scrolled or still gliding.
    detailsScroll_->StopMovement();
    detailsScroll_->SetVerticalPosition(1);
}

// Must run after the rebuild, when the panel has its final size. The push is worked out in canvas
// space and turned into a world vector, because the moved object may have another parent and
// scale.
void EnemyEnhanceProgressTooltip::ClampDetailsToCanvas(const RectTransform& canvas) {
    const Rect panel = BoundsIn(canvas, panelRect->Transform().MakeRect());
    const Rect all = canvas.LocalRect();
    const Vector3 push{
        PushInside(panel.x, panel.x + panel.width, all.x + kCanvasMargin, all.x + all.width - kCanvasMargin),
        PushInside(panel.y, panel.y + panel.height, all.y + kCanvasMargin,
                   all.y + all.height - kCanvasMargin),
        0};
    MovedRect().Owner().Translate(canvas.Owner().VectorToWorld(push));
}

}  // namespace game
