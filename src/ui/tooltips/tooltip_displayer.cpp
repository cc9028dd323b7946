/*
 * Places and sizes one tooltip panel and keeps its content up to date. Callers hand over a record
 * with SetData and a screen point with SetPos or SetPosForHB, which end in a stored Placement and
 * dirty flags. ApplyPendingLayout then does the work, before drawing or at once when a caller
 * doesn't defer it: place, usual scale, content, fit, pixels, badges, in that order, since later
 * steps measure what earlier ones set. The usual scale and width are remembered from first use, so
 * that one pass's shrinking doesn't feed into the next.
 */
#include "ui/tooltips/tooltip_displayer.h"

#include "core/helpers/game_utils.h"
#include "engine/base/scope_exit.h"
#include "engine/content/assets.h"
#include "engine/language/language.h"
#include "engine/registry/register.h"
#include "engine/scene/rect_transform.h"
#include "engine/scene/world.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/canvas/canvases.h"
#include "engine/ui/canvas/points.h"
#include "engine/ui/layout/layouts.h"
#include "engine/ui/text/label.h"
#include "engine/window/screen.h"
#include "run/loop/level_manager.h"
#include "run/modes/survivor_weapon_slot.h"
#include "skills/hud/skill_inventory_system.h"
#include "skills/skill_ui_manager.h"
#include "tutorials/steps/tutorial_views.h"
#include "ui/tooltips/tooltip_layout.h"

#include <limits>

