#pragma once

#include "combat/ability_system/attributes/attribute_debug.h"
#include "combat/ability_system/definitions/effect_types.h"

#include <optional>
#include <string>
#include <vector>

namespace game {

class GameplayAbilitySystemWorld;

// Counts over all units of a world.
struct GameplayWorldDebugSnapshot {
    std::int32_t entityCount = 0;
    std::int32_t abilityCount = 0;
    std::int32_t executionCount = 0;
    std::int32_t effectCount = 0;
    std::int32_t modifierCount = 0;
    std::int32_t eventListenerCount = 0;
    std::int32_t cueCount = 0;
    std::int32_t schedulerNodeCount = 0;
    std::int32_t worldId = 0;
    // The scheduler is behind, by this many seconds.
    bool schedulerDeferred = false;
    double schedulerDelay = 0;
};

struct GameplayEffectDebugSnapshot {
    EffectHandle handle;
    EffectRuntimeId runtimeId;
    std::string assetId;
    std::string logicType;
    std::string customStateType;
    GameplaySource source;
    std::int32_t stackCount = 0;
    std::int32_t level = 0;
    float magnitude = 0;
    float period = 0;
    double startTime = 0;
    double remaining = 0;
    double nextPeriod = 0;
    bool infinite = false;
    bool inhibited = false;
    GameplayEffectStackingPolicy stacking;
    std::vector<std::string> details;
};

// Who holds how many counts of a tag.
struct GameplayTagDebugSnapshot {
    std::string name;
    std::int32_t explicitCount = 0;
    std::int32_t matching = 0;
    std::int32_t loose = 0;
    std::int32_t effects = 0;
    std::int32_t immunityExplicit = 0;
    std::int32_t immunityMatching = 0;

    // What neither loose tags nor effects account for: mostly running abilities.
    std::int32_t Other() const { return explicitCount - loose - effects; }
};

// All there is to know about one unit.
struct GameplayEntityDebugSnapshot {
    EntityHandle entity;
    double time = 0;
    std::int64_t attributeVersion = 0;
    std::int64_t resourceVersion = 0;
    bool operational = false;
    std::int32_t abilities = 0;
    std::int32_t executions = 0;
    std::int32_t abilitySets = 0;
    std::int32_t listeners = 0;
    std::int32_t cues = 0;
    std::vector<GameplayAttributeDebugSnapshot> attributes;
    std::vector<GameplayIntegerAttributeDebugSnapshot> integers;
    std::vector<GameplayEffectDebugSnapshot> effects;
    std::vector<GameplayTagDebugSnapshot> tags;
    std::vector<std::string> diagnostics;

    // Appends the whole as lines to read.
    void CopyText(std::vector<std::string>& lines) const;
};

// Reads a world without changing it, and only at a safe point, so that nobody sees half a change.
class GameplayDiagnostics {
public:
    // Throws away from a safe point; the others answer "no".
    static GameplayWorldDebugSnapshot Capture(const GameplayAbilitySystemWorld& world);
    static bool TryCaptureEntities(const GameplayAbilitySystemWorld& world,
                                   std::vector<EntityHandle>& entities);
    // Also of dead and disabled units.
    static std::optional<GameplayEntityDebugSnapshot> TryCaptureEntity(
        const GameplayAbilitySystemWorld& world, EntityHandle entity);
    static std::optional<GameplayAttributeDebugSnapshot> TryCaptureAttribute(
        const GameplayAbilitySystemWorld& world, EntityHandle entity, GameplayAttributeId attribute);
    static std::optional<GameplayIntegerAttributeDebugSnapshot> TryCaptureIntegerAttribute(
        const GameplayAbilitySystemWorld& world, EntityHandle entity, IntegerAttributeId attribute);
    // The text of the unit in one slot, or one line that says why there is none.
    static void CaptureEntity(const GameplayAbilitySystemWorld& world, std::int32_t slotIndex,
                              std::vector<std::string>& lines);
};

}  // namespace game
