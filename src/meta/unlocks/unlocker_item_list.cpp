#include "meta/unlocks/unlocker_item_list.h"

#include "catalog/black_board/game_black_board.h"
#include "core/helpers/game_utils.h"
#include "core/language/localization_kit.h"
#include "core/logging/game_log.h"
#include "engine/base/format.h"
#include "engine/content/assets.h"
#include "engine/content/instantiate.h"
#include "engine/registry/register.h"
#include "engine/render/sprite.h"
#include "engine/scene/process_hooks.h"
#include "engine/scene/world.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/button.h"
#include "engine/ui/widgets/scroll_view.h"
#include "field/entities/tower_stat_limits.h"
#include "presentation/audio/audio_manager.h"
#include "save/save_manager.h"
#include "ui/recipe_help/recipe_help_parts.h"
#include "ui/tooltips/tooltip_tag_config.h"

namespace game {

Event<bool> UnlockerItemList::OnArchiveStateChanged;

REGISTER_TYPE(UnlockItemPicture)
    .Field("cellSize", &UnlockItemPicture::cellSize)
    .Field("maximumSize", &UnlockItemPicture::maximumSize);

REGISTER_TYPE(UnlockerItemList)
    .Base<UnlockWindow>()
    .Field("unlockedText", &UnlockerItemList::unlockedText)
    .Field("onlyLockedSwitch", &UnlockerItemList::onlyLockedSwitch)
    .Field("tagFilterRoot", &UnlockerItemList::tagFilterRoot)
    .Field("tagButtonTemplate", &UnlockerItemList::tagButtonTemplate)
    .Field("CombList", &UnlockerItemList::CombList)
    .Field("combTemplate", &UnlockerItemList::combTemplate)
    .Field("combTitleTemplate", &UnlockerItemList::combTitleTemplate);

namespace {

const ProcessHook reset(ProcessStage::Reset, "UnlockerItemList",
                        [] { UnlockerItemList::OnArchiveStateChanged.Clear(); });

// As the handbook has them. Any other tag follows.
constexpr EItemTag kFilterOrder[] = {
    EItemTag::Normal, EItemTag::Explosive, EItemTag::Poison,  EItemTag::Freeze, EItemTag::Bullet,
    EItemTag::Defend, EItemTag::Wealth,    EItemTag::Coating, EItemTag::Blood,  EItemTag::Heavy,
    EItemTag::Nature, EItemTag::Mana,      EItemTag::Laser,   EItemTag::Guard};
constexpr float kUnchosenTagAlpha = 0.58f;

// Calls `use` with the record of the tower or gene, when there is one.
template <class Use>
void WithRecord(const std::string& id, Use use) {
    if (const auto* tower = GameBlackBoard::TowersSO.Find(id); tower && *tower) use(**tower);
    if (const auto* gene = GameBlackBoard::GenesSO.Find(id); gene && *gene) use(**gene);
}

bool IsHiddenInCombList(const std::string& id) {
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
    for (const CombinableData& recipe : GameBlackBoard::ComboData->data)
        if (std::ranges::count(recipe.sourceIDs, id) > 0 && !recipe.targetID.empty() &&
            !IsHiddenInCombList(recipe.targetID) &&
            std::ranges::none_of(recipe.sourceIDs, IsHiddenInCombList) &&
            std::ranges::count(found, recipe.targetID, &CombinableData::targetID) == 0)
            found.push_back(&recipe);
    return found;
}

std::string NameOf(const std::string& id, const std::string& fallback) {
    return LocalizationKit::GetLocalizedTextOrFallback(id.starts_with("T_") ? "Tower" : "Prop", id + "_Name",
                                                       fallback);
}

}  // namespace

// ---- a picture

void UnlockItemPicture::Show(const std::string& id) {
    id_ = id;
    float size = cellSize;
    WithRecord(id, [&](const auto& record) {
        const auto [columns, rows] = GameUtils::GetShapeSize(record.Shape);
        size = std::min(
            {size, maximumSize.x / static_cast<float>(columns), maximumSize.y / static_cast<float>(rows)});
    });
    recipe_help::ShowItemPicture(Get<Image>(), id, size);
}

void UnlockItemPicture::OnPointerEnter(PointerEvent*) {
    recipe_help::ShowItemTooltip(id_, Object());
}

void UnlockItemPicture::OnPointerExit(PointerEvent*) {
    recipe_help::HideItemTooltip();
}

// ---- the list

void UnlockerItemList::OnEnable() {
    UnlockWindow::OnEnable();
    OnArchiveStateChanged.Raise(true);
}

void UnlockerItemList::OnDisable() {
    UnlockWindow::OnDisable();
    OnArchiveStateChanged.Raise(false);
}

void UnlockerItemList::Initialize() {
    const auto addAll = [this](const auto& records) {
        for (const auto& [id, record] : records)
            if (record && record->UnlockCost >= 1)
                items_.push_back({id, record->Name, record->Tags, record->UnlockCost});
    };
    addAll(GameBlackBoard::TowersSO);
    addAll(GameBlackBoard::GenesSO);
    std::ranges::stable_sort(items_, {}, [](const Item& item) {
        return std::pair(
            ItemTagDisplayOrder::GetIndex(item.tags.empty() ? EItemTag::None : item.tags.front()), item.name);
    });
    for (const Item& item : items_) AddCard(item.id).Icon->Get<UnlockItemPicture>().Show(item.id);
    BuildTagFilter();
    showOnlyLocked_ = onlyLockedSwitch->IsOn();
    onlyLockedSwitch->Bind([this](bool isOn) { SetOnlyLocked(isOn); });
}

IdList UnlockerItemList::LoadUnlockedItems() {
    const RunProgressInputs* inputs = SaveManager::ActiveProgressInputs();
    return inputs ? CopyOf(inputs->UnlockedItems()) : IdList();
}

void UnlockerItemList::LoadState() {
    const IdList saved = LoadUnlockedItems();
    unlockedIds_ = {saved.begin(), saved.end()};
}

const UnlockerItemList::Item* UnlockerItemList::FindItem(std::string_view id) const {
    const auto found = std::ranges::find(items_, id, &Item::id);
    return found != items_.end() ? &*found : nullptr;
}

void UnlockerItemList::UnlockItem() {
    const Item* item = FindItem(SelectedId());
    if (!item) return;
    if (IsItemUnlocked(item->id)) return GameLog::LogInfo("物品 " + item->id + " 已解锁");
    IdList owned = LoadUnlockedItems();
    owned.push_back(item->id);
    MainProgressData patch;
    patch.Inputs.SetUnlockedItems(std::move(owned));
    if (!TryPurchase(item->unlockCost, patch, {MainProgressField::UnlockedItems})) return;
    CelebratePurchase();
    RefreshUnlockStatesFromSave();
    if (showOnlyLocked_) ScrollToTop();
}

void UnlockerItemList::RefreshCard(UnlockCard& card) {
    const Item& item = *FindItem(card.Id);
    const bool isUnlocked = IsItemUnlocked(item.id);
    card.NameText->SetText(NameOf(item.id, item.name));
    card.ShowState(!isUnlocked, isUnlocked ? "" : ToText(item.unlockCost));
    card.Object().SetActive(!(showOnlyLocked_ && isUnlocked) && MatchesSelectedTags(item));
}

void UnlockerItemList::RefreshDetails() {
    const auto owned =
        std::ranges::count_if(items_, [this](const Item& item) { return IsItemUnlocked(item.id); });
    ShowProgress(*unlockedText, owned, std::ssize(items_));
    for (const auto& [tag, button] : tagFilterButtons_) {
        const bool isChosen = selectedTags_.contains(tag);
        button->Get<Image>().SetColor({1, 1, 1, isChosen ? 1 : kUnchosenTagAlpha});
        button->FindPath("Chosen")->SetActive(isChosen);
    }

    const Item* item = FindItem(SelectedId());
    selectedIcon->Get<UnlockItemPicture>().Show(SelectedId());
    selectedNameText->SetText(item ? NameOf(item->id, item->name) : "");
    UpdateCombFormula(SelectedId());
    if (!item || IsItemUnlocked(item->id)) return HideUnlockButton();
    OfferFor(item->unlockCost, UiText("ItemUnlocker_Unlock", "确认解锁"));
}

// ---- filters

void UnlockerItemList::BuildTagFilter() {
    std::set<EItemTag> present;
    for (const Item& item : items_) present.insert(item.tags.begin(), item.tags.end());
    present.erase(EItemTag::None);
    std::vector<EItemTag> tags(present.begin(), present.end());
    std::ranges::stable_sort(tags, {}, [](EItemTag tag) { return std::ranges::find(kFilterOrder, tag); });

    const Ref<TooltipTagConfigSO> pictures = Load<TooltipTagConfigSO>("SO/Tooltip/TooltipTagConfigSO");
    for (const EItemTag tag : tags) {
        SceneObject& button = Instantiate(*tagButtonTemplate, *tagFilterRoot);
        button.SetName("Tag_" + EnumName(tag));
        if (Sprite* picture = pictures ? pictures->GetTagSprite(tag) : nullptr)
            button.Get<Image>().SetSprite(picture);
        button.Get<Button>().clicked.listeners.Add(this, [this, tag] { ToggleTagFilter(tag); });
        tagFilterButtons_[tag] = &button;
    }
}

void UnlockerItemList::ToggleTagFilter(EItemTag tag) {
    const bool isChosen = selectedTags_.erase(tag) == 0;
    if (isChosen) selectedTags_.insert(tag);
    Audio::AudioManager::Instance().PlayCheckBoxSFX(isChosen);
    ApplyFilters();
}

void UnlockerItemList::SetOnlyLocked(bool showsOnlyLocked) {
    showOnlyLocked_ = showsOnlyLocked;
    onlyLockedSwitch->SetState(showsOnlyLocked, true, false);
    ApplyFilters();
}

void UnlockerItemList::ApplyFilters() {
    RefreshAll();
    ScrollToTop();
}

bool UnlockerItemList::MatchesSelectedTags(const Item& item) const {
    return selectedTags_.empty() ||
           std::ranges::any_of(item.tags, [this](EItemTag tag) { return selectedTags_.contains(tag); });
}

// ---- recipes

std::vector<std::string> UnlockerItemList::GetCombTargets(const std::string& id) {
    std::vector<std::string> targets;
    for (const CombinableData* recipe : RecipesUsing(id)) targets.push_back(recipe->targetID);
    return targets;
}

void UnlockerItemList::UpdateCombFormula(const std::string& id) {
    if (std::exchange(combFormulaId_, id) == id) return;
    for (const Ref<SceneObject>& row : std::exchange(combFormulas_, {})) {
        row->SetActive(false);
        World().Destroy(*row);
    }
    CombList->StopMovement();
    CombList->Content()->Transform().MakeRect().SetAnchoredPosition({});
    if (id.empty()) return;

    std::vector<std::string> pairs;
    WithRecord(id, [&](const auto& record) { pairs = record.CombFormula; });
    for (std::size_t first = 0; first + 1 < pairs.size() && !IsHiddenInCombList(id); first += 2) {
        if (IsHiddenInCombList(pairs[first]) || IsHiddenInCombList(pairs[first + 1])) continue;
        if (combFormulas_.empty()) CreateCombFormulaTitleLabel("Need_Title");
        CreateCombFormulaItem(pairs[first], pairs[first + 1], id);
    }
    const std::vector<const CombinableData*> uses = RecipesUsing(id);
    if (!uses.empty()) CreateCombFormulaTitleLabel("Combine_Title");
    for (const CombinableData* recipe : uses)
        CreateCombFormulaItem(recipe->sourceIDs[0], recipe->sourceIDs.size() > 1 ? recipe->sourceIDs[1] : "",
                              recipe->targetID);
    if (combFormulas_.empty()) CreateCombFormulaTitleLabel("NoRelativeCombination");
}

void UnlockerItemList::CreateCombFormulaTitleLabel(const char* key) {
    SceneObject& title = Instantiate(*combTitleTemplate, *CombList->Content());
    title.SetName(std::string(key) + "_Label");
    LocalizationKit::SetLocalization(&title.Get<Label>(), "UI_Handbook", key);
    combFormulas_.emplace_back(&title);
}

void UnlockerItemList::CreateCombFormulaItem(const std::string& first, const std::string& second,
                                             const std::string& target) {
    SceneObject& row = Instantiate(*combTemplate, *CombList->Content());
    row.FindPath("CombinationSlot_Sprite_Source1")->Get<UnlockItemPicture>().Show(first);
    row.FindPath("CombinationSlot_Sprite_Source2")->Get<UnlockItemPicture>().Show(second);
    row.FindPath("CombinationSlot_Sprite_Target")->Get<UnlockItemPicture>().Show(target);
    combFormulas_.emplace_back(&row);
}

}  // namespace game
