#include "meta/achievements/game_achievement_rules.h"

#include "engine/registry/register.h"
#include "engine/storage/preferences.h"

namespace game {

Event<std::string_view> GameAchievementRules::OnGameEvent;

REGISTER_TYPE(GameAchievementRules);

namespace {

std::string PreferenceKeyOf(std::string_view id) {
    return "Milestone." + std::string(id);
}

}  // namespace

bool GameAchievementRules::IsUnlocked(std::string_view id) {
    return Preferences::Shared().GetInt(PreferenceKeyOf(id)) != 0;
}

void GameAchievementRules::UnlockTutorialComplete() {
    Preferences::Shared().SetInt(PreferenceKeyOf(AchievementIDs::CompleteTutorial), 1);
}

void GameAchievementRules::OnEnable() {
    gameEvents_ = OnGameEvent.Subscribe([](std::string_view name) {
        if (name == kTutorialCompleteEvent) UnlockTutorialComplete();
    });
}

}  // namespace game
