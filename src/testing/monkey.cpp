#include "testing/monkey.h"

#include "engine/input/input.h"
#include "engine/ui/widgets/selectable.h"
#include "field/grid/grid_unit.h"
#include "field/grid/input/click_manager.h"
#include "field/grid/input/key_board_data.h"
#include "skills/loot/skill_chest.h"

namespace game {
namespace {

const PlayOptions kScreen;
constexpr int kFingers = 2;

template <class T>
void AddAll(World& world, std::vector<const Component*>& targets) {
    for (const T* found : world.FindAll<T>()) targets.push_back(found);
}

}  // namespace

Vector2 Monkey::AnyPixel() {
    const float x = random_.Range(-0.02f, 1.02f), y = random_.Range(-0.02f, 1.02f);
    return {x * kScreen.width, y * kScreen.height};
}

Vector2 Monkey::PixelOfSomething() {
    std::vector<const Component*> targets;
    const int kind = random_.Range(0, 10);
    if (kind < 4)
        AddAll<Selectable>(game_.World(), targets);
    else if (kind < 7)
        AddAll<GridUnit>(game_.World(), targets);
    else if (kind < 8)
        AddAll<ClickableUnit>(game_.World(), targets);
    else if (kind < 9)
        AddAll<SkillChest>(game_.World(), targets);
    return targets.empty() ? AnyPixel() : Aim(*random_.Pick(targets)).Pixel(game_.World());
}

void Monkey::Toggle(std::int32_t code) {
    if (std::erase(heldKeys_, code) > 0) return game_.ReleaseKey(code);
    heldKeys_.push_back(code);
    game_.HoldKey(code);
}

void Monkey::Touch() {
    const std::int32_t finger = random_.Range(1, kFingers + 1);
    auto kind = TouchInput::Kind::Move;
    if (std::ranges::count(fingers_, finger) == 0) {
        kind = TouchInput::Kind::Begin;
        fingers_.push_back(finger);
    } else if (random_.Unit() < 0.6f) {
        kind = TouchInput::Kind::End;
        std::erase(fingers_, finger);
    }
    Input::Shared().Push(TouchInput{finger, kind, PixelOfSomething()});
    game_.Step();
}

void Monkey::Meddle() {
    const auto anyKey = [&] {
        std::vector<std::int32_t> keys{key::kReturn, key::kMouse1};
        for (const auto& [action, code] : KeyBoardData::DefaultPrimaryKeyBindings) keys.push_back(code);
        return random_.Pick(keys);
    };
    const int deed = random_.Range(0, 100);
    if (deed < 30) {
        std::erase(heldKeys_, key::kMouse0);
        game_.Click(Aim::OnScreen(PixelOfSomething()));
    } else if (deed < 50) {
        std::erase(heldKeys_, key::kMouse0);
        const Vector2 from = PixelOfSomething();
        const Vector2 to = random_.Unit() < 0.5f ? PixelOfSomething() : AnyPixel();
        game_.BeginDrag(Aim::OnScreen(from));
        game_.DragTo(Aim::OnScreen(to));
        // Every other drag is left open, for the next deeds to fall into.
        random_.Unit() < 0.5f ? game_.Drop() : heldKeys_.push_back(key::kMouse0);
    } else if (deed < 62) {
        const std::int32_t code = anyKey();
        std::erase(heldKeys_, code);
        game_.PressKey(code);
    } else if (deed < 68) {
        Toggle(anyKey());
    } else if (deed < 76) {
        game_.MoveTo(Aim::OnScreen(PixelOfSomething()));
    } else if (deed < 79) {
        game_.Wheel(random_.Range(-3.0f, 3.0f));
    } else if (deed < 86) {
        Touch();
    } else if (deed < 92) {
        Rest();
    } else {
        game_.Run(random_.Range(0.1f, 2.0f));
    }
    game_.Step(random_.Range(0, 6));
}

void Monkey::Rest() {
    for (const std::int32_t finger : std::exchange(fingers_, {}))
        Input::Shared().Push(TouchInput{finger, TouchInput::Kind::End, AnyPixel()});
    for (const std::int32_t code : std::exchange(heldKeys_, {})) game_.ReleaseKey(code);
    game_.Step();
}

}  // namespace game
