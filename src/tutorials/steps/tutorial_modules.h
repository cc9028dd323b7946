#pragma once

#include "tutorials/steps/tutorial_config.h"
#include "tutorials/steps/tutorial_effects.h"
#include "tutorials/steps/tutorial_views.h"

namespace engine {
class Camera;
class RectTransform;
}  // namespace engine

namespace game {
inline namespace TutorialSystem {

enum class ModulePositionMode : std::int32_t { TransformBased, Manual };
enum class TargetSpaceType : std::int32_t { CanvasSpace, WorldSpace };
enum class ModuleSizeType : std::int32_t { Auto, CustomSize };
enum class PlacementType : std::int32_t {
    Center,
    Top,
    Bottom,
    Left,
    Right,
    TopLeft,
    TopRight,
    BottomLeft,
    BottomRight
};

// Borrows a view while its step lasts, places it and animates it. Positions are in the canvas's units, from
// its middle.
class TutorialModuleBase : public ITutorialModule {
public:
    // Left open, the tutorial's.
    Ref<Canvas> targetCanvas;
    ModulePositionMode positionMode = ModulePositionMode::TransformBased;
    TargetSpaceType targetType = TargetSpaceType::CanvasSpace;
    Ref<engine::Transform> target;
    // For a target in another template: a root of the scene, then the name of something below it.
    std::string targetPath;
    PlacementType placementType = PlacementType::Center;
    bool constrainToCanvas = false;
    Vector2 positionOffset, manualPosition;
    ModuleSizeType sizeType = ModuleSizeType::Auto;
    Vector2 customSize{200, 100};
    EffectSettings effectSettings;

    bool IsActive() const override { return isActive_; }
    bool IsDeactivating() const override { return isDeactivating_; }
    void Initialize(const TutorialContext& context) override;
    void Activate() override;
    void Deactivate() override;
    void UpdateModule() override;
    void ForceDeactivateImmediate() override;

    // Null while it shows nothing.
    TutorialView* View() const { return view_.Get(); }
    Vector2 CalculatePosition(const RectTransform& view) const;

protected:
    virtual TutorialView* TakeView() = 0;
    // Gives the view its looks.
    virtual void OnActivate() = 0;
    virtual void OnDeactivate() {}
    virtual Vector2 GetTargetPosition(const RectTransform& view) const { return CalculatePosition(view); }
    virtual bool FollowsTarget() const { return true; }
    Vector2 CustomSizeOrZero() const {
        return sizeType == ModuleSizeType::CustomSize ? customSize : Vector2{};
    }

private:
    void PlaceView();

    Ref<TutorialView> view_;
    EffectSettings::Effects runtimeEffects_, runtimeExitEffects_;
    bool isActive_ = false, isDeactivating_ = false;
};

class ArrowModule : public TutorialModuleBase {
public:
    ArrowDirection direction = ArrowDirection::Down;
    Color color;
    float scale = 1;

    std::string_view ModuleName() const override { return "Arrow"; }
    // From now on it points up at the label from below. The camera is the one that draws the label, if its
    // canvas has none.
    void FollowRectBelow(engine::Transform& label, Camera* sourceCamera);
    // Holds for a view that is still to come, too.
    void SetVisible(bool isVisible);

private:
    TutorialView* TakeView() override { return TutorialUIPool::GetArrow(); }
    void OnActivate() override;
    void OnDeactivate() override { isVisible_ = true; }
    Vector2 GetTargetPosition(const RectTransform& view) const override;

    bool followRectBelow_ = false, isVisible_ = true;
    Ref<Camera> targetRenderCamera_;
};

class PopupModule : public TutorialModuleBase {
public:
    bool expandDownward = false;
    // Keys of the tutorial's table. Where one is empty, the raw text is shown.
    std::string localizedTitle, localizedContent, localizedButtonText;
    // Where there is one, fingers get it in place of a text that speaks of keys.
    std::string localizedTouchContent;
    std::string rawTitle, rawContent, rawButtonText = "OK";
    bool showButton = true;
    // The button doesn't end the step by itself.
    Event<> OnButtonClicked;

    std::string_view ModuleName() const override { return "Popup"; }
    void SetContent(std::string title, std::string content);
    // For tutorials that are built in code.
    void ConfigurePopup(std::string title, std::string content, bool confirm, Vector2 position, float width);
    // In place of raw texts: these follow a change of language.
    void SetContentKeys(std::string titleKey, std::string contentKey);
    void Initialize(const TutorialContext& context) override;
    void UpdateModule() override;

private:
    TutorialView* TakeView() override { return TutorialUIPool::GetPopup(); }
    void OnActivate() override;
    void OnDeactivate() override { subscriptions_.Clear(); }
    bool FollowsTarget() const override { return false; }
    void ShowTexts();

    std::string table_;
    bool forceRawText_ = false, waitsForClick_ = false, isForTouch_ = false;
    SubscriptionBag subscriptions_;
};

class SpriteModule : public TutorialModuleBase {
public:
    Ref<Sprite> sprite;
    Color color;
    bool preserveAspect = true;

    std::string_view ModuleName() const override { return "Sprite"; }

private:
    TutorialView* TakeView() override { return TutorialUIPool::GetSprite(); }
    void OnActivate() override;
};

}  // namespace TutorialSystem
}  // namespace game
