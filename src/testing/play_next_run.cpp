/*
 * Leads a test from one run into another, either within the same program or through a save and a
 * new start. Both ways go through WaitForOpenShop and then give the game half a second more, so
 * the caller goes on in a shop that is ready.
 */
#include "testing/play_next_run.h"

#include "economy/shop_controller.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "field/obstacles/obstacle_spawner.h"
#include "field/obstacles/unlock_chunk_manager.h"
#include "run/loop/level_manager.h"
#include "run/loop/transition_manager.h"
#include "save/save_manager.h"
#include "testing/play_run.h"
#include "tutorials/guide_system_toggle_resolver.h"

#include <stdexcept>

namespace game {

void WaitForOpenShop(GameDriver& game) {
    const UnwatchedTime wait(game);
    const bool isOpen = game.RunUntil([] {
        // Without the first condition, the open shop of the run being left could end the wait
        // while its scene is still being replaced.
        return !SaveManager::Instance()->IsReloadingScene() &&
               LevelManager::CurrentState() == LevelState::Shop && ShopController::Instance()->IsOpen() &&
               !GameplayInputGate::IsLocked();
    });
    if (!isOpen) throw std::runtime_error("The shop does not open");
}

void StartNextRunOnOpenBoard(GameDriver& game) {
    const UnwatchedTime wait(game);
    // A checkpoint may still be on its way.
    if (LevelManager::CurrentState() != LevelState::Combat) game.Run(2);
    if (!SaveManager::Instance()->TryPrepareNewGame()) throw std::runtime_error("No new run can be prepared");
    // Done before the scene changes, so that the new run already finds the tutorial completed.
    GuideSystemToggleResolver::MarkTutorialCompletedAndSave();
    ChangeScene(game, TransitionManager::Instance()->gameplayIndex);
    WaitForOpenShop(game);
    game.Find<ObstacleSpawner>().ClearAllSpawnedObstacles();
    game.Find<UnlockChunkManager>().OpenAllChunks();
    game.Run(0.5);
}

void SaveAndContinueInShop(GameDriver& game) {
    const UnwatchedTime wait(game);
    // The second save is tried only when the first has worked. A failure must throw before the
    // restart, or an older save could be continued unnoticed.
    if (!SaveManager::Instance()->SaveLevel() || !SaveManager::Instance()->SaveAutoSave())
        throw std::runtime_error("The run is not saved");
    game.Start({.scene = "MainMenu", .seed = 99});
    SaveManager::Instance()->ContinueGame();
    WaitForOpenShop(game);
    game.Run(0.5);
}

}  // namespace game
