/*
 * Keeps an occluder in the list of its world's DrawSystem while it is live.
 */
#include "engine/render/occluder.h"

#include "engine/registry/register.h"
#include "engine/render/draw_system.h"
#include "engine/scene/world.h"

namespace engine {

void Occluder::OnLiveChanged(bool isLive) {
    auto& live = World().Module<DrawSystem>().occluders_;
    // Removing first rules out a second entry for the same occluder.
    std::erase_if(live, [this](const auto& cover) { return cover.occluder == this; });
    if (isLive) live.push_back({.occluder = this});
}

REGISTER_TYPE(Occluder).Field("footShare", &Occluder::footShare);

}  // namespace engine
