#pragma once

#include "core/prelude.h"
#include "engine/base/color.h"
#include "engine/base/event.h"
#include "engine/base/rect.h"
#include "engine/scene/component.h"

namespace engine {
class Button;
class Image;
class Label;
class LayoutGroup;
class Sprite;
}  // namespace engine

namespace game {
inline namespace TutorialSystem {

enum class ArrowDirection : std::int32_t {
    Up,
    Down,
    Left,
    Right,
    TopLeft,
    TopRight,
    BottomLeft,
    BottomRight
};
enum class PopupPosition : std::int32_t {
    Center,
    Top,
    Bottom,
    Left,
    Right,
    TopLeft,
    TopRight,
    BottomLeft,
    BottomRight,
    Custom
};

// What is seen of a module. It has a canvas group on its object.
class TutorialView : public Component {
public:
    void Show();
    void Hide();
};

class TutorialArrowUI : public TutorialView {
public:
    // Points up, and lies on a child.
    Ref<Image> arrowImage;

    static float GetRotationAngle(ArrowDirection direction, float rotationOffset);
    // The offset turns the rectangle alone, and so chooses which of its edges the tip lies on.
    void Setup(ArrowDirection direction, float rotationOffset, const Color& color, float scale);
};

class TutorialPopupUI : public TutorialView {
public:
    static constexpr float DefaultLayoutBottomPadding = 24, TriangleLayoutBottomPadding = 48;

    struct Contents {
        std::string title, content, buttonText;
        bool showButton = true;
        // Tells that a click anywhere goes on.
        bool showTriangle = false;
        // 0 is the template's.
        float width = 0;
        bool expandDownward = false;
    };

    Ref<Label> titleText, contentText, buttonText;
    Ref<Button> confirmButton;
    Ref<SceneObject> buttonContainer;
    Ref<Image> triangleImage;
    Ref<LayoutGroup> verticalLayoutGroup;
    Event<> OnButtonClick;

    void Setup(const Contents& contents);
    void ApplyPosition(PopupPosition position, Vector2 customPosition, Vector2 offset = {});
    // Where it stands while nothing is in its way.
    Rect PlaceIn(const RectTransform& space) const;

    void OnCreate() override;
    void OnLateUpdate() override;

private:
    void SetupTriangle(bool isShown);
    // How far it must go from its place to leave whole what the player is reading.
    Vector2 FindWayClear();

    float ownWidth_ = 0;
    // How far it is from its place, and how far it will be.
    Vector2 shift_, goal_;
    // When it last looked.
    std::vector<Rect> thingsToRead_;
    // It stands clear when it comes, and glides when something comes up later.
    bool isNew_ = false;
};

class TutorialSpriteUI : public TutorialView {
public:
    // A size of zero is the sprite's own.
    void Setup(const Ref<Sprite>& sprite, const Color& color, Vector2 size, bool preserveAspect);
};

// The idle views. Those that are asked for beyond them are made; null, with an error, without a template.
class TutorialUIPool {
public:
    static void Initialize(Ref<SceneObject> arrow, Ref<SceneObject> popup, Ref<SceneObject> sprite,
                           Ref<SceneObject> container);
    static void PrewarmPool(int arrows, int popups, int sprites);
    static TutorialArrowUI* GetArrow();
    static TutorialPopupUI* GetPopup();
    static TutorialSpriteUI* GetSprite();
    static void Return(TutorialView* view);
    static void Clear();

private:
    static TutorialArrowUI* CreateArrow();
    static TutorialPopupUI* CreatePopup();
    static TutorialSpriteUI* CreateSprite();
};

}  // namespace TutorialSystem
}  // namespace game
