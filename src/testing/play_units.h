#pragma once

#include "testing/game_driver.h"

#include <string>

// Short ways to a fight in which a test decides who takes part.
namespace game {

class EnemyBase;
class FieldItem;
class GeneBase;
class TowerBase;
class WeaponBase;

TowerBase& PutTower(GameDriver& game, const std::string& id, Vector2Int cell, int quarterTurns = 0);
GeneBase& PutGene(GameDriver& game, const std::string& id, Vector2Int cell, int quarterTurns = 0);
// In place of her weapon; an empty id leaves her without one.
void GivePrincess(GameDriver& game, const std::string& weaponId);
// From the shop into a fight whose wave never comes. The princess has no weapon, unless one is named.
void StartQuietFight(GameDriver& game, const std::string& weaponId = {});
// An enemy that stays where it is put.
EnemyBase& PutDummy(GameDriver& game, Vector2 position, std::int32_t health = 1'000'000);
WeaponBase& PrincessWeapon();
void Hurt(FieldItem& item, std::int32_t damage);

}  // namespace game
