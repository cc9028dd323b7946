#include "economy/coin_manager.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_map_manager.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_shop.h"

#include <algorithm>

namespace game {
namespace {

class CombinationBesideATentacle : public PlayFixture {};

TEST_F(CombinationBesideATentacle, AnOfferThatComesDownWithinItsReachStillCombines) {
    StartOnOpenBoard(*this);
    PutUnit(*this, "T_GrenadeLauncher", {1, 1});
    PutObstacle(*this, "O_AncientTentacle", {4, 1});
    Find<CoinManager>().SetCoin(50);
    BuyOnto(*this, "T_GrenadeLauncher", Board().GridPosToWorldPos({2, 1}) + Vector2{0.5f, 0});
    Run(1);
    EXPECT_EQ(std::ranges::count(World().FindAll<TowerBase>(), "T_GrenadeLauncher", &TowerBase::ContentId),
              0);
    EXPECT_EQ(std::ranges::count(World().FindAll<TowerBase>(), "T_ConcussionGrenade", &TowerBase::ContentId),
              1);
}

}  // namespace
}  // namespace game
