#include "testing/bench_game.h"
#include "testing/play_grid.h"
#include "ui/handbook/hand_book_panel.h"
#include "ui/handbook/handbook_sheet.h"

namespace game {
namespace {

HandbookScript& OpenAtAllItems(BenchGame& game) {
    StartAtFirstShop(game);
    game.Find<HandBookPanel>().Open();
    HandbookScript& book = game.Find<HandbookScript>();
    book.ShowAllItems();
    game.Run(2);
    return book;
}

// The slice in which a refresh begins, with nothing but one unit's work allowed: drawing up the list of every
// item is the longest piece that can't be divided. [2 ms]
void BM_HandbookLongestPiece(benchmark::State& state) {
    BenchGame game;
    HandbookScript& book = OpenAtAllItems(game);
    book.refreshUnitsPerFrame = 1;
    Measure(state, [&] { book.InvalidateCache(true); });
}
BENCHMARK(BM_HandbookLongestPiece)->Iterations(50);

// All items taken off the grid and packed anew, in one piece. The game spreads this over frames. [16 ms]
void BM_HandbookWholeRefresh(benchmark::State& state) {
    BenchGame game;
    HandbookScript& book = OpenAtAllItems(game);
    book.refreshUnitsPerFrame = 100000;
    book.refreshWorkBudgetMilliseconds = 100000;
    Measure(
        state, [&] { game.Run(0.1); }, [&] { book.InvalidateCache(true); });
    state.counters["units"] = static_cast<double>(book.PlacedUnits().size());
}
BENCHMARK(BM_HandbookWholeRefresh)->Iterations(20);

// A frame with every item on the grid, without drawing. [1 ms]
void BM_HandbookOpenFrame(benchmark::State& state) {
    BenchGame game;
    OpenAtAllItems(game);
    game.MoveTo(Aim::OnScreen({500, 400}));
    Measure(state, [&] { game.Step(); });
}
BENCHMARK(BM_HandbookOpenFrame)->Iterations(200);

}  // namespace
}  // namespace game
