/*
 * Carries out the console's actions on a run: game mode and difficulty, checkpoints, camera and
 * time scale, waves, events, build codes and obstacles. Functions look up the manager they need at
 * the moment of the call and write chosen values, results and messages back into ConsoleState. A
 * missing manager usually ends in a log warning or a quiet return, while the two build code
 * functions throw and leave the reporting to their caller. List positions are clamped or selected
 * against the option lists before use, and clearing or respawning obstacles ends by making the
 * options forget their list of spawned ones.
 */
#include "camp/in_run_event_manager.h"
#include "catalog/black_board/game_black_board.h"
#include "core/logging/game_log.h"
#include "debug_console/console/console_lookups.h"
#include "debug_console/operations/operations.h"
#include "diagnostics/build_transfer/build_transfer_service.h"
#include "engine/render/virtual_camera.h"
#include "field/bullets/bullet_world_driver.h"
#include "field/grid/grid_unit.h"
#include "field/grid/grid_unit_place_holder.h"
#include "field/obstacles/obstacle_spawner.h"
#include "field/physics2d/light_physics_system.h"
#include "presentation/camera/camera_controller.h"
#include "run/loop/level_manager.h"
#include "run/loop/time_manager.h"
#include "run/loop/transition_manager.h"
#include "run/modes/difficulty_manager.h"
#include "run/modes/game_mode_manager.h"
#include "run/setup/teleport_panel.h"
#include "save/save_manager.h"
#include "seeds/seed_world_driver.h"

