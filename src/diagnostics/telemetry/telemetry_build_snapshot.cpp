/*
 * Builds the JSON picture of a player's units, skills, coins, weapon, mode and difficulty that the
 * recorder sends as a build_snapshot event. Capture gathers the units first, from the spawner's
 * towers and genes and then from the storage box, through one UnitRows collector that spots gaps
 * and repeats. The rest is read from managers that may be absent, in which case their entry is
 * null. Nothing is kept between calls, so a snapshot is only as good as the moment at which it is
 * taken.
 */
#include "diagnostics/telemetry/telemetry_build_snapshot.h"

#include "catalog/black_board/game_black_board.h"
#include "combat/unit_state/inspection/unit_read_view.h"
#include "diagnostics/telemetry/telemetry_session.h"
#include "economy/coin_manager.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_item.h"
#include "engine/registry/records.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "field/grid/grid_unit_manager.h"
#include "player/weapon_manager.h"
#include "run/modes/difficulty_manager.h"
#include "run/waves/spawn_manager.h"
#include "skills/dragon/dragon_skill_runtime.h"
#include "skills/skill_manager.h"

namespace game {
namespace {

// Cells are asked for only in the Field context; a unit in storage gets an empty array rather than
// null.
JsonValue::Array OccupiedCells(const GridUnit* unit, UnitContext context) {
    JsonValue::Array cells;
    if (context == UnitContext::Field)
        for (const Vector2Int cell : GridUnitManager::GetMapGridPosList(unit))
            cells.emplace_back(JsonValue::Object{{"x", cell.x}, {"y", cell.y}});
    return cells;
}

// Rows gathered from several sources, with the ids already taken. The ids make a unit that turns
// up in two sources count once, with the first source winning.
struct UnitRows {
    JsonValue::Array rows;
    std::set<UnitId> ids;
    // Starts true and only ever falls to false, so one unit that could not be described marks the
    // whole snapshot as incomplete.
    bool isComplete = true;

    void Add(const UnitState* state, const GridUnit* unit) {
        // A null or disposed state gives no view, and everything below is read from the view, not
        // from the live state.
        const UnitReadViewPtr view = state && !state->IsDisposed() ? state->CaptureReadView() : nullptr;
        // The id is inserted as part of the test. If the field and the box both hold unit A, the
        // second call finds it in the set, adds no row and clears isComplete.
        if (!view || !ids.insert(view->unitId).second) {
            isComplete = false;
            return;
        }
        // Rotation is 0 for a unit without a GridUnit or without a cells group. The critical
        // chance is the value read divided by 100, while the critical multiplier goes out as read.
        rows.emplace_back(
            JsonValue::Object{{"logical_unit_id", view->unitId.ToString()},
                              {"content_id", view->contentId},
                              {"context", EnumName(view->context)},
                              {"grid_role", TextOrNull(unit ? EnumName(unit->UnitType()) : "")},
                              {"occupied_cells", OccupiedCells(unit, view->context)},
                              {"rotation", unit && unit->CellsGroup() ? unit->GetRotationTimes() : 0},
                              {"hp", std::to_string(view->health)},
                              {"max_hp", std::to_string(view->maximumHealth)},
                              {"armor", std::to_string(view->armor)},
                              {"mana", std::to_string(view->mana)},
                              {"attack", view->Read(EUnitProperty::Atk)},
                              {"attacks_per_second", view->Read(EUnitProperty::AttackSpeed)},
                              {"range", view->Read(EUnitProperty::AttackRange)},
                              {"critical_chance", view->Read(EUnitProperty::CriHitRate) / 100},
                              {"critical_multiplier", view->Read(EUnitProperty::CriHitDamage)},
                              {"content_version", view->contentVersion}});
    }
};

UnitRows CaptureUnits() {
    const StorageBoxController* box = StorageBoxController::TryGetExisting();
    // In mid-transition a unit could be missed or met twice, so no partial list is returned.
    // TelemetryRecorder::Snapshot catches the throw and reports snapshot_unavailable instead.
    if (box && box->HasPendingUnitTransitions()) ThrowInvalidOperation("Uncommitted unit transition.");
    UnitRows units;
    if (SpawnManager* spawner = SpawnManager::TryGetExisting()) {
        for (const Ref<TowerBase>& tower : spawner->TowerList())
            if (tower) units.Add(tower->UnitState(), tower->TryGet<GridUnit>());
        for (const Ref<GeneBase>& gene : spawner->GeneList())
            if (gene) units.Add(gene->UnitState(), gene->TryGet<GridUnit>());
    } else {
        // Without a spawner the field is unknown, not empty. Stored units are still added below.
        units.isComplete = false;
    }
    if (box)
        for (const StorageBoxItem* item : box->Items())
            units.Add(item->UnitState(), item->TryGet<GridUnit>());
    return units;
}

JsonValue SkillLevels() {
    const SkillManager* skills = SkillManager::TryGetExisting();
    // Null means that there is no skill manager; a manager without skills gives an empty object.
    if (!skills) return {};
    JsonValue levels = JsonValue::NewObject();
    for (const auto& [id, level] : skills->GetSkillIdAndLevel()) levels.Set(id, level);
    return levels;
}

}  // namespace

JsonValue TelemetryBuildSnapshot::Coins() {
    const CoinManager* coins = CoinManager::TryGetExisting();
    return coins ? JsonValue(coins->Coin()) : JsonValue();
}

JsonValue TelemetryBuildSnapshot::Capture(std::string_view reason) {
    // Done before anything else, since it can throw and the other reads would then be wasted.
    UnitRows units = CaptureUnits();
    const DragonSkillRuntime* dragon = DragonSkillRuntime::Current();
    const WeaponManager* weapons = WeaponManager::TryGetExisting();
    const GameBlackBoard* board = GameBlackBoard::TryGetExisting();
    const DifficultyManager* difficulty = DifficultyManager::TryGetExisting();
    return JsonValue::Object{
        {"snapshot_id", TelemetrySession::NewId()},
        {"capture_reason", reason},
        {"state_quality", units.isComplete ? "supported_units_complete" : "incomplete"},
        {"coverage", JsonValue::Object{{"units", "field_and_storage"},
                                       {"links", "not_supported"},
                                       {"obstacles", "not_supported"},
                                       {"food", "not_supported"},
                                       {"progression", "not_supported"},
                                       {"attributes", "selected_final_values"}}},
        {"units", std::move(units.rows)},
        {"skills", SkillLevels()},
        {"dragon_skills", dragon ? dragon->ExportTelemetrySummary() : JsonValue()},
        {"spendable_coin", Coins()},
        {"player_weapon_id", TextOrNull(weapons ? weapons->CurrentWeaponID() : "")},
        {"mode", TextOrNull(board ? EnumName(board->GetGameMode()) : "")},
        {"difficulty", difficulty ? WriteRecord(*difficulty->CurrentSnapshot()) : JsonValue()}};
}

}  // namespace game
