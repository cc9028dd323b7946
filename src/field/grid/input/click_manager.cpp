#include "field/grid/input/click_manager.h"
#include "catalog/records/buff.h"
#include "engine/registry/register.h"
#include "field/entities/entity_with_data.h"
#include "field/grid/grid_unit.h"
#include "field/obstacles/unlock_chunk_unit.h"
#include "run/loop/level_manager.h"

// UNBUILT: the bodies of this file follow with the classes that they call.
#pragma GCC diagnostic ignored "-Wunused-parameter"

namespace game {

REGISTER_TYPE(ClickManager).Field("ClickBuffID", &ClickManager::ClickBuffID);
REGISTER_TYPE(ClickableUnit);
Event<ClickableUnit*> ClickManager::OnEnterClickableUnit;
Event<ClickableUnit*> ClickManager::OnExitClickableUnit;
Event<ClickableUnit*> ClickManager::OnPressClickableUnit;
void ClickManager::CallEnterClickableUnit(ClickableUnit* unit) {}
void ClickManager::CallReleaseClickableUnit(ClickableUnit* unit) {}
void ClickManager::CallPressClickableUnit(ClickableUnit* unit) {}
void ClickManager::OnCreate() {}
void ClickManager::OnEnable() {}
void ClickManager::OnDisable() {}
bool ClickManager::IsUnitInteractable(const ClickableUnit* unit) const {
    return {};
}
void ClickManager::OnEnter(ClickableUnit* unit) {}
void ClickManager::OnExit(ClickableUnit* unit) {}
void ClickManager::OnPress(ClickableUnit* unit) {}
void ClickManager::HandleExit() {}
void ClickManager::OnLevelStateChange(LevelState) {}
void ClickManager::CancelPowerUp(EntityWithData* entity) {}
void ClickableUnit::OnCreate() {}
void ClickableUnit::OnDestroy() {}
GridUnit* ClickableUnit::GetGridUnit() const {
    return {};
}
void ClickableUnit::Enter() {}
void ClickableUnit::Exit() {}
void ClickableUnit::Press() {}
ClickManager::ClickManager() = default;
ClickManager::~ClickManager() = default;

}  // namespace game
