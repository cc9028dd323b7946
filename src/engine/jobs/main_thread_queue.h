#pragma once

#include <functional>

namespace engine {

// Runs `work` on the main thread in the next frame. Callable from any thread.
void RunOnMainThread(std::function<void()> work);
// Called by the frame loop, once per frame. What is queued meanwhile runs in the next frame; a failure is
// logged, and the rest goes on.
void PumpMainThreadQueue();

}  // namespace engine
