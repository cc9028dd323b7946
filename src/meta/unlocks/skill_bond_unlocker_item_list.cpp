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
#include "field/entities/tower_stat_limits.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "save/save_manager.h"
#include "skills/bonds/skill_bond_data.h"
#include "skills/hud/skill_item_ui.h"
#include "skills/skill_manager.h"

namespace game {

REGISTER_TYPE(SkillBondSkillHover)
    .Field("skillItemTemplate", &SkillBondSkillHover::skillItemTemplate)
    .Field("hoverMaterial", &SkillBondSkillHover::hoverMaterial);

REGISTER_TYPE(SkillBondUnlockerItemList)
    .Base<UnlockWindow>()
    .Field("unlockedProgressText", &SkillBondUnlockerItemList::unlockedProgressText)
    .Field("onlyLockedSwitch", &SkillBondUnlockerItemList::onlyLockedSwitch)
    .Field("sourceSkill1Image", &SkillBondUnlockerItemList::sourceSkill1Image)
    .Field("sourceSkill2Image", &SkillBondUnlockerItemList::sourceSkill2Image);

REGISTER_TYPE(OpenSkillBondUnlocker)
    .Base<InteractionSpot>()
    .Field("panel", &OpenSkillBondUnlocker::panel)
    .Field("allowDirectInteraction", &OpenSkillBondUnlocker::allowDirectInteraction);

namespace {

constexpr float kBubbleWidth = 480, kBubbleScale = 0.8f, kBubbleMargin = 24, kBubbleDrop = 86;

SkillDataSO* SourceOf(const SkillBondDataSO* bond, std::size_t index) {
    const std::vector<SkillDataSO*> skills = bond ? bond->GetSourceSkillDatas() : std::vector<SkillDataSO*>();
    return index < skills.size() ? skills[index] : nullptr;
}

Ref<Sprite> IconOf(const SkillDataSO* skill) {
    return skill ? skill->Icon : nullptr;
}

// Left of the window and a little under its top, no larger than the screen has room for.
void HangBeside(Transform& bubble, const RectTransform& window, Transform& canvas) {
    const Rect screen = canvas.MakeRect().LocalRect(), size = bubble.MakeRect().LocalRect();
    const Vector3 corner = canvas.PointToLocal(window.WorldCorners()[1]);
    const float width = std::max(1.0f, size.width), height = std::max(1.0f, size.height);
    const float y =
        Clamp(corner.y - kBubbleDrop, screen.y + kBubbleMargin + 1, screen.y + screen.height - kBubbleMargin);
    const float scale = std::max(0.01f, std::min({kBubbleScale, (screen.width - 2 * kBubbleMargin) / width,
                                                  std::max(1.0f, y - screen.y - kBubbleMargin) / height}));
    const float leftmost = screen.x + kBubbleMargin + scale * width;
    const float x = Clamp(corner.x - kBubbleMargin, leftmost,
                          std::max(leftmost, screen.x + screen.width - kBubbleMargin));
    bubble.SetLocalScale({scale, scale, scale});
    bubble.SetLocalPosition({x, y, 0});
}

}  // namespace

// ---- the bubble

void SkillBondSkillHover::Bind(SkillDataSO* skill) {
    Hide();
    data_ = skill;
    UnlockWindow::ShowPicture(Get<Image>(), IconOf(skill));
    Get<Image>().SetPointerTarget(skill != nullptr);
}

void SkillBondSkillHover::Hide() {
    if (!preview_) return;
    Get<Image>().SetMaterial(originalMaterial_);
    preview_->SetActive(false);
    World().Destroy(*std::exchange(preview_, nullptr));
}

void SkillBondSkillHover::OnUpdate() {
    if (preview_ && !Object().TryGetAbove<ItemUnlockerPanel>()->IsOpen()) Hide();
}

void SkillBondSkillHover::OnPointerEnter(PointerEvent*) {
    const auto* panel = Object().TryGetAbove<ItemUnlockerPanel>();
    if (!data_ || !skillItemTemplate || !panel || !panel->IsOpen() || preview_) return;
    Canvas& root = Object().TryGetAbove<Canvas>()->Root();
    preview_ = &skillItemTemplate->CreateDescriptionPreview(*data_, root.Object());
    Canvas* canvas = preview_->TryGet<Canvas>();
    if (!canvas) canvas = &preview_->Add<Canvas>();
    canvas->SetOverridesSorting(true);
    canvas->SetSortingLayerName("TooltipUI");
    canvas->SetSortingOrder(root.SortingOrder() + 100);
    originalMaterial_ = Get<Image>().Material();
    Get<Image>().SetMaterial(hoverMaterial);

    RectTransform& bubble = preview_->Transform().MakeRect();
    bubble.SetAnchorMin({0.5f, 0.5f});
    bubble.SetAnchorMax({0.5f, 0.5f});
    bubble.SetPivot({1, 1});
    bubble.SetSizeDelta({kBubbleWidth, bubble.LocalRect().height});
    Layouts::RebuildNow(*preview_);
    HangBeside(preview_->Transform(), *panel->TooltipAnchor(), root.Transform());
}

// ---- the list

void SkillBondUnlockerItemList::Initialize() {
    SkillBondList bonds = SkillBondDataCatalog::GetAllSkillBondDatas();
    std::erase_if(bonds, [](const Ref<SkillBondDataSO>& bond) { return !bond || bond->UnlockCost <= 0; });
    std::ranges::sort(bonds, {}, [](const Ref<SkillBondDataSO>& bond) {
        const EItemTag tag = SkillBondAvailability::GetPrimaryRequiredTokenTag(bond.Get());
        return std::pair(ItemTagDisplayOrder::GetIndex(tag == EItemTag::None ? EItemTag::Normal : tag),
                         bond->ID);
    });
    for (const Ref<SkillBondDataSO>& bond : bonds) AddCard(bond->ID);
    onlyLockedSwitch->Bind([this](bool isOn) { SetOnlyLocked(isOn); });
}

void SkillBondUnlockerItemList::SetOnlyLocked(bool showsOnlyLocked) {
    onlyLockedSwitch->SetState(showsOnlyLocked, true, false);
    RefreshAll();
    ScrollToTop();
}

void SkillBondUnlockerItemList::UnlockSelected() {
    const SkillBondDataSO* bond = SkillBondDataCatalog::GetSkillBondData(SelectedId());
    const RunProgressInputs* inputs = SaveManager::ActiveProgressInputs();
    if (!bond || !inputs || SkillBondAvailability::IsUnlocked(bond)) return;
    IdList owned = CopyOf(inputs->UnlockedItems());
    owned.push_back(bond->ID);
    MainProgressData patch;
    patch.Inputs.SetUnlockedItems(std::move(owned));
    // The new balance redraws the list, which must already know that the card unlocks.
    UnlockCard* card = FindCard(bond->ID);
    if (!TryPurchase(bond->UnlockCost, patch, {MainProgressField::UnlockedItems}, card)) return;
    if (SkillManager* skills = SkillManager::TryGetExisting()) skills->RefreshSkillBondState();
    RefreshAll();
    if (onlyLockedSwitch->IsOn()) ScrollToTop();
}

void SkillBondUnlockerItemList::RefreshCard(UnlockCard& card) {
    const SkillBondDataSO* bond = SkillBondDataCatalog::GetSkillBondData(card.Id);
    const bool isLocked = !SkillBondAvailability::IsUnlocked(bond);
    ShowPicture(*card.Icon, IconOf(SourceOf(bond, 0)));
    ShowPicture(card.Object().FindPath("SecondIcon")->Get<Image>(), IconOf(SourceOf(bond, 1)));
    card.NameText->SetText(bond->GetSkillDisplayNames("\n"));
    card.ShowState(isLocked, isLocked ? ToText(bond->UnlockCost) : "");
    card.Object().SetActive(isLocked || !onlyLockedSwitch->IsOn());
}

void SkillBondUnlockerItemList::RefreshDetails() {
    const auto owned = std::ranges::count_if(cards_, [](const Ref<UnlockCard>& card) {
        return SkillBondAvailability::IsUnlocked(SkillBondDataCatalog::GetSkillBondData(card->Id));
    });
    ShowProgress(*unlockedProgressText, owned, std::ssize(cards_));

    const SkillBondDataSO* bond = SkillBondDataCatalog::GetSkillBondData(SelectedId());
    sourceSkill1Image->Bind(SourceOf(bond, 0));
    sourceSkill2Image->Bind(SourceOf(bond, 1));
    // The plus between the two.
    selectedIcon->SetEnabled(bond != nullptr);
    selectedNameText->SetText(bond ? bond->GetSkillDisplayNames(" + ") : "");
    selectedDescriptionText->SetText(bond ? ForDarkGround(bond->GetDescription()) : "");
    if (!bond || SkillBondAvailability::IsUnlocked(bond)) return HideUnlockButton();
    OfferFor(bond->UnlockCost, UiText("ItemUnlocker_Unlock", "确认解锁"));
}

// ---- the opener

bool OpenSkillBondUnlocker::IsFunctionAvailable() {
    return InRunEventPersistence::IsNpcFunctionUnlocked("Mage");
}

bool OpenSkillBondUnlocker::IsPanelOpen() const {
    return panel && panel->IsOpen();
}

bool OpenSkillBondUnlocker::TryOpenPanel() {
    if (GameplayInputGate::IsLocked() || !panel || !IsFunctionAvailable()) return false;
    panel->Open();
    return panel->IsOpen();
}

}  // namespace game
