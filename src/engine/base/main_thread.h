#pragma once

namespace engine {

// The thread that started the program.
bool IsMainThread();

}  // namespace engine
