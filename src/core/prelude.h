#pragma once

// The game speaks of the engine's types by their plain names.
namespace engine {}
namespace game {
using namespace engine;
}
