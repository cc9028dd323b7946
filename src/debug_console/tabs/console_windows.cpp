/*
 * Lays out the console's main window with its tabs and the inspector window beside it.
 * DrawConsoleWindows prepares the option data, wraps the state in a page and hands that page to
 * the chosen tab or to the inspector. The inspector shows either a stored item, which can only be
 * read, or a field item with buttons that change it at once. What is typed and chosen lives in
 * ConsoleState, because the windows are drawn anew on each call.
 */
#include "debug_console/tabs/console_windows.h"

#include "combat/unit_state/inspection/unit_attribute_inspection.h"
#include "debug_console/console/console_lookups.h"
#include "debug_console/operations/operations.h"
#include "debug_console/tabs/console_page.h"
#include "economy/storage_box_item.h"
#include "field/entities/tower_base.h"
#include "field/entities/unit_persistence_binding.h"

namespace game::console {
namespace {

using UI = VeskUI;
using Page = ConsolePage;

struct Tab {
    std::string_view name;
    void (*draw)(const Page&);
};
// The position in this table is the value kept in mainTabIndex, so inserting or moving a tab
// changes what a given index means.
constexpr Tab kTabs[] = {{"Game", DrawGameTab},   {"Player", DrawPlayerTab},   {"Enemy", DrawEnemyTab},
                         {"Tower", DrawTowerTab}, {"Spawner", DrawSpawnerTab}, {"Obstacle", DrawObstacleTab},
                         {"Build", DrawBuildTab}, {"Command", DrawCommandTab}};

constexpr Vector2 kMainPlace{50, 50}, kMainSize{760, 760}, kInspectorSize{420, 400};
constexpr float kWindowGap = 10;

void DrawMainWindow(const Page& page) {
    int& selected = page.state.mainTabIndex;
    Page::Value(DescribeFrameRate());
    Page::Gap(4);
    UI::BeginTabBar("main_tabs");
    for (int i = 0; i < std::ssize(kTabs); ++i) UI::TabItem(kTabs[i].name, selected, i);
    UI::EndTabBar();
    UI::Separator();
    // An index outside the table draws the tab bar but no content.
    if (selected >= 0 && selected < std::ssize(kTabs)) kTabs[selected].draw(page);
}

// Expects an item from GetInspectedStoredItem, which has already made sure of the unit state. The
// read view is captured once and supplies all four numbers of the durability line.
void DrawStoredItem(const StorageBoxItem& item) {
    const UnitState* unit = item.UnitState();
    const UnitReadViewPtr values = unit->CaptureReadView();
    Page::Value(Format("储物箱: {0}，单位 {1}，版本 {2}", item.ID(), unit->Id().ToString(), unit->Version()));
    UI::Text(Format("耐久: {0}/{1}，护甲: {2}，魔力: {3}", values->health, values->maximumHealth,
                    values->armor, values->mana));
    // The attack line is for towers, recognised in storage by the type of their persistence
    // binding.
    if (dynamic_cast<const TowerPersistenceBinding*>(item.Persistence()))
        Page::Paragraph(unit->CaptureInspection().Format(EUnitProperty::Atk, true));
}

void DrawTowerEditor(const Page& page) {
    ConsoleState& state = page.state;
    UI::Separator();
    UI::Label("枪械数值修改");
    Page::Dropdown("属性", state.towerInspectorPropertyComboIndex, TowerInspectorPropertyOptions, 150);
    Page::Dropdown("加成类型", state.towerInspectorBonusComboIndex, TowerInspectorBonusOptions, 150);
    // The button sends both dropdown positions along with the typed text, so "tower.modify" gets
    // the choice as it stands at the moment of the press.
    page.NumberField(
        "数值", state.towerBonusValueStr,
        {"修改",
         "tower.modify",
         {.index = state.towerInspectorPropertyComboIndex, .index2 = state.towerInspectorBonusComboIndex}},
        100);
}

// One typed number serves four buttons, each of which calls its function on the item directly. The
// text is parsed on each draw, and the buttons give way to a notice until it is a whole number.
void DrawRuntimeOperations(ConsoleState& state, FieldItem& item) {
    constexpr std::pair<std::string_view, void (*)(FieldItem&, std::int32_t)> kOperations[] = {
        {"增加护甲", AddItemInspectorArmor},
        {"给予质量", AddItemInspectorWeight},
        {"给予魔力", AddItemInspectorMana},
        {"给予耐久度", RecoverItemInspectorHp}};
    UI::Separator();
    UI::Label("运行时操作");
    UI::InputText("操作数值", state.itemInspectorRuntimeValueStr, 100);
    const auto amount = TryParseInt(state.itemInspectorRuntimeValueStr);
    if (!amount) return UI::Text("操作数值需要是整数");
    for (const auto& operation : kOperations) {
        if (&operation != kOperations) UI::SameLine(2);
        if (UI::Button(operation.first, Vector2{96, 34})) operation.second(item, *amount);
    }
}

}  // namespace

std::string DescribeFrameRate() {
    const float seconds = World::Current().Clock().SmoothDelta();
    // The lower bound keeps a time of zero from being a divisor. A smoothed time of 0.016 seconds
    // reads as 62.5 FPS and 16 ms.
    return Format("Frame: {0:0.#} FPS  ({1:0.##} ms/frame)", 1 / std::max(seconds, 0.00001f), seconds * 1000);
}

void DrawPropertyLines(const EntityWithData& unit) {
    // Captured once and used for all the lines, so the properties come from the same inspection.
    const UnitAttributeInspection inspection = unit.UnitState()->CaptureInspection();
    for (const EUnitProperty property : kInspectedProperties)
        Page::Paragraph(inspection.Format(property, true));
}

void DrawInspectorContent(const Page& page) {
    // Stored items are tried first and end the drawing here, so none of the editing controls below
    // appear for them.
    if (const StorageBoxItem* stored = GetInspectedStoredItem(page.state)) return DrawStoredItem(*stored);
    FieldItem* item = GetInspectedItem(page.state);
    // No item gives no binding, so the single test below covers both cases and the item can be
    // used freely after it.
    const UnitPersistenceBinding* binding = item ? item->GetPersistenceBinding() : nullptr;
    if (!binding) return UI::Text("未选中枪械或 Gene");
    const bool isTower = GetInspectedTower(page.state) != nullptr;
    // Whatever has a binding and is not a tower is shown as a Gene.
    Page::Value(isTower ? "类型: 枪械" : "类型: Gene");
    Page::Value(Format("实体ID: {0}", binding->EntityID()));
    Page::Value("识别ID: " + item->SpecifiedID());
    Page::Value(Format("耐久: {0}/{1}", item->Hp(), item->MaxHp()));
    Page::Value(Format("护甲: {0}", item->Armor()));
    Page::Value(Format("魔力: {0}", GetItemMana(*item)));
    if (isTower) {
        UI::Separator();
        DrawPropertyLines(*item);
        DrawTowerEditor(page);
    }
    DrawRuntimeOperations(page.state, *item);
    Page::Gap();
    UI::Text("提示: 修改后放回储物箱再拿出来即可还原");
}

void DrawConsoleWindows(ConsoleState& state) {
    // Must come before the tabs are drawn, since they read their lists from the options.
    state.options.EnsureDataInitialized();
    const Page page(state);
    // A window can't be resized, so it must begin inside the screen.
    const Vector2 screen = VeskContext::Current().ScreenSize;
    // The height gives way on low screens: 720 leaves 720 - 50 - 10 = 660, while 1080 allows the
    // full 760.
    if (UI::BeginWindow(kMainWindowTitle, state.showMenu, kMainPlace,
                        {kMainSize.x, std::min(kMainSize.y, screen.y - kMainPlace.y - kWindowGap)})) {
        DrawMainWindow(page);
        UI::EndWindow();
    }
    // Tested apart from the main window, so the inspector can stay open while the menu is closed.
    // It needs its switch, a highlighted item and its own open flag.
    if (!state.itemInspector || !state.highlightedItem || !state.inspectorWindowOpen) return;
    // Sits to the right of the main window at 50 + 760 + 10 = 820 if the screen has room. On one
    // 1024 wide it moves back to 604 and overlaps the main window rather than leaving the screen.
    const float left = std::min(kMainPlace.x + kMainSize.x + kWindowGap, screen.x - kInspectorSize.x);
    if (UI::BeginWindow(kInspectorTitle, state.inspectorWindowOpen, {left, kMainPlace.y}, kInspectorSize)) {
        DrawInspectorContent(page);
        UI::EndWindow();
    }
}

}  // namespace game::console
