#pragma once

#include "core/prelude.h"
#include "engine/base/event.h"

namespace engine {
class DrawSink;
class World;
}  // namespace engine

namespace game {

class VeskContext;

// Draws the last finished frame of the interface, in pixels of the screen.
class VeskRenderPass {
public:
    static void Record(const VeskContext& context, DrawSink& sink);
};

// Hangs the pass into a world, over the finished picture and its effects:
// world.Module<VeskRendererFeature>().
class VeskRendererFeature {
public:
    explicit VeskRendererFeature(World& world);

private:
    Subscription renderPass_;
};

}  // namespace game
