#pragma once

#include <cmath>
#include <limits>
#include <memory>
#include <string>
#include <vector>

#include "combat/ability_system/component/ability_system_component.h"
#include "combat/ability_system/definitions/catalog_set.h"
#include "combat/ability_system/definitions/effect_definition.h"
#include "combat/ability_system/definitions/effect_logic.h"
#include "combat/ability_system/world/gameplay_command_writer.h"
#include "core/prelude.h"
#include "engine/base/error.h"
#include "engine/base/json.h"
#include "engine/base/numbers.h"

// The pieces that most statuses are made of. For the .cpp files of the statuses only.
namespace game::status_parts {

using Context = GameplayEffectExecutionContext;
using DurationRefresh = GameplayEffectDurationRefreshPolicy;
using DurationType = GameplayEffectDurationType;
using RemovalReason = GameplayEffectRemovalReason;
using SpecFlags = GameplayEffectSpecFlags;

inline constexpr std::int32_t kMostStacks = std::numeric_limits<std::int32_t>::max();
// The float nearest to kMostStacks, one above it.
inline constexpr float kMostStacksAsFloat = 2147483648.0f;
inline constexpr std::string_view kDebuffRootTag = "State.Debuff";

inline bool IsPositive(float value) {
    return std::isfinite(value) && value > 0;
}
inline bool IsNonNegative(float value) {
    return std::isfinite(value) && value >= 0;
}

// One effect on each target; a further application takes its place.
inline GameplayEffectStackingPolicy OneStack(DurationRefresh refresh) {
    GameplayEffectStackingPolicy policy;
    policy.durationRefreshPolicy = refresh;
    return policy;
}

// One effect for each source (or each of its keys), which ends with that source.
inline GameplayEffectStackingPolicy OneStackPer(GameplayEffectStackingScope scope) {
    GameplayEffectStackingPolicy policy;
    policy.scope = scope;
    policy.sourceInvalidationPolicy = GameplayEffectSourceInvalidationPolicy::RemoveEffect;
    return policy;
}

// The logic counts the stacks, and a source that leaves takes its share along.
inline GameplayEffectStackingPolicy SharedBySources() {
    GameplayEffectStackingPolicy policy;
    policy.magnitudePolicy = GameplayEffectStackMagnitudePolicy::Custom;
    policy.maximumStacks = kMostStacks;
    policy.sourceInvalidationPolicy = GameplayEffectSourceInvalidationPolicy::RemoveContribution;
    return policy;
}

// One stack of level 1. A duration of −1 is the definition's.
inline GameplayEffectSpec MakeSpec(EffectRuntimeId effect, const GameplaySource& source, float duration = -1,
                                   float magnitude = 1, SpecFlags flags = SpecFlags::None) {
    return {.effectRuntimeId = effect,
            .source = source,
            .stackDelta = 1,
            .duration = duration,
            .level = 1,
            .magnitude = magnitude,
            .flags = flags};
}

inline EffectRuntimeId Register(GameplayCatalogSet& catalogs,
                                const GameplayEffectDefinitionBuilder& builder) {
    return catalogs.effects.Register(builder.Build());
}

// The id that the next effect will get, for a logic that must find its own effect on a unit.
inline EffectRuntimeId NextEffectId(const GameplayCatalogSet& catalogs) {
    return EffectRuntimeId(catalogs.effects.Count() + 1);
}

inline GameplayTagQuery AnyOf(std::initializer_list<GameplayTagId> tags) {
    return GameplayTagQuery({}, tags);
}

// Applies only in a fight, and ends with it.
inline void LimitToCombat(GameplayEffectDefinitionBuilder& builder, GameplayTagId combatPhase) {
    builder.applicationRequirements = GameplayTagQuery({combatPhase});
    builder.removalRequirements = GameplayTagQuery({}, {}, {combatPhase});
}

inline EntityHandle TargetOf(const Context& context) {
    return context.target->Owner();
}
inline const ActiveGameplayEffect* ActiveOf(const Context& context) {
    return context.target->TryGetActiveEffect(context.effect);
}
// The definition's own factory made the state, so its type is known.
template <class State>
State& StateOf(const Context& context) {
    return static_cast<State&>(*context.customState);
}
template <class State>
State* TryStateOf(const ActiveGameplayEffect* effect) {
    return effect ? dynamic_cast<State*>(effect->customState) : nullptr;
}

// A status that switches something on in its unit for as long as it lasts, however it begins and ends.
class ProjectedEffectLogic : public GameplayEffectLogic {
public:
    void OnAdded(const Context& context, const GameplayEffectSpec& spec) override { SwitchOn(context, spec); }
    void OnRestored(const Context& context, const GameplayEffectSpec& spec) override {
        SwitchOn(context, spec);
    }
    void OnAddedRollback(const Context& context) override { SwitchOff(context); }
    void OnRestoreRollback(const Context& context) override { SwitchOff(context); }
    void OnRemoved(const Context& context, RemovalReason) override { SwitchOff(context); }

protected:
    virtual void SwitchOn(const Context& context, const GameplayEffectSpec& spec) = 0;
    virtual void SwitchOff(const Context& context) = 0;
};

// Pools the states of one status and saves them. A State has
//     std::string Capture(IGameplayPersistentEntityResolver&) const;
//     void Restore(const std::string&, IGameplayPersistentEntityResolver&);
// and SourceCount() when it grows with its sources.
template <class State>
class SavedStatePool final : public ICustomEffectStateFactory, public ICustomEffectStatePersistence {
public:
    explicit SavedStatePool(std::string persistenceId, std::int32_t version = 1, std::size_t mostKept = 256)
        : persistenceId_(std::move(persistenceId)), version_(version), mostKept_(mostKept) {}

