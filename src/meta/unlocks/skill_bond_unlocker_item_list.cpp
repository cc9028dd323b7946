/*
 * Sells the bonds that have a price, shows the selected one with its source skills, and hangs a
 * skill's description beside the window. Cards are made once, in sorted order; RefreshCard then
 * asks for each bond's state and keeps it in the item, from which RefreshDetails takes the count,
 * the texts and the button. The details are therefore only as fresh as the cards. A description
 * bubble belongs to the hover component that made it, which destroys it on rebinding, on
 * disabling, when the pointer leaves an unpinned one, or once the window is closed.
 */
#include "meta/unlocks/skill_bond_unlocker_item_list.h"

#include "camp/rescue/in_run_event_persistence.h"
#include "catalog/records/skill_data.h"
#include "engine/base/format.h"
#include "engine/base/numbers.h"
#include "engine/registry/register.h"
#include "engine/render/material.h"
#include "engine/render/sprite.h"
#include "engine/scene/rect_transform.h"
#include "engine/scene/world.h"
#include "engine/ui/canvas/canvas.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/layout/layouts.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/scroll_view.h"
#include "field/entities/tower_stat_limits.h"
#include "skills/bonds/skill_bond_data.h"
#include "skills/hud/skill_item_ui.h"
#include "skills/skill_data_manager.h"
#include "skills/skill_manager.h"
#include "ui/tooltips/mobile_tooltip_interaction.h"

