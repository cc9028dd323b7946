/*
 * Moves a point towards a target by a limited distance, with one template for flat and spatial
 * vectors.
 */
#include "engine/base/vector.h"

namespace engine {
namespace {

template <class Vector>
Vector Step(Vector from, Vector to, float maxStep) {
    const Vector way = to - from;
    const float distance = way.Length();
    // Without the test for 0, a negative step would divide by 0 at the target.
    return distance <= maxStep || distance == 0 ? to : from + way * (maxStep / distance);
}

}  // namespace

Vector2 MoveTowards(Vector2 from, Vector2 to, float maxStep) {
    return Step(from, to, maxStep);
}
Vector3 MoveTowards(Vector3 from, Vector3 to, float maxStep) {
    return Step(from, to, maxStep);
}

}  // namespace engine
