#pragma once

#include "engine/base/log.h"
#include "engine/storage/persistent_directory.h"
#include "engine/storage/preferences.h"
#include "engine/ui/ui_fixture.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "field/grid/input/input_helper.h"
#include "field/grid/input/key_board_manager.h"

#include <filesystem>

namespace game {

// For tests: a world with a mouse, fingers, keys and preferences of its own. Each step is a frame.
class InputFixture : public UiFixture {
protected:
    InputFixture() {
        SetPersistentDirectory(folder_);
        GameplayInputGate::Clear();
        EndTouches();
    }
    ~InputFixture() override {
        GameplayInputGate::Clear();
        EndTouches();
        Preferences::Shared().DeleteAll();
        std::filesystem::remove_all(folder_);
    }

    KeyBoardManager& AddKeys() { return world_.Create("Keys").Add<KeyBoardManager>(); }
    void SetKey(std::int32_t code, bool isDown) { Input::Shared().Push(KeyInput{code, isDown}); }
    // One frame in which the key goes down, and one in which it goes up.
    void Tap(std::int32_t code) {
        SetKey(code, true);
        Step();
        SetKey(code, false);
        Step();
    }
    void SetTouch(std::int64_t finger, TouchInput::Kind kind, Vector2 place) {
        Input::Shared().Push(TouchInput{finger, kind, place});
    }
    void Run(double seconds) {
        for (int frame = 0; frame < static_cast<int>(seconds * 50 + 0.5); ++frame) Step();
    }
    // As after a new start of the program: all that isn't on the disk is gone.
    void ForgetPreferences() {
        SetPersistentDirectory(folder_ / "elsewhere");
        Preferences::Shared();
        SetPersistentDirectory(folder_);
    }

private:
    static void EndTouches() {
        Input::Shared().Reset();
        InputHelper::UpdateState();
        InputHelper::UpdateState();
    }
    std::filesystem::path folder_ =
        std::filesystem::temp_directory_path() / ("input_test_" + std::to_string(getpid()));
};

}  // namespace game
