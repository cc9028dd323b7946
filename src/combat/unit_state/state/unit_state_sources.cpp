// How bonuses reach a unit: as effects and modifiers of its component, as long as they act where the unit is.

#include "combat/unit_state/state/state_workspace.h"
#include "combat/unit_state/state/unit_state_command.h"
#include "engine/base/error.h"
#include "engine/base/text.h"

#include <algorithm>

namespace game {

// ---- checks

AttributeModifierOperation UnitState::ScalarOperation(EPropertyBonusType bonus) {
    switch (bonus) {
        case EPropertyBonusType::BaseValue: return AttributeModifierOperation::BaseValueAdd;
        case EPropertyBonusType::AddValue: return AttributeModifierOperation::FlatAdd;
        case EPropertyBonusType::Percent: return AttributeModifierOperation::BasePercentAdd;
        case EPropertyBonusType::None: break;
    }
    ThrowArgument("标量来源操作无效。");
}

// Percentages of an enemy scale what its wave made of it.
AttributeModifierOperation UnitState::RoleOperation(EPropertyBonusType bonus) const {
    // An enemy's percentage thus lands in a different operation from the one any other role gets
    // for the same bonus: TotalPercentAdd instead of BasePercentAdd.
    return bonus == EPropertyBonusType::Percent && definition_->Role() == GameplayUnitRole::Enemy
               ? AttributeModifierOperation::TotalPercentAdd
               : ScalarOperation(bonus);
}

// Runs the conversions that Materialize will need and drops their results, so a source that cannot
// be converted is refused before anything on the unit has changed. The branch must stay the same
// as the one in Materialize.
void UnitState::ValidateSourceOperation(const CombatAttributeSchema& schema,
                                        const UnitAttributeSource& source) {
    if (schema.TryGetDerivedInteger(source.AttributeKey()).IsValid()) {
        CombatAttributeSchema::IntegerModifier(source);
        return;
    }
    schema.ResolveSourceOperation(source);
    source.Value().ToApproximateFloat();
}

// The context is a parameter because what is acceptable depends on it: a stored unit takes only
// sources that are stored with it. Null is refused together with a foreign target.
void UnitState::ValidateSource(const UnitAttributeSourcePtr& source, UnitContext context) const {
    if (!source || source->Target() != id_) ThrowArgument("来源目标不属于当前单位。");
    if (context == UnitContext::Stored && !source->IsStored())
        ThrowArgument("收纳状态不接受场上或临时来源。");
    ValidateSourceOperation(*schema_, *source);
}

void UnitState::ValidateContext(UnitContext context, bool inCombat) {
    if (!IsDefined(context) || (inCombat && context == UnitContext::Stored))
        ThrowArgument("单位上下文无效。");
}

namespace {

void RefuseDefinition(const UnitAttributeSource& source) {
    if (source.SavePolicy() == AttributeSourceSavePolicy::Definition)
        ThrowArgument("业务不能修改基础定义来源。");
}

}  // namespace

// ---- one bonus

void UnitState::SetSource(const UnitAttributeSourcePtr& source, const GameplayStateCommandContext* context) {
    // There are three ways in. A context handed over must still be allowed to commit and carries
    // the change itself; inside a running command the source is committed at once; otherwise the
    // change is submitted.
    if (!source) ThrowArgumentNull("source");
    if (context) {
        if (!context->CanCommit(asc_.get())) ThrowInvalidOperation("来源提交许可失效。");
        return RunCommand(*context, {}, [&] { CommitSource(source); });
    }
    if (commandContext_.CanCommit(asc_.get())) return CommitSource(source);
    Submit([source](UnitState& state) { state.CommitSource(source); });
}

// Only the direct route inside a running command can answer false, when the key is unknown. The
// other two return true without reporting whether there was anything to remove.
bool UnitState::RemoveSource(InternedText stableId, const GameplayStateCommandContext* context) {
    if (context) {
        if (!context->CanCommit(asc_.get())) ThrowInvalidOperation("来源撤销许可失效。");
        RunCommand(*context, {}, [&] { CommitSourceRemoval(stableId); });
        return true;
    }
    if (commandContext_.CanCommit(asc_.get())) return CommitSourceRemoval(stableId);
    Submit([stableId](UnitState& state) { state.CommitSourceRemoval(stableId); });
    return true;
}

UnitAttributeSourcePtr UnitState::TryGetSource(InternedText stableId) const {
    // Tolerates a unit without a workspace and answers null, as it does for an unknown key.
    const UnitAttributeSourcePtr* source = workspace_ ? workspace_->sources.Find(stableId) : nullptr;
    return source ? *source : nullptr;
}

// False means that the lease is no longer accepted and nothing was done; an unfit source throws
// instead. CommitSource repeats the checks, because the context may have changed by the time the
// command runs.
bool UnitState::SubmitSource(const UnitBindingLease& lease, const UnitAttributeSourcePtr& source) {
    if (!Accepts(lease)) return false;
    if (source) RefuseDefinition(*source);
    ValidateSource(source, context_);
    Submit(lease, [source](UnitState& state) { state.CommitSource(source); });
    return true;
}

bool UnitState::SubmitSourceRemoval(const UnitBindingLease& lease, InternedText stableId) {
    if (!Accepts(lease)) return false;
    if (stableId.Text().empty()) ThrowArgument("来源键不能为空。");
    // An unknown key is no error: the removal is submitted all the same, and CommitSourceRemoval
    // finds nothing to do.
    const UnitAttributeSourcePtr source = TryGetSource(stableId);
    if (source && source->SavePolicy() == AttributeSourceSavePolicy::Definition)
        ThrowArgument("业务不能移除基础定义来源。");
    Submit(lease, [stableId](UnitState& state) { state.CommitSourceRemoval(stableId); });
    return true;
}

bool UnitState::SubmitFieldAttribute(const UnitBindingLease& lease,
                                     const AttributeSourceIdentityPtr& identity, EUnitProperty property,
                                     EPropertyBonusType bonus, float value,
                                     std::vector<AttributeDependencyInput> dependencies) {
    if (!Accepts(lease)) return false;
    // Built even when the value is 0, because its stable id then names the source to remove. A
    // percentage arrives as 25 and is stored as 0.25.
    const UnitAttributeSourcePtr source =
        UnitAttributeSource::Create({.target = id_,
                                     .identity = identity,
                                     .attributeKey = schema_->GetScalarKey(property),
                                     .operation = RoleOperation(bonus),
                                     .value = bonus == EPropertyBonusType::Percent ? value / 100 : value,
                                     .scope = AttributeSourceScope::Field,
                                     .dependencies = std::move(dependencies)});
    // A bonus of 0 means no bonus, so the source is taken away instead of being kept without
    // effect.
    return value != 0 ? SubmitSource(lease, source) : SubmitSourceRemoval(lease, source->StableId());
}

void UnitState::CommitSource(const UnitAttributeSourcePtr& source) {
    RequireCommitted();
    RefuseDefinition(*source);
    ValidateSource(source, context_);
    const InternedText key = source->StableId();
    // Together with the metadata this is what the rollback needs. It is null for a new key, which
    // tells the rollback to remove rather than to put back.
    const UnitAttributeSourcePtr previous = TryGetSource(key);
    const UnitPersistenceMetadataPtr previousMetadata = metadata_;
    Commit([&] {
        try {
            // The component goes first, since it is the one that may refuse the source; the table
            // and the metadata follow what it accepted.
            Materialize(*source, context_, inCombat_);
            workspace_->sources.Set(key, source);
            if (source->SavePolicy() == AttributeSourceSavePolicy::Unit)
                metadata_ = metadata_->WithAttributeSource(source);
            // Replacing a bonus can lower the maximum. If +50 becomes +20 on a base of 100, health
            // 140 has to come down to 120 within the same commit.
            ClampHealthToMaximum();
        } catch (...) {
            // The table too: else the unit would hold a bonus that does nothing.
            metadata_ = previousMetadata;
            if (previous)
                workspace_->sources.Set(key, previous);
            else
                workspace_->sources.Remove(key);
            // Comes after the table and the metadata, so both are already back in place should
            // this step throw as well.
            RestoreMaterialized(key, previous);
            throw;
        }
    });
}

bool UnitState::CommitSourceRemoval(InternedText stableId) {
    RequireCommitted();
    // Holds the source itself, not a place in the table, because its save policy is still read
    // after the entry has gone.
    const UnitAttributeSourcePtr source = TryGetSource(stableId);
    // Leaves before the commit, so asking for an unknown key does not count as a change of the
    // unit.
    if (!source) return false;
    if (source->SavePolicy() == AttributeSourceSavePolicy::Definition)
        ThrowInvalidOperation("基础定义来源不能由业务移除。");
    Commit([&] {
        RemoveMaterialized(stableId);
        workspace_->sources.Remove(stableId);
        if (source->SavePolicy() == AttributeSourceSavePolicy::Unit)
            metadata_ = metadata_->WithoutAttributeSource(stableId);
        ClampHealthToMaximum();
    });
    return true;
}

// ---- several at once

void UnitState::ChangeSources(std::vector<UnitAttributeSourcePtr> updates,
                              std::vector<InternedText> removals) {
    RequireCommitted();
    // The check runs now, so a bad batch throws at the caller; the command receives only lists
    // that have passed.
    Submit([changes = CheckSourceChanges(std::move(updates), std::move(removals))](UnitState& state) {
        state.CommitSourceChanges(changes);
    });
}

bool UnitState::SubmitSourceChanges(const UnitBindingLease& lease,
                                    std::vector<UnitAttributeSourcePtr> updates,
                                    std::vector<InternedText> removals) {
    if (!Accepts(lease)) return false;
    Submit(lease, [changes = CheckSourceChanges(std::move(updates), std::move(removals))](UnitState& state) {
        state.CommitSourceChanges(changes);
    });
    return true;
}

// A key may occur once in the whole batch, be it as update or as removal. This keeps the result
// clear, since the commit takes all removals before the updates. A removal of a key the unit does
// not hold is accepted.
UnitState::SourceChanges UnitState::CheckSourceChanges(std::vector<UnitAttributeSourcePtr> updates,
                                                       std::vector<InternedText> removals) const {
    std::vector<InternedText> seen;
    seen.reserve(updates.size() + removals.size());
    const auto isNew = [&](InternedText key) {
        if (std::find(seen.begin(), seen.end(), key) != seen.end()) return false;
        seen.push_back(key);
        return true;
    };
    for (const UnitAttributeSourcePtr& update : updates) {
        ValidateSource(update, context_);
        if (update->SavePolicy() == AttributeSourceSavePolicy::Definition || !isNew(update->StableId()))
            ThrowArgument("来源批次包含定义来源或重复更新。");
    }
    for (const InternedText& removal : removals) {
        const UnitAttributeSourcePtr source = TryGetSource(removal);
        const bool isDefinition = source && source->SavePolicy() == AttributeSourceSavePolicy::Definition;
        if (removal.Text().empty() || !isNew(removal) || isDefinition)
            ThrowArgument("来源批次包含重复、同时增删或不可删除的来源键。");
    }
    return {std::move(updates), std::move(removals)};
}

void UnitState::CommitSourceChanges(const SourceChanges& changes) {
    RequireCommitted();
    // An empty batch makes no commit.
    if (changes.updates.empty() && changes.removals.empty()) return;
    struct Previous {
        InternedText key;
        UnitAttributeSourcePtr source;
    };
    // Notes what stood under each key before the batch. A null source means the key was free, and
    // the rollback then removes whatever the batch put there.
    std::vector<Previous> previous;
    previous.reserve(changes.updates.size() + changes.removals.size());
    // Checked again: the unit may have moved since.
    for (const UnitAttributeSourcePtr& update : changes.updates) {
        ValidateSource(update, context_);
        previous.push_back({update->StableId(), TryGetSource(update->StableId())});
    }
    for (const InternedText& removal : changes.removals) previous.push_back({removal, TryGetSource(removal)});

    Commit([&] {
        try {
            for (const InternedText& removal : changes.removals) RemoveMaterialized(removal);
            for (const UnitAttributeSourcePtr& update : changes.updates)
                Materialize(*update, context_, inCombat_);
        } catch (...) {
            // Goes through all keys, including those the batch had not reached. For these the
            // effect is merely set to the magnitude it already has, so no count of finished steps
            // is needed.
            for (const Previous& entry : previous) RestoreMaterialized(entry.key, entry.source);
            throw;
        }
        // The table is touched only after the component has taken the whole batch, which is why
        // the rollback above need not deal with it.
        for (const InternedText& removal : changes.removals) workspace_->sources.Remove(removal);
        for (const UnitAttributeSourcePtr& update : changes.updates)
            workspace_->sources.Set(update->StableId(), update);
        // Clamped once at the end: a batch that trades one +50 to maximum health for another costs
        // no health in between.
        ClampHealthToMaximum();
    });
}

// ---- where the unit is

void UnitState::ChangeContext(UnitContext context, bool inCombat) {
    RequireCommitted();
    ValidateContext(context, inCombat);
    // Inside a command the move takes effect at once, so the steps that follow in it already see
    // the new context.
    if (IsRunningCommand()) return CommitContext(context, inCombat);
    // An earlier change may still wait: only at a safe point is the present context the last word.
    if (World().IsAtSafePoint() && context == context_ && inCombat == inCombat_) return;
    Submit([=](UnitState& state) { state.CommitContext(context, inCombat); });
}

bool UnitState::SubmitContextChange(const UnitBindingLease& lease, UnitContext context, bool inCombat) {
    if (!Accepts(lease)) return false;
    ValidateContext(context, inCombat);
    Submit(lease, [=](UnitState& state) { state.CommitContext(context, inCombat); });
    return true;
}

void UnitState::CommitContext(UnitContext context, bool inCombat) {
    RequireCommitted();
    if (context == context_ && inCombat == inCombat_) return;
    // A list of its own, because entries leave the table further down while it is still being
    // walked.
    const std::vector<UnitAttributeSourcePtr> sources = CaptureSources();
    // Going into storage drops unstored sources for good. Others that merely do not act in the new
    // context stay in the table, and Materialize takes only their effect or modifier off the
    // component.
    const auto isDropped = [&](const UnitAttributeSource& source) {
        return context == UnitContext::Stored && !source.IsStored();
    };
    Commit([&] {
        try {
            // The new context is passed along explicitly, since the fields still hold the old one
            // until the component has followed.
            for (const UnitAttributeSourcePtr& source : sources)
                if (isDropped(*source))
                    RemoveMaterialized(source->StableId());
                else
                    Materialize(*source, context, inCombat);
        } catch (...) {
            // Works because context_ and inCombat_ have not been changed yet: each source is
            // brought back to its state in the old context, including those already removed from
            // the component.
            for (const UnitAttributeSourcePtr& source : sources) Materialize(*source, context_, inCombat_);
            throw;
        }
        for (const UnitAttributeSourcePtr& source : sources)
            if (isDropped(*source)) workspace_->sources.Remove(source->StableId());
        // A change between combat and peace within the same context keeps the generation.
        if (context != context_) generation_ = 0;
        context_ = context;
        inCombat_ = inCombat;
        // The new context may have taken away bonuses to maximum health, so health is checked
        // against what is left.
        ClampHealthToMaximum();
    });
}

// ---- on the component

void UnitState::Materialize(const UnitAttributeSource& source, UnitContext context, bool inCombat) {
    // Makes the component agree with one source in the given context, whatever was there before:
    // it adds, adjusts, replaces or removes. Calling it again with the same input is therefore
    // harmless, and the rollbacks rely on that.
    const InternedText key = source.StableId();
    if (!source.AppliesTo(context, inCombat)) return RemoveMaterialized(key);

    // Derived integer attributes take a modifier instead of an effect. The entry notes attribute
    // and modifier key, which is all RemoveMaterialized needs to find it again.
    if (const IntegerAttributeId integer = schema_->TryGetDerivedInteger(source.AttributeKey());
        integer.IsValid()) {
        const GameplayIntegerModifier modifier = CombatAttributeSchema::IntegerModifier(source);
        asc_->IntegerAttributes().SetModifier(integer, modifier);
        workspace_->materialized.Set(key, {.integer = integer, .modifier = modifier.key});
        return;
    }

    const EffectRuntimeId effect = schema_->ResolveSourceOperation(source);
    const float magnitude = source.Value().ToApproximateFloat();
    if (const MaterializedSource* existing = workspace_->materialized.Find(key)) {
        const EffectHandle handle = existing->effect;
        const ActiveGameplayEffect* active = asc_->TryGetActiveEffect(handle);
        // If the effect is still active and of the same kind, only its magnitude changes and the
        // handle stays good. Otherwise the old one is removed and a new one applied.
        if (active && active->effectRuntimeId == effect) {
            // During a command, changes to effects go through its context; outside one they go
            // straight to the component. The apply and remove steps make the same choice.
            const bool isSet = IsRunningCommand()
                                   ? commandContext_.SetEffectMagnitude(entity_, handle, magnitude)
                                   : asc_->SetEffectMagnitude(handle, magnitude);
            if (!isSet) ThrowInvalidOperation("来源Effect已失效。");
            return;
        }
        // Must happen before the new entry is written, which would overwrite the handle and leave
        // the old effect with nobody able to remove it.
        RemoveMaterialized(key);
    }

    GameplayEffectSpec spec;
    spec.effectRuntimeId = effect;
    spec.source = GameplaySource(entity_, 0, 0, key);
    spec.stackDelta = 1;
    spec.level = 1;
    spec.duration = -1;
    spec.magnitude = magnitude;
    const EffectApplyResult result =
        IsRunningCommand() ? commandContext_.ApplyEffect(entity_, spec) : asc_->ApplyEffect(spec);
    // Throws before the entry is written, so the table of materialized sources holds only handles
    // from effects that were really applied.
    if (!result.Succeeded())
        ThrowInvalidOperation("属性来源Effect提交失败：" + source.Identity().RuleId().Text());
    workspace_->materialized.Set(key, {.effect = result.handle});
}

// Does nothing for an unknown key, so callers need not ask first. An effect that is no longer
// active is skipped and just its entry is dropped.
void UnitState::RemoveMaterialized(InternedText stableId) {
    const MaterializedSource* entry = workspace_->materialized.Find(stableId);
    if (!entry) return;
    // A copy, so the handles stay usable whatever the calls below do to the table.
    const MaterializedSource source = *entry;
    if (source.integer.IsValid()) {
        asc_->IntegerAttributes().RemoveModifier(source.integer, source.modifier);
    } else if (asc_->TryGetActiveEffect(source.effect)) {
        constexpr auto kReason = GameplayEffectRemovalReason::SourceRemoved;
        if (IsRunningCommand())
            commandContext_.RemoveEffect(entity_, source.effect, kReason);
        else
            asc_->RemoveEffect(source.effect, kReason);
    }
    workspace_->materialized.Remove(stableId);
}

// Uses the unit's present context, so a rollback must call it before context_ or inCombat_ change.
void UnitState::RestoreMaterialized(InternedText stableId, const UnitAttributeSourcePtr& previous) {
    if (previous)
        Materialize(*previous, context_, inCombat_);
    else
        RemoveMaterialized(stableId);
}

// Meant to run inside a commit that may have changed the maximum. It only ever lowers health: 140
// under a maximum of 120 becomes 120, while a maximum raised from 100 to 150 leaves health 80 at
// 80.
void UnitState::ClampHealthToMaximum() {
    const std::int64_t maximum = ReadCommitted(schema_->MaximumHealth);
    const std::int64_t health = ReadCommitted(schema_->Health);
    if (health <= maximum) return;
    // Recorded with the version the running commit will produce, under a reason of its own, so the
    // loss can be told from damage.
    RecordResourceChange(UnitResource::Health, health, maximum, AddChecked(version_, 1),
                         GetResourceReason("Resource.MaximumClamp", "Health"));
    asc_->IntegerAttributes().Set(schema_->Health, maximum);
}

}  // namespace game
