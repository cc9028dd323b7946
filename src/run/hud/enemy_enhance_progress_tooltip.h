#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"

#include <string>

namespace engine {
class Image;
class Label;
class Material;
class ScrollView;
struct PointerEvent;
}  // namespace engine

namespace game {

class EnemyEnhanceProgressFlag;
class EnemyTagSO;
class RarityColorController;

// Tells about the round of a flag. The difficulty's badge borrows it for a longer text that scrolls.
class EnemyEnhanceProgressTooltip : public Component {
public:
    // What is shown and hidden, and the panel in it whose width is set.
    Ref<SceneObject> tooltip, panelRect;
    Ref<Image> icon;
    Ref<SceneObject> iconPlaceholder;
    Ref<Label> label;
    // What is moved; none means `tooltip`.
    Ref<SceneObject> tooltipRectTransform;
    float enemyTooltipWidth = 600;
    float difficultyTooltipWidth = 650;
    Vector2 offset{10, -10};
    Ref<RarityColorController> rarityColorController;
    Ref<Material> redMaskMaterial;

    EnemyEnhanceProgressFlag* CurrentFlag() const { return currentFlag_.Get(); }
    void ShowTooltip(EnemyEnhanceProgressFlag* flag);
    void HideTooltip();
    void SetTooltipData(const EnemyTagSO* tag, std::int32_t round);
    static std::string GetRoundDescription(std::int32_t round);

    void ShowDetails(const SceneObject& target, std::string_view description);
    void ScrollDetails(PointerEvent* event);

    void OnCreate() override;

private:
    RectTransform& MovedRect() const;
    void SetIconVisible(bool isVisible);
    void ApplyRedMask();
    void SetTooltipPosition(const SceneObject& target);
    void EnsureDetailsScroll();
    void SizeDetails(const RectTransform& canvas);
    void ClampDetailsToCanvas(const RectTransform& canvas);

    Ref<EnemyEnhanceProgressFlag> currentFlag_;
    Ref<ScrollView> detailsScroll_;
    Ref<Label> detailsLabel_;
    // Where the flags' tooltip stands; the details move it away.
    Vector2 homePosition_;
};

}  // namespace game
