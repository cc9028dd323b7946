#include "field/grid/input/click_manager.h"

#include "catalog/records/buff.h"
#include "engine/registry/register.h"
#include "field/entities/entity_with_data.h"
#include "field/grid/grid_unit.h"
#include "field/obstacles/unlock_chunk_unit.h"
#include "run/loop/level_manager.h"
#include "ui/tooltips/tooltip_manager.h"
#include "ui/tooltips/tooltip_trigger.h"

namespace game {

REGISTER_TYPE(ClickManager).Field("ClickBuffID", &ClickManager::ClickBuffID);
REGISTER_TYPE(ClickableUnit);

Event<ClickableUnit*> ClickManager::OnEnterClickableUnit;
Event<ClickableUnit*> ClickManager::OnExitClickableUnit;
Event<ClickableUnit*> ClickManager::OnPressClickableUnit;

ClickManager::ClickManager() = default;
ClickManager::~ClickManager() = default;

void ClickManager::CallEnterClickableUnit(ClickableUnit* unit) {
    OnEnterClickableUnit.Raise(unit);
}

void ClickManager::CallReleaseClickableUnit(ClickableUnit* unit) {
    OnExitClickableUnit.Raise(unit);
}

void ClickManager::CallPressClickableUnit(ClickableUnit* unit) {
    OnPressClickableUnit.Raise(unit);
}

void ClickManager::OnCreate() {
    Singleton::OnCreate();
    if (ClickBuffID.empty()) return;
    if (const std::optional<Buff> buff = Buff::CreateByEffectID(ClickBuffID, Object()))
        clickBuff = std::make_unique<Buff>(*buff);
}

void ClickManager::OnEnable() {
    LevelManager::OnSwitchLevelState.Add(this, &ClickManager::OnLevelStateChange);
}

void ClickManager::OnDisable() {
    LevelManager::OnSwitchLevelState.Remove(this, &ClickManager::OnLevelStateChange);
}

bool ClickManager::IsUnitInteractable(const ClickableUnit* unit) const {
    const LevelManager* level = LevelManager::TryGetExisting();
    if (!unit || !level) return false;
    return level->State() == LevelState::Combat ||
           (level->State() == LevelState::OpenChunk && dynamic_cast<const UnlockChunkUnit*>(unit));
}

void ClickManager::OnEnter(ClickableUnit* unit) {
    if (_isSelected || !IsUnitInteractable(unit)) return;
    _selectedUnit = unit;
    _isSelected = true;
    CallEnterClickableUnit(unit);
}

void ClickManager::OnExit(ClickableUnit* unit) {
    if (_isSelected && _selectedUnit == unit) HandleExit();
}

void ClickManager::OnPress(ClickableUnit* unit) {
    if (IsUnitInteractable(unit)) CallPressClickableUnit(unit);
}

void ClickManager::HandleExit() {
    _isSelected = false;
    CallReleaseClickableUnit(_selectedUnit.Get());
    _selectedUnit = nullptr;
}

void ClickManager::OnLevelStateChange(LevelState) {
    if (_isSelected) HandleExit();
}

void ClickManager::CancelPowerUp(EntityWithData* entity) {
    const TooltipManager* tooltips = TooltipManager::TryGetExisting();
    if (!entity || !entity->GetEntityData() || !tooltips) return;
    auto* trigger = entity->TryGet<TooltipTrigger>();
    if (!trigger || tooltips->CurrentTooltipTrigger() != trigger) return;
    trigger->HideTooltip();
    trigger->ShowTooltip();
}

void ClickableUnit::OnCreate() {
    _levelManager = LevelManager::Instance();
    _clickManager = ClickManager::Instance();
    _gridUnit = TryGet<GridUnit>();
}

void ClickableUnit::OnDestroy() {
    if (_clickManager) _clickManager->OnExit(this);
}

GridUnit* ClickableUnit::GetGridUnit() const {
    return _gridUnit.Get();
}

void ClickableUnit::Enter() {
    if (_levelManager && _clickManager) _clickManager->OnEnter(this);
}

void ClickableUnit::Exit() {
    if (_levelManager && _clickManager) _clickManager->OnExit(this);
}

void ClickableUnit::Press() {
    if (_levelManager && _clickManager) _clickManager->OnPress(this);
}

}  // namespace game
