/*
 * Puts a tooltip card above an item of the build and takes it away again. The pointer handlers
 * decide when: hovering opens it unless the mobile interaction is enabled, and clicks are handed
 * over with Show and Hide as callbacks. Show chooses the text from the entry given by Bind, which
 * therefore has to come first. The card_ reference is both the handle and the sign that a card is
 * open.
 */
#include "ui/settlement/settlement_item_hint.h"

#include "catalog/black_board/unit_texts.h"
#include "catalog/records/skill_data.h"
#include "core/language/localization_kit.h"
#include "engine/base/numbers.h"
#include "engine/registry/register.h"
#include "engine/scene/rect_transform.h"
#include "engine/scene/world.h"
#include "engine/ui/canvas/canvas.h"
#include "engine/ui/canvas/points.h"
#include "engine/ui/layout/layouts.h"
#include "skills/hud/skill_item_ui.h"
#include "skills/skill_data_manager.h"
#include "ui/settlement/damage_source.h"
#include "ui/tooltips/mobile_tooltip_interaction.h"

namespace game {

REGISTER_TYPE(SettlementItemHint).Field("slotTemplate", &SettlementItemHint::slotTemplate);

namespace {

// In canvas units: above the icon, and to the screen's sides.
constexpr float kGap = 12, kMargin = 24;

}  // namespace

void SettlementItemHint::OnPointerEnter(PointerEvent*) {
    if (!MobileTooltipInteraction::Enabled()) Show();
}

// A pinned card stays when the pointer leaves; only an unpinned one goes with it.
void SettlementItemHint::OnPointerExit(PointerEvent*) {
    if (!MobileTooltipInteraction::IsPinned(this)) Hide();
}

void SettlementItemHint::OnPointerClick(PointerEvent* event) {
    MobileTooltipInteraction::HandleClick(
        *this, event, [this] { Show(); }, [this] { Hide(); });
}

// The gesture is cancelled only if it belongs to this item, so another item's card is left alone.
void SettlementItemHint::OnDisable() {
    if (MobileTooltipInteraction::IsPinned(this)) MobileTooltipInteraction::CancelGesture();
    Hide();
}

void SettlementItemHint::Show() {
    Canvas* around = Object().TryGetAbove<Canvas>();
    // An open card blocks a second one, which would replace the only reference to the first.
    if (card_ || !slotTemplate || !around) return;
    Canvas& root = around->Root();
    // The resolved kind goes before the entry's type: in Survivor the carried weapon is a held
    // tower, entered as a weapon but described by the unit texts.
    if (DamageSource::Resolve(entry_.Id).kind == DamageSource::Kind::Tower) {
        card_ = slotTemplate->CreatePreview(UnitTexts::Name(entry_.Id), UnitTexts::Description(entry_.Id),
                                            root.Object());
    } else if (entry_.ItemType == SettlementPanel::WTSItemType::Weapon) {
        card_ = slotTemplate->CreatePreview(LocalizationKit::GetLocalizedText("Weapon", entry_.Id + "_Name"),
                                            LocalizationKit::GetLocalizedText("Weapon", entry_.Id + "_Desc"),
                                            root.Object());
    } else {
        const SkillDataManager* skills = SkillDataManager::TryGetExisting();
        const SkillDataSO* skill = skills ? skills->GetSkillData(entry_.Id) : nullptr;
        // Leaves before card_ is used, as no preview was made for an id without skill data.
        if (!skill) return;
        card_ = slotTemplate->CreateDescriptionPreview(*skill, root.Object(), entry_.Stack);
    }
    // The card gets its own sorting, one step above the root canvas: a root at 10 puts it at 11.
    Canvas& canvas = card_->GetOrAdd<Canvas>();
    canvas.SetOverridesSorting(true);
    canvas.SetSortingLayerName("TooltipUI");
    canvas.SetSortingOrder(root.SortingOrder() + 1);

    RectTransform& card = card_->Transform().MakeRect();
    // Anchored to the middle of the screen with the pivot at its lower edge, so the position below
    // is that of the card's bottom centre.
    card.SetAll({0.5f, 0.5f}, {0.5f, 0.5f}, {0.5f, 0}, {}, card.SizeDelta());
    // The width is read a few lines further on and has to fit the new text by then.
    Layouts::RebuildNow(*card_);
    const RectTransform& screen = root.Transform().MakeRect();
    const Rect icon = BoundsIn(screen, Transform().MakeRect());
    // With a screen 1920 wide and a card of 400, the centre may go 960 - 200 - 24 = 736 to either
    // side. A card too wide for the screen gives 0 and is centred.
    const float most = std::max(0.0f, screen.LocalRect().width / 2 - card.LocalRect().width / 2 - kMargin);
    card.SetAnchoredPosition({Clamp(icon.Center().x, -most, most), icon.YMax() + kGap});
}

// Switched off first, so it is out of sight at once, however soon the destruction follows. The
// exchange empties card_, and the next Show can make a new card.
void SettlementItemHint::Hide() {
    if (!card_) return;
    card_->SetActive(false);
    World().Destroy(*std::exchange(card_, nullptr));
}

}  // namespace game
