#pragma once

#include <map>

#include "meta/unlocks/unlock_window.h"

namespace game {

class WeaponSkillDataSO;

// Sells the three levels of each weapon's own skill.
class WeaponSkillUnlockerPanel final : public UnlockWindow {
public:
    Ref<Label> progressText, selectedLevelText, selectedEffectTitleText;
    Ref<Image> selectedWeaponIcon;

    static bool ShouldDisplaySkill(const WeaponSkillDataSO* data);
    std::int32_t GetSavedLevel(const std::string& id) const;
    // Buys the next level.
    void UnlockSelected() override;

private:
    void Initialize() override;
    void LoadState() override;
    void RefreshCard(UnlockCard& card) override;
    void RefreshDetails() override;

    std::map<std::string, std::int32_t> unlockedLevels_;
};

}  // namespace game
