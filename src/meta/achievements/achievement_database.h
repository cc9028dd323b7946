#pragma once

#include "catalog/records/achievement_key.h"
#include "core/scene/singleton.h"
#include "core/tables/table_data.h"
#include "engine/base/ordered_map.h"

#include <vector>

namespace game {

class AchievementDataSO;

// What is shown of an achievement where the player's language has no words for it. The id is its record's.
struct AchievementData : TableDataBase {
    std::string CnName, EnName, Key, Name, Description;
    std::int32_t Type = 0, TargetValue = 0;
    std::string IconPath;
};

// The rows of the table "AchievementData". It outlasts the scenes.
class AchievementDatabase : public Singleton<AchievementDatabase> {
public:
    // All three are null when there is no such row.
    static const AchievementData* LoadData(std::string_view id);
    const AchievementData* GetAchievementByID(std::string_view id) const { return achievementDict_.Find(id); }
    const AchievementData* FindByKey(AchievementKey key) const;
    const std::vector<const AchievementData*>& Achievements() const { return achievementList_; }
    const OrderedMap<std::string, AchievementData>& AchievementDict() const { return achievementDict_; }

    void OnCreate() override;

private:
    OrderedMap<std::string, AchievementData> achievementDict_;
    std::vector<const AchievementData*> achievementList_;
};

// The words of an achievement: those of the player's language, else its row's, else its record's.
struct AchievementTexts {
    static std::string Name(const AchievementDataSO& record);
    static std::string Description(const AchievementDataSO& record);
};

}  // namespace game
