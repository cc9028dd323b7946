/*
 * Builds the sections of controls that the page shows and runs the commands that come back. A
 * control carries both what is displayed and the action behind it, so one build serves for drawing
 * the page and for finding what a command does. ExecuteWebCommand runs fixed operations straight
 * from the operation table; for other commands the sections are rebuilt and the control with the
 * same id is run. The actions read and write the ConsoleState by reference, so the state must
 * outlive the sections. They refuse a request by throwing, which ExecuteWebCommand turns into a
 * failure response.
 */
#include "camp/in_run_event_manager.h"
#include "combat/unit_state/inspection/unit_attribute_inspection.h"
#include "core/hooks/console_switches.h"
#include "debug_console/console/console_lookups.h"
#include "debug_console/operations/operation_table.h"
#include "debug_console/operations/operations.h"
#include "debug_console/web/web_api.h"
#include "economy/storage_box_item.h"
#include "field/entities/field_item.h"
#include "field/entities/obstacle_base.h"
#include "field/maps/gameplay_map_theme_controller.h"
#include "field/obstacles/obstacle_spawner.h"
#include "save/achievement_save_manager.h"
#include "save/save_manager.h"
#include "skills/dragon/dragon_skill_data.h"
#include "skills/dragon/dragon_skill_runtime.h"

namespace game::console {
namespace {

using Command = DbgHelperWebCommand;

// The totals come from the saved progress and fall back to 0 without it. The rest needs a running
// game, so without one the text ends early with a hint to start one.
std::string BuildWebEventSummary(const ConsoleState& state) {
    const MainProgressData* progress = SaveManager::ActiveMainProgress();
    const InRunEventPermanentState* events = progress ? progress->PermanentEvents() : nullptr;
    std::string text = Format("累计胜利 {0} / 游戏 {1}\n{2}", events ? events->TotalVictories() : 0,
                              events ? events->TotalBattleStarts : 0, state.inRunEventDebugMessage);
    const auto* manager = InRunEventManager::TryGetExisting();
    const InRunEventRunState* run = manager ? manager->RunState() : nullptr;
    if (!run) return text + "\n请先进入一局游戏";
    text += Format("\n战斗序号 {0} / 难度 {1} / 待处理 {2}", run->BattleOrdinal, run->Difficulty,
                   run->PendingEventId);
    if (const ActiveProtectionEventState& guarded = run->ActiveProtection; !guarded.EventId.empty())
        text += Format("\n保护中 {0} / 耐久 {1} / 已存活 {2} 回合", guarded.EventId, guarded.CurrentHp,
                       guarded.SurvivedRounds);
    // This sorts a copy, so the run keeps its own order. The sort is stable: entries for waves 5,
    // 3, 5 are listed as 3, then the two 5s in the order they were scheduled.
    auto schedule = run->ScheduledEvents;
    std::ranges::stable_sort(schedule, {}, &ScheduledInRunEventState::TriggerWave);
    for (const ScheduledInRunEventState& entry : schedule)
        text += Format("\n第 {0} 波 | {1} | {2}", entry.TriggerWave, GetInRunEventDisplayName(entry.EventId),
                       GetInRunEventLifecycleText(entry.Lifecycle));
    return text;
}

// Tries the storage box before the field, because a stored item has its values read from a
// captured view and can only be looked at. The two hints differ: one is for nothing highlighted,
// the other for something highlighted that is no inspectable item.
std::string BuildWebItemSummary(const ConsoleState& state) {
    if (!state.highlightedItem) return "请先在手机上拿起枪械或 Gene";
    if (const StorageBoxItem* stored = GetInspectedStoredItem(state)) {
        const UnitReadViewPtr values = stored->UnitState()->CaptureReadView();
        return Format("储物箱 {0} / 耐久 {1}/{2} / 护甲 {3} / 魔力 {4}（箱内仅查看）", stored->ID(),
                      values->health, values->maximumHealth, values->armor, values->mana);
    }
    const FieldItem* item = GetInspectedItem(state);
    if (!item) return "未选中枪械或 Gene";
    return Format("{0} / 耐久 {1}/{2} / 护甲 {3} / 魔力 {4}", item->ContentId(), item->Hp(), item->MaxHp(),
                  item->Armor(), GetItemMana(*item));
}

// Applies one of the item changes to the highlighted item. The checks run when the command
// arrives, not when the page is built, because the selection may have changed in between. Stored
// items are refused, in line with the view-only note in the summary.
void ModifyWebItem(ConsoleState& state, void (*modify)(FieldItem&, std::int32_t), const std::string& text) {
    const std::int32_t amount = WebInteger(text);
    if (!state.highlightedItem || state.highlightedItem->TryGet<StorageBoxItem>())
        ThrowInvalidOperation("请选择场上的枪械或 Gene，储物箱内仅支持查看");
    FieldItem* item = GetInspectedItem(state);
    if (!item) ThrowInvalidOperation("未选中枪械或 Gene");
    // Kept only once the checks have passed, so a refused request leaves the old text. The four
    // item inputs share this text, so the next page shows the amount in each of them.
    state.itemInspectorRuntimeValueStr = text;
    modify(*item, amount);
}

// Each call adds a control together with what its command does.
class SectionBuilder {
public:
    // The builder is a temporary while its actions live on in the sections. They must therefore
    // capture the state or the options by reference, as below, and never this.
    explicit SectionBuilder(ConsoleState& state) : state_(state), options_(state.options) {}

