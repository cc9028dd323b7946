/*
 * Puts a wall on an open board, lets an enemy hack at it, and records as text what the enemy
 * suffers in return. AnswerOf plays that scene once for one wall and one rotation, and the test
 * compares the texts of the four rotations.
 */
#include "combat/statuses/wound_runtime_service.h"
#include "field/enemies/movement/enemy_movement_controller.h"
#include "field/grid/grid_map_manager.h"
#include "testing/family_trial.h"
#include "testing/play_mechanisms.h"
#include "testing/play_units.h"

namespace game {
namespace {

class Walls : public MechanismFixture {
protected:
    // What a wall does to an enemy who comes from the right and hacks at it, after so many quarter turns.
    std::string AnswerOf(const std::string& id, int turns) {
        const UnwatchedTime wait(*this);
        constexpr Vector2Int kRight{10, 3};
        ClearField();
        StartOnOpenBoard(*this);
        const Vector2Int size = Footprint(id, turns);
        // A footprint of 3 by 3 goes to {8, 2}: its last column is then 10 and its middle row 3,
        // so the enemy meets the wall at the same cell after each turn.
        TowerBase& wall = PutTower(*this, id, {kRight.x + 1 - size.x, kRight.y - (size.y - 1) / 2}, turns);
        Fight();
        wall.SetMaxHp(kDummyHealth);
        wall.SetHp(kDummyHealth);
        const Vector2 middle = Board().GridPosToWorldPos(kRight);
        EnemyBase& enemy = PutEnemy(*this, "Common", middle + Vector2{1.2f, 0});
        enemy.FillHpTo(kDummyHealth);
        // Either sign shows that the fight has reached the wall: lost health, or armor gained.
        EXPECT_TRUE(RunUntil([&] { return wall.Hp() < kDummyHealth || wall.Armor() > 0; }, 8)) << id;
        bool isFrozen = false, isWounded = false;
        // Freezing and wounds may pass, so they are sampled after each step of 0.1 and remembered.
        for (int blink = 0; blink < 50; ++blink) {
            Run(0.1);
            isFrozen |= enemy.MovementController()->IsFrozen();
            isWounded |= Services().Wounds()->GetWoundStack(&enemy) > 0;
        }
        return Format("{0}{1}{2}", HealthLost(enemy) > 0 ? "hurts " : "", isFrozen ? "freezes " : "",
                      isWounded ? "wounds" : "");
    }

private:
    // The size depends on the rotation, so a trial tower is placed, measured and removed again
    // before the real one is put down.
    Vector2Int Footprint(const std::string& id, int turns) {
        const GridUnit& unit = *PutTower(*this, id, {0, 0}, turns).gridUnit;
        const Vector2Int size{unit.CellsGroup()->Width(), unit.CellsGroup()->Height()};
        Remove(unit.Get<TowerBase>());
        return size;
    }
};

// One quarter turn sets the answer that the other three must match.
TEST_F(Walls, AnswerWhoStrikesThemOnEachSide) {
    const auto trial = [&](const std::string& id) {
        std::string faults;
        const std::string first = AnswerOf(id, 1);
        for (const int turns : {0, 2, 3})
            if (const std::string answer = AnswerOf(id, turns); answer != first)
                faults += Format("after {0} turns it '{1}' and not '{2}'. ", turns, answer, first);
        return faults;
    };
    EXPECT_EQ(
        FaultsAmong(SomeOf(MembersOf(Family::Walls), 3, {"T_IceWall_Extend", "T_PoisonWall_Extend"}), trial),
        "");
}

}  // namespace
}  // namespace game
