#pragma once

#include "core/prelude.h"
#include "engine/base/ref.h"
#include "engine/base/vector.h"
#include "engine/tween/tween.h"
#include "engine/ui/pointer/pointer_event.h"

#include <string>
#include <vector>

namespace engine {
class CanvasGroup;
class Image;
}  // namespace engine

namespace game {

class CombinableUnit;
class TooltipDisplayer;

// How a panel slides in from the side of the screen. Its places are those of the left side, and are mirrored
// on the right.
struct SideSlide {
    float hiddenPosX = 0, shownPosX = 0;
    float slideInDuration = 0.3f, slideOutDuration = 0.2f;
    Ease slideInEase = Ease::OutBack, slideOutEase = Ease::InBack;

    float GetHiddenPosX(bool isOnRight) const { return isOnRight ? -hiddenPosX : hiddenPosX; }
    float GetShownPosX(bool isOnRight) const { return isOnRight ? -shownPosX : shownPosX; }

    // Each of these ends the movement that is under way.
    void SlideIn(SceneObject& panel, CanvasGroup& group, bool isOnRight) const;
    Tween SlideOut(SceneObject& panel, CanvasGroup& group, bool isOnRight) const;
    void Put(SceneObject& panel, CanvasGroup& group, bool isOnRight, bool isShown) const;
};

namespace recipe_help {

// Shows the tower's or gene's picture at so many canvas units a cell; any other id empties the image.
void ShowItemPicture(Image& image, const std::string& itemId, float cellSize);
// Shows the tooltip of a tower or gene as its record describes it. Null when there is none to show.
TooltipDisplayer* ShowItemTooltip(const std::string& itemId, SceneObject& anchor);
void HideItemTooltip();

// Finds the offers whose slots lie under a point of the screen.
class OfferProbe {
public:
    // Topmost first. What lies under a blocker of the pointer counts only when blockers are ignored.
    std::vector<CombinableUnit*> OffersAt(World& world, Vector2 screenPoint, bool ignoresBlockers);

private:
    std::vector<PointerHit> hits_;
};

}  // namespace recipe_help

}  // namespace game