    // Callable only on an expiring builder, since it moves the sections out and leaves nothing to
    // build from. The order of the calls is the order of the sections in the result, and also the
    // order in which a command is looked up.
    std::vector<DbgHelperWebSection> Build() && {
        AddMaps();
        AddProgress();
        AddAchievements();
        AddCamp();
        AddEvents();
        AddSpawner();
        AddEnemiesAndDragon();
        AddObstacles();
        AddItem();
        AddDialogues();
        AddTutorialsAndSave();
        return std::move(sections_);
    }

private:
    void Section(std::string tab, std::string title, std::string description = {}) {
        sections_.push_back({std::move(tab), std::move(title), std::move(description)});
    }

    // Adds to the section opened last, so Section must have been called before; back() on an empty
    // vector is undefined. The id becomes the control's command, by which it is found again. The
    // returned reference holds only until the next control is added to that section, as the vector
    // may move its elements.
    DbgHelperWebControl& Add(std::string kind, std::string id, std::string label) {
        return sections_.back().controls.emplace_back(
            DbgHelperWebControl{std::move(kind), std::move(label), std::move(id)});
    }

    void Button(std::string id, const std::string& label, std::function<void()> run, bool confirm = false) {
        DbgHelperWebControl& control = Add("button", std::move(id), label);
        control.confirm = confirm;
        // The confirmation is checked here as well as announced to the page, so a script that
        // posts the command without confirmed is refused before run is called.
        control.action = [=](const Command& command) {
            if (confirm && !command.confirmed) ThrowInvalidOperation("请先确认此操作");
            run();
            return "已执行：" + label;
        };
    }

    // Makes buttons from rows of the operation table, which supplies label, action and need for
    // confirmation. The row is captured by reference, so the table must outlive the controls. It
    // runs with an empty command: whatever the operation needs, such as a selection, must already
    // be in the state from an earlier command.
    void Buttons(std::initializer_list<std::string_view> ids) {
        for (const std::string_view id : ids) {
            const ConsoleOperation& row = GetOperation(id);
            Button(
                row.id, row.sectionLabel, [&row, &state = state_] { row.run(state, {}); },
                row.needsConfirmation);
        }
    }

    // The index serves both ways: its present value is shown, and the action writes the new choice
    // through the reference, so it must not be bound to a temporary. The labels are copied into
    // the action, which keeps the check and the answer valid even if the follow-up step rebuilds
    // the list they came from.
    void Select(
        std::string id, std::string label, const std::vector<std::string>& labels, int& index,
        std::function<void()> then = [] {}) {
        DbgHelperWebControl& control = Add("select", std::move(id), std::move(label));
        control.options = labels;
        control.index = index;
        control.action = [labels, then, &index](const Command& command) {
            // Must come before the assignment, so that an index outside the labels never reaches
            // the state, where other code would use it.
            RequireWebIndex(command.index, labels.size());
            index = command.index;
            then();
            return "已选择：" + labels[static_cast<std::size_t>(command.index)];
        };
    }

    // Has no follow-up step: choosing only moves the list's index, and operations that depend on
    // it read it when they run.
    void Select(std::string id, std::string label, OptionList& list) {
        Select(std::move(id), std::move(label), list.labels, list.index);
    }

