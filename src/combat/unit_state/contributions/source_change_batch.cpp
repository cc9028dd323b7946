/*
 * Gathers attribute source changes for one entity and delivers them to its state in a single
 * ChangeSources call. SetSource and Remove go through the service and pass this batch along.
 * Collect and CollectRemoval hold the pending outcome for each stable id until Commit sends it.
 */
#include "combat/unit_state/contributions/contribution_record.h"
#include "engine/base/error.h"
#include "engine/scene/object.h"

namespace game {

AttributeContributionService::SourceChangeBatch::SourceChangeBatch(AttributeContributionService& service,
                                                                   EntityHandle entity)
    : service_(service.shared_from_this()), entity_(entity), state_(service.FindState(nullptr, entity)) {}

void AttributeContributionService::SourceChangeBatch::Collect(const UnitAttributeSourcePtr& source) {
    // The last call for an id wins, since an id sits in at most one of the two collections.
    // Collecting a source after its removal leaves just the update; CollectRemoval does the
    // reverse.
    removals_.Remove(source->StableId());
    updates_.InsertOrAssign(source->StableId(), source);
}

void AttributeContributionService::SourceChangeBatch::CollectRemoval(InternedText stableId) {
    updates_.Remove(stableId);
    removals_.Add(stableId);
}

void AttributeContributionService::SourceChangeBatch::SetSource(
    AttributeContributionHandle& handle, SceneObject* owner, std::string_view ruleId, EUnitProperty property,
    EPropertyBonusType bonus, float value, std::span<const AttributeDependencyInput> dependencies) {
    service_->SetSourceValue(handle,
                             {.objectId = owner ? owner->InstanceId() : 0,
                              .entity = entity_,
                              .ruleId = ruleId,
                              .property = property,
                              .bonus = bonus,
                              .value = value,
                              .dependencies = dependencies,
                              .owner = owner},
                             nullptr, this);
}

void AttributeContributionService::SourceChangeBatch::Remove(AttributeContributionHandle handle) {
    // A handle without a contribution passes the entity check and still goes on to the service.
    const Contribution* contribution = service_->TryGet(handle);
    if (contribution && contribution->entity != entity_)
        ThrowInvalidOperation("来源批次不能撤销其他实体的贡献。");
    service_->Remove(handle, nullptr, this);
}

void AttributeContributionService::SourceChangeBatch::Commit() {
    if (updates_.empty() && removals_.empty()) return;
    std::vector<UnitAttributeSourcePtr> updates;
    updates.reserve(updates_.size());
    for (const auto& [stableId, source] : updates_) updates.push_back(source);
    std::vector<InternedText> removals(removals_.begin(), removals_.end());
    // Emptied before the state is called, so a second Commit, even one made during that call, does
    // not send the same changes again.
    updates_.clear();
    removals_.clear();
    // With no state, or one already disposed, the collected changes are dropped.
    if (state_ && !state_->IsDisposed()) state_->ChangeSources(std::move(updates), std::move(removals));
}

}  // namespace game
