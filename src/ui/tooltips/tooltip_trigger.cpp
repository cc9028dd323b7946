/*
 * Decides when the pointer opens or closes a tooltip, and gathers what the tooltip says. Pointer
 * events end in ShowTooltip, which refreshes the trigger's record and then hands the trigger to
 * TooltipManager, or in HideTooltip. With mobile interaction on, entering and hovering do nothing
 * and clicks take over. Units on the field fill the record from their content and then their live
 * state, while shop and storage items look their content up by id.
 */
#include "ui/tooltips/tooltip_trigger.h"

#include "catalog/black_board/game_black_board.h"
#include "catalog/records/gene_data.h"
#include "catalog/records/obstacle_data.h"
#include "catalog/records/tower_data.h"
#include "combat/content/obstacles/coating_configuration.h"
#include "combat/statuses/gameplay_tooltip_service.h"
#include "combat/unit_state/state/unit_state.h"
#include "economy/shop_item.h"
#include "economy/storage_box_item.h"
#include "engine/registry/register.h"
#include "field/entities/gene_base.h"
#include "field/entities/obstacle_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit_place_holder.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "field/grid/input/mouse_input_manager.h"
#include "field/grid/input/overlay_mouse_input_manager.h"
#include "mechanics/links/link_manager.h"
#include "skills/skill_manager.h"
#include "ui/tooltips/mobile_tooltip_interaction.h"
#include "ui/tooltips/tooltip_buff_badges.h"
#include "ui/tooltips/tooltip_manager.h"

