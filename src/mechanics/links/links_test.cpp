#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "presentation/floating_text/floating_text_manager.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_units.h"

namespace game {
namespace {

using Links = PlayFixture;

float RangeOf(const TowerBase& tower) {
    return tower.ReadPropertyValue(EUnitProperty::AttackRange);
}

TEST_F(Links, AGeneDraggedBesideAGunRaisesItsNumbersAndSaysSo) {
    StartOnOpenBoard(*this);
    const TowerBase& pistol = PutTower(*this, "T_Pistol", {3, 5});
    GeneBase& spring = PutGene(*this, "P_Spring", {8, 5});
    const float plain = RangeOf(pistol);
    std::string shown;
    const Subscription reader = Find<FloatingTextManager>().textShown.Subscribe(
        &spring, [&](std::string_view text, EFloatingTextType) { shown.append(text).append("\n"); });

    Drag(spring, AimAtCell({4, 5}));
    Run(0.4);
    SavePicture("links_gene_beside_gun");
    EXPECT_GT(RangeOf(pistol), plain);
    EXPECT_TRUE(pistol.HasLink(&spring));
    EXPECT_NE(shown.find("Range +"), shown.npos) << shown;

    // A corner is no neighbour.
    Drag(spring, AimAtCell({4, 6}));
    Run(0.4);
    EXPECT_EQ(RangeOf(pistol), plain);
    EXPECT_NE(shown.find("Range -"), shown.npos) << shown;
}

TEST_F(Links, GenesAddUpAndADeadOneGivesNothing) {
    StartOnOpenBoard(*this);
    const TowerBase& pistol = PutTower(*this, "T_Pistol", {2, 2});
    const float plain = RangeOf(pistol);
    PutGene(*this, "P_Spring", {1, 2});
    const float gain = RangeOf(pistol) - plain;
    GeneBase& second = PutGene(*this, "P_Spring", {3, 2});
    EXPECT_FLOAT_EQ(RangeOf(pistol), plain + 2 * gain);
    StartQuietFight(*this);
    Hurt(second, 10'000);
    Run(0.2);
    EXPECT_FLOAT_EQ(RangeOf(pistol), plain + gain);
}

}  // namespace
}  // namespace game
