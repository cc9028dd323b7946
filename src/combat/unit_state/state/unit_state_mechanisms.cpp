// What items, genes and towers remember about the unit. Each change is computed when its command runs, from
// the record as it is then: what was queued before it is never undone.

#include "combat/unit_state/state/state_workspace.h"
#include "combat/unit_state/state/unit_state_command.h"
#include "engine/base/error.h"
#include "engine/base/text.h"

#include <algorithm>

namespace game {

// Replaces the unit's metadata record, and with some changes the permanent attribute sources that
// belong to it. Outside a command a setter queues a command that repeats the change; inside one it
// compares with the current record and commits. Attachment changes and restores go through
// CommitPersistentMetadata, which exchanges the sources too and puts everything back on failure.
// The other changes end here, where the next version is computed first so that a failure leaves
// record and version as they were.
void UnitState::CommitMetadata(UnitPersistenceMetadataPtr metadata) {
    const std::int64_t next = AddChecked(version_, 1);
    metadata_ = std::move(metadata);
    version_ = next;
}

// ---- counters

void UnitState::SetProgress(const UnitProgressRecord& progress) {
    RequireCommitted();
    // Built before anything is queued, so a pair that the constructor refuses fails at the call
    // and not later in the command.
    const UnitProgressRecord checked(progress.kind, progress.value);
    const auto isStored = [&] {
        const auto records = metadata_->Progress();
        return std::find(records.begin(), records.end(), checked) != records.end();
    };
    if (IsRunningCommand()) {
        // An equal record is skipped so that version_ moves only for a real change.
        if (!isStored()) CommitMetadata(metadata_->WithProgress(checked));
        return;
    }
    // Away from a safe point an earlier change may still wait, and this one must come after it.
    if (World().IsAtSafePoint() && isStored()) return;
    Submit([checked](UnitState& state) { state.SetProgress(checked); });
}

// True means the lease was accepted and the command queued, not that the value changed. A refused
// lease returns before the progress is looked at.
bool UnitState::SubmitProgress(const UnitBindingLease& lease, const UnitProgressRecord& progress) {
    if (!Accepts(lease)) return false;
    const UnitProgressRecord checked(progress.kind, progress.value);
    Submit(lease, [checked](UnitState& state) { state.SetProgress(checked); });
    return true;
}

// ---- numbers under a key

bool UnitState::HoldsMechanismValue(std::string_view key, const GameplayModifierValue& value,
                                    const AttributeSourceIdentityPtr& source) const {
    const GameplayModifierValue* stored = metadata_->TryGetMechanismValue(key, source.get());
    // A missing entry is not held, so a first write is stored even when its value is zero.
    return stored && *stored == value;
}

void UnitState::SetMechanismValue(const MechanismKey& key, const GameplayModifierValue& value,
                                  const AttributeSourceIdentityPtr& source) {
    RequireCommitted();
    if (IsBlank(key)) ThrowArgument("机制元数据键不能为空。", "key");
    if (IsRunningCommand()) {
        if (!HoldsMechanismValue(key, value, source))
            CommitMetadata(metadata_->WithMechanismValue({key, value, source}));
        return;
    }
    // Suppose 5 is stored and a queued command will make it 7. A call with 5 must still be queued,
    // or the unit would end at 7.
    if (World().IsAtSafePoint() && HoldsMechanismValue(key, value, source)) return;
    Submit([key, value, source](UnitState& state) { state.SetMechanismValue(key, value, source); });
}

// ---- attachments

std::string UnitState::GetAttachmentContentId(UnitAttachmentSlot slot) const {
    const UnitAttachment* attachment = TryGetAttachment(slot);
    return attachment ? attachment->contentId : std::string();
}

void UnitState::SetAttachmentContent(UnitAttachmentSlot slot, std::string_view contentId,
                                     std::string_view contentVersion) {
    // A blank content id means removal, and the version is then ignored.
    if (IsBlank(contentId))
        RemoveAttachment(slot);
    else
        SetAttachment({slot, std::string(contentId), std::string(contentVersion)});
}

void UnitState::SetAttachment(const UnitAttachment& attachment) {
    RequireCommitted();
    const auto isAttached = [&] {
        const UnitAttachment* current = TryGetAttachment(attachment.slot);
        return current && *current == attachment;
    };
    if (!IsRunningCommand()) {
        if (World().IsAtSafePoint() && isAttached()) return;
        return Submit([attachment](UnitState& state) { state.SetAttachment(attachment); });
    }
    // Checked again when the command runs, since earlier commands may have changed the slot. It
    // also spares a needless exchange of sources.
    if (isAttached()) return;
    CommitPersistentMetadata(
        metadata_->WithAttachment(attachment)->WithoutNotesOfOtherCoatings(attachment.contentId));
}

void UnitState::RemoveAttachment(UnitAttachmentSlot slot) {
    RequireCommitted();
    if (!IsRunningCommand()) {
        if (World().IsAtSafePoint() && !TryGetAttachment(slot)) return;
        return Submit([slot](UnitState& state) { state.RemoveAttachment(slot); });
    }
    // An earlier command may already have emptied the slot.
    if (!TryGetAttachment(slot)) return;
    CommitPersistentMetadata(metadata_->WithoutAttachment(slot)->WithoutNotesOfOtherCoatings({}));
}

// ---- the whole record

void UnitState::SetMetadata(const UnitPersistenceMetadataPtr& metadata) {
    // Replaces the record but leaves the attribute sources alone; RestorePersistentMetadata
    // exchanges both. Equal records are not skipped, so the version moves on each commit.
    RequireCommitted();
    if (!metadata) ThrowArgumentNull("metadata");
    metadata->ValidateOwner(id_);
    if (IsRunningCommand()) return CommitMetadata(metadata);
    Submit([metadata](UnitState& state) { state.SetMetadata(metadata); });
}

bool UnitState::SubmitMetadata(const UnitBindingLease& lease, const UnitPersistenceMetadataPtr& metadata) {
    if (!Accepts(lease)) return false;
    if (!metadata) ThrowArgumentNull("metadata");
    metadata->ValidateOwner(id_);
    Submit(lease, [metadata](UnitState& state) { state.SetMetadata(metadata); });
    return true;
}

void UnitState::RestorePersistentMetadata(const UnitPersistenceMetadataPtr& metadata) {
    RequireCommitted();
    if (!metadata) ThrowArgumentNull("metadata");
    metadata->ValidateOwner(id_);
    if (IsRunningCommand()) return CommitPersistentMetadata(metadata);
    Submit([metadata](UnitState& state) { state.CommitPersistentMetadata(metadata); });
}

void UnitState::CommitPersistentMetadata(const UnitPersistenceMetadataPtr& metadata) {
    RequireCommitted();
    metadata->ValidateOwner(id_);
    // Every new source is checked before the first change, so a refusal here needs no undoing.
    const auto next = metadata->PermanentSources();
    for (const UnitAttributeSourcePtr& source : next) {
        ValidateSource(source, context_);
        const UnitAttributeSourcePtr current = TryGetSource(source->StableId());
        // The rollback list holds only sources with the Unit policy, so a source of another policy
        // overwritten under this key could not be put back.
        if (current && current->SavePolicy() != AttributeSourceSavePolicy::Unit)
            ThrowArgument("持久来源键与当前场上来源冲突。");
    }
    std::vector<UnitAttributeSourcePtr> previous = CaptureSources();
    std::erase_if(previous, [](const UnitAttributeSourcePtr& source) {
        return source->SavePolicy() != AttributeSourceSavePolicy::Unit;
    });

    const UnitPersistenceMetadataPtr previousMetadata = metadata_;
    // All of the old go before any of the new arrive, because a key may be in both lists and a
    // later removal would take the new source away.
    const auto exchange = [&](std::span<const UnitAttributeSourcePtr> from,
                              std::span<const UnitAttributeSourcePtr> to) {
        for (const UnitAttributeSourcePtr& source : from) RemoveMaterialized(source->StableId());
        for (const UnitAttributeSourcePtr& source : to) Materialize(*source, context_, inCombat_);
        for (const UnitAttributeSourcePtr& source : from) workspace_->sources.Remove(source->StableId());
        for (const UnitAttributeSourcePtr& source : to) workspace_->sources.Set(source->StableId(), source);
    };
    Commit([&] {
        try {
            exchange(previous, next);
            metadata_ = metadata;
            // Needs the new sources in place, as losing an old one can lower the maximum: health
            // 120 under a maximum that falls to 100 becomes 100.
            ClampHealthToMaximum();
        } catch (...) {
            // The exchange may have stopped halfway with some old effects still present. They go
            // first, so that putting the old sources back does not apply them twice. Removal must
            // therefore accept ids that have no effect in place.
            for (const UnitAttributeSourcePtr& source : previous) RemoveMaterialized(source->StableId());
            exchange(next, previous);
            metadata_ = previousMetadata;
            throw;
        }
    });
}

}  // namespace game
