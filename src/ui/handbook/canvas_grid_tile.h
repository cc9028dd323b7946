#pragma once

#include "core/prelude.h"
#include "engine/base/color.h"
#include "engine/scene/component.h"
#include "engine/ui/pointer/pointer_handlers.h"

#include <optional>

namespace engine {
class Image;
}

namespace game {

class CanvasGridUnit;

// One cell of the handbook's grid. It passes the pointer on to the unit that lies on it, so that only the
// cells of a unit's shape answer for it.
class CanvasGridTile : public Component,
                       public PointerEnterHandler,
                       public PointerExitHandler,
                       public PointerClickHandler {
public:
    // For a developer: when set, it is green while the tile is taken.
    Ref<Image> debugBackground;

    RectTransform& RT() const { return Transform().MakeRect(); }
    Vector2Int Coord() const { return coord_; }
    void SetCoord(Vector2Int cell);
    // Makes it a cell of a unit's outline, which the pointer never hits.
    void ConfigureAsShapeVisual();

    bool IsOccupied() const { return OccupantUnit() != nullptr; }
    CanvasGridUnit* OccupantUnit() const;
    void SetOccupant(CanvasGridUnit& unit);
    // Only if it is this unit.
    void ClearOccupant(const CanvasGridUnit& unit);
    void ClearUnit();

    void SetBackgroundSuppressed(bool isSuppressed);
    void SetInteractionEnabled(bool isEnabled);

    void OnPointerEnter(PointerEvent* event) override;
    void OnPointerExit(PointerEvent* event) override;
    void OnPointerClick(PointerEvent* event) override;

private:
    Image& Background() const;
    void UpdateDebugColor(bool isOccupied) const;

    Vector2Int coord_;
    Ref<CanvasGridUnit> occupantUnit_;
    bool isShapeVisual_ = false;
    std::optional<Color> backgroundColorBeforeSuppress_;
};

}  // namespace game
