/*
 * Draws a ring with one arc per level, the reached ones in one colour and the rest in another.
 * SetLevel stores the numbers and marks the mesh; OnPopulateMesh later lays out the angles, and
 * DrawArc turns each arc into a strip of triangles.
 */
#include "ui/widgets/looks/skill_level_ring.h"

#include "engine/registry/register.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace game {
namespace {

void SetLevelOf(SkillLevelRing& ring, std::int32_t currentLevel, std::int32_t maxLevel) {
    ring.SetLevel(currentLevel, maxLevel);
}

}  // namespace

REGISTER_TYPE(SkillLevelRing)
    .Base<Graphic>()
    .Field("radius", &SkillLevelRing::radius)
    .Field("thickness", &SkillLevelRing::thickness)
    .Field("segments", &SkillLevelRing::segments)
    .Field("gapAngleDeg", &SkillLevelRing::gapAngleDeg)
    .Field("filledColor", &SkillLevelRing::filledColor)
    .Field("unfilledColor", &SkillLevelRing::unfilledColor)
    .Operation("SetLevel", &SetLevelOf);

void SkillLevelRing::SetLevel(std::int32_t currentLevel, std::int32_t maxLevel) {
    // At least 1, since OnPopulateMesh divides by it. A current level above the maximum needs no
    // clamp: it just fills all arcs.
    _maxLevel = std::max(maxLevel, 1);
    _currentLevel = std::max(currentLevel, 0);
    MarkMesh();
}

void SkillLevelRing::OnPopulateMesh(GraphicMesh& mesh) {
    const auto count = static_cast<float>(_maxLevel);
    // What the gaps leave of the circle, shared out: 3 levels with gaps of 8 degrees give (360 -
    // 24) / 3 = 112 each, starting at 90, -30 and -150.
    const float arc = (360 - gapAngleDeg * count) / count;
    for (std::int32_t i = 0; i < _maxLevel; ++i) {
        const float start = 90 - (arc + gapAngleDeg) * static_cast<float>(i);
        DrawArc(mesh, start, start - arc, i < _currentLevel ? filledColor : unfilledColor);
    }
}

void SkillLevelRing::DrawArc(GraphicMesh& mesh, float from, float to, const engine::Color& color) const {
    for (std::int32_t step = 0; step <= segments; ++step) {
        const float part = std::clamp(static_cast<float>(step) / static_cast<float>(segments), 0.0f, 1.0f);
        const float angle = (from + (to - from) * part) * (std::numbers::pi_v<float> / 180);
        const Vector2 way{std::cos(angle), std::sin(angle)};
        const std::uint32_t outer = mesh.AddVertex(way * radius, color);
        const std::uint32_t inner = mesh.AddVertex(way * (radius - thickness), color);
        // The first step has no pair before it. Later, outer - 2 and outer - 1 are the outer and
        // inner vertex of the step before, which holds as long as the two are added in this order.
        if (step == 0) continue;
        mesh.AddTriangle(outer - 2, outer, inner);
        mesh.AddTriangle(outer - 2, inner, outer - 1);
    }
}

}  // namespace game
