#include "catalog/records/achievement_data.h"

#include "core/content/pictures.h"
#include "engine/registry/register.h"
#include "engine/render/sprite.h"

namespace game {

REGISTER_TYPE(AchievementDataSO)
    .Base<EntityDataSO>()
    .Field("Key", &AchievementDataSO::Key)
    .Field("Type", &AchievementDataSO::Type)
    .Field("TargetValue", &AchievementDataSO::TargetValue)
    .Field("Icon", &AchievementDataSO::Icon)
    .Field("LockedIcon", &AchievementDataSO::LockedIcon)
    .Field("HiddenUntilCompleted", &AchievementDataSO::HiddenUntilCompleted)
    .Field("IconPath", &AchievementDataSO::IconPath)
    .Field("RewardType", &AchievementDataSO::RewardType)
    .Field("RewardAmount", &AchievementDataSO::RewardAmount);

void AchievementDataSO::OnAssetEnabled() {
    FillPicture(Icon, "Sprites/Achievements/Achievement_" + Key);
    FillPicture(LockedIcon, "Sprites/Achievements/Locked");
}

}  // namespace game
