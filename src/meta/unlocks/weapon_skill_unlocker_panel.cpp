/*
 * Sells weapon skills level by level. Initialize makes a card for each skill that may be shown,
 * and LoadState merges two lists of the save into one map from skill ID to level, where a missing
 * ID means level 0. Cards, details and button derive their state from that map and the catalog. A
 * purchase does not edit the map: it hands a patch of the save to TryPurchase, informs the running
 * game, and then has the window refreshed from the save.
 */
#include "meta/unlocks/weapon_skill_unlocker_panel.h"

#include "catalog/records/weapon_data.h"
#include "engine/base/format.h"
#include "engine/content/assets.h"
#include "engine/registry/register.h"
#include "engine/render/sprite.h"
#include "engine/scene/world.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/text/label.h"
#include "meta/meta_progress_runtime.h"
#include "meta/unlocks/collection_unlock_panel.h"
#include "player/weapon_manager.h"
#include "player/weapon_skill_data.h"
#include "player/weapon_skill_data_catalog.h"
#include "save/save_manager.h"

namespace game {

REGISTER_TYPE(WeaponSkillUnlockerPanel::WeaponIconBinding)
    .Field("WeaponId", &WeaponSkillUnlockerPanel::WeaponIconBinding::WeaponId)
    .Field("Icon", &WeaponSkillUnlockerPanel::WeaponIconBinding::Icon);
REGISTER_TYPE(WeaponSkillUnlockerPanel)
    .Base<UnlockWindow>()
    .Field("progressText", &WeaponSkillUnlockerPanel::progressText)
    .Field("selectedLevelText", &WeaponSkillUnlockerPanel::selectedLevelText)
    .Field("selectedEffectTitleText", &WeaponSkillUnlockerPanel::selectedEffectTitleText)
    .Field("selectedWeaponIcon", &WeaponSkillUnlockerPanel::selectedWeaponIcon)
    .Field("actionCostText", &WeaponSkillUnlockerPanel::actionCostText)
    .Field("actionCostIcon", &WeaponSkillUnlockerPanel::actionCostIcon)
    .Field("weaponIcons", &WeaponSkillUnlockerPanel::weaponIcons);

namespace {

constexpr std::int32_t kMaxLevel = WeaponSkillDataSO::MaxLevel;

// Returns a copy, with a missing list turned into an empty one, so that WithLevel can edit it
// without touching the save.
std::vector<MetaProgressLevelSaveEntry> LevelsOf(const RunProgressInputs& inputs) {
    const auto* levels = inputs.MetaProgressLevels();
    return levels ? *levels : std::vector<MetaProgressLevelSaveEntry>();
}

// The save's three lists with this skill at `level` and switched on. The upgrades in them stay as they are.
MainProgressData WithLevel(const RunProgressInputs& saved, const std::string& id, std::int32_t level) {
    IdList unlocked = CopyOf(saved.UnlockedMetaProgress()), disabled = CopyOf(saved.DisabledMetaProgress());
    std::vector<MetaProgressLevelSaveEntry> levels = LevelsOf(saved);
    if (std::ranges::find(unlocked, id) == unlocked.end()) unlocked.push_back(id);
    std::erase(disabled, id);
    // Removes each entry with this ID, duplicates too, before adding the new one, so exactly one
    // level remains for the skill. Entries of other IDs keep their values and order.
    std::erase_if(levels, [&](const MetaProgressLevelSaveEntry& entry) { return entry.ID == id; });
    levels.push_back({id, level});

    MainProgressData patch;
    // Whole lists are set, not differences, which is why they had to start as copies of the saved
    // ones. UnlockSelected names the same three fields to TryPurchase; a list added here has to be
    // added there.
    patch.Inputs.SetUnlockedMetaProgress(std::move(unlocked));
    patch.Inputs.SetMetaProgressLevels(std::move(levels));
    patch.Inputs.SetDisabledMetaProgress(std::move(disabled));
    return patch;
}

std::string DescriptionOf(const WeaponSkillDataSO& skill, std::int32_t level) {
    // An owned skill below the maximum shows what the next level changes: at level 1 it describes
    // the step from 1 to 2. Level 0 falls through to the full text for level 1, since max(1, 0) is
    // 1, and the maximum gets its own full text with the exclusive part for that level.
    if (level > 0 && level < kMaxLevel) return skill.GetUpgradeDescription(level, level + 1);
    return skill.GetDescription(std::max(1, level), true) + "\n\n" +
           skill.GetWeaponExclusiveDescription(level >= kMaxLevel);
}

}  // namespace

// Also rejects null, which the sort in Initialize depends on.
bool WeaponSkillUnlockerPanel::ShouldDisplaySkill(const WeaponSkillDataSO* data) {
    return data && data->ID != "S_PocketDimension" && data->ID != "S_TransmutePod";
}

void WeaponSkillUnlockerPanel::Initialize() {
    std::vector<Ref<WeaponSkillDataSO>> skills = WeaponSkillDataCatalog::GetAllSkillData();
    // Has to run before the sort, whose projection reads through each reference and would fail on
    // an empty one.
    std::erase_if(skills,
                  [](const Ref<WeaponSkillDataSO>& skill) { return !ShouldDisplaySkill(skill.Get()); });
    // Orders by the weapon's place in the collection and then by skill ID, so skills of the same
    // weapon stand together.
    std::ranges::sort(skills, {}, [](const Ref<WeaponSkillDataSO>& skill) {
        return std::pair(CollectionUnlockPanel::GetDisplayOrder(
                             CollectionUnlockPanel::CollectionMode::CharacterWeapon, skill->WeaponID),
                         skill->ID);
    });
    for (const Ref<WeaponSkillDataSO>& skill : skills)
        AddCard(skill->ID).Icon->SetSprite(skill->GetDisplayIcon());
}

void WeaponSkillUnlockerPanel::LoadState() {
    // Cleared before the early return, so that without an active save no levels of an earlier one
    // remain.
    unlockedLevels_.clear();
    const MainProgressData* saved = SaveManager::ActiveMainProgress();
    if (!saved) return;
    // Entries of level 0 or less are ignored, and higher ones are cut to the maximum, which keeps
    // the values in the map between 1 and `kMaxLevel`.
    for (const MetaProgressLevelSaveEntry& entry : LevelsOf(saved->Inputs))
        if (entry.Level > 0) unlockedLevels_[entry.ID] = std::min(entry.Level, kMaxLevel);
    // Must follow the levels, because try_emplace leaves an existing value alone. With a level
    // entry {A, 2} and the unlocked IDs A and B, A stays at 2 and B gets 1.
    for (const std::string& id : CopyOf(saved->Inputs.UnlockedMetaProgress()))
        unlockedLevels_.try_emplace(id, 1);
}

std::int32_t WeaponSkillUnlockerPanel::GetSavedLevel(const std::string& id) const {
    const auto found = unlockedLevels_.find(id);
    return found != unlockedLevels_.end() ? found->second : 0;
}

void WeaponSkillUnlockerPanel::UnlockSelected() {
    const WeaponSkillDataSO* skill = SelectedData();
    const MainProgressData* saved = SaveManager::ActiveMainProgress();
    const std::int32_t level = GetSavedLevel(SelectedId());
    // The maximum is tested before a price is asked for, as there is no next level to price.
    if (!skill || !saved || level >= kMaxLevel) return;
    // The price is looked up with the current level while the patch holds the one after it: a
    // first purchase pays the price for level 0 and stores 1. If the purchase fails, nothing below
    // runs.
    if (!TryPurchase(WeaponSkillProgression::GetCostForNextLevel(skill, level),
                     WithLevel(saved->Inputs, skill->ID, level + 1),
                     {MainProgressField::UnlockedMetaProgress, MainProgressField::MetaProgressLevels,
                      MainProgressField::DisabledMetaProgress}))
        return;
    // The new level is in the save by now, so the running game can take it over. Either object may
    // be absent, and is then skipped.
    if (auto* runtime = World().FindFirst<MetaProgressRuntime>(true)) runtime->ReloadUnlockedIds();
    if (WeaponManager* weapons = WeaponManager::TryGetExisting()) weapons->RefreshWeaponSkillLevel();
    CelebratePurchase();
    RefreshUnlockStatesFromSave();
}

void WeaponSkillUnlockerPanel::RefreshCard(UnlockCard& card) {
    // The result is used without a test: card IDs come from the catalog in Initialize and must
    // still be found there.
    const WeaponSkillDataSO* skill = WeaponSkillDataCatalog::GetSkillData(card.Id);
    const std::int32_t level = GetSavedLevel(card.Id);
    card.NameText->SetText(skill->GetLocalizedName());
    card.RefreshLevelVisual(level, kMaxLevel);
    // Locked means level 0 only. An owned skill below the maximum still shows a price, that of its
    // next upgrade.
    card.ShowState(level == 0, level < kMaxLevel
                                   ? ToText(WeaponSkillProgression::GetCostForNextLevel(skill, level))
                                   : "");
}

const WeaponSkillDataSO* WeaponSkillUnlockerPanel::SelectedData() const {
    return WeaponSkillDataCatalog::GetSkillData(SelectedId());
}

void WeaponSkillUnlockerPanel::RefreshDetails() {
    RefreshProgress();
    RefreshSelection();
    RefreshUnlockButton();
}

void WeaponSkillUnlockerPanel::RefreshProgress() const {
    // A skill counts as owned from level 1 on, so upgrades do not change this number.
    const auto owned = std::ranges::count_if(
        cards_, [this](const Ref<UnlockCard>& card) { return GetSavedLevel(card->Id) > 0; });
    ShowProgress(*progressText, owned, std::ssize(cards_));
}

Ref<Sprite> WeaponSkillUnlockerPanel::WeaponIconOf(const std::string& weaponId) const {
    // Without an ID there is neither a binding to search for nor a complete asset path.
    if (weaponId.empty()) return nullptr;
    const auto bound = std::ranges::find(weaponIcons, weaponId, &WeaponIconBinding::WeaponId);
    // A binding wins over the weapon's own record, even if its icon is empty; the asset is loaded
    // only for weapons without a binding.
    if (bound != weaponIcons.end()) return bound->Icon;
    const Ref<WeaponDataSO> weapon = Load<WeaponDataSO>("SO/Weapons/" + weaponId);
    return weapon ? weapon->UISprite : nullptr;
}

void WeaponSkillUnlockerPanel::RefreshSelection() const {
    const WeaponSkillDataSO* skill = SelectedData();
    ShowPicture(*selectedIcon, skill ? skill->GetDisplayIcon() : nullptr);
    ShowPicture(*selectedWeaponIcon, skill ? WeaponIconOf(skill->WeaponID) : nullptr);
    if (!skill) {
        selectedNameText->SetText(GetUiText("MetaProgress_Empty", "暂无武器专属技能"));
        // Clears the other texts too, or those of the skill chosen before would remain. The code
        // after this block may then use `skill` freely.
        for (const Ref<Label>& text : {selectedLevelText, selectedEffectTitleText, selectedDescriptionText})
            text->SetText("");
        return;
    }
    const std::int32_t level = GetSavedLevel(skill->ID);
    selectedNameText->SetText(skill->GetLocalizedName());
    // The level goes into the translated pattern and the maximum is appended outside it, so level
    // 1 with the given fallback reads "等级 1/" followed by the maximum.
    selectedLevelText->SetText(Format(GetUiText("MetaProgress_Level", "等级 {0}"), level) + "/" +
                               ToText(kMaxLevel));
    selectedEffectTitleText->SetText(EffectTitle(level, kMaxLevel));
    selectedDescriptionText->SetText(ForDarkGround(DescriptionOf(*skill, level)));
}

void WeaponSkillUnlockerPanel::RefreshUnlockButton() const {
    const WeaponSkillDataSO* skill = SelectedData();
    const std::int32_t level = GetSavedLevel(SelectedId());
    // One condition drives the price, its icon and the button, so they appear and vanish together.
    // It is false with no skill chosen and at the maximum, and the cost is then not looked up.
    const bool isOnSale = skill && level < kMaxLevel;
    const std::int32_t cost = isOnSale ? WeaponSkillProgression::GetCostForNextLevel(skill, level) : 0;
    actionCostText->SetText(isOnSale ? ToText(cost) : "");
    actionCostIcon->Object().SetActive(isOnSale);
    isOnSale ? OfferFor(cost, level) : HideUnlockButton();
}

}  // namespace game
