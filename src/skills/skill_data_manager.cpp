/*
 * Loads the skill records of a folder and sorts them into tokens and ordinary skills, then answers
 * look-ups by id or by tag. One loader fills two separate stores: the maps of a manager object,
 * when that object is created, and a static catalogue, at its first request, which stays until it
 * is reset. The helper at the end holds the tag rules, in which None never counts as a
 * requirement.
 */
#include "skills/skill_data_manager.h"

#include "engine/base/holds.h"
#include "engine/base/text.h"
#include "engine/content/assets.h"
#include "engine/registry/register.h"
#include "engine/scene/process_hooks.h"
#include "player/weapon_skill_data_catalog.h"
#include "player/weapon_skill_reward_catalog.h"

#include <algorithm>
#include <optional>

namespace game {

REGISTER_TYPE(SkillDataManager).Field("skillDatasPath", &SkillDataManager::skillDatasPath);

namespace {

std::optional<OrderedMap<std::string, Ref<SkillDataSO>>> persistentSkillCatalog;

REGISTER_HOOK(ProcessStage::Reset, "SkillDataManager", &SkillDataManager::ResetPersistentSkillCatalog);

// The skill of a weapon becomes a skill of the run only as the reward that is made from it.
SkillDataList LoadRecords(std::string_view folder) {
    SkillDataList records = LoadAll<SkillDataSO>(folder);
    // A weapon skill id stays only if its record is itself a reward. The rewards are then appended
    // from their own catalogue, so both stores see the same mix.
    std::erase_if(records, [](const Ref<SkillDataSO>& record) {
        return WeaponSkillDataCatalog::IsWeaponSkillId(record->ID) &&
               !WeaponSkillRewardCatalog::IsReward(record.Get());
    });
    for (const auto& reward : WeaponSkillRewardCatalog::GetAll()) records.push_back(reward);
    return records;
}

}  // namespace

void SkillDataManager::OnCreate() {
    Singleton::OnCreate();
    LoadSkillData();
}

void SkillDataManager::LoadSkillData() {
    for (const Ref<SkillDataSO>& record : LoadRecords(skillDatasPath)) {
        // A token goes into its own map and skips the other two. That is why the id list, the tag
        // queries and the rarity lists hold no tokens.
        if (IsToken(record.Get())) {
            tokens_.TryAdd(record->ID, record);
            continue;
        }
        skills_.TryAdd(record->ID, record);
        skillsByRarity_[record->Rarity].push_back(record);
    }
}

SkillDataSO* SkillDataManager::GetSkillData(std::string_view id) const {
    const Ref<SkillDataSO>* found = skills_.Find(id);
    // Tokens are searched only after the skills have missed.
    if (!found) found = tokens_.Find(id);
    return found ? found->Get() : nullptr;
}

std::vector<std::string> SkillDataManager::GetAllSkillsID() const {
    std::vector<std::string> ids;
    for (const auto& [id, record] : skills_) ids.push_back(id);
    return ids;
}

std::vector<std::string> SkillDataManager::GetSkillsByTag(EItemTag tag) const {
    std::vector<std::string> ids;
    for (const auto& [id, record] : skills_)
        if (SkillTokenRequirementHelper::RequiresTag(record.Get(), tag)) ids.push_back(id);
    return ids;
}

SkillDataList SkillDataManager::GetSkillDatasByTags(std::span<const EItemTag> tags) const {
    // The result follows the order of the tags, then that of the map. A record with both tags of
    // {A, B} is found under A and passed over under B. At finds each id because the ids were just
    // read from the same map.
    SkillDataList found;
    for (const EItemTag tag : tags)
        for (const std::string& id : GetSkillsByTag(tag))
            if (const Ref<SkillDataSO>& record = skills_.At(id); std::ranges::count(found, record) == 0)
                found.push_back(record);
    return found;
}

SkillDataList SkillDataManager::GetSkillDatasByAllTags(std::span<const EItemTag> tags) const {
    std::vector<EItemTag> wanted;
    // Drops None and repeats, so {None, A, A} asks for A alone.
    for (const EItemTag tag : tags) SkillTokenRequirementHelper::AddUniqueTag(wanted, tag);
    SkillDataList found;
    // all_of is true for an empty list, so without this line a request with no real tag would
    // return every skill.
    if (wanted.empty()) return found;
    for (const auto& entry : skills_)
        if (std::ranges::all_of(wanted, [&](EItemTag tag) { return Holds(entry.second->ItemTags, tag); }))
            found.push_back(entry.second);
    return found;
}

SkillDataSO* SkillDataManager::GetPersistentSkillData(std::string_view id) {
    if (IsBlank(id)) return nullptr;
    // Built from the default folder, whatever skillDatasPath a manager object has.
    if (!persistentSkillCatalog) {
        persistentSkillCatalog.emplace();
        for (const Ref<SkillDataSO>& record : LoadRecords(DefaultSkillDatasPath))
            if (!IsBlank(record->ID)) persistentSkillCatalog->TryAdd(record->ID, record);
    }
    const Ref<SkillDataSO>* found = persistentSkillCatalog->Find(id);
    return found ? found->Get() : nullptr;
}

void SkillDataManager::ResetPersistentSkillCatalog() {
    // The next look-up loads the catalogue anew.
    persistentSkillCatalog.reset();
}

std::vector<EItemTag> SkillTokenRequirementHelper::GetRequiredTags(const SkillDataSO* skillData) {
    std::vector<EItemTag> tags;
    FillRequiredTags(skillData, tags);
    return tags;
}

void SkillTokenRequirementHelper::FillRequiredTags(const SkillDataSO* skillData,
                                                   std::vector<EItemTag>& result) {
    // Clearing first lets a caller reuse one vector; a null record leaves it empty.
    result.clear();
    if (!skillData) return;
    for (const EItemTag tag : skillData->ItemTags) AddUniqueTag(result, tag);
}

bool SkillTokenRequirementHelper::RequiresTag(const SkillDataSO* skillData, EItemTag tag) {
    return skillData && tag != EItemTag::None && Holds(skillData->ItemTags, tag);
}

bool SkillTokenRequirementHelper::HasAnyRequiredTag(const SkillDataSO* skillData,
                                                    std::span<const EItemTag> filterTags) {
    // An empty filter matches nothing.
    return std::ranges::any_of(filterTags, [&](EItemTag tag) { return RequiresTag(skillData, tag); });
}

bool SkillTokenRequirementHelper::IsAvailableByOwnedTokenTags(const SkillDataSO* skillData,
                                                              const std::vector<EItemTag>* ownedTokenTags) {
    if (!skillData) return false;
    // A null list skips the check, but an empty one does not: then only records whose tags are all
    // None or Normal pass. With {A} owned, a record tagged {Normal, A} passes and one tagged {A,
    // B} fails.
    return !ownedTokenTags || std::ranges::all_of(skillData->ItemTags, [&](EItemTag tag) {
        return IsSingleTagRequirementMet(tag, *ownedTokenTags);
    });
}

bool SkillTokenRequirementHelper::IsSingleTagRequirementMet(EItemTag tag,
                                                            std::span<const EItemTag> ownedTokenTags) {
    return tag == EItemTag::None || tag == EItemTag::Normal || Holds(ownedTokenTags, tag);
}

void SkillTokenRequirementHelper::AddUniqueTag(std::vector<EItemTag>& result, EItemTag tag) {
    if (tag != EItemTag::None && !Holds(result, tag)) result.push_back(tag);
}

}  // namespace game
