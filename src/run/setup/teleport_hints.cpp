/*
 * Three helpers of the setup window: a miniature built from flat copies of a map's sprites, a
 * scroll view that fits its content to its text, and a hint bubble for a button. They remember
 * what they last measured or showed, and repeat the costly work only when that differs. The
 * preview checks its size on each update, then Rebuild sorts the template's renderers and
 * CopySprite places them one by one. The scroll view and the bubble work in the late update. The
 * bubble may hang under the window instead of its button, so the component hides and destroys it
 * itself.
 */
#include "run/setup/teleport_hints.h"

#include "engine/base/exact_math.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/render/camera.h"
#include "engine/render/sorting_layers.h"
#include "engine/render/sprite.h"
#include "engine/render/sprite_renderer.h"
#include "engine/ui/canvas/canvas.h"
#include "engine/ui/canvas/points.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/layout/layout_element.h"
#include "engine/ui/layout/layout_group.h"
#include "engine/ui/layout/layouts.h"
#include "engine/ui/pointer/pointer_event.h"
#include "engine/ui/text/label.h"
#include "field/maps/gameplay_map_theme_controller.h"
#include "run/setup/teleport_panel.h"
#include "ui/tooltips/mobile_tooltip_interaction.h"

#include <numbers>

namespace game {

REGISTER_TYPE(EnvironmentUIPreview)
    .Field("environmentPrefab", &EnvironmentUIPreview::environmentPrefab)
    .Field("theme", &EnvironmentUIPreview::theme)
    .Field("pixelReference", &EnvironmentUIPreview::pixelReference)
    .Field("cropCenter", &EnvironmentUIPreview::cropCenter)
    .Field("environmentPixelsPerUnit", &EnvironmentUIPreview::environmentPixelsPerUnit);
// Without a theme, environmentPrefab is copied and the ground keeps its colour.
MAY_STAY_EMPTY(EnvironmentUIPreview, "theme");
REGISTER_TYPE(ModeDescriptionScroll)
    .Base<ScrollView>()
    .Field("description", &ModeDescriptionScroll::description);
REGISTER_TYPE(TeleportEntryCostBubble);

// ---- the preview

void EnvironmentUIPreview::OnUpdate() {
    const Vector2 size = Transform().MakeRect().Size();
    const Sprite* reference = pixelReference ? pixelReference->Sprite() : nullptr;
    // A reference 64 wide whose sprite is 32 pixels wide gives 2: one art pixel covers 2 units.
    // Without a reference or its sprite this is 0, and nothing is built.
    const float pixelSize =
        reference ? pixelReference->Transform().MakeRect().Size().x / reference->PixelRect().width : 0;
    // Only these two sizes are watched. A new theme or crop centre shows at the next rebuild, such
    // as the one after enabling.
    if (!rebuildRequired_ && size == lastSize_ && Approximately(pixelSize, lastPixelSize_)) return;
    // Nothing is recorded on this way out, so a rect that has no size yet is tried again on the
    // next update.
    if (size.x <= 0 || size.y <= 0 || pixelSize <= 0) return;
    rebuildRequired_ = false;
    lastSize_ = size;
    lastPixelSize_ = pixelSize;
    Rebuild();
}

void EnvironmentUIPreview::Rebuild() {
    if (SceneObject* old = Object().FindChild(GeneratedRootName)) {
        old->SetActive(false);
        World().Destroy(*old);
    }
    // A theme wins even when its own prefab is empty; the old crop is then gone and nothing
    // replaces it.
    const Ref<SceneObject> source = theme ? theme->environmentPrefab : environmentPrefab;
    if (!source) return;
    if (Image* ground = TryGet<Image>(); ground && theme) ground->SetColor(theme->backgroundColor);
    SceneObject& crop = Object().AddChild(GeneratedRootName);
    crop.SetLayer(Object().Layer());
    crop.Transform().MakeRect().SetAll({0, 0}, {1, 1}, {0.5f, 0.5f}, {}, {});

    // Positions are taken relative to the template's root, so it doesn't matter where the template
    // itself stands.
    const Matrix4 toSource = source->Transform().WorldToLocal();
    std::vector<SpriteRenderer*> renderers = source->GetAllBelow<SpriteRenderer>();
    // The copies are added in this order, from back to front. Within one layer and order the
    // higher sprite comes first: y 5 sorts as -5, before y 2 as -2, and so lies behind it.
    std::ranges::stable_sort(renderers, {}, [&](const SpriteRenderer* renderer) {
        return std::tuple(sorting_layers::RankOf(renderer->SortingLayer()), renderer->SortingOrder(),
                          -toSource.MultiplyPoint(renderer->Transform().Position()).y,
                          renderer->Object().SiblingIndex());
    });
    for (const SpriteRenderer* renderer : renderers)
        if (renderer->IsEnabled() && renderer->Sprite()) CopySprite(*renderer, toSource, crop);
}

void EnvironmentUIPreview::CopySprite(const SpriteRenderer& renderer, const Matrix4& toSource,
                                      SceneObject& crop) const {
    const float pixel = lastPixelSize_, unit = environmentPixelsPerUnit * pixel;
    const Matrix4 place = toSource * renderer.Transform().LocalToWorld();
    // The lengths of these two axes are the sprite's scale, and the direction of the first is its
    // angle.
    const Vector3 right = place.MultiplyVector({1, 0, 0}), up = place.MultiplyVector({0, 1, 0});
    const Vector2 size = renderer.Sprite()->Size() * Vector2{right.Length(), up.Length()} * unit;
    // The copy turns about its middle, so the middle is placed and not the sprite's own pivot. A
    // flip mirrors about that pivot, which moves the middle to the other side.
    const Vector3 middle = renderer.Sprite()->Bounds().center;
    const Vector2 at = place
                           .MultiplyPoint({renderer.FlipX() ? -middle.x : middle.x,
                                           renderer.FlipY() ? -middle.y : middle.y, 0})
                           .XY();

    // Every picture begins on a whole art pixel.
    const Vector2 corner = (lastSize_ * 0.5f + (at - cropCenter) * unit - size * 0.5f) / pixel;
    // The corner is rounded, not the middle, so sprites of odd size keep to the grid too. In a
    // preview 160 wide with a pixel of 2, a sprite 32 wide and 32.6 right of the centre has its
    // corner at (80 + 32.6 - 16) / 2 = 48.3, rounded to 48; its middle becomes 96 - 64 = 32.
    const Vector2 center =
        Vector2{std::nearbyint(corner.x), std::nearbyint(corner.y)} * pixel + (size - lastSize_) * 0.5f;
    const float angle = exact::Atan2(right.y, right.x), cos = std::abs(exact::Cos(angle)),
                sin = std::abs(exact::Sin(angle));
    // Half the preview plus half the box around the turned sprite: 40 by 20 at a right angle takes
    // up 20 by 40. A middle this far out leaves nothing to see, so no copy is made.
    const Vector2 reach =
        (lastSize_ + Vector2{size.x * cos + size.y * sin, size.x * sin + size.y * cos}) * 0.5f;
    if (std::abs(center.x) >= reach.x || std::abs(center.y) >= reach.y) return;

    SceneObject& copy = crop.AddChild(renderer.Name());
    copy.SetLayer(crop.Layer());
    copy.Transform().MakeRect().SetAll({0.5f, 0.5f}, {0.5f, 0.5f}, {0.5f, 0.5f}, center, size);
    copy.Transform().SetLocalAngle(angle * 180 / std::numbers::pi_v<float>);
    // A negative cross product means that the transforms mirror the sprite. The angle follows the
    // right axis alone, so the y scale has to carry the mirroring; together with FlipY the two
    // cancel out.
    const bool isMirrored = right.x * up.y - right.y * up.x < 0;
    copy.Transform().SetLocalScale(
        {renderer.FlipX() ? -1.0f : 1.0f, isMirrored != renderer.FlipY() ? -1.0f : 1.0f, 1});
    Image& image = copy.Add<Image>();
    image.SetSprite(renderer.Sprite());
    image.SetColor(renderer.Color());
    image.SetPointerTarget(false);
}

// ---- the description

void ModeDescriptionScroll::OnCreate() {
    if (description) description->SetWraps(true);
}

void ModeDescriptionScroll::ResetToTop() {
    // Only asks for it: the content moves in OnLateUpdate, after its height has been measured.
    layoutDirty_ = resetToTop_ = true;
    StopMovement();
}

void ModeDescriptionScroll::ResetAbove(const Label* text) {
    if (auto* scroll = text ? text->Object().TryGetAbove<ModeDescriptionScroll>() : nullptr)
        scroll->ResetToTop();
}

void ModeDescriptionScroll::OnLateUpdate() {
    if (description && Viewport() && Content()) {
        RectTransform& content = Content()->Transform().MakeRect();
        const Vector2 view = ViewRect().Size();
        const bool isNewText = description->Text() != lastText_;
        // Text can't be wrapped to a view without width. It isn't recorded then either, so it
        // still counts as new once there is a width.
        if (view.x > 0 && (isNewText || layoutDirty_ || view != lastViewportSize_)) {
            // Never lower than the view: in a view of 300, a text of 412.3 gives 413 and one of
            // 120 gives 300.
            content.SetHeight(std::max(view.y, std::ceil(description->PreferredHeight(view.x))));
            lastViewportSize_ = view;
            lastText_ = description->Text();
            layoutDirty_ = false;
            resetToTop_ |= isNewText;
        }
        if (std::exchange(resetToTop_, false)) {
            StopMovement();
            content.SetAnchoredPosition({});
        }
    }
    // The base comes last, so it already works with the new height and position.
    ScrollView::OnLateUpdate();
}

// ---- the bubble

namespace {

constexpr float kWidestHint = 360;
// From the button's upper corner to the bubble's, and from there to the tip of its tail.
constexpr Vector2 kCornerInset{20, 28}, kTailTip{4, 0.5f};

}  // namespace

// A later call replaces the hint, the offset and the alignment, but the bubble is made only once.
// Without the template bubble_ stays empty, and Refresh does nothing.
void TeleportEntryCostBubble::Initialize(std::function<std::string()> getHint, float offsetX, float offsetY,
                                         bool alignTailToButtonCenter) {
    getHint_ = std::move(getHint);
    positionOffset_ = {offsetX, offsetY};
    alignTailToButtonCenter_ = alignTailToButtonCenter;
    const Ref<SceneObject> panel = Load<SceneObject>("Prefabs/UI/BaseInfo/HoverInfoBubblePanel");
    const SceneObject* original = panel ? panel->FindPath("PositionBody/HoverInfoBubble") : nullptr;
    if (!original || bubble_) return;

    const TeleportPanel* window = Object().TryGetAbove<TeleportPanel>();
    bubble_ = &Instantiate(*original, {.parent = window ? &window->Object() : &Object(), .active = false});
    bubble_->SetName("ConfirmHoverBubble");
    RectTransform& rect = bubble_->Transform().MakeRect();
    rect.SetAnchors({1, 1}, {1, 1});
    // With the pivot in its lower left corner, the bubble extends up and sideways from the point
    // that FollowButton sets.
    rect.SetPivot({0, 0});
    bubble_->Get<Image>().SetSprite(Load<Sprite>("Sprites/Setup/TailedBubble"));
    bubble_->Get<LayoutGroup>().SetPadding({.left = 25, .right = 20, .top = 15, .bottom = 40});
    label_ = bubble_->TryGetBelow<Label>(true);
    label_->SetAutoSize(false);
    label_->SetSize(26);
    label_->SetWraps(true);
}

void TeleportEntryCostBubble::OnPointerEnter(PointerEvent*) {
    // With mobile tooltips on, hovering shows nothing and a click does it instead.
    if (!MobileTooltipInteraction::Enabled()) SetHovered(true);
}

void TeleportEntryCostBubble::OnPointerExit(PointerEvent*) {
    if (!MobileTooltipInteraction::IsPinned(this)) SetHovered(false);
}

void TeleportEntryCostBubble::OnPointerClick(PointerEvent* event) {
    if (getHint_ && !getHint_().empty())
        MobileTooltipInteraction::HandleClick(
            *this, event, [this] { SetHovered(true); }, [this] { SetHovered(false); });
    Refresh();
}

void TeleportEntryCostBubble::OnLateUpdate() {
    // The hint is asked for again while it shows, so a changed price appears at once and the
    // bubble keeps up with a moving button.
    if (hovered_) Refresh();
}

void TeleportEntryCostBubble::OnDestroy() {
    if (bubble_) World().Destroy(*bubble_);
}

void TeleportEntryCostBubble::SetHovered(bool isHovered) {
    hovered_ = isHovered;
    Refresh();
}

void TeleportEntryCostBubble::Refresh() {
    if (!bubble_) return;
    const std::string text = hovered_ && getHint_ ? getHint_() : "";
    bubble_->SetActive(!text.empty());
    if (text.empty()) return;
    FollowButton();
    // displayed_ outlasts hiding, so the same hint coming back needs no new layout.
    if (std::exchange(displayed_, text) == text) return;
    label_->SetText(text);
    // Measured after SetText, so the width is that of the new text. Above 360 it is held there and
    // wraps.
    label_->Object().GetOrAdd<LayoutElement>().SetPreferredWidth(
        label_->PreferredSize().x > kWidestHint ? kWidestHint : -1);
    Layouts::RebuildNow(*bubble_);
}

// The bubble opens towards the middle of the screen.
void TeleportEntryCostBubble::FollowButton() {
    const class Transform& parent = bubble_->Parent()->Transform();
    const Vector3 parentScale = parent.WorldScale();
    // Both scales are divisors below. Under a parent shrunk to nothing the bubble stays where it
    // was.
    if (Approximately(parentScale.x, 0.0f) || Approximately(parentScale.y, 0.0f)) return;
    bubble_->MoveToEnd();

    const Canvas* canvas = Object().TryGetAbove<Canvas>();
    const class Transform& screen = canvas ? canvas->Root().Transform() : parent;
    // 1 for a button left of the middle, otherwise -1.
    const float side = screen.PointToLocal(Transform().Position()).x < 0 ? 1 : -1;
    const Rect button = Transform().MakeRect().LocalRect();
    const Vector2 middle{button.x + button.width / 2, button.y + button.height / 2};
    const Vector2 scale{std::abs(Transform().WorldScale().x), std::abs(Transform().WorldScale().y)};
    // A button of 200 by 80 around its origin gives (100 - 20, 40 - 28) = (80, 12), or (-80, 12)
    // on the right half. With the tail aligned, the corner is shifted back so that the tip meets
    // the middle.
    const Vector2 corner =
        alignTailToButtonCenter_
            ? middle - kTailTip * Vector2{side, 1}
            : middle + (Vector2{button.width, button.height} * 0.5f - kCornerInset) * Vector2{side, 1};

    class Transform& bubble = bubble_->Transform();
    bubble.SetPositionAndRotation(Transform().PointToWorld({corner.x, corner.y, 0}) +
                                      parent.Right() * (positionOffset_.x * scale.x) +
                                      parent.Up() * (positionOffset_.y * scale.y),
                                  parent.Rotation());
    // Dividing by the parent's scale gives the bubble the button's size on screen: 1.5 under a
    // parent of 0.5 becomes 3. A side of -1 mirrors the bubble with its tail, and the label is
    // mirrored back so that it stays readable.
    bubble.SetLocalScale({side * scale.x / parentScale.x, scale.y / parentScale.y, 1});
    label_->Transform().SetLocalScale({side, 1, 1});
}

}  // namespace game
