#include "testing/play_camp.h"

#include "camp/grounds/teleport.h"
#include "field/entities/player_controller.h"
#include "run/loop/transition_manager.h"
#include "run/setup/teleport_panel.h"
#include "testing/play_run.h"

namespace game {

void StartInCamp(GameDriver& game, const PlayOptions& options, FunctionRef<void()> prepare) {
    StartAtTitle(game, options);
    prepare();
    game.Click(game.Find("Entries/Start"));
    WaitForScene(game, TransitionManager::Instance()->campIndex);
}

void PutPrincessAt(GameDriver& game, Vector2 position) {
    Ref(PlayerController::MainPlayer())->TeleportTo(position);
    game.Run(1);
}

void OpenTeleporter(GameDriver& game) {
    PutPrincessAt(game, game.Find<Teleport>().Transform().Position().XY());
    game.PressKey('e');
    game.Run(0.5);
    if (!game.Find<TeleportPanel>().IsOpen()) ThrowInvalidOperation("The teleporter's window didn't open.");
}

}  // namespace game