    // The raw text goes to the setter, which has to do its own checking. If it throws, the success
    // message is never returned and the request fails.
    void Input(std::string id, const std::string& label, const std::string& text,
               std::function<void(const std::string&)> set) {
        DbgHelperWebControl& control = Add("input", std::move(id), label);
        control.text = text;
        control.action = [=](const Command& command) {
            set(command.text);
            return "已应用：" + label;
        };
    }

    // Stores the parsed number written out again, not the characters typed, so the state holds the
    // text in one uniform form.
    void NumberInput(std::string id, const std::string& label, std::string& text) {
        Input(std::move(id), label, text,
              [&text](const std::string& typed) { text = ToText(WebInteger(typed)); });
    }

    void Search(std::string id, const std::string& label, FilteredList& list,
                void (ConsoleOptions::*refresh)()) {
        Input(std::move(id), label, list.search,
              [&list, refresh, &options = options_](const std::string& typed) {
                  // The text is stored before the refresh, so that the list is rebuilt with the
                  // new search and not the previous one.
                  list.search = typed;
                  (options.*refresh)();
              });
    }

    void Toggle(std::string id, const std::string& label, bool& flag) {
        DbgHelperWebControl& control = Add("toggle", std::move(id), label);
        control.enabled = flag;
        // Sets the posted value instead of flipping the flag, so sending the same command twice
        // has the effect of sending it once. A command that leaves enabled out switches the flag
        // off.
        control.action = [label, &flag](const Command& command) {
            flag = command.enabled;
            return "已设置：" + label;
        };
    }

    // ---- the sections

    void AddMaps() {
        Section("game", "地图与本地数据探针",
                "地图切换不触发保存；只显示当前构建实际提供的地图。数据探针仅保存在本机，不上传。");
        const Ref<GameplayMapThemeController> maps = GameplayMapThemeController::TryGetExisting();
        // Without a map controller the section keeps its heading but offers no buttons, and so map
        // commands find no control either.
        if (!maps) return;
        sections_.back().description +=
            " 当前地图：" + (maps->CurrentTheme() ? maps->CurrentTheme()->displayName : "森林");
        Button("map.original", "恢复森林",
               [maps] { maps->ApplyMap(GameplayMapThemeController::OriginalMapId); });
        // The command is made from the map's id, so a map "desert" would be reached as
        // "map.desert". Empty entries are skipped, since both id and name are read from the theme.
        for (const Ref<GameplayMapTheme>& theme : maps->AvailableMaps())
            if (theme)
                Button("map." + theme->mapId, "切换" + theme->displayName,
                       [maps, theme] { maps->ApplyMap(theme->mapId); });
    }

    void AddProgress() {
        Section("progress", "解锁进度", "操作与游戏内 DbgHelper 共用实现。");
        // Walks the whole table and picks rows by their prefix, so a new progress operation
        // appears here without a change to this method. The two inputs for the difficulty are
        // slipped in just before the button that applies it.
        for (const ConsoleOperation& row : AllOperations()) {
            if (row.id == "progress.difficulty.apply") {
                Select("progress.difficulty.action", "难度操作", DifficultyUnlockActions,
                       state_.difficultyUnlockAction);
                NumberInput("progress.difficulty.tier", "难度编号", state_.difficultyUnlockTierInput);
            }
            if (row.id.starts_with("progress.")) Buttons({row.id});
        }
    }

    void AddAchievements() {
        Section("progress", "成就");
        Select("achievement.select", "成就", options_.achievements);
        // The selected id is read only when there is something to select. The buttons for a single
        // achievement share that condition, while the two for the whole set are added regardless.
        if (!options_.achievements.IsEmpty()) {
            const bool isCompleted =
                AchievementSaveManager::IsAchievementCompleted(options_.achievements.SelectedId());
            sections_.back().description = isCompleted ? "\n当前：已达成" : "\n当前：未达成";
            Buttons({"achievement.grant", "achievement.clear"});
        }
        Buttons({"achievement.all", "achievement.clearAll"});
    }

    void AddCamp() {
        Section("camp", "营地 NPC", state_.campNpcDebugMessage);
        Select("camp.npc.select", "NPC", options_.campNpcs);
        if (!options_.campNpcs.IsEmpty()) Buttons({"camp.npc.rescue", "camp.npc.delete"});
        Buttons({"camp.npc.deleteAll"});

        Section("camp", "食物", state_.campFoodDebugMessage);
        Select("camp.food.select", "食物", options_.campFoods);
        if (!options_.campFoods.IsEmpty()) Buttons({"camp.food.spawn", "camp.food.acquire"});
    }

