#pragma once

#include "combat/ability_system/attributes/attribute_catalog.h"
#include "combat/ability_system/attributes/attribute_debug.h"
#include "combat/ability_system/attributes/modifier.h"
#include "combat/ability_system/callback_world.h"
#include "combat/ability_system/slot_table.h"
#include "engine/base/event.h"

#include <limits>
#include <optional>
#include <span>
#include <vector>

namespace game {

class AttributeSet;

struct GameplayAttributeChange {
    GameplayAttributeId attribute;
    float previousValue = 0;
    float currentValue = 0;
};

// An open transaction. Dispose() ends it, once: that announces changes and may throw, so nothing does it by
// itself. AttributeSet::RunTransaction is the safe way.
class AttributeTransaction {
public:
    explicit AttributeTransaction(AttributeSet& owner) : owner_(&owner) {}
    void Dispose();

private:
    AttributeSet* owner_;
};

// The float stats of one entity: a base value and the modifiers of live effects give the current value.
//
// Changes gather while a transaction is open. Then all changed attributes are evaluated, and only after that
// is any listener told. What listeners change is evaluated and told by the same flush. The order of the sums
// is fixed, to the last bit: modifiers without a stable key, latest first, then those with one, ascending.
class AttributeSet {
public:
    // The catalog must be sealed and outlive this.
    AttributeSet(const GameplayAttributeCatalog& catalog, std::int32_t initialModifierCapacity,
                 IGameplayCallbackWorld* callbackWorld = nullptr);
    AttributeSet(const AttributeSet&) = delete;
    AttributeSet& operator=(const AttributeSet&) = delete;

    engine::Event<const GameplayAttributeChange&> changed;

    std::int32_t ActiveModifierCount() const { return modifiers_.ActiveCount(); }
    // Counts the flushes that had work, so that readers can tell whether anything may have changed.
    std::int64_t CommittedVersion() const { return committedVersion_; }
    bool HasPendingChanges() const { return dirtyCount_ > 0; }
    bool CanFlushChanges() const { return transactionDepth_ == 0 && !flushing_; }
    bool IsCommitted() const { return CanFlushChanges() && !HasPendingChanges(); }

    float GetBaseValue(GameplayAttributeId attribute) const { return At(attribute).base; }
    // As of the last flush.
    float GetCurrentValue(GameplayAttributeId attribute) const { return At(attribute).current; }
    void SetBaseValue(GameplayAttributeId attribute, float value);
    void AddBaseValue(GameplayAttributeId attribute, float delta);
    void SetFinalLimits(GameplayAttributeId attribute, const GameplayAttributeLimits& limits);
    void ClearFinalLimits();
    // As the evaluation ends: into the attribute's range, then into the unit's limits.
    float ClampFinalValue(GameplayAttributeId attribute, float value) const;

    // What the value would be; nothing is stored.
    float GetCurrentValueWithBase(GameplayAttributeId attribute, float baseValue) const;
    float GetCurrentValueForShot(GameplayAttributeId attribute, float flatAdd, float basePercentAdd) const;
    float GetCurrentValueWithCandidate(GameplayAttributeId attribute, EffectHandle excludedEffect,
                                       float basePercentAdd) const;
    float GetCurrentValueWithoutEffect(GameplayAttributeId attribute, EffectHandle excludedEffect) const;
    float GetCurrentValueWithoutEffects(GameplayAttributeId attribute,
                                        std::span<const EffectHandle> excludedEffects) const;
    // The sum of the magnitudes of one operation.
    float GetModifierTotal(GameplayAttributeId attribute, AttributeModifierOperation operation) const;

    AttributeTransaction BeginTransaction();
    // Ends the transaction whatever happens in `work`; the first failure reaches the caller.
    template <class Work>
    auto RunTransaction(Work&& work) {
        AttributeTransaction transaction = BeginTransaction();
        return RunBracketed([&] { transaction.Dispose(); }, std::forward<Work>(work));
    }

    // An effect adds its modifiers one after the other, hands in the previous one's handle as `nextByOwner`,
    // and keeps the last: the head of its chain.
    ModifierHandle AddModifier(const AttributeModifierDefinition& definition, EffectHandle owner,
                               ModifierHandle nextByOwner, const GameplayModifierOrderKey& orderKey);
    void RemoveModifierChain(ModifierHandle head);

    // Evaluates and tells now, unless a transaction or flush is open.
    void FlushChanges();

    float Evaluate(GameplayAttributeId attribute, GameplayAttributeDebugSnapshot* debug = nullptr) const;
    GameplayAttributeDebugSnapshot CaptureDebug(GameplayAttributeId attribute,
                                                std::optional<float> baseOverride = {}) const;

    // As new, without a word; for an entity that leaves. Old modifier handles stay stale.
    void Reset();
    // Throws when the tables contradict each other.
    void Validate() const;

    // The later application wins unless stable keys say otherwise.
    static bool WinsOverride(const GameplayModifierOrderKey& candidate, std::int64_t candidateSequence,
                             const GameplayModifierOrderKey& current, std::int64_t currentSequence);

private:
    friend class AttributeTransaction;

    struct Attribute {
        float base = 0;
        float current = 0;
        std::int32_t firstModifier = -1;
        bool isDirty = false;
    };
    struct ModifierSlot {
        std::int32_t nextByAttribute = -1;
        std::int32_t previousByAttribute = -1;
        ModifierHandle nextByOwner;
        EffectHandle owner;
        AttributeModifierDefinition definition;
        std::int64_t sequence = 0;
        GameplayModifierOrderKey orderKey;
    };
    // A question to the evaluation beyond the stored state.
    struct Question {
        GameplayAttributeDebugSnapshot* debug = nullptr;
        std::optional<float> baseOverride;
        EffectHandle excludedEffect;
        std::span<const EffectHandle> excludedEffects;
        float flatAdd = 0;
        float basePercentAdd = 0;

        bool Excludes(EffectHandle owner) const;
    };
    struct Sums;
    struct Terms;

    const Attribute& At(GameplayAttributeId attribute) const;
    Attribute& At(GameplayAttributeId attribute);
    float Evaluate(GameplayAttributeId attribute, const Question& question) const;
    Sums SumModifiers(const Attribute& attribute, const Question& question) const;
    std::int32_t FindSuccessor(const Attribute& attribute, const GameplayModifierOrderKey& orderKey,
                               std::int32_t& predecessor) const;
    static void Describe(GameplayAttributeDebugSnapshot& debug, const GameplayAttributeDefinition& rules,
                         const Sums& sums, const Terms& terms, float value);
    void InitializeDefaults();
    void MarkDirty(GameplayAttributeId attribute);
    void EvaluateDirty();
    void AnnounceChanges(FirstFailure& failure);
    void EndTransaction();
    void ReleaseModifier(std::int32_t index);

    const GameplayAttributeCatalog* catalog_;
    IGameplayCallbackWorld* callbackWorld_;
    std::vector<Attribute> attributes_;                 // by id; 0 is unused
    std::vector<GameplayAttributeLimits> finalLimits_;  // as above, empty until the first is set
    SlotTable<ModifierSlot> modifiers_;
    std::vector<GameplayAttributeId> dirty_;  // a ring
    std::int32_t dirtyReadIndex_ = 0;
    std::int32_t dirtyCount_ = 0;
    std::vector<GameplayAttributeChange> changes_;  // of the running pass
    std::int32_t transactionDepth_ = 0;
    std::int64_t modifierSequence_ = 0;
    std::int64_t committedVersion_ = 0;
    bool flushing_ = false;
};

}  // namespace game
