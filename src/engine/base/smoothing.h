#pragma once

#include "engine/base/vector.h"

#include <limits>

namespace engine {

// Smooth two-dimensional noise, 0 ≤ result ≤ 1; the same for the same place.
float PerlinNoise(float x, float y);

// Follows a target like a critically damped spring that never overshoots. `velocity` belongs to the caller
// and is kept between calls; it takes about `smoothTime` seconds to arrive. With a delta of 0 nothing moves.
float SmoothDamp(float current, float target, float& velocity, float smoothTime, float deltaSeconds,
                 float maxSpeed = std::numeric_limits<float>::infinity());
// In degrees, the short way round.
float SmoothDampAngle(float current, float target, float& velocity, float smoothTime, float deltaSeconds,
                      float maxSpeed = std::numeric_limits<float>::infinity());
Vector2 SmoothDamp(Vector2 current, Vector2 target, Vector2& velocity, float smoothTime, float deltaSeconds,
                   float maxSpeed = std::numeric_limits<float>::infinity());
Vector3 SmoothDamp(Vector3 current, Vector3 target, Vector3& velocity, float smoothTime, float deltaSeconds,
                   float maxSpeed = std::numeric_limits<float>::infinity());

}  // namespace engine
