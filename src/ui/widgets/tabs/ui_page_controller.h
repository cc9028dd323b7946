#pragma once

#include "core/prelude.h"
#include "engine/base/event.h"
#include "engine/base/vector.h"
#include "engine/scene/component.h"

#include <vector>

namespace engine {
class Button;
class Image;
class SceneObject;
class Sprite;
}  // namespace engine

namespace game {

// What is visible together on one page.
struct PageData {
    std::vector<Ref<SceneObject>> pageObjects;

    PageData() = default;
    explicit PageData(std::vector<Ref<SceneObject>> objects) : pageObjects(std::move(objects)) {}
    bool operator==(const PageData&) const = default;
};

// Turns pages by two buttons, from the last to the first and back, with a dot for each page. Until the first
// ShowPage all stays as the scene has it.
class UIPageController : public Component {
public:
    Ref<Button> leftButton, rightButton;
    std::vector<PageData> pages;
    float zoomDuration = 0.2f;
    Vector3 zoomScale{1, 1, 1};
    bool UsePageIndicator = true;
    Ref<SceneObject> pageIndicatorParent;
    // One dot: a template with a picture.
    Ref<SceneObject> indicatorTemplate;
    Ref<Sprite> currentPageSprite, otherPageSprite;
    std::int32_t currentPage = 0;

    // Each time the controller is enabled.
    Event<> OnPageEnabled;
    // After every ShowPage.
    Event<std::int32_t> OnPageChanged;

    std::int32_t CurrentPage() const { return currentPage; }
    // Throws for a page that isn't there.
    void ShowPage(std::int32_t index);
    void ShowPreviousPage() { Turn(-1); }
    void ShowNextPage() { Turn(1); }
    // For pages that came or went: one dot each.
    void GenerateIndicators();
    void UpdateIndicators();
    // The sound under the pointer, while the button can be used.
    static void BindHoverAudio(Button* button);

    void OnCreate() override;
    void OnEnable() override { OnPageEnabled.Raise(); }

private:
    void BindEvents();
    void Turn(std::int32_t step);
    static void SetPageActive(const std::vector<Ref<SceneObject>>& pageObjects, bool isActive);
    void PlayZoomInAnimation(const std::vector<Ref<SceneObject>>& pageObjects) const;

    std::vector<Ref<Image>> indicators;
};

}  // namespace game
