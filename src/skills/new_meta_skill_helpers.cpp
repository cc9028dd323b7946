/*
 * Gathers the small queries and actions that skills share: lists of living units, tests on field
 * items, status effects and floating stat texts. The queries go through the managers and give an
 * empty or neutral answer when a manager does not exist. The unit lists are filtered copies, so a
 * caller can go through one while the game changes its own. The stat texts run through one helper
 * that adds name and sign to a number formatted beforehand.
 */
#include "skills/new_meta_skill_helpers.h"

#include "catalog/records/skill_attribute_value.h"
#include "combat/statuses/frozen_effect_service.h"
#include "combat/statuses/wound_runtime_service.h"
#include "core/language/localization_kit.h"
#include "engine/base/numbers.h"
#include "engine/registry/register.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/gene_base.h"
#include "field/entities/player_controller.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "mechanics/links/link_manager.h"
#include "mechanics/towers/guard_tower_rules.h"
#include "player/weapon_manager.h"
#include "run/loop/level_manager.h"
#include "run/waves/spawn_manager.h"
#include "skills/skill_manager.h"
#include "skills/skill_utils.h"

#include <algorithm>

namespace game {
namespace {

// Takes the list by value and filters that copy, so the manager's own list is not changed.
// Destroyed units are tested first, because IsDead needs an object.
template <class Unit>
std::vector<Ref<Unit>> Living(std::vector<Ref<Unit>> units) {
    std::erase_if(units, [](const Ref<Unit>& unit) { return !unit || unit->IsDead(); });
    return units;
}

// The magnitude comes without a sign, which is taken from delta: -5 with magnitude "5" shows the
// property's name followed by " -5". A change of about zero shows nothing.
void ShowStat(SceneObject* target, EUnitProperty property, float delta, const std::string& magnitude) {
    LinkManager* links = LinkManager::TryGetExisting();
    if (!target || !links || ApproximatelyZero(delta)) return;
    const std::string name = LocalizationKit::GetLocalizedText("FloatingText", EnumName(property));
    links->ShowAuxiliaryStatChange(target, name + (delta > 0 ? " +" : " -") + magnitude, delta > 0);
}

}  // namespace

// The fallback covers missing data and an index past the end. A value that is configured is
// returned even if it is 0.
float NewMetaSkillHelpers::GetValue(const SkillDataSO* data, std::int32_t stack, std::size_t index,
                                    float fallback) {
    if (!data || index >= data->SkillAttributeConfigs.size()) return fallback;
    return SkillAttributeValueAt(data->SkillAttributeConfigs[index], stack);
}

std::vector<std::string> NewMetaSkillHelpers::OwnedSkillIds() {
    std::vector<std::string> ids;
    if (const SkillManager* skills = SkillManager::TryGetExisting())
        for (const auto& skill : skills->GetAllSkills()) ids.push_back(skill->SkillData()->ID);
    return ids;
}

bool NewMetaSkillHelpers::IsInCombat() {
    return LevelManager::CurrentState() == LevelState::Combat;
}

float NewMetaSkillHelpers::Now() {
    return static_cast<float>(World::Current().Clock().Time());
}

// The registered main player comes first. The search by tag is the second choice and may also give
// null.
PlayerController* NewMetaSkillHelpers::MainPlayer() {
    if (PlayerController* player = PlayerController::MainPlayer()) return player;
    const SceneObject* tagged = World::Current().FindByTag("Player");
    return tagged ? tagged->TryGet<PlayerController>() : nullptr;
}

bool NewMetaSkillHelpers::IsCarriedWeaponSkill(std::string_view skillId) {
    const WeaponManager* weapons = WeaponManager::TryGetExisting();
    return weapons && weapons->ActiveWeaponSkillId() == skillId;
}

ICheckpointSkillProgress* NewMetaSkillHelpers::CarriedWeaponJack() {
    const WeaponManager* weapons = WeaponManager::TryGetExisting();
    return weapons ? weapons->ActiveJackProgress() : nullptr;
}

// Includes towers in the basement; FieldItems is the list that leaves those out.
std::vector<Ref<TowerBase>> NewMetaSkillHelpers::LivingTowers() {
    SpawnManager* spawns = SpawnManager::TryGetExisting();
    return spawns ? Living(spawns->TowerList()) : std::vector<Ref<TowerBase>>();
}

std::vector<Ref<GeneBase>> NewMetaSkillHelpers::LivingGenes() {
    SpawnManager* spawns = SpawnManager::TryGetExisting();
    return spawns ? Living(spawns->GeneList()) : std::vector<Ref<GeneBase>>();
}

std::vector<Ref<EnemyBase>> NewMetaSkillHelpers::LivingEnemies() {
    const SpawnManager* spawns = SpawnManager::TryGetExisting();
    return spawns ? Living(spawns->EnemyList()) : std::vector<Ref<EnemyBase>>();
}

// Towers come first, then genes, each in the order of its list. The basement check is made on the
// joined list, so it holds for both kinds.
std::vector<Ref<FieldItem>> NewMetaSkillHelpers::FieldItems() {
    std::vector<Ref<FieldItem>> items;
    for (const Ref<TowerBase>& tower : LivingTowers()) items.emplace_back(tower);
    for (const Ref<GeneBase>& gene : LivingGenes()) items.emplace_back(gene);
    std::erase_if(items, [](const Ref<FieldItem>& item) { return !IsOnField(item.Get()); });
    return items;
}

bool NewMetaSkillHelpers::IsBasement(const FieldItem* item) {
    return item && item->gridUnit && item->gridUnit->UnitType() == GridUnitType::Basement;
}

// A living item without a grid unit is not on the field, and neither is the basement, although it
// has one.
bool NewMetaSkillHelpers::IsOnField(const FieldItem* item) {
    return item && !item->IsDead() && item->gridUnit && !IsBasement(item);
}

// Walls are excluded separately from the test for attackable towers.
bool NewMetaSkillHelpers::CanBuffWeapon(const TowerBase* tower) {
    return SkillUtils::IsAttackableTower(tower) && !SkillUtils::IsWallTower(tower);
}

bool NewMetaSkillHelpers::IsGuardTower(const TowerBase* tower) {
    return tower && GuardTowerRules::IsGuardFamilyTowerId(tower->ContentId());
}

// Counts all living guard towers without asking IsOnField.
std::int32_t NewMetaSkillHelpers::CountGuardTowers() {
    return static_cast<std::int32_t>(std::ranges::count_if(
        LivingTowers(), [](const Ref<TowerBase>& tower) { return IsGuardTower(tower.Get()); }));
}

void NewMetaSkillHelpers::AddArmorToAllFieldItems(std::int32_t amount) {
    if (amount < 1) return;
    // The list was made before the loop, so each item is tested again in case an earlier one's
    // armor had side effects.
    for (const Ref<FieldItem>& item : FieldItems())
        if (item && !item->IsDead()) item->AddArmor(amount);
}

// True only if the service accepted the call and also reported the freeze as applied. An enemy
// without frozen effects gives false.
bool NewMetaSkillHelpers::Freeze(EnemyBase& enemy, SceneObject* source, float seconds, float massFactor) {
    bool applied = false;
    return enemy.FrozenEffects() &&
           enemy.FrozenEffects()->TryApply(&enemy, nullptr, source, seconds, massFactor, false, applied) &&
           applied;
}

// Unlike Freeze, this does not tell the caller whether the wound took hold.
void NewMetaSkillHelpers::Wound(EnemyBase& enemy, SceneObject* source, std::int32_t stacks) {
    bool applied = false;
    if (enemy.Wounds()) enemy.Wounds()->TryApplyWound(&enemy, nullptr, source, stacks, applied);
}

// The delta is already in percent: 12.5 shows as "12.5%", not as 1250.
void NewMetaSkillHelpers::ShowPercentStat(TowerBase* tower, EUnitProperty property, float deltaPercent) {
    if (tower) ShowStat(&tower->Object(), property, deltaPercent, FormatValue(std::abs(deltaPercent)) + "%");
}

void NewMetaSkillHelpers::ShowFlatStat(SceneObject* target, EUnitProperty property, float delta) {
    const float size = std::abs(delta);
    // Attack speed changes in small steps, and 0.04 would be rounded to 0 with one decimal. The
    // critical hit rate gets a percent sign but is not multiplied by 100.
    const std::string number =
        property == EUnitProperty::AttackSpeed ? FormatValueWithTwoDecimals(size) : FormatValue(size);
    ShowStat(target, property, delta, property == EUnitProperty::CriHitRate ? number + "%" : number);
}

// Rounds to tenths, with ties going to the even digit: 0.25 becomes 2.5 tenths and then 0.2, while
// 0.75 becomes 0.8. The format drops a zero after the point.
std::string NewMetaSkillHelpers::FormatValue(float value) {
    return FormatNumber(RoundHalfToEven(value * 10) / 10, "0.#");
}

// The same in hundredths: 0.125 gives 0.12 and 0.375 gives 0.38.
std::string NewMetaSkillHelpers::FormatValueWithTwoDecimals(float value) {
    return FormatNumber(RoundHalfToEven(value * 100) / 100, "0.##");
}

}  // namespace game
