/*
 * Keeps the stored side of an entity's attributes: bases, modifiers, limits and the queue of
 * attributes to evaluate again. Apart from Reset, each change ends in MarkDirty, which queues the
 * attribute and tries to flush. While a transaction or a flush is open the work just waits. A
 * flush then takes turns between evaluating the queue and calling listeners until nothing is left.
 * Modifiers sit in a slot table and are linked twice, in both directions along their attribute and
 * in one along their owner.
 */
#include "combat/ability_system/attributes/attribute_set.h"

#include <algorithm>
#include <cmath>

namespace game {

void AttributeTransaction::Dispose() {
    // Each call lowers the shared depth by one, so a second call could end a transaction that
    // someone else still holds open.
    owner_->EndTransaction();
}

AttributeSet::AttributeSet(const GameplayAttributeCatalog& catalog, std::int32_t initialModifierCapacity,
                           IGameplayCallbackWorld* callbackWorld)
    : catalog_(&catalog), callbackWorld_(callbackWorld), modifiers_(std::max(4, initialModifierCapacity)) {
    // The tables below are sized once from the count, so an attribute registered later would have
    // no entry.
    if (!catalog.IsSealed()) engine::ThrowInvalidOperation("必须先封存 GameplayAttributeCatalog。");
    const auto count = static_cast<std::size_t>(catalog.Count());
    attributes_.resize(count + 1);
    // One place per attribute is enough, because isDirty keeps an attribute from being queued
    // twice.
    dirty_.resize(count);
    changes_.reserve(count);
    InitializeDefaults();
}

void AttributeSet::InitializeDefaults() {
    for (std::int32_t i = 1; i <= catalog_->Count(); ++i) {
        const GameplayAttributeDefinition& rules = catalog_->Get(GameplayAttributeId(i));
        // Zero, or the nearest value in the range: a range of 1 to 10 starts at 1.
        const float value = std::min(std::max(0.0f, rules.minimum), rules.maximum);
        // Replaces the whole entry, so the head of the chain and the dirty flag go too. Reset
        // depends on that.
        attributes_[static_cast<std::size_t>(i)] = {.base = value, .current = value};
    }
}

const AttributeSet::Attribute& AttributeSet::At(GameplayAttributeId attribute) const {
    if (attribute.value < 1 || attribute.value > catalog_->Count()) engine::ThrowOutOfRange("attribute");
    return attributes_[static_cast<std::size_t>(attribute.value)];
}

AttributeSet::Attribute& AttributeSet::At(GameplayAttributeId attribute) {
    return const_cast<Attribute&>(std::as_const(*this).At(attribute));
}

void AttributeSet::SetBaseValue(GameplayAttributeId attribute, float value) {
    Attribute& entry = At(attribute);
    // NaN would pass through both comparisons of the clamp below and be stored.
    if (!std::isfinite(value)) engine::ThrowOutOfRange("value");
    const GameplayAttributeDefinition& rules = catalog_->Get(attribute);
    entry.base = std::min(std::max(value, rules.minimum), rules.maximum);
    // Queued even when the base stays the same. The flush then raises the version, but listeners
    // hear only of a changed current value.
    MarkDirty(attribute);
}

void AttributeSet::AddBaseValue(GameplayAttributeId attribute, float delta) {
    // Starts from the stored, already clamped base. With a maximum of 100, adding 20 to 90 gives
    // 100, and taking 20 away again gives 80.
    SetBaseValue(attribute, At(attribute).base + delta);
}

void AttributeSet::SetFinalLimits(GameplayAttributeId attribute, const GameplayAttributeLimits& limits) {
    At(attribute);
    // Only the first call makes entries; later ones find the size already right.
    finalLimits_.resize(attributes_.size());
    finalLimits_[static_cast<std::size_t>(attribute.value)] = limits;
    MarkDirty(attribute);
}

void AttributeSet::ClearFinalLimits() {
    if (finalLimits_.empty()) return;
    // One transaction around the loop, so that listeners are called when all limits are gone and
    // not after each one.
    RunTransaction([this] {
        for (std::size_t i = 1; i < finalLimits_.size(); ++i) {
            if (!finalLimits_[i].isConfigured) continue;
            finalLimits_[i] = {};
            MarkDirty(GameplayAttributeId(static_cast<std::int32_t>(i)));
        }
    });
}

// The unstable modifiers come first, the latest at the very front; then the stable ones, ascending.
std::int32_t AttributeSet::FindSuccessor(const Attribute& attribute, const GameplayModifierOrderKey& orderKey,
                                         std::int32_t& predecessor) const {
    predecessor = -1;
    std::int32_t i = attribute.firstModifier;
    // Goes in front of the whole chain; the predecessor stays −1, which stands for the head.
    if (!orderKey.IsStable()) return i;
    for (; i >= 0; predecessor = i, i = modifiers_[i].nextByAttribute) {
        const GameplayModifierOrderKey& other = modifiers_[i].orderKey;
        if (!other.IsStable()) continue;
        // One attribute takes a stable key once. The throw comes before a slot is rented, so the
        // set is unchanged.
        if (other == orderKey)
            engine::ThrowInvalidOperation("目标属性已存在稳定贡献：" + orderKey.ToString());
        // With A and C in the chain, a B between them stops at C and leaves A as predecessor.
        if (other > orderKey) break;
    }
    return i;
}

ModifierHandle AttributeSet::AddModifier(const AttributeModifierDefinition& definition, EffectHandle owner,
                                         ModifierHandle nextByOwner,
                                         const GameplayModifierOrderKey& orderKey) {
    Attribute& attribute = At(definition.attribute);
    std::int32_t predecessor;
    // Must come before Rent: it may throw, and a rented slot would then belong to no chain.
    const std::int32_t successor = FindSuccessor(attribute, orderKey, predecessor);
    const std::int32_t index = modifiers_.Rent();
    modifiers_[index] = {.nextByAttribute = successor,
                         .previousByAttribute = predecessor,
                         .nextByOwner = nextByOwner,
                         .owner = owner,
                         .definition = definition,
                         .sequence = ++modifierSequence_,
                         .orderKey = orderKey};
    (predecessor < 0 ? attribute.firstModifier : modifiers_[predecessor].nextByAttribute) = index;
    if (successor >= 0) modifiers_[successor].previousByAttribute = index;
    // A listener may remove the modifier again before this returns.
    const ModifierHandle handle(index, modifiers_.Generation(index));
    // May flush and call listeners at once, so the links have to be complete by now.
    MarkDirty(definition.attribute);
    return handle;
}

void AttributeSet::RemoveModifierChain(ModifierHandle head) {
    while (const ModifierSlot* slot = modifiers_.TryGet(head)) {
        // Read before the release, which gives up the slot and may run listeners. Outside a
        // transaction each release flushes by itself, so listeners can see an effect with only
        // part of its modifiers gone.
        const ModifierHandle next = slot->nextByOwner;
        ReleaseModifier(head.index);
        head = next;
    }
}

void AttributeSet::ReleaseModifier(std::int32_t index) {
    const ModifierSlot& slot = modifiers_[index];
    // A copy, since the slot is released before the last use.
    const GameplayAttributeId attribute = slot.definition.attribute;
    (slot.previousByAttribute < 0 ? At(attribute).firstModifier
                                  : modifiers_[slot.previousByAttribute].nextByAttribute) =
        slot.nextByAttribute;
    if (slot.nextByAttribute >= 0)
        modifiers_[slot.nextByAttribute].previousByAttribute = slot.previousByAttribute;
    modifiers_.Release(index);
    MarkDirty(attribute);
}

void AttributeSet::MarkDirty(GameplayAttributeId attribute) {
    Attribute& entry = At(attribute);
    if (!entry.isDirty) {
        entry.isDirty = true;
        // The write position follows from the read position and the count: with 5 places, reading
        // at 4 and 2 queued, the next goes to 6 % 5 = 1.
        dirty_[static_cast<std::size_t>(dirtyReadIndex_ + dirtyCount_) % dirty_.size()] = attribute;
        ++dirtyCount_;
    }
    FlushChanges();
}

AttributeTransaction AttributeSet::BeginTransaction() {
    // Transactions nest; only the end of the outermost brings the depth to 0 and lets the flush
    // run.
    ++transactionDepth_;
    if (callbackWorld_) callbackWorld_->BeginAttributeTransaction();
    return AttributeTransaction(*this);
}

void AttributeSet::EndTransaction() {
    // A transaction that was open when the set was reset has nothing left to end.
    if (transactionDepth_ > 0) --transactionDepth_;
    // Whatever a listener throws during the flush, the callback world still hears of the end that
    // matches its beginning. The failure is passed on after that.
    FirstFailure failure;
    failure.Run([this] { FlushChanges(); });
    if (callbackWorld_) failure.Run([this] { callbackWorld_->EndAttributeTransaction(); });
    failure.ThrowIfAny();
}

void AttributeSet::FlushChanges() {
    // A change made by a listener returns here and stays queued; the loop of the running flush
    // picks it up.
    if (!CanFlushChanges()) return;
    const bool hadWork = HasPendingChanges();
    // Decided once and remembered, because listeners may come or go during the flush and begin and
    // end must still match.
    const bool opensOperation = callbackWorld_ && changed.HasListeners();
    if (opensOperation) callbackWorld_->BeginOperation();
    flushing_ = true;
    FirstFailure failure;
    // Ends only when a pass leaves nothing queued, so the changes listeners make must settle.
    while (HasPendingChanges()) {
        EvaluateDirty();
        AnnounceChanges(failure);
    }
    dirtyReadIndex_ = 0;
    // Once per flush, however many passes it took. Listeners called above still read the old
    // version.
    if (hadWork) ++committedVersion_;
    flushing_ = false;
    // The flag is already cleared, so changes made in here can flush on their own.
    if (opensOperation) failure.Run([this] { callbackWorld_->EndOperation(); });
    failure.ThrowIfAny();
}

// All values of a pass are in place before any listener hears of one.
void AttributeSet::EvaluateDirty() {
    changes_.clear();
    while (dirtyCount_ > 0) {
        const GameplayAttributeId id = dirty_[static_cast<std::size_t>(dirtyReadIndex_)];
        dirtyReadIndex_ = (dirtyReadIndex_ + 1) % static_cast<std::int32_t>(dirty_.size());
        --dirtyCount_;
        Attribute& attribute = At(id);
        // Cleared as the attribute leaves the ring, so that a listener's later change can queue it
        // again.
        attribute.isDirty = false;
        const float previous = std::exchange(attribute.current, Evaluate(id, Question{}));
        // Compared with the value of the last evaluation: +5 and −5 within one transaction
        // normally tell nobody.
        if (attribute.current != previous) changes_.push_back({id, previous, attribute.current});
    }
}

void AttributeSet::AnnounceChanges(FirstFailure& failure) {
    for (std::size_t i = 0; i < changes_.size(); ++i) {
        // A copy, because a listener may call Reset, which empties the list. The loop then ends at
        // its size check.
        const GameplayAttributeChange change = changes_[i];
        const auto listeners = changed.Capture();
        // A listener that throws does not keep the others from being called.
        for (std::size_t j = 0; j < listeners.Count(); ++j)
            if (listeners.IsAlive(j)) failure.Run([&] { listeners.Call(j, change); });
    }
}

void AttributeSet::Reset() {
    finalLimits_.assign(finalLimits_.size(), {});
    // The slots are not unlinked one by one; InitializeDefaults drops all chain heads right after.
    for (std::int32_t i = 0; i < modifiers_.SlotCount(); ++i)
        if (modifiers_.IsActive(i)) modifiers_.Release(i);
    InitializeDefaults();
    changed.Clear();
    changes_.clear();
    dirtyReadIndex_ = 0;
    // Goes together with the dirty flags cleared above: a flag left set without a queue entry
    // would keep its attribute from ever being queued again.
    dirtyCount_ = 0;
    transactionDepth_ = 0;
    modifierSequence_ = 0;
    committedVersion_ = 0;
    flushing_ = false;
}

void AttributeSet::Validate() const {
    modifiers_.Validate();
    std::int32_t linked = 0;
    for (const Attribute& attribute : attributes_) {
        std::int32_t previous = -1;
        for (std::int32_t i = attribute.firstModifier; i >= 0;
             previous = i, i = modifiers_[i].nextByAttribute) {
            ++linked;
            // Checks the order only behind a stable key, where the next must be greater. The
            // sequence among unstable modifiers is not examined.
            const bool isInOrder = previous < 0 || !modifiers_[previous].orderKey.IsStable() ||
                                   modifiers_[previous].orderKey < modifiers_[i].orderKey;
            // The back link also catches a chain that runs in a circle, since a slot reached a
            // second time has another predecessor.
            if (!modifiers_.IsActive(i) || modifiers_[i].previousByAttribute != previous || !isInOrder)
                engine::ThrowInvalidOperation("AttributeSet: a chain of modifiers is broken.");
        }
    }
    // Finds slots in use that no chain reaches: 3 linked but 4 active means one is lost.
    if (linked != modifiers_.ActiveCount())
        engine::ThrowInvalidOperation("AttributeSet: a modifier is in no chain.");
}

}  // namespace game
