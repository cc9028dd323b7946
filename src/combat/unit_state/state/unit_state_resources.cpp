// Health, armor and mana.

#include "combat/unit_state/persistence/unit_snapshot_codec.h"
#include "combat/unit_state/state/state_workspace.h"
#include "combat/unit_state/state/unit_state_command.h"
#include "engine/base/error.h"

#include <algorithm>
#include <limits>

namespace game {
namespace {

// Stops at the end of the range instead of wrapping round: the largest value plus 5 stays the
// largest value. The sign of delta tells which end was passed, and a delta of 0 cannot overflow.
std::int64_t SaturatingAdd(std::int64_t value, std::int64_t delta) {
    std::int64_t sum = 0;
    if (!__builtin_add_overflow(value, delta, &sum)) return sum;
    return delta > 0 ? std::numeric_limits<std::int64_t>::max() : std::numeric_limits<std::int64_t>::min();
}

}  // namespace

// ---- one resource

void UnitState::SetResource(UnitResource resource, std::int64_t value,
                            const AttributeSourceIdentityPtr& reason, UnitResourceCallback completed) {
    SubmitResource(resource, value, false, reason, std::move(completed));
}

void UnitState::ChangeResource(UnitResource resource, std::int64_t delta,
                               const AttributeSourceIdentityPtr& reason, UnitResourceCallback completed) {
    SubmitResource(resource, delta, true, reason, std::move(completed));
}

void UnitState::SubmitResource(UnitResource resource, std::int64_t value, bool additive,
                               const AttributeSourceIdentityPtr& reason, UnitResourceCallback completed) {
    RequireCommitted();
    if (!reason) ThrowArgumentNull("reason");
    // The lambda owns copies of its input, because it may run after this call has returned. A
    // delta is added to the value found then, so two queued changes of -10 take 50 to 40 and then
    // to 30.
    Submit([=, callback = std::move(completed)](UnitState& state) {
        state.CommitResource(resource, value, additive, reason, callback);
    });
}

// Brings the target into range rather than refusing it. With health 30 of 100, a change of +90
// aims at 120 and ends at 100; a change of -50 aims at -20 and ends at 0.
void UnitState::CommitResource(UnitResource resource, std::int64_t value, bool additive,
                               const AttributeSourceIdentityPtr& reason,
                               const UnitResourceCallback& completed) {
    IntegerAttributeId attribute;
    std::int64_t least = 0;
    std::int64_t most = std::numeric_limits<std::int64_t>::max();
    switch (resource) {
        case UnitResource::Health:
            attribute = schema_->Health;
            most = ReadCommitted(schema_->MaximumHealth);
            break;
        case UnitResource::Armor:
            attribute = schema_->Armor;
            // Armor may fall below zero, unlike the other two; only its upper end comes from the
            // definition.
            least = std::numeric_limits<std::int64_t>::min();
            most = definition_->ArmorMaximum();
            break;
        case UnitResource::Mana: attribute = schema_->Mana; break;
        default: ThrowOutOfRange("resource");
    }
    const std::int64_t before = ReadCommitted(attribute);
    const std::int64_t target = additive ? SaturatingAdd(before, value) : value;
    const std::int64_t after = std::max(least, std::min(target, most));
    Commit([&] {
        // Inside the commit version_ still has its old value, so the record is given the number
        // the unit is about to get.
        RecordResourceChange(resource, before, after, version_ + 1, reason);
        asc_->IntegerAttributes().Set(attribute, after);
    });
    // Queued after the commit, when version_ is already the new one. The callback is queued even
    // if the value stayed the same, so a caller can count on an answer to a change that had no
    // effect.
    if (completed)
        workspace_->completions.push_back({completed, {id_, resource, before, after, version_, reason}});
}

void UnitState::RecordResourceChange(UnitResource resource, std::int64_t before, std::int64_t after,
                                     std::int64_t version, const AttributeSourceIdentityPtr& reason) {
    // Kept even when the value does not move; the change itself and its event are recorded only
    // for a real difference.
    lastResourceReason_ = reason;
    if (before == after) return;
    lastResourceChange_ = {id_, resource, before, after, version, reason};
    // Only queued here, so listeners do not run in the middle of a commit. With no listeners the
    // queue is not filled at all.
    if (resourceChanged.HasListeners()) workspace_->pendingResources.push_back(lastResourceChange_);
}

// ---- all three

void UnitState::SetResources(std::int64_t health, std::int64_t armor, std::int64_t mana,
                             const AttributeSourceIdentityPtr& reason) {
    RequireCommitted();
    // Outside a command the method submits itself and returns. The bounds below are thus tested
    // against the maximum at the time the command runs, not at the time of the call.
    if (!IsRunningCommand())
        return Submit([=](UnitState& state) { state.SetResources(health, armor, mana, reason); });
    // Values out of range are refused here, where CommitResource would have cut them. Armor above
    // its maximum is the exception and is capped below.
    if (health < 0 || !reason || mana < 0 || health > ReadCommitted(schema_->MaximumHealth))
        ThrowArgument("资源命令缺少原因或超出当前资源边界。");

    const std::int64_t cappedArmor = std::min(armor, definition_->ArmorMaximum());
    Commit([&] {
        // The three changes belong to one commit and share one version number.
        const std::int64_t next = version_ + 1;
        // The records must come before the writes: they read the old values, and after a write old
        // and new would be equal and the change would go unnoticed.
        RecordResourceChange(UnitResource::Health, ReadCommitted(schema_->Health), health, next, reason);
        RecordResourceChange(UnitResource::Armor, ReadCommitted(schema_->Armor), cappedArmor, next, reason);
        RecordResourceChange(UnitResource::Mana, ReadCommitted(schema_->Mana), mana, next, reason);
        asc_->IntegerAttributes().Set(schema_->Health, health);
        asc_->IntegerAttributes().Set(schema_->Armor, cappedArmor);
        asc_->IntegerAttributes().Set(schema_->Mana, mana);
    });
}

// Hands out the same object for the same rule, slot and run source, so repeated changes do not
// create a new identity each time. The workspace keeps the known ones.
AttributeSourceIdentityPtr UnitState::GetResourceReason(std::string_view rule, std::string_view slot,
                                                        std::string_view runSource) {
    if (disposed_) ThrowDisposed("UnitState");
    for (const AttributeSourceIdentityPtr& known : workspace_->resourceReasons)
        if (known->RuleId().Text() == rule && known->InstanceKey().Text() == slot &&
            known->RunSourceId().Text() == runSource)
            return known;
    // With a run source the reason belongs to the run: it names no original unit and uses the run
    // source as its content id. Otherwise it points to this unit and its definition.
    const bool isOfRun = !runSource.empty();
    AttributeSourceIdentityPtr reason = AttributeSourceIdentity::Create(
        {.ruleId = rule,
         .instanceKey = slot,
         .originalUnit = isOfRun ? UnitId() : id_,
         .runSourceId = runSource,
         .contentId = isOfRun ? runSource : std::string_view(definition_->Id()),
         .contentVersion = isOfRun ? std::string_view("1") : std::string_view(definition_->Version())});
    workspace_->resourceReasons.push_back(reason);
    return reason;
}

// ---- from a saved game

void UnitState::RequireOwnSnapshot(const UnitPersistentSnapshot& snapshot, const char* refusal) const {
    // Ids are compared in parsed form, not as text.
    if (UnitId::Parse(snapshot.UnitId) != id_ || snapshot.DefinitionId != definition_->Id())
        ThrowArgument(refusal);
}

// Sets the saved resources aside without applying them; RestoreResourceSnapshot does that later. A
// second call before then is refused, so the first snapshot cannot be replaced unnoticed.
void UnitState::PrepareResourceRestore(const UnitPersistentSnapshot& snapshot) {
    constexpr char kRefusal[] = "资源恢复输入与当前绑定不一致或重复准备。";
    RequireCommitted();
    UnitSnapshotCodec::ValidatePersistent(snapshot);
    RequireOwnSnapshot(snapshot, kRefusal);
    if (pendingResourceSnapshot_) ThrowArgument(kRefusal);
    pendingResourceSnapshot_ =
        std::make_unique<const UnitPersistentSnapshot>(UnitSnapshotCodec::Clone(snapshot));
    // The version never moves back: version 5 with revision 12 becomes 12, while with revision 3
    // it stays 5.
    version_ = std::max(version_, snapshot.Revision);
}

// The argument must be valid and belong to this unit even when a prepared snapshot exists, but
// then the prepared values are the ones written.
void UnitState::RestoreResourceSnapshot(const UnitPersistentSnapshot& snapshot) {
    RequireCommitted();
    UnitSnapshotCodec::ValidatePersistent(snapshot);
    RequireOwnSnapshot(snapshot, "资源快照与当前单位身份或定义不一致。");
    // Moving it out ends the pending state before the resources are set. The local owner also
    // keeps the prepared values alive until the method returns.
    const auto prepared = std::move(pendingResourceSnapshot_);
    const UnitPersistentSnapshot& values = prepared ? *prepared : snapshot;
    const AttributeSourceIdentityPtr reason =
        AttributeSourceIdentity::Create({.ruleId = "Lifecycle.Restore",
                                         .instanceKey = "Resources",
                                         .originalUnit = id_,
                                         .contentId = definition_->Id(),
                                         .contentVersion = definition_->Version()});
    // Health is cut here because SetResources refuses health above the maximum; armor can go in as
    // it is, since that method caps it.
    SetResources(std::min(values.Health, ReadMaximumHealth()), values.Armor, values.Mana, reason);
}

}  // namespace game
