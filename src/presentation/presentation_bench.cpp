#include "catalog/black_board/game_black_board.h"
#include "combat/statuses/spike_target_registry.h"
#include "combat/unit_state/state/unit_state.h"
#include "engine/render/renderer.h"
#include "field/entities/gene_base.h"
#include "field/entities/obstacle_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_tile.h"
#include "presentation/audio/audio_manager.h"
#include "presentation/floating_text/floating_text_manager.h"
#include "presentation/floating_text/mesh_floating_text_renderer.h"
#include "testing/bench_game.h"
#include "testing/play_grid.h"
#include "testing/play_units.h"
#include "ui/tooltips/tooltip_manager.h"

namespace game {
namespace {

// Whole frames in which 3,000 damage numbers live, the oldest go and as many come, and their corners are
// written for the picture. A tenth are critical, with their sprite. [1 ms, drawCalls <= 3, allocations <= 1]
void BM_PresentationNumbers(benchmark::State& state) {
    constexpr int kLive = 3000;
    BenchGame game;
    StartOnOpenBoard(game);
    StartQuietFight(game);
    FloatingTextManager& texts = game.Find<FloatingTextManager>();
    const MeshFloatingTextRenderer& renderer = *texts.meshTextRenderer;
    const double lifetime = texts.floatingTextConfigList.front().config.LifeTime;
    const int each = static_cast<int>(std::ceil(kLive * GameDriver::kFrameSeconds / lifetime));
    Random random(1);
    const auto hit = [&] {
        for (int i = 0; i < each; ++i) {
            const Vector2 place = random.InsideUnitCircle() * 5;
            texts.ShowEnemyHurtText(place, DamageType::Normal, random.RangeInclusive(1, 100) * 9,
                                    i % 10 == 0);
        }
        game.Step();
    };
    for (int frame = 0; frame < 300; ++frame) hit();

    std::vector<Renderer*> batches = renderer.Object().GetAllBelow<Renderer>();
    DrawSink sink;
    const auto frame = [&] {
        hit();
        sink.Restart(nullptr);
        for (Renderer* batch : batches) batch->Draw(sink);
    };
    for (int warming = 0; warming < 100; ++warming) frame();
    Measure(state, frame);
    state.counters["live"] = renderer.ActiveCount();
    state.counters["drawCalls"] = static_cast<double>(sink.Batches().size());
}
BENCHMARK(BM_PresentationNumbers)->Iterations(300);

constexpr Vector2Int kHovered{2, 3};

// Seconds of the shop with the pointer at rest, each with four refills. These allocate nothing; each frame
// makes a few short lists.
void MeasureTooltip(benchmark::State& state, BenchGame& game) {
    const auto second = [&] { game.Run(1); };
    game.Run(15);
    game.MoveTo(AimAtCell(kHovered));
    game.Run(2);
    if (!TooltipManager::Instance()->CurrentTooltipDisplayer())
        return state.SkipWithError("No tooltip is open.");
    Measure(state, second);
}

// A gun with a gene beside it and two badges. [allocations <= 400]
void BM_PresentationTowerTooltip(benchmark::State& state) {
    BenchGame game;
    StartOnOpenBoard(game);
    TowerBase& gun = PutTower(game, "T_Pistol", kHovered);
    PutGene(game, "P_Scope", kHovered + Vector2Int{0, 1});
    SpikeHostCommands::Apply(&gun.Object(), 3);
    MeasureTooltip(state, game);
}
BENCHMARK(BM_PresentationTowerTooltip)->Iterations(5);

// A gene with a badge of its own, beside the panel of the special tile it stands on. [allocations <= 400]
void BM_PresentationGeneTooltip(benchmark::State& state) {
    BenchGame game;
    StartOnOpenBoard(game);
    Board().GetTileByGridPos(kHovered)->SetIsSnowAmplifier(true);
    PutGene(game, "P_LanolinVial", kHovered).UnitState()->SetLanolinVialBonusArmor(12);
    MeasureTooltip(state, game);
}
BENCHMARK(BM_PresentationGeneTooltip)->Iterations(5);

// [allocations <= 400]
void BM_PresentationObstacleTooltip(benchmark::State& state) {
    BenchGame game;
    StartOnOpenBoard(game);
    PutObstacle(game, "O_Stone", kHovered);
    MeasureTooltip(state, game);
}
BENCHMARK(BM_PresentationObstacleTooltip)->Iterations(5);

// A frame that asks for 100 sounds of five kinds. [0.3 ms, allocations <= 1]
void BM_PresentationSounds(benchmark::State& state) {
    BenchGame game;
    StartOnOpenBoard(game);
    StartQuietFight(game);
    const auto frame = [&] {
        for (int i = 0; i < 20; ++i)
            for (const AudioKey key :
                 {AudioKey::_SFX_Enemy_Enemy_OnHit, AudioKey::_SFX_Enemy_Enemy_OnKill,
                  AudioKey::_SFX_Weapon_AK47, AudioKey::_SFX_Weapon_Rocket, AudioKey::_SFX_Interact_Coin_Get})
                Audio::AudioManager::Instance().PlayOneShotSFX(key);
        game.Step();
    };
    // Until the princess has said her line.
    for (int warming = 0; warming < 600; ++warming) frame();
    Measure(state, frame);
}
BENCHMARK(BM_PresentationSounds)->Iterations(300);

}  // namespace
}  // namespace game
