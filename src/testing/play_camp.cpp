#include "testing/play_camp.h"

#include "camp/grounds/teleport.h"
#include "camp/npcs/camp_npc_controller.h"
#include "engine/base/format.h"
#include "field/entities/player_controller.h"
#include "run/loop/transition_manager.h"
#include "run/setup/teleport_panel.h"
#include "save/save_manager.h"
#include "testing/play_run.h"
#include "ui/widgets/prompt/interact_btn_manager.h"

namespace game {

void StartInCamp(GameDriver& game, const PlayOptions& options, FunctionRef<void()> prepare) {
    StartAtTitle(game, options);
    prepare();
    game.Click(game.Find("Entries/Start"));
    WaitForScene(game, TransitionManager::Instance()->campIndex);
}

void PutPrincessAt(GameDriver& game, Vector2 position) {
    const UnwatchedTime wait(game);
    Ref(PlayerController::MainPlayer())->TeleportTo(position);
    game.Run(1);
}

void StartInFullCamp(GameDriver& game, bool haveSettled, std::int32_t crystals, const PlayOptions& options) {
    StartInCamp(game, options, [&] {
        InRunEventPermanentState progress = InRunEventPersistence::LoadPermanentState();
        progress.RescuedNpcs.clear();
        for (const InRunEventDefinition& event : InRunEventCatalog::All())
            progress.RescuedNpcs.push_back({event.NpcId, 1, haveSettled, haveSettled});
        progress.AssistantRobotUnlocked = progress.AssistantRobotUnlockStateInitialized = true;
        progress.AssistantRobotBoxDebugAvailable = haveSettled;
        progress.AssistantRobotDialogueStage = haveSettled ? 2 : 0;
        InRunEventPersistence::SavePermanentState(progress, false, true);
        MainProgressData patch;
        patch.SetCurrencyBalance(crystals);
        SaveManager::Instance()->SaveMainProgressFrom(patch, {MainProgressField::CurrencyBalance});
    });
}

static void StandAt(GameDriver& game, Vector2 position) {
    Ref(PlayerController::MainPlayer())->TeleportTo(position);
    game.Run(0.3);
}

CampNpcController& Address(GameDriver& game, std::string_view npcId) {
    CampNpcController* npc = CampNpcController::Find(npcId);
    if (!npc) ThrowInvalidOperation(std::string(npcId) + " is not in the camp.");
    const UnwatchedTime wait(game);
    StandAt(game, npc->Transform().Position().XY() + Vector2{-0.7f, 0});
    game.PressKey('e');
    return *npc;
}

CampNpcController& TalkTo(GameDriver& game, std::string_view npcId) {
    const UnwatchedTime wait(game);
    CampNpcController& npc = Address(game, npcId);
    game.Step(2);
    if (!game.RunUntil([&] { return !npc.IsBusy(); }, 60))
        ThrowInvalidOperation(std::string(npcId) + " doesn't stop talking.");
    game.Run(1);
    return npc;
}

void Use(GameDriver& game, const Component& thing) {
    const UnwatchedTime wait(game);
    StandAt(game, thing.Transform().Position().XY() - Vector2{0, 0.3f});
    if (!game.Find<InteractBtnManager>().IsVisible())
        ThrowInvalidOperation(
            Format("Nobody can use '{0}' now: no prompt shows there. It needs a BoxCollider "
                   "with 'isTrigger', and a WindowOpener 'allowDirectInteraction', too.",
                   thing.Object().Path()));
    game.PressKey('e');
    game.Run(0.5);
}

void OpenTeleporter(GameDriver& game) {
    const UnwatchedTime wait(game);
    PutPrincessAt(game, game.Find<Teleport>().Transform().Position().XY());
    game.PressKey('e');
    game.Run(0.5);
    if (!game.Find<TeleportPanel>().IsOpen()) ThrowInvalidOperation("The teleporter's window didn't open.");
}

}  // namespace game
