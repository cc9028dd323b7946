#pragma once

#include "field/bullets/bullet_runtime.h"
#include "testing/skill_stage.h"

// The words in which the rows of the tables of skills and bonds are written. "The item" and "the tower" are
// the first unit of the row.
namespace game::skill_scenes {

using enum EUnitProperty;
using Stage = SkillStage;
using Values = SkillTrial::Values;

inline const std::vector<PlacedUnit> kGun{{"T_Pistol"}}, kWall{{"T_SapphireWall"}}, kGuard{{"T_StdSentry"}},
    kLaser{{"T_PhotonRifle"}};
// Out of everybody's reach.
inline constexpr Vector2 kFarOff{-4, 3};

// ---- expected outcomes, by the record's first number
double First(double without, Values values);
double PlusFirst(double without, Values values);
double GrownByFirst(double without, Values values);
double ShrunkByFirst(double without, Values values);
double GrownByPercent(double without, Values values);

// ---- setting up
void FightWithAttackOf100(Stage& s);
// Twenty more attacks a second, and no reloading.
void MakeRapid(Stage& s);
void GiveMana(Stage& s, std::int32_t amount);
// It is night while this is measured.
double AtNight(FunctionRef<double()> measure);
EnemyBase& WoundedDummy(Stage& s, Vector2 place, std::int32_t stacks);
EnemyBase& PoisonedDummy(Stage& s, Vector2 place, std::int32_t stacks);
EnemyBase& FrozenDummy(Stage& s, Vector2 place, float seconds = 5);
EnemyBase& PutSheep(Stage& s, Vector2 place);

// ---- measuring
double CountBullets(BulletKind kind);
double CountTrashCans(Stage& s);
double StoredItems();
double SpikesOf(const FieldItem& item);
double WeightOf(const FieldItem& item);
// What a shot of the tower with 100 damage takes.
double HitByShot(Stage& s, EnemyBase& enemy);

// ---- whole scenes
double ArmorInFight(Stage& s);
// Of 100 that the item had when the fight ended.
double ArmorKeptUntilNextShop(Stage& s);
double LifestealAfterCast(Stage& s);
// With 20 coins in the purse.
double HitOfCoinBomb(Stage& s);

}  // namespace game::skill_scenes
