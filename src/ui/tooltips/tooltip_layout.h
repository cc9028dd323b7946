#pragma once

#include "core/prelude.h"
#include "engine/base/rect.h"

#include <string>

namespace engine {
class Label;
}

namespace game {

// How a panel gets into a safe rectangle. `panel` is its own rectangle, measured from its pivot.
namespace tooltip_fit {

// The largest scale at which it fits anywhere.
float MaxScale(const Rect& panel, const Rect& safe);
// The largest scale at which it fits with its pivot where it is.
float MaxScaleAt(Vector2 pivot, const Rect& panel, const Rect& safe);
// The nearest place for the pivot. A panel that is too large is centred.
Vector2 ClampPivot(Vector2 pivot, const Rect& panel, Vector2 scale, const Rect& safe);

}  // namespace tooltip_fit

// Where a second panel goes beside a first.
struct TerrainTooltipLayout {
    enum class Side { Right, Left, Above, Below };

    static Rect GetRegion(const Rect& primary, const Rect& safe, float gap, Side side);
    // On the side where it has to shrink least. Empty when there is no room at all.
    static Rect PlaceSecondary(const Rect& primary, Vector2 size, const Rect& safe, float gap);
};

// Writes labels that may also be bound to a text of the language. A missing label is passed over.
struct TooltipTextBinding {
    static void SetResolved(Label* target, std::string_view value);
    static void SetLocalized(Label* target, std::string table, std::string entry);
};

}  // namespace game
