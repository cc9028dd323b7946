/*
 * Keeps a chosen index into a list of options and shows that option in a caption. Show copies the
 * template, fills the copy with one toggle for each option, fits its size and place, and lays a
 * clear blocker under it that covers the root canvas. A toggle leads to Choose, which closes the
 * list and then sets the value; the blocker's button leads straight to Hide. list_ tells whether
 * the dropdown is open, and Show, Choose and Hide all test it first.
 */
#include "engine/ui/widgets/dropdown.h"

#include "engine/content/instantiate.h"
#include "engine/scene/object.h"
#include "engine/scene/rect_transform.h"
#include "engine/scene/world.h"
#include "engine/ui/canvas/canvas.h"
#include "engine/ui/canvas/points.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/layout/layout_group.h"
#include "engine/ui/layout/layouts.h"
#include "engine/ui/pointer/hit_tester.h"
#include "engine/ui/pointer/pointer_event.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/button.h"
#include "engine/ui/widgets/scroll_view.h"
#include "engine/ui/widgets/toggle.h"

#include <algorithm>

namespace engine {
namespace {

// Above every other canvas.
constexpr std::int32_t kListOrder = 30000;

// The canvas sorts by its own order instead of its parent's, but in the root's layer. The hit
// tester lets the pointer find what is on it.
void PutOnTop(SceneObject& object, const Canvas& root, std::int32_t order) {
    auto& canvas = object.GetOrAdd<Canvas>();
    canvas.SetOverridesSorting(true);
    canvas.SetSortingLayer(root.SortingLayer());
    canvas.SetSortingOrder(order);
    object.GetOrAdd<HitTester>();
}

}  // namespace

Dropdown::~Dropdown() = default;

// ---- options

void Dropdown::SetOptions(std::vector<DropdownOption> options) {
    options_ = std::move(options);
    // Fewer options can push the value down: 5 becomes 2 when three are left. Listeners are not
    // told of this.
    if (WasCreated()) SetValueWithoutNotice(value_);
    ShowCaption();
}

void Dropdown::SetOptions(const std::vector<std::string>& texts) {
    std::vector<DropdownOption> options;
    for (const std::string& text : texts) options.push_back({text, {}});
    SetOptions(std::move(options));
}

void Dropdown::SetValueWithoutNotice(std::int32_t value) {
    // A file may name the value before the options.
    const bool canCheck = WasCreated() || !options_.empty();
    // The inner max keeps the upper limit at 0 when there are no options, since clamp needs a
    // limit that is not below the lower one.
    value_ =
        canCheck ? std::clamp(value, 0, std::max(static_cast<std::int32_t>(options_.size()) - 1, 0)) : value;
    ShowCaption();
}

void Dropdown::SetValue(std::int32_t value) {
    const std::int32_t before = value_;
    SetValueWithoutNotice(value);
    // Compared after clamping: with four options and value 3, setting 9 ends at 3 again and tells
    // nobody.
    if (value_ != before) valueChanged.Run(value_);
}

void Dropdown::SetCaption(Ref<Label> caption) {
    caption_ = std::move(caption);
    ShowCaption();
}

void Dropdown::SetCaptionPicture(Ref<Image> picture) {
    captionPicture_ = std::move(picture);
    ShowCaption();
}

void Dropdown::ShowCaption() {
    const DropdownOption none;
    const auto index = static_cast<std::size_t>(value_);
    // An index outside the options shows an empty one, which clears the text and switches the
    // picture off.
    const DropdownOption& option = value_ >= 0 && index < options_.size() ? options_[index] : none;
    if (Label* caption = caption_.Get()) caption->SetText(option.text);
    if (Image* picture = captionPicture_.Get()) {
        picture->SetSprite(option.picture);
        picture->SetEnabled(option.picture != nullptr);
    }
}

// ---- the list

SceneObject* Dropdown::CreateDropdownList(SceneObject& listTemplate) {
    SceneObject& list = Instantiate(listTemplate, {.parent = listTemplate.Parent()});
    list.SetName("Dropdown List");
    list.SetActive(true);
    // Needs a canvas above the dropdown; Show has checked that before it calls this.
    PutOnTop(list, Object().TryGetAbove<Canvas>()->Root(), kListOrder);
    FillList(list);
    return &list;
}

SceneObject* Dropdown::CreateBlocker(Canvas& rootCanvas) {
    SceneObject& blocker = World().Create("Blocker", &rootCanvas.Object());
    blocker.Transform().MakeRect().SetAll({0, 0}, {1, 1}, {0.5f, 0.5f}, {}, {});
    // One below the list, at 29999: it covers everything else, while the items stay within reach.
    PutOnTop(blocker, rootCanvas, kListOrder - 1);
    blocker.Add<Image>().SetColor(Color::Clear());
    auto& button = blocker.Add<Button>();
    button.SetTransition(LookTransition::None);
    button.clicked.listeners.Add(this, &Dropdown::Hide);
    return &blocker;
}

void Dropdown::DestroyDropdownList(SceneObject& list) {
    World().Destroy(list);
}

void Dropdown::Show() {
    const auto* canvas = Object().TryGetAbove<Canvas>();
    if (IsExpanded() || !IsLive() || !template_ || !canvas) return;
    SceneObject* list = CreateDropdownList(*template_);
    if (!list) return;
    // Set only once the list is complete. Until then IsExpanded is false, and a toggle that
    // reports while it is being filled chooses nothing.
    list_ = *list;
    if (SceneObject* blocker = CreateBlocker(canvas->Root())) blocker_ = *blocker;
}

void Dropdown::FillList(SceneObject& list) {
    items_.clear();
    auto* model = list.TryGetBelow<Toggle>(true);
    if (!model) return;
    SceneObject& first = model->Object();
    // The model itself becomes item 0 and the others are copied from it after it was filled. So
    // AddItem has to set name, text, picture, state and listeners anew for each one.
    for (std::size_t i = 0; i < options_.size(); ++i)
        AddItem(i == 0 ? first : Instantiate(first, {.parent = first.Parent()}),
                static_cast<std::int32_t>(i));
    // Without options the model would otherwise stand in the list as an item that means nothing.
    if (options_.empty()) first.SetActive(false);
    PlaceList(list, *model);
}

void Dropdown::AddItem(SceneObject& item, std::int32_t index) {
    const DropdownOption& option = options_[static_cast<std::size_t>(index)];
    item.SetName("Item " + std::to_string(index) + ": " + option.text);
    item.SetActive(true);
    if (auto* label = item.TryGetBelow<Label>(true)) label->SetText(option.text);
    if (SceneObject* picture = item.FindBelow("Picture"))
        if (auto* image = picture->TryGet<Image>()) {
            image->SetSprite(option.picture);
            image->SetEnabled(option.picture != nullptr);
        }
    auto& toggle = item.Get<Toggle>();
    // Marks the chosen item without running its listeners, as nobody has clicked yet.
    toggle.SetOnWithoutNotice(index == value_);
    toggle.valueChanged.listeners.Clear();
    // A click on the chosen one switches it off: that too chooses it.
    toggle.valueChanged.listeners.Add(this, [this, index](bool) { Choose(index); });
    items_.emplace_back(toggle);
}

// Items stand below each other; the list is as high as they are, opens upwards where there is no room below,
// and shows the chosen one.
void Dropdown::PlaceList(SceneObject& list, Toggle& item) {
    SceneObject& content = *item.Object().Parent();
    RectTransform& contentRect = content.Transform().MakeRect();
    const float itemHeight = item.Transform().MakeRect().Size().y;
    const bool hasLayout = content.TryGet<LayoutGroup>() != nullptr;
    if (!hasLayout) {
        // Without a layout group the items are placed by hand, hung from the upper edge of the
        // content: with a height of 40, item 2 lies at -80.
        for (std::size_t i = 0; i < items_.size(); ++i) {
            RectTransform& rect = items_[i]->Transform().MakeRect();
            rect.SetAll({rect.AnchorMin().x, 1}, {rect.AnchorMax().x, 1}, {rect.Pivot().x, 1},
                        {rect.AnchoredPosition().x, -itemHeight * static_cast<float>(i)},
                        {rect.SizeDelta().x, itemHeight});
        }
        contentRect.SetHeight(itemHeight * static_cast<float>(items_.size()));
    }
    // The sizes read below are right only after the layout has run.
    Layouts::RebuildNow(list);

    RectTransform& rect = list.Transform().MakeRect();
    auto* scroll = list.TryGetBelow<ScrollView>();
    // What the list needs around its scrolled view, such as borders: a list of 100 with a view of
    // 90 has a frame of 10.
    const float frame = scroll ? rect.Size().y - scroll->ViewRect().Size().y : 0;
    // The template's height is the upper limit. At 100 and without a frame, two items of 40 shrink
    // the list to 80, while four leave it at 100.
    rect.SetHeight(std::min(rect.Size().y, contentRect.Size().y + frame));
    const Canvas& root = Object().TryGetAbove<Canvas>()->Root();
    const RectTransform& screen = *root.Transform().TryRect();
    if (BoundsIn(screen, rect).y < screen.LocalRect().y) {
        // Mirrored to the dropdown's upper edge.
        const auto turn = [](Vector2 v) { return Vector2{v.x, 1 - v.y}; };
        // A list with its pivot at the top that hangs from the dropdown's lower edge gets its
        // pivot at the bottom and stands on the upper edge. The offset changes its sign with it.
        rect.SetAll(turn(rect.AnchorMin()), turn(rect.AnchorMax()), turn(rect.Pivot()),
                    {rect.AnchoredPosition().x, -rect.AnchoredPosition().y}, rect.SizeDelta());
    }
    if (scroll && !items_.empty()) {
        const float hidden = contentRect.Size().y - scroll->ViewRect().Size().y;
        // Puts the middle of the chosen item in the middle of the view, as far as the content
        // allows. Ten items of 40 in a view of 100 hide 300; for value 5 there are 40 * 5.5 - 50 =
        // 170 above, which gives the position 1 - 170 / 300, about 0.43. Position 1 is the top.
        const float above =
            itemHeight * (static_cast<float>(value_) + 0.5f) - scroll->ViewRect().Size().y / 2;
        scroll->SetVerticalPosition(hidden > 0 ? 1 - std::clamp(above / hidden, 0.0f, 1.0f) : 1);
    }
}

void Dropdown::Choose(std::int32_t index) {
    if (!IsExpanded()) return;
    // Hiding may run code that destroys the dropdown; the reference then tests false and the value
    // is left alone. Listeners of valueChanged find the list already closed.
    const Ref<Dropdown> self(*this);
    Hide();
    if (self) SetValue(index);
}

void Dropdown::Hide() {
    if (!IsExpanded()) return;
    const Ref<SceneObject> list = list_, blocker = blocker_;
    // Cleared before anything is destroyed, so that a second Hide on the way returns at once.
    list_ = blocker_ = nullptr;
    items_.clear();
    if (blocker) World().Destroy(*blocker);
    if (list) {
        // Gone for the pointer at once, though it lives to the end of the frame.
        for (HitTester* tester : list->GetAllBelow<HitTester>(true)) tester->SetEnabled(false);
        DestroyDropdownList(*list);
    }
    // It too lives on until the end of the frame, and switched off it no longer covers the screen.
    if (blocker) blocker->SetActive(false);
}

void Dropdown::OnPointerClick(PointerEvent* event) {
    // A call without an event counts as a left click.
    if (event && event->button != PointerButton::Left) return;
    if (CanBeUsed()) Show();
}

void Dropdown::OnSubmit() {
    if (CanBeUsed()) Show();
}

void Dropdown::OnLiveChanged(bool isLive) {
    if (!isLive) Hide();
    // Catches a value that was set before the options and so could not be checked then.
    if (isLive) SetValueWithoutNotice(value_);
    Selectable::OnLiveChanged(isLive);
}

}  // namespace engine
