#include "catalog/black_board/game_black_board.h"
#include "recommendation/gene_recommendation_module.h"
#include "testing/bench_game.h"
#include "testing/play_grid.h"

namespace game {
namespace {

using Module = GeneRecommendationModule;

// As many as a maturing seed looks at in a frame.
constexpr std::int32_t kGenesPerSlice = 12;

// A full board, for which every gene and every recipe counts.
GeneRecommendationSnapshot LateBoard(BenchGame& game) {
    StartOnOpenBoard(game);
    GeneRecommendationSnapshot board =
        Module::CaptureSnapshot({.OnlyUnlockedGenes = false, .OnlyTokenAvailableGenes = false});
    int index = 0;
    const auto addSome = [&](const auto& records) {
        for (const auto& [id, record] : records)
            if (++index % 6 == 0) board.AddUnit(*GeneRecommendationUnitSnapshot::OfRecord(id));
    };
    addSome(GameBlackBoard::TowersSO);
    addSome(GameBlackBoard::GenesSO);
    return board;
}

// A slice of the search for the gene of a mechanical seed. [2 ms]
void BM_SeedGeneSearchSlice(benchmark::State& state) {
    BenchGame game;
    const GeneRecommendationSnapshot board = LateBoard(game);
    Module::TopCandidateSearchState search;
    const auto beginWhenDone = [&] {
        if (search.IsCompleted()) search = Module::BeginBestCandidateSearch(board);
    };
    Measure(state, beginWhenDone, [&] { Module::StepBestCandidateSearch(search, kGenesPerSlice); });
}
BENCHMARK(BM_SeedGeneSearchSlice)->Iterations(180);

// Its dearest frame: the board is read, and the first slice finds nothing worked out yet. [2 ms]
void BM_SeedGeneSearchFirstSlice(benchmark::State& state) {
    BenchGame game;
    const GeneRecommendationSnapshot board = LateBoard(game);
    Measure(state, [&] {
        benchmark::DoNotOptimize(Module::CaptureSnapshot());
        Module::TopCandidateSearchState search = Module::BeginBestCandidateSearch(board);
        Module::StepBestCandidateSearch(search, kGenesPerSlice);
    });
}
BENCHMARK(BM_SeedGeneSearchFirstSlice)->Iterations(60);

}  // namespace
}  // namespace game
