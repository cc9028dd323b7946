#pragma once

#include "core/content/entity_data.h"

namespace game {

// One achievement, in "SO/Achievements".
class AchievementDataSO : public EntityDataSO {
public:
    std::string Key;  // The name of an AchievementKey.
    std::int32_t Type = 0;
    std::int32_t TargetValue = 1;
    // Left open it is "Sprites/Achievements/Achievement_KEY".
    Ref<engine::Sprite> Icon;
    Ref<engine::Sprite> LockedIcon;  // Left open it is "Sprites/Achievements/Locked".
    bool HiddenUntilCompleted = false;
    std::string IconPath;
    std::int32_t RewardType = 0;
    std::int32_t RewardAmount = 0;

    void OnAssetEnabled() override;
};

}  // namespace game
