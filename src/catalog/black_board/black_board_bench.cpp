/*
 * Times how long a GameBlackBoard takes to bring content into memory, first with the game's own
 * records, then with a folder of generated ones. Both benchmarks go through LoadEverything and
 * afterwards read the static GameBlackBoard::TowersSO, because the board itself is gone with its
 * world by then. The second points the content folders elsewhere for the rest of the process, so
 * it is registered last.
 */
#include "catalog/black_board/game_black_board.h"
#include "core/language/content_variant_localization.h"
#include "engine/content/content_files.h"
#include "engine/storage/files.h"

#include <benchmark/benchmark.h>

#include <filesystem>

namespace game {
namespace {

constexpr int kRecords = 1500;

void LoadEverything() {
    ContentVariantLocalization::Start();
    World world;
    world.Create("GameBlackBoard").Add<GameBlackBoard>();
}

// Aim: under 300 ms from the first question for content to all of it in memory. Assets stay loaded, so it
// runs once.
void LoadShippedContent(benchmark::State& state) {
    for (auto _ : state) LoadEverything();
    state.counters["towers"] = static_cast<double>(GameBlackBoard::TowersSO.size());
}
BENCHMARK(LoadShippedContent)->Iterations(1)->Unit(benchmark::kMillisecond);

// 1,500 records of towers, each with the fields of a late one.
FilePath WriteMadeUpContent() {
    // The process id keeps two benchmarks that run side by side out of each other's folder.
    const FilePath folder =
        std::filesystem::temp_directory_path() / ("black_board_bench_" + std::to_string(getpid()));
    std::filesystem::create_directories(folder / "SO/Towers");
    std::filesystem::create_directories(folder / "DataTable/JsonData");
    for (int i = 0; i < kRecords; ++i) {
        const std::string id = "T_Made" + std::to_string(i);
        WriteFile(
            folder / "SO/Towers" / (id + ".json"),
            R"({"class": "TowerDataSO", "ID": ")" + id +
                R"(", "RankLevel": "Rank3", "Shape": "s3x1", "Tags": ["Normal", "Laser"], "CanSell": true,
  "BuyCost": 9, "SellCost": 4, "CombFormula": ["T_Made1", "T_Made2"], "MechParams": "float,1.5;int,3;float,20",
  "Hp": 40, "Atk": 60, "AttackSpeed": 0.5, "AttackRange": 8, "ClipCapacity": 5, "LoadDuration": 2,
  "BulletSpeed": 10, "BulletSplitAngle": 8, "CriHitRate": 25, "BulletPenetrationNum": 1, "AudioKey": "_SFX_Weapon_Sniper"})");
    }
    // A list without rows is enough here, but the files must exist: a missing EnemyTag table ends
    // the loading early.
    for (const char* table : {"EnemyTag", "BossImmuneGE"})
        WriteFile(folder / "DataTable/JsonData" / (std::string(table) + ".json"), "[]");
    return folder;
}

// Aim: under 500 ms, the search for the files included.
void LoadMadeUpRecords(benchmark::State& state) {
    // Written ahead of the loop, so that creating the files isn't timed.
    const FilePath folder = WriteMadeUpContent();
    for (auto _ : state) {
        SetContentFolders({folder, "build/assets"});
        LoadEverything();
    }
    // A loading that broke off early would otherwise pass for a fast one.
    if (GameBlackBoard::TowersSO.size() != kRecords) state.SkipWithError("Not all records were loaded.");
    std::filesystem::remove_all(folder);
}
BENCHMARK(LoadMadeUpRecords)->Iterations(1)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace game

BENCHMARK_MAIN();
