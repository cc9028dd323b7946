// Who is stopped by whom, found out by walking into each other.
#include "catalog/records/enemy_data.h"
#include "engine/time/frame_clock.h"
#include "field/enemies/enemy_base.h"
#include "field/enemies/movement/enemy_movement_controller.h"
#include "field/entities/player_controller.h"
#include "field/entities/tower_attack_solver_bullet.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit.h"
#include "field/physics2d/light_collider.h"
#include "testing/family_trial.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"
#include "testing/play_skills.h"
#include "testing/play_units.h"

namespace game {
namespace {

// The helpers find out by trial whether a body coming from the left reaches a place. They compare
// only x, and each clears up after itself so that several can run on one board.
class WhoTouchesWhom : public PlayFixture {
protected:
    static PlayerController& Her() { return *PlayerController::MainPlayer(); }
    static Vector2 PlaceOf(const Component& thing) { return thing.Transform().Position().XY(); }
    static float RadiusOf(const Component& body) { return body.Get<LightCircleCollider2D>().WorldRadius(); }

    // Units without a TowerBase or an attack solver are left as they are, so this may be called on
    // whatever PutUnit returns.
    static void HoldFire(const GridUnit& unit) {
        const auto* tower = unit.TryGet<TowerBase>();
        if (tower && tower->attackSolver) tower->attackSolver->SuppressAutomaticAttacks();
    }
    // By a key, from the left. True when she gets as far as the middle of what lies there.
    bool SheWalksOnto(Vector2 place) {
        constexpr double kSecondsWithARoot = 2;
        // She starts 1.2 to the left and has two seconds to bring her x level with the place.
        Her().TeleportTo(place - Vector2{1.2f, 0});
        Step();
        HoldKey('d');
        const bool isThere = RunUntil([&] { return Her().BodyPosition().x >= place.x; }, kSecondsWithARoot);
        // Released whether or not she arrived, or she would keep walking during the next trial.
        ReleaseKey('d');
        return isThere;
    }
    // The same for an enemy who is pushed there.
    bool EnemyIsPushedOnto(Vector2 place, const char* trait = nullptr) {
        constexpr float kSpeed = 4;
        // Sends her off first, since after SheWalksOnto she may be standing on the very place and
        // would block the enemy herself.
        Her().TeleportTo({-9, 0});
        const Ref<EnemyBase> enemy = &PutEnemy(*this, "Common", place - Vector2{1.2f, 0});
        // Enough health that nothing it meets on the way ends the trial early.
        enemy->FillHpTo(1'000'000);
        if (trait) GiveTrait(*enemy, trait);
        enemy->MovementController()->ApplyPush({1, 0}, kSpeed, 1);
        // If the push kept its speed of 4, the 1.2 would take 0.3 seconds, so 0.8 leaves room for
        // slowing down. An enemy that hasn't arrived by then counts as stopped.
        const bool isThere = RunUntil([&] { return PlaceOf(*enemy).x >= place.x; }, 0.8);
        // Taken off the board so that it doesn't stand in the way of the next one.
        enemy->Recycle();
        return isThere;
    }
    // Names all who get there.
    std::string WhoGetsOnto(Vector2 place) {
        // The order and the space after each name are part of the answer, because the table below
        // compares whole strings. Nobody getting there gives an empty one.
        std::string who;
        if (SheWalksOnto(place)) who += "princess ";
        if (EnemyIsPushedOnto(place)) who += "enemy ";
        if (EnemyIsPushedOnto(place, "GE_ET_Fly")) who += "winged enemy ";
        return who;
    }
};

TEST_F(WhoTouchesWhom, SheAndAnEnemyOfEachKindPushEachOther) {
    // Gives the distance that the enemy moved along x: above zero when she pushed it to the right,
    // below zero when it came on to the left. Each call starts a new board, so the runs with and
    // without the powder begin alike.
    const auto shovedBy = [&](const std::string& id, bool hasPowder) {
        StartOnOpenBoard(*this);
        if (hasPowder) GrantSkill(*this, "S_ProteinPowder");
        StartQuietFight(*this);
        // She stands between it and the dragon.
        Her().TeleportTo({3, 0});
        const Ref<EnemyBase> enemy = &PutEnemy(*this, id, {4.2f, 0});
        enemy->FillHpTo(1'000'000);
        Step();
        // The distance between the centres at which the two circles just touch.
        const float touch = RadiusOf(Her()) + RadiusOf(*enemy), start = PlaceOf(*enemy).x;
        float nearest = touch;
        HoldKey('d');
        for (int frame = 0; frame < 42; ++frame) {
            Step();
            // Kept over all the frames, because the last one alone wouldn't show that she had
            // passed through in between.
            nearest = std::min(nearest, Distance(Her().BodyPosition(), PlaceOf(*enemy)));
        }
        ReleaseKey('d');
        // An overlap of up to 0.1 is allowed; anything deeper means that the bodies didn't hold
        // each other off.
        EXPECT_GT(nearest, touch - 0.1f) << id << ": she walks through it";
        return PlaceOf(*enemy).x - start;
    };
    const auto trial = [&](const std::string& id) -> std::string {
        const float plain = shovedBy(id, false), strong = shovedBy(id, true);
        // An empty answer means no fault. A plain push of 0.5 and a strong one of 0.8 pass; 0.1 is
        // too little to count as a push, and 0.5 both times shows that the powder did nothing.
        if (plain < 0.2f) return Format("isn't pushed ({0})", plain);
        return strong > plain ? "" : Format("is pushed by {0}, with Protein Powder by {1}", plain, strong);
    };
    EXPECT_EQ(FaultsAmong(SomeOf(MembersOf(Family::Enemies), 4, {"B_ShieldHero"}), trial), "");
}

// Nobody can hurt her, so she may stand in somebody's way, but must not hold him up for ever.
TEST_F(WhoTouchesWhom, WhoLeansOnThePrincessSoonWalksRoundHer) {
    for (const char* id : {"Common", "Knight", "B_ShieldHero"}) {
        // Indexed by isInTheWay: first the time with a clear path, then the time with her standing
        // in it.
        double seconds[2];
        for (const bool isInTheWay : {false, true}) {
            StartOnOpenBoard(*this);
            GrantSkill(*this, "S_ProteinPowder");
            StartQuietFight(*this);
            // The enemy walks from 4.5 to 2.3. At 3 she is between the two, and at -3 she is well
            // beyond the finish.
            Her().TeleportTo(isInTheWay ? Vector2{3, 0} : Vector2{-3, 0});
            const EnemyBase& enemy = PutEnemy(*this, id, {4.5f, 0});
            const double start = World().Clock().Time();
            EXPECT_TRUE(RunUntil([&] { return PlaceOf(enemy).x < 2.3f; }, 20)) << id;
            seconds[isInTheWay] = World().Clock().Time() - start;
        }
        // Measured against the same enemy's free walk, so slow and fast kinds are judged alike:
        // one that needs 3 seconds alone must need less than 5 with her in the way.
        EXPECT_LT(seconds[1], seconds[0] + 2) << id;
    }
}

// The doll lies at her feet, so only enemies are stopped by it.
// In a dead end she would otherwise be shut in by her own can.
TEST_F(WhoTouchesWhom, ADroppedTrashCanAndTheDecoyDollStopOnlyEnemies) {
    for (const auto& [skill, name] :
         {std::pair{"S_TrashCan", "TrashBin(Clone)"}, {"S_DecoyDoll", "Skill_DecoyDoll_Runtime"}}) {
        StartOnOpenBoard(*this);
        GrantSkill(*this, skill);
        StartQuietFight(*this);
        Her().TeleportTo({-4, 2.5f});
        PressKey(key::kSpace);
        Run(0.5);
        // Read from the object itself, so the test needn't know where the skill puts it.
        const Vector2 place = Find(name).Transform().Position().XY();
        EXPECT_TRUE(SheWalksOnto(place)) << skill;
        EXPECT_FALSE(EnemyIsPushedOnto(place)) << skill;
    }
}

TEST_F(WhoTouchesWhom, WhatStandsOnTheBoardStopsAllWhoWalkButTrapsAndTheMoneyTree) {
    // The ids to try, and the exact answer that WhoGetsOnto must give for each of them.
    struct Row {
        std::vector<std::string> ids;
        std::string passing;
    };
    const std::vector<std::string> traps = MembersOf(Family::Traps), tree{"P_MoneyTree"};
    std::vector<std::string> solid = SomeOf(MembersOf(Family::Obstacles), 5);
    for (const Family family : {Family::Guns, Family::Walls, Family::Charms, Family::Guards})
        std::ranges::copy(SomeOf(MembersOf(family), 3), std::back_inserter(solid));
    // The samples may have picked the money tree, which has a row of its own with another answer.
    std::erase(solid, tree.front());

    // Six at a time, with room for the largest.
    constexpr Vector2Int kSpots[] = {{1, 0}, {1, 3}, {1, 6}, {8, 0}, {8, 3}, {8, 6}};
    const std::vector<std::string> obstacles = MembersOf(Family::Obstacles);
    // Gathered over all the boards and compared once, so that a single run names everything that
    // is passed by the wrong ones.
    std::string faults;
    for (const Row& row : {Row{solid, "winged enemy "}, Row{traps, "princess enemy winged enemy "},
                           Row{tree, "princess winged enemy "}})
        for (std::size_t first = 0; first < row.ids.size(); first += std::size(kSpots)) {
            // The last board may be partly empty: of 8 ids, the first takes 6 and the second 2.
            const std::size_t count = std::min(std::size(kSpots), row.ids.size() - first);
            StartOnOpenBoard(*this);
            for (std::size_t i = 0; i < count; ++i) {
                const std::string& id = row.ids[first + i];
                if (std::ranges::count(obstacles, id) > 0)
                    PutObstacle(*this, id, kSpots[i]);
                else
                    HoldFire(PutUnit(*this, id, kSpots[i]));
            }
            std::vector<Vector2> places;
            // A footprint may leave its first cell empty, so this goes along x to the first cell
            // that holds a unit. The loop ends when places has grown by one, which needs something
            // to have been put down at that spot.
            for (std::size_t i = 0; i < count; ++i)
                for (Vector2Int cell = kSpots[i]; places.size() == i; ++cell.x)
                    if (UnitOnCell(cell)) places.push_back(Board().GridPosToWorldPos(cell));
            StartQuietFight(*this);
            for (std::size_t i = 0; i < count; ++i)
                if (const std::string who = WhoGetsOnto(places[i]); who != row.passing)
                    faults += Format("{0}: passed by {1}\n", row.ids[first + i], who);
        }
    EXPECT_EQ(faults, "");
}

}  // namespace
}  // namespace game
