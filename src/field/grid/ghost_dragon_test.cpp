// The one unit that a player may lift in the middle of a fight.

#include "field/entities/obstacle_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "field/grid/grid_unit_place_holder.h"
#include "meta/skin_selection_save_service.h"
#include "testing/family_trial.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"
#include "testing/play_units.h"

namespace game {
namespace {

class GhostDragon : public PlayFixture {
protected:
    static constexpr Vector2 kFarOff{5, 0};

    // What this enemy takes from it in some seconds, in which the player leaves it alone or holds it.
    std::int32_t HarmBy(const std::string& enemy, bool isHeld) {
        StartOnOpenBoard(*this);
        StartQuietFight(*this);
        CeaseFire(*this);
        const Ref<GridUnit> dragon = &DragonUnit();
        const auto health = [&] { return dragon->Get<TowerBase>().Hp(); };
        PutEnemy(*this, enemy, kFarOff);
        const std::int32_t whole = health();
        if (!RunUntil([&] { return health() < whole; }, 20)) return 0;
        const std::int32_t before = health();
        if (isHeld) BeginDrag(*dragon);
        EXPECT_EQ(GridUnitPlaceHolder::Instance()->HasSelectedUnit(), isHeld);
        Run(6);
        return before - health();
    }
};

TEST_F(GhostDragon, IsNoSaferInTheHandThanOnItsTiles) {
    StartOnOpenBoard(*this);
    ASSERT_TRUE(SkinSelectionSaveService::UnlockAndSelectForDebug(
        SkinSelectionCatalog::Load()->FindSkin("Dragon_Ghost")));
    const auto trial = [&](const std::string& enemy) {
        const std::int32_t alone = HarmBy(enemy, false), held = HarmBy(enemy, true);
        return held * 2 < alone ? Format("takes {0} from it, and {1} while it is held", alone, held) : "";
    };
    EXPECT_EQ(FaultsAmong(SomeOf(MembersOf(Family::Enemies), 1, {"Common", "Archer"}), trial), "");
}

// A spore and a bush bear as the fight ends, each with a single free neighbour: where he was lifted from.
TEST_F(GhostDragon, ComesBackFromTheHandToTilesThatAreHisAlone) {
    StartOnOpenBoard(*this);
    ASSERT_TRUE(SkinSelectionSaveService::UnlockAndSelectForDebug(
        SkinSelectionCatalog::Load()->FindSkin("Dragon_Ghost")));
    for (const char* plant : {"O_CreepSpore", "O_RedFruitBush"}) {
        SCOPED_TRACE(plant);
        StartOnOpenBoard(*this);
        const Vector2Int cell = CellsHeldBy(DragonUnit()).front() - Vector2Int{1, 0};
        PutObstacle(*this, plant, cell);
        for (const Vector2Int side : {Vector2Int{-1, 0}, {0, 1}, {0, -1}})
            PutObstacle(*this, "O_Stone", cell + side);
        const std::size_t obstacles = World().FindAll<ObstacleBase>().size();
        StartFight(*this);
        BeginDrag(DragonUnit());
        EndWave(*this);
        Drop();
        Run(0.5);
        EXPECT_EQ(DescribeBoardFaults(), "");
        EXPECT_EQ(World().FindAll<ObstacleBase>().size(), obstacles);
        EXPECT_EQ(CellsHeldBy(DragonUnit()).size(), 4u);
    }
}

}  // namespace
}  // namespace game
