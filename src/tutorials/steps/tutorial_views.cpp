#include "tutorials/steps/tutorial_views.h"

#include "economy/storage_box_controller.h"
#include "engine/content/instantiate.h"
#include "engine/registry/register.h"
#include "engine/render/camera.h"
#include "engine/render/sprite.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/canvas.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/canvas/points.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/layout/layout_group.h"
#include "engine/ui/layout/layouts.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/button.h"
#include "field/entities/field_item.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "field/grid/input/input_helper.h"
#include "run/hud/enemy_spawn_point_tips.h"
#include "run/loop/level_manager.h"
#include "skills/hud/skill_item_ui.h"
#include "ui/recipe_help/hover_combine_recipe_panel.h"
#include "ui/recipe_help/quick_combine_preview.h"
#include "ui/tooltips/tooltip_manager.h"
#include "ui/widgets/joystick/virtual_joystick.h"

#include <algorithm>
#include <limits>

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

// A popup that makes way keeps this far from what is read and the screen's edge, and covers this share of its
// way in a second. It stays below the bars at the top: whoever looks at an offer counts the coins.
constexpr float kPopupClearance = 12, kPopupRate = 18, kTopBars = 104;
// In the shop it stays off the counter, where things are bought and sold.
constexpr float kShopCounter = 256;
// Beside the board there is nothing to hide, so it goes up or down if it can.
constexpr float kSidewaysCost = 10;
// Where it has to lie on the board, it hides none of the player's items if it can.
constexpr float kItemCost = 100'000;
// A page that is too tall to stand above the stick covers as little of it as it can.
constexpr float kStickCost = 3;
// Farther than a sign bobs.
constexpr float kJump = 100;

Ref<SceneObject> arrowTemplate, popupTemplate, spriteTemplate, poolContainer;
std::vector<Ref<TutorialView>> idleViews;

// What the player has called up, in the canvas's units, and what tells him where the enemies come from.
std::vector<Rect> ThingsToRead(engine::World& world, const RectTransform& canvas) {
    std::vector<Rect> found;
    const auto add = [&](const SceneObject* thing) {
        if (const RectTransform* rect = thing && thing->IsActive() ? thing->Transform().TryRect() : nullptr)
            found.push_back(BoundsIn(canvas, *rect));
    };
    if (const TooltipManager* tooltips = TooltipManager::TryGetExisting())
        for (const TooltipDisplayer* tooltip :
             {tooltips->towerTooltipDisplayer.Get(), tooltips->geneTooltipDisplayer.Get(),
              tooltips->TerrainTooltipDisplayer()})
            if (tooltip && tooltip->IsShown()) found.push_back(BoundsIn(canvas, *tooltip->PanelRect()));
    for (const SkillItemUI* slot : world.FindAll<SkillItemUI>())
        for (const SceneObject* part : {&slot->Object(), slot->tooltip.Get(), slot->skillBondHintPanel.Get()})
            add(part);
    for (const QuickCombinePreviewPanel* preview : world.FindAll<QuickCombinePreviewPanel>())
        if (preview->IsShowing()) add(preview->panelRect.Get());
    for (const HoverCombineRecipePanel* recipes : world.FindAll<HoverCombineRecipePanel>())
        if (recipes->IsShowing()) add(recipes->panelVisualRoot.Get());
    add(canvas.Owner().Object().FindChild("SkipTutorial"));
    for (const TutorialArrowUI* arrow : world.FindAll<TutorialArrowUI>()) add(&arrow->arrowImage->Object());
    // Gifts lie there.
    if (const StorageBoxController* storage = StorageBoxController::TryGetExisting();
        storage && !storage->Items().empty())
        add(storage->storageBoxPanel.Get());
    for (const EnemySpawnPointTipUI* sign : world.FindAll<EnemySpawnPointTipUI>())
        for (const SceneObject* part :
             {&sign->body->Object(), sign->arrowAnchor->FindChild("Picture"), sign->tipLabel.Get()})
            add(part);
    return found;
}

// The player's items, in the canvas's units.
std::vector<Rect> ThingsOnBoard(engine::World& world, const RectTransform& canvas) {
    std::vector<Rect> found;
    Camera* board = world.Module<Cameras>().Main();
    Camera* camera = CameraOf(canvas.Owner());
    for (const FieldItem* item : world.FindAll<FieldItem>()) {
        const Bounds body = item->sr->Bounds();
        Vector2 least, most;
        if (ScreenToLocal(canvas, WorldToScreen(board, body.Min()), camera, least) &&
            ScreenToLocal(canvas, WorldToScreen(board, body.Max()), camera, most))
            found.push_back(Rect::FromMinMax(least, most));
    }
    return found;
}

