// A unit leaves the running game as a snapshot, and comes back from one.

#include "combat/unit_state/persistence/unit_snapshot_codec.h"
#include "combat/unit_state/state/state_workspace.h"
#include "combat/unit_state/state/unit_state_command.h"
#include "engine/base/error.h"

#include <algorithm>

namespace game {

// ---- out

UnitPersistentSnapshot UnitState::CapturePersistent() const {
    // A capture in the present context always passes the context check of the overload, so only
    // the checks on the unit's state are left to refuse it.
    return CapturePersistent(context_);
}

// The context argument converts nothing: it must equal the unit's present context, or the capture
// is refused. Health goes out as it stands and the present version becomes the revision.
UnitPersistentSnapshot UnitState::CapturePersistent(UnitContext context) const {
    RequireCommitted();
    if (HasPendingResourceRestore()) ThrowInvalidOperation("资源恢复尚未提交，不能采集检查点。");
    // Away from a safe point the capture still goes ahead while IsRunningCommand() holds.
    if (!World().IsAtSafePoint() && !IsRunningCommand())
        ThrowInvalidOperation("属性通知期间不能采集检查点快照。");
    if (context != context_) ThrowInvalidOperation("单位尚未切换到请求的持久化上下文。");
    if (inCombat_) ThrowInvalidOperation("单位持久快照仅在检查点采集，不保存战斗中途状态。");
    return CaptureNow(context, version_, ReadHealth());
}

// Describes the unit as it would be once stored, without moving it. Neither the context nor the
// health of this unit changes; only the returned snapshot carries the stored values.
UnitPersistentSnapshot UnitState::CaptureStorageInput() const {
    RequireCommitted();
    if (HasPendingResourceRestore()) ThrowInvalidOperation("资源恢复尚未提交，不能收纳准备宿主。");
    // The component's own maximum may include bonuses of the present context, so the stored one is
    // evaluated afresh from the permanent sources alone. With a stored maximum of 120, health 150
    // goes out as 120, while health 90 stays 90.
    const std::int64_t storedMaximum =
        schema_->EvaluateMaximumHealth(definition_->Health(), metadata_->PermanentSources(),
                                       definition_->MaximumHealthRounding(), UnitContext::Stored);
    return CaptureNow(UnitContext::Stored, AddChecked(version_, 1), std::min(ReadHealth(), storedMaximum));
}

// Does no checks on whether a capture is allowed now. The caller must have made them and must hand
// in health that fits the context it names.
UnitPersistentSnapshot UnitState::CaptureNow(UnitContext context, std::int64_t revision,
                                             std::int64_t health) const {
    UnitPersistentSnapshot snapshot;
    snapshot.FormatVersion = UnitPersistentSnapshot::CurrentFormatVersion;
    snapshot.UnitId = id_.ToString();
    snapshot.DefinitionId = definition_->Id();
    snapshot.Context = context;
    snapshot.Revision = revision;
    snapshot.Health = health;
    snapshot.Armor = ReadArmor();
    snapshot.Mana = ReadMana();
    snapshot.Metadata = UnitSnapshotCodec::EncodeMetadata(metadata_);
    return snapshot;
}

// ---- checks

namespace {

// The null test stands first in its condition because the later ones read through the definition.
// Armor has an upper bound only: negative armor is a legal value here, as it is in CommitResource.
void CheckRoot(const GameplayUnitDefinition* definition, const UnitPersistentSnapshot& snapshot) {
    if (snapshot.FormatVersion != UnitPersistentSnapshot::CurrentFormatVersion)
        ThrowArgument("单位快照版本不受支持。");
    if (!definition || snapshot.DefinitionId != definition->Id() || snapshot.Revision < 0 ||
        snapshot.Health < 0 || snapshot.Mana < 0 || snapshot.Armor > definition->ArmorMaximum() ||
        !IsDefined(snapshot.Context))
        ThrowArgument("单位快照与当前定义或检查点契约不匹配。");
}

}  // namespace

// Checks the whole snapshot before a unit exists and throws at the first mismatch. The result
// holds the parsed id, the decoded metadata and one merged list of sources, permanent ones first,
// which RestoreValidated then sets in that order.
UnitState::ValidatedSnapshot UnitState::ValidateSnapshot(const CombatAttributeSchema& schema,
                                                         const GameplayUnitDefinition* definition,
                                                         const UnitPersistentSnapshot& snapshot,
                                                         ContextSources contextSources,
                                                         bool deferFieldHealth) {
    CheckRoot(definition, snapshot);
    const UnitId id = UnitId::Parse(snapshot.UnitId);
    UnitPersistenceMetadataPtr metadata = UnitSnapshotCodec::ValidatePersistent(snapshot);
    if (!contextSources.empty() && snapshot.Context == UnitContext::Stored)
        ThrowArgument("收纳快照不能恢复场上来源。");

    const auto permanent = metadata->PermanentSources();
    std::vector<UnitAttributeSourcePtr> sources;
    sources.reserve(permanent.size() + contextSources.size());
    // Both loops share this set, so a context source cannot take the stable id of a permanent one
    // either.
    std::unordered_set<InternedText> keys;
    for (const UnitAttributeSourcePtr& source : permanent) {
        if (source->Target() != id || source->SavePolicy() != AttributeSourceSavePolicy::Unit ||
            !keys.insert(source->StableId()).second)
            ThrowArgument("单位快照包含外部目标、非个人永久来源或重复来源。");
        ValidateSourceOperation(schema, *source);
        sources.push_back(source);
    }
    for (const UnitAttributeSourcePtr& source : contextSources) {
        // A source that would be stored with the unit has to come from the snapshot's metadata, so
        // it is refused among the context sources.
        if (!source || source->Target() != id || source->IsStored() ||
            !keys.insert(source->StableId()).second)
            ThrowArgument("上下文重建包含无效目标、个人来源或重复来源。");
        ValidateSourceOperation(schema, *source);
        sources.push_back(source);
    }
    // The bound is evaluated from the merged list, not read from the snapshot. Deferring skips the
    // test in whatever context the snapshot has, despite the parameter's name.
    if (!deferFieldHealth &&
        snapshot.Health > schema.EvaluateMaximumHealth(definition->Health(), sources,
                                                       definition->MaximumHealthRounding(), snapshot.Context))
        ThrowArgument("当前生命超过可从此快照重建的最大生命。");
    return {id,
            snapshot.Context,
            snapshot.Revision,
            snapshot.Health,
            snapshot.Armor,
            snapshot.Mana,
            std::move(metadata),
            std::move(sources)};
}

void UnitState::ValidatePersistentInputs(const CombatAttributeSchema& schema,
                                         const GameplayUnitDefinition* definition,
                                         const UnitPersistentSnapshot& snapshot) {
    // No context sources are given here, and a unit in the field may owe part of its maximum to
    // them. Health above the permanent maximum therefore proves nothing for Field, while a Stored
    // snapshot must fit it.
    ValidateSnapshot(schema, definition, snapshot, {}, snapshot.Context == UnitContext::Field);
}

// Fits a snapshot to the present limits of its definition and returns the result as a copy; the
// argument stays as it was. Armor 80 under an ArmorMaximum of 50 comes back as 50.
UnitPersistentSnapshot UnitState::PrepareContentRestore(const CombatAttributeSchema* schema,
                                                        const GameplayUnitDefinition* definition,
                                                        const UnitPersistentSnapshot& snapshot) {
    UnitSnapshotCodec::ValidatePersistent(snapshot);
    if (!schema) ThrowArgumentNull("schema");
    if (!definition || snapshot.DefinitionId != definition->Id())
        ThrowArgument("单位快照的内容ID与当前定义不匹配。");
    UnitPersistentSnapshot copy = UnitSnapshotCodec::Clone(snapshot);
    copy.Armor = std::min(copy.Armor, definition->ArmorMaximum());
    // Armor has to be cut before this call, since CheckRoot refuses armor above the maximum. The
    // health test is put off because the cut below needs the sources this call returns.
    const ValidatedSnapshot validated = ValidateSnapshot(*schema, definition, copy, {}, true);
    // Field health is left alone: its maximum may depend on sources that are not known here.
    if (copy.Context == UnitContext::Stored)
        copy.Health = std::min(
            copy.Health, schema->EvaluateMaximumHealth(definition->Health(), validated.sources,
                                                       definition->MaximumHealthRounding(), copy.Context));
    // The second pass runs on the adjusted copy, this time with the health test on for a Stored
    // one.
    ValidatePersistentInputs(*schema, definition, copy);
    return copy;
}

// ---- in

UnitStatePtr UnitState::RestoreValidated(GameplayAbilitySystemWorld& world,
                                         const CombatAttributeSchemaPtr& schema,
                                         const GameplayUnitDefinitionPtr& definition,
                                         const ValidatedSnapshot& snapshot) {
    const UnitStatePtr state = Create(world, schema, snapshot.id, definition, snapshot.context);
    FirstFailure failure;
    const bool isRestored = failure.Run([&] {
        // Sources come before health, since committing one ends in ClampHealthToMaximum. Health
        // written first could be cut to a maximum that still lacks the later bonuses.
        for (const UnitAttributeSourcePtr& source : snapshot.sources) state->SetSource(source);
        // Written directly: coming back is no change of health that anybody should hear of.
        state->asc_->IntegerAttributes().RunTransaction([&] {
            state->asc_->IntegerAttributes().Set(schema->Health, snapshot.health);
            state->asc_->IntegerAttributes().Set(schema->Armor, snapshot.armor);
            state->asc_->IntegerAttributes().Set(schema->Mana, snapshot.mana);
        });
        // CommitSource adds permanent sources to metadata_ as it goes; the validated metadata then
        // takes the place of whatever that built up.
        state->metadata_ = snapshot.metadata;
    });
    // A half-built unit is disposed of before the failure leaves this method, so the caller gets
    // either a complete unit or an exception.
    if (!isRestored) failure.Run([&] { state->Dispose(); });
    failure.ThrowIfAny();
    // Set last, because the commits above move version_ on, and the unit must come back with the
    // snapshot's own revision.
    state->version_ = snapshot.revision;
    return state;
}

// The health test is not deferred here, so the caller must pass the context sources that the saved
// health relies on. With a permanent maximum of 120, health 150 is accepted only if those sources
// lift the maximum to at least 150.
UnitStatePtr UnitState::Restore(GameplayAbilitySystemWorld& world, const CombatAttributeSchemaPtr& schema,
                                const GameplayUnitDefinitionPtr& definition,
                                const UnitPersistentSnapshot& snapshot, ContextSources contextSources) {
    if (!schema) ThrowArgumentNull("schema");
    return RestoreValidated(world, schema, definition,
                            ValidateSnapshot(*schema, definition.get(), snapshot, contextSources, false));
}

UnitAttributeInspection UnitState::InspectPersistent(GameplayAbilitySystemWorld& world,
                                                     const CombatAttributeSchemaPtr& schema,
                                                     const GameplayUnitDefinitionPtr& definition,
                                                     const UnitPersistentSnapshot& snapshot) {
    if (!schema) ThrowArgumentNull("schema");
    // The snapshot is checked in its own context first; the copy below no longer has it.
    ValidatePersistentInputs(*schema, definition.get(), snapshot);
    UnitPersistentSnapshot copy = UnitSnapshotCodec::Clone(snapshot);
    // Inspection shows the unit with its permanent sources only. Health saved in the field may lie
    // above that maximum, which is why the next step defers the health test.
    copy.Context = UnitContext::Stored;
    const UnitStatePtr state = RestoreValidated(world, schema, definition,
                                                ValidateSnapshot(*schema, definition.get(), copy, {}, true));
    std::optional<UnitAttributeInspection> inspection;
    FirstFailure failure;
    failure.Run([&] { inspection = state->CaptureInspection(); });
    // Runs whether or not the capture succeeded, so the temporary unit does not outlive the
    // inspection. The optional is read only after ThrowIfAny, when it is sure to be filled.
    failure.Run([&] { state->Dispose(); });
    failure.ThrowIfAny();
    return std::move(*inspection);
}

}  // namespace game
