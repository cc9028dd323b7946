#pragma once

#include "core/prelude.h"
#include "engine/base/event.h"
#include "engine/scene/component.h"
#include "engine/tween/tween.h"
#include "ui/widgets/windows/open_window.h"

namespace engine {
class Button;
class CanvasGroup;
class Image;
class Label;
class Sprite;
class Toggle;
}  // namespace engine

namespace game {

// One row of the ranking.
class RankContent : public Component {
public:
    Ref<Image> rankIcon, weaponIcon;
    Ref<Label> damageText, killCountText;

    // The picture keeps its proportions within the icon's rectangle; none hides the icon.
    void SetData(const Ref<Sprite>& sprite, std::int64_t damage, std::int32_t killCount);
    void Show();
    void Hide();
};

// Ranks the run's sources of damage while the game stands still. It also has the switches for the damage
// numbers on the units.
class RankingPanel : public Component {
public:
    // Both say whether the window is open now.
    static Event<bool> OnGamePaused, OnRankingStateChanged;

    std::vector<Ref<RankContent>> rankContents;
    Ref<SceneObject> bgRect, contentRect;
    Ref<CanvasGroup> ContentCanvasGroup, BgCanvasGroup;
    Ref<Sprite> playerIcon;
    // Real seconds between two rows, unless they are shown at once.
    float showDelay = 1;
    float animationDuration = 0.5f;
    Ease openEase = Ease::OutBack, closeEase = Ease::InBack;
    Ref<Toggle> RoundDamageToggle, TotalDamageToggle;
    Ref<Button> CloseButton;
    Ref<SceneObject> NoInformationText;

    bool IsOpen() const { return place_.IsOpen(); }
    std::int32_t GetShownCount() const { return shownCount_; }
    // Gives the number of rows.
    std::int32_t ShowRanking(bool immediate);
    void HideAll();

    void OnCreate() override;
    void OnEnable() override;
    void OnStart() override;
    void OnDisable() override { subscriptions_.Clear(); }
    void OnDestroy() override;

private:
    void FillRows(bool immediate);
    void SetUsable(bool isUsable);
    void HideRows();

    OpenWindow place_{[this] { HideAll(); }};
    std::int32_t shownCount_ = 0;
    Vector3 contentOriginalScale_{1, 1, 1};
    SubscriptionBag subscriptions_;
};

}  // namespace game
