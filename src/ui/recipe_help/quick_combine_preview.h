#pragma once

#include "core/scene/singleton.h"
#include "engine/base/event.h"
#include "engine/scene/routine.h"
#include "ui/recipe_help/recipe_help_parts.h"

namespace engine {
class Label;
}

namespace game {

class GridUnit;
struct CombinableData;

// Shows a recipe's result, and its tooltip, at the side of the screen.
class QuickCombinePreviewPanel : public Component {
public:
    // Mirrored on the right side, so that the panel's places hold for both.
    Ref<SceneObject> content;
    Ref<SceneObject> panelRect;
    Ref<CanvasGroup> canvasGroup;
    Ref<Label> title;
    Ref<Image> targetImage;
    Ref<SceneObject> tooltipAnchor;
    // From the upper corner of the screen on the panel's side.
    Vector2 tooltipTargetPosition{0, -370};
    SideSlide slide{.hiddenPosX = -300, .shownPosX = 20};

    bool IsShowing() const { return isShowing_; }
    const std::string& TargetID() const { return targetId_; }
    // By its key.
    void SetTitle(std::string key);
    void Show(const std::string& sourceA, const std::string& sourceB, const std::string& target,
              bool showOnRight);
    void Hide();
    void HideImmediate();

    void OnCreate() override { HideImmediate(); }
    void OnUpdate() override;

private:
    void ApplySide(bool showOnRight);
    void SetHiddenByKey(bool isHidden);
    Routine ShowTooltipNextFrame();
    void ShowTooltip(bool slidesIn);
    void HideTooltip();

    std::string targetId_;
    bool isShowing_ = false, isHiding_ = false, isHiddenByAlt_ = false;
    bool currentShowOnRight_ = false;
    bool isTooltipShown_ = false;
    Tween currentTooltipTween_;
    RoutineHandle pendingTooltip_;
};

// While a unit is dragged over a partner, previews what the two would make.
class QuickCombinePreviewManager : public Singleton<QuickCombinePreviewManager> {
public:
    static constexpr std::string_view PREF_KEY_ENABLED = "QuickCombinePreview_Enabled";

    Ref<QuickCombinePreviewPanel> previewPanel;
    // A drag left of this place of the world has its preview on the right.
    float previewAnchorWorldXThreshold = 0;

    // The player's choice, which is kept in the preferences. QuickCombinePreviewToggle changes it.
    void SetPreviewEnabled(bool isEnabled);
    void LoadSettings();
    void SaveSettings() const;

    void OnCreate() override;
    void OnEnable() override;
    void OnUpdate() override;
    void OnDisable() override { subscriptions_.Clear(); }

private:
    struct Preview {
        Ref<CombinableUnit> partner;
        const CombinableData* recipe = nullptr;
        bool showOnRight = false;
        bool operator==(const Preview&) const = default;
    };

    CombinableUnit* FindPartner();
    void ShowPreview(const Preview& preview);
    void EndDrag();

    bool isPreviewEnabled_ = true;
    Ref<CombinableUnit> currentPickedCombinableUnit_;
    Preview shown_;
    recipe_help::OfferProbe offerProbe_;
    SubscriptionBag subscriptions_;
};

// The switch on the page of settings, which is also there where nothing can be dragged.
class QuickCombinePreviewToggle : public Component {
public:
    void OnCreate() override;
};

}  // namespace game
