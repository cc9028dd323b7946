/*
 * Builds the difficulty profile from content, keeps it in a shared cache and answers questions
 * about its modifiers and tiers. Loading reads modifier and tier assets into rows, has
 * DifficultyTableBuilder make definitions of them, adds the custom modifiers and stores everything
 * through ApplyImportedData. The questions first go through EnsureDefinitions, which fills empty
 * lists with defaults, so even const calls may change the lists. NormalizeAll runs after either
 * way of filling them, and the lookups count on the order it prepares.
 */
#include "run/difficulty/difficulty_profile.h"

#include "core/logging/game_log.h"
#include "engine/base/text.h"
#include "engine/content/assets.h"

#include <algorithm>
#include <map>
#include <tuple>

namespace game {
namespace {

// Returned by reference so that loading and clearing can assign it. Callers share ownership, so a
// profile they hold outlives a reload.
std::shared_ptr<const DifficultyProfile>& Cache() {
    static std::shared_ptr<const DifficultyProfile> profile;
    return profile;
}

// The result points into the list and is valid only until that list is rebuilt. The key is
// compared as it is, untrimmed, and a blank one finds nothing.
template <class List, class Member>
auto FindBy(const List& list, std::string_view key, Member member) -> const typename List::value_type* {
    if (IsBlank(key)) return nullptr;
    const auto found = std::ranges::find(list, key, member);
    return found == list.end() ? nullptr : &*found;
}

// By number first, then by texts in ordinal order.
bool ComesBefore(const DifficultyTierData& a, const DifficultyTierData& b) {
    if (a.Difficulty != b.Difficulty) return a.Difficulty < b.Difficulty;
    const int byId = CompareOrdinal(a.ModifierId, b.ModifierId);
    // The values decide last, so two entries of one modifier in one tier come in the same order
    // however the assets were loaded.
    return byId != 0 ? byId < 0 : CompareOrdinal(a.ParamValues, b.ParamValues) < 0;
}
bool OrderComesBefore(const DifficultyTierModifierDefinition& a, const DifficultyTierModifierDefinition& b) {
    return a.Order != b.Order ? a.Order < b.Order : CompareOrdinal(a.ModifierId, b.ModifierId) < 0;
}

void TrimInPlace(std::string& text) {
    text = std::string(Trim(text));
}

std::vector<DifficultyModifierData> LoadModifierRows() {
    std::vector<DifficultyModifierData> rows;
    // An asset with a blank ID could never be found by FindBy, so it is left out.
    for (const auto& asset : LoadAll<DifficultyModifierDataSO>(DifficultyProfile::ModifierSOResourcePath))
        if (!IsBlank(asset->ID)) rows.push_back(asset->ToTableData());
    return rows;
}

std::vector<DifficultyTierData> LoadTierRows() {
    std::vector<DifficultyTierData> rows;
    for (const auto& asset : LoadAll<DifficultyTierDataSO>(DifficultyProfile::TierSOResourcePath))
        rows.push_back(asset->ToTableData());
    std::ranges::stable_sort(rows, ComesBefore);
    return rows;
}

}  // namespace

// ---- made from content

std::shared_ptr<const DifficultyProfile> DifficultyProfile::LoadRuntimeProfile(bool forceReload) {
    // A failed load isn't remembered: without a cached profile the next call reads the content
    // again.
    if (!forceReload && Cache()) return Cache();
    const std::vector<DifficultyModifierData> modifierRows = LoadModifierRows();
    const std::vector<DifficultyTierData> tierRows = LoadTierRows();
    // One of the two kinds is enough to go on; EnsureDefinitions then deals with a list that is
    // empty.
    if (modifierRows.empty() && tierRows.empty()) {
        GameLog::LogWarning(
            "[Difficulty] 未找到 Difficulty 词条 SO 或难度 SO，请先执行 DifficultyData 导表。");
        // After a forced reload that finds nothing, the earlier profile must not be handed out any
        // more.
        ClearRuntimeProfileCache();
        return nullptr;
    }
    auto data = DifficultyTableBuilder::BuildProfileData(modifierRows, tierRows);
    // Has to come before the move below, since the types are looked up in data.modifiers.
    std::vector<CustomModifier> customModifiers = BuildCustomModifierDefinitions(
        LoadAll<CostumDifficultyDataSO>(CustomModifierSOResourcePath), data.modifiers);
    std::shared_ptr<DifficultyProfile> profile = MakeDataAsset<DifficultyProfile>("DifficultyProfile");
    profile->ApplyImportedData(std::move(data.modifiers), std::move(data.linearTiers),
                               std::move(customModifiers));
    return Cache() = profile;
}

void DifficultyProfile::ClearRuntimeProfileCache() {
    Cache() = nullptr;
}

std::vector<DifficultyModifierDefinition> DifficultyProfile::CreateDefaultDefinitions() {
    return DifficultyTableBuilder::BuildModifierDefinitions(LoadModifierRows());
}

std::vector<DifficultyLinearTierDefinition> DifficultyProfile::CreateDefaultLinearTiers(
    std::span<const Modifier> definitions) {
    std::vector<DifficultyTierData> rows = LoadTierRows();
    // Rows of unknown modifiers are dropped only for these defaults; LoadRuntimeProfile passes
    // them to the builder, where the content check can still meet them.
    std::erase_if(rows, [&](const DifficultyTierData& row) {
        return !FindBy(definitions, row.ModifierId, &Modifier::Id);
    });
    return DifficultyTableBuilder::BuildLinearTiers(rows);
}

std::vector<CustomDifficultyModifierDefinition> DifficultyProfile::BuildCustomModifierDefinitions(
    std::span<const Ref<CostumDifficultyDataSO>> assets, std::span<const Modifier> loadedModifiers) {
    // Both views point into loadedModifiers, which must stay unchanged while the map is used. If
    // an id occurs twice, the later types win.
    std::map<std::string_view, std::string_view> types;
    for (const Modifier& modifier : loadedModifiers) types[modifier.Id] = modifier.ParamTypes;
    std::vector<Ref<CostumDifficultyDataSO>> sorted;
    for (const auto& asset : assets)
        if (asset && !IsBlank(asset->AssetName())) sorted.push_back(asset);
    // Sorting by name makes the order independent of loading, and with it what
    // GetFirstCustomModifierById finds.
    std::ranges::stable_sort(sorted, OrdinalLess(), [](const auto& asset) { return asset->AssetName(); });
    std::vector<CustomModifier> definitions;
    for (const auto& asset : sorted) {
        // An unknown modifier still gives a definition, only without types.
        const auto found = types.find(asset->ModifierId);
        definitions.push_back(asset->ToDefinition(found == types.end() ? "" : found->second));
    }
    return definitions;
}

void DifficultyProfile::ApplyImportedData(std::vector<Modifier> modifiers, std::vector<Tier> linearTiers,
                                          std::vector<CustomModifier> customModifiers) {
    // From here on, falling back to defaults is worth a warning, because real data was expected.
    autoPopulateDefaults_ = false;
    modifiers_ = std::move(modifiers);
    linearTiers_ = std::move(linearTiers);
    customModifiers_ = std::move(customModifiers);
    NormalizeAll();
}

void DifficultyProfile::EnsureDefinitions() const {
    if (!modifiers_.empty() && !linearTiers_.empty()) return;
    if (!autoPopulateDefaults_)
        GameLog::LogWarning(
            "[Difficulty] DifficultyProfile 还没有导入后的 SO 数据，当前回退到默认定义。请先执行 "
            "DifficultyData 导表。");
    // Modifiers come first because the default tiers are filtered by them. A list that already has
    // content is kept.
    if (modifiers_.empty()) modifiers_ = CreateDefaultDefinitions();
    if (linearTiers_.empty()) linearTiers_ = CreateDefaultLinearTiers(modifiers_);
    NormalizeAll();
}

// ---- kept in order

std::string DifficultyProfile::NormalizeParamTypes(std::string_view rawParamTypes) {
    std::vector<std::string> types = Split(rawParamTypes, ";");
    // Later types move up when a blank one is dropped: " int ;; float " becomes "int;float".
    std::erase_if(types, [](const std::string& type) { return IsBlank(type); });
    std::ranges::for_each(types, TrimInPlace);
    return Join(types, ";");
}

// Takes the definitions apart into rows and sends them through the same builder as an import, so
// defaults and imported data end up in one form.
void DifficultyProfile::NormalizeAll() const {
    std::vector<DifficultyModifierData> modifierRows;
    for (const Modifier& modifier : modifiers_) modifierRows.push_back({{modifier.Id}, modifier.ParamTypes});

    // Tiers with one index become one, their entries in order. The rows then number them anew.
    std::map<std::int32_t, std::vector<TierModifier>> byIndex;
    for (const Tier& tier : linearTiers_) {
        // Negative indices join tier 0. The map hands the tiers on in ascending order.
        std::vector<TierModifier>& entries = byIndex[std::max(tier.TierIndex, 0)];
        // The entry is copied first and the copy trimmed, so the old list stays as it is until it
        // is replaced.
        for (const TierModifier& entry : tier.Modifiers)
            if (!IsBlank(entry.ModifierId)) TrimInPlace(entries.emplace_back(entry).ModifierId);
    }
    std::vector<DifficultyTierData> tierRows;
    for (auto& [index, entries] : byIndex) {
        // Rows have no field for Order, so their sequence is all that carries it to the builder.
        std::ranges::stable_sort(entries, OrderComesBefore);
        for (const TierModifier& entry : entries)
            tierRows.push_back({{}, index, entry.ModifierId, entry.ParamValues});
    }

    auto data = DifficultyTableBuilder::BuildProfileData(modifierRows, tierRows);
    modifiers_ = std::move(data.modifiers);
    linearTiers_ = std::move(data.linearTiers);

    std::vector<CustomModifier> customs;
    for (CustomModifier custom : customModifiers_) {
        TrimInPlace(custom.SelectionKey);
        TrimInPlace(custom.ModifierId);
        TrimInPlace(custom.Name);
        // The first custom modifier with a key stays and later ones with the same key are dropped.
        // Keys are compared after trimming, so " A" and "A" are the same.
        if (custom.SelectionKey.empty() || custom.ModifierId.empty() ||
            FindBy(customs, custom.SelectionKey, &CustomModifier::SelectionKey))
            continue;
        if (custom.Name.empty()) custom.Name = custom.ModifierId;
        custom.MaxLevel = std::max(custom.MaxLevel, 1);
        custom.ParamTypes = NormalizeParamTypes(custom.ParamTypes);
        customs.push_back(std::move(custom));
    }
    customModifiers_ = std::move(customs);
}

// ---- questions

std::span<const DifficultyModifierDefinition> DifficultyProfile::Modifiers() const {
    // The spans that this and the next two return look into the profile's own lists, so they must
    // not be kept longer than the profile.
    EnsureDefinitions();
    return modifiers_;
}
std::span<const DifficultyLinearTierDefinition> DifficultyProfile::LinearTiers() const {
    EnsureDefinitions();
    return linearTiers_;
}
std::span<const CustomDifficultyModifierDefinition> DifficultyProfile::CustomModifiers() const {
    EnsureDefinitions();
    return customModifiers_;
}

const DifficultyModifierDefinition* DifficultyProfile::GetModifier(std::string_view id) const {
    EnsureDefinitions();
    return FindBy(modifiers_, id, &Modifier::Id);
}
const CustomDifficultyModifierDefinition* DifficultyProfile::GetCustomModifier(
    std::string_view selectionKey) const {
    EnsureDefinitions();
    return FindBy(customModifiers_, selectionKey, &CustomModifier::SelectionKey);
}
// Several custom modifiers may share one modifier; this gives the first in list order.
const CustomDifficultyModifierDefinition* DifficultyProfile::GetFirstCustomModifierById(
    std::string_view modifierId) const {
    EnsureDefinitions();
    return FindBy(customModifiers_, modifierId, &CustomModifier::ModifierId);
}

const DifficultyLinearTierDefinition* DifficultyProfile::GetLinearTier(std::int32_t tierIndex) const {
    EnsureDefinitions();
    // The index must match exactly. A tier missing between two others gives null, not its
    // neighbour.
    const auto found = std::ranges::find(linearTiers_, tierIndex, &Tier::TierIndex);
    return found == linearTiers_.end() ? nullptr : &*found;
}

std::int32_t DifficultyProfile::GetMaxLinearTierIndex() const {
    EnsureDefinitions();
    // Takes the last tier as the highest, which holds only while the tiers are in ascending order.
    return linearTiers_.empty() ? 0 : linearTiers_.back().TierIndex;
}

// Each entry of these two adds something of its own, so a later one must not push out an earlier
// one. For other modifiers the latest entry replaces the one before.
bool DifficultyProfile::ShouldAccumulateMultipleEntries(std::string_view modifierId) {
    return modifierId == "New_Enemy" || modifierId == "New_Obstacle";
}

// Goes up from the lowest tier to the given one. If a modifier has "20" in tier 5 and "30" in tier
// 8, tier 7 gives "20" and tier 9 gives "30"; New_Enemy entries of tiers 2 and 6 both remain. A
// negative index counts as 0.
std::vector<DifficultyTierModifierDefinition> DifficultyProfile::GetResolvedLinearTierModifiers(
    std::int32_t tierIndex) const {
    std::vector<TierModifier> resolved;
    for (const Tier& tier : LinearTiers()) {
        // Stopping here relies on ascending tiers.
        if (tier.TierIndex > std::max(tierIndex, 0)) break;
        for (const TierModifier& entry : tier.Modifiers) {
            // The highest tier's values count.
            const auto earlier =
                ShouldAccumulateMultipleEntries(entry.ModifierId)
                    ? resolved.end()
                    : std::ranges::find(resolved, entry.ModifierId, &TierModifier::ModifierId);
            if (earlier == resolved.end())
                resolved.push_back(entry);
            else
                *earlier = entry;
        }
    }
    // Sorted only at the end, because a replaced entry brings its own Order with it.
    std::ranges::stable_sort(resolved, OrderComesBefore);
    return resolved;
}

std::vector<const DifficultyModifierDefinition*> DifficultyProfile::GetTierDeltaModifierDefinitions(
    std::int32_t tierIndex) const {
    std::vector<const Modifier*> delta;
    // Tier 0 has no delta, even if it has entries.
    const Tier* tier = tierIndex > 0 ? GetLinearTier(tierIndex) : nullptr;
    if (!tier) return delta;
    for (const TierModifier& entry : tier->Modifiers) {
        const Modifier* modifier = GetModifier(entry.ModifierId);
        // Comparing pointers is enough, as GetModifier gives the same element for the same id. A
        // modifier with two entries in the tier is listed once.
        if (modifier && std::ranges::find(delta, modifier) == delta.end()) delta.push_back(modifier);
    }
    return delta;
}

const DifficultyModifierDefinition* DifficultyProfile::GetIntroducedModifierForTier(
    std::int32_t tierIndex) const {
    const std::vector<const Modifier*> delta = GetTierDeltaModifierDefinitions(tierIndex);
    if (delta.empty()) return nullptr;
    // A delta that isn't empty means the index is at least 1, so the tier below is 0 or higher.
    const std::vector<TierModifier> before = GetResolvedLinearTierModifiers(tierIndex - 1);
    const auto isNew = [&](const Modifier* modifier) {
        return std::ranges::find(before, modifier->Id, &TierModifier::ModifierId) == before.end();
    };
    const auto introduced = std::ranges::find_if(delta, isNew);
    // A tier may only strengthen what is known: if New_Enemy came in tier 2 and is all that tier 6
    // has, tier 6 still gives New_Enemy.
    return introduced == delta.end() ? delta.front() : *introduced;
}

std::vector<const DifficultyModifierDefinition*> DifficultyProfile::GetLinearChain() const {
    std::vector<const Modifier*> chain;
    // Taken by reference, so the chain points at the profile's own modifiers and not at copies.
    for (const Modifier& modifier : Modifiers())
        if (modifier.IsLinearChainNode) chain.push_back(&modifier);
    // Modifiers with equal LinearOrder keep the order of the definitions.
    std::ranges::stable_sort(chain, {}, [](const Modifier* modifier) { return modifier->LinearOrder; });
    return chain;
}

}  // namespace game
