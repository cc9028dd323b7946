/*
 * Turns weapon skill records into numbers, player-facing text, upgrade prices and chest rewards.
 * Lookups fill a shared map by id on first use, levels come from the provider registered at the
 * time, and rewards are built from the records on demand and kept in a second map. Whether a
 * reward may be offered draws on these together with the weapon being carried. The reset hook
 * empties the shared state in one go, so the next lookup loads the records again.
 */
#include "player/weapon_skill_data.h"

#include "catalog/records/meta_progress_data.h"
#include "catalog/records/weapon_data.h"
#include "core/language/localization_kit.h"
#include "engine/base/format.h"
#include "engine/base/function_ref.h"
#include "engine/base/numbers.h"
#include "engine/base/ordered_map.h"
#include "engine/content/assets.h"
#include "engine/registry/register.h"
#include "engine/render/sprite.h"
#include "engine/scene/process_hooks.h"
#include "player/weapon_manager.h"
#include "player/weapon_skill_data_catalog.h"
#include "player/weapon_skill_reward_catalog.h"

#include <algorithm>
#include <charconv>
#include <map>

namespace game {

REGISTER_TYPE(WeaponSkillDataSO)
    .Base<EntityDataSO>()
    .Field("Icon", &WeaponSkillDataSO::Icon)
    .Field("AssetPath", &WeaponSkillDataSO::AssetPath)
    .Field("RuntimeClassName", &WeaponSkillDataSO::RuntimeClassName)
    .Field("WeaponID", &WeaponSkillDataSO::WeaponID)
    .Field("AttributeConfigs", &WeaponSkillDataSO::AttributeConfigs)
    .Field("DesignNote", &WeaponSkillDataSO::DesignNote)
    .Field("LevelCosts", &WeaponSkillDataSO::LevelCosts);

namespace {

OrderedMap<std::string, Ref<WeaponSkillDataSO>> skillDataById;
// Owns the rewards, while Get hands out plain pointers to them, so an entry has to stay until the
// reset. The transparent comparison lets a string_view be looked up without building a string.
std::map<std::string, std::unique_ptr<SkillDataSO>, std::less<>> rewards;
const IWeaponSkillLevelProvider* levelProvider = nullptr;

REGISTER_HOOK(ProcessStage::Reset, "WeaponSkillDataCatalog", [] {
    skillDataById = {};
    rewards.clear();
    // Levels read as 0 from here until a provider registers again.
    levelProvider = nullptr;
});

// A load that found nothing is tried again.
void EnsureInitialized() {
    if (skillDataById.begin() != skillDataById.end()) return;
    // Empty references and records without an ID are left out, so a load that yields nothing else
    // still leaves the map empty and is repeated at the next lookup.
    for (const Ref<WeaponSkillDataSO>& record :
         LoadAll<WeaponSkillDataSO>(WeaponSkillDataCatalog::ResourcePath))
        if (record && !record->ID.empty()) skillDataById.InsertOrAssign(record->ID, record);
}

// Null for a skill without a weapon, so callers check the result before they read from it.
Ref<WeaponDataSO> WeaponOf(const WeaponSkillDataSO& skill) {
    return skill.WeaponID.empty() ? nullptr : Load<WeaponDataSO>("SO/Weapons/" + skill.WeaponID);
}

std::string Marked(const std::string& text) {
    return "<color=#E30000>" + text + "</color>";
}

// Fills the places of the description from left to right with the first `count` values. The places after
// them become `spare`, or stay as they are written.
std::string FillDescription(const WeaponSkillDataSO& skill, std::size_t count,
                            std::optional<std::string_view> spare,
                            FunctionRef<std::string(std::size_t index, std::string_view format)> word) {
    constexpr std::string_view kStart = "<SkillAttributeValue";
    // What may follow kStart. A bare ">" means the "number" format; the others name theirs between
    // the colon and the bracket, so ":percent>" with its 9 characters gives the 7 from position 1,
    // "percent".
    constexpr std::string_view kEnds[] = {">", ":number>", ":percent>", ":int>"};
    std::string text = skill.Description;
    TextArguments arguments;
    for (std::size_t at = text.find(kStart); at != text.npos; at = text.find(kStart, at)) {
        const std::string_view rest = std::string_view(text).substr(at + kStart.size());
        const auto* end =
            std::ranges::find_if(kEnds, [&](std::string_view one) { return rest.starts_with(one); });
        // The size of `arguments` doubles as the index of the next value, since it grows only when
        // a value is used. With two values and three places, the third place finds none left.
        const bool hasValue = arguments.size() < count;
        // A place with an unknown ending stays as written and uses up no value. The search moves
        // past its start, or it would find the same place forever.
        if (end == std::end(kEnds) || (!hasValue && !spare)) {
            at += kStart.size();
            continue;
        }
        const std::string_view format = end->size() > 1 ? end->substr(1, end->size() - 2) : "number";
        const std::string value = hasValue ? word(arguments.size(), format) : std::string(*spare);
        if (hasValue) arguments.emplace_back(value);
        text.replace(at, kStart.size() + end->size(), value);
        // Continues behind the inserted text, so the words put in are not searched for places
        // themselves.
        at += value.size();
    }
    const std::string key = skill.ID + "_Desc";
    // Without a localized text the record's own description, filled above, is the result.
    // Otherwise the localized text gets the same formatted words as arguments, which are as many
    // as the values that found a place in the record's description.
    if (LocalizationKit::GetLocalizedTextOrFallback(skill.LocalizationTable, key, "").empty()) return text;
    return LocalizationKit::GetLocalizedText(skill.LocalizationTable, key, arguments);
}

// Reads the price at a zero-based index. Separators in a row count as one: in "100;;150", index 1
// gives 150. A piece of mere spaces does count, and fails to parse. Nullopt tells the caller to
// use its default.
std::optional<std::int32_t> ReadCost(std::string_view costs, std::int32_t index) {
    constexpr std::string_view kSeparators = ";|,\r\n", kSpace = " \t";
    std::string_view piece;
    for (std::int32_t i = 0; i <= index; ++i) {
        const std::size_t start = costs.find_first_not_of(kSeparators);
        if (start == costs.npos) return std::nullopt;
        costs.remove_prefix(start);
        piece = costs.substr(0, costs.find_first_of(kSeparators));
        costs.remove_prefix(piece.size());
    }
    // For a piece of mere spaces the search returns npos, which the minimum turns into the length
    // of the piece. In the next line npos + 1 wraps to 0, so an empty piece stays empty.
    piece.remove_prefix(std::min(piece.size(), piece.find_first_not_of(kSpace)));
    piece = piece.substr(0, piece.find_last_not_of(kSpace) + 1);
    // from_chars takes no leading plus sign.
    if (piece.starts_with('+')) piece.remove_prefix(1);
    std::int32_t cost = 0;
    const auto [end, fault] = std::from_chars(piece.data(), piece.data() + piece.size(), cost);
    // The whole piece must be a number that fits, so "150g" is refused rather than read as 150.
    if (fault != std::errc() || end != piece.data() + piece.size()) return std::nullopt;
    return std::max(0, cost);
}

// Copies a weapon skill into the record form of ordinary run skills, so that chests can handle it
// like them.
std::unique_ptr<SkillDataSO> BuildReward(const WeaponSkillDataSO& skill) {
    auto reward = std::make_unique<SkillDataSO>();
    reward->ID = skill.ID;
    reward->Name = skill.Name;
    reward->Description = skill.Description;
    reward->Icon = skill.GetDisplayIcon();
    reward->Rarity = WeaponSkillRewardCatalog::LegendaryRarity;
    reward->MaxStack = WeaponSkillDataSO::MaxLevel;
    reward->ItemTags = {EItemTag::Normal};
    reward->SkillType = ESkillType::Passive;
    reward->SkillCastLimit = ESkillCastLimit::UseTimes;
    reward->SkillCastLimitValue = -1;
    // The top level adds nothing to the numbers of MaxEffectLevel, so these equal the ones the
    // running skill computes at MaxLevel.
    for (const float value : skill.GetAttributeValues(WeaponSkillDataSO::MaxEffectLevel))
        reward->SkillAttributeConfigs.push_back({value, 0, ESkillAttributeCalcFunc::Add});
    // IsReward recognises the record by this name, and the wrapper class that runs the skill is
    // registered under it.
    reward->SkillClassName = WeaponSkillRewardCatalog::RewardClassName;
    return reward;
}

}  // namespace

// ---- the record

std::string WeaponSkillDataSO::GetLocalizedName() const {
    return LocalizationKit::GetLocalizedTextOrFallback(LocalizationTable, ID + "_Name", Name);
}

// Gives one value for each config, in their order, which is what lets running skills read them by
// index. With base 0.2 and bonus 0.5, level 1 gives 0.2; level 2 gives 0.7 for Add and 0.3 for
// Multiply. Any other function leaves the base.
std::vector<float> WeaponSkillDataSO::GetAttributeValues(std::int32_t level) const {
    std::vector<float> values;
    for (const WeaponSkillAttributeConfig& config : AttributeConfigs) {
        const float bonus = level >= MaxEffectLevel ? config.BonusValue : 0;
        float value = config.BaseValue;
        if (config.CalcFunc == EWeaponSkillAttributeCalcFunc::Add) value += bonus;
        if (config.CalcFunc == EWeaponSkillAttributeCalcFunc::Multiply) value *= 1 + bonus;
        values.push_back(value);
    }
    return values;
}

std::string WeaponSkillDataSO::FormatAttributeValue(float value, std::string_view format) {
    return MetaProgressDataSO::FormatAttributeValue(value, format);
}

std::string WeaponSkillDataSO::GetDescription(std::int32_t level, bool highlightValues) const {
    const std::vector<float> values = GetAttributeValues(level);
    // Places beyond the last value show "0" here, whereas the upgrade text leaves them as they are
    // written.
    return FillDescription(*this, values.size(), "0", [&](std::size_t index, std::string_view format) {
        const std::string text = FormatAttributeValue(values[index], format);
        return highlightValues ? "<color=red>" + text + "</color>" : text;
    });
}

std::string WeaponSkillDataSO::GetUpgradeDescription(std::int32_t currentLevel,
                                                     std::int32_t nextLevel) const {
    const std::string exclusive = "\n\n" + GetWeaponExclusiveDescription(false);
    // Past MaxEffectLevel the numbers no longer change, so the text shows them once and puts the
    // change in the last sentence, from exclusive to shared.
    if (nextLevel > MaxEffectLevel)
        return GetDescription(nextLevel, true) + exclusive + " " + Marked("→") + " " +
               GetSharedUnlockDescription();
    // Both lists have one entry for each config, so one index fits both.
    const std::vector<float> now = GetAttributeValues(currentLevel), next = GetAttributeValues(nextLevel);
    const auto word = [&](std::size_t index, std::string_view format) {
        const std::string coming = Marked(FormatAttributeValue(next[index], format));
        // A number that stays the same is shown once. Going from level 0 to 1 changes none, as the
        // bonus starts at level 2; from 1 to 2, a base of 0.2 with Multiply 0.5 shows the values
        // 0.2 and 0.3 with an arrow between them.
        if (Approximately(now[index], next[index])) return coming;
        return Marked(FormatAttributeValue(now[index], format)) + " → " + coming;
    };
    return FillDescription(*this, next.size(), std::nullopt, word) + exclusive;
}

std::string WeaponSkillDataSO::GetWeaponExclusiveDescription(bool sharedUnlocked) const {
    if (WeaponID.empty()) return {};
    const Ref<WeaponDataSO> weapon = WeaponOf(*this);
    // Falls back from the localized name to the one in the weapon's record, and then to the bare
    // ID.
    const std::string name = LocalizationKit::GetLocalizedTextOrFallback("Weapon", WeaponID + "_Name",
                                                                         weapon ? weapon->Name : WeaponID);
    std::string pattern = LocalizationKit::GetLocalizedTextOrFallback(
        "UI_Unlock", sharedUnlocked ? "WeaponSkill_SharedUnlockDesc" : "WeaponSkill_ExclusiveDesc", "");
    // The built-in patterns have the same {0} for the weapon's name, so Format works with either
    // source.
    if (pattern.empty())
        pattern = sharedUnlocked ? "{0}武器专属技能，但选择其他武器时，也可从宝箱中获得此技能"
                                 : "{0}武器专属技能。";
    return Format(pattern, name);
}

Ref<Sprite> WeaponSkillDataSO::GetDisplayIcon() const {
    if (Icon) return Icon;
    const Ref<WeaponDataSO> weapon = WeaponOf(*this);
    return weapon ? weapon->UISprite : nullptr;
}

// ---- the catalogue

WeaponSkillDataSO* WeaponSkillDataCatalog::GetSkillData(std::string_view skillId) {
    EnsureInitialized();
    const Ref<WeaponSkillDataSO>* found = skillDataById.Find(skillId);
    return found ? found->Get() : nullptr;
}

WeaponSkillDataSO* WeaponSkillDataCatalog::GetSkillDataForWeapon(std::string_view weaponId) {
    EnsureInitialized();
    // The skills that belong to no weapon are not those of a princess without one.
    if (weaponId.empty()) return nullptr;
    // If several skills name the same weapon, the first in the map's order is taken.
    for (const auto& [id, skill] : skillDataById)
        if (skill && skill->WeaponID == weaponId) return skill.Get();
    return nullptr;
}

std::vector<Ref<WeaponSkillDataSO>> WeaponSkillDataCatalog::GetAllSkillData() {
    EnsureInitialized();
    std::vector<Ref<WeaponSkillDataSO>> all;
    for (const auto& [id, skill] : skillDataById) all.push_back(skill);
    // The key is a tuple of references into the records, so no strings are copied while sorting.
    // IDs are unique in the map, so the order doesn't depend on how the records were loaded.
    std::ranges::sort(
        all, {}, [](const Ref<WeaponSkillDataSO>& skill) { return std::tie(skill->WeaponID, skill->ID); });
    return all;
}

// ---- levels

int WeaponSkillProgression::GetMaxLevel(const WeaponSkillDataSO* /*data*/) {
    return WeaponSkillDataSO::MaxLevel;
}

std::int32_t WeaponSkillProgression::GetCostForNextLevel(const WeaponSkillDataSO* data,
                                                         std::int32_t currentLevel) {
    if (currentLevel >= WeaponSkillDataSO::MaxLevel) return 0;
    // The current level is also the index of the next price: at level 1, "100;150;200" gives 150.
    // Together with the return above this keeps the index from 0 to 2. A missing or unreadable
    // price falls back alone, so the others in the record still count.
    const std::int32_t level = std::max(0, currentLevel);
    return (data ? ReadCost(data->LevelCosts, level) : std::nullopt).value_or(DefaultLevelCosts[level]);
}

// Replaces the provider before it. The pointer is not owned, so a provider must unregister before
// it is destroyed.
void WeaponSkillLevelService::RegisterProvider(const IWeaponSkillLevelProvider* provider) {
    levelProvider = provider;
}

void WeaponSkillLevelService::UnregisterProvider(const IWeaponSkillLevelProvider* provider) {
    // A provider that has already been replaced may unregister late without removing its
    // successor.
    if (levelProvider == provider) levelProvider = nullptr;
}

std::int32_t WeaponSkillLevelService::GetLevel(std::string_view weaponSkillId) {
    if (weaponSkillId.empty() || !levelProvider) return 0;
    return std::clamp(levelProvider->GetUnlockedLevel(weaponSkillId), 0, WeaponSkillDataSO::MaxLevel);
}

// ---- rewards

bool WeaponSkillRewardCatalog::SupportsSharedReward(const WeaponSkillDataSO* data) {
    return data && !data->WeaponID.empty();
}

bool WeaponSkillRewardCatalog::CanOffer(std::string_view id) {
    const WeaponSkillDataSO* skill = WeaponSkillDataCatalog::GetSkillData(id);
    const WeaponManager* weapons = WeaponManager::TryGetExisting();
    // The first check also rules out a null skill, which the later ones read from. The last one
    // refuses a skill that is already active even though the weapon carried is not its own.
    return SupportsSharedReward(skill) &&
           WeaponSkillLevelService::GetLevel(id) == WeaponSkillDataSO::MaxLevel && weapons &&
           weapons->CurrentWeaponID() != skill->WeaponID && weapons->ActiveWeaponSkillId() != id;
}

// Ignores the level, so a record can be had for a skill that can't be offered yet. Null for an
// unknown skill or one without a weapon; that result is not stored, so the next call looks again.
SkillDataSO* WeaponSkillRewardCatalog::Get(std::string_view id) {
    if (const auto known = rewards.find(id); known != rewards.end()) return known->second.get();
    const WeaponSkillDataSO* skill = WeaponSkillDataCatalog::GetSkillData(id);
    return SupportsSharedReward(skill) ? (rewards[skill->ID] = BuildReward(*skill)).get() : nullptr;
}

std::vector<Ref<SkillDataSO>> WeaponSkillRewardCatalog::GetAll() {
    std::vector<Ref<SkillDataSO>> all;
    for (const Ref<WeaponSkillDataSO>& skill : WeaponSkillDataCatalog::GetAllSkillData())
        if (SkillDataSO* reward = Get(skill->ID)) all.emplace_back(reward);
    return all;
}

}  // namespace game
