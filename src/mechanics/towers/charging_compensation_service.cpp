#include "mechanics/towers/charging_compensation_service.h"

#include "combat/unit_state/contributions/attribute_contribution_service.h"
#include "engine/base/cleanup_batch.h"
#include "field/entities/tower_base.h"

namespace game {

void ChargingCompensationService::Refresh(TowerBase* tower) {
    if (disposed_ || !tower) return;
    SceneObject* owner = &tower->Object();
    if (!tower->IsCharging()) return Release(owner);
    const EntityHandle entity = session_.EnsureEntity(owner);
    if (disposed_ || !entity.IsValid() || !tower->UnitState()) return;
    targets_.InsertOrAssign(owner->InstanceId(), Registration{owner->InstanceId(), tower, owner, entity});
    session_.services.AttributeContributions()->Set(
        owner, SourceKey, EUnitProperty::Atk, EPropertyBonusType::Percent,
        tower->ReadAttributeInput(EUnitProperty::AttackSpeed, EPropertyBonusType::Percent));
}

void ChargingCompensationService::Release(SceneObject* owner) {
    if (owner && targets_.Remove(owner->InstanceId())) RemoveBonus(owner);
}

void ChargingCompensationService::RemoveBonus(SceneObject* owner) const {
    if (owner) session_.services.AttributeContributions()->Remove(owner, SourceKey);
}

void ChargingCompensationService::Tick() {
    ticked_.clear();
    for (const auto& [id, registration] : targets_) ticked_.push_back(registration);
    for (const Registration& target : ticked_) {
        const Registration* current = targets_.Find(target.Id);
        if (!current || current->Entity != target.Entity) continue;
        if (!target.Tower || !session_.IsCurrent(target.Owner.Get(), target.Entity)) {
            targets_.Remove(target.Id);
            RemoveBonus(target.Owner.Get());
        } else if (!target.Tower->IsDead()) {
            Refresh(target.Tower.Get());
        }
    }
}

void ChargingCompensationService::Dispose() {
    disposed_ = true;
    CombatCleanupBatch batch;
    for (const auto& entry : std::exchange(targets_, {}))
        batch.Run([&] { RemoveBonus(entry.second.Owner.Get()); });
    batch.ThrowIfFailed();
}

}  // namespace game
