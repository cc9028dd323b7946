#pragma once

#include "core/prelude.h"
#include "engine/scene/world.h"

#include <string>

namespace engine {
class GraphicsDevice;
class Window;
}  // namespace engine

namespace game {

// The game from its first scene to its end: a world that is connected to the devices. The program and the
// play tests both start it this way. Its end tells everybody and unloads the scenes.
class RunningGame {
public:
    // Window and device must outlive it. Without a device nothing is drawn.
    RunningGame(Window& window, GraphicsDevice* device);

    // Loads the persistent scene, then the one asked for; with none, the game takes its own beginning. False,
    // with the reason in the log, when either can't be loaded.
    bool Start(const std::string& scene);
    void Step(double seconds);
    engine::World& World() { return world_; }

private:
    Window& window_;
    engine::World world_;
};

}  // namespace game
