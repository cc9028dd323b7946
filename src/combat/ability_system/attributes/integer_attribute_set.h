#pragma once

#include "combat/ability_system/attributes/attribute_debug.h"
#include "combat/ability_system/attributes/integer_attribute_catalog.h"
#include "combat/ability_system/callback_world.h"
#include "engine/base/event.h"

#include <vector>

namespace game {

struct GameplayIntegerAttributeChange {
    IntegerAttributeId attribute;
    std::int64_t previous = 0;
    std::int64_t current = 0;
};

// The whole-number stats of one entity, exact to the unit. Changes are told when no transaction is open, one
// attribute after the other; a value that came back to where it was is not told.
class GameplayIntegerAttributeSet final : public IPendingChanges {
public:
    // As AttributeTransaction.
    class Transaction {
    public:
        explicit Transaction(GameplayIntegerAttributeSet& owner) : owner_(&owner) {}
        void Dispose() { owner_->EndTransaction(); }

    private:
        GameplayIntegerAttributeSet* owner_;
    };

    // The catalog must be sealed and outlive this, the world too.
    GameplayIntegerAttributeSet(const GameplayIntegerAttributeCatalog& catalog,
                                IGameplayCallbackWorld& world);
    ~GameplayIntegerAttributeSet() override;
    GameplayIntegerAttributeSet(const GameplayIntegerAttributeSet&) = delete;
    GameplayIntegerAttributeSet& operator=(const GameplayIntegerAttributeSet&) = delete;

    // A failing listener ends the flush; what is still queued is told at the world's next boundary.
    engine::Event<const GameplayIntegerAttributeChange&> changed;

    std::int64_t CommittedVersion() const { return committedVersion_; }
    bool IsCommitted() const { return transactionDepth_ == 0 && !flushing_ && queueCount_ == 0; }

    std::int64_t Get(IntegerAttributeId id) const { return At(id).value; }
    // Of a derived attribute, this sets the base.
    void Set(IntegerAttributeId id, std::int64_t value);
    std::int64_t GetBaseValue(IntegerAttributeId id) const;

    // Derived attributes only. A modifier takes the place of the one with its key.
    void SetModifier(IntegerAttributeId id, const GameplayIntegerModifier& modifier);
    bool RemoveModifier(IntegerAttributeId id, const GameplayModifierOrderKey& key);
    void SetRounding(IntegerAttributeId id, GameplayIntegerRounding mode);

    Transaction BeginTransaction();
    template <class Work>
    auto RunTransaction(Work&& work) {
        Transaction transaction = BeginTransaction();
        return RunBracketed([&] { transaction.Dispose(); }, std::forward<Work>(work));
    }

    void FlushPendingChanges() override;
    GameplayIntegerAttributeDebugSnapshot CaptureDebug(IntegerAttributeId id) const;
    // As new, without a word.
    void Reset();

private:
    struct Attribute {
        std::int64_t value = 0;
        std::int64_t base = 0;
        std::int64_t previous = 0;                       // before the first change that waits
        std::vector<GameplayIntegerModifier> modifiers;  // by key, ascending
        GameplayIntegerRounding rounding = GameplayIntegerRounding::TowardZero;
        bool isQueued = false;
    };

    const Attribute& At(IntegerAttributeId id) const;
    Attribute& At(IntegerAttributeId id);
    Attribute& Derived(IntegerAttributeId id);
    std::int64_t Evaluate(IntegerAttributeId id, std::int64_t baseValue, GameplayIntegerRounding mode,
                          GameplayIntegerAttributeDebugSnapshot* debug = nullptr) const;
    void Write(IntegerAttributeId id, std::int64_t value, bool inputChanged);
    void Flush();
    void AnnounceQueue();
    void EndTransaction();
    void ForgetBoundary();
    void InitializeDefaults();

    const GameplayIntegerAttributeCatalog* catalog_;
    IGameplayCallbackWorld* world_;
    std::vector<Attribute> attributes_;      // by id; 0 is unused
    std::vector<IntegerAttributeId> queue_;  // a ring
    std::int32_t queueHead_ = 0;
    std::int32_t queueCount_ = 0;
    std::int32_t transactionDepth_ = 0;
    std::int64_t committedVersion_ = 0;
    bool flushing_ = false;
    bool awaitsBoundary_ = false;
};

}  // namespace game
