/*
 * Keeps a list of live volumes for each world, in the order they went live, and picks the profile
 * that applies from it. OnLiveChanged maintains the list, and Current only reads it.
 */
#include "engine/render/post_volume.h"

#include "engine/registry/register.h"
#include "engine/scene/world.h"

namespace engine {
namespace {

// The live volumes of a world, the last enabled at the end.
struct Volumes {
    explicit Volumes(World&) {}
    std::vector<const PostVolume*> live;
};

}  // namespace

void PostVolume::OnLiveChanged(bool isLive) {
    std::vector<const PostVolume*>& live = World().Module<Volumes>().live;
    // Erased first even when going live, so that a repeated call can't list the volume twice.
    std::erase(live, this);
    if (isLive) live.push_back(this);
}

const PostProfile* PostVolume::Current(class World& world) {
    const PostVolume* best = nullptr;
    for (const PostVolume* volume : world.Module<Volumes>().live)
        if (volume->profile && (!best || volume->priority >= best->priority)) best = volume;
    // Only the winner is tested: a profile of priority 5 that changes nothing still hides one of
    // priority 1.
    return best && !best->profile->DoesNothing() ? best->profile.Get() : nullptr;
}

REGISTER_TYPE(PostProfile)
    .Field("bloom", &PostProfile::bloom)
    .Field("bloomThreshold", &PostProfile::bloomThreshold)
    .Field("tint", &PostProfile::tint)
    .Field("saturation", &PostProfile::saturation);
REGISTER_TYPE(PostVolume).Field("profile", &PostVolume::profile).Field("priority", &PostVolume::priority);

}  // namespace engine
