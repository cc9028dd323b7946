#pragma once

namespace engine {

// How often the game's content folders were set: whoever keeps what he found in them asks whether it still
// holds.
int ContentFolderChanges();

}  // namespace engine
