#include "skills/mechanical_seed_runtime.h"

#include "economy/storage_box_controller.h"
#include "field/entities/gene_base.h"
#include "field/grid/grid_unit.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"

namespace game {
namespace {

class MechanicalSeed : public PlayFixture {
protected:
    void PlayRound() {
        StartFight(*this);
        WinFight(*this);
        PlayToNextShop(*this);
        ASSERT_TRUE(RunUntil([] { return !MechanicalSeedRuntime::IsMaturing(); }));
        Step(2);
    }
};

TEST_F(MechanicalSeed, OnTheFieldItBecomesAGeneInItsSecondShopAndInTheBoxItWaits) {
    StartOnOpenBoard(*this);
    const Ref<GridUnit> seed = &PutUnit(*this, "P_MechanicalSeed", {1, 1});
    ASSERT_TRUE(MechanicalSeedRuntime::GrantMechanicalSeedToStorage(false));
    PlayRound();
    EXPECT_TRUE(seed);
    PlayRound();

    EXPECT_FALSE(seed);
    EXPECT_NE(Find<GeneBase>().ContentId(), "P_MechanicalSeed");
    EXPECT_EQ(StorageBoxController::Instance()->Items().size(), 1u);
    EXPECT_EQ(DescribeBoardFaults(), "");
}

}  // namespace
}  // namespace game
