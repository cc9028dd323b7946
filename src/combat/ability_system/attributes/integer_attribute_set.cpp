/*
 * Holds the current whole-number values of one set of attributes and tells listeners what changed.
 * Plain attributes store the value they are given, while derived ones are evaluated again whenever
 * their base, modifiers or rounding change. Both end in Write, which stores the value at once and
 * queues the attribute, and Flush announces the queue when no transaction is open. If a listener
 * fails, what is left in the queue waits for a later flush that is requested from the world.
 */
#include "combat/ability_system/attributes/integer_attribute_set.h"

#include "combat/ability_system/attributes/integer_aggregation.h"

#include <algorithm>

namespace game {
namespace {

// Binary search, so the list must stay sorted by key. The result is merely the place where the key
// belongs, and callers must still check whether the key is there.
auto FindKey(std::vector<GameplayIntegerModifier>& modifiers, const GameplayModifierOrderKey& key) {
    return std::lower_bound(modifiers.begin(), modifiers.end(), key,
                            [](const GameplayIntegerModifier& modifier,
                               const GameplayModifierOrderKey& wanted) { return modifier.key < wanted; });
}

}  // namespace

// The catalog must be complete by now, since the arrays don't grow with it. It and the world are
// kept by pointer and must outlive the set.
GameplayIntegerAttributeSet::GameplayIntegerAttributeSet(const GameplayIntegerAttributeCatalog& catalog,
                                                         IGameplayCallbackWorld& world)
    : catalog_(&catalog), world_(&world) {
    // Ids start at 1, so slot 0 stays unused. The queue has the same size, which is enough because
    // an attribute waits in it at most once.
    attributes_.resize(static_cast<std::size_t>(catalog.Count()) + 1);
    queue_.resize(attributes_.size());
    InitializeDefaults();
}

// The world may still hold this set for a later flush and must drop it before the set is gone.
GameplayIntegerAttributeSet::~GameplayIntegerAttributeSet() {
    ForgetBoundary();
}

void GameplayIntegerAttributeSet::InitializeDefaults() {
    for (std::int32_t i = 1; i <= catalog_->Count(); ++i) {
        const IntegerAttributeId id(i);
        Attribute& attribute = attributes_[static_cast<std::size_t>(i)];
        // Zero, or the nearest limit when a derived range leaves zero out: a range of 1 to 100
        // starts at 1.
        attribute.value =
            std::min(std::max(std::int64_t{0}, catalog_->GetMinimum(id)), catalog_->GetMaximum(id));
        attribute.base = attribute.value;
        attribute.modifiers.clear();
        attribute.rounding = GameplayIntegerRounding::TowardZero;
        attribute.isQueued = false;
    }
}

const GameplayIntegerAttributeSet::Attribute& GameplayIntegerAttributeSet::At(IntegerAttributeId id) const {
    if (id.value < 1 || static_cast<std::size_t>(id.value) >= attributes_.size())
        engine::ThrowOutOfRange("id");
    return attributes_[static_cast<std::size_t>(id.value)];
}

GameplayIntegerAttributeSet::Attribute& GameplayIntegerAttributeSet::At(IntegerAttributeId id) {
    return const_cast<Attribute&>(std::as_const(*this).At(id));
}

GameplayIntegerAttributeSet::Attribute& GameplayIntegerAttributeSet::Derived(IntegerAttributeId id) {
    Attribute& attribute = At(id);
    if (!catalog_->IsDerived(id)) engine::ThrowInvalidOperation("当前资源不接受派生修饰项。");
    return attribute;
}

std::int64_t GameplayIntegerAttributeSet::Evaluate(IntegerAttributeId id, std::int64_t baseValue,
                                                   GameplayIntegerRounding mode,
                                                   GameplayIntegerAttributeDebugSnapshot* debug) const {
    return GameplayIntegerAggregation::Evaluate(baseValue, At(id).modifiers, catalog_->GetMinimum(id),
                                                catalog_->GetMaximum(id), mode, debug);
}

// For a derived attribute the value is its base, and it too must lie within the definition's
// range.
void GameplayIntegerAttributeSet::Set(IntegerAttributeId id, std::int64_t value) {
    Attribute& attribute = At(id);
    if (value < catalog_->GetMinimum(id) || value > catalog_->GetMaximum(id))
        engine::ThrowOutOfRange("value");
    if (!catalog_->IsDerived(id)) return Write(id, value, false);
    if (value == attribute.base) return;
    // Evaluated before the base is stored, so a failure leaves the attribute as it was.
    const std::int64_t result = Evaluate(id, value, attribute.rounding);
    attribute.base = value;
    // Counts as a change even if the result is the same. With an override of 50, a base going from
    // 100 to 120 raises the version but tells listeners nothing.
    Write(id, result, true);
}

std::int64_t GameplayIntegerAttributeSet::GetBaseValue(IntegerAttributeId id) const {
    const Attribute& attribute = At(id);
    return catalog_->IsDerived(id) ? attribute.base : attribute.value;
}

void GameplayIntegerAttributeSet::SetModifier(IntegerAttributeId id,
                                              const GameplayIntegerModifier& modifier) {
    Attribute& attribute = Derived(id);
    if (!modifier.key.IsStable()) engine::ThrowArgument("整数修饰项未初始化。");
    auto& modifiers = attribute.modifiers;
    const auto place = FindKey(modifiers, modifier.key);
    // Kept as an index because inserting can invalidate the iterator, and the rollback needs the
    // position.
    const auto index = place - modifiers.begin();
    const bool replaces = place != modifiers.end() && place->key == modifier.key;
    // An identical modifier is no change, so the version stays as it is.
    if (replaces && *place == modifier) return;

    const GameplayIntegerModifier before = replaces ? *place : GameplayIntegerModifier();
    if (replaces)
        *place = modifier;
    else
        modifiers.insert(place, modifier);
    std::int64_t result;
    // The modifier must be in the list to be evaluated, so a failure has to put the old state
    // back. Write stays outside the try block: a listener that throws doesn't undo the modifier.
    try {
        result = Evaluate(id, attribute.base, attribute.rounding);
    } catch (...) {
        if (replaces)
            modifiers[static_cast<std::size_t>(index)] = before;
        else
            modifiers.erase(modifiers.begin() + index);
        throw;
    }
    Write(id, result, true);
}

bool GameplayIntegerAttributeSet::RemoveModifier(IntegerAttributeId id, const GameplayModifierOrderKey& key) {
    Attribute& attribute = Derived(id);
    auto& modifiers = attribute.modifiers;
    const auto place = FindKey(modifiers, key);
    if (place == modifiers.end() || place->key != key) return false;

    const auto index = place - modifiers.begin();
    // Copied before erasing, so that a failed evaluation can put it back in the same place.
    const GameplayIntegerModifier removed = *place;
    modifiers.erase(place);
    std::int64_t result;
    try {
        result = Evaluate(id, attribute.base, attribute.rounding);
    } catch (...) {
        modifiers.insert(modifiers.begin() + index, removed);
        throw;
    }
    Write(id, result, true);
    return true;
}

void GameplayIntegerAttributeSet::SetRounding(IntegerAttributeId id, GameplayIntegerRounding mode) {
    Attribute& attribute = Derived(id);
    if (!IsDefined(mode)) engine::ThrowOutOfRange("mode");
    if (mode == attribute.rounding) return;
    // Tried with the new mode first, which is stored only if the evaluation succeeds.
    const std::int64_t result = Evaluate(id, attribute.base, mode);
    attribute.rounding = mode;
    Write(id, result, true);
}

void GameplayIntegerAttributeSet::Write(IntegerAttributeId id, std::int64_t value, bool inputChanged) {
    Attribute& attribute = At(id);
    if (value == attribute.value && !inputChanged) return;
    const std::int64_t previous = std::exchange(attribute.value, value);
    // The first write since the last announcement fixes the previous value. Going from 5 to 7 to 9
    // is later told as 5 to 9.
    if (!attribute.isQueued) {
        attribute.isQueued = true;
        attribute.previous = previous;
        // The queue is a ring, so the free place behind the last entry may wrap round to the
        // front.
        queue_[static_cast<std::size_t>(queueHead_ + queueCount_) % queue_.size()] = id;
        ++queueCount_;
    }
    Flush();
}

void GameplayIntegerAttributeSet::Flush() {
    // Writes made by a listener come back here and return, and the loop that is already running
    // picks them up. An open transaction leaves the queue to its outermost end.
    if (transactionDepth_ > 0 || flushing_) return;
    flushing_ = true;
    const bool hadWork = queueCount_ > 0;
    world_->BeginOperation();
    FirstFailure failure;
    // The failure is held back so that the state below is restored and the world's operation is
    // closed before it is thrown.
    failure.Run([this] { AnnounceQueue(); });
    // One step for the whole flush, however many attributes it told, and none while a failure has
    // left entries behind.
    if (hadWork && queueCount_ == 0) ++committedVersion_;
    flushing_ = false;
    // Else the entity would count as unsettled, and refuse state commands, until something writes to it
    // again.
    if (queueCount_ > 0 && !awaitsBoundary_) {
        awaitsBoundary_ = true;
        world_->FlushAtNextBoundary(*this);
    }
    failure.Run([this] { world_->EndOperation(); });
    failure.ThrowIfAny();
}

// What listeners change is queued behind and told by the same loop. All listeners of one change hear it, then
// a failure ends the loop.
void GameplayIntegerAttributeSet::AnnounceQueue() {
    while (queueCount_ > 0) {
        const IntegerAttributeId id = queue_[static_cast<std::size_t>(queueHead_)];
        queueHead_ = (queueHead_ + 1) % static_cast<std::int32_t>(queue_.size());
        --queueCount_;
        Attribute& attribute = At(id);
        // Cleared before the listeners run, so that one of them can change this same attribute and
        // have it queued again.
        attribute.isQueued = false;
        // A value that returned to where it started, or an input that didn't alter the result, is
        // not told.
        if (attribute.previous != attribute.value)
            changed.RaiseAllFirst({id, attribute.previous, attribute.value});
    }
}

void GameplayIntegerAttributeSet::FlushPendingChanges() {
    // Cleared first, so that Flush can ask for another boundary if a listener fails again.
    awaitsBoundary_ = false;
    Flush();
}

GameplayIntegerAttributeSet::Transaction GameplayIntegerAttributeSet::BeginTransaction() {
    // A count rather than a flag, because transactions can nest and Flush must wait for the
    // outermost one.
    ++transactionDepth_;
    world_->BeginAttributeTransaction();
    return Transaction(*this);
}

void GameplayIntegerAttributeSet::EndTransaction() {
    // A transaction that was open when the set was reset has nothing left to end.
    if (transactionDepth_ > 0) --transactionDepth_;
    FirstFailure failure;
    // Both steps run even if the first throws, so the world's count of transactions stays
    // balanced. The first failure is then passed on.
    failure.Run([this] { Flush(); });
    failure.Run([this] { world_->EndAttributeTransaction(); });
    failure.ThrowIfAny();
}

void GameplayIntegerAttributeSet::ForgetBoundary() {
    if (std::exchange(awaitsBoundary_, false)) world_->ForgetPendingChanges(*this);
}

GameplayIntegerAttributeDebugSnapshot GameplayIntegerAttributeSet::CaptureDebug(IntegerAttributeId id) const {
    const Attribute& attribute = At(id);
    // During a transaction the value may be new while the version is still old, so a snapshot
    // would mix two states.
    if (!IsCommitted()) engine::ThrowInvalidOperation("整数属性事务尚未提交。");
    GameplayIntegerAttributeDebugSnapshot snapshot;
    snapshot.id = id;
    snapshot.name = catalog_->GetName(id);
    snapshot.baseValue = GetBaseValue(id);
    snapshot.value = attribute.value;
    snapshot.version = committedVersion_;
    snapshot.isDerived = catalog_->IsDerived(id);
    snapshot.rounding = attribute.rounding;
    if (snapshot.isDerived)
        Evaluate(id, attribute.base, attribute.rounding, &snapshot);
    else
        snapshot.steps.emplace_back("当前资源的精确提交值；不从汇总属性减历史伤害重算。");
    return snapshot;
}

// Returns to the defaults without telling anyone, and drops the listeners too. The pending
// boundary is given up first, since the queue it was meant for is emptied here.
void GameplayIntegerAttributeSet::Reset() {
    ForgetBoundary();
    InitializeDefaults();
    changed.Clear();
    queueHead_ = 0;
    queueCount_ = 0;
    transactionDepth_ = 0;
    committedVersion_ = 0;
}

}  // namespace game
