/*
 * Gives tests a world with a screen of fixed size, a simulated mouse and short ways to build
 * canvases, cameras and rectangles. Mouse calls push events into the shared Input, and Step then
 * begins an input frame and advances the world, so that handlers run before the call returns.
 * Input is shared by the whole process, which is why it is reset both before and after each test.
 */
#pragma once

#include "engine/input/input.h"
#include "engine/render/camera.h"
#include "engine/scene/rect_transform.h"
#include "engine/scene/world.h"
#include "engine/ui/canvas/canvas.h"
#include "engine/ui/canvas/canvas_scaler.h"
#include "engine/ui/canvas/canvases.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/pointer/hit_tester.h"
#include "engine/ui/pointer/pointer_events.h"
#include "engine/ui/pointer/press_times.h"
#include "engine/window/screen.h"

#include <gtest/gtest.h>

namespace engine {

// For tests: a world with a mouse, and canvases of 1000 × 1000 pixels.
class UiFixture : public ::testing::Test {
protected:
    UiFixture() {
        Input::Shared().Reset();
        world_.Module<Screen>().SetSize(1000, 1000);
        // Outside the screen, so that nothing lies under the mouse until a test moves it.
        MoveMouse({-100, -100});
    }
    ~UiFixture() override { Input::Shared().Reset(); }

    Canvas& AddCanvas(CanvasMode mode = CanvasMode::Overlay) {
        SceneObject& object = world_.Create("Canvas");
        object.Add<HitTester>();
        return object.Add<Canvas>([mode](Canvas& canvas) { canvas.SetMode(mode); });
    }
    Camera& AddCamera(float halfHeight = 5) {
        SceneObject& object = world_.Create("Camera");
        object.SetTag("MainCamera");
        object.Transform().SetPosition({0, 0, -10});
        return object.Add<Camera>([halfHeight](Camera& camera) { camera.halfHeight = halfHeight; });
    }
    // A child by its lower left corner and size, counted from the parent's lower left corner.
    static SceneObject& AddRect(SceneObject& parent, const char* name, Rect place) {
        SceneObject& object = parent.World().Create(name, &parent);
        object.Transform().MakeRect().SetAll({0, 0}, {0, 0}, {0, 0}, place.Min(), place.Size());
        return object;
    }
    static Image& AddImage(SceneObject& parent, const char* name, Rect place) {
        return AddRect(parent, name, place).Add<Image>();
    }

    // ---- the mouse; each call is one frame
    void MoveMouse(Vector2 position) { Input::Shared().Push(PointerInput{position}); }
    // Input comes first: the world's step must find the events that were pushed since the last
    // frame.
    void Step(double seconds = 0.02) {
        Input::Shared().BeginFrame(seconds);
        world_.Step(seconds);
    }
    void MoveTo(Vector2 position) {
        MoveMouse(position);
        Step();
    }
    // Presses wherever the mouse was last moved to.
    void Press() {
        Input::Shared().Push(KeyInput{key::kMouse0, true});
        Step();
    }
    void Release() {
        Input::Shared().Push(KeyInput{key::kMouse0, false});
        Step();
    }
    // Takes three frames, one each for moving, pressing and releasing; at the default step that is
    // 0.06 seconds.
    void ClickAt(Vector2 position) {
        MoveTo(position);
        Press();
        Release();
    }
    // Then the next click is one by itself.
    void LetGoOfMouse() {
        // Time passes only through Step, so waiting means running frames until the double click
        // time is over.
        for (double waited = 0; waited < kDoubleClickSeconds; waited += 0.02) Step();
    }
    void Wheel(float notches) {
        Input::Shared().Push(WheelInput{{0, notches}});
        Step();
    }

    World world_;
};

}  // namespace engine
