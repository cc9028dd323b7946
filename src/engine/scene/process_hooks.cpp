/*
 * Keeps one process-wide table of functions, sorted by stage and then by name; constructing a hook
 * adds an entry, and running a stage calls its entries in that order.
 */
#include "engine/scene/process_hooks.h"

#include "engine/base/event.h"

#include <map>
#include <utility>

namespace engine {
namespace {

// A function's static: hooks register before main, in whatever order.
std::multimap<std::pair<ProcessStage, std::string>, void (*)()>& Hooks() {
    static std::multimap<std::pair<ProcessStage, std::string>, void (*)()> hooks;
    return hooks;
}

}  // namespace

ProcessHook::ProcessHook(ProcessStage stage, std::string name, void (*run)()) {
    // Equal stage and name don't collide: both stay, in order of registration.
    Hooks().emplace(std::pair(stage, std::move(name)), run);
}

void RunProcessHooks(ProcessStage stage) {
    for (const auto& [place, run] : Hooks()) {
        if (place.first != stage) continue;
        try {
            run();
        } catch (...) {
            LogListenerFailure(std::current_exception(), place.second);
        }
    }
}

}  // namespace engine
