/*
 * Works out how far a tooltip must shrink and where it goes, and writes texts into labels. The
 * fitting functions keep no state: they take rectangles measured from the panel's pivot and return
 * a scale or a pivot, which TooltipDisplayer applies. TerrainTooltipLayout does the same for a
 * second panel beside a first, in whatever coordinates its caller uses throughout.
 */
#include "ui/tooltips/tooltip_layout.h"

#include "engine/base/numbers.h"
#include "engine/language/localized_text.h"
#include "engine/registry/register.h"
#include "engine/scene/object.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/text/label.h"

#include <algorithm>
#include <limits>

namespace game {
namespace {

// Of one edge that lies `reach` out from the pivot, with `room` to the safe edge on that side.
float MaxScaleForEdge(float reach, float room) {
    // An edge on the pivot or behind it sets no limit, and infinity drops out of the minimum that
    // callers take. A reach of 300 with 240 of room gives 0.8; a pivot outside the safe edge gives
    // 0.
    return reach > 0 ? std::max(room, 0.0f) / reach : std::numeric_limits<float>::infinity();
}

// Along one axis; the edge is measured from the pivot.
float GetMaxScaleForMinEdge(float pivot, float edge, float safeMin) {
    // The lower edge normally has a negative coordinate, so its reach is the negated value: edge
    // -200, pivot 50 and safe edge 0 give 50 / 200 = 0.25.
    return MaxScaleForEdge(-edge, pivot - safeMin);
}

float GetMaxScaleForMaxEdge(float pivot, float edge, float safeMax) {
    return MaxScaleForEdge(edge, safeMax - pivot);
}

float ClampPivotCoordinate(float pivot, float lowest, float highest) {
    // When the panel is larger than the space, the limits change places, and the middle lets it
    // stick out equally on both sides.
    return lowest <= highest ? Clamp(pivot, lowest, highest) : (lowest + highest) / 2;
}

}  // namespace

float tooltip_fit::MaxScale(const Rect& panel, const Rect& safe) {
    // May exceed 1, and ShareThatFits cuts that off. A panel of 600 by 900 in 1200 by 720 gets 0.8
    // from its height.
    return std::min(MaxScaleForEdge(panel.width, safe.width), MaxScaleForEdge(panel.height, safe.height));
}

float tooltip_fit::MaxScaleAt(Vector2 pivot, const Rect& panel, const Rect& safe) {
    return std::min({GetMaxScaleForMinEdge(pivot.x, panel.x, safe.x),
                     GetMaxScaleForMaxEdge(pivot.x, panel.XMax(), safe.XMax()),
                     GetMaxScaleForMinEdge(pivot.y, panel.y, safe.y),
                     GetMaxScaleForMaxEdge(pivot.y, panel.YMax(), safe.YMax())});
}

Vector2 tooltip_fit::ClampPivot(Vector2 pivot, const Rect& panel, Vector2 scale, const Rect& safe) {
    // The pivots at which an edge just touches the safe one. A panel from -200 to 200 at scale 0.5
    // in a space from 0 to 1000 may have its pivot from 100 to 900.
    const Vector2 lowest = safe.Min() - panel.Min() * scale, highest = safe.Max() - panel.Max() * scale;
    return {ClampPivotCoordinate(pivot.x, lowest.x, highest.x),
            ClampPivotCoordinate(pivot.y, lowest.y, highest.y)};
}

Rect TerrainTooltipLayout::GetRegion(const Rect& primary, const Rect& safe, float gap, Side side) {
    Vector2 min = safe.Min(), max = safe.Max();
    // Only the edge that faces the primary moves. Clamping keeps the region from turning inside
    // out: it shrinks to nothing where the primary leaves no room.
    switch (side) {
        case Side::Right: min.x = Clamp(primary.XMax() + gap, min.x, max.x); break;
        case Side::Left: max.x = Clamp(primary.x - gap, min.x, max.x); break;
        case Side::Above: min.y = Clamp(primary.YMax() + gap, min.y, max.y); break;
        case Side::Below: max.y = Clamp(primary.y - gap, min.y, max.y); break;
    }
    return Rect::FromMinMax(min, max);
}

Rect TerrainTooltipLayout::PlaceSecondary(const Rect& primary, Vector2 size, const Rect& safe, float gap) {
    if (size.x <= 0 || size.y <= 0) return {};
    Rect best;
    float bestScale = 0;
    for (const Side side : {Side::Right, Side::Left, Side::Above, Side::Below}) {
        const Rect region = GetRegion(primary, safe, gap, side);
        const float scale = std::min({1.0f, region.width / size.x, region.height / size.y});
        // On a tie the earlier side wins, so Right is preferred whenever the panel fits there at
        // full size. A region without extent gives 0 and is passed over.
        if (scale <= bestScale) continue;
        bestScale = scale;
        // From the primary's top left corner, the region's nearest place touches the primary's side.
        const Vector2 placed = size * scale;
        // The scale makes the panel fit its region, so the lower limit doesn't exceed the upper
        // one.
        best = {Clamp(primary.x, region.x, region.XMax() - placed.x),
                Clamp(primary.YMax() - placed.y, region.y, region.YMax() - placed.y), placed.x, placed.y};
    }
    return best;
}

void TooltipTextBinding::SetResolved(Label* target, std::string_view value) {
    if (!target) return;
    // Turned off first, so that a binding on the same label doesn't compete with the text written
    // here.
    if (auto* localized = target->TryGet<LocalizedText>()) localized->SetEnabled(false);
    target->SetText(value);
}

void TooltipTextBinding::SetLocalized(Label* target, std::string table, std::string entry) {
    auto* localized = target ? target->TryGet<LocalizedText>() : nullptr;
    if (!localized) return;
    // The binding is exchanged while the component is off. Turning it on again also reverses an
    // earlier SetResolved; a label without the component is left as it is.
    localized->SetEnabled(false);
    localized->binding.Set(std::move(table), std::move(entry));
    localized->SetEnabled(true);
}

// Keeps its rectangle as large as its parent's.
class AutoWidthAndHeight : public Component {
public:
    void OnUpdate() override {
        RectTransform* own = Transform().TryRect();
        const RectTransform* parent = Transform().Parent() ? Transform().Parent()->TryRect() : nullptr;
        if (own && parent) own->SetSizeDelta(parent->Size());
    }
};
REGISTER_TYPE(AutoWidthAndHeight);

}  // namespace game
