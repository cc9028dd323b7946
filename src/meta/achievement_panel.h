#pragma once

#include <set>
#include <vector>

#include "catalog/records/achievement_data.h"
#include "catalog/records/achievement_key.h"
#include "engine/input/key_codes.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/pointer/pointer_handlers.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/progress_bar.h"
#include "engine/ui/widgets/scroll_view.h"
#include "engine/ui/widgets/toggle.h"
#include "meta/modal_window.h"
#include "meta/sliding_knob.h"

namespace game {

class AchievementManager;

// The look of the window's filter: a toggle whose knob slides.
class AchievementOnlyLockedSwitch : public SlidingKnob {
public:
    void OnEnable() override;
    void OnDisable() override;

private:
    Subscription changes_;
};

// One tile of the window.
class AchievementEntryView : public Component, public PointerEnterHandler, public PointerExitHandler {
public:
    Ref<Image> icon;
    Ref<SceneObject> highlight;
    Ref<AchievementDataSO> Data;

    void SetSelected(bool isSelected);
    void OnPointerEnter(PointerEvent*) override { ShowFrame(true); }
    void OnPointerExit(PointerEvent*) override { ShowFrame(selected_); }

private:
    // Fainter round one that is only pointed at.
    void ShowFrame(bool isShown);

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
        return FindOrCreateFrom<AchievementPanel>(
            "Prefabs/UI/Achievement/AchievementUI",
            "[AchievementPanel] Missing prefab at Resources/Prefabs/UI/Achievement/AchievementUI.prefab.");
    }

    AchievementPanel()
        : ModalWindow({.openSound = AudioKey::_SFX_Interact_BaseInfo_Handbook_Open,
                       .closeSound = AudioKey::_SFX_Interact_BaseInfo_Handbook_Close,
                       .mufflesSound = true}) {}
    void OnCreate() override;
    void OnUpdate() override;

    static bool CloseAllOpenPanels() { return CloseAllOf<AchievementPanel>(); }
    // After achievements were granted or cleared from outside.
    void RefreshFromSave();

private:
    void OnOpened() override;
    void OnClosing() override { managerEvents_.Clear(); }
    void RefreshTexts() override;
    void RefreshEntries();
    void RefreshSelectedDetails();
    bool IsCompleted(const AchievementDataSO& record) const;
    void Select(AchievementDataSO* record);
    void RefreshProgress(const AchievementDataSO& record);
    Sprite* DisplayIcon(const AchievementDataSO& record) const;

    // In the order of their keys.
    std::vector<Ref<AchievementDataSO>> allAchievements_;
    std::vector<Ref<AchievementEntryView>> entries_;
    Ref<AchievementDataSO> selectedAchievement_;
    std::set<AchievementKey> completedThisSession_;
    // There is none in the camp.
    Ref<AchievementManager> achievementManager_;
    SubscriptionBag managerEvents_;
};

// Opens the window by a key.
class CampAchievementShortcut : public Component {
public:
    std::int32_t shortcutKey = key::kF1;

    void OnUpdate() override;
};

}  // namespace game
