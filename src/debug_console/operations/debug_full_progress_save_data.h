#pragma once

#include "save/format/save_format.h"
#include "save/main_progress_data.h"

namespace game {

// All that the camp has to give. It is read from the content, so that nothing new is forgotten.
struct Unlockables {
    // Towers and genes that cost crystals.
    static IdList Items();
    static IdList Bonds();
    static IdList Tokens();
    static IdList Weapons();
    // Each at its highest level.
    static std::vector<MetaProgressLevelSaveEntry> Talents();
};

// A main save in which everything is done. It writes nothing itself.
class DebugFullProgressSaveData {
public:
    // Throws where a catalogue is missing: half a full save would mislead.
    static MainProgressData Build();
};

}  // namespace game
