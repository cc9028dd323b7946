/*
 * Changes the player's weapons and the unit under inspection on behalf of the console. The weapon
 * functions switch weapons off and on, replace the held one with a tower weapon, or equip and
 * restore a skill through the WeaponManager. The inspection functions start from highlightedItem
 * and pass through one template that turns away units no longer in use, so callers get either a
 * usable item or null. The small item functions at the end take an amount that is already parsed
 * and skip those that would have no effect.
 */
#include "catalog/black_board/game_black_board.h"
#include "catalog/records/tower_data.h"
#include "core/logging/game_log.h"
#include "debug_console/console/console_lookups.h"
#include "debug_console/operations/operations.h"
#include "economy/storage_box_item.h"
#include "field/entities/tower_base.h"
#include "mechanics/genes/mana_resource_service.h"
#include "mechanics/weight/weight_manager.h"
#include "player/gameplay_player_controller.h"
#include "player/tower_weapon.h"
#include "player/weapon_manager.h"
#include "player/weapon_skill_data.h"
#include "player/weapon_skill_data_catalog.h"

namespace game::console {
namespace {

// The same path is written out in a warning of EquipPlayerTowerWeapon, so a change here needs one
// there too.
constexpr std::string_view PlayerTowerWeaponPrefabPath = "Prefabs/Weapons/TowerWeapon";
constexpr const char* PlayerTowerWeaponObjectName = "TowerWeapon";
constexpr Vector3 PlayerTowerWeaponLocalPosition{1.35f, 0, 0};

// Takes away the direct children that carry a WeaponBase and leaves the others alone. The loop
// runs from the last child to the first, so that a removal cannot shift the positions still to be
// visited.
void RemovePlayerWeaponChildren(SceneObject& player) {
    for (int i = player.ChildCount() - 1; i >= 0; --i) {
        SceneObject& child = player.Child(i);
        if (!child.TryGet<WeaponBase>()) continue;
        // Link effects are cleared while the weapon still exists and is active, before it is
        // switched off and destroyed.
        if (auto* linked = child.TryGet<TowerWeapon>()) linked->ClearLinkEffects();
        child.SetActive(false);
        player.World().Destroy(child);
    }
}

// Demands both a WeaponManager and a main player of the gameplay kind; with no player at all the
// cast gives null and is refused as well. The message is set before the throw, so the panel can
// show it whatever the caller does with the error.
WeaponManager& RequireGameplayWeaponManager(ConsoleState& state) {
    WeaponManager* weapons = WeaponManager::TryGetExisting();
    if (weapons && dynamic_cast<GameplayPlayerController*>(PlayerController::MainPlayer())) return *weapons;
    state.weaponSkillSpawnMessage = "请先进入 Gameplay 战斗场景。";
    ThrowInvalidOperation("请先进入 Gameplay 场景");
}

// Finds the wanted component on the highlighted object and returns it only if its unit state
// exists, is not disposed and has a current entity. Callers may therefore use UnitState() on the
// result without another null test.
template <class Item>
Item* TryGetInspected(const ConsoleState& state) {
    Item* item = state.highlightedItem ? state.highlightedItem->TryGet<Item>() : nullptr;
    const UnitState* unit = item ? item->UnitState() : nullptr;
    return unit && !unit->IsDisposed() && unit->HasCurrentEntity() ? item : nullptr;
}

}  // namespace

// Switching off covers each WeaponBase that the world search finds, whoever holds it, and
// remembers its object. Switching on wakes just those remembered.
void SetPlayerWeaponsEnabled(ConsoleState& state, bool isEnabled) {
    if (isEnabled) {
        // The exchange empties the list before the loop starts, so a second call to enable has
        // nothing left to do. References that no longer hold an object are passed over.
        for (const Ref<SceneObject>& weapon : std::exchange(state.deactivatedWeapons, {}))
            if (weapon) weapon->SetActive(true);
        return;
    }
    for (WeaponBase* weapon : World::Current().FindAll<WeaponBase>()) {
        state.deactivatedWeapons.emplace_back(weapon->Object());
        weapon->Object().SetActive(false);
    }
}

// Looks up the tower data, the player and the prefab with its component before it touches
// anything, so a failed lookup leaves the present weapon in the hand.
void EquipPlayerTowerWeapon(ConsoleState& state, const std::string& towerId) {
    if (towerId.empty())
        return GameLog::LogWarning("[DbgHelperVesk] TowerWeapon towerId 为空，无法替换公主武器");
    const Ref<TowerDataSO> tower = GameBlackBoard::Instance()->GetTowerData(towerId);
    if (!tower) return GameLog::LogWarning("[DbgHelperVesk] 未找到 Tower 数据: " + towerId);
    PlayerController* player = PlayerController::MainPlayer();
    if (!player) return GameLog::LogWarning("[DbgHelperVesk] 未找到 MainPlayer，无法替换公主武器");
    const Ref<SceneObject> original = Load<SceneObject>(PlayerTowerWeaponPrefabPath);
    if (!original)
        return GameLog::LogWarning("[DbgHelperVesk] 未找到 TowerWeapon prefab: Prefabs/Weapons/TowerWeapon");
    if (!original->TryGet<TowerWeapon>())
        return GameLog::LogWarning("[DbgHelperVesk] TowerWeapon prefab 缺少 TowerWeapon 组件");

    // From here on the old weapon is gone. The new one becomes a child of the player, which is
    // also how a later removal finds it.
    RemovePlayerWeaponChildren(player->Object());
    SceneObject& weapon = Instantiate(*original, player->Object());
    weapon.SetName(PlayerTowerWeaponObjectName);
    weapon.Transform().SetLocalPosition(PlayerTowerWeaponLocalPosition);
    weapon.Get<TowerWeapon>().SetTowerById(towerId);
    // Recorded last, once the weapon has been placed and given its tower.
    state.currentPlayerTowerWeaponId = towerId;
    GameLog::LogInfo("[DbgHelperVesk] 公主手持 TowerWeapon 已替换为: " + tower->Name + " - " + towerId);
}

// An empty id, meaning that the option gave nothing, ends the call quietly instead of reaching the
// warning in EquipPlayerTowerWeapon.
void EquipSelectedPlayerTowerWeapon(ConsoleState& state, int option) {
    const std::string id = state.options.playerTowerWeapons.Take(option);
    if (!id.empty()) EquipPlayerTowerWeapon(state, id);
}

void RemovePlayerWeapon(ConsoleState& state) {
    // Cleared before the player is looked up, so the state names no tower weapon even when there
    // is no player to take one from.
    state.currentPlayerTowerWeaponId.clear();
    PlayerController* player = PlayerController::MainPlayer();
    if (!player) return GameLog::LogWarning("[DbgHelperVesk] 未找到 MainPlayer，无法移除公主武器");
    RemovePlayerWeaponChildren(player->Object());
}

void EquipSelectedWeaponSkill(ConsoleState& state) {
    WeaponSkillDataSO* skill = WeaponSkillDataCatalog::GetSkillData(state.options.weaponSkills.SelectedId());
    // An unknown skill ends here without a word and leaves the last message standing. It also
    // keeps null from GetMaxLevel below.
    if (!skill) return;
    // The index counts from 0 and levels from 1. Index 2 means level 3, but level 2 if that is the
    // skill's maximum, and an index of -1 gives level 1.
    const int level = Clamp(state.weaponSkillLevelIndex + 1, 1, WeaponSkillProgression::GetMaxLevel(skill));
    const bool isEquipped = RequireGameplayWeaponManager(state).DebugEquipWeaponSkill(skill, level);
    state.weaponSkillSpawnMessage = isEquipped
                                        ? Format("已生成 {0} ({1}) Lv.{2}", skill->Name, skill->ID, level)
                                        : "生成失败：" + skill->ID + "，请查看 Console。";
    // Thrown after the message is written, so a failure appears both in the panel and wherever the
    // error is caught.
    if (!isEquipped) ThrowInvalidOperation("生成失败，请检查游戏日志");
}

void RestoreWeaponSkill(ConsoleState& state) {
    WeaponManager& weapons = RequireGameplayWeaponManager(state);
    // The level is refreshed before the inventory item is synchronised, so that the item follows
    // the restored level.
    weapons.RefreshWeaponSkillLevel();
    weapons.SyncWeaponSkillInventoryItem();
    state.weaponSkillSpawnMessage = "已按当前武器及永久解锁等级恢复。";
}

// ---- the inspected unit

FieldItem* GetInspectedItem(const ConsoleState& state) {
    return TryGetInspected<FieldItem>(state);
}

StorageBoxItem* GetInspectedStoredItem(const ConsoleState& state) {
    return TryGetInspected<StorageBoxItem>(state);
}

// A null item passes through the cast as null, so nothing selected and a selected item of another
// kind look the same to callers.
TowerBase* GetInspectedTower(const ConsoleState& state) {
    return dynamic_cast<TowerBase*>(GetInspectedItem(state));
}

// Sets one runtime bonus on the inspected tower. The tower and the number are checked first, so a
// refusal leaves the editor's fields as they were; after that the clamped choices and the number
// are written back to them.
void ModifyInspectedTower(ConsoleState& state, int propertyIndex, int bonusIndex, std::string_view value,
                          const std::string& keyPrefix) {
    // Indexed by the same position as TowerInspectorBonusOptions, so the two must keep the same
    // order and length.
    constexpr EPropertyBonusType kBonuses[] = {EPropertyBonusType::BaseValue, EPropertyBonusType::AddValue,
                                               EPropertyBonusType::Percent};
    TowerBase* tower = GetInspectedTower(state);
    if (!tower) ThrowInvalidOperation("未选中 Tower，请先在手机场景中拿起目标 Tower");
    const auto amount = TryParseInt(value);
    if (!amount) throw Error(ErrorKind::Format, "Tower 属性值必须是整数");
    state.towerInspectorPropertyComboIndex = ClampIndex(propertyIndex, TowerInspectorPropertyOptions.size());
    state.towerInspectorBonusComboIndex = ClampIndex(bonusIndex, TowerInspectorBonusOptions.size());
    state.towerBonusValueStr = ToText(*amount);
    const EUnitProperty property = kInspectedProperties[state.towerInspectorPropertyComboIndex];
    const EPropertyBonusType bonus = kBonuses[state.towerInspectorBonusComboIndex];
    // The key is made of the prefix, the property and the bonus type, without the amount. Entering
    // 5 and then 8 for the same pair therefore uses the same key twice.
    tower->UnitState()->SetRuntimeAttributeInput(property, bonus, static_cast<float>(*amount),
                                                 keyPrefix + EnumName(property) + "." + EnumName(bonus));
}

// An item without mana resources reads as 0, just like one whose mana is used up.
std::int32_t GetItemMana(const FieldItem& item) {
    return item.ManaResources() ? item.ManaResources()->GetMana(&item.Object()) : 0;
}

void AddItemInspectorArmor(FieldItem& item, std::int32_t amount) {
    if (amount != 0) item.AddArmor(amount);
}

// Zero and items without mana resources are skipped. A negative amount is passed on as it is.
void AddItemInspectorMana(FieldItem& item, std::int32_t amount) {
    if (amount != 0 && item.ManaResources()) item.ManaResources()->AddMana(&item.Object(), amount);
}

void AddItemInspectorWeight(FieldItem& item, std::int32_t amount) {
    if (amount != 0) WeightManager::AddBonusWeight(&item.Object(), static_cast<float>(amount));
}

// Unlike the armor, weight and mana functions, this one passes on positive amounts only: -5 does
// nothing here.
void RecoverItemInspectorHp(FieldItem& item, std::int32_t amount) {
    if (amount > 0) item.RecoverHp(amount);
}

}  // namespace game::console