namespace game::console {
namespace {

// Half the view height at zoom scale 1, used where no CameraController exists. A scale of 2 gives
// 15 and a scale of 0.5 gives 3.75.
constexpr float kUnzoomedHalfHeight = 7.5f;

// Handed to TeleportPanel::ShowPanel as its callback. The board gets the difficulty and mode
// before the scene change is requested, so the gameplay scene finds them in place.
void StartRunWith(const TeleportPanel::TeleportSelectionResult& choice) {
    GameBlackBoard& board = *GameBlackBoard::Instance();
    board.SetDifficultySelectionState(&choice.DifficultySelectionState);
    board.SetGameMode(choice.GameMode);
    // Item picks made for Pure mode survive only if the new run is in that mode too.
    if (choice.GameMode != EGameMode::Pure) board.ClearPureModeSelectedItemIds();
    // Both managers are optional. Without a TransitionManager the choice is still stored and the
    // autosave still deleted, but no scene change follows.
    if (auto* saves = SaveManager::TryGetExisting()) saves->DeleteAutoSave();
    if (auto* scenes = TransitionManager::TryGetExisting()) scenes->TransByIndex(scenes->gameplayIndex);
}

}  // namespace

void RefreshAllData(ConsoleState& state) {
    state.dialogues.Forget();
    state.options.RefreshAllData();
}

// Writes the mode to the board first and then to the GameModeManager. Without that manager the
// board alone keeps the choice, and the log says so.
void ApplySelectedGameMode(ConsoleState& state) {
    ConsoleOptions& options = state.options;
    options.gameModes.Clamp();
    // The list position is cast straight to the enum, so the order of gameModes must match the
    // values of EGameMode. The observed mode is set in the same step and so agrees with what is
    // applied.
    const auto mode = options.observedGameMode = static_cast<EGameMode>(options.gameModes.index);
    if (auto* board = GameBlackBoard::TryGetExisting()) board->SetGameMode(mode);
    GameModeManager* modes = GameModeManager::TryGetExisting();
    if (!modes)
        return GameLog::LogWarningFormat(
            "[DbgHelperVesk] 未找到 GameModeManager，仅已写入 GameBlackBoard: {0}", EnumName(mode));
    modes->SetMode(mode);
    GameLog::LogFormat("[DbgHelperVesk] 已切换游戏模式: {0}", EnumName(mode));
}

void ApplySelectedDifficulty(ConsoleState& state) {
    ConsoleOptions& options = state.options;
    // Refreshed before the clamp, so that the index is held to the tiers on offer now and not to
    // those of an earlier list.
    options.RefreshDifficultyOptions();
    GameBlackBoard* board = GameBlackBoard::TryGetExisting();
    if (!board) return GameLog::LogWarning("[DbgHelperVesk] 未找到 GameBlackBoard，无法切换难度");
    options.difficulties.Clamp();
    const int tier = options.observedDifficultyIndex = options.difficulties.index;
    board->SetDifficulty(tier);
    if (auto* difficulty = DifficultyManager::TryGetExisting()) {
        // Takes no tier as an argument, so the board must already hold the new one when this is
        // called.
        difficulty->RebuildFromCurrentSelection();
        GameLog::LogFormat("[DbgHelperVesk] 已切换难度: 难度{0}", tier);
    } else {
        GameLog::LogWarningFormat(
            "[DbgHelperVesk] 未找到 DifficultyManager，仅已写入 GameBlackBoard: 难度{0}", tier);
    }
    // The preference is saved even when no DifficultyManager was there to rebuild, but not when
    // the board was missing, since that case has returned above.
    TeleportPanel::SaveDifficultyPreference(static_cast<std::int32_t>(DifficultyMode::Linear), tier);
}

// Changes nothing by itself. The board and the profile are checked before the panel is shown, and
// the choice takes effect later in StartRunWith.
void OpenTeleportDifficultyPanel() {
    if (!GameBlackBoard::TryGetExisting())
        return GameLog::LogWarning("[DbgHelperVesk] 未找到 GameBlackBoard，无法打开难度传送面板");
    const auto profile = ResolveDifficultyProfile();
    if (!profile)
        return GameLog::LogWarning("[DbgHelperVesk] 未找到 DifficultyProfile，无法打开难度传送面板");
    if (!TeleportPanel::ShowPanel(profile, StartRunWith))
        GameLog::LogWarning("[DbgHelperVesk] 无法创建 TeleportPanel，难度切换已取消");
}

// Goes back to a checkpoint by its place in the list. The list is refreshed first because its
// index is then used directly as a position in CheckpointHistory, so both must have the same order
// and length.
void LoadHistory(ConsoleState& state, int index) {
    OptionList& checkpoints = state.options.checkpoints;
    state.options.RefreshSaveOptions();
    if (checkpoints.IsEmpty()) return;
    checkpoints.Select(index);
    SaveManager& saves = *SaveManager::Instance();
    // A temporary copy of the checkpoint is passed, so the argument does not point into the very
    // history that the call may rewrite.
    saves.RestoreCheckpointHistory(
        RunCheckpointData(saves.CheckpointHistory()[static_cast<std::size_t>(checkpoints.index)]));
    // Loading comes after the restore, so that the level is built from the restored checkpoint.
    saves.LoadLevel();
}

// Drops what belonged to the objects of the previous scene. The zoom is read from the present
// CameraController, or taken as 1 without one. Only the console's values change here; nothing is
// applied to the camera or clock.
void ForgetLastScene(ConsoleState& state) {
    state.activeDummyIndex = -1;
    state.currentPlayerTowerWeaponId.clear();
    const auto* camera = CameraController::TryGetExisting();
    state.camScale = camera ? camera->DebugZoomScale() : 1;
    // Each scene begins at the usual speed.
    state.timeScale = 1;
}

// With a CameraController the scale is handed over and the loop is skipped. Otherwise the half
// height of each VirtualCamera found is set directly.
void ApplyCameraZoomScale(const ConsoleState& state) {
    if (auto* rig = CameraController::TryGetExisting()) return rig->SetDebugZoomScale(state.camScale);
    for (VirtualCamera* camera : World::Current().FindAll<VirtualCamera>())
        camera->halfHeight = state.camScale * kUnzoomedHalfHeight;
}

void ApplyTimeScale(const ConsoleState& state) {
    // Not as the player's own speed, which the run's buttons show and return to.
    if (auto* time = TimeManager::TryGetExisting())
        time->SetTemporaryTimeScaleTo(state.timeScale);
    else
        World::Current().Clock().SetTimeScale(state.timeScale);
}

// Turns the wave number, counted from 1, into a round index counted from 0. Wave 4 gives 3, while
// 1, 0 and negative numbers all give 0.
void SkipWave(std::int32_t wave) {
    if (auto* level = LevelManager::TryGetExisting()) level->SkipRound(std::max(wave, 1) - 1);
}

// Takes one snapshot as text and logs it. A system that isn't there counts as 0, so a 0 may also
// mean that its driver does not exist.
void QueryRuntimeCounts(ConsoleState& state) {
    LightPhysicsSystem* physics = LightPhysicsSystem::Instance();
    const BulletWorldDriver* bullets = BulletWorldDriver::Current();
    const SeedWorldDriver* seeds = SeedWorldDriver::Current();
    state.runtimeCountQueryResult =
        Format("LightPhysics碰撞体: {0} | BulletRuntime: {1} | Seed: {2} | Fruit: {3}",
               physics ? physics->ActiveColliderCount() : 0, bullets ? bullets->ActiveCount() : 0,
               seeds ? seeds->SeedCount() : 0, seeds ? seeds->FruitCount() : 0);
    GameLog::LogInfo("[DbgHelperVesk] " + state.runtimeCountQueryResult);
}

bool ScheduleEvent(ConsoleState& state, std::int32_t wave) {
    InRunEventManager* events = InRunEventManager::TryGetExisting();
    if (!events) state.inRunEventDebugMessage = "请先进入一局游戏";
    // The null test comes first so that the call is never made without a manager.
    // DebugForceSchedule receives the message by reference and can fill it in.
    if (!events || !events->DebugForceSchedule(state.options.inRunEvents.SelectedId(), wave,
                                               state.inRunEventDebugMessage))
        return false;
    // The wave field is rewritten only after success; a refused event leaves it as typed.
    state.inRunEventWaveStr = ToText(wave);
    return true;
}

// The result is stored before it is tested, so a failed export also empties the code held in the
// state.
void ExportBuildCode(ConsoleState& state) {
    state.buildCode = BuildTransferService::ExportCurrentBuildToCode();
    if (state.buildCode.empty()) ThrowInvalidOperation("导出失败，请检查游戏日志");
}

// The reason is declared inside the condition, which keeps it alive for the throw, where it
// becomes the text of the error.
void ImportBuildCode(const std::string& code, bool importSkills) {
    if (std::string reason; !BuildTransferService::ImportBuildFromCode(code, importSkills, &reason))
        ThrowInvalidOperation(reason);
}

// ---- obstacles

void ClearAllObstacles(ConsoleState& state) {
    auto* spawner = InScene<ObstacleSpawner>();
    if (!spawner) return;
    // The clearing itself happens in the argument of this log call, which also supplies the count.
    // Taking out the log line would take out the clearing.
    GameLog::LogFormat("[DbgHelperVesk] 已清除 {0} 个障碍物", spawner->ClearAllSpawnedObstacles());
    state.options.ForgetSpawnedObstacles();
}

void ClearSelectedObstacle(ConsoleState& state) {
    auto* spawner = InScene<ObstacleSpawner>();
    if (!spawner || !spawner->ClearSpawnedObstacle(state.options.SelectedSpawnedObstacle())) return;
    // The label is read while the list still has its selection; the list is forgotten only
    // afterwards.
    GameLog::LogInfo("[DbgHelperVesk] 已清除障碍物: " + state.options.spawnedObstacles.SelectedLabel());
    state.options.ForgetSpawnedObstacles();
}

void RespawnObstacles(ConsoleState& state, std::int32_t count) {
    auto* spawner = InScene<ObstacleSpawner>();
    if (!spawner) return;
    // A negative request becomes 0, and the text field is set to the number really used. As in
    // ClearAllObstacles, the work is done inside the log call below.
    count = std::max(count, 0);
    state.obstacleSpawnCountStr = ToText(count);
    GameLog::LogFormat("[DbgHelperVesk] 按规则随机生成障碍物，请求 {0} 个，实际生成 {1} 个", count,
                       spawner->RespawnObstaclesByRule(count));
    state.options.ForgetSpawnedObstacles();
}

// Spawns an obstacle and puts it straight into the hand. The id, the Shop state and the empty hand
// are checked before the spawn, so a refusal leaves no stray unit on the field.
void PickObstacleAtCamera(ConsoleState& state, int option) {
    auto* spawner = InScene<ObstacleSpawner>();
    const std::string id = state.options.obstacles.Take(option);
    if (!spawner || id.empty()) return;
    if (LevelManager::CurrentState() != LevelState::Shop)
        return GameLog::LogWarning("[DbgHelperVesk] 拿出障碍物仅支持在 Shop 阶段使用");
    if (const auto* hand = GridUnitPlaceHolder::TryGetExisting(); hand && hand->IsHoldingUnit())
        return GameLog::LogWarning("[DbgHelperVesk] 当前手上已有物品，请先放下再拿出障碍物");
    // At the pointer, for a held unit keeps its distance from it.
    GridUnit* unit = spawner->SpawnObstacleForDebugPickup(id, GetMouseWorldPosition());
    if (!unit) return GameLog::LogWarning("[DbgHelperVesk] 拿出障碍物失败: " + id);
    unit->ForcePickForDebug();
    GameLog::LogInfo("[DbgHelperVesk] 已拿出障碍物到手上: " + id);
}

}  // namespace game::console
