/*
 * Runs the window that sells towers and genes: one card for each priced record, buttons that
 * filter by tag, and a scrolled list of recipes for the chosen item. Initialize builds the cards
 * first and the filter from their tags. LoadState then copies the owned IDs from the save into a
 * set, which RefreshCard and the progress count consult. RefreshDetails writes the texts and the
 * button on each call, but rebuilds the picture and recipes only when the remembered ID differs
 * from the selected one. Titles, recipe rows and the token note share one vector, so that they are
 * removed together.
 */
#include "meta/unlocks/unlocker_item_list.h"

#include "catalog/black_board/game_black_board.h"
#include "catalog/black_board/unit_texts.h"
#include "core/language/localization_kit.h"
#include "core/logging/game_log.h"
#include "engine/base/format.h"
#include "engine/content/assets.h"
#include "engine/content/instantiate.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/render/sprite.h"
#include "engine/scene/process_hooks.h"
#include "engine/scene/world.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/layout/layout_element.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/button.h"
#include "engine/ui/widgets/scroll_view.h"
#include "field/entities/tower_stat_limits.h"
#include "meta/unlocks/unlocker_item.h"
#include "presentation/audio/audio_manager.h"
#include "save/save_manager.h"
#include "ui/handbook/canvas_grid_unit.h"
#include "ui/hud/hover_info_bubble_panel.h"
#include "ui/tooltips/tooltip_tag_config.h"

