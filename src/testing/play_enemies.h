#pragma once

#include "catalog/damage/damage_info.h"
#include "run/waves/enemy_spawn_data.h"
#include "testing/game_driver.h"

#include <string_view>
#include <vector>

// Short ways to the enemies that a test wants.
namespace game {

class EnemyBase;

// From the shop: a fight with these points in place of the round's own.
void StartWaveOf(GameDriver& game, std::vector<EnemySpawnDataPerPoint> points);
// From the shop: a fight in which nobody comes and which doesn't end.
void StartEmptyFight(GameDriver& game);
// Takes the princess off the field and the dragon's breath away, so that only the test hurts enemies.
void CeaseFire(GameDriver& game);

// It doesn't count for the wave. The dragon stands at the origin.
EnemyBase& PutEnemy(GameDriver& game, std::string_view id, Vector2 position);
// Throws when it stands inside a unit, nearer than any enemy can walk. A rule that works only there never
// works in play; PutEnemy and all that make dummies ask this.
void CheckThatItCanStandThere(EnemyBase& enemy);
// The first place on this way where a common enemy can stand. From the middle of a unit it leads to where one
// leans on it; a trap can be stood on.
Vector2 NearestPlaceToStand(const GameDriver& game, Vector2 from, Vector2 direction);
// With the values of the trait's table row.
void GiveTrait(EnemyBase& enemy, const std::string& traitId);
// Answers how much health it lost.
std::int64_t HitEnemy(EnemyBase& enemy, DamageInfo hit);
std::int64_t HitEnemy(EnemyBase& enemy, std::int32_t damage, DamageType type = DamageType::Normal);
// The living ones of a kind, or all of them.
std::vector<EnemyBase*> EnemiesOnField(std::string_view id = {});

}  // namespace game
