/*
 * Console operations that grant or strip permanent progress in bulk: items, bonds, talents, weapon
 * skills, weapons, altars, tokens, skins, handbook entries and difficulty tiers. Most of them
 * check that a save is active, build the complete new list, store it in memory and ask for it to
 * be written, then refresh the live managers and open panels before logging the outcome. Items and
 * bonds share one list and pass through ReplaceItems, while talents and weapon skills share three
 * lists and pass through ReplaceUpgrades. The other kinds hand their changes to their own state
 * classes or to SaveManager. A failed write of a list is logged as a warning and is not rolled
 * back, so the refreshes run either way.
 */
#include "camp/altars/weapon_stand.h"
#include "catalog/records/enemy_data.h"
#include "catalog/records/enemy_tag.h"
#include "catalog/records/obstacle_data.h"
#include "core/logging/game_log.h"
#include "debug_console/console/console_lookups.h"
#include "debug_console/operations/debug_full_progress_save_data.h"
#include "debug_console/operations/operations.h"
#include "economy/combination_manager.h"
#include "economy/shop_item_pool.h"
#include "meta/character_weapon_unlock_state.h"
#include "meta/enemy_handbook_progress.h"
#include "meta/meta_progress_runtime.h"
#include "meta/skin_selection_save_service.h"
#include "meta/token_unlock_state.h"
#include "meta/unlocks/collection_unlock_panel.h"
#include "meta/unlocks/meta_progress_panel.h"
#include "meta/unlocks/unlocker_item_list.h"
#include "meta/unlocks/weapon_skill_unlocker_panel.h"
#include "player/weapon_manager.h"
#include "player/weapon_skill_data.h"
#include "player/weapon_skill_data_catalog.h"
#include "run/difficulty/difficulty_profile.h"
#include "run/setup/teleport_panel.h"
#include "save/format/save_file_policy.h"
#include "save/save_manager.h"
#include "skills/skill_manager.h"
#include "ui/handbook/handbook_script.h"

