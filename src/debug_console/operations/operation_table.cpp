/*
 * Turns a command id, such as "game.coins", into a callable that acts on the running game. Small
 * adapters wrap functions of different shapes into one signature that takes the console state and
 * the command, and one builder per tab lists its rows with them. AllOperations joins those rows
 * once, and the two lookups search the result. Rows work together through ConsoleState: a
 * selecting command leaves its choice in the options, and a later command acts on it, so the
 * selection has to arrive first. A refusal leaves a row as an exception.
 */
#include "debug_console/operations/operation_table.h"

#include "camp/rescue/in_run_event_persistence.h"
#include "core/hooks/console_switches.h"
#include "core/logging/game_log.h"
#include "debug_console/console/console_cheats.h"
#include "debug_console/console/console_lookups.h"
#include "debug_console/operations/operations.h"
#include "economy/coin_manager.h"
#include "economy/currency_manager.h"
#include "field/obstacles/unlock_chunk_manager.h"
#include "run/loop/level_manager.h"
#include "save/save_manager.h"
#include "skills/dragon/dragon_skill_runtime.h"

namespace game::console {
namespace {

using State = ConsoleState;
using Options = ConsoleOptions;
using Command = DbgHelperWebCommand;
using Run = ConsoleOperation::Run;
using Table = std::vector<ConsoleOperation>;

// Stands for needsConfirmation, the fourth member of a row. Rows are filled by position, so one
// that asks first must give a label before it.
constexpr bool kAsksFirst = true;

// ---- the shapes that most rows have

template <class Function>
Run Do(Function function) {
    // The signature of the function decides what it gets from the command, and a returned value is
    // dropped. command.index is passed on unchecked, so a function that takes an int has to deal
    // with its range itself.
    return [function](State& state, [[maybe_unused]] const Command& command) {
        // The branch is chosen at compile time. GrantSkillAt takes the state and an int and so
        // gets the index, KillAllEnemies gets the state, &Options::RefreshTokenOptions is called
        // on state.options, and ClearAllTokens gets nothing. A function of any other shape doesn't
        // compile.
        if constexpr (std::is_invocable_v<Function, State&, int>)
            function(state, command.index);
        else if constexpr (std::is_invocable_v<Function, State&>)
            function(state);
        else if constexpr (std::is_invocable_v<Function, Options&>)
            std::invoke(function, state.options);
        else
            function();
    };
}

// Nothing happens in a scene without that manager.
template <class Manager, class Function>
Run On(Function function) {
    // The manager is looked up at each call and not when the row is built, because the table
    // outlives the scenes. A member function without parameters is called on the manager alone; a
    // lambda with two parameters gets the command too.
    return [function](State&, [[maybe_unused]] const Command& command) {
        auto* manager = InScene<Manager>();
        if (!manager) return;
        if constexpr (std::is_invocable_v<Function, Manager&>)
            std::invoke(function, *manager);
        else
            function(*manager, command);
    };
}

// Writes the state that the command asks for and doesn't toggle, so the same command sent twice
// has the same result as once.
Run Switch(bool State::*flag) {
    return [flag](State& state, const Command& command) { state.*flag = command.enabled; };
}

// The class of the member pointer picks this overload, for flags that lie one level deeper, in
// state.labels.
Run Switch(bool LabelSwitches::*flag) {
    return [flag](State& state, const Command& command) { state.labels.*flag = command.enabled; };
}

// Works for plain and filtered lists alike, since the type of the list is deduced from the member
// pointer. Without a second argument, `then` is an empty function and is skipped.
template <class List>
Run Select(List Options::*list, Run then = {}) {
    return [list, then](State& state, const Command& command) {
        (state.options.*list).Select(command.index);
        // Runs after the selection, so that it reads the new choice. For "game.mode",
        // ApplySelectedGameMode gets only the state and has no other way to learn the index.
        if (then) then(state, command);
    };
}

// The index counts in itemTags, which the filtered lists share, and not in the list itself. The
// tag is stored before the refresh, which takes no argument and can find the new tag only in the
// options.
Run FilterBy(FilteredList Options::*list, void (Options::*refresh)()) {
    return [list, refresh](State& state, const Command& command) {
        (state.options.*list).tagIndex = ClampIndex(command.index, state.options.itemTags.ids.size());
        (state.options.*refresh)();
    };
}

// `card` is the place in chestSkillIndices and is fixed when the row is built; nothing checks it
// here, so a new row must stay within that container.
Run SelectChestSkill(std::size_t card) {
    return [card](State& state, const Command& command) {
        // Keeps a position in options.skills and not a skill id, so the number names a skill only
        // together with that list.
        state.options.chestSkillIndices[card] = ClampIndex(command.index, state.options.skills.ids.size());
    };
}

// A button sends the number, a field its text.
float ScaleOf(const Command& command, float current, float least) {
    // The upper limit is the same for camera and time; only the lower one comes from the caller.
    constexpr float kMost = 3;
    // A value of 0 counts as no number, and the text decides; a text that can't be read keeps the
    // current scale. With a least of 0.5, a value of 0.2 gives 0.5, and a value of 0 with the text
    // "4" gives 3.
    return Clamp(command.value != 0 ? command.value : ParseFloat(command.text, current), least, kMost);
}

// The index is checked before anything is scheduled. ScheduleEvent reports a refusal as false with
// its reason in the state, and this turns that into an exception, so that the sender of the
// command gets the reason too.
void ScheduleWebEvent(State& state, std::int32_t wave) {
    RequireWebIndex(state.options.inRunEvents.index, state.options.inRunEvents.ids.size());
    if (!ScheduleEvent(state, wave)) ThrowInvalidOperation(state.inRunEventDebugMessage);
}

// ---- the rows, by tab

Table GameOperations() {
    // A row without a label is a fixed command. Some functions stand under two ids, such as
    // ClearUnlockedItems here and in "progress.items.lock", so a change to one of them reaches
    // both rows.
    return {
        {"game.showPerf", Switch(&State::showPerfOverlay)},
        {"game.hideUi", [](State& s, const Command& c) { SetAllGameUiHidden(s, c.enabled); }},
        {"game.mode", Select(&Options::gameModes, Do(ApplySelectedGameMode))},
        {"game.difficulty",
         [](State& s, const Command& c) {
             // The list is rebuilt first, so that the index selects from the current difficulties;
             // applying comes last because it reads the selection.
             s.options.RefreshDifficultyOptions();
             s.options.difficulties.Select(c.index);
             ApplySelectedDifficulty(s);
         }},
        {"game.openDifficulty", Do(OpenTeleportDifficultyPanel)},
        {"game.cameraScale",
         [](State& s, const Command& c) {
             // The new scale must be in the state before the next call, which takes nothing else.
             // The old one serves as the fallback for unreadable text.
             s.camScale = ScaleOf(c, s.camScale, 0.5f);
             ApplyCameraZoomScale(s);
         }},
        {"game.timeScale",
         [](State& s, const Command& c) {
             // Unlike the camera, time may go down to 0. A 0 has to come as text, since ScaleOf
             // takes a zero value for a missing number.
             s.timeScale = ScaleOf(c, s.timeScale, 0);
             ApplyTimeScale(s);
         }},
        {"game.coins", On<CoinManager>([](CoinManager& coins, const Command& c) {
             const std::int32_t amount = RoundToInt(c.value);
             // Only a loss goes through SetCoin, with the new total: 50 coins and an amount of −20
             // set 30. The saturating sum stops at the limit of the integer instead of
             // overflowing.
             amount >= 0 ? coins.GetCoin(amount) : coins.SetCoin(AddSaturating(coins.Coin(), amount));
         })},
        {"game.setCoins",
         On<CoinManager>([](CoinManager& coins, const Command& c) { coins.SetCoin(ParseInt(c.text, 0)); })},
        {"game.currency", On<CurrencyManager>([](CurrencyManager& crystals, const Command& c) {
             crystals.GetCurrency(RoundToInt(c.value));
         })},
        {"game.setCurrency", On<CurrencyManager>([](CurrencyManager& crystals, const Command& c) {
             // The text is the new total and not a difference. Text that is no number counts as 0.
             crystals.SetCurrency(ParseInt(c.text, 0));
         })},
        {"game.skipWave", [](State&, const Command& c) { SkipWave(ParseInt(c.text, 1)); }},
        {"game.nextState", On<LevelManager>(&LevelManager::NextState)},
        {"game.victory", On<LevelManager>(&LevelManager::DebugVictory)},
        {"game.defeat", On<LevelManager>(&LevelManager::Defeat)},
        {"game.openChunks", On<UnlockChunkManager>(&UnlockChunkManager::OpenAllChunks)},
        {"game.save", On<SaveManager>(&SaveManager::SaveLevel)},
        {"game.load", On<SaveManager>(&SaveManager::LoadLevel)},
        {"game.saveIndex",
         [](State& s, const Command& c) {
             // Stored before the refresh, which takes no argument and so can only find the chosen
             // checkpoint in the options.
             s.options.checkpoints.index = c.index;
             s.options.RefreshSaveOptions();
         }},
        {"game.loadHistory", Do(LoadHistory)},
        {"game.exportSave", On<SaveManager>([](SaveManager& saves) { saves.SaveAutoSave(false); })},
        {"game.reset", On<SaveManager>(&SaveManager::ResetMainSave)},
        {"game.clearUnlockedItems", Do(ClearUnlockedItems)},
        {"game.clearMetaProgress", Do(ClearUnlockedMetaProgress)},

        {"events.schedule", Do([](State& s) { ScheduleWebEvent(s, WebInteger(s.inRunEventWaveStr)); }),
         "强制安排排期"},
        {"events.next", Do([](State& s) { ScheduleWebEvent(s, NextEventCheckpointWave()); }),
         "安排到下一事件节点"},
        {"events.reset", Do([](State& s) {
             // The message follows the call, so it isn't written if the reset throws.
             InRunEventPersistence::ResetNpcRescueProgress();
             s.inRunEventDebugMessage = "已清空全部NPC解救记录；当前局排期会保留，下一局将按条件重新安排";
         }),
         "清空 NPC 解救进程", kAsksFirst},
    };
}

Table PlayerOperations() {
    // "player.equipWeapon" passes the index of its own command as the option. "dragon.equip" calls
    // a static function and so skips the scene lookup that the other two dragon rows make through
    // On.
    return {
        {"player.basementInvincible", Switch(&State::basementInvincible)},
        {"player.towerGeneInvincible", Switch(&State::towerAndGeneInvincible)},
        {"player.disableWeapons", Do([](State& s) { SetPlayerWeaponsEnabled(s, false); })},
        {"player.enableWeapons", Do([](State& s) { SetPlayerWeaponsEnabled(s, true); })},
        {"player.removeWeapon", Do(RemovePlayerWeapon)},
        {"player.towerTag",
         FilterBy(&Options::playerTowerWeapons, &Options::RefreshFilteredPlayerTowerWeaponOptions)},
        {"player.towerIndex", Select(&Options::playerTowerWeapons)},
        {"player.equipWeapon", Do(EquipSelectedPlayerTowerWeapon)},

        {"dragon.equip",
         Do([](State& s) { DragonSkillRuntime::SelectSkinForSkill(s.options.dragonSkills.SelectedId()); }),
         "切换形态并装配技能"},
        {"dragon.sync", On<DragonSkillRuntime>(&DragonSkillRuntime::ClearDebugSkillOverride),
         "重新同步当前形态"},
        {"dragon.reset", On<DragonSkillRuntime>(&DragonSkillRuntime::ResetRunStateForDebug),
         "重置龙技能次数"},

        {"tower.espTotal", Switch(&LabelSwitches::towerDmg)},
        {"tower.espRound", Switch(&LabelSwitches::towerRoundDmg)},
        {"tower.espBoth", Switch(&LabelSwitches::towerRoundAndTotalDmg)},
        {"tower.inspector",
         [](State& s, const Command& c) { s.itemInspector = s.inspectorWindowOpen = c.enabled; }},
        {"tower.property", Do([](State& s, int index) {
             // This and the bonus index below are kept in the state. "tower.modify" doesn't pass
             // them on: its command brings the property in index and the bonus in index2.
             s.towerInspectorPropertyComboIndex = ClampIndex(index, TowerInspectorPropertyOptions.size());
         })},
        {"tower.bonusType", Do([](State& s, int index) {
             s.towerInspectorBonusComboIndex = ClampIndex(index, TowerInspectorBonusOptions.size());
         })},
        {"tower.modify",
         [](State& s, const Command& c) { ModifyInspectedTower(s, c.index, c.index2, c.text); }},
    };
}

Table EnemyOperations() {
    // For most dummy rows command.index is the slot. "enemy.dummyType" differs: index is the
    // chosen type and index2 the slot, so index 4 with index2 1 gives slot 1 the type 4.
    // "enemy.lockCombat" writes a static switch outside the console state.
    return {
        {"enemy.fixDummy", Switch(&State::fixDummyPosition)},
        {"enemy.lockCombat",
         [](State&, const Command& c) { ConsoleSwitches::s_LockCombatPhaseEnd = c.enabled; }},
        {"enemy.invincible", Switch(&State::enemyInvincible)},
        {"enemy.maxHp", Switch(&State::enemyMaxIntHp)},
        {"enemy.oneHp", Switch(&State::enemy1Hp)},
        {"enemy.espHp", Switch(&LabelSwitches::enemyHp)},
        {"enemy.espAtk", Switch(&LabelSwitches::enemyAtk)},
        {"enemy.espSpeed", Switch(&LabelSwitches::enemyMoveSpeed)},
        {"enemy.espRange", Switch(&LabelSwitches::enemyAtkRange)},
        {"enemy.dummyLock", [](State& s, const Command& c) { SetDummyLock(s, c.index, c.enabled); }},
        {"enemy.dummyType", [](State& s, const Command& c) { SetDummyType(s, c.index2, c.index); }},
        {"enemy.activateDummy", Do(ActivateDummy)},
        {"enemy.killDummy", Do(KillDummy)},
        {"enemy.forceEnd", Do(ForceEndCombatPhase)},
        {"enemy.killAll", Do(KillAllEnemies)},
        {"enemy.setHp",
         [](State& s, const Command& c) { SetAllEnemyHp(s, ParseInt(c.text, s.customEnemyHpValue)); }},
        {"enemy.tag", Select(&Options::enemyTags)},
        {"enemy.applyTagAll", Do(ApplyTagToAllEnemies)},
        {"enemy.applyTagDummy", Do(ApplyTagToDummy)},

        {"enemy.refresh", Do(RefreshAllData), "刷新敌人数据"},
        {"enemy.nextTag", Do(ReplaceNextWaveEnemyTag), "修改下一波 EnemyGE（使用上方所选标签）"},
    };
}

Table SpawnerOperations() {
    // A tag command narrows a list, and an index command then selects in it. The spawning and
    // granting rows whose function takes an option get the index of their own command as well.
    return {
        {"spawner.refreshAll", Do(RefreshAllData)},
        {"spawner.towerTag", FilterBy(&Options::towers, &Options::RefreshFilteredTowerOptions)},
        {"spawner.towerIndex", Select(&Options::towers)},
        {"spawner.tower", Do(SpawnSelectedTower)},
        {"spawner.geneTag", FilterBy(&Options::genes, &Options::RefreshFilteredGeneOptions)},
        {"spawner.geneIndex", Select(&Options::genes)},
        {"spawner.gene", Do(SpawnSelectedGene)},
        {"spawner.openSafes", Do([] {
             // The safes are opened while the argument is evaluated. Without this log call nothing
             // would open them.
             GameLog::LogFormat("[DbgHelperVesk] 已一键开启 {0} 个场上保险箱", OpenAllFieldClassifiedSafes());
         })},
        {"spawner.recommendOffline", Do(TryGrantOfflineRecommendedGene)},
        {"spawner.recommendOnline", Do(TryGrantOnlineRecommendedGene)},
        {"spawner.skillTag", FilterBy(&Options::skills, &Options::RefreshSkillOptions)},
        {"spawner.skillIndex", Select(&Options::skills)},
        {"spawner.refreshSkills", Do(&Options::RefreshSkillOptions)},
        {"spawner.skill", Do(GrantSkillAt)},
        {"spawner.allPassive", Do(TryGrantAllPassiveSkills)},
        {"spawner.tokenIndex", Select(&Options::tokens)},
        {"spawner.refreshTokens", Do(&Options::RefreshTokenOptions)},
        {"spawner.token", Do(GrantTokenAt)},
        {"spawner.clearTokens", Do(ClearAllTokens)},
        {"spawner.chest0", SelectChestSkill(0)},
        {"spawner.chest1", SelectChestSkill(1)},
        {"spawner.chest2", SelectChestSkill(2)},
        {"spawner.chest", Do(TrySpawnCustomSkillChest)},

        {"weaponSkill.refresh", Do(&Options::RefreshWeaponSkillSpawnOptions), "刷新列表"},
        {"weaponSkill.equip", Do([](State& s) {
             // The list may have changed since the choice was made, so the stored index is checked
             // again before use. With an empty list even index 0 is refused.
             RequireWebIndex(s.options.weaponSkills.index, s.options.weaponSkills.ids.size());
             EquipSelectedWeaponSkill(s);
         }),
         "生成武器专属技能"},
        {"weaponSkill.restore", Do(RestoreWeaponSkill), "恢复当前武器专属技能"},

        {"obstacle.index", Select(&Options::obstacles)},
        {"obstacle.clear", Do(ClearAllObstacles)},
        {"obstacle.pick", Do(PickObstacleAtCamera)},
        {"obstacle.random", [](State& s, const Command& c) { RespawnObstacles(s, ParseInt(c.text, 5)); }},
        {"obstacle.refresh", Do(&Options::RefreshObstacleOptions)},
    };
}

Table BuildAndCommandOperations() {
    // "build.set" only stores the code, and the import rows read it later. "build.importClipboard"
    // does both in one step: the assignment comes first, so the new text stays in the state even
    // if the import throws.
    return {
        {"build.duplicate", Switch(&State::duplicateItemEnabled)},
        {"build.set", [](State& s, const Command& c) { s.buildCode = c.text; }},
        {"build.clear", Do([](State& s) { s.buildCode.clear(); })},
        {"build.export", Do(ExportBuildCode)},
        {"build.import", Do([](State& s) { ImportBuildCode(s.buildCode, true); })},
        {"build.importNoSkills", Do([](State& s) { ImportBuildCode(s.buildCode, false); })},
        {"build.importClipboard",
         [](State& s, const Command& c) { ImportBuildCode(s.buildCode = c.text, true); }},

        {"command.tag", Do([](State& s, int index) {
             // Kept apart from the selection that "enemy.tag" makes in the same list, so choosing
             // a tag for the spawned circle leaves that one alone.
             s.options.commandEnemyTagIndex = ClampIndex(index, s.options.enemyTags.ids.size());
         })},
        {"command.spawn", Do(SpawnFixedEnemyCircleWithTag)},
        {"command.fullSave", Do(ReplaceMainSaveWithFullProgress), "替换为满级主存档（重新进入后生效）",
         kAsksFirst},
        {"command.counts", Do(QueryRuntimeCounts), "查询碰撞体 / 子弹 / 种子 / 果实数量"},

        {"dialogue.refresh", Do([](State& s) { s.dialogues.RefreshDialogueTestPresets(); }), "刷新已有对话"},
        {"dialogue.play", Do([](State& s) {
             // As with weapon skills, the check comes before playing, so an outdated choice is
             // refused with a message.
             RequireWebIndex(s.dialogues.presets.index, s.dialogues.presets.ids.size());
             s.dialogues.PlayDialogueTest();
         }),
         "播放所选对话"},
        {"tutorial.reset", Do(ResetCampTutorial), "重置所选教学", kAsksFirst},
        {"tutorial.play", Do(RestartCampTutorial), "重置并完整演出（含运镜）", kAsksFirst},
        {"tutorial.resetAll", Do(ResetAllCampTutorials), "重置三处教学", kAsksFirst},
    };
}

// The web page shows those that begin with "progress." in this order.
Table ProgressOperations() {
    // The rows whose id ends in ".lock" ask first, and so does "progress.difficulty.apply", which
    // can go either way. In the teleport rows `{}` is an empty optional and not 0: it gives no
    // order for that half, so modes and scenes can be changed separately.
    return {
        {"progress.items.unlock", Do(UnlockAllItems), "解锁所有物品"},
        {"progress.items.lock", Do(ClearUnlockedItems), "锁定所有物品", kAsksFirst},
        {"progress.tokens.unlock", Do(UnlockAllTokens), "解锁所有信物"},
        {"progress.tokens.lock", Do(LockAllTokens), "锁定所有信物", kAsksFirst},
        {"progress.weapons.unlock", Do(UnlockAllCharacterWeapons), "解锁所有武器"},
        {"progress.weapons.lock", Do(LockAllCharacterWeapons), "锁定所有武器", kAsksFirst},
        {"progress.altars.restore", Do(RestoreUnlockedCampAltars), "还原已解锁祭坛"},
        {"progress.altars.unlock", Do(UnlockAllCampAltars), "解锁所有祭坛"},
        {"progress.enemies.unlock", Do(UnlockAllEnemyHandbookEntries), "解锁敌人与敌人 Tag 图鉴"},
        {"progress.enemies.lock", Do(LockAllEnemyHandbookEntries), "锁定敌人与敌人 Tag 图鉴", kAsksFirst},
        {"progress.obstacles.unlock", Do(UnlockAllObstacleHandbookEntries), "解锁障碍物图鉴"},
        {"progress.obstacles.lock", Do(LockAllObstacleHandbookEntries), "锁定障碍物图鉴", kAsksFirst},
        {"progress.bonds.unlock", Do(UnlockAllSkillBonds), "获取全部羁绊"},
        {"progress.bonds.lock", Do(ClearAllSkillBonds), "删除全部羁绊", kAsksFirst},
        {"progress.meta.unlock", Do([] { UnlockAllMetaProgress(false); }), "解锁天赋 Lv.1"},
        {"progress.meta.max", Do([] { UnlockAllMetaProgress(true); }), "天赋升满级"},
        {"progress.meta.lock", Do(ClearUnlockedMetaProgress), "锁定所有天赋", kAsksFirst},
        {"progress.modes.unlock", Do([] { SetTeleportUnlocksForDebug(1, {}); }), "解锁游戏模式"},
        {"progress.modes.lock", Do([] { SetTeleportUnlocksForDebug(-1, {}); }), "锁定游戏模式", kAsksFirst},
        {"progress.scenes.unlock", Do([] { SetTeleportUnlocksForDebug({}, 1); }), "解锁所有场景"},
        {"progress.scenes.lock", Do([] { SetTeleportUnlocksForDebug({}, -1); }), "锁定所有场景", kAsksFirst},
        {"progress.difficulty.apply", Do(SetDifficultyUnlockForDebug), "确认难度解锁/锁定", kAsksFirst},
        {"progress.weaponSkills.unlock", Do([] { SetAllWeaponSkillsProgress(1); }), "武器专属技能 Lv.1"},
        {"progress.weaponSkills.max", Do([] { SetAllWeaponSkillsProgress(3); }), "武器专属技能 Max"},
        {"progress.weaponSkills.lock", Do(LockAllWeaponSkills), "锁定武器专属技能", kAsksFirst},
        {"progress.skins.unlock", Do([] { SetAllSkins(true); }), "获取所有皮肤"},
        {"progress.skins.lock", Do([] { SetAllSkins(false); }), "删除皮肤（保留默认与赠送）", kAsksFirst},

        {"achievement.grant", Do(GrantAchievement), "完成所选成就"},
        {"achievement.clear", Do(ClearAchievement), "清除所选成就", kAsksFirst},
        {"achievement.all", Do(GrantAllAchievements), "完成全部成就"},
        {"achievement.clearAll", Do(ClearAllAchievements), "清除全部成就", kAsksFirst},

        {"camp.npc.rescue", Do(DebugRescueAndSpawnCampNpc), "解救并在 Camp 生成"},
        {"camp.npc.delete", Do(DebugDeleteCampNpc), "删除所选 NPC", kAsksFirst},
        {"camp.npc.deleteAll", Do(DebugDeleteAllCampNpcs), "删除全部 NPC", kAsksFirst},
        {"camp.food.spawn", Do(DebugSpawnCampFood), "在 Camp 生成食物"},
        {"camp.food.acquire", Do(DebugAcquireCampFood), "直接获得食物"},
    };
}

}  // namespace

std::span<const ConsoleOperation> AllOperations() {
    // Built at the first call, exactly once even with several threads, and constant from then on.
    // That is why spans, pointers and references into it stay valid after the lookups return.
    static const Table all = [] {
        Table table;
        // The order here and the order within each builder make up the order of the whole table,
        // which the page relies on for its sections.
        for (const auto part : {GameOperations, PlayerOperations, EnemyOperations, SpawnerOperations,
                                BuildAndCommandOperations, ProgressOperations})
            for (ConsoleOperation& operation : part()) table.push_back(std::move(operation));
        // The rows were moved out of temporary tables, so their strings and functions aren't
        // copied.
        return table;
    }();
    return all;
}

// Compares the whole id, with case, from the front. If two rows had the same id, only the first
// would ever be found, so a new id must be unique across all tabs.
const ConsoleOperation* TryFindOperation(std::string_view id) {
    const auto all = AllOperations();
    const auto found = std::ranges::find(all, id, &ConsoleOperation::id);
    // The span is local, but the element belongs to the static table, so the pointer outlives this
    // call.
    return found == all.end() ? nullptr : &*found;
}

const ConsoleOperation& GetOperation(std::string_view id) {
    // For callers that can't go on without the operation; TryFindOperation suits those for which
    // an unknown id is an ordinary case.
    if (const ConsoleOperation* operation = TryFindOperation(id)) return *operation;
    throw Error(ErrorKind::KeyNotFound, Format("The console has no operation '{0}'.", id));
}

void RequireWebIndex(int index, std::size_t count) {
    // Negative numbers are ruled out before the cast to an unsigned type. A count of 3 admits 0 to
    // 2, and a count of 0 admits nothing.
    if (index < 0 || static_cast<std::size_t>(index) >= count)
        throw Error(ErrorKind::ArgumentOutOfRange, "选项已变化，请刷新后重试", "index");
}

std::int32_t WebInteger(std::string_view text) {
    // Tests whether there is a number and not its value, so "0" is accepted. Unlike the rows that
    // use ParseInt with a fallback, unreadable text is refused here.
    if (const auto value = TryParseInt(text)) return *value;
    throw Error(ErrorKind::Format, "请输入整数");
}

}  // namespace game::console