namespace game {

REGISTER_TYPE(SkillBondSkillHover)
    .Field("skillItemTemplate", &SkillBondSkillHover::skillItemTemplate)
    .Field("hoverMaterial", &SkillBondSkillHover::hoverMaterial);

REGISTER_TYPE(SkillBondUnlockerItem)
    .Field("sourceSkill1Image", &SkillBondUnlockerItem::sourceSkill1Image)
    .Field("sourceSkill2Image", &SkillBondUnlockerItem::sourceSkill2Image);

REGISTER_TYPE(SkillBondUnlockerOnlyLockedSwitch).Base<OnlyLockedSwitch>();

REGISTER_TYPE(SkillBondUnlockerItemList)
    .Base<UnlockWindow>()
    .Field("unlockedProgressText", &SkillBondUnlockerItemList::unlockedProgressText)
    .Field("detailScrollRect", &SkillBondUnlockerItemList::detailScrollRect)
    .Field("sourceSkill1Image", &SkillBondUnlockerItemList::sourceSkill1Image)
    .Field("sourceSkill2Image", &SkillBondUnlockerItemList::sourceSkill2Image);

REGISTER_TYPE(OpenSkillBondUnlocker)
    .Base<InteractionSpot>()
    .Field("panel", &OpenSkillBondUnlocker::panel)
    .Field("allowDirectInteraction", &OpenSkillBondUnlocker::allowDirectInteraction);

namespace {

// Lengths in the canvas's own units. The width is taken before scaling, so at the full scale of
// 0.8 the bubble covers 480 * 0.8 = 384.
constexpr float kBubbleWidth = 480, kBubbleScale = 0.8f, kBubbleMargin = 24, kBubbleDrop = 86;

// Null for a missing bond as well as for one with too few sources, so callers need no check of
// their own.
SkillDataSO* SourceOf(const SkillBondDataSO* bond, std::size_t index) {
    const std::vector<SkillDataSO*> skills = bond ? bond->GetSourceSkillDatas() : std::vector<SkillDataSO*>();
    return index < skills.size() ? skills[index] : nullptr;
}

Ref<Sprite> IconOf(const SkillDataSO* skill) {
    return skill ? skill->Icon : nullptr;
}

bool CompareSkillBondData(const Ref<SkillBondDataSO>& a, const Ref<SkillBondDataSO>& b) {
    const std::int32_t first = SkillBondUnlockerItemList::GetUnlockSortIndex(*a),
                       second = SkillBondUnlockerItemList::GetUnlockSortIndex(*b);
    // The ID settles ties, since the sort used here doesn't keep equal elements in their order.
    return first != second ? first < second : a->ID < b->ID;
}

// Left of the window and a little under its top, no larger than the screen has room for.
void HangBeside(Transform& bubble, const RectTransform& window, Transform& canvas) {
    const Rect screen = canvas.MakeRect().LocalRect(), size = bubble.MakeRect().LocalRect();
    const Vector3 corner = canvas.PointToLocal(window.WorldCorners()[1]);
    // At least 1, so a bubble without a size doesn't cause a division by zero.
    const float width = std::max(1.0f, size.width), height = std::max(1.0f, size.height);
    // This is the bubble's upper edge. The extra 1 in the lower bound leaves some height beneath
    // it for the scale below.
    const float y =
        Clamp(corner.y - kBubbleDrop, screen.y + kBubbleMargin + 1, screen.y + screen.height - kBubbleMargin);
    // The tightest limit wins. On a screen 1000 high whose bottom is at -500, a top edge at 300
    // leaves 300 + 500 - 24 = 776; a bubble 1200 high then gets about 0.65 instead of 0.8.
    const float scale = std::max(0.01f, std::min({kBubbleScale, (screen.width - 2 * kBubbleMargin) / width,
                                                  std::max(1.0f, y - screen.y - kBubbleMargin) / height}));
    // Show puts the pivot at the upper right, so x is the right edge and needs the whole scaled
    // width to its left.
    const float leftmost = screen.x + kBubbleMargin + scale * width;
    // The inner maximum keeps the upper bound from falling below the lower one on a narrow screen.
    const float x = Clamp(corner.x - kBubbleMargin, leftmost,
                          std::max(leftmost, screen.x + screen.width - kBubbleMargin));
    bubble.SetLocalScale({scale, scale, scale});
    bubble.SetLocalPosition({x, y, 0});
}

}  // namespace

// ---- the bubble

void SkillBondSkillHover::Bind(SkillDataSO* skill) {
    // The bubble on show describes the former skill, so it goes before the data changes.
    Hide();
    data_ = skill;
    UnlockWindow::ShowPicture(Get<Image>(), IconOf(skill));
    // Without a skill the picture is no pointer target and starts no bubble.
    Get<Image>().SetPointerTarget(skill != nullptr);
}

void SkillBondSkillHover::Hide() {
    // originalMaterial_ is only set together with a bubble, so without one there is nothing to put
    // back.
    if (!preview_) return;
    Get<Image>().SetMaterial(originalMaterial_);
    preview_->SetActive(false);
    // The member is emptied in the same step, which makes a second Hide harmless and lets Show
    // make a new bubble.
    World().Destroy(*std::exchange(preview_, nullptr));
}

void SkillBondSkillHover::OnUpdate() {
    // The bubble hangs on the root canvas, so it has to be taken away when the window closes. The
    // panel needs no null check, because Show makes no bubble without one.
    if (preview_ && !Object().TryGetAbove<ItemUnlockerPanel>()->IsOpen()) Hide();
}

void SkillBondSkillHover::OnPointerEnter(PointerEvent*) {
    // With touch tooltips enabled, the bubble is left to OnPointerClick.
    if (!MobileTooltipInteraction::Enabled()) Show();
}

void SkillBondSkillHover::OnPointerExit(PointerEvent*) {
    // A pinned bubble outlasts the pointer's leaving.
    if (!MobileTooltipInteraction::IsPinned(this)) Hide();
}

void SkillBondSkillHover::OnPointerClick(PointerEvent* event) {
    MobileTooltipInteraction::HandleClick(
        *this, event, [this] { Show(); }, [this] { Hide(); });
}

void SkillBondSkillHover::Show() {
    const auto* panel = Object().TryGetAbove<ItemUnlockerPanel>();
    // A bubble already on show ends this too: running on would store the hover material as the
    // original one and lose the real one.
    if (!data_ || !skillItemTemplate || !panel || !panel->IsOpen() || preview_) return;
    Canvas& root = Object().TryGetAbove<Canvas>()->Root();
    preview_ = &skillItemTemplate->CreateDescriptionPreview(*data_, root.Object());
    Canvas* canvas = preview_->TryGet<Canvas>();
    if (!canvas) canvas = &preview_->Add<Canvas>();
    // Sorts the bubble by itself on the tooltip layer, 100 above the root canvas, and not by its
    // place in the hierarchy.
    canvas->SetOverridesSorting(true);
    canvas->SetSortingLayerName("TooltipUI");
    canvas->SetSortingOrder(root.SortingOrder() + 100);
    originalMaterial_ = Get<Image>().Material();
    Get<Image>().SetMaterial(hoverMaterial);

    RectTransform& bubble = preview_->Transform().MakeRect();
    bubble.SetAnchorMin({0.5f, 0.5f});
    bubble.SetAnchorMax({0.5f, 0.5f});
    // HangBeside places the bubble by its upper right corner and relies on this pivot and on the
    // centred anchors.
    bubble.SetPivot({1, 1});
    bubble.SetSizeDelta({kBubbleWidth, bubble.LocalRect().height});
    // The fixed width decides how the text wraps and so the height, which HangBeside measures; the
    // layout must be done by then.
    Layouts::RebuildNow(*preview_);
    HangBeside(preview_->Transform(), *panel->TooltipAnchor(), root.Transform());
}

// ---- one bond

void SkillBondUnlockerItem::Initialize(SkillBondDataSO& bond) {
    data_ = bond;
    RefreshSourceSkillImages();
}

SkillBondDataSO* SkillBondUnlockerItem::Data() const {
    return data_.Get();
}

void SkillBondUnlockerItem::RefreshSourceSkillImages() const {
    UnlockWindow::ShowPicture(*sourceSkill1Image, IconOf(SourceOf(Data(), 0)));
    UnlockWindow::ShowPicture(*sourceSkill2Image, IconOf(SourceOf(Data(), 1)));
}

void SkillBondUnlockerItem::SetUnlockedState(bool isUnlocked) {
    // Changes at once, even while the card still plays its unlocking, so the progress count
    // doesn't lag behind.
    isUnlocked_ = isUnlocked;
    UnlockCard& card = Get<UnlockCard>();
    card.NameText->SetText(data_->GetSkillDisplayNames("\n"));
    card.ShowState(!isUnlocked, isUnlocked ? "" : ToText(data_->UnlockCost));
}

// ---- the list

std::int32_t SkillBondUnlockerItemList::GetUnlockSortIndex(const SkillBondDataSO& bond) {
    const EItemTag tag = SkillBondAvailability::GetPrimaryRequiredTokenTag(&bond);
    // A bond without a required token is looked up as Normal and shares that tag's place.
    return ItemTagDisplayOrder::GetIndex(tag == EItemTag::None ? EItemTag::Normal : tag);
}

void SkillBondUnlockerItemList::Initialize() {
    SkillBondList bonds = SkillBondDataCatalog::GetAllSkillBondDatas();
    // Null entries have to go before the sort, whose comparison dereferences both sides. Bonds
    // without a positive cost get no card.
    std::erase_if(bonds, [](const Ref<SkillBondDataSO>& bond) { return !bond || bond->UnlockCost <= 0; });
    std::ranges::sort(bonds, CompareSkillBondData);
    for (const Ref<SkillBondDataSO>& bond : bonds)
        AddCard(bond->ID).Get<SkillBondUnlockerItem>().Initialize(*bond);
}

SkillBondUnlockerItem* SkillBondUnlockerItemList::SelectedItem() const {
    const UnlockCard* card = FindCard(SelectedId());
    // Null when no card has the selected id; the purchase, the details and the button each take
    // that as nothing to sell.
    return card ? &card->Get<SkillBondUnlockerItem>() : nullptr;
}

void SkillBondUnlockerItemList::UnlockSelected() {
    const SkillBondUnlockerItem* item = SelectedItem();
    // The purchase is tried last, so a missing or owned bond costs nothing.
    if (!item || item->IsUnlocked() || !TryPurchaseItem(item->Data()->ID, item->Data()->UnlockCost)) return;
    // An existing skill manager keeps bond state of its own, which has to follow the purchase.
    if (SkillManager* skills = SkillManager::TryGetExisting()) skills->RefreshSkillBondState();
}

void SkillBondUnlockerItemList::RefreshCard(UnlockCard& card) {
    auto& item = card.Get<SkillBondUnlockerItem>();
    // The state is asked for afresh on each refresh, which is why LoadState has nothing to do.
    item.SetUnlockedState(SkillBondAvailability::IsUnlocked(item.Data()));
    // The filter only switches the card's object off; the card stays in cards_.
    card.Object().SetActive(!item.IsUnlocked() || !showOnlyLocked_);
}

void SkillBondUnlockerItemList::RefreshDetails() {
    const SkillBondUnlockerItem* item = SelectedItem();
    UpdateUnlockedProgress();
    ShowDetailsOf(item ? item->Data() : nullptr);
    UpdateUnlockButton(item);
}

void SkillBondUnlockerItemList::UpdateUnlockedProgress() const {
    // Cards hidden by the filter count as well: 3 owned of 10 stay 3 of 10 while only the locked
    // ones are shown.
    const auto owned = std::ranges::count_if(
        cards_, [](const Ref<UnlockCard>& card) { return card->Get<SkillBondUnlockerItem>().IsUnlocked(); });
    ShowProgress(*unlockedProgressText, owned, std::ssize(cards_));
}

void SkillBondUnlockerItemList::ShowDetailsOf(const SkillBondDataSO* bond) {
    // Binding also hides a bubble that belongs to the former bond, and a null source empties the
    // picture.
    sourceSkill1Image->Bind(SourceOf(bond, 0));
    sourceSkill2Image->Bind(SourceOf(bond, 1));
    // The plus between the two.
    selectedIcon->SetEnabled(bond != nullptr);
    selectedNameText->SetText(bond ? bond->GetSkillDisplayNames(" + ") : NothingLeftText());
    selectedDescriptionText->SetText(bond ? ForDarkGround(bond->GetDescription()) + MissingTokenOf(*bond)
                                          : "");
    // The new text changes the content's height, so the layout is rebuilt first. Then leftover
    // scrolling is stopped, or it would carry the new text away from its starting position.
    Layouts::RebuildNow(*detailScrollRect->Content());
    detailScrollRect->StopMovement();
    detailScrollRect->Content()->Transform().MakeRect().SetAnchoredPosition({});
}

std::string SkillBondUnlockerItemList::MissingTokenOf(const SkillBondDataSO& bond) {
    // Ends at the first skill with a note, so two skills that both lack a token still give one
    // note.
    for (const SkillDataSO* skill : bond.GetSourceSkillDatas())
        if (const std::string note =
                MissingTokenNote(SkillTokenRequirementHelper::GetRequiredTags(skill), "SkillBond_NeedsToken",
                                 "还须解锁{0}，宝箱中才会出现这两个技能。");
            !note.empty())
            return "\n\n" + note;
    return "";
}

void SkillBondUnlockerItemList::UpdateUnlockButton(const SkillBondUnlockerItem* item) const {
    if (!item || item->IsUnlocked()) return HideUnlockButton();
    OfferFor(item->Data()->UnlockCost);
}

// ---- the opener

bool OpenSkillBondUnlocker::IsFunctionAvailable() const {
    return InRunEventPersistence::IsNpcFunctionUnlocked("Mage");
}

}  // namespace game
