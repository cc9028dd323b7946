#pragma once

#include "debug_console/console/console_state.h"

namespace game {
class FieldItem;
class SkillDataSO;
class StorageBoxItem;
class TowerBase;
}  // namespace game

// What the developer can do to the game. An operation that lacks its manager does nothing or logs a warning,
// so each is safe in any scene; those that throw say so. `operation_table.h` gives them their ids.
namespace game::console {

// ---- enemies and waves (enemy_operations.cpp). A slot outside 0 to 2 is ignored.
bool IsDummyAlive(const ConsoleState& state, int slot);
// It follows the pointer until DropActiveDummy.
void ActivateDummy(ConsoleState& state, int slot);
void DropActiveDummy(ConsoleState& state);
void SetDummyLock(ConsoleState& state, int slot, bool isLocked);
void SetDummyType(ConsoleState& state, int slot, int option);
void KillDummy(ConsoleState& state, int slot);
void MoveActiveDummyToPointer(ConsoleState& state);
void SyncFixedDummyPositions(ConsoleState& state);
void SyncCommandFixedEnemyPositions(ConsoleState& state);

bool TryApplyTagToEnemy(EnemyBase* enemy, const std::string& tagId);
void ApplyTagToDummy(ConsoleState& state, int slot);
void ApplyTagToAllEnemies(ConsoleState& state);
void ReplaceNextWaveEnemyTag(ConsoleState& state);
void RefreshEnemyTagsAfterDebugTokenChange();
void SpawnFixedEnemyCircleWithTag(ConsoleState& state);
void KillAllEnemies(ConsoleState& state);
void FillAllEnemiesHpTo(std::int32_t health);
void SetAllEnemyHp(ConsoleState& state, std::int32_t health);
void ForceEndCombatPhase();

// ---- the run and its board (run_operations.cpp)
void RefreshAllData(ConsoleState& state);
void ApplySelectedGameMode(ConsoleState& state);
void ApplySelectedDifficulty(ConsoleState& state);
void OpenTeleportDifficultyPanel();
void LoadHistory(ConsoleState& state, int index);
// The tools outlive the scenes; what they hold of one of them doesn't.
void ForgetLastScene(ConsoleState& state);
void ApplyCameraZoomScale(const ConsoleState& state);
void ApplyTimeScale(const ConsoleState& state);
// Counted from 1.
void SkipWave(std::int32_t wave);
void QueryRuntimeCounts(ConsoleState& state);
// False, with the reason in the section's message.
bool ScheduleEvent(ConsoleState& state, std::int32_t wave);
// These two throw the reason of a refusal.
void ExportBuildCode(ConsoleState& state);
void ImportBuildCode(const std::string& code, bool importSkills);

void ClearAllObstacles(ConsoleState& state);
void ClearSelectedObstacle(ConsoleState& state);
void RespawnObstacles(ConsoleState& state, std::int32_t count);
// Into the empty hand, in the shop only.
void PickObstacleAtCamera(ConsoleState& state, int option);

// ---- gifts (grant_operations.cpp). Units arrive in the storage box, and are picked up from there.
void TrySpawnItemForPickup(const std::string& id, const std::string& itemType);
void SpawnSelectedTower(ConsoleState& state, int option);
void SpawnSelectedGene(ConsoleState& state, int option);
void TryDuplicateHeldItem();
int OpenAllFieldClassifiedSafes();
void TryGrantOfflineRecommendedGene(ConsoleState& state);
void TryGrantOnlineRecommendedGene();
bool TryGrantSkill(SkillDataSO* skill);
void TryGrantSkillById(const std::string& id);
void GrantSkillAt(ConsoleState& state, int option);
void GrantTokenAt(ConsoleState& state, int option);
void TryGrantAllPassiveSkills();
void ClearAllTokens();
enum class ChestOutcome { Shown, NoSkillData, NothingChosen, NoSelectionWindow };
ChestOutcome TrySpawnCustomSkillChest(ConsoleState& state);

// ---- the princess and the inspected unit (unit_operations.cpp)
void SetPlayerWeaponsEnabled(ConsoleState& state, bool isEnabled);
void EquipPlayerTowerWeapon(ConsoleState& state, const std::string& towerId);
void EquipSelectedPlayerTowerWeapon(ConsoleState& state, int option);
void RemovePlayerWeapon(ConsoleState& state);
// These two throw outside a run. Each leaves its outcome in the section's message first.
void EquipSelectedWeaponSkill(ConsoleState& state);
void RestoreWeaponSkill(ConsoleState& state);

inline constexpr EUnitProperty kInspectedProperties[] = {
    EUnitProperty::Atk,        EUnitProperty::AttackSpeed,  EUnitProperty::AttackRange,
    EUnitProperty::CriHitRate, EUnitProperty::CriHitDamage, EUnitProperty::Armor};
// The first is null for a stored item, the second for one on the field. Neither answers a unit that was sold
// or replaced in this frame: it is still in the scene, but has no values any more.
FieldItem* GetInspectedItem(const ConsoleState& state);
StorageBoxItem* GetInspectedStoredItem(const ConsoleState& state);
TowerBase* GetInspectedTower(const ConsoleState& state);
// Throws without a tower, or for a value that is no whole number. A second edit of the same property and
// kind of bonus under the same prefix replaces the first.
void ModifyInspectedTower(ConsoleState& state, int propertyIndex, int bonusIndex, std::string_view value,
                          const std::string& keyPrefix = "Debug.Vesk.");
std::int32_t GetItemMana(const FieldItem& item);
void AddItemInspectorArmor(FieldItem& item, std::int32_t amount);
void AddItemInspectorMana(FieldItem& item, std::int32_t amount);
void AddItemInspectorWeight(FieldItem& item, std::int32_t amount);
void RecoverItemInspectorHp(FieldItem& item, std::int32_t amount);

// ---- saved progress (progress_operations.cpp). A write that fails is a warning, and no success is logged.
void UnlockAllItems();
void ClearUnlockedItems();
void UnlockAllSkillBonds();
void ClearAllSkillBonds();
// The weapon skills, whose levels stand in the same lists, stay as they are.
void UnlockAllMetaProgress(bool atMaxLevel);
void ClearUnlockedMetaProgress();
void SetAllWeaponSkillsProgress(std::int32_t level);
void LockAllWeaponSkills();
// 1 unlocks and −1 locks.
void SetTeleportUnlocksForDebug(std::optional<std::int32_t> modes, std::optional<std::int32_t> scenes);
void SetDifficultyUnlockForDebug(const ConsoleState& state);
void UnlockAllEnemyHandbookEntries();
void LockAllEnemyHandbookEntries();
void UnlockAllObstacleHandbookEntries();
void LockAllObstacleHandbookEntries();
void UnlockAllCharacterWeapons();
void LockAllCharacterWeapons();
void UnlockAllCampAltars();
void RestoreUnlockedCampAltars();
void UnlockAllTokens();
void LockAllTokens();
// Throws when the save can't be written.
void SetAllSkins(bool areOwned);
void ReplaceMainSaveWithFullProgress(ConsoleState& state);

// ---- achievements and the camp (camp_operations.cpp); each takes what is selected in its list
void GrantAchievement(ConsoleState& state);
void ClearAchievement(ConsoleState& state);
void GrantAllAchievements(ConsoleState& state);
void ClearAllAchievements();
void DebugRescueAndSpawnCampNpc(ConsoleState& state);
void DebugDeleteCampNpc(ConsoleState& state);
void DebugDeleteAllCampNpcs(ConsoleState& state);
void DebugSpawnCampFood(ConsoleState& state);
void DebugAcquireCampFood(ConsoleState& state);

bool CanResetCampTutorials();
// These three throw the reason of a refusal, which is the section's message too.
void ResetCampTutorial(ConsoleState& state);
void RestartCampTutorial(ConsoleState& state);
void ResetAllCampTutorials(ConsoleState& state);

}  // namespace game::console
