#pragma once

#include "core/prelude.h"
#include "engine/ui/pointer/pointer_handlers.h"
#include "engine/ui/widgets/scroll_view.h"

#include <functional>

namespace engine {
class Image;
class Label;
class SpriteRenderer;
}  // namespace engine

namespace game {

class GameplayMapTheme;

// A miniature of a map's surroundings. Its sprites are copied into flat pictures, which the interface can
// clip and fade; the template itself is only read.
class EnvironmentUIPreview : public Component {
public:
    static constexpr const char* GeneratedRootName = "EnvironmentCrop (Generated)";

    // The template counts when there is no theme.
    Ref<SceneObject> environmentPrefab;
    Ref<GameplayMapTheme> theme;
    // Its width against its sprite's is the size of one art pixel.
    Ref<Image> pixelReference;
    // The point of the surroundings that stands in the middle.
    Vector2 cropCenter{6, 10};
    float environmentPixelsPerUnit = 16;

    void OnEnable() override { rebuildRequired_ = true; }
    void OnUpdate() override;

private:
    void Rebuild();
    void CopySprite(const SpriteRenderer& renderer, const Matrix4& toSource, SceneObject& crop) const;

    bool rebuildRequired_ = true;
    Vector2 lastSize_;
    float lastPixelSize_ = 0;
};

// Scrolls a description that may be too long, and goes back to the top when it changes.
class ModeDescriptionScroll : public ScrollView {
public:
    Ref<Label> description;

    void ResetToTop();
    // For whichever of them holds this text.
    static void ResetAbove(const Label* text);

    void OnCreate() override;
    void OnEnable() override { ResetToTop(); }
    void OnLateUpdate() override;

private:
    std::string lastText_;
    Vector2 lastViewportSize_;
    bool layoutDirty_ = true, resetToTop_ = true;
};

// Tells, beside the button that it sits on, what that costs or why it is locked.
class TeleportEntryCostBubble : public Component,
                                public PointerEnterHandler,
                                public PointerExitHandler,
                                public PointerClickHandler {
public:
    // An empty hint shows no bubble.
    void Initialize(std::function<std::string()> getHint, float offsetX = 0, float offsetY = 0,
                    bool alignTailToButtonCenter = false);

    void OnPointerEnter(PointerEvent* event) override;
    void OnPointerExit(PointerEvent* event) override;
    void OnPointerClick(PointerEvent* event) override;
    void OnLateUpdate() override;
    void OnDisable() override { SetHovered(false); }
    void OnDestroy() override;

private:
    void SetHovered(bool isHovered);
    void Refresh();
    void FollowButton();

    std::function<std::string()> getHint_;
    Ref<SceneObject> bubble_;
    Ref<Label> label_;
    Vector2 positionOffset_;
    std::string displayed_;
    bool alignTailToButtonCenter_ = false;
    bool hovered_ = false;
};

}  // namespace game
