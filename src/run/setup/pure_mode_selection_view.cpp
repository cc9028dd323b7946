/*
 * Shows the chosen entries as cards in a fixed number of slots and plays the opening and closing
 * of the view. Initialize makes the slots and has to run before AddCard, which fills the first
 * free one. A click on a filled slot only calls the function given with its card; the card goes
 * when RemoveCard is called. Closing keeps its callback in onClosed_, which either the end of the
 * fade or OnUpdate runs, whichever comes first.
 */
#include "run/setup/pure_mode_selection_view.h"

#include "core/helpers/game_utils.h"
#include "core/language/localization_kit.h"
#include "core/variants/content_variant.h"
#include "engine/language/language.h"
#include "engine/registry/register.h"
#include "engine/render/sprite.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/button.h"
#include "run/setup/teleport_hints.h"
#include "ui/tooltips/tooltip_manager.h"

namespace game {

REGISTER_TYPE(PureModeSelectionView)
    .Field("layout", &PureModeSelectionView::layout)
    .Field("listContent", &PureModeSelectionView::listContent)
    .Field("slotTemplate", &PureModeSelectionView::slotTemplate)
    .Field("BookHost", &PureModeSelectionView::BookHost)
    .Field("gridSprite", &PureModeSelectionView::gridSprite)
    .Field("ConfirmButton", &PureModeSelectionView::ConfirmButton)
    .Field("BackButton", &PureModeSelectionView::BackButton)
    .Field("CountText", &PureModeSelectionView::CountText)
    .Field("WarningText", &PureModeSelectionView::WarningText);

namespace {

constexpr float kLargestCell = 63, kCardMargin = 16, kAwayScale = 0.9f;

SceneObject& AddPart(SceneObject& parent, std::string name, Vector2 position, Vector2 size) {
    SceneObject& part = parent.World().Create(std::move(name), &parent);
    RectTransform& rect = part.Transform().MakeRect();
    rect.SetAnchoredPosition(position);
    rect.SetSizeDelta(size);
    return part;
}

Image& AddPicture(SceneObject& part, const Ref<Sprite>& sprite) {
    Image& picture = part.Add<Image>();
    picture.SetSprite(sprite);
    // Clicks have to reach the button of the slot beneath the card.
    picture.SetPointerTarget(false);
    return picture;
}

}  // namespace

std::string PureModeSelectionView::Localized(std::string_view key, const TextArguments& arguments) {
    return LocalizationKit::GetLocalizedText("UI_Teleport", key, arguments);
}

void PureModeSelectionView::OnEnable() {
    subscriptions_ +=
        Language::Shared().selectedLocaleChanged.Subscribe([this](const Locale*) { LocaleChanged.Raise(); });
}

// A pending onClosed_ is kept here, for OnUpdate to run later.
void PureModeSelectionView::OnDisable() {
    subscriptions_.Clear();
    transition_.Kill();
    warningShake_.Kill();
}

void PureModeSelectionView::Initialize(std::int32_t capacity) {
    // Once there are slots, a further call changes nothing, whatever its capacity.
    if (!slots_.empty()) return;
    // The index is unsigned and the capacity signed. A plain comparison would turn -1 into a huge
    // number; cmp_less makes no slots for it.
    for (std::size_t index = 0; std::cmp_less(index, capacity); ++index) {
        SceneObject& slot = Instantiate(*slotTemplate, {.parent = listContent.Get(), .active = true});
        slot.SetName(Format("Slot_{0}", index + 1));
        slot.FindChild("Number")->Get<Label>().SetText(std::to_string(index + 1));
        slot.Get<Button>().SetInteractable(false);
        // Captures the index, since slots_ may move its entries as it grows. The function is
        // copied before the call, because it may lead to RemoveCard, which overwrites the slot
        // that holds it.
        slotClicks_ += slot.Get<Button>().clicked.listeners.Subscribe([this, index] {
            if (const auto remove = slots_[index].remove) remove();
        });
        slots_.push_back({.object = &slot});
    }
    // The hint is read through a function, so later changes to confirmHint_ are seen.
    ConfirmButton->Object().GetOrAdd<TeleportEntryCostBubble>().Initialize([this] { return confirmHint_; });
}

// ---- cards

void PureModeSelectionView::AddCard(const std::string& id, const Ref<Sprite>& sprite, GridCellsShape shape,
                                    std::function<void()> remove, bool animate) {
    // An empty id marks a free slot.
    const auto slot = std::ranges::find(slots_, std::string(), &Slot::id);
    // With no free slot, or with an id that is already shown, nothing happens. An empty id is
    // refused too, as it equals that of the free slot just found.
    if (slot == slots_.end() || std::ranges::count(slots_, id, &Slot::id) > 0) return;
    const Vector2 room = slotTemplate->Transform().MakeRect().Size();
    SceneObject& card = AddPart(*slot->object, "Card", {}, room);
    *slot = {slot->object, &card, id, std::move(remove)};
    slot->object->Get<Button>().SetInteractable(true);
    slot->object->FindChild("Number")->SetActive(false);

    const auto [columns, rows] = GameUtils::GetShapeSize(shape);
    const Vector2 cells{static_cast<float>(columns), static_cast<float>(rows)};
    // Cells shrink until the whole shape fits. In a room of 120 by 120, a shape of 2 by 3 gets the
    // smallest of 63, 104 / 2 = 52 and 104 / 3 = 34.67.
    const float side =
        std::min({kLargestCell, (room.x - kCardMargin) / cells.x, (room.y - kCardMargin) / cells.y});
    // Counts in cell centres around the middle of the card: two columns lie at -0.5 and 0.5 times
    // the side. The full rectangle is drawn, whatever the shape leaves out.
    for (float y = 0.5f; y < cells.y; ++y)
        for (float x = 0.5f; x < cells.x; ++x)
            AddPicture(AddPart(card, "GridCell", (Vector2{x, y} - cells / 2) * side, {side, side}),
                       gridSprite);
    AddPicture(AddPart(card, "Icon", {}, cells * side), ContentVariantRuntime::ResolveSprite(sprite))
        .SetKeepsAspect(true);
    if (!animate) return;
    card.Transform().SetLocalScale(Vector3::One() * 0.65f);
    ScaleTo(card.Transform(), 1.0f, 0.18).SetEase(Ease::OutCubic).SetUnscaled();
}

void PureModeSelectionView::RemoveCard(const std::string& id) {
    const auto slot = std::ranges::find(slots_, id, &Slot::id);
    if (slot == slots_.end() || !slot->card) return;
    // The slot is freed before the card has faded, so a new card may enter it meanwhile. Both
    // references are copied first, as the next line clears the slot.
    const Ref<SceneObject> card = slot->card, holder = slot->object;
    *slot = {.object = holder};
    holder->Get<Button>().SetInteractable(false);
    // The new name keeps the search for "Card" below from finding the card that is leaving.
    card->SetName("RemovingCard");
    // An entrance still running would fight over the scale.
    KillTweens(card->Transform());
    FadeTo(card->Add<CanvasGroup>(), 0, 0.14).SetUnscaled();
    ScaleTo(card->Transform(), 0.45f, 0.14).SetEase(Ease::InCubic).SetUnscaled().OnComplete([card, holder] {
        // The number returns only if no new card has taken the slot during the fade.
        holder->FindChild("Number")->SetActive(!holder->FindChild("Card"));
        card->World().Destroy(*card);
    });
}

void PureModeSelectionView::ShowSelectionLimit(std::int32_t capacity) {
    // Finishes the earlier shake first, so that the text is back at rest; otherwise the new shake
    // would take a shifted position as its origin.
    warningShake_.Complete();
    WarningText->SetText(Localized("PureMaximumHint", {capacity}));
    warningShake_ = ShakePosition(WarningText->Transform(), {8, 0, 0}, 0.3, 20).SetUnscaled();
}

// ---- coming and going

void PureModeSelectionView::PlayOpen() {
    layout->Transform().SetLocalScale(Vector3::One() * kAwayScale);
    Get<CanvasGroup>().SetAlpha(0);
    Animate(true);
}

// A repeated call is dropped along with its callback. The callback has to be stored before Animate
// starts the fade that will run it.
void PureModeSelectionView::PlayClose(std::function<void()> onComplete) {
    if (std::exchange(isClosing_, true)) return;
    confirmHint_.clear();
    if (TooltipManager* tooltips = TooltipManager::TryGetExisting()) tooltips->ForceHide();
    onClosed_ = std::move(onComplete);
    Animate(false);
}

// A fade that is killed ends all the same: the run may be paid for already.
void PureModeSelectionView::OnUpdate() {
    // The member is emptied before the call, so the callback runs once even if it leads back here.
    if (onClosed_ && !transition_.IsActive()) std::exchange(onClosed_, nullptr)();
}

// Closing during the opening starts from the scale and alpha reached so far. The view takes no
// input while it moves, and gets it back only after an opening.
void PureModeSelectionView::Animate(bool isOpening) {
    transition_.Kill();
    KillTweens(layout->Transform());
    CanvasGroup& presentation = Get<CanvasGroup>();
    presentation.SetInteractable(false);
    const double seconds = isOpening ? 0.22 : 0.14;
    ScaleTo(layout->Transform(), isOpening ? 1.0f : kAwayScale, seconds)
        .SetEase(isOpening ? Ease::OutCubic : Ease::InCubic)
        .SetUnscaled();
    transition_ = FadeTo(presentation, isOpening ? 1.0f : 0.0f, seconds).SetUnscaled();
    transition_.OnComplete([this, isOpening] {
        Get<CanvasGroup>().SetInteractable(isOpening);
        if (onClosed_) std::exchange(onClosed_, nullptr)();
    });
}

}  // namespace game
