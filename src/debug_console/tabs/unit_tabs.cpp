// The tabs Player, Enemy and Tower.

#include "core/hooks/console_switches.h"
#include "debug_console/operations/operations.h"
#include "debug_console/tabs/console_page.h"
#include "skills/dragon/dragon_skill_data.h"
#include "skills/dragon/dragon_skill_runtime.h"

namespace game::console {
namespace {

using UI = VeskUI;
using Page = ConsolePage;

// Shows the selectable skills first and then what the current dragon carries. The selection above
// doesn't affect the lines below until a command has been run.
void DrawDragonSkillDebugControls(const Page& page) {
    page.options.EnsureDragonSkillDebugOptions();
    UI::Label("龙技能");
    if (page.options.dragonSkills.IsEmpty()) return Page::Hint("未找到龙技能数据");
    Page::Dropdown("龙技能", page.options.dragonSkills, 320);
    page.Buttons({{"切换龙形态并装配技能", "dragon.equip"},
                  {"重新同步当前龙形态", "dragon.sync"},
                  {"重置龙技能次数", "dragon.reset"}});
    const DragonSkillRuntime* dragon = DragonSkillRuntime::Current();
    // The null check must come first, as the other two calls go through the pointer. A form with
    // passive skills only gets past this test, and the active line is then left out.
    if (!dragon || (!dragon->CurrentSkill() && dragon->CurrentPassiveSkills().empty()))
        return Page::Value("当前龙形态没有龙技能");
    if (const DragonSkillDataSO* active = dragon->CurrentSkill())
        Page::Value(Format("当前主动：{0} ({1})", active->displayName, active->id));
    for (const auto& passive : dragon->CurrentPassiveSkills())
        Page::Value(Format("当前被动：{0} ({1})", passive->displayName, passive->id));
}

void DrawTowerWeapon(const Page& page) {
    // A list of its own, apart from the towers of the spawner tab, so the tag and selection here
    // don't disturb the ones there.
    FilteredList& towers = page.options.playerTowerWeapons;
    UI::Label("公主持有 TowerWeapon");
    if (Page::Dropdown("TowerWeapon Tag", towers.tagIndex, page.options.itemTags.labels, 220))
        page.options.RefreshFilteredPlayerTowerWeaponOptions();
    if (towers.IsEmpty()) return Page::Hint("该 Tag 下没有 Tower");
    Page::Dropdown("Tower ID", towers, 300);
    page.Buttons({{"替换手上 TowerWeapon", "player.equipWeapon", {.index = towers.index}},
                  {"移除手上武器", "player.removeWeapon"}});
    if (const std::string& id = page.state.currentPlayerTowerWeaponId; !id.empty())
        Page::Value("当前 TowerWeapon: " + id);
}

// The slot counts from 0 and indexes the dummies and their enemy types in parallel; only the
// captions add 1. The caller keeps it below DummyCount.
void DrawDummyRow(const Page& page, int slot) {
    const auto position = static_cast<std::size_t>(slot);
    UI::Checkbox("", page.state.dummies[position].isLocked);
    UI::SameLine();
    Page::Dropdown(Format("类型 {0}", slot + 1), page.options.dummyEnemyTypeIndices[position],
                   page.options.enemies.labels, 220);
    UI::SameLine();
    // Read once, before the buttons, so the dot and the kill check agree even if the first button
    // changes the dummy in this frame.
    const bool isAlive = IsDummyAlive(page.state, slot);
    // Slot 1, active and alive, reads "▶ Dummy 2 ●"; slot 0, neither of them, reads "Dummy 1". The
    // command gets the slot counted from 0.
    page.Button({Format("{0}Dummy {1}{2}", slot == page.state.activeDummyIndex ? "▶ " : "", slot + 1,
                        isAlive ? " ●" : ""),
                 "enemy.activateDummy",
                 {.index = slot}});
    UI::SameLine();
    // The button has to stand before "&&": the other way round it would vanish for a dead dummy.
    // As it is, it stays in place and a click on it does nothing.
    if (UI::Button(Format("Kill {0}", slot + 1)) && isAlive) page.Run("enemy.killDummy", {.index = slot});
}

void DrawDummies(const Page& page) {
    UI::Label("Dummy 敌人");
    UI::Checkbox("固定Dummy位置", page.state.fixDummyPosition);
    UI::SameLine();
    // This switch and the next are static members of ConsoleSwitches and not part of the console
    // state, so the checkbox changes them for the whole program at once.
    UI::Checkbox("战斗阶段生成敌人", ConsoleSwitches::s_EnableCombatEnemySpawn);
    UI::SameLine();
    UI::Checkbox("锁定战斗阶段不结束", ConsoleSwitches::s_LockCombatPhaseEnd);
    UI::SameLine();
    page.Buttons({{"强制结束战斗阶段", "enemy.forceEnd"}, {"-KillAll", "enemy.killAll"}});
    Page::Gap();
    // The rows pick their type from this list, so without it only the refresh button is drawn.
    if (page.options.enemies.IsEmpty()) {
        Page::Hint("未加载到敌人类型数据");
        return page.Button({"刷新敌人数据", "enemy.refresh"});
    }
    for (int slot = 0; slot < DummyCount; ++slot) DrawDummyRow(page, slot);
}

void DrawEnemyTags(const Page& page) {
    UI::Label("敌人标签");
    if (page.options.enemyTags.IsEmpty()) return Page::Hint("未找到敌人标签");
    Page::Dropdown("选择标签", page.options.enemyTags, 260);
    page.Buttons({{"给所有敌人添加标签", "enemy.applyTagAll"}, {"修改下一波EnemyGE", "enemy.nextTag"}});
    Page::Gap();
    for (int slot = 0; slot < DummyCount; ++slot) {
        // Skipped for the first slot, which starts the line; the others follow on it.
        if (slot > 0) UI::SameLine();
        page.Button({Format("给Dummy{0}添加标签", slot + 1), "enemy.applyTagDummy", {.index = slot}});
    }
}

}  // namespace

// Takes only the switches and lies outside the unnamed namespace, so it can be drawn without a
// ConsolePage. The same holds for the tower switches below.
void DrawLabelSwitchesOfEnemies(LabelSwitches& labels) {
    UI::Checkbox("显示敌人血量", labels.enemyHp);
    UI::Checkbox("显示敌人攻击力", labels.enemyAtk);
    UI::Checkbox("显示敌人移速", labels.enemyMoveSpeed);
    UI::Checkbox("显示敌人攻击范围", labels.enemyAtkRange);
}

void DrawLabelSwitchesOfTowers(LabelSwitches& labels) {
    UI::Checkbox("显示总伤害", labels.towerDmg);
    UI::Checkbox("显示本回合伤害", labels.towerRoundDmg);
    UI::Checkbox("显示本回合与总伤害", labels.towerRoundAndTotalDmg);
}

void DrawPlayerTab(const Page& page) {
    Page::Heading("玩家相关");
    UI::Checkbox("龙龙无敌", page.state.basementInvincible);
    UI::SameLine();
    UI::Checkbox("Tower/Gene无敌", page.state.towerAndGeneInvincible);
    Page::Gap();
    DrawDragonSkillDebugControls(page);
    Page::Gap();
    page.Buttons({{"禁用公主武器", "player.disableWeapons"}, {"启用公主武器", "player.enableWeapons"}});
    Page::Gap();
    DrawTowerWeapon(page);
    Page::Gap();
    UI::Text("技能生成已移动到 Spawner 栏");
}

void DrawEnemyTab(const Page& page) {
    ConsoleState& state = page.state;
    Page::Heading("敌人相关");
    DrawDummies(page);
    Page::Gap();
    // The three health switches are separate flags; nothing here clears one when another is set.
    UI::Checkbox("敌人锁9999血", state.enemyInvincible);
    UI::SameLine();
    UI::Checkbox("敌人锁2亿血", state.enemyMaxIntHp);
    UI::Checkbox("敌人1血", state.enemy1Hp);
    Page::Gap();
    page.NumberField("敌人血量", state.customEnemyHpStr, {"设置血量", "enemy.setHp"});
    UI::Separator();
    DrawEnemyTags(page);
    UI::Separator();
    UI::Label("敌人属性ESP");
    DrawLabelSwitchesOfEnemies(state.labels);
}

void DrawTowerTab(const Page& page) {
    Page::Heading("枪械塔相关");
    UI::Label("枪械塔属性ESP");
    DrawLabelSwitchesOfTowers(page.state.labels);
    Page::Gap();
    // The box edits a copy and the command carries the new value, so it runs only in the frame of
    // a click.
    if (bool isShown = page.state.itemInspector;
        UI::Checkbox("显示道具面板", isShown) != page.state.itemInspector)
        page.Run("tower.inspector", {.enabled = isShown});
}

}  // namespace game::console
