#pragma once

#include <string_view>

#include "core/prelude.h"
#include "engine/base/vector.h"

namespace engine {
class SceneObject;
class Sprite;
}  // namespace engine

namespace game {
class BulletRuntime;
struct BulletHitContext;
}  // namespace game

// What the areas that statuses leave on the field have in common.
namespace game::area_parts {

// Where a hit leaves its area: under the target while that is on the field, else where it was hit.
Vector3 PositionUnderTarget(const BulletRuntime& bullet, const BulletHitContext& hit);
// One of the template's pictures, or null when it has no choice of them.
Sprite* PickVariantSprite(SceneObject* areaTemplate);

}  // namespace game::area_parts
