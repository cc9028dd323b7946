#pragma once

// What the tests of scenes share.

#include "engine/scene/routine.h"
#include "engine/scene/world.h"

#include <gtest/gtest.h>

#include <functional>
#include <map>

namespace engine {

constexpr double kFrame = 0.02;

// Writes its name and each hook into the log, and does what a test asks in it.
class Probe : public Component {
public:
    std::string* log = nullptr;
    std::string label;
    std::map<std::string, std::function<void(Probe&)>> doIn;

    void OnCreate() override { Note("C"); }
    void OnEnable() override { Note("E"); }
    void OnStart() override { Note("S"); }
    void OnFixedUpdate() override { Note("f"); }
    void OnUpdate() override { Note("u"); }
    void OnLateUpdate() override { Note("l"); }
    void OnDisable() override { Note("D"); }
    void OnDestroy() override { Note("X"); }

private:
    void Note(const std::string& hook) {
        if (log) *log += label + hook + " ";
        if (const auto found = doIn.find(hook); found != doIn.end()) {
            const auto action = found->second;
            action(*this);
        }
    }
};

class Hearer : public Component {
public:
    int heard = 0;
    void Hear() { ++heard; }
};

struct Guard {
    std::string* log;
    ~Guard() { *log += "~ "; }
};

inline Routine CountFrames(std::string* log, std::string label) {
    Guard guard{log};
    for (int i = 0;; ++i) {
        *log += label + std::to_string(i) + " ";
        co_await NextFrame();
    }
}

struct LifecycleTest : ::testing::Test {
    std::string log;
    World world;

    Probe& Add(std::string label, SceneObject* parent = nullptr,
               std::map<std::string, std::function<void(Probe&)>> doIn = {}) {
        SceneObject& object = world.Create(label, parent);
        return object.Add<Probe>([&](Probe& probe) {
            probe.log = &log;
            probe.label = label;
            probe.doIn = std::move(doIn);
        });
    }
    std::string Take() { return std::exchange(log, {}); }
};

}  // namespace engine