    void AddEvents() {
        Section("events", "局内事件排期", BuildWebEventSummary(state_));
        Select("events.select", "事件", options_.inRunEvents);
        NumberInput("events.wave", "触发波次", state_.inRunEventWaveStr);
        Buttons({"events.schedule", "events.next", "events.reset"});
    }

    void AddSpawner() {
        Section("spawner", "名称 / ID 搜索（与本机筛选同步）");
        Search("search.tower", "Tower 搜索", options_.towers, &ConsoleOptions::RefreshFilteredTowerOptions);
        Search("search.gene", "Gene 搜索", options_.genes, &ConsoleOptions::RefreshFilteredGeneOptions);
        Search("search.skill", "技能搜索", options_.skills, &ConsoleOptions::RefreshSkillOptions);
        Search("search.token", "信物搜索", options_.tokens, &ConsoleOptions::RefreshTokenOptions);

        // Must run before the controls below are made, because Select copies the labels at that
        // moment; lists filled later would show up only in the next build.
        options_.EnsureWeaponSkillSpawnOptions();
        Section("spawner", "武器专属技能", "临时替换，不修改永久解锁；切换武器或结束本局后恢复。");
        Search("weaponSkill.search", "搜索", options_.weaponSkills,
               &ConsoleOptions::RefreshWeaponSkillSpawnOptions);
        Select("weaponSkill.select", "技能", options_.weaponSkills);
        Select("weaponSkill.level", "等级", WeaponSkillSpawnLevels, state_.weaponSkillLevelIndex);
        Buttons({"weaponSkill.refresh", "weaponSkill.equip", "weaponSkill.restore"});
    }

    void AddEnemiesAndDragon() {
        Section("enemy", "战斗生成控制");
        Buttons({"enemy.refresh"});
        // This flag is a static switch and not part of the ConsoleState, so it applies to the
        // whole process whichever state the sections were built from.
        Toggle("enemy.spawnEnabled", "战斗阶段生成敌人", ConsoleSwitches::s_EnableCombatEnemySpawn);
        Buttons({"enemy.nextTag"});

        options_.EnsureDragonSkillDebugOptions();
        const DragonSkillRuntime* dragon = DragonSkillRuntime::Current();
        Section("player", "龙形态与技能",
                dragon && dragon->CurrentSkill() ? dragon->CurrentSkill()->displayName : "");
        Select("dragon.select", "龙技能", options_.dragonSkills);
        if (!options_.dragonSkills.IsEmpty()) Buttons({"dragon.equip"});
        Buttons({"dragon.sync", "dragon.reset"});
    }

    void AddObstacles() {
        Section("obstacle", "障碍物数据");
        Button("obstacle.refresh", "刷新障碍物列表",
               [&options = options_] { options.RefreshObstacleOptions(); });
        const Ref<ObstacleSpawner> spawner = InScene<ObstacleSpawner>();
        if (!spawner) return;
        Section("obstacle", "清理指定障碍物", "当前地图障碍池：" + spawner->CurrentMapId());
        // Gives every spawned obstacle its own button, named after its instance id, for example
        // "obstacle.remove.42". A position in the list would shift as obstacles are cleared, and
        // an old page could then remove the wrong one.
        for (const Ref<ObstacleBase> obstacle : spawner->GetSpawnedObstacleEntities()) {
            const Vector3 place = obstacle->Transform().Position();
            const auto clear = [spawner, obstacle] {
                // The result must be turned into an exception, because Button reports success
                // whenever its action returns normally.
                if (!spawner->ClearSpawnedObstacle(obstacle.Get())) ThrowInvalidOperation("障碍物已不存在");
            };
            Button(Format("obstacle.remove.{0}", obstacle->Object().InstanceId()),
                   Format("清除 {0} ({1:F1}, {2:F1})", obstacle->Name(), place.x, place.y), clear, true);
        }
    }

    void AddItem() {
        Section("tower", "物品运行时数值", BuildWebItemSummary(state_));
        // The inputs are added even when no item is selected; ModifyWebItem refuses the command in
        // that case. The lambda takes the state by reference and not the builder, which is gone by
        // the time it runs.
        const auto add = [&](std::string id, const std::string& label,
                             void (*modify)(FieldItem&, std::int32_t)) {
            Input(std::move(id), label, state_.itemInspectorRuntimeValueStr,
                  [modify, &state = state_](const std::string& text) { ModifyWebItem(state, modify, text); });
        };
        add("item.armor", "增加护甲", AddItemInspectorArmor);
        add("item.mana", "给予魔力", AddItemInspectorMana);
        add("item.weight", "给予质量", AddItemInspectorWeight);
        add("item.health", "回复耐久", RecoverItemInspectorHp);
    }