namespace game {

REGISTER_TYPE(TooltipDisplayer)
    .Field("SafeAreaRect", &TooltipDisplayer::SafeAreaRect)
    .Field("UIPanel", &TooltipDisplayer::UIPanel)
    .Field("offset", &TooltipDisplayer::offset)
    .Field("boundary", &TooltipDisplayer::boundary);

namespace {

// All three are in the coordinates of the panel's parent. Badges count as covering their item once
// their upper edge is less than kHalfCell below its middle.
constexpr float kGapToPoint = 32, kTopBars = 96, kHalfCell = 48;
// Each halves what the panel may still be wider.
constexpr int kStepsToWidth = 4;

// Points less than 1e-5 apart count as the same, so asking for an unchanged place again and again
// causes no new pass.
bool IsSame(const TooltipDisplayer::Placement& a, const TooltipDisplayer::Placement& b) {
    const auto isNear = [](Vector2 u, Vector2 v) { return (u - v).SquaredLength() < 1e-10f; };
    return isNear(a.anchoredPosition, b.anchoredPosition) && isNear(a.pivot, b.pivot) &&
           isNear(a.anchorMin, b.anchorMin) && isNear(a.anchorMax, b.anchorMax) &&
           a.clampToSafeArea == b.clampToSafeArea && a.fitToAnchoredSafeArea == b.fitToAnchoredSafeArea;
}

// To a point in its parent's coordinates.
void MovePivotTo(RectTransform& panel, Vector2 point) {
    // Anchored and local position differ by an offset that depends on the anchors. Adding only the
    // difference between the goal and the local position makes this work for the corner placement
    // as well as for a centred one.
    panel.SetAnchoredPosition(panel.AnchoredPosition() + point - panel.Owner().LocalPosition().XY());
}

// Between two pixels, letters blur.
void SnapToPixels(RectTransform& panel) {
    // The pivot is rounded to a whole pixel, so one at 200.4 goes to 200. A shift below a
    // hundredth of a pixel is left out.
    const Vector2 point = WorldToScreen(CameraOf(panel.Owner()), panel.Owner().Position());
    const Vector2 snapped{std::nearbyint(point.x), std::nearbyint(point.y)};
    if ((snapped - point).SquaredLength() >= 1e-4f)
        MovePivotTo(panel, GameUtils::ScreenPosToUIPos(snapped, panel));
}

// How far the skill buttons reach up into the panel's parent, which leaves room for one row of them only.
float HeightOfSkillButtonsIn(const RectTransform& panel) {
    // Without skills, with the button panel hidden or with no parent rectangle, the result is 0
    // and the tooltip sits at its plain boundary.
    const SkillUIManager* skills = SkillUIManager::TryGetExisting();
    const SkillInventorySystem* inventory = skills ? skills->SkillInventorySystem() : nullptr;
    SceneObject* buttons = inventory ? inventory->activeSkillPanel.Get() : nullptr;
    const RectTransform* area = panel.Owner().Parent() ? panel.Owner().Parent()->TryRect() : nullptr;
    if (!buttons || !buttons->IsActive() || !area) return 0;
    float height = 0;
    for (int i = 0; i < buttons->ChildCount(); ++i) {
        const SceneObject& button = buttons->Child(i);
        const RectTransform* rect = button.Transform().TryRect();
        if (!rect || !button.IsActiveSelf()) continue;
        // Without the button's own scale, which bounces when it is used.
        const Vector3 top = buttons->Transform().PointToWorld(button.Transform().LocalPosition() +
                                                              Vector3{0, rect->LocalRect().YMax(), 0});
        const Vector2 onScreen = WorldToScreen(CameraOf(button.Transform()), top);
        // The detour over the screen brings a point from the buttons' canvas into the coordinates
        // of the panel's parent. The height counts from the parent's lower edge, and the highest
        // active button decides.
        height = std::max(height, GameUtils::ScreenPosToUIPos(onScreen, panel).y - area->LocalRect().y);
    }
    return std::round(height);
}

// Whether a panel that stands there would cover a page of the guide, whose text is the player's next step.
// One that has made way for the last item's panel is about to come back.
bool IsGuideAt(float x, float width, const RectTransform& panel) {
    // Only the horizontal spans are compared: a panel 300 wide at x 400 takes 250 to 550, and a
    // page that starts at 550 is merely touched, not covered.
    const auto* page = World::Current().FindFirst<TutorialSystem::TutorialPopupUI>();
    const RectTransform* space = panel.Owner().Parent() ? panel.Owner().Parent()->TryRect() : nullptr;
    if (!page || !space) return false;
    const Rect taken = page->PlaceIn(*space);
    return x - width / 2 < taken.XMax() && x + width / 2 > taken.x;
}

}  // namespace

void TooltipDisplayer::OnCreate() {
    ConfigurePassivePanel(Object());
    tagConfigSO = Load<TooltipTagConfigSO>("SO/Tooltip/TooltipTagConfigSO");
    if (UIPanel) badgeStrip.Attach(*UIPanel);
}

void TooltipDisplayer::OnEnable() {
    subscriptions_.push_back(World().Module<Canvases>().preDraw.Subscribe([this] { ApplyPendingLayout(); }));
    // The event reports labels from everywhere, so those outside this panel are sorted out first.
    subscriptions_.push_back(Label::TextChanged().Subscribe([this](Label& label) {
        if (label.Object().IsBelow(Object())) RequestLayout();
    }));
    subscriptions_.push_back(
        Language::Shared().selectedLocaleChanged.Subscribe([this](const Locale*) { Represent(); }));
    // Language changes aren't heard while the component is disabled, so everything is presented
    // anew on enabling.
    Represent();
}

void TooltipDisplayer::OnDisable() {
    subscriptions_.clear();
}

// Hands the same record over again under a higher revision, by which a reader can tell that texts
// must be rewritten though the data is the same. SetData is virtual, so a derived panel takes part
// too.
void TooltipDisplayer::Represent() {
    ++presentationRevision_;
    if (data_) SetData(data_);
    RequestLayout();
}

void TooltipDisplayer::SetData(TooltipDataPtr record) {
    data_ = std::move(record);
    // A null record becomes an empty span, which leaves no badges to show. Changed label texts ask
    // for their layout through TextChanged, so here only the badges have to.
    if (badgeStrip.RefreshBuffBadges(
            data_ ? std::span(data_->BuffBadges) : std::span<const TooltipBuffBadgeData>(),
            presentationRevision_))
        RequestLayout();
}

Vector2 TooltipDisplayer::ToParent(Vector2 screenPos) {
    return GameUtils::ScreenPosToUIPos(screenPos, *PanelRect());
}

void TooltipDisplayer::SetPos(Vector2 screenPos) {
    const LevelManager* level = LevelManager::TryGetExisting();
    // Without a panel or a level the previous placement stays as it is.
    if (!PanelRect() || !level) return;
    const LevelState state = level->State();
    if (state == LevelState::Shop) {
        const Vector2 point = ToParent(screenPos);
        // Left of the parent's origin the panel goes to the right, else to the left. The offset is
        // stored for the second case and turned round for the first.
        isTooltipDisplayedOnRightSide_ = point.x < 0;
        Vector2 shift = isTooltipDisplayedOnRightSide_ ? -offset : offset;
        // Near an edge, as in the storage box, the panel would be pushed back over its own item.
        if (const RectTransform* area = SafeAreaRect ? SafeAreaRect->Transform().TryRect() : nullptr) {
            const Rect safe = area->LocalRect();
            // The free width on the side the shift points to, from the item to the boundary of the
            // safe area.
            const float room = (shift.x < 0 ? point.x - safe.x : safe.XMax() - point.x) - boundary.x;
            // The usual width is used, not the current one, which LayOutContent may have
            // stretched. A panel 400 wide at scale 1 needs 432.
            const float width = DesignWidth() * GetDesignPanelScale().x, needed = width + kGapToPoint;
            // The offers lie below the safe area, where no panel covers them. Badges stand between the panel
            // and its item, and would cover it where they reach up to it: from the other side they point
            // away.
            // A badge that comes or goes meanwhile doesn't send it to the other side.
            if (!badgesCoverItem_) badgesCoverItem_ = HeightOfBadgesBeside(point.y) > -kHalfCell;
            // With 432 needed and 420 free, the panel changes sides.
            // isTooltipDisplayedOnRightSide_ keeps its value then, which is what makes the badges
            // point away from the item.
            if (safe.Contains(point) &&
                (room < needed || IsGuideAt(point.x + shift.x, width, *PanelRect()) || *badgesCoverItem_))
                shift.x = -shift.x;
        }
        ApplyAnchoredLayoutAndFit({point + shift}, true);
    } else if (SurvivorWeaponSlot::IsSurvivorMode() && state != LevelState::Combat &&
               state != LevelState::Loot) {
        SetPosForHB(screenPos);
    } else {
        // The same corner serves as pivot and as both anchors, so the anchored position is simply
        // the distance inward from the parent's lower right corner, raised above the skill
        // buttons.
        const Vector2 corner{1, 0};
        isTooltipDisplayedOnRightSide_ = false;
        ApplyAnchoredLayoutAndFit(
            {{-boundary.x, boundary.y + HeightOfSkillButtonsIn(*PanelRect())}, corner, corner, corner}, true);
    }
}

// Called only once SetPos has found the panel and the safe area, which are used here without a
// check. No badges give minus infinity, which is below every limit.
float TooltipDisplayer::HeightOfBadgesBeside(float item) {
    if (!BuffBadgeRoot()) return -std::numeric_limits<float>::infinity();
    // Both may still have the sizes of the last unit's.
    if (layoutDirty_) {
        // LayOutContent may have left the panel wider. layoutDirty_ stays set, so the full pass
        // still follows before drawing.
        PanelRect()->SetWidth(DesignWidth());
        Layouts::RebuildNow(*UIPanel);
        Layouts::RebuildNow(*BuffBadgeRoot());
    }
    const float height = Layouts::PreferredSize(*UIPanel, LayoutAxis::Vertical);
    const float lowest = SafeAreaRect->Transform().TryRect()->LocalRect().y + boundary.y;
    // The panel is centred on the item, but its lower edge stops at the boundary, and the badges
    // rise from that edge. With the item at 0, a height of 300, a lowest edge of -400 and badges
    // 120 high, this gives -150 + 120 = -30, which is above -48 and so covers the item.
    return std::max(item - height / 2, lowest) + badgeStrip.Height() - item;
}

void TooltipDisplayer::SetPosForHB(Vector2 screenPos) {
    if (!PanelRect()) return;
    const Vector2 point = ToParent(screenPos);
    // The panel hangs down from the item's height by its upper corner on the near side. A point at
    // {-200, 100} puts the upper left corner at {-168, 100}; a point at x 0 sends the panel to the
    // left.
    isTooltipDisplayedOnRightSide_ = point.x < 0;
    ApplyAnchoredLayoutAndFit(isTooltipDisplayedOnRightSide_
                                  ? Placement{point + Vector2{kGapToPoint, 0}, {0, 1}}
                                  : Placement{point - Vector2{kGapToPoint, 0}, {1, 1}},
                              true);
}

void TooltipDisplayer::ApplyAnchoredLayoutAndFit(const Placement& placement, bool deferLayout) {
    // A request that is still waiting must survive an equal one that follows it, so the flag is
    // only ever raised here.
    positionDirty_ |= !placement_ || !IsSame(*placement_, placement);
    placement_ = placement;
    if (!deferLayout) ApplyPendingLayout();
}

void TooltipDisplayer::RefreshLayoutAndFitToScreen(bool deferLayout, bool restorePosition) {
    RequestLayout();
    // Puts the panel back to its stored placement, undoing what clamping, pixel snapping or
    // another caller did to its position and pivot. Without it, the next fit starts from where the
    // panel stands now.
    positionDirty_ |= restorePosition;
    if (!deferLayout) ApplyPendingLayout();
}

// Requests that come from the pass itself, such as from a label that changes while it is laid out,
// are dropped. Otherwise one pass could call for another at each drawing.
void TooltipDisplayer::RequestLayout() {
    if (!applyingLayout_) layoutDirty_ = true;
}

void TooltipDisplayer::ApplyPendingLayout() {
    RectTransform* panel = PanelRect();
    // The flags stay raised while the panel is hidden, so the work is made up for once it is
    // shown.
    if (applyingLayout_ || !IsActiveAndEnabled() || !panel || !IsShown()) return;
    const Screen& screen = World().Module<Screen>();
    if (screen.Size() != screenSize_ || screen.SafeArea() != safeArea_) layoutDirty_ = positionDirty_ = true;
    if (!layoutDirty_ && !positionDirty_) return;

    applyingLayout_ = true;
    // Runs on every way out of the function, so the lock can't stay behind and block later passes.
    const ScopeExit done([this] { applyingLayout_ = false; });
    const bool rebuilds = std::exchange(layoutDirty_, false);
    screenSize_ = screen.Size();
    safeArea_ = screen.SafeArea();
    if (std::exchange(positionDirty_, false) && placement_)
        panel->SetAll(placement_->anchorMin, placement_->anchorMax, placement_->pivot,
                      placement_->anchoredPosition, panel->SizeDelta());
    // FitAndClamp leaves the scale alone when there is no safe area, and
    // TooltipManager::ArrangePair may have shrunk this panel further, so each pass begins at the
    // usual scale.
    panel->Owner().SetLocalScale(GetDesignPanelScale());
    if (rebuilds) LayOutContent(*panel);
    FitAndClamp(*panel);
    // Comes after clamping, whose result may lie between two pixels.
    SnapToPixels(*panel);
    // The badges follow once the panel has its final size and place.
    badgeStrip.RefreshBuffBadgePosition(isTooltipDisplayedOnRightSide_);
    if (rebuilds && BuffBadgeRoot()) Layouts::RebuildNow(*BuffBadgeRoot());
    if (const RectTransform* area = SafeAreaRect ? SafeAreaRect->Transform().TryRect() : nullptr)
        badgeStrip.KeepBelow(*area, area->LocalRect().YMax() - boundary.y);
}

// A panel that is too high gets longer lines as far as it is shrunk, so that it keeps its width on the screen
// and its letters lose less.
void TooltipDisplayer::LayOutContent(RectTransform& panel) {
    const float usual = DesignWidth();
    // Lays the content out at this width as a side effect, so the panel keeps the width of the
    // last call.
    const auto shareAt = [&](float width) {
        panel.SetWidth(width);
        Layouts::RebuildNow(*UIPanel);
        return ShareThatFits(panel);
    };
    const float least = shareAt(usual);
    // At 1 the panel fits as it is, and at 0 the division below would have no result.
    if (least <= 0 || least >= 1) return;
    // With a usual width of 400 and a share of 0.8, the search runs from 400 to 500, since 500
    // shrunk by 0.8 is 400 again.
    float narrow = usual, wide = usual / least;
    // Halves the range each time, from 100 to 6.25 after four steps. The last width tried may have
    // been rejected, so the chosen one is laid out once more at the end.
    for (int step = 0; step < kStepsToWidth; ++step) {
        // A width whose shrunk size is still no more than the usual one becomes the new lower end,
        // else the new upper end.
        const float width = (narrow + wide) / 2;
        (shareAt(width) * width <= usual ? narrow : wide) = width;
    }
    // Where it is too wide already, longer lines would only make it smaller.
    if (shareAt(narrow) < least) shareAt(usual);
}

std::optional<Rect> TooltipDisplayer::SafeRect() const {
    const RectTransform* area = SafeAreaRect ? SafeAreaRect->Transform().TryRect() : nullptr;
    if (!area) return std::nullopt;
    return Rect::FromMinMax(area->LocalRect().Min() + boundary, area->LocalRect().Max() - boundary);
}

float TooltipDisplayer::ShareThatFits(const RectTransform& panel) {
    const std::optional<Rect> safe = SafeRect();
    const float scale = GetDesignPanelScale().x;
    if (!safe || scale <= 0) return 1;
    // This is an absolute scale, while the result is a share of the usual one: 0.9 at a usual
    // scale of 1.2 gives 0.75. Clamping to 1 keeps a small panel from being enlarged.
    const float most =
        placement_ && placement_->fitToAnchoredSafeArea
            ? tooltip_fit::MaxScaleAt(panel.Owner().LocalPosition().XY(), panel.LocalRect(), *safe)
            : tooltip_fit::MaxScale(panel.LocalRect(), *safe);
    return Clamp01(most / scale);
}

void TooltipDisplayer::FitAndClamp(RectTransform& panel) {
    const std::optional<Rect> safe = SafeRect();
    if (!safe) return;
    const Vector2 pivot = panel.Owner().LocalPosition().XY();
    const Vector3 scale = GetDesignPanelScale() * ShareThatFits(panel);
    panel.Owner().SetLocalScale(scale);
    // The panel has been shrunk by now. Without a placement, or with one that forbids clamping, it
    // isn't moved.
    if (!placement_ || !placement_->clampToSafeArea) return;
    // As far as there is room, it leaves the bars at the top free: whoever buys counts the coins.
    Rect free = *safe;
    // Height is taken off at the top, and only as much as is spare. With 1000 of safe height, a
    // panel of 600 gives up the full 96, one of 950 only 50, and one that fills the height
    // nothing.
    free.height -= Clamp(free.height - panel.LocalRect().height * scale.y, 0.0f, kTopBars);
    MovePivotTo(panel, tooltip_fit::ClampPivot(pivot, panel.LocalRect(), scale.XY(), free));
}

void TooltipDisplayer::Show() {
    if (!UIPanel) return;
    // Must come first, as a hidden panel gets no layout.
    UIPanel->SetActive(true);
    // The last unit's panel may have been pushed aside for its own size.
    RefreshLayoutAndFitToScreen(true, true);
}

void TooltipDisplayer::Hide() {
    // The next item decides anew on which side its badges are in the way.
    badgesCoverItem_.reset();
    if (UIPanel) UIPanel->SetActive(false);
}

bool TooltipDisplayer::IsShown() const {
    return UIPanel && UIPanel->IsActive();
}

RectTransform* TooltipDisplayer::PanelRect() const {
    return UIPanel ? UIPanel->Transform().TryRect() : nullptr;
}

// Has to be called before anything shrinks the panel, since the first scale read is kept. Without
// a panel the result is one and nothing is remembered.
Vector3 TooltipDisplayer::GetDesignPanelScale() {
    if (!designScale_ && UIPanel) designScale_ = UIPanel->Transform().LocalScale();
    return designScale_.value_or(Vector3::One());
}

// Needs a panel with a rectangle. The first width read is kept, so LayOutContent asks for it
// before trying other widths.
float TooltipDisplayer::DesignWidth() {
    if (!designWidth_) designWidth_ = PanelRect()->Size().x;
    return *designWidth_;
}

std::string_view TooltipDisplayer::GetRarityText(std::int32_t rarity) {
    constexpr std::string_view kNames[] = {"普通", "精良", "稀有", "史诗", "传说", "唯一"};
    // Rarity 2 gives the third name; -1 or 6 gives an empty text.
    return rarity >= 0 && rarity < std::ssize(kNames) ? kNames[rarity] : std::string_view();
}

void TooltipDisplayer::ConfigurePassivePanel(SceneObject& panel) {
    auto& group = panel.GetOrAdd<CanvasGroup>();
    group.SetBlocksPointer(false);
    group.SetInteractable(false);
    for (Graphic* graphic : panel.GetAllBelow<Graphic>(true)) graphic->SetPointerTarget(false);
}

}  // namespace game
