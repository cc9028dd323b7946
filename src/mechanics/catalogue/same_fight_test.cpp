#include "catalog/records/gene_data.h"
#include "catalog/records/tower_data.h"
#include "engine/base/random.h"
#include "engine/base/test_mode.h"
#include "engine/base/text.h"
#include "engine/content/assets.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/field_item.h"
#include "field/grid/grid_map_manager.h"
#include "testing/family_trial.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"

#include <cmath>

namespace game {
namespace {

bool FitsTwoCells(const std::string& id) {
    const auto tower = Load<TowerDataSO>("SO/Towers/" + id);
    const GridCellsShape shape = tower ? tower->Shape : Load<GeneDataSO>("SO/Genes/" + id)->Shape;
    return shape == GridCellsShape::s1x1 || shape == GridCellsShape::s2x1;
}

// Units and enemies are drawn by lot.
void StartFightOn(GameDriver& game, std::uint64_t board) {
    StartOnOpenBoard(game);
    Random lot(board);
    std::vector<std::string> units = MembersOf(Family::Towers);
    for (std::string& charm : MembersOf(Family::Charms)) units.push_back(std::move(charm));
    std::erase_if(units, [](const std::string& id) { return !FitsTwoCells(id); });
    for (int y = 0; y < Board().mapSize.y; ++y)
        for (int x = 0; x + 1 < Board().mapSize.x; x += 2)
            if (!UnitOnCell({x, y}) && !UnitOnCell({x + 1, y})) PutUnit(game, lot.Pick(units), {x, y});
    StartEmptyFight(game);
    const std::vector<std::string> enemies = MembersOf(Family::Enemies);
    for (int i = 0; i < 40; ++i) {
        const float angle = lot.Range(0.0f, 6.28f);
        PutEnemy(game, lot.Pick(enemies), {9 * std::cos(angle), 6.5f * std::sin(angle)});
    }
}

std::string DescribeFight(const GameDriver& game) {
    std::string text;
    for (const EnemyBase* enemy : EnemiesOnField()) {
        const Vector3 at = enemy->Transform().Position();
        text += Format("{0} at {1}, {2}: {3}; ", enemy->Object().Name(), at.x, at.y, enemy->Hp());
    }
    for (const FieldItem* unit : game.World().FindAll<FieldItem>())
        text += Format("{0}: {1}, {2}; ", unit->Object().Name(), unit->Hp(), unit->Armor());
    return text;
}

// What each frame leaves of the units and enemies.
std::vector<std::string> FightOn(std::uint64_t board) {
    // A driver of its own gives the units the same ids again: some rules go in the order of ids.
    GameDriver game;
    StartFightOn(game, board);
    std::vector<std::string> frames;
    for (int frame = 0; frame < 400; ++frame) {
        game.Step();
        frames.push_back(DescribeFight(game));
    }
    return frames;
}

// What some seconds of the fight leave, when a window was open for a while.
std::string FightBehind(const std::string& window, std::uint64_t board) {
    GameDriver game;
    StartFightOn(game, board);
    const double end = game.World().Clock().Time() + 8;
    // The picture settles in real time, and some beams turn round at its edge.
    game.Run(4);
    if (!window.empty()) {
        game.Click(game.Find(window));
        game.Run(2);
        game.PressKey(key::kEscape);
    }
    while (game.World().Clock().Time() < end) game.Step();
    return DescribeFight(game);
}

// A fault that was met with some seed can only be looked for when the seed brings it back.
class SameFight : public PlayFixture {};
TEST_F(SameFight, RepeatsInOneProcess) {
    for (RandomTest test(40); test.Next();) {
        const auto board = static_cast<std::uint64_t>(test.Run());
        const std::vector<std::string> first = FightOn(board), second = FightOn(board);
        const auto [a, b] = std::ranges::mismatch(first, second);
        ASSERT_TRUE(a == first.end()) << "board " << board << ", frame " << a - first.begin() << "\n"
                                      << *a << "\n"
                                      << *b;
    }
}

TEST_F(SameFight, GoesOnAfterAWindowAsIfNothingHadHappened) {
    const char* const windows[] = {"HandbookButton", "RankingButton", "SettingsButton"};
    for (RandomTest test(12); test.Next();) {
        const auto board = static_cast<std::uint64_t>(test.Run());
        const std::string window = windows[board % std::size(windows)];
        EXPECT_EQ(FightBehind(window, board), FightBehind({}, board)) << window << ", board " << board;
    }
}

}  // namespace
}  // namespace game
