#include "testing/play_units.h"

#include "engine/content/assets.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/gene_base.h"
#include "field/entities/player_controller.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "field/physics2d/light_body.h"
#include "player/weapon_base.h"
#include "run/waves/spawn_manager.h"
#include "testing/play_enemies.h"
#include "testing/play_grid.h"

namespace game {

TowerBase& PutTower(GameDriver& game, const std::string& id, Vector2Int cell, int quarterTurns) {
    return PutUnit(game, id, cell, quarterTurns).Get<TowerBase>();
}

GeneBase& PutGene(GameDriver& game, const std::string& id, Vector2Int cell, int quarterTurns) {
    return PutUnit(game, id, cell, quarterTurns).Get<GeneBase>();
}

void GivePrincess(GameDriver& game, const std::string& weaponId) {
    SceneObject& princess = PlayerController::MainPlayer()->Object();
    if (const auto* weapon = princess.TryGetBelow<WeaponBase>()) game.World().Destroy(weapon->Object());
    game.Step();
    if (!weaponId.empty())
        Instantiate(*Load<SceneObject>("Prefabs/Weapons/" + weaponId), princess).SetName(weaponId);
}

void StartQuietFight(GameDriver& game, const std::string& weaponId) {
    GivePrincess(game, weaponId);
    StartEmptyFight(game);
}

EnemyBase& PutDummy(GameDriver& game, Vector2 position, std::int32_t health) {
    EnemyBase& enemy = *Ref(SpawnManager::Instance()->SpawnEnemy("Common", {position.x, position.y, 0}));
    CheckThatItCanStandThere(enemy);
    enemy.FillHpTo(health);
    enemy.Rb()->SetBodyType(LightBodyType::Static);
    game.Step();
    return enemy;
}

WeaponBase& PrincessWeapon() {
    return *Ref(PlayerController::MainPlayer()->Object().TryGetBelow<WeaponBase>());
}

void Hurt(FieldItem& item, std::int32_t damage) {
    DamageInfo hit;
    hit.damage = damage;
    item.TakeDamage(hit);
}

}  // namespace game
