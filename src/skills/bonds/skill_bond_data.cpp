#include "skills/bonds/skill_bond_data.h"

#include "core/language/localization_kit.h"
#include "core/tables/table_row_parser.h"
#include "engine/base/numbers.h"
#include "engine/base/parse.h"
#include "engine/base/text.h"
#include "engine/content/assets.h"
#include "engine/registry/register.h"
#include "engine/render/sprite.h"
#include "engine/scene/process_hooks.h"
#include "save/save_manager.h"
#include "skills/skill_data_manager.h"

#include <algorithm>

namespace game {

REGISTER_TYPE(SkillBondDataSO)
    .Base<EntityDataSO>()
    .Field("SkillIDs", &SkillBondDataSO::SkillIDs)
    .Field("MechParams", &SkillBondDataSO::MechParams)
    .Field("RequiredTokenTags", &SkillBondDataSO::RequiredTokenTags)
    .Field("Brings", &SkillBondDataSO::Brings)
    .Field("UnlockCost", &SkillBondDataSO::UnlockCost)
    .Field("RuntimeClassName", &SkillBondDataSO::RuntimeClassName)
    .Field("PowerRating", &SkillBondDataSO::PowerRating)
    .Field("RequiresNewMechanicOrEffect", &SkillBondDataSO::RequiresNewMechanicOrEffect)
    .Field("DesignNote", &SkillBondDataSO::DesignNote)
    .Field("RuntimeEffectSprite", &SkillBondDataSO::RuntimeEffectSprite)
    .Field("RuntimeEffectSprites", &SkillBondDataSO::RuntimeEffectSprites);

namespace {

std::optional<SkillBondList> allSkillBondDatas;

REGISTER_HOOK(ProcessStage::Reset, "SkillBondDataCatalog", [] { allSkillBondDatas.reset(); });

const SkillBondList& Bonds() {
    if (allSkillBondDatas) return *allSkillBondDatas;
    SkillBondList& bonds = allSkillBondDatas.emplace();
    for (const Ref<SkillBondDataSO>& bond : LoadAll<SkillBondDataSO>(SkillBondDataCatalog::ResourcePath)) {
        if (bond->ID.empty()) continue;
        if (SkillBondDataCatalog::GetSkillBondData(bond->ID))
            GameLog::LogError("[SkillBond] Two bonds have the id " + bond->ID +
                              "; the later one is ignored.");
        else
            bonds.push_back(bond);
    }
    if (bonds.empty())
        GameLog::LogWarningFormat("[SkillBond] No bond records were found under \"{0}\".",
                                  SkillBondDataCatalog::ResourcePath);
    return bonds;
}

SkillDataSO* TryFindSkill(std::string_view id) {
    const SkillDataManager* store = SkillDataManager::TryGetExisting();
    return store ? store->GetSkillData(id) : nullptr;
}

// What stands between the name of a placeholder and its ">": nothing, ":2", ":percent" or ":2:percent".
struct Placeholder {
    std::optional<std::size_t> index;
    std::string format = "number";
};

std::optional<Placeholder> TryReadPlaceholder(std::string_view options) {
    Placeholder placeholder;
    if (options.empty()) return placeholder;
    if (!options.starts_with(':')) return std::nullopt;
    const std::vector<std::string> words = Split(options.substr(1), ":");
    std::size_t next = 0;
    std::int32_t index = 0;
    if (TryParseDigits(words[0], index)) {
        placeholder.index = static_cast<std::size_t>(index);
        ++next;
    }
    if (next < words.size() && (words[next] == "number" || words[next] == "percent" || words[next] == "int"))
        placeholder.format = words[next++];
    if (next != words.size()) return std::nullopt;
    return placeholder;
}

}  // namespace

const std::vector<float>& SkillBondDataSO::GetAttributeValues() const {
    if (!values_) {
        std::vector<float> values;
        for (const TableValue& value : TableRowParser::ParseMechData(MechParams))
            if (!value.TryToFloat(values.emplace_back()))
                throw Error(ErrorKind::Format, "Bond '" + ID + "': '" + value.ToText() + "' is no number.");
        values_ = std::move(values);
    }
    return *values_;
}

bool SkillBondDataSO::IsSkillPairSatisfied(std::span<const std::string> ownedSkillIds) const {
    return !SkillIDs.empty() && std::ranges::all_of(SkillIDs, [&](const std::string& id) {
        return std::ranges::count(ownedSkillIds, id) > 0;
    });
}

std::vector<SkillDataSO*> SkillBondDataSO::GetSourceSkillDatas() const {
    std::vector<SkillDataSO*> skills;
    for (const std::string& id : SkillIDs) skills.push_back(TryFindSkill(id));
    return skills;
}

std::string SkillBondDataSO::GetLocalizedDescriptionTemplate() const {
    std::string text = LocalizationKit::GetLocalizedText("SkillBond", ID);
    return text == ID ? Description : text;
}

std::string SkillBondDataSO::GetDescription() const {
    constexpr std::string_view kStart = "<SkillBondAttributeValue";
    const std::vector<float>& values = GetAttributeValues();
    std::string text =
        Language::ChooseForms(GetLocalizedDescriptionTemplate(), TextArguments(values.begin(), values.end()));
    std::size_t running = 0;
    for (std::size_t at = text.find(kStart); at != text.npos; at = text.find(kStart, at + 1)) {
        const std::size_t from = at + kStart.size(), end = text.find('>', from);
        if (end == text.npos) break;
        const auto placeholder = TryReadPlaceholder(std::string_view(text).substr(from, end - from));
        if (!placeholder) continue;
        const std::size_t index = placeholder->index ? *placeholder->index : running++;
        if (index >= values.size()) continue;
        text.replace(
            at, end + 1 - at,
            "<color=#E30000>" + FormatAttributeValue(values[index], placeholder->format) + "</color>");
    }
    return text;
}

std::string SkillBondDataSO::GetSkillDisplayNames(std::string_view separator) const {
    std::vector<std::string> names;
    for (const std::string& id : SkillIDs) {
        const std::string key = id + "_Name", name = LocalizationKit::GetLocalizedText("Skill", key);
        const SkillDataSO* skill = name == key ? TryFindSkill(id) : nullptr;
        names.push_back(skill && !skill->Name.empty() ? skill->Name : name);
    }
    return Join(names, separator);
}

std::string SkillBondDataSO::FormatAttributeValue(float value, std::string_view format) {
    if (format == "percent") return FormatNumber(value * 100, "0.##") + "%";
    if (format == "int" || Approximately(value, RoundHalfToEven(value))) return ToText(RoundToInt(value));
    return FormatNumber(value, "0.##");
}

SkillBondDataSO* SkillBondDataCatalog::GetSkillBondData(std::string_view id) {
    for (const Ref<SkillBondDataSO>& bond : Bonds())
        if (bond->ID == id) return bond.Get();
    return nullptr;
}

SkillBondList SkillBondDataCatalog::GetAllSkillBondDatas() {
    return Bonds();
}

SkillBondList SkillBondDataCatalog::GetSatisfiedSkillBondDatas(std::span<const std::string> ownedSkillIds) {
    SkillBondList bonds = Bonds();
    std::erase_if(bonds, [&](const auto& bond) { return !bond->IsSkillPairSatisfied(ownedSkillIds); });
    return bonds;
}

SkillBondList SkillBondDataCatalog::GetAvailableSkillBondDatas(std::span<const std::string> ownedSkillIds) {
    SkillBondList bonds = GetSatisfiedSkillBondDatas(ownedSkillIds);
    std::erase_if(bonds, [](const auto& bond) { return !SkillBondAvailability::IsUnlocked(bond.Get()); });
    return bonds;
}

void SkillBondDataCatalog::Reload() {
    allSkillBondDatas.reset();
    Bonds();
}

const std::string_view SkillBondAvailability::UnlockedItemSaveKey =
    ProgressFieldKey(MainProgressField::UnlockedItems);

bool SkillBondAvailability::IsUnlocked(const SkillBondDataSO* bond) {
    if (!bond) return false;
    if (bond->UnlockCost < 1) return true;
    const auto* progress = SaveManager::ActiveProgressInputs();
    return progress && ListHolds(progress->UnlockedItems(), bond->ID);
}

EItemTag SkillBondAvailability::GetPrimaryRequiredTokenTag(const SkillBondDataSO* bond) {
    if (!bond) return EItemTag::None;
    for (const EItemTag tag : bond->RequiredTokenTags)
        if (tag > EItemTag::Normal) return tag;
    return EItemTag::None;
}

}  // namespace game
