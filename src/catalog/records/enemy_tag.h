#pragma once

#include "core/content/entity_data.h"
#include "core/vocabulary/item_tag.h"

#include <optional>
#include <span>

namespace game {

// How the handbook shows a trait that waves put on enemies, in "SO/Enemys/EnemyTags". Its values come from
// the row with its id in the table "EnemyTag".
class EnemyTagSO : public DataAsset {
public:
    std::string ID;
    std::string Name;
    std::string Params;
    std::string BuffParams;
    std::string LocalizationParams;
    std::vector<EItemTag> RequiredTokenTags;  // One of them is enough.
    std::string Description;
    std::string iconName;
    Ref<engine::Sprite> Icon;

    void OnAssetEnabled() override;
};

// Which traits may appear, given the token tags that the player owns: one owned tag of those required is
// enough.
class EnemyTagTokenRequirementHelper {
public:
    using Tags = std::span<const EItemTag>;

    // Without None and without repeats.
    static std::vector<EItemTag> GetRequiredTags(const EnemyTagSO* tag);
    static void FillRequiredTags(const EnemyTagSO* tag, std::vector<EItemTag>& result);
    // No owned tags at all (not even an empty list) means that tokens play no part: everything is available.
    static bool IsAvailableByOwnedTokenTags(const EnemyTagSO* tag, std::optional<Tags> ownedTokenTags);
    static bool IsAvailableByOwnedTokenTags(Tags requiredTokenTags, std::optional<Tags> ownedTokenTags);
    // None and Normal are always met.
    static bool IsSingleTagRequirementMet(EItemTag tag, Tags ownedTokenTags);
};

}  // namespace game
