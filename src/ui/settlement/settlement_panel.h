#pragma once

#include "engine/base/event.h"
#include "engine/scene/component.h"
#include "engine/scene/routine.h"
#include "engine/tween/tween.h"
#include "engine/ui/pointer/pointer_handlers.h"
#include "engine/ui/widgets/selectable.h"
#include "ui/settlement/settlement_config.h"

#include <array>

namespace engine {
class Button;
class CanvasGroup;
class Image;
class Label;
}  // namespace engine

namespace game {

class LevelManager;
class SettlementRankDisplay;

// The end of a run: won or lost, the three that dealt the most damage, and the player's build. It leads back
// to the camp or on into endless play. Members named WTS are about the build: weapon, tokens and skills.
class SettlementPanel : public Component, public PointerClickHandler {
public:
    enum class WTSEntryType : std::int32_t { Item, Divider };
    enum class WTSItemType : std::int32_t { Weapon, ActiveSkill, Token, PassiveSkill };
    struct WTSEntryData {
        WTSEntryType EntryType = WTSEntryType::Divider;
        std::string Id = {};
        WTSItemType ItemType = WTSItemType::Weapon;
        std::int32_t Stack = 0;
    };

    static Event<> OnSettlementShown;

    Ref<SettlementConfig> config;
    Ref<SceneObject> contentRect, bgRect;
    Ref<CanvasGroup> bgCanvasGroup;
    Ref<SceneObject> titleBanner;
    Ref<Image> titleBannerImage;
    Ref<Label> titleBannerText;
    Ref<SceneObject> mainPanelRect, timePanel;
    // In place of the best three, for somebody who has lost without a fight.
    Ref<SceneObject> emptyPodiumText;
    // The crystals are what the run leaves for the camp.
    Ref<Label> timeText, crystalsText;
    Ref<Button> returnButton, continueEndlessButton;
    // Where the return button leads: whoever loses the guided run hasn't seen the camp yet.
    Ref<SceneObject> campIcon, titleIcon;
    // Without a root for its pages, the whole build stands in the area itself.
    Ref<SceneObject> weaponTokenSkillRect, wtsPagesRoot;
    Ref<Button> wtsLeftPageButton, wtsRightPageButton;
    // Dividers count too.
    std::int32_t maxWtsElementCountPerPage = 8;
    // The first opens the view of the field and hides the window; the second brings the window back.
    Ref<Button> openButton, closeButton;

    // Each settlement of the level is shown once.
    void OnVictory() { BeginDisplay(true); }
    void OnDefeat() { BeginDisplay(false); }
    void ShowSettlement(bool isVictory);
    bool IsDisplayedSettlementCurrent() const;
    bool IsEntering() const { return mainSequence_.IsActive(); }
    // A click beside the buttons brings at once what is still to come in.
    void OnPointerClick(PointerEvent* event) override;

    // The weapon, the active skills, the tokens and the other passive skills, with dividers between the
    // groups.
    static std::vector<WTSEntryData> CollectBuild();
    // Goes round in both directions.
    void ShowWTSPage(std::int32_t pageIndex, bool playTurnEffect);
    std::int32_t WTSPageCount() const { return static_cast<std::int32_t>(wtsPages_.size()); }
    std::int32_t CurrentWTSPageIndex() const { return currentWtsPageIndex_; }

    void OnReturnButtonClicked();
    void OnContinueEndlessButtonClicked();
    void OnOpenButtonClicked();
    void OnCloseButtonClicked();

    void OnCreate() override;
    void OnEnable() override;
    void OnDisable() override { subscriptions_.Clear(); }
    void OnDestroy() override;

private:
    struct Page {
        Ref<SceneObject> object;
        std::vector<Ref<SceneObject>> items;
    };

    void BeginDisplay(bool isVictory);
    void FillRankCards(bool isVictory);
    void SetUpActionButtons(bool isVictory);
    void SetWindowPartsShown(bool isShown);
    bool IsMainMenuDue() const;
    Routine ContinueToEndless();

    void BuildWTSPages();
    SceneObject& CreateWTSPage();
    SceneObject* CreateWTSEntry(const WTSEntryData& entry, SceneObject& page) const;

    // ---- settlement_panel_motion.cpp
    void PrepareEntrance();
    void PlayEntrance();
    void AppendPodium(Sequence& entrance);
    void AppendBuild(Sequence& entrance);
    void PlayReturnButtonEntrance();
    void PlayContinueButtonEmphasis();
    void StartAttentionLoop();
    void ShakeContent();
    static void ShowToggle(Button& toggle);
    static void SwapToggles(Button& hidden, Button& shown);
    // The part of the continue button that moves; the button itself stays where the layout has put it.
    engine::Transform& ContinueMotion() const;

    // Gold, silver and bronze.
    std::array<Ref<SettlementRankDisplay>, 3> rankDisplays_;
    std::vector<Page> wtsPages_;
    std::int32_t currentWtsPageIndex_ = 0;

    Ref<LevelManager> displayedLevel_;
    std::int32_t displayedSettlementVersion_ = -1;
    bool isPanelVisible_ = true;
    bool isVictorySettlement_ = false;
    bool isContinuingToEndless_ = false, isReturning_ = false;

    Tween mainSequence_, attentionLoop_;
    // From the entrance's beginning.
    double secondsUntilButtons_ = 0;
    Vector2 contentRestingPosition_, bannerRestingPosition_, returnRestingPosition_, continueRestingPosition_;
    Ref<Sprite> plainReturnSprite_;
    LookSprites plainReturnLooks_;
    SubscriptionBag subscriptions_;
};

}  // namespace game
