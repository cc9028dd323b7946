#include "tutorials/steps/tutorial_views.h"

#include "engine/content/instantiate.h"
#include "engine/registry/register.h"
#include "engine/render/sprite.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/canvas.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/canvas/points.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/layout/layout_group.h"
#include "engine/ui/layout/layouts.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/button.h"
#include "run/loop/level_manager.h"
#include "ui/tooltips/tooltip_manager.h"

namespace game {

using Popup = TutorialPopupUI;

REGISTER_TYPE(TutorialArrowUI).Field("arrowImage", &TutorialArrowUI::arrowImage);
REGISTER_TYPE(TutorialPopupUI)
    .Field("titleText", &Popup::titleText)
    .Field("contentText", &Popup::contentText)
    .Field("buttonText", &Popup::buttonText)
    .Field("confirmButton", &Popup::confirmButton)
    .Field("buttonContainer", &Popup::buttonContainer)
    .Field("triangleImage", &Popup::triangleImage)
    .Field("verticalLayoutGroup", &Popup::verticalLayoutGroup);
REGISTER_TYPE(TutorialSpriteUI);

namespace {

// By ArrowDirection, and by PopupPosition in shares of the canvas.
constexpr float kArrowAngles[] = {0, 180, 90, -90, 45, -45, 135, -135};
constexpr Vector2 kPopupPlaces[] = {{0, 0},         {0, 0.25f},       {0, -0.25f},
                                    {-0.25f, 0},    {0.25f, 0},       {-0.25f, 0.25f},
                                    {0.25f, 0.25f}, {-0.25f, -0.25f}, {0.25f, -0.25f}};

// A popup that makes way keeps this far from the tooltip and the screen's edge, and covers this share of its
// way in a second. It stays below the bars at the top: whoever looks at an offer counts the coins.
constexpr float kPopupClearance = 12, kPopupRiseRate = 18, kTopBars = 104;
// In the shop it stays off the counter, where things are bought and sold.
constexpr float kShopCounter = 256;

Ref<SceneObject> arrowTemplate, popupTemplate, spriteTemplate, poolContainer;
std::vector<Ref<TutorialView>> idleViews;

template <class View>
View* TakeIdle(View* (*create)()) {
    for (auto idle = idleViews.begin(); idle != idleViews.end(); ++idle)
        if (auto* view = dynamic_cast<View*>(idle->Get())) {
            idleViews.erase(idle);
            return view;
        }
    return create();
}

template <class View>
View* Copy(const Ref<SceneObject>& original, std::string_view kind) {
    if (original) return Instantiate(*original, {.parent = poolContainer.Get()}).template TryGet<View>();
    GameLog::LogErrorFormat("[TutorialUIPool] {0} template is missing!", kind);
    return nullptr;
}

}  // namespace

void TutorialView::Show() {
    Object().SetActive(true);
    if (auto* group = TryGet<CanvasGroup>()) group->SetAlpha(1);
}

void TutorialView::Hide() {
    if (auto* group = TryGet<CanvasGroup>()) group->SetAlpha(0);
    Object().SetActive(false);
}

float TutorialArrowUI::GetRotationAngle(ArrowDirection direction, float rotationOffset) {
    return kArrowAngles[static_cast<std::size_t>(direction)] + rotationOffset;
}

void TutorialArrowUI::Setup(ArrowDirection direction, float rotationOffset, const Color& color, float scale) {
    arrowImage->SetColor(color);
    arrowImage->Transform().SetLocalAngle(-rotationOffset);
    Transform().SetLocalScale(Vector3::One() * scale);
    Transform().SetLocalAngle(GetRotationAngle(direction, rotationOffset));
}

void Popup::OnCreate() {
    ownWidth_ = Transform().MakeRect().Size().x;
    confirmButton->clicked.listeners.Add(this, [this] { OnButtonClick.Raise(); });
}

void Popup::OnLateUpdate() {
    const float step = (RiseAboveTooltip() - rise_) * Clamp01(kPopupRiseRate * Clock().UnscaledDelta());
    RectTransform& rect = Transform().MakeRect();
    rise_ += step;
    rect.SetAnchoredPosition(rect.AnchoredPosition() + Vector2{0, step});
}

float Popup::RiseAboveTooltip() const {
    const TooltipManager* tooltips = TooltipManager::TryGetExisting();
    const TooltipDisplayer* tooltip = tooltips ? tooltips->CurrentTooltipDisplayer() : nullptr;
    const RectTransform* canvas = Transform().Parent() ? Transform().Parent()->TryRect() : nullptr;
    if (!tooltip || !tooltip->IsShown() || !canvas) return 0;
    const Rect other = BoundsIn(*canvas, *tooltip->PanelRect()), screen = canvas->LocalRect();
    Rect home = BoundsIn(*canvas, Transform().MakeRect());
    home.y -= rise_;
    if (!home.Overlaps(other)) return 0;
    // Where there is no room above, it goes below. Tooltips are drawn over it in any case.
    const float up = other.y + other.height + kPopupClearance - home.y,
                down = other.y - kPopupClearance - home.y - home.height;
    const float highest = screen.y + screen.height - kTopBars - kPopupClearance - home.y - home.height;
    const float floor = screen.y + (LevelManager::CurrentState() == LevelState::Shop ? kShopCounter : 0);
    return up > highest && home.y + down >= floor ? down : std::min(up, highest);
}

void Popup::Setup(const Contents& contents) {
    RectTransform& rect = Transform().MakeRect();
    rect.SetPivot({0.5f, contents.expandDownward ? 1 : 0.5f});
    rect.SetWidth(contents.width > 0 ? contents.width : ownWidth_);
    titleText->SetText(contents.title);
    titleText->Object().SetActive(!contents.title.empty());
    contentText->SetText(contents.content);
    buttonText->SetText(contents.buttonText);
    buttonContainer->SetActive(contents.showButton);
    SetupTriangle(contents.showTriangle);
    rect.SetAnchoredPosition(rect.AnchoredPosition() - Vector2{0, std::exchange(rise_, 0)});
    Layouts::RebuildNow(Object());
}

void Popup::SetupTriangle(bool isShown) {
    triangleImage->Object().SetActive(isShown);
    LayoutPadding padding = verticalLayoutGroup->Padding();
    padding.bottom = isShown ? TriangleLayoutBottomPadding : DefaultLayoutBottomPadding;
    verticalLayoutGroup->SetPadding(padding);
}

void Popup::ApplyPosition(PopupPosition position, Vector2 customPosition, Vector2 offset) {
    const Canvas* canvas = Object().TryGetAbove<Canvas>();
    if (!canvas) return;
    const Vector2 place =
        position == PopupPosition::Custom
            ? customPosition
            : kPopupPlaces[static_cast<std::size_t>(position)] * canvas->Transform().MakeRect().Size();
    Transform().MakeRect().SetAnchoredPosition(place + offset);
}

void TutorialSpriteUI::Setup(const Ref<Sprite>& sprite, const Color& color, Vector2 size,
                             bool preserveAspect) {
    Image& image = Get<Image>();
    image.SetSprite(sprite);
    image.SetColor(color);
    image.SetKeepsAspect(preserveAspect);
    if (!Approximately(size, Vector2{}))
        image.Rect().SetSizeDelta(size);
    else if (sprite)
        image.Rect().SetSizeDelta({sprite->PixelRect().width, sprite->PixelRect().height});
}

// ---- the pool

void TutorialUIPool::Initialize(Ref<SceneObject> arrow, Ref<SceneObject> popup, Ref<SceneObject> sprite,
                                Ref<SceneObject> container) {
    arrowTemplate = std::move(arrow);
    popupTemplate = std::move(popup);
    spriteTemplate = std::move(sprite);
    poolContainer = std::move(container);
}

void TutorialUIPool::PrewarmPool(int arrows, int popups, int sprites) {
    for (; arrows > 0; --arrows) Return(CreateArrow());
    for (; popups > 0; --popups) Return(CreatePopup());
    for (; sprites > 0; --sprites) Return(CreateSprite());
}

TutorialArrowUI* TutorialUIPool::GetArrow() {
    return TakeIdle(CreateArrow);
}

Popup* TutorialUIPool::GetPopup() {
    return TakeIdle(CreatePopup);
}

TutorialSpriteUI* TutorialUIPool::GetSprite() {
    return TakeIdle(CreateSprite);
}

TutorialArrowUI* TutorialUIPool::CreateArrow() {
    return Copy<TutorialArrowUI>(arrowTemplate, "Arrow");
}

Popup* TutorialUIPool::CreatePopup() {
    return Copy<Popup>(popupTemplate, "Popup");
}

TutorialSpriteUI* TutorialUIPool::CreateSprite() {
    if (spriteTemplate) return Copy<TutorialSpriteUI>(spriteTemplate, "Sprite");
    SceneObject& object = World::Current().Create("TutorialSprite", poolContainer.Get());
    object.Transform().MakeRect().SetAll({0.5f, 0.5f}, {0.5f, 0.5f}, {0.5f, 0.5f}, {}, {100, 100});
    object.Add<CanvasGroup>();
    object.Add<Image>().SetPointerTarget(false);
    return &object.Add<TutorialSpriteUI>();
}

void TutorialUIPool::Return(TutorialView* view) {
    if (!view) return;
    view->Hide();
    idleViews.emplace_back(view);
}

void TutorialUIPool::Clear() {
    for (const Ref<TutorialView>& view : std::exchange(idleViews, {}))
        if (view) view->World().Destroy(view->Object());
}

}  // namespace game
