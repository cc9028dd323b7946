#pragma once

#include "engine/base/event.h"
#include "engine/base/rect.h"
#include "ui/tooltips/buff_badge_strip.h"
#include "ui/tooltips/tooltip_tag_config.h"

#include <optional>

namespace engine {
class RectTransform;
}

namespace game {

// The base of every tooltip panel. Requests for a place or a new layout are gathered, and carried out once,
// just before the interface is drawn: the panel is shrunk and moved until it lies in its safe rectangle.
class TooltipDisplayer : public Component {
public:
    enum class TooltipUsageContext : std::int32_t { Default, Field };

    // In the coordinates of the panel's parent.
    struct Placement {
        Vector2 anchoredPosition;
        Vector2 pivot{0.5f, 0.5f};
        Vector2 anchorMin{0.5f, 0.5f}, anchorMax{0.5f, 0.5f};
        bool clampToSafeArea = true;
        bool fitToAnchoredSafeArea = false;  // It shrinks about its pivot, in place of moving.
    };

    Ref<SceneObject> SafeAreaRect;  // Shares its coordinates with the panel's parent.
    Ref<SceneObject> UIPanel;
    Vector2 offset;    // From the unit, in the shop.
    Vector2 boundary;  // From the edges of the safe area.

    virtual void SetData(TooltipDataPtr record);
    void SetUsageContext(TooltipUsageContext context) { currentUsageContext = context; }
    // Near the point in the shop, else in the lower right corner.
    void SetPos(Vector2 screenPos);
    // Beside the point, toward the middle of the screen.
    void SetPosForHB(Vector2 screenPos);
    void ApplyAnchoredLayoutAndFit(const Placement& placement, bool deferLayout);
    void RefreshLayoutAndFitToScreen(bool deferLayout, bool restorePosition);
    void RequestLayout();
    void Show();
    void Hide();
    bool IsShown() const;

    RectTransform* PanelRect() const;
    // Null while there are no badges.
    SceneObject* BuffBadgeRoot() const { return badgeStrip.ActiveRoot(); }
    Vector3 GetDesignPanelScale();
    float DesignWidth();
    Sprite* GetTagSprite(EItemTag tag) const {
        return tagConfigSO ? tagConfigSO->GetTagSprite(tag) : nullptr;
    }
    static std::string_view GetRarityText(std::int32_t rarity);
    // Lets the pointer through the object and all below it.
    static void ConfigurePassivePanel(SceneObject& panel);

    void OnCreate() override;
    void OnEnable() override;
    void OnDisable() override;

protected:
    // Rises whenever every text must be written anew.
    std::int32_t PresentationRevision() const { return presentationRevision_; }

    TooltipUsageContext currentUsageContext = TooltipUsageContext::Default;
    BuffBadgeStrip badgeStrip;

private:
    void Represent();
    void ApplyPendingLayout();
    void LayOutContent(RectTransform& panel);
    std::optional<Rect> SafeRect() const;
    // Of its usual scale.
    float ShareThatFits(const RectTransform& panel);
    void FitAndClamp(RectTransform& panel);
    Vector2 ToParent(Vector2 screenPos);
    // Of their upper edge over the item's middle, if the panel stands level with it. Both in the coordinates
    // of the panel's parent.
    float HeightOfBadgesBeside(float item);

    TooltipDataPtr data_;
    Ref<TooltipTagConfigSO> tagConfigSO;
    std::optional<Placement> placement_;
    std::optional<Vector3> designScale_;
    std::optional<float> designWidth_;
    bool layoutDirty_ = false, positionDirty_ = false, applyingLayout_ = false;
    bool isTooltipDisplayedOnRightSide_ = true;
    // Decided once for each item that is shown.
    std::optional<bool> badgesCoverItem_;
    Vector2 screenSize_;
    Rect safeArea_;
    std::int32_t presentationRevision_ = 0;
    std::vector<Subscription> subscriptions_;
};

}  // namespace game
