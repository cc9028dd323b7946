/*
 * Plays whole rounds on an open board to check when a seed ripens, that it stays on the board
 * meanwhile, and that an interrupted maturation unlocks the run. A Ref to the seed serves as the
 * probe: it turns false once the object is destroyed.
 */
#include "skills/mechanical_seed_runtime.h"
#include "engine/animation/feedback_player.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "run/loop/level_manager.h"

#include "economy/storage_box_controller.h"
#include "economy/storage_box_item.h"
#include "field/entities/gene_base.h"
#include "field/grid/grid_unit.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"
#include "testing/play_units.h"

namespace game {
namespace {

class MechanicalSeed : public PlayFixture {
protected:
    // Fights, wins and goes on to the next shop, then waits for the maturing routine to end, so a
    // test sees the result of the shop and not its middle.
    void PlayRound() {
        StartFight(*this);
        WinFight(*this);
        PlayToNextShop(*this);
        ASSERT_TRUE(RunUntil([] { return !MechanicalSeedRuntime::IsMaturing(); }));
        Step(2);
    }
};

// The seed on the field counts 1 in the first shop and 2 in the second, where it is replaced. The
// seed in the box has no tiles, is never counted, and must be the one item left there.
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

// The first round only brings the count to 1. The magnet is then clicked for as long as the second
// shop's maturation lasts, and no seed may end up in the box.
TEST_F(MechanicalSeed, TheTraysMagnetLeavesItOnTheBoardWhileItRipens) {
    StartOnOpenBoard(*this);
    const Ref<GridUnit> seed = &PutUnit(*this, "P_MechanicalSeed", {1, 1});
    PlayRound();
    StartFight(*this);
    WinFight(*this);
    PlayToState(*this, LevelState::Shop);
    ASSERT_TRUE(RunUntil([] { return MechanicalSeedRuntime::IsMaturing(); }));
    while (MechanicalSeedRuntime::IsMaturing()) Click(Find("StoragePanel/Magnet"));
    EXPECT_FALSE(seed);
    for (const StorageBoxItem* item : StorageBoxController::Instance()->Items())
        EXPECT_NE(item->ID(), "P_MechanicalSeed");
}

TEST_F(MechanicalSeed, AMaturationThatIsStoppedFreesTheRunAndLeavesTheSeed) {
    StartOnOpenBoard(*this);
    MechanicalSeedRuntime::EnsureInstance();
    const Ref<GeneBase> seed = PutGene(*this, "P_MechanicalSeed", {1, 1});
    PlayRound();
    StartFight(*this);
    WinFight(*this);
    // The round is raised by hand because OnShopEntered ignores a shop whose round it has already
    // counted.
    LevelManager::Instance()->SetRound(LevelManager::Instance()->Round() + 1);
    LevelManager::Instance()->SwitchState(LevelState::Shop);
    const auto& feedback = seed->Object().FindPath("Feedbacks/FeedbackOnMature")->Get<FeedbackPlayer>();
    // Waiting for the feedback stops the test in the middle of MatureMechanicalSeed, before the
    // replacement.
    ASSERT_TRUE(RunUntil([&] { return feedback.IsPlaying(); }));
    EXPECT_TRUE(GameplayInputGate::IsLocked());

    Find<MechanicalSeedRuntime>().SetEnabled(false);
    EXPECT_FALSE(MechanicalSeedRuntime::IsMaturing());
    // Gives a routine that had survived the disabling time to go on and replace the seed.
    Run(2);
    EXPECT_TRUE(seed);
}

}  // namespace
}  // namespace game