    ICustomEffectState* Rent() override {
        if (idle_.empty()) return std::make_unique<State>().release();
        State* state = idle_.back().release();
        idle_.pop_back();
        return state;
    }
    void Return(ICustomEffectState* returned) override {
        std::unique_ptr<State> state(static_cast<State*>(returned));
        if (!state || idle_.size() >= mostKept_) return;
        if constexpr (requires { state->SourceCount(); })
            if (state->SourceCount() > kMostSourcesKept) return;
        state->Reset();
        idle_.push_back(std::move(state));
    }

    std::string PersistenceId() const override { return persistenceId_; }
    std::int32_t PersistenceVersion() const override { return version_; }
    std::string Capture(const ICustomEffectState& state,
                        IGameplayPersistentEntityResolver& entities) override {
        return static_cast<const State&>(state).Capture(entities);
    }
    void Restore(ICustomEffectState& state, const std::string& data,
                 IGameplayPersistentEntityResolver& entities) override {
        static_cast<State&>(state).Restore(data, entities);
    }

private:
    // A state that grew beyond this would hold its memory for good.
    static constexpr std::int32_t kMostSourcesKept = 64;

    std::string persistenceId_;
    std::int32_t version_;
    std::size_t mostKept_;
    std::vector<std::unique_ptr<State>> idle_;
};

// The saved shares of a status: {"Sources":[{"Source":"…", …}, …]}.
class SavedSourcesWriter {
public:
    explicit SavedSourcesWriter(IGameplayPersistentEntityResolver& entities) : entities_(entities) {}

    // The entry, to which the caller adds its numbers.
    JsonValue& Add(EntityHandle source);
    std::string Text();

private:
    IGameplayPersistentEntityResolver& entities_;
    JsonValue::Array entries_;
};

// Fails with `missingMessage` unless there is at least one entry.
JsonValue::Array ReadSavedSources(const std::string& data, const char* missingMessage);
// Empty when it is absent or blank.
std::string ReadSavedSourceId(const JsonValue& entry);
// What is absent reads as 0.
std::int32_t ReadSavedInt(const JsonValue& entry, std::string_view name);
float ReadSavedFloat(const JsonValue& entry, std::string_view name);

}  // namespace game::status_parts
