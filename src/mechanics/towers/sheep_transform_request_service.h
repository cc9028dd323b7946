#pragma once

#include "core/prelude.h"

#include <cstdint>

namespace game {

class SheepReplacementService;

// Enemies that will be sheep one frame later.
class SheepTransformRequestService {
public:
    // UNBUILT: must carry out the requests that are due.
    void Tick(std::int32_t /*frame*/, SheepReplacementService&) {}
};

}  // namespace game
