/*
 * Keeps count of which source gave how many poison stacks, and a cached total of them. The list is
 * ordered by last application, newest at the back, and stacks are removed from that end first. For
 * damage on its way, CapturePendingDamage copies the shares into a slot and returns a token, by
 * which the copy is found and later discarded. A state can be saved only while no such slot is in
 * use.
 */
#include "combat/statuses/effects/poison_effect_state.h"

#include <algorithm>

#include "combat/statuses/effects/status_parts.h"

namespace game {

using namespace status_parts;

const PoisonSourceContribution& PoisonEffectState::GetSource(std::int32_t index) const {
    if (index < 0 || index >= SourceCount()) ThrowOutOfRange("index");
    return sources_[static_cast<std::size_t>(index)];
}

// Expects a reset state, since it adds to the contributions already there. At least one stack is
// added, and a negative magnitude counts as 0 damage.
void PoisonEffectState::Initialize(const GameplayEffectSpec& spec, double time, std::int32_t stacks) {
    damagePerStack_ = std::max(0.0f, spec.magnitude);
    AddContribution(spec.source, std::max(1, stacks), time);
}

void PoisonEffectState::AddContribution(const GameplaySource& source, std::int32_t stackDelta, double time) {
    if (stackDelta < 1) return;
    // Skills of the princess share one entity, and differ by their type.
    const auto known = std::ranges::find_if(sources_, [&](const PoisonSourceContribution& share) {
        return share.Source == source.entity && share.SourceTypeId == source.sourceTypeId;
    });
    // A known source moves to the back and the others keep their order, so the lines below can
    // work on the last entry in both cases. From A 3, B 2, one more stack by A gives B 2, A 4.
    if (known == sources_.end())
        sources_.push_back({.Source = source.entity, .SourceTypeId = source.sourceTypeId});
    else
        std::rotate(known, known + 1, sources_.end());
    sources_.back().Stacks = AddSaturating(sources_.back().Stacks, stackDelta);
    sources_.back().LastApplyTime = time;
    RecomputeTotal();
}

void PoisonEffectState::RestoreContribution(EntityHandle entity, std::int32_t sourceTypeId,
                                            std::int32_t stacks) {
    sources_.push_back({.Source = entity, .SourceTypeId = sourceTypeId, .Stacks = stacks});
    RecomputeTotal();
}

std::int32_t PoisonEffectState::RemoveSource(EntityHandle entity) {
    std::int32_t stacks = 0;
    // Matches by entity alone, so the shares of all its source types go together.
    std::erase_if(sources_, [&](const PoisonSourceContribution& share) {
        if (share.Source == entity) stacks += share.Stacks;
        return share.Source == entity;
    });
    RecomputeTotal();
    return stacks;
}

std::int32_t PoisonEffectState::RemoveStacks(std::int32_t requested) {
    std::int32_t removed = 0;
    while (removed < requested && !sources_.empty()) {
        // Takes from the newest share first: removing 5 from B 2, A 4 uses up A and leaves B 1.
        // Emptied shares are dropped, which lets the loop move on to the next.
        const std::int32_t taken = std::min(requested - removed, sources_.back().Stacks);
        removed += taken;
        sources_.back().Stacks -= taken;
        if (sources_.back().Stacks == 0) sources_.pop_back();
    }
    RecomputeTotal();
    return removed;
}

void PoisonEffectState::ClearContributions() {
    sources_.clear();
    totalStackCount_ = 0;
}

void PoisonEffectState::SetTotalStackCount(std::int32_t requested, const GameplaySource& fallbackSource,
                                           double time) {
    // From a total of 5, a request for 8 credits 3 stacks to the fallback source, and one for 2
    // removes the newest 3. An equal request changes nothing, as AddContribution ignores a delta
    // of 0.
    const std::int32_t wanted = std::max(0, requested);
    if (wanted < totalStackCount_)
        RemoveStacks(totalStackCount_ - wanted);
    else
        AddContribution(fallbackSource, wanted - totalStackCount_, time);
}

void PoisonEffectState::RecomputeTotal() {
    totalStackCount_ = 0;
    for (const auto& source : sources_) totalStackCount_ = AddSaturating(totalStackCount_, source.Stacks);
}

std::int32_t PoisonEffectState::CapturePendingDamage() {
    do {
        // After the largest value the counter returns to 1, since 0 marks a free slot. The loop
        // skips tokens still in use.
        nextPendingDamageToken_ = nextPendingDamageToken_ == kMostStacks ? 1 : nextPendingDamageToken_ + 1;
    } while (TryGetPendingDamage(nextPendingDamageToken_));

    const auto free = std::ranges::find(pendingDamageSlots_, 0, &PendingDamage::token);
    PendingDamage& slot = free != pendingDamageSlots_.end() ? *free : pendingDamageSlots_.emplace_back();
    slot.token = nextPendingDamageToken_;
    slot.totalStack = totalStackCount_;
    // A copy, so stacks added or removed later don't change the shares of damage already captured.
    slot.sources = sources_;
    return slot.token;
}

const PoisonEffectState::PendingDamage* PoisonEffectState::TryGetPendingDamage(std::int32_t token) const {
    const auto found = std::ranges::find(pendingDamageSlots_, token, &PendingDamage::token);
    // Token 0 has to be ruled out, because the search would match a free slot.
    return token > 0 && found != pendingDamageSlots_.end() ? &*found : nullptr;
}

void PoisonEffectState::DiscardPendingDamage(std::int32_t token) {
    const auto found = std::ranges::find(pendingDamageSlots_, token, &PendingDamage::token);
    // The slot stays in the list for CapturePendingDamage to use again.
    if (found != pendingDamageSlots_.end()) found->token = 0;
}

std::int32_t PoisonEffectState::PendingDamageCount() const {
    return static_cast<std::int32_t>(
        std::ranges::count_if(pendingDamageSlots_, [](const auto& slot) { return slot.token != 0; }));
}

void PoisonEffectState::Reset() {
    ClearContributions();
    damagePerStack_ = 0;
    // The token counter goes on: a late event of the last owner must not find a slot of the next.
    for (PendingDamage& slot : pendingDamageSlots_) slot.token = 0;
}

std::string PoisonEffectState::Capture(IGameplayPersistentEntityResolver& entities) const {
    if (PendingDamageCount() > 0) ThrowInvalidOperation("毒伤仍在提交时不能保存来源快照。");
    SavedSourcesWriter writer(entities);
    for (const auto& source : sources_) {
        JsonValue& entry = writer.Add(source.Source);
        entry.Set("SourceTypeId", source.SourceTypeId);
        entry.Set("Stacks", source.Stacks);
    }
    return writer.Text();
}

void PoisonEffectState::Restore(const std::string& data, IGameplayPersistentEntityResolver& entities) {
    const JsonValue::Array entries = ReadSavedSources(data, "毒状态存档缺少来源贡献。");
    Reset();
    // Shares are appended in saved order, so the newest stays at the back, where RemoveStacks
    // begins. Apply times aren't saved.
    for (const JsonValue& entry : entries) {
        const std::string id = ReadSavedSourceId(entry);
        const std::int32_t typeId = ReadSavedInt(entry, "SourceTypeId");
        const std::int32_t stacks = ReadSavedInt(entry, "Stacks");
        if (id.empty() || typeId < 0 || stacks < 1) ThrowInvalidOperation("毒状态存档的来源或层数无效。");
        const EntityHandle entity = entities.ResolvePersistentId(id);
        if (!entity.IsValid()) ThrowInvalidOperation("毒状态存档引用了无效来源。");
        if (std::ranges::find(sources_, entity, &PoisonSourceContribution::Source) != sources_.end())
            ThrowInvalidOperation("毒状态存档包含重复来源。");
        RestoreContribution(entity, typeId, stacks);
    }
}

}  // namespace game
