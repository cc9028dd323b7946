#pragma once

#include "core/prelude.h"
#include "engine/base/function_ref.h"
#include "engine/input/key_codes.h"
#include "engine/render/bitmap.h"
#include "engine/scene/world.h"

#include <memory>
#include <string>
#include <string_view>

namespace engine {
class Window;
}

namespace game {

class RunningGame;

// What the pointer aims at. It is looked up anew each time, so a drag follows a target that moves.
class Aim {
public:
    // An interface element by the middle of its rectangle, anything else by its position.
    Aim(const SceneObject& object);
    Aim(const Component& component) : Aim(component.Object()) {}
    // A place in the world, as the main camera shows it.
    static Aim InWorld(Vector3 position);
    // A pixel from the lower left corner of the picture.
    static Aim OnScreen(Vector2 pixel);

    Vector2 Pixel(World& world) const;

private:
    enum class Kind { Object, World, Screen };
    Aim(Kind kind, Vector3 place) : kind_(kind), place_(place) {}

    Kind kind_;
    Vector3 place_;
    Ref<SceneObject> object_;
};

struct PlayOptions {
    // Empty for the game from its beginning.
    std::string scene = "Gameplay";
    std::uint32_t seed = 1;
    int width = 1280, height = 720;
    std::string language = "en";
};

// Plays the real game without a window and without waiting. All input goes the way that a player's does.
class GameDriver {
public:
    static constexpr double kFrameSeconds = 1.0 / 60;

    GameDriver();
    ~GameDriver();

    // Starts as the program does and runs the first frame. A running game is quit first, and its saves and
    // preferences stay, as after a restart. Throws when the scene can't be loaded.
    void Start(const PlayOptions& options = {});
    void Quit();
    bool IsRunning() const { return game_ != nullptr; }
    engine::World& World() const;

    // ---- time; seconds are those of the player, whatever the game's time scale
    void Step(int frames = 1);
    // One frame that takes as long as this: a slow computer, or one that hangs.
    void StepFor(double seconds);
    void Run(double seconds);
    // False when the time has run out first.
    [[nodiscard]] bool RunUntil(FunctionRef<bool()> condition, double seconds = 10);

    // ---- finding things; these throw when there is none
    // An active object by its name, or by the end of its path: "Shop/Reroll".
    SceneObject& Find(std::string_view path) const;
    SceneObject* TryFind(std::string_view path) const;
    template <class T>
    T& Find() const {
        if (T* found = World().FindFirst<T>(true)) return *found;
        ThrowNotFound(typeid(T).name());
    }

    // ---- keys and mouse buttons, by the codes of `key::`; each change takes a frame
    void HoldKey(std::int32_t code);
    void ReleaseKey(std::int32_t code);
    void PressKey(std::int32_t code);

    // ---- the mouse
    void MoveTo(const Aim& aim);
    void Click(const Aim& aim, std::int32_t button = key::kMouse0);
    void Wheel(float notches);
    // A whole drag, or its three stages, for looking at what happens on the way.
    void Drag(const Aim& from, const Aim& to);
    void BeginDrag(const Aim& from);
    void DragTo(const Aim& to);
    void Drop();

    // ---- a finger
    void Tap(const Aim& aim);
    void Swipe(const Aim& from, const Aim& to);

    // ---- pictures
    // Draws the frame as it stands; no other frame is ever drawn.
    Bitmap Picture();
    // Writes it to build/pictures/NAME.png, to be looked at.
    void SavePicture(const std::string& name);

private:
    friend class UnwatchedTime;
    [[noreturn]] static void ThrowNotFound(std::string_view what);
    void Glide(const Aim& to, FunctionRef<void(Vector2)> move);

    std::unique_ptr<Window> window_;
    std::unique_ptr<RunningGame> game_;
    Vector2 pointer_;
    int starts_ = 0;
    int framesAtOnce_ = 1;
};

// While one lives, Run and RunUntil play the frames of a slow computer, which are fewer. For time that has to
// pass and that no test looks at.
class UnwatchedTime {
public:
    explicit UnwatchedTime(GameDriver& game);
    ~UnwatchedTime();
    UnwatchedTime(const UnwatchedTime&) = delete;
    UnwatchedTime& operator=(const UnwatchedTime&) = delete;

private:
    GameDriver& game_;
    int before_;
};

}  // namespace game
