#include "catalog/records/enemy_tag.h"

#include "core/content/pictures.h"
#include "core/tables/data_table_utils.h"
#include "core/tables/rows/enemy_rows.h"
#include "engine/registry/register.h"
#include "engine/render/sprite.h"

#include <algorithm>

namespace game {

REGISTER_TYPE(EnemyTagSO)
    .Field("ID", &EnemyTagSO::ID)
    .Field("Name", &EnemyTagSO::Name)
    .Field("Params", &EnemyTagSO::Params)
    .Field("BuffParams", &EnemyTagSO::BuffParams)
    .Field("LocalizationParams", &EnemyTagSO::LocalizationParams)
    .Field("RequiredTokenTags", &EnemyTagSO::RequiredTokenTags)
    .Field("Description", &EnemyTagSO::Description)
    .Field("iconName", &EnemyTagSO::iconName)
    .Field("Icon", &EnemyTagSO::Icon);

void EnemyTagSO::OnAssetEnabled() {
    FillPicture(Icon, "Sprites/Icons/" + iconName);
    // Runs read the table, so the values stand there; the record only shows them.
    const EnemyTag* row = DataTableUtils::LoadDataTable<EnemyTag>(ID);
    if (!row) return;
    Params = row->Params;
    BuffParams = row->BuffParams;
    LocalizationParams = row->LocalizationParams;
    RequiredTokenTags = row->RequiredTokenTags;
}

std::vector<EItemTag> EnemyTagTokenRequirementHelper::GetRequiredTags(const EnemyTagSO* tag) {
    std::vector<EItemTag> required;
    FillRequiredTags(tag, required);
    return required;
}

void EnemyTagTokenRequirementHelper::FillRequiredTags(const EnemyTagSO* tag, std::vector<EItemTag>& result) {
    result.clear();
    if (!tag) return;
    for (const EItemTag required : tag->RequiredTokenTags)
        if (required != EItemTag::None && std::ranges::find(result, required) == result.end())
            result.push_back(required);
}

bool EnemyTagTokenRequirementHelper::IsAvailableByOwnedTokenTags(const EnemyTagSO* tag,
                                                                 std::optional<Tags> ownedTokenTags) {
    return tag && IsAvailableByOwnedTokenTags(GetRequiredTags(tag), ownedTokenTags);
}

bool EnemyTagTokenRequirementHelper::IsAvailableByOwnedTokenTags(Tags requiredTokenTags,
                                                                 std::optional<Tags> ownedTokenTags) {
    return !ownedTokenTags || requiredTokenTags.empty() ||
           std::ranges::any_of(requiredTokenTags,
                               [&](EItemTag tag) { return IsSingleTagRequirementMet(tag, *ownedTokenTags); });
}

bool EnemyTagTokenRequirementHelper::IsSingleTagRequirementMet(EItemTag tag, Tags ownedTokenTags) {
    return tag == EItemTag::None || tag == EItemTag::Normal ||
           std::ranges::find(ownedTokenTags, tag) != ownedTokenTags.end();
}

}  // namespace game
