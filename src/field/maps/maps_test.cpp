#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit.h"
#include "field/maps/day_night_transition.h"
#include "field/maps/desert_mirage_tiles.h"
#include "field/maps/gameplay_map_theme_controller.h"
#include "field/maps/map_atmosphere.h"
#include "run/loop/level_manager.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"

#include <algorithm>

namespace game {
namespace {

class Maps : public PlayFixture {
protected:
    void GoTo(std::string_view mapId) {
        ASSERT_TRUE(GameplayMapThemeController::Instance()->ApplyMap(mapId));
        Step(2);
    }
    static std::ptrdiff_t CountTiles(bool (GridTile::*isSpecial)() const) {
        return std::ranges::count_if(Board().gridTiles,
                                     [&](const auto& tile) { return (*tile.*isSpecial)(); });
    }
};

TEST_F(Maps, EachLandMarksItsOwnTilesAndTheForestComesBack) {
    struct Land {
        std::string id;
        std::ptrdiff_t conduits, amplifiers, mirages;
    };
    StartAtFirstShop(*this);
    for (const Land& land :
         {Land{"Crystal", 4, 0, 0}, {"Snow", 0, 6, 0}, {"Desert", 0, 0, 6}, {"Forest", 0, 0, 0}}) {
        SCOPED_TRACE(land.id);
        GoTo(land.id);
        EXPECT_EQ(CountTiles(&GridTile::IsCrystalConduit), land.conduits);
        EXPECT_EQ(CountTiles(&GridTile::IsSnowAmplifier), land.amplifiers);
        EXPECT_EQ(CountTiles(&GridTile::IsDesertMirage), land.mirages);
        for (const bool isDay : {false, true}) {
            DayNightTransition::Instance()->SwitchDayNight(isDay);
            Run(3);
            SavePicture("map_" + land.id + (isDay ? "_day" : "_night"));
        }
    }
    EXPECT_FALSE(GameplayMapThemeController::Instance()->ApplyMap("Moon"));
    EXPECT_EQ(GameplayMapThemeController::Instance()->CurrentMapId(), "Forest");
}

TEST_F(Maps, SpecialTilesComeBackFromASaveUnlessItIsDamaged) {
    StartAtFirstShop(*this);
    GoTo("Crystal");
    auto& conduits = Find<CrystalConduitTiles>();
    const std::vector<Vector2> saved{{0, 0}, {3, 3}, {11, 7}, {4, 2}};
    conduits.RestorePositions(saved);
    EXPECT_EQ(conduits.CapturePositions(), saved);
    EXPECT_TRUE(Board().GetTileByGridPos({11, 7})->IsCrystalConduit());
    EXPECT_EQ(CountTiles(&GridTile::IsCrystalConduit), 4);

    for (const Vector2 last : {Vector2{0, 0}, Vector2{12, 0}, Vector2{1.5f, 1}}) {
        std::vector<Vector2> damaged = saved;
        damaged.back() = last;
        EXPECT_THROW(conduits.RestorePositions(damaged), Error);
        EXPECT_EQ(conduits.CapturePositions(), saved);
    }
}

TEST_F(Maps, AGeneOnASnowAmplifierCountsTwice) {
    StartOnOpenBoard(*this);
    GoTo("Snow");
    Find<SnowAmplifierTiles>().RestorePositions(
        std::vector<Vector2>{{0, 0}, {1, 0}, {2, 0}, {3, 0}, {4, 0}, {5, 0}});
    EXPECT_EQ(SnowAmplifierTiles::GetMultiplier(&PutUnit(*this, "P_Spring", {0, 0}).Object()), 2);
    EXPECT_EQ(SnowAmplifierTiles::GetMultiplier(&PutUnit(*this, "P_Spring", {0, 5}).Object()), 1);
}

TEST_F(Maps, OnlyTheDesertsWindPushesWalkers) {
    StartAtFirstShop(*this);
    const Scene* scene = Board().Object().Scene();
    GoTo("Desert");
    ASSERT_TRUE(RunUntil([&] { return MapAtmosphere::MovementMultiplier(scene, {1, 0}) > 1.2f; }, 30));
    EXPECT_LT(MapAtmosphere::MovementMultiplier(scene, {-1, 0}), 0.8f);
    SavePicture("map_Desert_gust");

    GoTo("Forest");
    EXPECT_EQ(MapAtmosphere::MovementMultiplier(scene, {1, 0}), 1);
}

}  // namespace
}  // namespace game
