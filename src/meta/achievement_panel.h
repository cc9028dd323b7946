#pragma once

#include <vector>

#include "catalog/records/achievement_data.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/pointer/pointer_handlers.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/progress_bar.h"
#include "engine/ui/widgets/scroll_view.h"
#include "engine/ui/widgets/toggle.h"
#include "meta/modal_window.h"

namespace game {

class AchievementManager;

// The words of an achievement in the player's language.
struct AchievementTexts {
    static std::string Name(const AchievementDataSO& record);
    static std::string Description(const AchievementDataSO& record);
};

// One tile of the window.
class AchievementEntryView : public Component, public PointerEnterHandler, public PointerExitHandler {
public:
    Ref<Image> icon;
    Ref<SceneObject> highlight;
    Ref<AchievementDataSO> Data;

    void SetSelected(bool isSelected);
    void OnPointerEnter(PointerEvent*) override { highlight->SetActive(true); }
    void OnPointerExit(PointerEvent*) override { highlight->SetActive(selected_); }

private:
    bool selected_ = false;
};

// The window of achievements: a tile for each, and the words and the progress of the chosen one.
class AchievementPanel final : public ModalWindow {
public:
    Ref<SceneObject> tileTemplate;
    Ref<ScrollView> scrollRect;
    Ref<Toggle> onlyLockedToggle;
    Ref<Label> unlockProgressText, achievementNameText, achievementDescriptionText;
    Ref<Image> achievementIcon;
    Ref<ProgressBar> progressBar;
    Ref<Sprite> hiddenAchievementIcon;

    static AchievementPanel* FindOrCreate() {
        return FindOrCreateFrom<AchievementPanel>("Prefabs/UI/Achievement/AchievementUI");
    }
    // True when one was open.
    static bool CloseAllOpenPanels() { return CloseIfOpen<AchievementPanel>(); }

    AchievementPanel()
        : ModalWindow(AudioKey::_SFX_Interact_BaseInfo_Handbook_Open,
                      AudioKey::_SFX_Interact_BaseInfo_Handbook_Close) {}
    void OnCreate() override;
    void OnUpdate() override;

    // After achievements were granted or cleared from outside.
    void RefreshFromSave();

private:
    void OnOpened() override;
    void OnClosing() override { managerEvents_.Clear(); }
    void RefreshTexts() override;
    void RefreshEntries();
    void Select(AchievementDataSO* record);
    void RefreshProgress(const AchievementDataSO& record);
    Sprite* DisplayIcon(const AchievementDataSO& record) const;

    // In the order of their keys.
    std::vector<Ref<AchievementDataSO>> allAchievements_;
    std::vector<Ref<AchievementEntryView>> entries_;
    Ref<AchievementDataSO> selectedAchievement_;
    // There is none in the camp.
    Ref<AchievementManager> achievementManager_;
    SubscriptionBag managerEvents_;
};

// Opens the window by a key.
class CampAchievementShortcut : public Component {
public:
    void OnUpdate() override;
};

}  // namespace game
