#pragma once

#include "core/prelude.h"
#include "engine/scene/world.h"

#include <memory>
#include <string>

namespace engine {
class GraphicsDevice;
class Window;
}  // namespace engine

namespace game {

class DamageNotice;

// The game from its first scene to its end: a world that is connected to the devices. The program and the
// play tests both start it this way. Its end tells everybody and unloads the scenes.
//
// As soon as a file of its own turns out to be damaged or missing, the game ends and tells of it instead, in
// a world of that notice's own. A text that is found damaged during a run doesn't end it.
class RunningGame {
public:
    // Window and device must outlive it. Without a device nothing is drawn.
    RunningGame(Window& window, GraphicsDevice* device);
    ~RunningGame();

    // Loads the persistent scene, then the one asked for; with none, the game takes its own beginning. False,
    // with the reason in the log, when either can't be loaded.
    bool Start(const std::string& scene);
    void Step(double seconds);
    // Another one after a start or a step that met a damaged file.
    engine::World& World() { return *world_; }
    bool IsTellingOfDamage() const { return static_cast<bool>(notice_); }

private:
    void MakeWorld();
    bool LoadScenes();
    bool MustTell() const;
    void Tell();

    Window& window_;
    GraphicsDevice* device_;
    std::string scene_;
    std::unique_ptr<engine::World> world_;
    Ref<DamageNotice> notice_;
    bool playsWithoutTexts_ = false;
};

}  // namespace game
