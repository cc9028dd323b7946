/*
 * Turns a hand-edited catalog asset into the sealed runtime set that abilities look things up in.
 * BuildCatalogs first runs Validate, which collects problems without stopping at the first, and
 * registers nothing if there are any. It then fills the set in order of dependence, simple names
 * first, because effects and abilities build their definitions from the set as filled so far.
 * Sealing comes last.
 */
#include "combat/adapters/catalog_authoring.h"

#include "engine/base/text.h"
#include "engine/registry/register.h"

#include <limits>
#include <set>

namespace game {

REGISTER_TYPE(GameplayAttributeAuthoringEntry)
    .Field("AssetId", &GameplayAttributeAuthoringEntry::AssetId)
    .Field("Minimum", &GameplayAttributeAuthoringEntry::Minimum)
    .Field("Maximum", &GameplayAttributeAuthoringEntry::Maximum);
REGISTER_TYPE(GameplayCatalogAuthoringAsset)
    .Field("gameplayTags", &GameplayCatalogAuthoringAsset::gameplayTags)
    .Field("attributes", &GameplayCatalogAuthoringAsset::attributes)
    .Field("cueAssetIds", &GameplayCatalogAuthoringAsset::cueAssetIds)
    .Field("effects", &GameplayCatalogAuthoringAsset::effects)
    .Field("abilities", &GameplayCatalogAuthoringAsset::abilities);

namespace {

using Problems = std::vector<std::string>;

void ValidateNames(const std::vector<std::string>& names, std::string_view label, Problems& problems) {
    // Views into the caller's strings, which outlive this call, so nothing is copied.
    std::set<std::string_view> seen;
    for (std::size_t index = 0; index < names.size(); ++index) {
        // A blank name never enters the seen names, so two blanks give two messages about
        // emptiness and none about a duplicate.
        if (IsBlank(names[index]))
            problems.push_back(Format("{0}[{1}] 为空。", label, index));
        else if (!seen.insert(names[index]).second)
            problems.push_back(Format("重复的 {0}：{1}", label, names[index]));
    }
}

template <class Authored>
void ValidateAssets(const std::vector<Ref<Authored>>& assets, std::string_view label, Problems& problems) {
    std::set<std::string_view> seen;
    for (std::size_t index = 0; index < assets.size(); ++index) {
        const Authored* asset = assets[index].Get();
        // The order of the tests matters: a null asset has no id to ask for, and a blank id is no
        // duplicate.
        if (!asset)
            problems.push_back(Format("{0}[{1}] 资产为空。", label, index));
        else if (IsBlank(asset->AssetId()))
            problems.push_back(Format("{0} {1} 的 AssetId 为空。", label, asset->AssetName()));
        else if (!seen.insert(asset->AssetId()).second)
            problems.push_back(Format("重复的 {0} AssetId：{1}", label, asset->AssetId()));
    }
}

}  // namespace

void GameplayCatalogAuthoringAsset::Validate(Problems& problems) const {
    ValidateNames(gameplayTags, "Gameplay Tag", problems);
    ValidateNames(cueAssetIds, "Gameplay Cue", problems);
    std::set<std::string_view> seen;
    for (std::size_t index = 0; index < attributes.size(); ++index) {
        const GameplayAttributeAuthoringEntry& entry = attributes[index];
        if (IsBlank(entry.AssetId))
            problems.push_back(Format("Attribute[{0}] 的 AssetId 为空。", index));
        else if (!seen.insert(entry.AssetId).second)
            problems.push_back("重复的 Attribute AssetId：" + entry.AssetId);
        // Stands apart from the id checks, so one entry can report both a bad id and a bad range.
        // Equal bounds pass.
        if (entry.Minimum > entry.Maximum)
            problems.push_back("Attribute " + entry.AssetId + " 的 Minimum 大于 Maximum。");
    }
    ValidateAssets(effects, "Effect", problems);
    ValidateAssets(abilities, "Ability", problems);
}

std::shared_ptr<GameplayCatalogSet> GameplayCatalogAuthoringAsset::BuildCatalogs() const {
    Problems problems;
    Validate(problems);
    if (!problems.empty()) ThrowInvalidOperation(Join(problems, "\n"));
    auto catalogs = std::make_shared<GameplayCatalogSet>();
    for (const std::string& tag : gameplayTags) catalogs->tags.Register(tag);
    for (const GameplayAttributeAuthoringEntry& entry : attributes)
        catalogs->attributes.Register({entry.AssetId, entry.Minimum, entry.Maximum, false,
                                       -std::numeric_limits<float>::infinity(), false});
    for (const std::string& cue : cueAssetIds) catalogs->cues.Register(cue);
    // Effects see the tags, attributes and cues registered above; abilities, which come next, can
    // also see the finished effects. The validation has ruled out null assets, so both loops
    // dereference without a test.
    for (const auto& effect : effects) catalogs->effects.Register(effect->CreateDefinition(*catalogs));
    for (const auto& ability : abilities) catalogs->abilities.Register(ability->CreateDefinition(*catalogs));
    catalogs->Seal();
    return catalogs;
}

}  // namespace game
