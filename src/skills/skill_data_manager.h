#pragma once

#include "catalog/records/skill_data.h"
#include "core/scene/singleton.h"
#include "engine/base/ordered_map.h"

#include <span>

namespace game {

using SkillDataList = std::vector<Ref<SkillDataSO>>;

// The records of all skills and tokens, by id and by rarity.
class SkillDataManager : public Singleton<SkillDataManager> {
public:
    static constexpr std::string_view DefaultSkillDatasPath = "SO/Skill";
    std::string skillDatasPath{DefaultSkillDatasPath};

    // A skill or a token; null for an unknown id.
    SkillDataSO* GetSkillData(std::string_view id) const;
    // These leave the tokens out.
    std::vector<std::string> GetAllSkillsID() const;
    std::vector<std::string> GetSkillsByTag(EItemTag tag) const;
    // Those that need any of the tags, and those that need all of them.
    SkillDataList GetSkillDatasByTags(std::span<const EItemTag> tags) const;
    SkillDataList GetSkillDatasByAllTags(std::span<const EItemTag> tags) const;

    const OrderedMap<std::string, Ref<SkillDataSO>>& SkillDataDict() const { return skills_; }
    const OrderedMap<std::int32_t, SkillDataList>& RaritySkillDataDict() const { return skillsByRarity_; }
    const OrderedMap<std::string, Ref<SkillDataSO>>& TokenDataDict() const { return tokens_; }

    // For those who ask outside the gameplay scene, such as the checks of a saved run.
    static SkillDataSO* GetPersistentSkillData(std::string_view id);
    static void ResetPersistentSkillCatalog();

    static bool IsToken(const SkillDataSO* data) { return data && data->ID.ends_with("Token"); }

    void OnCreate() override;

private:
    void LoadSkillData();

    OrderedMap<std::string, Ref<SkillDataSO>> skills_, tokens_;
    OrderedMap<std::int32_t, SkillDataList> skillsByRarity_;
};

// Which tokens a skill needs before chests may offer it.
class SkillTokenRequirementHelper {
public:
    static std::vector<EItemTag> GetRequiredTags(const SkillDataSO* skillData);
    static void FillRequiredTags(const SkillDataSO* skillData, std::vector<EItemTag>& result);
    static bool RequiresTag(const SkillDataSO* skillData, EItemTag tag);
    static bool HasAnyRequiredTag(const SkillDataSO* skillData, std::span<const EItemTag> filterTags);
    // Without a list of owned tags every record is available.
    static bool IsAvailableByOwnedTokenTags(const SkillDataSO* skillData,
                                            const std::vector<EItemTag>* ownedTokenTags);
    static bool IsSingleTagRequirementMet(EItemTag tag, std::span<const EItemTag> ownedTokenTags);
    static void AddUniqueTag(std::vector<EItemTag>& result, EItemTag tag);
};

}  // namespace game
