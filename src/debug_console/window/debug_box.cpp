/*
 * Gathers the enabled box, polygon and circle colliders of a world as closed outlines and draws
 * them as lines behind the debug interface. Each CornersOf gives a shape's corners before its
 * offset, AddOutlines applies the offset and the transform, and DrawIfPresent projects the result
 * with the main camera. Nothing is kept between calls: each drawing searches the world again.
 */
#include "debug_console/window/debug_box.h"

#include "debug_console/ui/vesk_context.h"
#include "engine/bodies/collider.h"
#include "engine/render/camera.h"
#include "engine/scene/world.h"

namespace game {
namespace {

constexpr Color32 kRed{255, 0, 0, 255}, kBlue{0, 0, 255, 255}, kGreen{0, 255, 0, 255};

std::vector<Vector2> CornersOf(const BoxCollider& box) {
    const Vector2 half = box.Size() / 2;
    return {{-half.x, -half.y}, {half.x, -half.y}, half, {-half.x, half.y}};
}

std::vector<Vector2> CornersOf(const PolygonCollider& polygon) {
    return polygon.Points();
}

std::vector<Vector2> CornersOf(const CircleCollider& circle) {
    // With 32 corners, i = 8 gives an angle of pi / 2 and so the point (0, radius).
    constexpr int kCorners = 32;
    std::vector<Vector2> corners;
    for (int i = 0; i < kCorners; ++i) {
        const float angle = 2 * kPi * static_cast<float>(i) / kCorners;
        corners.push_back(Vector2{std::cos(angle), std::sin(angle)} * circle.Radius());
    }
    return corners;
}

template <class Shape>
void AddOutlines(const World& world, Color32 color, std::vector<DebugBox::Outline>& outlines) {
    for (const Shape* shape : world.FindAll<Shape>(true)) {
        if (!shape->IsEnabled()) continue;
        // The reference into the list holds only until the next emplace_back, so it is taken anew
        // for each shape.
        auto& corners = outlines.emplace_back(DebugBox::Outline{{}, color}).corners;
        for (const Vector2 corner : CornersOf(*shape))
            corners.push_back(shape->Transform().PointToWorld(
                {corner.x + shape->Offset().x, corner.y + shape->Offset().y, 0}));
    }
}

}  // namespace

std::vector<DebugBox::Outline> DebugBox::CollectOutlines() const {
    std::vector<Outline> outlines;
    AddOutlines<BoxCollider>(World(), kRed, outlines);
    AddOutlines<PolygonCollider>(World(), kBlue, outlines);
    AddOutlines<CircleCollider>(World(), kGreen, outlines);
    return outlines;
}

void DebugBox::DrawIfPresent() {
    engine::World& world = engine::World::Current();
    const DebugBox* box = world.FindFirst<DebugBox>();
    const Camera* camera = world.Module<Cameras>().Main();
    if (!box || !box->IsLive() || !camera) return;
    VeskContext& context = VeskContext::Current();
    const auto toInterface = [&](Vector3 place) {
        const Vector3 onScreen = camera->WorldToScreen(place);
        // The interface counts y down from the top: on a screen 720 high, 700 becomes 20.
        return Vector2{onScreen.x, context.ScreenSize.y - onScreen.y};
    };
    for (const auto& [corners, color] : box->CollectOutlines())
        for (std::size_t i = 0; i < corners.size(); ++i)
            context.DrawListBackground.AddLine(toInterface(corners[i]),
                                               toInterface(corners[(i + 1) % corners.size()]), color);
}

}  // namespace game
