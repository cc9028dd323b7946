#pragma once

#include <string>

namespace engine {

// The moments of a process's start, for what belongs to no scene.
enum class ProcessStage {
    // Before everything: statics that outlive scenes go back to how they began. Tests do it between cases.
    Reset,
    // The devices are there, no scene is.
    BeforeFirstScene,
    // Its created and enabled hooks have run, its started ones have not.
    AfterFirstScene,
};

// Registers a function for one of them, at namespace scope:
//
//     REGISTER_HOOK(ProcessStage::Reset, "TooltipPins", [] { pinned = nullptr; });
//
// Those of one stage run in order of their names, each once per start.
#define REGISTER_HOOK(...) ENGINE_REGISTER_HOOK_AS(__COUNTER__, __VA_ARGS__)
#define ENGINE_REGISTER_HOOK_AS(number, ...) ENGINE_REGISTER_HOOK_NAMED(number, __VA_ARGS__)
#define ENGINE_REGISTER_HOOK_NAMED(number, ...) \
    static const ::engine::ProcessHook registeredHook##number(__VA_ARGS__)

class ProcessHook {
public:
    ProcessHook(ProcessStage stage, std::string name, void (*run)());
};

// A failure is logged with the hook's name, and the others go on.
void RunProcessHooks(ProcessStage stage);
inline void ResetStatics() {
    RunProcessHooks(ProcessStage::Reset);
}

}  // namespace engine