namespace game::console {
namespace {

using Field = MainProgressField;
using Levels = std::vector<MetaProgressLevelSaveEntry>;
using Collection = CollectionUnlockPanel::CollectionMode;

// The console's windows lie over the game's, so an open one must show the change at once.
template <class Window>
void RefreshAll() {
    for (Window* window : World::Current().FindAll<Window>(true)) window->RefreshUnlockStatesFromSave();
}

// Weapons and tokens are shown by the same panel class, so the mode picks out the panels whose
// collection has just changed.
void RefreshCollectionUnlockPanels(Collection mode) {
    for (auto* panel : World::Current().FindAll<CollectionUnlockPanel>(true))
        if (panel->Mode() == mode) panel->RefreshUnlockStatesFromSave();
}

// The handbook caches what it shows, so callers run this after EnemyHandbookProgress has changed;
// run earlier, it could pick up the old state.
void RefreshEnemyHandbook() {
    if (auto* handbook = InScene<HandbookScript>(true)) handbook->InvalidateCache(true);
}

void RefreshUnlockerItemLists() {
    RefreshAll<UnlockerItemList>();
}

void RefreshSkillBondRuntimeState() {
    if (auto* skills = SkillManager::TryGetExisting()) skills->RefreshSkillBondState();
}

// The runtime reloads its ids before the panels refresh, so both follow the lists ReplaceUpgrades
// has just stored.
void RefreshMetaProgressPanels() {
    if (auto* runtime = MetaProgressRuntime::TryGetExisting()) runtime->ReloadUnlockedIds();
    RefreshAll<MetaProgressPanel>();
}

// Weapon skills sit in the same unlocked list as talents, so the runtime is reloaded here too; the
// weapon manager then updates its skill level before the panels refresh.
void RefreshWeaponSkillProgressState() {
    if (auto* runtime = MetaProgressRuntime::TryGetExisting()) runtime->ReloadUnlockedIds();
    if (auto* weapons = WeaponManager::TryGetExisting()) weapons->RefreshWeaponSkillLevel();
    RefreshAll<WeaponSkillUnlockerPanel>();
}

// Guard for the operations that touch the active save: once it returns true they use
// SaveManager::Instance() and the active inputs without further checks, so it has to come first.
bool HasSave(std::string_view warning) {
    if (SaveManager::ActiveMainProgress()) return true;
    GameLog::LogWarning(warning);
    return false;
}

// A change stays in memory whether it could be written or not.
constexpr std::string_view kItemsNotWritten = "[DbgHelperVesk] 已解锁物品已写入内存，但保存 mainsave 失败",
                           kWeaponsNotWritten = "[DbgHelperVesk] 武器已写入内存，但保存 mainsave 失败",
                           kWeaponSkillsNotWritten =
                               "[DbgHelperVesk] 武器专属技能已写入内存，但保存 mainsave 失败";

void ReportWrite(bool isWritten, std::string_view failure, std::string_view success) {
    isWritten ? GameLog::LogInfo(success) : GameLog::LogWarning(failure);
}

// Returns a copy, so callers can add or erase ids freely; the active list changes only when
// ReplaceItems stores the result.
IdList ActiveItems() {
    return CopyOf(SaveManager::ActiveProgressInputs()->UnlockedItems());
}

// Answers how many were new.
std::size_t AppendMissing(IdList& list, const IdList& ids) {
    const std::size_t before = list.size();
    // Each id is tested against the growing list, so a duplicate within ids is added once. With
    // list {a, b} and ids {b, c, c} the list becomes {a, b, c} and the answer is 1.
    for (const std::string& id : ids)
        if (!ListHolds(&list, id)) list.push_back(id);
    return list.size() - before;
}

// Takes the whole new list, not a difference, so an empty one clears every item and bond. The
// refreshes must follow the setter, and they ignore isWritten because memory has changed even when
// the write failed.
bool ReplaceItems(IdList items) {
    SaveManager& saves = *SaveManager::Instance();
    saves.MainProgress().Inputs.SetUnlockedItems(std::move(items));
    const bool isWritten = saves.ReplaceMainProgress({Field::UnlockedItems});
    if (auto* pool = ShopItemPool::TryFind()) pool->RefreshUnlockedItems();
    if (auto* combinations = CombinationManager::TryGetExisting()) combinations->RefreshUnlockedItems();
    RefreshSkillBondRuntimeState();
    RefreshUnlockerItemLists();
    return isWritten;
}

enum class Upgrades { Talents, WeaponSkills };

// Talents and weapon skills share three lists. This replaces the entries of the one kind, and keeps the
// other's.
bool ReplaceUpgrades(Upgrades kind, const Levels& replacement) {
    SaveManager& saves = *SaveManager::Instance();
    const RunProgressInputs& active = saves.ProgressInputs();
    // These are working copies, filtered below while the active lists stay whole. A save without a
    // level list starts from an empty one.
    IdList unlocked = CopyOf(active.UnlockedMetaProgress()), disabled = CopyOf(active.DisabledMetaProgress());
    Levels levels = active.MetaProgressLevels() ? *active.MetaProgressLevels() : Levels();
    // True for ids of the kind being replaced. For Talents, a weapon skill id gives true == false
    // and is kept, while a talent id gives false == false and is erased. Whatever the catalog does
    // not know as a weapon skill therefore counts as a talent.
    const auto isReplaced = [&](const std::string& id) {
        return WeaponSkillDataCatalog::IsWeaponSkillId(id) == (kind == Upgrades::WeaponSkills);
    };
    std::erase_if(unlocked, isReplaced);
    // Nothing of this kind is put back into the disabled list, so replaced upgrades all come back
    // enabled.
    std::erase_if(disabled, isReplaced);
    std::erase_if(levels, [&](const MetaProgressLevelSaveEntry& entry) { return isReplaced(entry.ID); });
    // Each entry goes into both lists, so every id added as unlocked also has a level. Nothing
    // checks for duplicates here: the replacement must hold ids of the given kind, each once. With
    // unlocked {t1, w1} and talents t1 and t2 as replacement, the result is {w1, t1, t2}.
    for (const MetaProgressLevelSaveEntry& entry : replacement) {
        unlocked.push_back(entry.ID);
        levels.push_back(entry);
    }
    RunProgressInputs& inputs = saves.MainProgress().Inputs;
    inputs.SetUnlockedMetaProgress(std::move(unlocked));
    inputs.SetMetaProgressLevels(std::move(levels));
    inputs.SetDisabledMetaProgress(std::move(disabled));
    // The fields named here match the three setters above; keep the two in step.
    const bool isWritten = saves.ReplaceMainProgress(
        {Field::UnlockedMetaProgress, Field::MetaProgressLevels, Field::DisabledMetaProgress});

    kind == Upgrades::Talents ? RefreshMetaProgressPanels() : RefreshWeaponSkillProgressState();
    return isWritten;
}

// Turns the loaded references into the plain pointers EnemyHandbookProgress takes. The pointers
// own nothing; the callers below use them at once and keep none.
template <class Record>
std::vector<const Record*> RecordsIn(std::string_view folder) {
    std::vector<const Record*> records;
    for (const Ref<Record>& record : LoadAll<Record>(folder)) records.push_back(record.Get());
    return records;
}

// The ids are the complete new set of unlocked tokens, so an empty list locks them all.
void ReplaceTokens(const IdList& ids, const std::string& success) {
    const bool isWritten = TokenUnlockState::Save({ids.begin(), ids.end()}, {}, true);
    RefreshCollectionUnlockPanels(Collection::Token);
    ReportWrite(isWritten, "[DbgHelperVesk] 信物已写入内存，但保存 mainsave 失败", success);
}

}  // namespace

// ---- items and bonds

void UnlockAllItems() {
    if (!HasSave("[DbgHelperVesk] 解锁所有物品失败：SaveManager 不存在")) return;
    // Starting from the active list keeps owned ids that Unlockables::Items() does not name, and
    // the logged total counts them too: 3 owned, one of them unnamed, plus 10 named gives 11.
    IdList items = ActiveItems();
    AppendMissing(items, Unlockables::Items());
    // ReplaceItems gets a copy, so items.size() in the message holds whichever argument is
    // evaluated first.
    ReportWrite(ReplaceItems(items), kItemsNotWritten,
                Format("[DbgHelperVesk] 已解锁所有物品，共 {0} 个", items.size()));
}

void ClearUnlockedItems() {
    // HasSave fails alike for a missing manager and a missing save, so the warning is chosen
    // beforehand to tell the two apart.
    if (HasSave(SaveManager::TryGetExisting() ? "[DbgHelperVesk] 清除已解锁物品失败：当前存档不存在"
                                              : "[DbgHelperVesk] 清除已解锁物品失败：SaveManager 不存在"))
        ReportWrite(ReplaceItems({}), kItemsNotWritten, "[DbgHelperVesk] 已清除所有已解锁物品");
}

void UnlockAllSkillBonds() {
    if (!HasSave("[DbgHelperVesk] 获取全部羁绊失败：SaveManager 或当前存档不存在")) return;
    const IdList bonds = Unlockables::Bonds();
    IdList items = ActiveItems();
    const std::size_t added = AppendMissing(items, bonds);
    // Reports both the number of bonds that exist and the number just gained: with 8 bonds and 3
    // already held, it logs 8 and 5.
    ReportWrite(ReplaceItems(items), "[DbgHelperVesk] 全部羁绊已写入内存，但保存 mainsave 失败",
                Format("[DbgHelperVesk] 已获取全部羁绊，共 {0} 个，新增 {1} 个", bonds.size(), added));
}

void ClearAllSkillBonds() {
    if (!HasSave("[DbgHelperVesk] 删除全部羁绊失败：SaveManager 或当前存档不存在")) return;
    const IdList bonds = Unlockables::Bonds();
    IdList items = ActiveItems();
    // Only ids that are bonds leave the shared list, so ordinary items survive. The count covers
    // bonds that were actually held.
    const std::size_t removed =
        std::erase_if(items, [&](const std::string& id) { return ListHolds(&bonds, id); });
    ReportWrite(ReplaceItems(items), "[DbgHelperVesk] 全部羁绊已从内存移除，但保存 mainsave 失败",
                Format("[DbgHelperVesk] 已删除全部羁绊，移除 {0} 个", removed));
}

// ---- talents and weapon skills

void UnlockAllMetaProgress(bool atMaxLevel) {
    if (!HasSave("[DbgHelperVesk] 解锁所有天赋失败：SaveManager 不存在")) return;
    Levels talents = Unlockables::Talents();
    // The entries are stored with the levels they came with when the maximum is wanted; otherwise
    // each level is overwritten with 1.
    if (!atMaxLevel)
        for (MetaProgressLevelSaveEntry& talent : talents) talent.Level = 1;
    ReportWrite(ReplaceUpgrades(Upgrades::Talents, talents),
                "[DbgHelperVesk] 天赋等级已写入内存，但保存 mainsave 失败",
                Format("[DbgHelperVesk] 已将 {0} 个天赋设为{1}", talents.size(),
                       atMaxLevel ? "各自最大等级" : "Lv.1"));
}

void ClearUnlockedMetaProgress() {
    if (!HasSave(SaveManager::TryGetExisting()
                     ? "[DbgHelperVesk] 清除已解锁MetaProgress失败：当前存档不存在"
                     : "[DbgHelperVesk] 清除已解锁MetaProgress失败：SaveManager 不存在"))
        return;
    // An empty replacement erases the talents and leaves the weapon skills in the shared lists
    // untouched.
    ReportWrite(ReplaceUpgrades(Upgrades::Talents, {}),
                "[DbgHelperVesk] 已解锁MetaProgress已写入内存，但保存 mainsave 失败",
                "[DbgHelperVesk] 已清除所有已解锁MetaProgress");
}

void SetAllWeaponSkillsProgress(std::int32_t level) {
    if (!HasSave("[DbgHelperVesk] 修改武器专属技能失败：当前存档不存在")) return;
    // A level of 0 or below becomes 1, so this cannot lock a skill; LockAllWeaponSkills does that.
    // The log shows the clamped level.
    level = Clamp(level, 1, WeaponSkillDataSO::MaxLevel);
    Levels skills;
    // Only skills the unlocker panel would display are set. ReplaceUpgrades erases every weapon
    // skill entry first, so a skill skipped here ends up without one.
    for (const auto& skill : WeaponSkillDataCatalog::GetAllSkillData())
        if (WeaponSkillUnlockerPanel::ShouldDisplaySkill(skill.Get())) skills.push_back({skill->ID, level});
    ReportWrite(ReplaceUpgrades(Upgrades::WeaponSkills, skills), kWeaponSkillsNotWritten,
                Format("[DbgHelperVesk] 已将 {0} 个武器专属技能设置为 Lv.{1}", skills.size(), level));
}

void LockAllWeaponSkills() {
    if (!HasSave("[DbgHelperVesk] 封锁武器专属技能失败：当前存档不存在")) return;
    ReportWrite(ReplaceUpgrades(Upgrades::WeaponSkills, {}), kWeaponSkillsNotWritten,
                "[DbgHelperVesk] 已封锁所有武器专属技能");
}

// ---- the teleporter

void SetTeleportUnlocksForDebug(std::optional<std::int32_t> modes, std::optional<std::int32_t> scenes) {
    SaveManager* saves = SaveManager::TryGetExisting();
    // A missing manager and a refused save share one warning, and both return before the panel is
    // refreshed.
    if (!saves || !saves->SetTeleportUnlocksForDebug(modes, scenes))
        return GameLog::LogWarning("[DbgHelperVesk] 模式/场景测试解锁状态保存失败");
    TeleportPanel::RefreshUnlocksForDebug();
    GameLog::LogInfo("[DbgHelperVesk] 已更新模式/场景解锁状态；标准模式和森林始终可用");
}

void SetDifficultyUnlockForDebug(const ConsoleState& state) {
    const auto tier = TryParseInt(state.difficultyUnlockTierInput);
    if (!tier) return GameLog::LogWarning("[DbgHelperVesk] 请输入有效难度编号。");
    // Action 0 unlocks up to the tier; any other value locks from that tier on.
    const bool unlock = state.difficultyUnlockAction == 0;
    SaveManager* saves = SaveManager::TryGetExisting();
    // Only the number format was checked above. Whether the tier is valid, and that tier 0 cannot
    // be locked, is left to SaveManager.
    if (!saves || !saves->SetDifficultyUnlockForDebug(*tier, unlock))
        return GameLog::LogWarning("[DbgHelperVesk] 难度进度保存失败：请输入有效难度编号，难度 0 不能锁定。");
    TeleportPanel::RefreshUnlocksForDebug();
    // Affects only the wording of the log. With a highest linear index of 5, tier 5 is logged by
    // number and tier 6 as the custom difficulty.
    const bool isCustom = *tier > ResolveDifficultyProfile()->GetMaxLinearTierIndex();
    GameLog::LogInfo("[DbgHelperVesk] 已" + std::string(unlock ? "解锁至" : "锁定自") +
                     (isCustom ? "自定义难度" : Format("难度 {0}", *tier)) + "，进度已保存。");
}

// ---- the handbook

void UnlockAllEnemyHandbookEntries() {
    const auto enemies = RecordsIn<EnemyDataSO>("SO/Enemys");
    const auto tags = RecordsIn<EnemyTagSO>("SO/Enemys/EnemyTags");
    EnemyHandbookProgress::UnlockAll(enemies, tags);
    RefreshEnemyHandbook();
    // The counts are of the resources loaded, not of entries newly unlocked.
    GameLog::LogFormat("[DbgHelperVesk] 已解锁所有敌人与敌人Tag（敌人资源 {0} 个，Tag资源 {1} 个）",
                       enemies.size(), tags.size());
}

void LockAllEnemyHandbookEntries() {
    EnemyHandbookProgress::LockAll();
    RefreshEnemyHandbook();
    GameLog::LogInfo("[DbgHelperVesk] 已锁定所有敌人与敌人Tag");
}

void UnlockAllObstacleHandbookEntries() {
    const auto obstacles = RecordsIn<ObstacleDataSO>("SO/Obstacles");
    EnemyHandbookProgress::UnlockAllObstacles(obstacles);
    RefreshEnemyHandbook();
    GameLog::LogFormat("[DbgHelperVesk] 已解锁所有障碍物（障碍物资源 {0} 个）", obstacles.size());
}

void LockAllObstacleHandbookEntries() {
    EnemyHandbookProgress::LockAllObstacles();
    RefreshEnemyHandbook();
    GameLog::LogInfo("[DbgHelperVesk] 已锁定所有障碍物");
}

// ---- weapons, altars, tokens and skins

void UnlockAllCharacterWeapons() {
    if (!HasSave("[DbgHelperVesk] 解锁所有武器失败：当前存档不存在")) return;
    const IdList ids = Unlockables::Weapons();
    const bool isWritten = CharacterWeaponUnlockState::Save({ids.begin(), ids.end()}, true);
    RefreshCollectionUnlockPanels(Collection::CharacterWeapon);
    ReportWrite(isWritten, kWeaponsNotWritten,
                Format("[DbgHelperVesk] 已解锁所有武器，共 {0} 个", ids.size()));
}

void LockAllCharacterWeapons() {
    if (!HasSave("[DbgHelperVesk] 锁定所有武器失败：当前存档不存在")) return;
    const std::string gun(CharacterWeaponUnlockState::DefaultWeaponId);
    SaveManager& saves = *SaveManager::Instance();
    // First, for the selected weapon always counts as unlocked.
    saves.MainProgress().SetSelectedWeaponId(gun);
    bool isWritten = saves.ReplaceMainProgress({Field::SelectedWeaponId});
    // Unlike &&, &= still runs Save when the first write failed, so the weapon set is replaced
    // regardless; success is reported only if both writes succeeded.
    isWritten &= CharacterWeaponUnlockState::Save({gun}, true);
    // A starter weapon in hand is kept, even if it is not the default one; any other is swapped,
    // since it has just been locked.
    if (auto* weapons = WeaponManager::TryGetExisting();
        weapons && !CharacterWeaponUnlockState::IsStarterWeapon(weapons->CurrentWeaponID()))
        weapons->ChangeWeapon(gun);
    WeaponStand::ApplySelectedWeapon(gun);
    RefreshCollectionUnlockPanels(Collection::CharacterWeapon);
    ReportWrite(isWritten, kWeaponsNotWritten, "[DbgHelperVesk] 已锁定所有非默认武器");
}

void UnlockAllCampAltars() {
    if (!HasSave("[DbgHelperVesk] 解锁所有祭坛失败：当前存档不存在")) return;
    IdList altars;
    // Looks only at stands in the current scene that need repair and have an id. Two stands
    // sharing an id are counted once, as AppendMissing drops the repeat.
    for (const WeaponStand* stand : World::Current().FindAll<WeaponStand>(true))
        if (stand->RequiresRepair() && !stand->AltarId().empty()) AppendMissing(altars, {stand->AltarId()});
    if (altars.empty())
        return GameLog::LogWarning("[DbgHelperVesk] 解锁所有祭坛失败：当前场景没有可修复祭坛");
    const std::int32_t added = CampAltarRepairState::MarkRepaired(altars);
    WeaponStand::RefreshAllUnlockAvailability();
    GameLog::LogFormat("[DbgHelperVesk] 已解锁所有祭坛，共 {0} 个，本次新增 {1} 个", altars.size(), added);
}

void RestoreUnlockedCampAltars() {
    if (!HasSave("[DbgHelperVesk] 还原祭坛失败：当前存档不存在")) return;
    // No stands are gathered first, so this also runs in a scene without altars.
    const std::int32_t cleared = CampAltarRepairState::ClearRepaired();
    WeaponStand::RefreshAllUnlockAvailability();
    GameLog::LogFormat("[DbgHelperVesk] 已将 {0} 个已解锁祭坛还原为未解锁存档", cleared);
}

void UnlockAllTokens() {
    if (!HasSave("[DbgHelperVesk] 解锁所有信物失败：当前存档不存在")) return;
    const IdList ids = Unlockables::Tokens();
    ReplaceTokens(ids, Format("[DbgHelperVesk] 已解锁并启用所有信物，共 {0} 个", ids.size()));
}

void LockAllTokens() {
    if (HasSave("[DbgHelperVesk] 锁定所有信物失败：当前存档不存在"))
        ReplaceTokens({}, "[DbgHelperVesk] 已锁定所有信物");
}

void SetAllSkins(bool areOwned) {
    // Failure is both logged and thrown, so the caller must be ready for the exception; most other
    // operations here only log.
    if (!SkinSelectionSaveService::SetAllSkinsForDebug(areOwned)) {
        GameLog::LogInfo(areOwned ? "获取皮肤失败：存档不可用" : "删除皮肤失败：存档不可用");
        ThrowInvalidOperation("存档不可用");
    }
    GameLog::LogInfo(areOwned ? "已获取所有皮肤"
                              : "已删除可领取皮肤并还原默认外观，保留默认及已满足对话条件的幻术师赠送皮肤");
}

void ReplaceMainSaveWithFullProgress(ConsoleState& state) {
    std::string& result = state.fullProgressSaveReplaceResult;
    try {
        SaveManager* saves = SaveManager::TryGetExisting();
        // Build runs only when a manager exists. A missing manager or refused write becomes a
        // throw, to end in the same handler as an Error raised while building.
        if (!saves || !saves->ReplaceMainSaveForDebug(DebugFullProgressSaveData::Build()))
            ThrowInvalidOperation("完整主档未能写入，请检查存档错误日志。");
        // No panel or manager is refreshed here; the message tells the user to re-enter the main
        // menu or camp for the new save to take effect.
        result = "满级存档替换成功；重新进入主菜单或营地后生效";
        GameLog::LogInfo("[DbgHelperVesk] " + result + " -> " + SaveFilePolicy::GetPath(kMainSave).string());
    } catch (const Error& failure) {
        result = "满级存档替换失败：" + failure.Message();
        GameLog::LogError("[DbgHelperVesk] " + result);
    }
}

}  // namespace game::console
