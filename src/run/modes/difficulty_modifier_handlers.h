#pragma once

#include <string_view>

#include "run/modes/difficulty_manager.h"

namespace game {

// What one modifier does at each moment of a run. Handlers keep no state, and a missing hook does nothing.
struct DifficultyModifierHandler {
    struct Call {
        DifficultyManager& manager;
        const DifficultyContext& context;
        const DifficultyModifierSnapshotEntry& entry;
    };

    std::string_view ModifierId;
    void (*OnRunStart)(const Call&) = nullptr;
    void (*OnRoundBuild)(const Call&, RoundRuntimeDataSnapshot&) = nullptr;
    void (*OnEnterShop)(const Call&) = nullptr;
    void (*OnPassiveAttach)(const Call&) = nullptr;
    void (*OnRestoreFromSave)(const Call&) = nullptr;
};

struct DifficultyModifierHandlerRegistry {
    // Null for a blank id. An unknown one gets a handler that only warns, once.
    static const DifficultyModifierHandler* GetHandler(std::string_view modifierId);
};

}  // namespace game
