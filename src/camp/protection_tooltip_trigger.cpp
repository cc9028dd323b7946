/*
 * Fills the tooltip of the one being rescued from three places: the catalog gives the name and the
 * footprint, the objective its current hit points, and the event manager the rounds already
 * survived. The objective's event id ties them together.
 */
#include "camp/in_run_event_manager.h"
#include "camp/protection_event_objective.h"
#include "engine/bodies/collider.h"
#include "engine/registry/register.h"
#include "ui/tooltips/tooltip_trigger.h"

namespace game {

// Tells who it is that shelters on the board, and for how long.
class ProtectionTooltipTrigger : public TooltipTrigger {
public:
    void OnStart() override;
    bool IsFieldItem() const override { return false; }

private:
    void SetTooltipData() override;
};
REGISTER_TYPE(ProtectionTooltipTrigger);

// The box for the pointer turns with the footprint.
void ProtectionTooltipTrigger::OnStart() {
    // An event id the catalog doesn't know leaves the box at the size it had.
    if (const auto* rescue = InRunEventCatalog::Get(Get<ProtectionEventObjective>().EventId()))
        Get<BoxCollider>().SetSize(Vector2Int{rescue->ObjectiveWidth, rescue->ObjectiveHeight}.ToFloat());
}

void ProtectionTooltipTrigger::SetTooltipData() {
    const auto& objective = Get<ProtectionEventObjective>();
    const InRunEventDefinition* rescue = InRunEventCatalog::Get(objective.EventId());
    const InRunEventManager* events = InRunEventManager::TryGetExisting();
    // With either one missing, nothing is written to the record.
    if (!rescue || !events) return;
    auto& record = Record<ObstacleTooltipData>();
    record.ID = rescue->EventId;
    record.Hp = static_cast<float>(objective.Hp());
    record.Name = rescue->NpcName();
    record.CategoryLabel = InRunEventLocalization::Get("UI_EventProgressTitle");
    // The count never falls below one: with 2 rounds required, both 1 and 2 survived rounds read
    // as 1.
    record.Description = InRunEventLocalization::Get(
        "UI_ObjectiveTip", {std::max(1, rescue->RequiredSurvivalRounds - events->ActiveSurvivedRounds())});
}

}  // namespace game
