#pragma once

#include "core/content/entity_data.h"
#include "core/vocabulary/item_kinds.h"
#include "core/vocabulary/item_tag.h"
#include "core/vocabulary/skill_kinds.h"

#include <optional>
#include <span>

namespace game {

class SkillDataSO;

// A bonus that holds while the player owns all of its skills, in "SO/SkillBonds".
class SkillBondDataSO : public EntityDataSO {
public:
    std::vector<std::string> SkillIDs;
    // Its numbers, by position: "float,25;int,1".
    std::string MechParams;
    std::vector<EItemTag> RequiredTokenTags;
    // What its own skills no longer need together. "Anything" is their 'NeededItem'.
    std::vector<ESkillNeed> Brings;
    std::int32_t UnlockCost = 0;  // Crystals; 0 is open from the start.
    std::string RuntimeClassName;
    // The next three are notes for those who balance bonds.
    ESkillBondPowerRating PowerRating = ESkillBondPowerRating::Normal;
    bool RequiresNewMechanicOrEffect = false;
    std::string DesignNote;
    Ref<Sprite> RuntimeEffectSprite;
    std::vector<Ref<Sprite>> RuntimeEffectSprites;

    // Parsed on first use. Throws for a value that is no number.
    const std::vector<float>& GetAttributeValues() const;
    bool IsSkillPairSatisfied(std::span<const std::string> ownedSkillIds) const;
    // Null for each id that names no skill.
    std::vector<SkillDataSO*> GetSourceSkillDatas() const;

    std::string GetLocalizedDescriptionTemplate() const;
    // With each "<SkillBondAttributeValue:1:percent>" filled in; place and format may be left out.
    std::string GetDescription() const;
    std::string GetSkillDisplayNames(std::string_view separator) const;
    static std::string FormatAttributeValue(float value, std::string_view format);

private:
    mutable std::optional<std::vector<float>> values_;
};

using SkillBondList = std::vector<Ref<SkillBondDataSO>>;

// All bonds, loaded on first use and in the order of their files.
class SkillBondDataCatalog {
public:
    static constexpr std::string_view ResourcePath = "SO/SkillBonds";

    static SkillBondDataSO* GetSkillBondData(std::string_view id);
    static SkillBondList GetAllSkillBondDatas();
    static SkillBondList GetSatisfiedSkillBondDatas(std::span<const std::string> ownedSkillIds);
    // Satisfied and unlocked.
    static SkillBondList GetAvailableSkillBondDatas(std::span<const std::string> ownedSkillIds);
    static void Reload();
};

class SkillBondAvailability {
public:
    static const std::string_view UnlockedItemSaveKey;

    static bool IsUnlocked(const SkillBondDataSO* bond);
    // The first of its tags that needs a token; None when there is none.
    static EItemTag GetPrimaryRequiredTokenTag(const SkillBondDataSO* bond);
};

}  // namespace game
