#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit.h"
#include "field/obstacles/unlock_chunk_manager.h"
#include "field/obstacles/unlock_chunk_unit.h"
#include "mechanics/weight/weight_manager.h"
#include "meta/meta_progress_runtime.h"
#include "run/loop/level_manager.h"
#include "save/save_manager.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_skills.h"

#include <algorithm>

namespace game {
namespace {

class Chunks : public PlayFixture {
protected:
    UnlockChunkManager& Manager() { return Find<UnlockChunkManager>(); }
    std::vector<UnlockChunkUnit*> Offered() {
        std::vector<UnlockChunkUnit*> chunks = World().FindAll<UnlockChunkUnit>();
        std::erase_if(chunks, [](const UnlockChunkUnit* chunk) { return !chunk->IsInteractable(); });
        return chunks;
    }
    [[nodiscard]] bool PhaseEnds() {
        return RunUntil([] { return LevelManager::CurrentState() != LevelState::OpenChunk; });
    }
};

TEST_F(Chunks, ThePlayerOpensThreeOfEightAndTheRunGoesOn) {
    StartAtFirstShop(*this);
    const std::size_t locked = Manager().GetAllUnopenedChunk().size();
    LevelManager::Instance()->SwitchState(LevelState::Combat);
    Step();
    LevelManager::Instance()->SwitchState(LevelState::OpenChunk);
    ASSERT_TRUE(RunUntil([&] { return Manager().IsInOpenPhase(); }));
    ASSERT_EQ(Offered().size(), 8u);
    MoveTo(*Offered().front());
    Run(1);
    SavePicture("chunks");

    Click(AimAtCell({0, 0}));
    EXPECT_EQ(Manager().OpenedChunksCount(), 0);
    for (int opened = 1; opened <= 3; ++opened) {
        const Vector2Int cell = Board().WorldPosToGridPos(Offered().front()->Transform().Position().XY());
        Click(AimAtCell(cell));
        EXPECT_EQ(UnitOnCell(cell), nullptr);
        ASSERT_EQ(Manager().OpenedChunksCount(), opened);
    }
    EXPECT_TRUE(Offered().empty());
    EXPECT_TRUE(PhaseEnds());
    EXPECT_EQ(Manager().GetAllUnopenedChunk().size(), locked - 3);
}

// As after a click on a card's button, beneath which the board lies.
TEST_F(Chunks, ThePointerThatRestedOnAChunkBeforeItWasOfferedMarksIt) {
    Vector2 pixel;
    for (const bool isRested : {false, true}) {
        StartAtFirstShop(*this);
        LevelManager::Instance()->SwitchState(LevelState::Combat);
        Step();
        if (isRested) MoveTo(Aim::OnScreen(pixel));
        Run(0.5);
        LevelManager::Instance()->SwitchState(LevelState::OpenChunk);
        ASSERT_TRUE(RunUntil([&] { return Manager().IsInOpenPhase(); }));
        Run(0.5);
        const UnlockChunkUnit& chunk = *Offered().front();
        pixel = Aim(chunk).Pixel(World());
        EXPECT_EQ(chunk.tipIsSelected->IsActive(), isRested);
    }
    MoveTo(AimAtCell({0, 0}));
    Step(2);
    EXPECT_FALSE(Offered().front()->tipIsSelected->IsActive());
}

// Impatient clicks where "Take it" was would open land that nobody has chosen, or sell it for coins.
TEST_F(Chunks, ClicksThatComeWithTheOfferDecideNothing) {
    StartAtFirstShop(*this);
    SaveManager::ActiveProgressInputs()->SetUnlockedMetaProgress(IdList{"LandSlimming"});
    MetaProgressRuntime::Instance()->ReloadUnlockedIds();
    LevelManager::Instance()->SwitchState(LevelState::Combat);
    Step();
    LevelManager::Instance()->SwitchState(LevelState::OpenChunk);
    ASSERT_TRUE(RunUntil([&] { return Manager().IsInOpenPhase(); }));
    const Vector2 pixel = Aim(*Offered().front()).Pixel(World());
    for (int clicks = 0; clicks < 4; ++clicks) {
        Click(Aim::OnScreen(pixel));
        Click(Find("SkipOpenChunkButton"));
        Run(0.1);
        EXPECT_EQ(Manager().OpenedChunksCount(), 0) << clicks;
    }
    Run(0.5);
    Click(Aim::OnScreen(pixel));
    EXPECT_EQ(Manager().OpenedChunksCount(), 1);
    Click(Find("SkipOpenChunkButton"));
    EXPECT_EQ(Manager().OpenedChunksCount(), Manager().RequiredChunksToOpen());
}

// Down to the last lock, and with fewer left than are required.
TEST_F(Chunks, EveryPhaseEndsUntilTheBoardIsOpen) {
    StartAtFirstShop(*this);
    Manager().openPhaseDelay = Manager().endOpenPhaseDelay = 0.05f;
    int ended = 0;
    const Subscription counting = UnlockChunkManager::OnAllRequiredChunksOpened.Subscribe([&] { ++ended; });
    for (int phase = 1; !Manager().GetAllUnopenedChunk().empty(); ++phase) {
        ASSERT_LT(phase, 40);
        LevelManager::Instance()->SwitchState(LevelState::Combat);
        LevelManager::Instance()->SetRound(0);
        LevelManager::Instance()->SwitchState(LevelState::OpenChunk);
        ASSERT_TRUE(RunUntil([&] {
            if (!Offered().empty()) Random::Shared().Pick(Offered())->Open(true, true);
            return LevelManager::CurrentState() != LevelState::OpenChunk;
        }));
        ASSERT_EQ(ended, phase);
    }
}

TEST_F(Chunks, APhaseEndsWhenItsOfferIsGoneBeforeTheCountIsReached) {
    StartAtFirstShop(*this);
    LevelManager::Instance()->SwitchState(LevelState::OpenChunk);
    ASSERT_TRUE(RunUntil([&] { return Manager().IsInOpenPhase(); }));
    // As when one chunk covers several of the offered cells.
    while (Offered().size() > 1) Offered().front()->Open(false, false);
    Offered().front()->Open(true, true);
    EXPECT_TRUE(PhaseEnds());
}

TEST_F(Chunks, AnOpenBoardAsksForNothing) {
    StartOnOpenBoard(*this);
    LevelManager::Instance()->SwitchState(LevelState::OpenChunk);
    EXPECT_TRUE(RunUntil([&] {
        EXPECT_EQ(TryFind("ChunkInterface/Prompt"), nullptr);
        return LevelManager::CurrentState() != LevelState::OpenChunk;
    }));
}

// The princess's shovel opens land in a fight.
TEST_F(Chunks, LandOpenedInAFightCountsAtOnce) {
    StartAtFirstShop(*this);
    GrantSkill(*this, "S_Cotton");
    StartEmptyFight(*this);
    const auto weight = [] { return WeightManager::GetWeight(&DragonUnit().Object()); };
    const float before = weight();
    ASSERT_TRUE(
        Manager().TryOpenChunkAtGridPos(Board().WorldPosToGridPos(Manager().GetAllUnopenedChunk()[0]), true));
    EXPECT_GT(weight(), before);
}

TEST_F(Chunks, SavedLocksReplaceThoseOfTheBoard) {
    StartAtFirstShop(*this);
    std::vector<Vector2> saved = Manager().GetAllUnopenedChunk();
    saved.resize(10);
    Manager().TryOpenChunkAtGridPos(Board().WorldPosToGridPos(saved.front()), false);
    Manager().SyncChunk(saved);
    Step(2);

    EXPECT_TRUE(std::ranges::is_permutation(Manager().GetAllUnopenedChunk(), saved));
    EXPECT_EQ(std::ranges::count_if(Board().gridTiles, [](const auto& tile) { return !tile->IsUnlocked(); }),
              10);
}

TEST(ChunkOffer, FillsNotchesFirst) {
    UnlockChunkManager::Cells open, frontier;
    for (const Vector2Int cell : {Vector2Int{4, 3}, {5, 3}, {6, 3}, {4, 4}, {6, 4}}) open.Add(cell);
    for (const Vector2Int cell : {Vector2Int{3, 3}, {7, 4}, {5, 4}, {5, 2}}) frontier.Add(cell);
    const auto offer = UnlockChunkManager::SelectOptimalEdgePositions(frontier, open, {12, 8}, 1);
    EXPECT_EQ(offer.size(), 1u);
    EXPECT_TRUE(offer.Contains(Vector2Int{5, 4}));
}

}  // namespace
}  // namespace game