namespace game {

Event<bool> UnlockerItemList::OnArchiveStateChanged;

REGISTER_TYPE(UnlockerItemList)
    .Base<UnlockWindow>()
    .Field("unlockedText", &UnlockerItemList::unlockedText)
    .Field("hlImage", &UnlockerItemList::hlImage)
    .Field("tagFilterRoot", &UnlockerItemList::tagFilterRoot)
    .Field("tagButtonTemplate", &UnlockerItemList::tagButtonTemplate)
    .Field("CombList", &UnlockerItemList::CombList)
    .Field("combPrefab", &UnlockerItemList::combPrefab)
    .Field("combOfThreePrefab", &UnlockerItemList::combOfThreePrefab)
    .Field("combTitleTemplate", &UnlockerItemList::combTitleTemplate)
    .Field("tokenNoteTemplate", &UnlockerItemList::tokenNoteTemplate);
// The chosen item is shown through `hlImage` here, and this code never touches `selectedIcon`.
MAY_STAY_EMPTY(UnlockerItemList, "selectedIcon");

namespace {

// The event is static and so belongs to no single list. Without this, listeners added before a
// reset would stay in it.
REGISTER_HOOK(ProcessStage::Reset, "UnlockerItemList",
              [] { UnlockerItemList::OnArchiveStateChanged.Clear(); });

// Any other tag follows in the second row.
constexpr EItemTag HandbookFirstRowTags[] = {
    EItemTag::Normal, EItemTag::Explosive, EItemTag::Poison,  EItemTag::Freeze, EItemTag::Bullet,
    EItemTag::Defend, EItemTag::Wealth,    EItemTag::Coating, EItemTag::Blood,  EItemTag::Heavy};
constexpr EItemTag HandbookSecondRowTags[] = {EItemTag::Nature, EItemTag::Mana, EItemTag::Laser,
                                              EItemTag::Guard};
constexpr float kUnchosenTagAlpha = 0.58f;
constexpr float DetailScrollSensitivity = 50;

// Calls `use` with the record of the tower or gene, when there is one.
template <class Use>
void WithRecord(const std::string& id, Use use) {
    // Find gives a pointer to the stored reference, which may itself be empty, hence the two
    // tests. An ID in both tables would call `use` twice, and where the callback assigns, the
    // gene's value would stay.
    if (const auto* tower = GameBlackBoard::TowersSO.Find(id); tower && *tower) use(**tower);
    if (const auto* gene = GameBlackBoard::GenesSO.Find(id); gene && *gene) use(**gene);
}

bool IsHiddenInCombList(const std::string& id) {
    // An ID with no record leaves this false and so counts as visible.
    bool isHidden = false;
    WithRecord(id, [&](const auto& record) {
        isHidden = static_cast<EItemType>(record.ItemType) == EItemType::DIABLE;
    });
    return isHidden;
}

// The recipes that may be shown in which the item is an ingredient: the first one for each result.
std::vector<const CombinableData*> RecipesUsing(const std::string& id) {
    std::vector<const CombinableData*> found;
    if (!GameBlackBoard::ComboData) return found;
    // Data order decides which recipe stands for a result: if A+B and A+C both give D, asking for
    // A finds just the earlier one. One hidden ingredient or a hidden result drops the whole
    // recipe. The pointers lead into the shared data, so they are for immediate use and not for
    // keeping.
    for (const CombinableData& recipe : GameBlackBoard::ComboData->data)
        if (std::ranges::count(recipe.sourceIDs, id) > 0 && !recipe.targetID.empty() &&
            !IsHiddenInCombList(recipe.targetID) &&
            std::ranges::none_of(recipe.sourceIDs, IsHiddenInCombList) &&
            std::ranges::count(found, recipe.targetID, &CombinableData::targetID) == 0)
            found.push_back(&recipe);
    return found;
}

// The handbook's picture of a tag, else the tooltips'.
Sprite* GetHandbookTagSprite(EItemTag tag) {
    const Ref<SceneObject> handbook = Load<SceneObject>("Prefabs/UI/Handbook/Filters");
    const SceneObject* entry = handbook ? handbook->FindBelow("Tag_" + EnumName(tag)) : nullptr;
    // Once the icon object is found its sprite is the answer, even a null one; the tooltip
    // pictures serve only when the handbook, the entry or the icon is missing.
    if (const SceneObject* icon = entry ? entry->FindChild("Icon") : nullptr)
        return icon->Get<Image>().Sprite();
    const Ref<TooltipTagConfigSO> pictures = Load<TooltipTagConfigSO>("SO/Tooltip/TooltipTagConfigSO");
    return pictures ? pictures->GetTagSprite(tag) : nullptr;
}

// The first tag alone decides where an item is sorted, so the order of tags in a record matters.
EItemTag GetPrimaryTagFromData(const std::vector<EItemTag>& tags) {
    return tags.empty() ? EItemTag::None : tags.front();
}

void SetCombSlot(const SceneObject& row, std::string_view slotName, const std::string& id) {
    // A row without the named child is passed over, which lets one loop over three slots serve
    // both row prefabs.
    if (const SceneObject* slot = row.FindChild(slotName))
        slot->Get<CanvasCombUnitMouseHandler>().SetItem(id, false);
}

}  // namespace

// ---- the list

void UnlockerItemList::OnEnable() {
    // The base goes first in both directions, so listeners of the event are told after the window
    // has done its own part.
    UnlockWindow::OnEnable();
    OnArchiveStateChanged.Raise(true);
}

void UnlockerItemList::OnDisable() {
    UnlockWindow::OnDisable();
    OnArchiveStateChanged.Raise(false);
}

void UnlockerItemList::Initialize() {
    struct Offer {
        std::int32_t tagIndex;
        const EntityDataSO* record;
    };
    std::vector<Offer> offers;
    const auto addAll = [&](const auto& records) {
        // A cost below 1 means that the item is not for sale: it gets no card and is not part of
        // the progress count.
        for (const auto& [id, record] : records)
            if (record && record->UnlockCost >= 1)
                offers.push_back(
                    {ItemTagDisplayOrder::GetIndex(GetPrimaryTagFromData(record->Tags)), record.Get()});
    };
    addAll(GameBlackBoard::TowersSO);
    addAll(GameBlackBoard::GenesSO);
    // Sorted by the place of the primary tag, then by the record's Name, not the translated one:
    // (2, "B") comes before (3, "A"). Full ties keep the order in which they were added, towers
    // before genes. The tie holds references into the offer, so nothing is copied for a
    // comparison.
    std::ranges::stable_sort(offers, {},
                             [](const Offer& offer) { return std::tie(offer.tagIndex, offer.record->Name); });
    for (const Offer& offer : offers) AddCard(offer.record->ID).Get<UnlockerItem>().Initialize(*offer.record);
    // Has to follow the loop above, because it gathers the tags from the finished cards.
    BuildTagFilter();
    CombList->sensitivity = DetailScrollSensitivity;
}

// Without an active save the result is an empty list, so callers need no test of their own.
IdList UnlockerItemList::LoadUnlockedItems() {
    const RunProgressInputs* inputs = SaveManager::ActiveProgressInputs();
    return inputs ? CopyOf(inputs->UnlockedItems()) : IdList();
}

void UnlockerItemList::LoadState() {
    const IdList saved = LoadUnlockedItems();
    // The set is replaced as a whole, so an ID that is no longer in the save counts as locked
    // again. Resetting `shownId_` below makes the next RefreshDetails rebuild the recipes even for
    // the same item.
    unlockedIds_ = {saved.begin(), saved.end()};
    // A token may have been unlocked since.
    shownId_.reset();
}

// Null when no card has the selected ID; the callers handle that as nothing chosen.
const UnlockerItem* UnlockerItemList::SelectedItem() const {
    const UnlockCard* card = FindCard(SelectedId());
    return card ? &card->Get<UnlockerItem>() : nullptr;
}

void UnlockerItemList::UnlockItem() {
    const UnlockerItem* item = SelectedItem();
    if (!item) return;
    // Stops a second payment for an owned item. The test uses the set from LoadState, not the look
    // of the card.
    if (IsItemUnlocked(item->ID)) return GameLog::LogInfo("物品 " + item->ID + " 已解锁");
    TryPurchaseItem(item->ID, item->UnlockCost);
}

void UnlockerItemList::RefreshCard(UnlockCard& card) {
    auto& item = card.Get<UnlockerItem>();
    // Must come before the next line, which reads the flag set here. With `showOnlyLocked_` on, an
    // owned item is hidden even if its tags match.
    item.SetUnlockedState(IsItemUnlocked(item.ID));
    card.Object().SetActive(!(showOnlyLocked_ && item.IsUnlocked()) && MatchesSelectedTags(item));
}

void UnlockerItemList::RefreshDetails() {
    UpdateUnlocked();
    RefreshTagFilterVisuals();
    const UnlockerItem* item = SelectedItem();
    selectedNameText->SetText(item ? item->DisplayName() : NothingLeftText());
    // Nobody should have to pay for a name alone.
    selectedDescriptionText->SetText(item ? UnitTexts::Description(item->ID) : "");
    RefreshSelectedUnlockButton(item);
    // A new balance must not scroll the recipes back, or take a tooltip away.
    if (std::exchange(shownId_, SelectedId()) == SelectedId()) return;
    // The exchange above has already stored the new ID while comparing the old one. Going from "A"
    // to "B" gets here once, and a further refresh with "B" returns early. After LoadState the
    // optional is empty, which equals no ID, so the rebuild runs.
    hlImage->SetItem(SelectedId(), false);
    UpdateCombFormula(SelectedId());
}

void UnlockerItemList::UpdateUnlocked() const {
    // Counts cards rather than saved IDs, so an owned ID that has no card cannot push the first
    // number above the total.
    const auto owned = std::ranges::count_if(
        cards_, [this](const Ref<UnlockCard>& card) { return IsItemUnlocked(card->Id); });
    ShowProgress(*unlockedText, owned, std::ssize(cards_));
}

void UnlockerItemList::RefreshSelectedUnlockButton(const UnlockerItem* item) const {
    // Relies on the flag that RefreshCard stores, so the cards have to be refreshed before the
    // details.
    if (!item || item->IsUnlocked()) return HideUnlockButton();
    OfferFor(item->UnlockCost);
}

// ---- filters

void UnlockerItemList::BuildTagFilter() {
    if (!tagFilterRoot) return;
    // Starts with each tag found on a card, once. The rows then take their tags out of it, and
    // what remains has no arranged place.
    std::set<EItemTag> unarranged;
    for (const Ref<UnlockCard>& card : cards_)
        for (const EItemTag tag : card->Get<UnlockerItem>().Tags)
            if (tag != EItemTag::None) unarranged.insert(tag);
    const auto takePresent = [&](std::span<const EItemTag> row) {
        std::vector<EItemTag> tags;
        for (const EItemTag tag : row)
            if (unarranged.erase(tag) > 0) tags.push_back(tag);
        return tags;
    };
    // The order of these three calls matters, as each takes from what the one before has left. If
    // the cards have Mana, Blood and one tag in neither table, Blood goes to the first row, Mana
    // opens the second, and the leftover follows it. Leftovers come in the order of the enum,
    // since the set is sorted.
    CreateTagFilterRowButtons("TagButtons_Row1", takePresent(HandbookFirstRowTags));
    CreateTagFilterRowButtons("TagButtons_Row2", takePresent(HandbookSecondRowTags));
    CreateTagFilterRowButtons("TagButtons_Row2", {unarranged.begin(), unarranged.end()});
}

void UnlockerItemList::CreateTagFilterRowButtons(std::string_view rowName,
                                                 const std::vector<EItemTag>& tags) {
    // The row is looked up inside the loop, so it has to exist only when there is a tag to put in
    // it.
    for (const EItemTag tag : tags) CreateTagFilterButton(*Ref(tagFilterRoot->FindChild(rowName)), tag);
}

void UnlockerItemList::CreateTagFilterButton(SceneObject& row, EItemTag tag) {
    SceneObject& button = Instantiate(*tagButtonTemplate, row);
    // The name has to be set before the hover trigger takes it as its key below. It also matches
    // the name of the handbook's entry for the tag.
    button.SetName("Tag_" + EnumName(tag));
    if (Sprite* picture = GetHandbookTagSprite(tag)) button.Get<Image>().SetSprite(picture);
    // The tag is captured by value, because the loop variable it came from is gone by the time of
    // a click.
    button.Get<Button>().clicked.listeners.Add(this, [this, tag] { ToggleTagFilter(tag); });
    button.Get<HoverInfoBubbleTrigger>().bubbleContentKey = button.Name();
    tagFilterButtons_[tag] = &button;
}

void UnlockerItemList::RefreshTagFilterVisuals() const {
    for (const auto& [tag, button] : tagFilterButtons_) {
        const bool isChosen = selectedTags_.contains(tag);
        button->Get<Image>().SetColor({1, 1, 1, isChosen ? 1 : kUnchosenTagAlpha});
        button->FindPath("Chosen")->SetActive(isChosen);
    }
}

void UnlockerItemList::ToggleTagFilter(EItemTag tag) {
    // The erase does the switching off and tells the old state: 1 removed means the tag was chosen
    // and now is not, 0 means it was not and is inserted next.
    const bool isChosen = selectedTags_.erase(tag) == 0;
    if (isChosen) selectedTags_.insert(tag);
    Audio::AudioManager::Instance().PlayCheckBoxSFX(isChosen);
    ApplyFilters();
}

bool UnlockerItemList::MatchesSelectedTags(const UnlockerItem& item) const {
    // The test for an empty choice is needed, as any_of over no chosen tags would be false and
    // hide the whole list.
    return selectedTags_.empty() ||
           std::ranges::any_of(item.Tags, [this](EItemTag tag) { return selectedTags_.contains(tag); });
}

// ---- recipes

void UnlockerItemList::DestroyCombFormulas() {
    // The exchange empties the member before the loop, so `combFormulas_` never holds a row that
    // is being destroyed. Each row is switched off first, which takes it out of view whenever the
    // destruction takes effect.
    for (const Ref<SceneObject>& row : std::exchange(combFormulas_, {})) {
        row->SetActive(false);
        World().Destroy(*row);
    }
}

void UnlockerItemList::ClearCombFormula() {
    DestroyCombFormulas();
    // Movement is stopped before the position is reset; a scroll still running could otherwise
    // carry the new content away from its start.
    CombList->StopMovement();
    CombList->Content()->Transform().MakeRect().SetAnchoredPosition({});
}

void UnlockerItemList::UpdateCombFormula(const std::string& id) {
    ClearCombFormula();
    if (id.empty()) return;

    std::vector<std::string> pairs;
    WithRecord(id, [&](const auto& record) { pairs = record.CombFormula; });
    // The record's formula is a flat list read in twos: {A, B, C, D} gives the rows A+B and C+D.
    // The bound `first + 1` skips an odd last entry and also copes with an empty list. A hidden
    // item shows none of its own recipes.
    for (std::size_t first = 0; first + 1 < pairs.size() && !IsHiddenInCombList(id); first += 2) {
        if (IsHiddenInCombList(pairs[first]) || IsHiddenInCombList(pairs[first + 1])) continue;
        // Titles go into the same vector as rows, so this is true only before the first visible
        // pair. The title thus appears once, and not at all when each pair is hidden.
        if (combFormulas_.empty()) CreateCombFormulaTitleLabel("Need_Title");
        CreateCombFormulaItem(std::span(pairs).subspan(first, 2), id);
    }
    const std::vector<const CombinableData*> uses = RecipesUsing(id);
    if (!uses.empty()) CreateCombFormulaTitleLabel("Combine_Title");
    for (const CombinableData* recipe : uses) CreateCombFormulaItem(recipe->sourceIDs, recipe->targetID);
    // Still empty here means that neither part produced anything. The token note has to come after
    // this test, since it joins the same vector and would suppress the message.
    if (combFormulas_.empty()) CreateCombFormulaTitleLabel("NoRelativeCombination");
    WithRecord(id, [this](const auto& record) { TellMissingToken(record.Tags); });
}

// Whoever pays for a thing waits for it in his shops.
void UnlockerItemList::TellMissingToken(const std::vector<EItemTag>& families) {
    const std::string text =
        MissingTokenNote(families, "ItemUnlocker_NeedsToken", "还须解锁{0}，商店才会出售。");
    // An empty text means that there is nothing to tell, and no object is made.
    if (text.empty()) return;
    SceneObject& note = Instantiate(*tokenNoteTemplate, *CombList->Content());
    note.SetName("TokenNote");
    note.MoveToFront();
    Label& label = note.Get<Label>();
    label.SetText(text);
    // The text must be set before it is measured at the label's width. The template's height is
    // the minimum: with a box of 40, a text that needs 62 gives 62, and one that needs 25 stays at
    // 40. The layout element gets the same height, so the row is spaced to match the label.
    const float height = std::max(label.Rect().Size().y, label.PreferredHeight(label.Rect().Size().x));
    label.Rect().SetHeight(height);
    note.Get<LayoutElement>().SetPreferredHeight(height);
    combFormulas_.emplace_back(&note);
}

void UnlockerItemList::CreateCombFormulaTitleLabel(const char* key) {
    SceneObject& title = Instantiate(*combTitleTemplate, *CombList->Content());
    title.SetName(std::string(key) + "_Label");
    LocalizationKit::SetLocalization(&title.Get<Label>(), "UI_Handbook", key);
    // Recording the title here lets DestroyCombFormulas remove it and tells UpdateCombFormula that
    // the list is no longer empty.
    combFormulas_.emplace_back(&title);
}

void UnlockerItemList::CreateCombFormulaItem(std::span<const std::string> sources,
                                             const std::string& target) {
    SceneObject& row =
        Instantiate(*(sources.size() > 2 ? combOfThreePrefab : combPrefab), *CombList->Content());
    // Slots are named from 1, so index 0 fills the child ending in "Source1". For a pair the third
    // pass has no source, and the size test keeps it from reading past the end of the span.
    for (std::size_t slot = 0; slot < 3; ++slot)
        SetCombSlot(row, "CombinationSlot_Sprite_Source" + ToText(slot + 1),
                    slot < sources.size() ? sources[slot] : "");
    SetCombSlot(row, "CombinationSlot_Sprite_Target", target);
    combFormulas_.emplace_back(&row);
}

}  // namespace game
