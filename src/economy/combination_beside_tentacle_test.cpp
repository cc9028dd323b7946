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
    // The offer covers one half or the other of its partner, which itself is out of the tentacle's reach.
    const struct { int partner, offer, tentacle; } kColumns[] = {{1, 2, 4}, {2, 1, 0}};
    for (const auto [partner, offer, tentacle] : kColumns) {
        SCOPED_TRACE(partner);
        StartOnOpenBoard(*this);
        PutUnit(*this, "T_GrenadeLauncher", {partner, 1});
        PutObstacle(*this, "O_AncientTentacle", {tentacle, 1});
        Find<CoinManager>().SetCoin(50);
        BuyOnto(*this, "T_GrenadeLauncher", Board().GridPosToWorldPos({offer, 1}) + Vector2{0.5f, 0});
        Run(1);
        const std::vector<TowerBase*> towers = World().FindAll<TowerBase>();
        EXPECT_EQ(std::ranges::count(towers, "T_GrenadeLauncher", &TowerBase::ContentId), 0);
        EXPECT_EQ(std::ranges::count(towers, "T_ConcussionGrenade", &TowerBase::ContentId), 1);
    }
}

}  // namespace
}  // namespace game
