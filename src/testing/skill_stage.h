#pragma once

#include "field/enemies/enemy_base.h"
#include "field/entities/gene_base.h"
#include "field/entities/player_controller.h"
#include "field/entities/tower_base.h"
#include "testing/game_driver.h"

#include <span>
#include <string>
#include <vector>

namespace game {

class BulletRuntime;
class SkillStage;

struct PlacedUnit {
    std::string id;
    Vector2Int cell{1, 1};
};

// One row of the table of skills. The same scene is played without the skill, at its first level, again after
// a won round, at its highest level in a continued run, and once more in the run after that; each time it
// gives one number.
struct SkillTrial {
    using Values = std::span<const float>;

    std::string id;
    // They stand on the board before the skill comes, and are saved with the run.
    std::vector<PlacedUnit> units = {};
    // It begins in the shop, and must not ask whether the skill is owned.
    double (*play)(SkillStage& stage) = nullptr;
    // From the outcome without the skill and the record's numbers at the level. When it is left out, the
    // outcome must only differ, and the highest level must go further than the first.
    double (*expected)(double without, Values values) = nullptr;
    // How far two outcomes may lie apart and still count as the same.
    double tolerance = 0.001;
    // Its levels change nothing that this scene shows.
    bool isFlat = false;
    // What it gives stays for the fights to come, so that the second one isn't like the first.
    bool growsForGood = false;
    // It gives its gift once, so a continued run gets nothing.
    bool isSpentWhenSaved = false;
};

// Adds rows to the table, at namespace scope in a test file.
struct SkillTrials {
    SkillTrials(std::initializer_list<SkillTrial> rows);
    static std::vector<SkillTrial>& All();
};

// An open board on which nothing happens by itself: no wave comes, the dragon and the princess hold their
// fire, and no tower hits critically. Units are named by their place in the row's list.
class SkillStage {
public:
    // Away from the dragon and from the corner in which the rows set their units.
    static constexpr Vector2 kAside{4, 2};
    // For outcomes in seconds, which are counted in frames.
    static constexpr double kFewFrames = 0.15;

    SkillStage(GameDriver& driver, std::span<const PlacedUnit> units) : game(driver), units_(units) {}

    GameDriver& game;

    FieldItem& Item(std::size_t index = 0) const;
    TowerBase& Tower(std::size_t index = 0) const;
    float Stat(EUnitProperty property = EUnitProperty::Atk, std::size_t index = 0) const;
    static PlayerController& Princess();
    static Vector2 PlaceOf(const Component& unit) { return unit.Transform().Position().XY(); }
    static void Boost(EntityWithData& unit, EUnitProperty property, float amount);
    // From all units.
    static void TakeBoostsBack(GameDriver& game);

    // ---- the round
    void Fight(bool isPrincessArmed = false);
    // A wave of one enemy, who is killed at once. It ends in the loot phase, with all coins arrived.
    void WinWave(bool isNight = false);
    // By the key.
    void Cast();
    void StandAt(Vector2 place);
    void Touch(std::size_t index = 0) { StandAt(PlaceOf(Item(index))); }
    // How many the purse gains by this, once they have arrived.
    std::int32_t CoinsFrom(FunctionRef<void()> act);

    // ---- enemies; they don't walk, don't attack, and have a million health
    EnemyBase& Dummy(Vector2 place);
    EnemyBase& DummyBeside(std::size_t index = 0, float distance = 2.5f);
    // Round the princess, each half a tile farther than the last. They can be pushed.
    std::vector<Ref<EnemyBase>> Spiral();
    static double Lost(const EnemyBase& dummy);
    // What the first blow takes; 0 when none comes.
    double FirstHitOn(const EnemyBase& dummy, double seconds = 3);
    static void Kill(EnemyBase& enemy);
    // A blow of this enemy.
    static void Strike(FieldItem& unit, EnemyBase& attacker, std::int32_t damage = 1);

    // ---- watching
    double SecondsWhile(FunctionRef<bool()> holds, double most = 15);
    // The greatest value that any bullet has in any frame of that time.
    double MostOfBullets(double seconds, FunctionRef<double(const BulletRuntime&)> value);

private:
    void Calm();

    std::span<const PlacedUnit> units_;
};

}  // namespace game
