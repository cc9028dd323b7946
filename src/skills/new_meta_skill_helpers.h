#pragma once

#include "core/prelude.h"
#include "core/vocabulary/unit_property.h"
#include "engine/base/ref.h"

#include <string>
#include <vector>

namespace engine {
class SceneObject;
}

namespace game {

class EnemyBase;
class FieldItem;
class GeneBase;
class ICheckpointSkillProgress;
class PlayerController;
class SkillDataSO;
class TowerBase;

// The small operations that skills share.
class NewMetaSkillHelpers {
public:
    // The record's number at this place for this level; the fallback when it has none there.
    static float GetValue(const SkillDataSO* data, std::int32_t stack, std::size_t index, float fallback);
    static std::vector<std::string> OwnedSkillIds();
    static bool IsInCombat();
    // Seconds of game time.
    static float Now();

    // ---- the princess
    static PlayerController* MainPlayer();
    // Whether the weapon that she carries has this skill of its own.
    static bool IsCarriedWeaponSkill(std::string_view skillId);
    // The moves of her weapon's jack, when that is its skill.
    static ICheckpointSkillProgress* CarriedWeaponJack();

    // ---- the field. The lists are copies that hold only the living, so that a skill may kill while it walks
    // them; they are empty outside a run.
    static std::vector<Ref<TowerBase>> LivingTowers();
    static std::vector<Ref<GeneBase>> LivingGenes();
    static std::vector<Ref<EnemyBase>> LivingEnemies();
    // Towers, then genes, without the dragon.
    static std::vector<Ref<FieldItem>> FieldItems();
    static bool IsBasement(const FieldItem* item);
    // It lives, stands on the grid, and is not the dragon.
    static bool IsOnField(const FieldItem* item);
    // A tower that attacks and is no wall.
    static bool CanBuffWeapon(const TowerBase* tower);
    static bool IsGuardTower(const TowerBase* tower);
    static std::int32_t CountGuardTowers();
    static void AddArmorToAllFieldItems(std::int32_t amount);
    // False when the enemy resists. A freeze that is running is not lengthened.
    static bool Freeze(EnemyBase& enemy, SceneObject* source, float seconds, float massFactor);
    static void Wound(EnemyBase& enemy, SceneObject* source, std::int32_t stacks);

    // ---- texts that rise over a unit whose value has changed; nothing for no change
    static void ShowPercentStat(TowerBase* tower, EUnitProperty property, float deltaPercent);
    static void ShowFlatStat(SceneObject* target, EUnitProperty property, float delta);
    // At most one decimal, and at most two.
    static std::string FormatValue(float value);
    static std::string FormatValueWithTwoDecimals(float value);
};

}  // namespace game
