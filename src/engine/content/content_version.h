#pragma once

namespace engine {

// Grows whenever the game's content folders are set: whoever keeps what he found in them asks whether it
// still holds.
int ContentVersion();

}  // namespace engine
