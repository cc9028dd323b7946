/*
 * Draws the cheat window inside the game and keeps its switches in force. ConsoleState, held in
 * state_, is the centre: controls write into it by reference, and the same values are read on the
 * next update or draw. OnUpdate takes the keys and runs the lasting effects, while OnVeskUI draws
 * the menu, the inspector and the labels over the field. Buttons work in two ways: those of
 * ConsolePage name a command such as "game.coins", others call a console function directly, often
 * to log why nothing happened. The interface is redrawn from scratch each time, so the order of
 * calls is also the layout.
 */
#include "debug_console/window/dbg_helper_window.h"

#include "debug_console/console/console_cheats.h"
#include "debug_console/console/console_lookups.h"
#include "debug_console/console/console_overlays.h"
#include "debug_console/operations/operations.h"
#include "debug_console/tabs/console_page.h"
#include "debug_console/window/debug_box.h"
#include "engine/base/text.h"
#include "engine/input/input.h"
#include "field/entities/tower_base.h"
#include "field/entities/unit_persistence_binding.h"
#include "field/grid/grid_unit.h"
#include "field/grid/grid_unit_place_holder.h"
#include "run/loop/level_manager.h"
#include "skills/skill_data_manager.h"

namespace game {

using namespace console;

namespace {

using UI = VeskUI;
using Page = ConsolePage;

constexpr Color32 COLOR_TEXT{255, 204, 0, 255}, COLOR_RED{255, 0, 0, 255};
constexpr Vector2 kMainSize{560, 680};
constexpr float kListWidth = 300;
// It has only the first of the console's dummies.
constexpr int kDummy = 0;

void Title(std::string_view text, float gapAbove = 0) {
    Page::Gap(gapAbove);
    UI::Text(text, COLOR_TEXT);
}

// The choice is kept by the caller in selected, which each tab gets by reference along with its
// own number. Two bars in one window need different ids.
void Toolbar(std::string_view id, std::span<const std::string> labels, int& selected) {
    UI::BeginTabBar(id);
    for (int i = 0; i < std::ssize(labels); ++i)
        UI::TabItem(labels[static_cast<std::size_t>(i)], selected, i);
    UI::EndTabBar();
}

// Its labels stand before their controls.
bool LabelledDropdown(std::string_view label, int& index, std::span<const std::string> options, float width) {
    constexpr float kLabelWidth = 110;
    // True when the user has picked another entry, which callers use to filter a list again. With
    // no options it shows a placeholder, leaves index alone and returns false.
    UI::Label(label);
    UI::SameLine();
    VeskContext& context = VeskContext::Current();
    // Overrides the place that SameLine chose, so controls line up at 110 whatever the length of
    // their labels.
    context.CursorPosition.x = context.StartX + kLabelWidth;
    if (!options.empty()) return Page::Dropdown("", index, options, width);
    UI::Label("<空>");
    return false;
}

// Clamps at each draw, not only on a button press: with limits 1 and 999, a typed 5000 becomes 999
// at once. It ends with SameLine, so the caller's next control, usually the button that uses the
// number, lands on the same row.
void EditorLikeIntField(std::string_view label, int& value, int least, int most) {
    UI::Label(label);
    UI::SameLine();
    UI::InputInt("", value, 80);
    value = Clamp(value, least, most);
    UI::SameLine();
}

// What differs between the rows for towers and those for genes. kind is also handed to
// TrySpawnItemForPickup, so unlike the other texts it cannot be reworded freely.
struct UnitRowTexts {
    const char *kind, *heading, *none, *list, *button;
};
constexpr UnitRowTexts kTowerRows{"Tower", "生成Tower:", "该Tag下没有Tower", "Tower ID:", "获得Tower"},
    kGeneRows{"Gene", "生成Gene:", "该Tag下没有Gene", "Gene ID:", "获得Gene"};

// True when there is something to choose from.
bool DrawUnitRows(const Page& page, const UnitRowTexts& texts, FilteredList& list,
                  void (ConsoleOptions::*refresh)()) {
    UI::Label(texts.heading);
    // The list is filtered again before it is read below, so a new tag shows its entries, or the
    // message that it has none, in the same draw.
    if (LabelledDropdown("Tag筛选:", list.tagIndex, page.options.itemTags.labels, 220))
        (page.options.*refresh)();
    if (list.IsEmpty()) {
        UI::Text(texts.none, COLOR_RED);
        // Tells the caller that no button was drawn, so it does not put another one beside it.
        return false;
    }
    LabelledDropdown(texts.list, list.index, list.labels, kListWidth);
    if (UI::Button(texts.button)) TrySpawnItemForPickup(list.SelectedId(), texts.kind);
    return true;
}

// Unlike the console, this window says why it gives nothing.
void GrantSkillOrComplain(const std::string& id) {
    if (IsBlank(id)) return GameLog::LogWarning("技能ID不能为空");
    // Returns null when there is no manager, for instance before a run has set one up, and that is
    // reported below.
    const SkillDataManager* data = SkillDataManager::TryGetExisting();
    if (!data) return GameLog::LogError("SkillDataManager未初始化");
    SkillDataSO* skill = data->GetSkillData(id);
    if (!skill) return GameLog::LogError("技能ID无效: " + id);
    if (!TryGrantSkill(skill)) GameLog::LogError("SkillUIManager或SkillInventorySystem未准备好");
}

void AddTagToDummy(const ConsoleState& state) {
    const std::string tag = state.options.enemyTags.SelectedId();
    // Comes before the tag check and before the dummy's enemy is used. If both the dummy and the
    // tag are missing, only the dummy is mentioned.
    if (!IsDummyAlive(state, kDummy)) return GameLog::LogWarning("Dummy敌人不存在，请先创建Dummy Enemy");
    if (tag.empty()) return GameLog::LogWarning("未选择有效的敌人标签");
    // Logs only when the tag was applied; a refusal passes without a message from here.
    if (TryApplyTagToEnemy(state.dummies[kDummy].enemy.Get(), tag))
        GameLog::LogInfo("已为Dummy敌人添加标签: " + NameOfTag(tag) + " (" + tag + ")");
}

void DrawSkillRows(const Page& page) {
    FilteredList& skills = page.options.skills;
    UI::Label("生成技能:");
    if (LabelledDropdown("Tag筛选:", skills.tagIndex, page.options.itemTags.labels, 220))
        page.options.RefreshSkillOptions();
    // Without loaded skills there is nothing to choose, so the section ends with a button to try
    // again.
    if (!page.options.EnsureSkillOptions()) {
        UI::Text("技能列表未加载，检查SkillDataManager", COLOR_RED);
        return page.Button({"刷新技能列表", "spawner.refreshSkills"});
    }
    if (skills.IsEmpty())
        UI::Text("该Tag下没有技能", COLOR_RED);
    else
        LabelledDropdown("技能ID:", skills.index, skills.ids, kListWidth);
    // Stays available when the chosen tag has no skills. The button that grants one joins this row
    // only if there is a skill to grant.
    page.Button({"刷新", "spawner.refreshSkills"});
    if (skills.IsEmpty()) return;
    UI::SameLine();
    if (UI::Button("获得技能")) GrantSkillOrComplain(skills.SelectedId());
}

}  // namespace

void DbgHelperWindow::OnEnable() {
    state_.owner = Object();
    // Switched off each time the window is enabled, whatever was chosen before.
    state_.duplicateItemEnabled = false;
    // Dragging a tower makes it the inspected one. A drag of something else, or of nothing, leaves
    // the earlier choice in place.
    subscriptions_ += GridUnitPlaceHolder::OnBeginDragGridUnit.Subscribe([this](GridUnit* unit) {
        if (unit && unit->TryGet<TowerBase>()) state_.highlightedItem = unit->Object();
    });
    // Only keeps the name for the Game tab to show.
    subscriptions_ += LevelManager::OnSwitchLevelState.Subscribe(
        [this](LevelState level) { state_.nextLevelStateText = EnumName(level); });
    // The state refers to objects of the scene, such as the highlighted item and the dummies,
    // which must not be carried over into the next.
    subscriptions_ += World().sceneLoaded.Subscribe([this](Scene&) { ForgetLastScene(state_); });
}

void DbgHelperWindow::OnDisable() {
    // The handlers capture this window, so they must be gone before it is. OnEnable subscribes
    // anew, and without this each round of disabling and enabling would add a second set.
    subscriptions_.Clear();
    VeskController::OnDisable();
}

void DbgHelperWindow::OnUpdate() {
    const Input& input = Input::Shared();
    if (input.WentDown(key::kInsert) || input.WentDown(key::kMouse3) || input.WentDown(key::kMouse4)) {
        MenuToggle();
        // Set only if the toggle opened the menu. The move itself waits for OnVeskUI, where the
        // pointer and the size of the screen are at hand.
        movesToPointer_ = state_.showMenu;
    }
    if (input.MouseWentDown(0)) DropActiveDummy(state_);
    VeskController::OnUpdate();
    // Runs whether or not the menu is open, so that switches stay in force after it is closed.
    HandleRuntimeLogic(state_);
}

void DbgHelperWindow::OnVeskUI() {
    VeskContext& context = VeskContext::Current();
    // On a screen 600 high the window shrinks from 680 to 600, which also keeps room.y below from
    // going negative.
    const Vector2 size{kMainSize.x, std::min(kMainSize.y, context.ScreenSize.y)};
    // Clears the request as it reads it, so the window jumps once for each opening and can be
    // dragged freely afterwards.
    if (std::exchange(movesToPointer_, false)) {
        // As near to the pointer as it stays on the screen.
        const Vector2 room = context.ScreenSize - size;
        // On a screen of 1920 by 1080 the room is 1360 by 400, so a pointer at (1800, 900) puts
        // the window at (1360, 400).
        UI::MoveWindow(kTitle, {std::min(context.MousePosition.x, room.x),
                                std::min(context.MousePosition.y, room.y), size.x, size.y});
    }
    if (state_.showMenu && UI::BeginWindow(kTitle, state_.showMenu, {50, 50}, size)) {
        DrawMainWindow();
        UI::EndWindow();
    }
    // The inspector needs the menu, its own switch and a highlighted item. Closing the menu hides
    // it without touching that switch, so it returns with the menu.
    if (state_.showMenu && state_.itemInspector && state_.highlightedItem &&
        UI::BeginWindow(kInspectorTitle, state_.itemInspector, {620, 50}, {440, 420})) {
        DrawInspectorWindow();
        UI::EndWindow();
    }
    // Outside the conditions above: the labels over enemies and towers also show while the menu is
    // closed.
    DrawEnemyESP(state_.labels, COLOR_TEXT);
    DrawTowerDamageESP(state_.labels, COLOR_TEXT);
    DebugBox::DrawIfPresent();
}

void DbgHelperWindow::DrawMainWindow() {
    // Must stay in the order of kTabs, since one index picks from both: 3 marks "Tower" and calls
    // DrawTowerTab. A new tab needs an entry in each.
    static const std::vector<std::string> names{"Game", "Player", "Enemy", "Tower", "Spawner"};
    constexpr void (DbgHelperWindow::*kTabs[])() = {
        &DbgHelperWindow::DrawGameTab, &DbgHelperWindow::DrawPlayerTab, &DbgHelperWindow::DrawEnemyTab,
        &DbgHelperWindow::DrawTowerTab, &DbgHelperWindow::DrawSpawnerTab};
    // Comes before the tabs, which read the option lists.
    state_.options.EnsureDataInitialized();
    Title(DescribeFrameRate());
    Page::Gap(4);
    Toolbar("tabs", names, state_.mainTabIndex);
    Page::Gap(4);
    (this->*kTabs[ClampIndex(state_.mainTabIndex, names.size())])();
}

void DbgHelperWindow::DrawGameTab() {
    const Page page(state_);
    Title("游戏相关");
    // Both sliders apply their value only when it has changed, not at each draw.
    if (Page::Slider("摄像机缩放", state_.camScale, 0.5f, 3)) ApplyCameraZoomScale(state_);
    if (Page::Slider("时间缩放", state_.timeScale, 0, 3)) ApplyTimeScale(state_);
    page.Buttons({{"金币+100", "game.coins", {.value = 100}}, {"金币+1000", "game.coins", {.value = 1000}}});
    page.Buttons({{"能源水晶+100", "game.currency", {.value = 100}},
                  {"能源水晶+1000", "game.currency", {.value = 1000}}});
    // The field knows only the lower limit; the upper one depends on the level and is checked when
    // the button is pressed.
    EditorLikeIntField("跳过波次:", skipWaveInputValue_, 1, std::numeric_limits<int>::max());
    // UI::Button stands before the test of level on purpose: the call also draws the button, so
    // the other order would make it vanish when there is no level. With a MaxRound of 20, entering
    // 20 skips there and 21 is logged as an error.
    if (const auto* level = LevelManager::TryGetExisting(); UI::Button("跳过") && level)
        skipWaveInputValue_ > level->MaxRound() ? GameLog::LogError("波次编号超出范围")
                                                : SkipWave(skipWaveInputValue_);
    UI::Label("下一关卡状态: " + state_.nextLevelStateText);
    UI::SameLine();
    page.Button({"跳过关卡", "game.nextState"});
    // Done at each draw, so a save made a moment ago is in the list below.
    page.options.RefreshSaveOptions();
    if (OptionList& checkpoints = page.options.checkpoints; !checkpoints.IsEmpty()) {
        Page::Gap(6);
        LabelledDropdown("自动存档列表:", checkpoints.index, checkpoints.labels, 260);
        // Built after the dropdown has run, so the command carries the checkpoint chosen in this
        // very draw.
        page.Buttons({{"加载自动存档", "game.loadHistory", {.index = checkpoints.index}},
                      {"存档输出文件", "game.exportSave"}});
    }
    page.Buttons({{"保存关卡", "game.save"}, {"加载关卡", "game.load"}});
    page.Button({"清除并重置存档", "game.reset"});
    page.Button({"打开所有地块", "game.openChunks"});
    page.Buttons({{"一键胜利", "game.victory"}, {"一键失败", "game.defeat"}});
}

void DbgHelperWindow::DrawPlayerTab() {
    Title("玩家相关");
    UI::Checkbox("龙龙无敌", state_.basementInvincible);
    Page(state_).Buttons(
        {{"禁用公主武器", "player.disableWeapons"}, {"启用公主武器", "player.enableWeapons"}});
    Page::Gap(8);
    UI::Text("技能生成被移动到 Spawner 栏");
}

void DbgHelperWindow::DrawEnemyTab() {
    const Page page(state_);
    Title("敌人相关");
    page.Buttons({{"Dummy Enemy", "enemy.activateDummy", {.index = kDummy}},
                  {"Kill Dummy", "enemy.killDummy", {.index = kDummy}}});
    UI::Checkbox("敌人锁9999血", state_.enemyInvincible);
    UI::Checkbox("敌人1血", state_.enemy1Hp);
    // Changing the number does nothing by itself; the enemies get it when the button beside it is
    // pressed.
    EditorLikeIntField("设置已存在敌人血量：", state_.customEnemyHpValue, 1, 999);
    if (UI::Button("设置血量")) FillAllEnemiesHpTo(state_.customEnemyHpValue);
    Title("敌人标签:", 6);
    // The buttons that apply a tag are drawn only if there is one to apply. The refresh button
    // further down stays outside this condition, as an empty list is when it is needed.
    if (OptionList& tags = page.options.enemyTags; tags.IsEmpty()) {
        UI::Text("未找到敌人标签，请检查 SO/Enemys/EnemyTags 目录", COLOR_RED);
    } else {
        LabelledDropdown("选择标签:", tags.index, tags.labels, 260);
        page.Button({"给所有敌人添加标签", "enemy.applyTagAll"});
        UI::SameLine();
        // Calls AddTagToDummy directly, so that the log says whether the dummy or the tag is
        // missing.
        if (UI::Button("给Dummy添加标签")) AddTagToDummy(state_);
    }
    if (UI::Button("刷新标签列表")) page.options.LoadEnemyTagOptions();
    Title("敌人属性ESP:", 6);
    DrawLabelSwitchesOfEnemies(state_.labels);
}

void DbgHelperWindow::DrawTowerTab() {
    Title("枪械塔相关");
    Title("枪械塔属性ESP:", 4);
    DrawLabelSwitchesOfTowers(state_.labels);
    Page::Gap(6);
    // Only allows the inspector. It appears once an item is highlighted too, which dragging a
    // tower does.
    UI::Checkbox("显示枪械面板", state_.itemInspector);
}

void DbgHelperWindow::DrawSpawnerTab() {
    const Page page(state_);
    ConsoleOptions& options = page.options;
    Title("生成相关");
    DrawUnitRows(page, kTowerRows, options.towers, &ConsoleOptions::RefreshFilteredTowerOptions);
    Page::Gap(6);
    // The button for the safes shares the row of the gene button, so it is drawn only when the
    // gene list has an entry.
    if (DrawUnitRows(page, kGeneRows, options.genes, &ConsoleOptions::RefreshFilteredGeneOptions)) {
        UI::SameLine();
        if (UI::Button("开启场上保险箱"))
            GameLog::LogFormat("[DbgHelperWindow] 已一键开启 {0} 个场上保险箱",
                               OpenAllFieldClassifiedSafes());
    }
    Page::Gap(6);
    DrawSkillRows(page);
    Page::Gap(6);
    UI::Label("生成信物:");
    // Fills the list before the dropdown reads it. If it stays empty, the button below is still
    // there, and GrantSkillOrComplain answers a blank id with a warning.
    options.EnsureTokenOptions();
    LabelledDropdown("信物ID:", options.tokens.index, options.tokens.ids, kListWidth);
    if (UI::Button("获得信物")) GrantSkillOrComplain(options.tokens.SelectedId());
    Page::Gap(6);
    UI::Label("生成技能宝箱:");
    int number = 0;
    // Each slot writes its own index but picks from the same ids as the skill row above. The
    // number only labels the slots, starting at 1.
    for (int& index : options.chestSkillIndices)
        LabelledDropdown(Format("第{0}技能:", ++number), index, options.skills.ids, kListWidth);
    Page::Gap(4);
    if (UI::Button("生成自定义技能宝箱")) ShowCustomSkillSelectionPanel();
}

// Success is silent, as the selection shows itself; each failure is logged with its cause. There
// is no default, so a new ChestOutcome needs a case here or it passes without a word.
void DbgHelperWindow::ShowCustomSkillSelectionPanel() {
    switch (TrySpawnCustomSkillChest(state_)) {
        case ChestOutcome::Shown: return;
        case ChestOutcome::NoSkillData:
            return GameLog::LogError("SkillDataManager 未初始化，无法生成自定义宝箱");
        case ChestOutcome::NothingChosen: return GameLog::LogWarning("未选择有效技能，无法生成自定义宝箱");
        case ChestOutcome::NoSelectionWindow:
            return GameLog::LogError("SkillSelectionSystem 未找到，无法显示自定义宝箱");
    }
}

void DbgHelperWindow::DrawInspectorWindow() {
    TowerBase* tower = GetInspectedTower(state_);
    // Null without a tower as well as for a tower without a binding, so the one check below covers
    // both, and tower can be used freely after it.
    const UnitPersistenceBinding* binding = tower ? tower->GetPersistenceBinding() : nullptr;
    if (!binding) return UI::Text("未选中塔");
    Title(Format("实体ID: {0}", binding->EntityID()));
    Title("识别ID: " + tower->SpecifiedID());
    DrawPropertyLines(*tower);
    Title("数值修改:", 6);
    UI::Label("属性: ");
    UI::SameLine();
    // This bar and the next only choose which property and which bonus are meant; the tower
    // changes when the button is pressed.
    Toolbar("properties", TowerInspectorPropertyOptions, state_.towerInspectorPropertyComboIndex);
    UI::Label("加成: ");
    UI::SameLine();
    Toolbar("bonuses", TowerInspectorBonusOptions, state_.towerInspectorBonusComboIndex);
    // The limits are those of int itself, so nothing is cut off and a negative value can lower a
    // property.
    EditorLikeIntField("数值: ", towerInspectorBonusValue_, std::numeric_limits<int>::min(),
                       std::numeric_limits<int>::max());
    // The number is handed over as text, the form in which the web command tower.modify sends it
    // too.
    if (UI::Button("修改"))
        ModifyInspectedTower(state_, state_.towerInspectorPropertyComboIndex,
                             state_.towerInspectorBonusComboIndex, ToText(towerInspectorBonusValue_),
                             "Debug.Window.");
    Page::Gap(4);
    UI::Text("提示: 修改后放回储物箱再拿出来即可还原修改");
}

}  // namespace game