// Empty without a finger on the screen. Something else may stand in the stick's place, as the button that
// turns what is held.
Rect PlaceOfStick(engine::World& world, const RectTransform& canvas) {
    const auto* stick = world.FindFirst<VirtualJoystick>();
    const RectTransform* rect = stick && stick->bg ? stick->bg->Transform().TryRect() : nullptr;
    const bool isInUse = rect && InputHelper::IsTouchInUse() && !GameplayInputGate::IsLocked();
    return isInUse ? BoundsIn(canvas, *rect) : Rect{};
}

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
    const float share = std::exchange(isNew_, false) ? 1 : Clamp01(kPopupRate * Clock().UnscaledDelta());
    const Vector2 step = (FindWayClear() - shift_) * share;
    RectTransform& rect = Transform().MakeRect();
    shift_ += step;
    rect.SetAnchoredPosition(rect.AnchoredPosition() + step);
}

Rect Popup::PlaceIn(const RectTransform& space) const {
    const SceneObject* parent = Object().Parent();
    Rect place = BoundsIn(space, *Transform().TryRect());
    if (!parent) return place;
    const Vector3 shift = parent->Transform().VectorToWorld(Vector3(shift_));
    const Vector2 way = space.Owner().WorldToLocal().MultiplyVector(shift).XY();
    place.x -= way.x;
    place.y -= way.y;
    return place;
}

Vector2 Popup::FindWayClear() {
    const RectTransform* canvas = Transform().Parent() ? Transform().Parent()->TryRect() : nullptr;
    if (!canvas) return {};
    const Rect home = PlaceIn(*canvas);
    const std::vector<Rect> taken = ThingsToRead(World(), *canvas);
    const auto isClear = [&](const Rect& place) {
        return std::ranges::none_of(taken, [&](const Rect& other) { return place.Overlaps(other); });
    };
    // The signs on the board bob up and down. It moves out of their way once, and comes back when something
    // goes, or jumps, as a tooltip that makes way for it.
    const Rect stick = PlaceOfStick(World(), *canvas);
    std::vector<Rect> seen = taken;
    if (stick.width > 0) seen.emplace_back();
    const bool hasChanged = !std::ranges::equal(seen, thingsToRead_, [](const Rect& now, const Rect& before) {
        return Distance(now.Center(), before.Center()) < kJump;
    });
    thingsToRead_ = std::move(seen);
    if (!hasChanged && isClear({home.x + goal_.x, home.y + goal_.y, home.width, home.height})) return goal_;
    goal_ = {};
    if (isClear(home) && !home.Overlaps(stick)) return goal_;

    Rect room = canvas->LocalRect();
    const float floor = LevelManager::CurrentState() == LevelState::Shop ? kShopCounter : kPopupClearance;
    room = Rect::FromMinMax(room.Min() + Vector2{kPopupClearance, floor},
                            room.Max() - Vector2{kPopupClearance, kTopBars + kPopupClearance});
    // Just above, below or beside one of them, or as high as it can go.
    std::vector<float> columns{0}, rows{0, room.YMax() - home.YMax()};
    const std::vector<Rect> items = ThingsOnBoard(World(), *canvas);
    for (const Rect& item : items) columns.push_back(item.XMax() + kPopupClearance - home.x);
    for (const Rect& other : taken) {
        columns.push_back(other.XMax() + kPopupClearance - home.x);
        columns.push_back(other.x - kPopupClearance - home.XMax());
        rows.push_back(other.YMax() + kPopupClearance - home.y);
        rows.push_back(other.y - kPopupClearance - home.YMax());
    }
    if (stick.width > 0) rows.push_back(stick.YMax() + kPopupClearance - home.y);
    float leastCost = std::numeric_limits<float>::max();
    for (const float x : columns)
        for (const float y : rows) {
            const Rect place{home.x + x, home.y + y, home.width, home.height};
            const float overStick = place.Overlaps(stick) ? stick.YMax() - std::max(place.y, stick.y) : 0;
            const auto hidden =
                std::ranges::count_if(items, [&](const Rect& item) { return place.Overlaps(item); });
            const float cost = std::abs(y) + std::abs(x) * kSidewaysCost + overStick * kStickCost +
                               static_cast<float>(hidden) * kItemCost;
            const bool fits = room.Contains(place.Min()) && room.Contains(place.Max());
            if (cost >= leastCost || !fits || !isClear(place)) continue;
            leastCost = cost;
            goal_ = {x, y};
        }
    return goal_;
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
    rect.SetAnchoredPosition(rect.AnchoredPosition() - std::exchange(shift_, {}));
    thingsToRead_.clear();
    isNew_ = true;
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
