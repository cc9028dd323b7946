/*
 * Hands out ids: counting before use gives 1, 2, … and -1, -2, …, so no Tracked starts with 0.
 */
#include "engine/base/ref.h"

namespace engine {
namespace {
std::int32_t lastId = 0, lastContentId = 0;
}

Tracked::Tracked() : life_(++lastId, this) {}
Tracked::Tracked(ContentSeries) : life_(--lastContentId, this) {}
Tracked::~Tracked() {
    life_.End();
}

std::string Tracked::Description() const {
    return "#" + std::to_string(InstanceId());
}

}  // namespace engine
