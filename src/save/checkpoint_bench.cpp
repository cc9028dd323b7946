#include "economy/storage_box_controller.h"
#include "field/grid/grid_map_manager.h"
#include "save/save_manager.h"
#include "save/saved_units.h"
#include "testing/bench_game.h"
#include "testing/play_grid.h"

namespace game {
namespace {

// Every free cell gets a gun or a gene, and the tray a dozen more.
void FillBoard(GameDriver& game) {
    StartOnOpenBoard(game);
    const Vector2Int size = Board().mapSize;
    for (int index = 0; index < size.x * size.y; ++index)
        if (const Vector2Int cell = Board().IndexToGridPos(index); !UnitOnCell(cell))
            PutUnit(game, index % 2 == 0 ? "T_Pistol" : "P_Spring", cell);
    for (int stored = 0; stored < 12; ++stored) StorageBoxController::Instance()->StoreNew("T_AK47");
    game.Run(1);
}

// Capturing a full board, checking it and writing its file, as entering a shop does. The time is the
// processor's, and so without the wait for the device. [10 ms]
void BM_SaveFullBoard(benchmark::State& state) {
    BenchGame game;
    FillBoard(game);
    SaveManager& saves = *SaveManager::Instance();
    Measure(state, [&] {
        if (!saves.SaveLevel() || !saves.SaveAutoSave()) state.SkipWithError("The run wasn't saved.");
    });
    const RunCheckpointData& run = *saves.CurrentRun();
    state.counters["units"] =
        static_cast<double>(run.Towers()->size() + run.Genes()->size() + run.StorageItems()->size());
}
BENCHMARK(BM_SaveFullBoard)->Iterations(50)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace game
