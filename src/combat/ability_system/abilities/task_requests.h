#pragma once

#include "combat/ability_system/values/handles.h"
#include "engine/base/vector.h"

#include <cstdint>

namespace game {

enum class TargetQueryShape2D : std::int32_t { Circle, Box, Sector, Ray, Nearest };

struct TargetQuery2DRequest {
    TargetQueryId queryId;  // for the caller
    EntityHandle source;    // never found itself
    TargetQueryShape2D shape = TargetQueryShape2D::Circle;
    engine::Vector2 center;     // a ray's start
    engine::Vector2 direction;  // of a sector or ray; zero means +x
    engine::Vector2 size;       // of a box; y is a ray's width
    float radius = 0;
    float angle = 0;     // degrees: a box's turn, a sector's opening
    float distance = 0;  // a ray's length
    std::int32_t layerMask = 0;
    std::int32_t maximumResults = 0;  // 0 or less: as many as fit
    float waitPollingInterval = 0;    // seconds; 0 or less: as the service likes
};

struct GameplayMoveRequest2D {
    EntityHandle entity;
    engine::Vector2 destination;
    float speed = 0;  // world units a second, above 0
    bool lockMovement = false;
};

}  // namespace game