    void AddDialogues() {
        DialogueReplay& dialogues = state_.dialogues;
        // Comes first because the summary, the history and both selections below are read from the
        // dialogues, and would otherwise describe the sources from before the change.
        dialogues.RefreshDialogueTestSourcesIfChanged();
        std::string description = dialogues.SourceSummary() + "\n" + dialogues.Message();
        // Cancelled is tested before completed, so a playback that counts as both is reported as
        // cancelled. One that is neither may be playing or still waiting; the text doesn't tell
        // these apart.
        for (const auto& [label, playback] : dialogues.History())
            description += "\n" + label + "：" +
                           (playback.IsCancelled()   ? "已取消"
                            : playback.IsCompleted() ? "已完成"
                                                     : "播放中/排队");
        Section("command", "Camp / NPC 对话回放", description);
        // The presets depend on the chosen group, so they are refreshed at once. The page sees the
        // new ones when the sections are next built.
        Select("dialogue.group", "对话来源", dialogues.groups.labels, dialogues.groups.index,
               [&dialogues] { dialogues.RefreshVisibleDialogueTestPresets(); });
        Select("dialogue.select", "已有对话", dialogues.presets);
        Buttons({"dialogue.refresh", "dialogue.play"});
    }

    void AddTutorialsAndSave() {
        Section("command", "营地教学重置 / 完整演出",
                "保留 NPC 与解锁进度，只重置教学。\n" + state_.campTutorialResetMessage);
        Select("tutorial.select", "区域", CampTutorialResetLabels, state_.campTutorialResetIndex);
        Buttons({"tutorial.reset", "tutorial.play", "tutorial.resetAll"});

        // The description shows the results that the state keeps from earlier operations, so the
        // outcome of a button appears with the next build and not in the answer to its command.
        Section("command", "存档 / 运行时数量",
                state_.fullProgressSaveReplaceResult + "\n" + state_.runtimeCountQueryResult);
        Buttons({"command.fullSave", "command.counts"});
    }

    ConsoleState& state_;
    ConsoleOptions& options_;
    std::vector<DbgHelperWebSection> sections_;
};

// The sections are built anew, so a command of an old page finds only what is still there.
DbgHelperWebResponse ExecuteExtendedWebCommand(ConsoleState& state, const Command& command) {
    // The first control with a matching id wins, so ids should be unique across all sections. The
    // temporary vector lives until the loop ends, which keeps the action valid while it runs.
    // Returning at once matters too, since the action may have changed what the remaining controls
    // refer to.
    for (const DbgHelperWebSection& section : BuildWebSections(state))
        for (const DbgHelperWebControl& control : section.controls)
            if (control.command == command.command) return {true, control.action(command)};
    return WebFailure("命令已失效或当前构建不支持，请刷新页面");
}

}  // namespace

// Needs a mutable state, because building fills and refreshes option lists and the actions later
// write to it.
std::vector<DbgHelperWebSection> BuildWebSections(ConsoleState& state) {
    return SectionBuilder(state).Build();
}

DbgHelperWebResponse ExecuteWebCommand(ConsoleState& state, const Command& command) {
    if (command.command.empty()) return WebFailure("缺少调试命令");
    // The preparation lies inside the try as well, so a failure to load data reaches the page as
    // an ordinary failure response, with the exception logged, just like a refused command.
    try {
        // A script may post its first command without ever having asked for the state.
        state.options.EnsureDataInitialized();
        state.options.EnsureSkillOptions();
        state.options.EnsureTokenOptions();
        const ConsoleOperation* row = TryFindOperation(command.command);
        // Operations that aren't fixed must go through their control, where the confirmation is
        // checked and where they exist only if the present state offers them. Fixed ones receive
        // the posted command itself, with its index, text and values.
        if (!row || !row->IsFixed()) return ExecuteExtendedWebCommand(state, command);
        row->run(state, command);
        return {true, "已执行: " + command.command};
    } catch (...) {
        LogException(std::current_exception());
        return WebFailure(ToError(std::current_exception()).Message());
    }
}

}  // namespace game::console
