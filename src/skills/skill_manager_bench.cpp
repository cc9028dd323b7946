#include "field/entities/player_controller.h"
#include "field/grid/grid_map_manager.h"
#include "skills/skill_manager.h"
#include "testing/bench_game.h"
#include "testing/play_grid.h"
#include "testing/play_skills.h"
#include "testing/play_units.h"

namespace game {
namespace {

constexpr std::string_view kUnits[] = {"T_Pistol",    "T_SapphireWall", "T_PoisonGun", "P_Ice",
                                       "T_StdSentry", "T_PierceArrow",  "P_Scope"};

// The cells round her stay free, so that she touches nothing.
constexpr Vector2 kPrincessPlace{7, 0};

bool IsNearPrincess(Vector2Int cell) {
    const Vector3 center = Board().CaptureCoordinateSpace().CellCenter(cell);
    return (center.XY() - kPrincessPlace).Length() < 2;
}

// The frame of 30 skills over a full board, while nothing changes. [0.3 ms, allocations = 0]
void BM_SkillFrame(benchmark::State& state) {
    BenchGame game;
    StartOnOpenBoard(game);
    std::size_t placed = 0;
    for (int y = 0; y < 20; ++y)
        for (int x = 0; x < 20; ++x)
            if (Board().GetTileByGridPos({x, y}) && !UnitOnCell({x, y}) && !IsNearPrincess({x, y}))
                PutUnit(game, std::string(kUnits[placed++ % std::size(kUnits)]), {x, y});
    for (const std::string_view id : kBusySkills) GrantSkill(game, id);
    StartQuietFight(game);
    PlayerController::MainPlayer()->TeleportTo(kPrincessPlace);
    game.Run(20);
    SkillManager& skills = *SkillManager::Instance();
    Measure(
        state, [&] { game.Step(); },
        [&] {
            skills.OnFixedUpdate();
            skills.OnUpdate();
        });
    state.counters["units"] = static_cast<double>(placed);
}
BENCHMARK(BM_SkillFrame)->Iterations(200);

}  // namespace
}  // namespace game