namespace game {

REGISTER_TYPE(TowerTooltipTrigger);
REGISTER_TYPE(GeneTooltipTrigger);
REGISTER_TYPE(ObstacleTooltipTrigger);
REGISTER_TYPE(ShopItemTrigger);
REGISTER_TYPE(StorageBoxItemTrigger);

namespace {

TooltipBuffBadgeUtility::TokenTags OwnedTokenTags() {
    // Null both without a manager and in a run without tokens, so the badge code has one case to
    // handle.
    const TooltipManager* manager = TooltipManager::TryGetExisting();
    return manager ? manager->OwnedTokenTags() : nullptr;
}

// The one tag that a stored item will have on the field in place of its own.
std::optional<EItemTag> OverridingTagOf(const StorageBoxItem& item) {
    const std::optional<EItemTag> tag = CoatingRuntimeConfiguration::CreateDefault(item.CoatingID()).onlyTag;
    const SkillManager* skills = SkillManager::TryGetExisting();
    // The skill spares an item from a coating that forces Normal and from no other. A spared item
    // is not finished: it goes on to the universal check below.
    const bool isSpared = tag == EItemTag::Normal && skills && skills->IsCoatingDiamondTagOverrideDisabled();
    if (tag && !isSpared) return tag;
    const bool isUniversal = item.UnitState() && item.UnitState()->MetaUniversalTag();
    return isUniversal ? std::optional(EItemTag::AllPowerful) : std::nullopt;
}

}  // namespace

bool TooltipTrigger::CanRefreshTooltipWhileHovering() {
    const MouseInputManager* input = MouseInputManager::TryGetExisting();
    return GameplayInputGate::CanHandleGameplayHover() && input && input->DragUnitInputEnabled();
}

bool TooltipTrigger::CanShowTooltipByHover() {
    // A window that closes, as that of the skills, would give way to a tooltip that nobody has asked for.
    const OverlayMouseInputManager* pointer = OverlayMouseInputManager::TryGetExisting();
    if (pointer && pointer->IsMouseAtRest() && !MobileTooltipInteraction::Enabled()) return false;
    // The product of a combination passes under the pointer before it lies there or is in the hand.
    const GridUnitPlaceHolder* hand = GridUnitPlaceHolder::TryGetExisting();
    // The order matters: CanRefreshTooltipWhileHovering is true only if the mouse manager exists,
    // which is why the manager can then be used without a test.
    return CanRefreshTooltipWhileHovering() && MouseInputManager::TryGetExisting()->TooltipInputEnabled() &&
           !(hand && hand->IsProductOnItsWay());
}

bool TooltipTrigger::SupportsClickToFollow() const {
    return MobileTooltipInteraction::Enabled();
}

void TooltipTrigger::OnOverlayMouseEnter() {
    if (!MobileTooltipInteraction::Enabled() && CanShowTooltipByHover()) ShowTooltip();
}

void TooltipTrigger::OnOverlayMouseOver() {
    if (MobileTooltipInteraction::Enabled()) return;
    const TooltipManager* manager = TooltipManager::TryGetExisting();
    // Checked anew while the pointer stays, since a drag can begin or end without an enter or
    // exit. The tooltip is also shown again when another trigger has taken over the manager. If it
    // is already this trigger's, nothing is refilled here.
    if (!CanShowTooltipByHover()) {
        if (isDisplayerActive_) HideTooltip();
    } else if (!isDisplayerActive_ || (manager && manager->CurrentTooltipTrigger() != this)) {
        ShowTooltip();
    }
}

void TooltipTrigger::OnOverlayMouseExit() {
    // A pinned tooltip outlasts the pointer's leaving.
    if (!MobileTooltipInteraction::IsPinned(this)) HideTooltip();
}

void TooltipTrigger::OnOverlayMouseClick() {
    if (CanShowTooltipByHover())
        MobileTooltipInteraction::HandleClick(
            *this, nullptr, [this] { ShowTooltip(); }, [this] { HideTooltip(); });
}

void TooltipTrigger::ShowTooltip() {
    isDisplayerActive_ = true;
    // The record has to be filled before Show, which displays it.
    RefreshTooltipData();
    if (TooltipManager* manager = TooltipManager::TryGetExisting()) manager->Show(*this);
}

void TooltipTrigger::HideTooltip() {
    isDisplayerActive_ = false;
    if (TooltipManager* manager = TooltipManager::TryGetExisting()) manager->Hide(this);
}

// Gives null for an empty or unknown id, and for content that is neither a tower nor a gene.
// Otherwise the pointer leads to the trigger's own record, which callers change in place and must
// not free.
IUnitTooltipData* TooltipTrigger::FillFromContent(const std::string& id) {
    const GameBlackBoard* content = GameBlackBoard::TryGetExisting();
    const Ref<EntityDataSO> data = content && !id.empty() ? content->GetEntityData(id) : nullptr;
    if (const auto* tower = data.As<TowerDataSO>()) {
        Record<TowerTooltipData>().Fill(*tower);
        return &Record<TowerTooltipData>();
    }
    if (const auto* gene = data.As<GeneDataSO>()) {
        Record<GeneTooltipData>().Fill(*gene);
        return &Record<GeneTooltipData>();
    }
    return nullptr;
}

void TowerTooltipTrigger::SetTooltipData() {
    auto* tower = TryGet<TowerBase>();
    // Without a unit or its content the record is left untouched.
    if (!tower || !tower->Data()) return;
    auto& record = Record<TowerTooltipData>();
    // Fill lays down the values of the content, and the lines after it put the unit's present
    // state on top. It must stay first, or it could overwrite them.
    record.Fill(*tower->Data());
    record.MechTagEffectState = LinkManager::GetTagEffectState(tower, 0);
    record.MechTagEffectState2 = LinkManager::GetTagEffectState(tower, 1);
    record.SetLiveFigures(tower->UnitState());
    if (tower->Tooltip())
        record.SetDamageOfNextShot(tower->Tooltip()->ReadGameplayTooltip(&tower->Object()).Damage);
    // Tags and rarity come from this tower and not from its content, as they may differ on the
    // field.
    record.Tags = tower->Tags();
    record.Rarity = static_cast<std::int32_t>(tower->Rarity());
    TooltipBuffBadgeUtility::BuildForTower(tower, OwnedTokenTags(), record.BuffBadges);
}

void GeneTooltipTrigger::SetTooltipData() {
    auto* gene = TryGet<GeneBase>();
    if (!gene || !gene->Data()) return;
    auto& record = Record<GeneTooltipData>();
    record.Fill(*gene->Data());
    record.SetLiveFigures(gene->UnitState());
    // Replaces the content's tags with those the gene has now, so it must follow Fill.
    record.Tags = gene->Tags();
    TooltipBuffBadgeUtility::BuildForGene(gene, OwnedTokenTags(), record.BuffBadges);
}

void ObstacleTooltipTrigger::SetTooltipData() {
    const auto* obstacle = TryGet<ObstacleBase>();
    if (!obstacle || !obstacle->Data()) return;
    auto& record = Record<ObstacleTooltipData>();
    record.Fill(*obstacle->Data());
    // Obstacles take live figures, but no tags or badges are set here.
    record.SetLiveFigures(obstacle->UnitState());
}

void ShopItemTrigger::SetTooltipData() {
    const auto* offer = TryGet<ShopItem>();
    // An offer has no unit state to pass, unlike a stored item, so its figures are set without
    // one.
    if (IUnitTooltipData* record = offer ? FillFromContent(offer->ID()) : nullptr)
        record->SetFiguresOnBoard();
}

void StorageBoxItemTrigger::SetTooltipData() {
    const auto* item = TryGet<StorageBoxItem>();
    IUnitTooltipData* record = item ? FillFromContent(item->ID()) : nullptr;
    if (!record) return;
    record->SetFiguresOnBoard(item->UnitState());
    // Replaces the whole list, so it has to come after the content's tags are filled in. A
    // universal item tagged Poison and Heavy, with a coating that forces no tag, shows AllPowerful
    // alone.
    if (const std::optional<EItemTag> tag = OverridingTagOf(*item)) record->Tags = {*tag};
}

}  // namespace game
