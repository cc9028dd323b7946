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
    // The next level's price, beside the button.
    Ref<Label> actionCostText;
    Ref<Image> actionCostIcon;
    // A weapon that isn't named here shows the picture of its record.
    struct WeaponIconBinding {
        std::string WeaponId;
        Ref<Sprite> Icon;
    };
    std::vector<WeaponIconBinding> weaponIcons;

    static bool ShouldDisplaySkill(const WeaponSkillDataSO* data);
    std::int32_t GetSavedLevel(const std::string& id) const;
    // Buys the next level.
    void UnlockSelected() override;
    const WeaponSkillDataSO* SelectedData() const;

private:
    void Initialize() override;
    void LoadState() override;
    void RefreshCard(UnlockCard& card) override;
    void RefreshDetails() override;
    void RefreshProgress() const;
    void RefreshSelection() const;
    void RefreshUnlockButton() const;
    Ref<Sprite> WeaponIconOf(const std::string& weaponId) const;

    std::map<std::string, std::int32_t> unlockedLevels_;
};

}  // namespace game
