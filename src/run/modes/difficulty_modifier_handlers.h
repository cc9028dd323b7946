#pragma once

#include <string>
#include <string_view>

#include "run/modes/difficulty_manager.h"

namespace game {

// What one modifier does at each moment of a run. Handlers keep no state: one serves every run.
class DifficultyModifierHandler {
public:
    struct Call {
        DifficultyManager& manager;
        const DifficultyContext& context;
        const DifficultyModifierSnapshotEntry& entry;
    };

    explicit DifficultyModifierHandler(std::string_view modifierId) : modifierId_(modifierId) {}
    virtual ~DifficultyModifierHandler() = default;

    const std::string& ModifierId() const { return modifierId_; }
    virtual void OnRunStart(const Call&) const {}
    // It sees what the handlers before it have changed.
    virtual void OnRoundBuild(const Call&, RoundRuntimeDataSnapshot&) const {}
    virtual void OnEnterShop(const Call&) const {}
    virtual void OnPassiveAttach(const Call&) const {}
    virtual void OnRestoreFromSave(const Call&) const {}

private:
    std::string modifierId_;
};

struct DifficultyModifierHandlerRegistry {
    // Null for a blank id. An unknown one gets a handler that only warns, once.
    static std::shared_ptr<const DifficultyModifierHandler> GetHandler(std::string_view modifierId);
};

}  // namespace game
