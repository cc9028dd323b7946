#include "testing/play_run.h"

#include "camp/rescue/in_run_event_persistence.h"
#include "economy/shop_controller.h"
#include "engine/storage/preferences.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/player_controller.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "field/obstacles/unlock_chunk_unit.h"
#include "run/hud/enemy_enhance_selection.h"
#include "run/hud/fight_button.h"
#include "run/loop/level_manager.h"
#include "run/loop/transition_manager.h"
#include "run/modes/survivor_mode_tutorial.h"
#include "run/waves/wave_manager.h"
#include "save/save_manager.h"
#include "testing/play_enemies.h"
#include "testing/play_skills.h"
#include "tutorials/guide_system_toggle_resolver.h"
#include "ui/front_end/start/main_menu_panel.h"
#include "ui/front_end/start/privacy_agreement_panel.h"

namespace game {
namespace {

void Require(bool hasHappened, std::string_view what) {
    if (hasHappened) return;
    const auto state = LevelManager::CurrentState();
    throw Error(ErrorKind::InvalidOperation, Format("Waited in vain for {0}; the level's state is {1}.", what,
                                                    state ? EnumName(*state) : "none"));
}

// A game that couldn't load its scenes has none, and a test is to say so instead of crashing.
TransitionManager& Scenes() {
    TransitionManager* scenes = TransitionManager::Instance();
    Require(scenes, "a game that can load its scenes");
    return *scenes;
}

void OpenOneChunk(GameDriver& game) {
    for (const UnlockChunkUnit* chunk : game.World().FindAll<UnlockChunkUnit>())
        if (chunk->IsInteractable()) return game.Click(*chunk);
}

}  // namespace

void WaitForState(GameDriver& game, LevelState state, double seconds) {
    Require(game.RunUntil([&] { return LevelManager::CurrentState() == state; }, seconds),
            "the state " + EnumName(state));
}

static void SkipAllGuides() {
    GuideSystemToggleResolver::MarkTutorialCompletedAndSave();
    InRunEventPersistence::MarkCampWeaponGuideCompleted();
    MainProgressData heard;
    for (const char* area : {"weapon", "item", "teleport"}) heard.SetCampDialogue(area, true);
    heard.SetItemDialogueCompleted(true);
    using enum MainProgressField;
    Ref(SaveManager::TryGetExisting())
        ->SaveMainProgressFrom(heard, {WeaponDialogueTriggered, ItemDialogueTriggered,
                                       TeleportDialogueTriggered, ItemDialogueCompleted});
    Preferences::Shared().SetInt(SurvivorModeTutorial::CompletedPreferenceKey, 1);
}

void StartAtTitle(GameDriver& game, PlayOptions options, bool isGuided) {
    const UnwatchedTime wait(game);
    options.scene.clear();
    game.Start(options);
    if (!isGuided) SkipAllGuides();
    WaitForScene(game, Scenes().menuIndex);
    if (PrivacyAgreementPanel::IsOpen()) game.Click(game.Find("Panel/Agree"));
    WaitForMenu(game);
}

void WaitForMenu(GameDriver& game) {
    const UnwatchedTime wait(game);
    WaitForScene(game, Scenes().menuIndex);
    const MainMenuPanel& menu = game.Find<MainMenuPanel>();
    Require(game.RunUntil([&] { return menu.CurrentState() == MainMenuPanel::PanelState::Shown; }),
            "the menu");
}

void StartFight(GameDriver& game) {
    {
        const UnwatchedTime wait(game);
        Require(game.RunUntil([&] { return game.Find<FightButton>().CanStartCombat(); }), "the fight sign");
        game.Run(1);
    }
    game.Click(game.Find("FightSign/Fight"));
    WaitForState(game, LevelState::Combat, 1);
}

void EndWave(GameDriver& game) {
    const UnwatchedTime wait(game);
    // One that hasn't begun has no end of which anybody would hear.
    const WaveManager& wave = *LevelManager::Instance()->WaveManager();
    Require(game.RunUntil([&] { return wave.IsWaveRunning(); }), "the wave");
    LevelManager::Instance()->CombatWaveClear();
    Require(game.RunUntil([] { return LevelManager::CurrentState() != LevelState::Combat; }),
            "the fight's end");
    // A forced end leaves the wave's own enemies on the field, where they would go on to kill the dragon.
    for (EnemyBase* enemy : EnemiesOnField())
        if (!enemy->IgnoreWaveClearRequirementKill()) enemy->Recycle();
}

void WinFight(GameDriver& game) {
    const UnwatchedTime wait(game);
    // The princess opens a chest that comes to rest at her feet, here or where she begins in a continued run.
    const PlayerController* princess = PlayerController::MainPlayer();
    const float side = princess && princess->BodyPosition().x > 2 ? -1 : 1;
    LevelManager::Instance()->WaveManager()->SetSpawnPosition({5 * side, 3, 0});
    EndWave(game);
}

void PlayToState(GameDriver& game, LevelState state) {
    const UnwatchedTime wait(game);
    for (int tries = 0; tries < 60 && LevelManager::CurrentState() != state; ++tries) {
        game.Run(1);
        if (LevelManager::CurrentState() == state) return;
        if (LevelManager::CurrentState() == LevelState::Loot)
            TakeAllLoot(game);
        else if (LevelManager::CurrentState() == LevelState::OpenChunk)
            OpenOneChunk(game);
        else if (const SceneObject* confirm = game.TryFind("EnemyCard/Card/Main/Container/Body/Confirm"))
            game.Click(*confirm);
    }
}

void PlayToNextShop(GameDriver& game) {
    const UnwatchedTime wait(game);
    PlayToState(game, LevelState::Shop);
    const auto isOpen = [] {
        return LevelManager::CurrentState() == LevelState::Shop && ShopController::Instance()->IsOpen() &&
               !GameplayInputGate::IsLocked();
    };
    Require(game.RunUntil(isOpen), "the next shop");
}

void ChangeScene(GameDriver& game, std::int32_t index) {
    const UnwatchedTime wait(game);
    Require(game.RunUntil([&] { return TransitionManager::Instance()->TransByIndex(index); }),
            "a free moment");
    WaitForScene(game, index);
}

void WaitForScene(GameDriver& game, std::int32_t index) {
    const UnwatchedTime wait(game);
    const auto hasArrived = [&] {
        const TransitionManager& scenes = Scenes();
        return scenes.CurSceneIndex() == index && scenes.IsSceneRevealComplete() && !scenes.IsTransition();
    };
    Require(game.RunUntil(hasArrived, 20), Format("scene {0}", index));
}

}  // namespace game
