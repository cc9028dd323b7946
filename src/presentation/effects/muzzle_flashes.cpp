/*
 * Draws the flash of a shot as three particles, one in the glow system and two in the flame
 * system. Show drops a shot that would only repeat the last flash, then settles the place and the
 * tint and emits. The last flash shown is all that it remembers between calls.
 */
#include "presentation/effects/muzzle_flashes.h"

#include "engine/registry/register.h"
#include "engine/render/particle_system.h"
#include "field/grid/grid_cells_group.h"

#include <algorithm>
#include <cmath>

namespace game {

REGISTER_TYPE(MuzzleFlashTint)
    .Field("bullet", &MuzzleFlashTint::bullet)
    .Field("color", &MuzzleFlashTint::color);
REGISTER_TYPE(MuzzleFlashes)
    .Field("glow", &MuzzleFlashes::glow)
    .Field("flame", &MuzzleFlashes::flame)
    .Field("tints", &MuzzleFlashes::tints)
    .Field("color", &MuzzleFlashes::color);

namespace {

// The cosine of 60 degrees: a shot of the same frame and origin that lies closer than this to the
// last flash adds none.
constexpr float kSameFanCosine = 0.5f;
constexpr float kCoreShare = 0.52f;

// Where the ray leaves the footprint's box; its origin, if that lies outside.
Vector2 PointOfLeaving(const GridCellsGroup& footprint, Vector2 origin, Vector2 direction) {
    const Vector2 half =
        Vector2Int{footprint.Width(), footprint.Height()}.ToFloat() * (GridCellsGroup::CELL_SIZE / 2);
    const Vector2 from = origin - footprint.Center();
    if (std::abs(from.x) > half.x || std::abs(from.y) > half.y) return origin;
    // No way out of the box is longer than this, so it is a harmless start for the minimum. With a
    // half size of 1 by 1, the centre as origin and a direction of (0.6, 0.8), the sides are 1.67
    // and 1.25 away, and 1.25 wins.
    float way = half.x * 2 + half.y * 2;
    if (direction.x != 0) way = std::min(way, (std::copysign(half.x, direction.x) - from.x) / direction.x);
    if (direction.y != 0) way = std::min(way, (std::copysign(half.y, direction.y) - from.y) / direction.y);
    return origin + direction * way;
}

}  // namespace

void MuzzleFlashes::Show(Vector2 origin, Vector2 direction, const Sprite* bullet,
                         const GridCellsGroup* footprint) {
    if (!glow || !flame || direction == Vector2::Zero()) return;
    direction = direction.Normalized();
    const auto frame = static_cast<std::int64_t>(Clock().Frame());
    if (frame == lastFrame_ && origin == lastOrigin_ && Dot(direction, lastDirection_) > kSameFanCosine)
        return;
    lastFrame_ = frame;
    lastOrigin_ = origin;
    lastDirection_ = direction;

    const auto own =
        std::ranges::find_if(tints, [&](const auto& tint) { return tint.bullet.Get() == bullet; });
    ParticleOverrides flash{
        .position = Vector3(footprint ? PointOfLeaving(*footprint, origin, direction) : origin),
        .velocity = Vector3(direction * flame->startSpeed.Max()),
        .rotation = std::atan2(direction.y, direction.x),
        .color = own != tints.end() ? own->color : color};
    glow->Emit(1, flash);
    flame->Emit(1, flash);
    // The second flame is a smaller core, and without an override it keeps the system's own
    // colour.
    flash.size = flame->startSize.Max() * kCoreShare;
    flash.color.reset();
    flame->Emit(1, flash);
}

}  // namespace game
