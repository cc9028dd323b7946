#include "skills/skill_texts.h"

#include "catalog/black_board/game_black_board.h"
#include "catalog/records/skill_data.h"
#include "core/language/localization_kit.h"
#include "core/logging/game_log.h"
#include "engine/base/text.h"
#include "player/weapon_skill_reward_catalog.h"
#include "skills/skill_data_manager.h"

#include <algorithm>

namespace game {

std::string SkillTexts::Table(const SkillDataSO& data) {
    return WeaponSkillRewardCatalog::IsReward(&data) ? "WeaponSkill" : "Skill";
}

std::string SkillTexts::Key(std::string_view id) {
    const std::vector<std::string> parts = Split(id, "_");
    return "S_" + (parts.size() > 1 ? parts[1] : std::string(id));
}

std::string SkillTexts::Name(const SkillDataSO& data) {
    return LocalizationKit::GetLocalizedText(Table(data), Key(data.ID) + "_Name");
}

std::string SkillTexts::Description(const SkillDataSO& data, std::int32_t level) {
    // The shop of this mode keeps to the player's picks.
    const GameBlackBoard* board = GameBlackBoard::TryGetExisting();
    if (SkillDataManager::IsToken(&data) && board && board->GetGameMode() == EGameMode::Pure)
        return LocalizationKit::GetLocalizedText("Skill", "TokenInPureMode");
    return LocalizationKit::GetLocalizedText(Table(data), Key(data.ID) + "_Desc", Arguments(data, level));
}

std::vector<std::string> SkillTexts::ExtractFormatsFromDescription(std::string_view description,
                                                                   bool countBareMarkers) {
    constexpr std::string_view kStart = "<SkillAttributeValue";
    std::vector<std::string> formats;
    for (std::size_t at = description.find(kStart); at != description.npos;
         at = description.find(kStart, at + 1)) {
        const std::string_view rest = description.substr(at + kStart.size());
        if (countBareMarkers && rest.starts_with('>')) formats.emplace_back("number");
        for (const std::string format : {"number", "percent", "int"})
            if (rest.starts_with(":" + format + ">")) formats.push_back(format);
    }
    return formats;
}

TextArguments SkillTexts::Arguments(const SkillDataSO& data, std::int32_t level) {
    const std::vector<float> values = data.GetSkillAttributeValues(level);
    std::vector<std::string> formats = ExtractFormatsFromDescription(data.Description);
    formats.resize(values.size(), "number");
    TextArguments arguments;
    for (std::size_t i = 0; i < values.size(); ++i) arguments.emplace_back(Highlight(values[i], formats[i]));
    return arguments;
}

TextArguments SkillTexts::CardArguments(const SkillDataSO& data, std::int32_t current, std::int32_t target) {
    const std::vector<float> before = data.GetSkillAttributeValues(current),
                             after = data.GetSkillAttributeValues(target);
    TextArguments arguments;
    for (const std::string& format : ExtractFormatsFromDescription(data.Description, false)) {
        const std::size_t i = arguments.size();
        if (i >= after.size()) {
            GameLog::LogErrorFormat("索引超出skillAttributeValues范围：{0}", i);
            break;
        }
        const std::string now = Highlight(before[i], format), next = Highlight(after[i], format);
        arguments.emplace_back(now == next ? next : now + " → " + next);
    }
    return arguments;
}

bool SkillTexts::HasRestToTell(const SkillDataSO& data) {
    const float seconds = data.SkillCastLimitValue;
    return data.SkillType == ESkillType::Active && data.SkillCastLimit == ESkillCastLimit::Cooldown &&
           seconds > 0 && std::ranges::none_of(data.SkillAttributeConfigs, [&](const auto& number) {
               return number.BaseValue == seconds && number.BonusValue < 0;
           });
}

TextArguments SkillTexts::RestArguments(const SkillDataSO& data) {
    return {Highlight(data.SkillCastLimitValue, "number")};
}

std::string SkillTexts::Rest(const SkillDataSO& data) {
    if (!HasRestToTell(data)) return {};
    return LocalizationKit::GetLocalizedText("UI_Gameplay", "SkillRest", RestArguments(data));
}

std::string SkillTexts::Highlight(float value, std::string_view format) {
    return "<color=red>" + SkillDataSO::FormatValue(value, format) + "</color>";
}

}  // namespace game
