/*
 * Draws the game tab in immediate mode: DrawGameTab runs its sections from top to bottom, and each
 * one reads the current game state, prints it and offers controls for it. Map art, camera, time
 * scale and interface hiding are changed by direct calls. The other sections name a command id
 * such as "game.mode" and add the selected index or an amount where the command takes one.
 * Selections and typed text live in the page's options and state, so they outlast the frame
 * although the page itself is passed as const.
 */
#include "camp/in_run_event_manager.h"
#include "camp/rescue/in_run_event_catalog.h"
#include "debug_console/console/console_cheats.h"
#include "debug_console/console/console_lookups.h"
#include "debug_console/operations/operations.h"
#include "debug_console/tabs/console_page.h"
#include "field/maps/gameplay_map_theme_controller.h"
#include "save/achievement_save_manager.h"
#include "save/save_manager.h"

namespace game::console {
namespace {

using UI = VeskUI;
using Page = ConsolePage;

// Picks the suffix by mapId and not by the displayed name. A theme with mapId "Snow" gets the note
// on doubling tiles, while an id not listed here falls through to the plain art suffix.
std::string MapButtonLabel(const GameplayMapTheme& theme) {
    const char* suffix = theme.mapId == "Crystal"  ? "（含传导地块）"
                         : theme.mapId == "Snow"   ? "（含效果翻倍地块）"
                         : theme.mapId == "Desert" ? "（含海市蜃楼地块）"
                                                   : "美术";
    return "切换" + theme.displayName + suffix;
}

void DrawMapArt(GameplayMapThemeController& maps) {
    UI::Label("地图美术：" + (maps.CurrentTheme() ? maps.CurrentTheme()->displayName : ""));
    if (UI::Button("恢复森林美术")) maps.ApplyMap(GameplayMapThemeController::OriginalMapId);
    // No more than two fit into a line.
    int buttons = 1;
    // The counter starts at 1 because the restore button already holds the first place of the
    // line. The first theme sees 1 and joins it, the second sees 2 and opens a new line, the third
    // sees 3 and joins the second.
    for (const Ref<GameplayMapTheme>& theme : maps.AvailableMaps()) {
        // Skipped before the counter moves, so an empty entry doesn't upset the pairing.
        if (!theme) continue;
        if (buttons++ % 2 == 1) UI::SameLine();
        if (UI::Button(MapButtonLabel(*theme))) maps.ApplyMap(theme->mapId);
    }
    Page::Hint("替换美术及地图特殊地块；不改变昼夜、障碍池或敌人，不触发保存。");
    UI::Separator();
}

void DrawView(ConsoleState& state) {
    UI::Checkbox("性能监控 (右上角)", state.showPerfOverlay);
    Page::Gap();
    // Only on a change: merely looking at the tab must leave the cameras alone.
    if (Page::Slider("摄像机缩放", state.camScale, 0.5f, 3)) ApplyCameraZoomScale(state);
    if (Page::Slider("时间缩放", state.timeScale, 0, 3)) ApplyTimeScale(state);
    // The box edits a copy, so the state still holds the old value for the comparison.
    // SetAllGameUiHidden therefore runs only in the frame of a click and not on each redraw.
    if (bool isHidden = state.hideAllGameUi;
        UI::Checkbox("隐藏所有UI(录制)", isHidden) != state.hideAllGameUi)
        SetAllGameUiHidden(state, isHidden);
    if (!state.hideAllGameUi) return;
    UI::SameLine();
    Page::Hint("按 Insert 打开调试器后可恢复");
}

void DrawModeAndDifficulty(const Page& page) {
    ConsoleOptions& options = page.options;
    // Runs before the label and the dropdown, since both read what it updates. The difficulty
    // below follows the same order.
    options.SyncGameModeSelection();
    Page::Value("当前游戏模式: " + EnumName(options.observedGameMode));
    Page::Dropdown("游戏模式", options.gameModes, 220);
    page.Button({"切换游戏模式", "game.mode", {.index = options.gameModes.index}});
    Page::Gap();
    options.SyncDifficultySelection();
    Page::Value(Format("当前难度: 难度{0}", options.observedDifficultyIndex));
    Page::Dropdown("难度", options.difficulties, 440);
    // Read after the dropdown, so the label and the command argument agree: with index 3 the
    // button names difficulty 3 and sends 3.
    const int tier = options.difficulties.index;
    page.Buttons({{Format("切换到难度{0}", tier), "game.difficulty", {.index = tier}},
                  {"切换难度", "game.openDifficulty"}});
}

// The fixed buttons send a signed amount, so taking 100 coins is the same command with -100. The
// number fields instead edit text kept in the state, where a half-typed number survives the
// redraw.
void DrawPurseAndWaves(const Page& page) {
    ConsoleState& state = page.state;
    page.Buttons({{"金币+100", "game.coins", {.value = 100}},
                  {"金币+1000", "game.coins", {.value = 1000}},
                  {"金币-100", "game.coins", {.value = -100}},
                  {"金币-1000", "game.coins", {.value = -1000}}});
    page.NumberField("金币数量", state.customCoinStr, {"确认金币", "game.setCoins"});
    page.Buttons({{"能源水晶+100", "game.currency", {.value = 100}},
                  {"能源水晶+1000", "game.currency", {.value = 1000}}});
    page.NumberField("能源水晶数量", state.customCurrencyStr, {"确认能源水晶", "game.setCurrency"});
    Page::Gap();
    page.NumberField("跳过波次", state.skipWaveInputStr, {"跳过", "game.skipWave"});
    Page::Gap();
    Page::Value("下一关卡状态: " + state.nextLevelStateText);
    page.Button({"跳过关卡", "game.nextState"});
}

// Only reads the run. An empty EventId is the mark for "none", both for the pending event and for
// the protection.
void DrawEventSchedule(const InRunEventRunState& run) {
    Page::Value(Format("战斗序号: {0} | 难度: {1} | 下一事件检查点: 第{2}波开始前", run.BattleOrdinal,
                       run.Difficulty, NextEventCheckpointWave()));
    if (!run.PendingEventId.empty())
        Page::Value("待处理事件: " + GetInRunEventDisplayName(run.PendingEventId));
    if (const ActiveProtectionEventState& guarded = run.ActiveProtection; !guarded.EventId.empty()) {
        // The catalog lookup may give null. The required rounds then show as 0, so two survived
        // rounds read "2/0".
        const InRunEventDefinition* event = InRunEventCatalog::Get(guarded.EventId);
        Page::Value(Format("保护中: {0} | 耐久 {1} | 回合 {2}/{3}", GetInRunEventDisplayName(guarded.EventId),
                           guarded.CurrentHp, guarded.SurvivedRounds,
                           event ? event->RequiredSurvivalRounds : 0));
    }
    // Sorted as a copy, because the run is const and its own order must stay as it is.
    auto schedule = run.ScheduledEvents;
    // Orders by wave and then by id, which keeps equal waves in a fixed order: (5, b), (3, z), (5,
    // a) becomes (3, z), (5, a), (5, b).
    std::ranges::sort(schedule, {},
                      [](const auto& entry) { return std::tie(entry.TriggerWave, entry.EventId); });
    if (schedule.empty()) Page::Hint("当前没有事件排期");
    for (const ScheduledInRunEventState& entry : schedule)
        UI::Text(Format("第{0}波 | {1} | {2}", entry.TriggerWave, GetInRunEventDisplayName(entry.EventId),
                        GetInRunEventLifecycleText(entry.Lifecycle)),
                 entry.Lifecycle == static_cast<std::int32_t>(InRunEventLifecycle::Scheduled)
                     ? VeskStyle::IceCyan
                     : VeskStyle::IceBlue);
}

void DrawEventScheduler(const Page& page) {
    ConsoleState& state = page.state;
    // An empty list is refilled first, and only if it is still empty does the section give up. The
    // refill is thus tried again on each redraw until definitions turn up.
    if (page.options.inRunEvents.IsEmpty()) page.options.RefreshInRunEventOptions();
    if (page.options.inRunEvents.IsEmpty()) return Page::Hint("未加载到局内事件定义");
    Page::Gap();
    Page::Dropdown("选择事件", page.options.inRunEvents, 360);
    UI::InputText("触发波次", state.inRunEventWaveStr, 80);
    UI::SameLine();
    if (UI::Button("强制安排排期")) {
        // The error is stored before the parse, so input such as "abc" leaves it standing and the
        // caller prints it in the same frame. A message the command writes comes later and isn't
        // overwritten here. The parse is only a gate: its number is dropped and the command gets
        // no argument.
        state.inRunEventDebugMessage = "触发波次格式不正确";
        if (TryParseInt(state.inRunEventWaveStr)) page.Run("events.schedule");
    }
    UI::SameLine();
    page.Button({"安排到下一事件节点", "events.next"});
}

void DrawInRunEventDebugSection(const Page& page) {
    UI::Separator();
    UI::Label("局内事件排期");
    const MainProgressData* progress = SaveManager::ActiveMainProgress();
    // Progress and its permanent events may both be null; the two totals then show 0.
    const InRunEventPermanentState* events = progress ? progress->PermanentEvents() : nullptr;
    Page::Value(Format("当前存档累计胜利: {0} 次", events ? events->TotalVictories() : 0));
    Page::Value(Format("当前存档累计游戏: {0} 次", events ? events->TotalBattleStarts : 0));
    page.Button({"清空NPC解救进程", "events.reset"});
    // Scheduling needs a manager and a run state. Without either, the totals and the reset button
    // above still work.
    if (const auto* manager = InRunEventManager::TryGetExisting(); manager && manager->RunState()) {
        DrawEventSchedule(*manager->RunState());
        DrawEventScheduler(page);
    } else {
        Page::Hint("当前没有局内事件运行状态，请先进入一局游戏");
    }
    // Stands outside the branch so that the last message also shows when there is no run.
    Page::Hint(page.state.inRunEventDebugMessage);
}

void DrawSaves(const Page& page) {
    // Must come before the list is read: the index sent with the load command has to refer to the
    // entries just drawn.
    page.options.RefreshSaveOptions();
    if (OptionList& checkpoints = page.options.checkpoints; !checkpoints.IsEmpty()) {
        Page::Dropdown("自动存档", checkpoints, 260);
        page.Buttons({{"加载自动存档", "game.loadHistory", {.index = checkpoints.index}},
                      {"存档输出文件", "game.exportSave"}});
        Page::Gap();
    }
    page.Buttons({{"保存关卡", "game.save"}, {"加载关卡", "game.load"}});
    page.Button({"清除并重置存档", "game.reset"});
}

void DrawProgressTools(const Page& page) {
    page.Buttons({{"锁定所有物品", "progress.items.lock"}, {"解锁所有物品", "progress.items.unlock"}});
    page.Buttons({{"删除全部羁绊", "progress.bonds.lock"}, {"获取全部羁绊", "progress.bonds.unlock"}});
    page.Buttons({{"锁定所有天赋", "progress.meta.lock"},
                  {"解锁所有天赋（Lv.1）", "progress.meta.unlock"},
                  {"所有天赋升满级（Max）", "progress.meta.max"}});
    page.Buttons(
        {{"锁定所有游戏模式", "progress.modes.lock"}, {"解锁所有游戏模式", "progress.modes.unlock"}});
    // The action and the tier stay in the state, and the confirm button passes neither of them as
    // an argument.
    Page::Dropdown("难度解锁操作", page.state.difficultyUnlockAction, DifficultyUnlockActions, 160);
    UI::InputText("难度编号", page.state.difficultyUnlockTierInput, 80);
    UI::SameLine();
    page.Button({"确认难度解锁", "progress.difficulty.apply"});
    // By this text, locking 3 closes 3 and above, and unlocking 3 opens everything up to 3. If the
    // highest normal difficulty were 10, entering 11 would mean the custom one.
    Page::Paragraph(
        "解锁：开放至指定难度；锁定：关闭指定难度及以上（难度 0 始终开放）。最高普通难度编号 + 1 "
        "表示自定义。");
    page.Buttons({{"锁定所有场景", "progress.scenes.lock"}, {"解锁所有场景", "progress.scenes.unlock"}});
    page.Buttons({{"锁定所有敌人与敌人Tag", "progress.enemies.lock"},
                  {"解锁所有敌人与敌人Tag", "progress.enemies.unlock"}});
    page.Buttons(
        {{"锁定所有障碍物", "progress.obstacles.lock"}, {"解锁所有障碍物", "progress.obstacles.unlock"}});
    page.Buttons({{"锁定所有武器", "progress.weapons.lock"}, {"解锁所有武器", "progress.weapons.unlock"}});
    page.Buttons({{"锁定所有武器专属技能", "progress.weaponSkills.lock"},
                  {"解锁所有武器专属技能（Lv.1）", "progress.weaponSkills.unlock"},
                  {"获取所有武器专属技能（Max）", "progress.weaponSkills.max"}});
    page.Buttons({{"还原已解锁祭坛", "progress.altars.restore"}, {"解锁所有祭坛", "progress.altars.unlock"}});
    page.Buttons({{"锁定所有信物", "progress.tokens.lock"}, {"解锁所有信物", "progress.tokens.unlock"}});
    page.Buttons({{"删除所有皮肤（保留默认及已获赠皮肤）", "progress.skins.lock"},
                  {"获取所有皮肤", "progress.skins.unlock"}});
}

void DrawAchievementDebugSection(const Page& page) {
    OptionList& achievements = page.options.achievements;
    UI::Separator();
    UI::Label("成就测试");
    // Returns before SelectedId() is asked for, as an empty list has no selection to look up.
    if (achievements.IsEmpty()) return Page::Hint("没有可用的成就数据");
    Page::Dropdown("成就", achievements, 420);
    Page::Value(AchievementSaveManager::IsAchievementCompleted(achievements.SelectedId())
                    ? "当前状态: 已获得"
                    : "当前状态: 未获得");
    page.Buttons({{"清除选中成就", "achievement.clear"}, {"获得选中成就", "achievement.grant"}});
    page.Buttons({{"清除所有成就", "achievement.clearAll"}, {"获得所有成就", "achievement.all"}});
}

void DrawCampNpcDebugSection(const Page& page) {
    UI::Separator();
    UI::Label("Camp NPC 测试");
    if (page.options.campNpcs.IsEmpty()) {
        Page::Hint("没有可用的 NPC 目录数据");
    } else {
        Page::Dropdown("NPC", page.options.campNpcs, 360);
        page.Buttons(
            {{"删除指定 NPC", "camp.npc.delete"}, {"解救并在 Camp 生成指定 NPC / 物品", "camp.npc.rescue"}});
    }
    // Kept outside the check above, so it is offered even when the NPC catalog is empty.
    page.Button({"删除全部 NPC", "camp.npc.deleteAll"});
    Page::Hint(page.state.campNpcDebugMessage);
    Page::Gap();
    UI::Label("Camp 食物测试");
    if (page.options.campFoods.IsEmpty()) {
        Page::Hint("没有配置可生成的食物");
    } else {
        // The spawner tab draws the same food list and message, so both tabs share one selection.
        Page::Dropdown("食物", page.options.campFoods, 360);
        page.Button({"在 Camp 生成指定食物", "camp.food.spawn"});
    }
    Page::Hint(page.state.campFoodDebugMessage);
}

}  // namespace

void DrawGameTab(const Page& page) {
    Page::Heading("游戏相关");
    if (auto* maps = GameplayMapThemeController::TryGetExisting()) DrawMapArt(*maps);
    DrawView(page.state);
    // The list needs functions of one signature. DrawMapArt and DrawView take other parameters and
    // are called on their own above.
    for (const auto section :
         {DrawModeAndDifficulty, DrawPurseAndWaves, DrawInRunEventDebugSection, DrawSaves}) {
        Page::Gap();
        section(page);
    }
    DrawProgressTools(page);
    DrawAchievementDebugSection(page);
    DrawCampNpcDebugSection(page);
    page.Button({"打开所有地块", "game.openChunks"});
    Page::Gap();
    page.Buttons({{"一键胜利", "game.victory"}, {"一键失败", "game.defeat"}});
}

}  // namespace game::console
