// The tabs Spawner and Obstacle.

#include "debug_console/console/console_lookups.h"
#include "debug_console/operations/operations.h"
#include "debug_console/tabs/console_page.h"
#include "engine/base/text.h"
#include "field/obstacles/obstacle_spawner.h"

namespace game::console {
namespace {

using UI = VeskUI;
using Page = ConsolePage;

constexpr float kListWidth = 360;

void BeginSpawnerSection(std::string_view title) {
    Page::Gap(3);
    UI::Separator();
    Page::Gap(3);
    UI::Label(title);
    Page::Gap(2);
}

// Reports a change by comparing the text before and after the input, so it is true only in the
// frame in which the text really differs.
bool DrawSpawnerSearchInput(std::string_view label, FilteredList& list) {
    const std::string before = list.search;
    UI::InputText(label, list.search, 280);
    return list.search != before;
}

// True when either has changed.
bool DrawFilters(const Page& page, FilteredList& list, std::string_view searchLabel,
                 std::string_view tagLabel) {
    // Kept in a variable so that the dropdown is drawn in any case. With the search first in the
    // "||", a keystroke would short-circuit it and the dropdown would be missing for that frame.
    const bool isSearchNew = DrawSpawnerSearchInput(searchLabel, list);
    return Page::Dropdown(tagLabel, list.tagIndex, page.options.itemTags.labels, 220) || isSearchNew;
}

// The sections with a filter share one order: draw the filter, rebuild the list if it changed,
// then draw the dropdown and the button. The index sent belongs to the filtered list, so
// rebuilding after the dropdown would let the number point at another entry.
void DrawTowers(const Page& page) {
    FilteredList& towers = page.options.towers;
    BeginSpawnerSection("武器 / Tower");
    if (DrawFilters(page, towers, "武器搜索 (名称 / ID)", "Tower Tag"))
        page.options.RefreshFilteredTowerOptions();
    if (towers.IsEmpty()) return Page::Hint("当前筛选条件下没有 Tower");
    Page::Dropdown("Tower ID", towers, kListWidth);
    page.Button({"获得 Tower", "spawner.tower", {.index = towers.index}});
    Page::Hint(Format("匹配 {0} 个 Tower", towers.ids.size()));
}

void DrawGenes(const Page& page) {
    FilteredList& genes = page.options.genes;
    BeginSpawnerSection("道具 / Gene");
    if (DrawFilters(page, genes, "道具搜索 (名称 / ID)", "Gene Tag"))
        page.options.RefreshFilteredGeneOptions();
    // Leaving here also skips the safe and recommendation buttons, which are drawn only while at
    // least one gene matches.
    if (genes.IsEmpty()) return Page::Hint("当前筛选条件下没有 Gene");
    Page::Dropdown("Gene ID", genes, kListWidth);
    page.Buttons(
        {{"获得 Gene", "spawner.gene", {.index = genes.index}}, {"开启场上保险箱", "spawner.openSafes"}});
    Page::Hint(Format("匹配 {0} 个 Gene", genes.ids.size()));
    page.Buttons({{"推荐道具(离线Build码)", "spawner.recommendOffline"},
                  {"推荐道具(在线场面)", "spawner.recommendOnline"}});
}

// Has no filter: the list is the one the camp section of the game tab uses, but the command here
// acquires the food instead of spawning it in the camp.
void DrawFoods(const Page& page) {
    BeginSpawnerSection("食物");
    if (page.options.campFoods.IsEmpty()) return Page::Hint("没有配置可获得的食物");
    Page::Dropdown("食物", page.options.campFoods, kListWidth);
    page.Button({"获得食物", "camp.food.acquire"});
    Page::Hint(page.state.campFoodDebugMessage);
}

void DrawSkills(const Page& page) {
    FilteredList& skills = page.options.skills;
    BeginSpawnerSection("技能");
    if (DrawFilters(page, skills, "技能搜索 (名称 / ID)", "技能 Tag")) page.options.RefreshSkillOptions();
    // Called on each redraw. Its result tells the two reasons for an empty list apart: loaded but
    // filtered down to nothing, or not loaded at all. Either way the refresh button is the only
    // one left.
    const bool isLoaded = page.options.EnsureSkillOptions();
    if (skills.IsEmpty()) {
        Page::Hint(isLoaded ? "当前筛选条件下没有技能" : "技能列表未加载");
        return page.Button({"刷新技能列表", "spawner.refreshSkills"});
    }
    Page::Dropdown("技能 ID", skills, kListWidth);
    page.Buttons({{"获得技能", "spawner.skill", {.index = skills.index}},
                  {"刷新列表", "spawner.refreshSkills"},
                  {"获得全部被动技能", "spawner.allPassive"}});
    Page::Hint(Format("匹配 {0} 个技能", skills.ids.size()));
}

void DrawWeaponSkillSpawner(const Page& page) {
    FilteredList& skills = page.options.weaponSkills;
    BeginSpawnerSection("武器专属技能");
    if (DrawSpawnerSearchInput("专属技能搜索 (名称 / ID / 武器 ID)", skills))
        page.options.RefreshWeaponSkillSpawnOptions();
    // The result isn't needed, because this section shows the same hint for an unloaded list and
    // for a search without matches.
    page.options.EnsureWeaponSkillSpawnOptions();
    page.Button({"刷新专属技能列表", "weaponSkill.refresh"});
    Page::Hint("临时替换当前专属技能，不修改永久解锁；切换武器或结束本局后恢复正常规则。");
    if (skills.IsEmpty()) {
        Page::Hint("没有匹配的武器专属技能");
    } else {
        Page::Dropdown("专属技能", skills, kListWidth);
        // The level is an index into WeaponSkillSpawnLevels and not the level itself. The equip
        // command gets no argument, so skill and level must already be stored in the options and
        // the state.
        Page::Dropdown("技能等级", page.state.weaponSkillLevelIndex, WeaponSkillSpawnLevels, 160);
        page.Button({"生成武器专属技能", "weaponSkill.equip"});
        Page::Hint(Format("匹配 {0} 个武器专属技能", skills.ids.size()));
    }
    // Stays outside the branch, so a replaced skill can be restored even when the search matches
    // nothing.
    page.Button({"恢复当前武器专属技能", "weaponSkill.restore"});
    Page::Hint(page.state.weaponSkillSpawnMessage);
}

void DrawTokens(const Page& page) {
    FilteredList& tokens = page.options.tokens;
    BeginSpawnerSection("信物");
    if (DrawSpawnerSearchInput("信物搜索 (名称 / ID)", tokens)) page.options.RefreshTokenOptions();
    const bool isLoaded = page.options.EnsureTokenOptions();
    if (tokens.IsEmpty()) {
        Page::Hint(isLoaded ? "当前搜索条件下没有信物" : "信物列表未加载");
        // Offered only when the search can be the cause: the list is loaded and the text isn't
        // blank.
        if (isLoaded && !IsBlank(tokens.search) && UI::Button("清除搜索")) {
            tokens.search.clear();
            // Needed because the text is cleared outside the search input. In the next frame the
            // input would find it empty before and after, report no change, and the list would
            // stay filtered.
            page.options.RefreshTokenOptions();
        }
        return page.Button({"刷新信物列表", "spawner.refreshTokens"});
    }
    Page::Dropdown("信物 ID", tokens, kListWidth);
    page.Buttons({{"获得信物", "spawner.token", {.index = tokens.index}},
                  {"刷新列表", "spawner.refreshTokens"},
                  {"清除所有信物", "spawner.clearTokens"}});
    Page::Hint(Format("匹配 {0} 个信物", tokens.ids.size()));
}

void DrawChest(const Page& page) {
    BeginSpawnerSection("技能宝箱");
    if (page.options.skills.IsEmpty()) return Page::Hint("请先加载并筛选出技能");
    int number = 0;
    // Each slot holds an index into the labels of the filtered skill list, so what a slot can
    // offer changes with the skill search above. The caption counts from 1, the stored index from
    // 0.
    for (int& index : page.options.chestSkillIndices)
        Page::Dropdown(Format("第 {0} 技能", ++number), index, page.options.skills.labels, kListWidth);
    page.Button({"生成自定义技能宝箱", "spawner.chest"});
    Page::Hint("宝箱中的技能使用上方技能筛选和搜索结果");
}

void DrawObstacleClearing(const Page& page) {
    UI::Label("清理");
    if (page.options.spawnedObstacles.IsEmpty()) {
        Page::Hint("当前没有可清理的障碍物");
    } else {
        Page::Dropdown("选择场上障碍物", page.options.spawnedObstacles, kListWidth);
        // Calls the operation directly with the state, unlike the button for all obstacles below,
        // which goes through a command.
        if (UI::Button("清除选中障碍物")) ClearSelectedObstacle(page.state);
    }
    Page::Gap();
    page.Button({"清除所有障碍物", "obstacle.clear"});
}

}  // namespace

// Missing base data adds a refresh button but doesn't end the tab, since each section deals with
// its own empty list.
void DrawSpawnerTab(const Page& page) {
    UI::Label("生成相关");
    Page::Hint("按名称或 ID 搜索后，再从匹配结果中生成对象");
    Page::Gap(4);
    if (!page.options.IsDataInitialized()) {
        Page::Hint("基础数据未加载");
        page.Button({"刷新数据", "spawner.refreshAll"});
        Page::Gap();
    }
    // DrawSkills must stay ahead of DrawChest, which reads the skill list that DrawSkills has just
    // filtered and loaded.
    for (const auto section :
         {DrawTowers, DrawGenes, DrawFoods, DrawSkills, DrawWeaponSkillSpawner, DrawTokens, DrawChest})
        section(page);
}

void DrawObstacleTab(const Page& page) {
    Page::Heading("障碍物调试");
    const ObstacleSpawner* spawner = InScene<ObstacleSpawner>();
    if (!spawner) return Page::Hint("未找到 ObstacleSpawner");
    // Comes before the count and the clearing section, so that both show the same list of
    // obstacles. It takes the spawner by reference, hence the null check above.
    page.options.RefreshSpawnedObstacleOptionsIfNeeded(*spawner);
    Page::Value("当前地图障碍池: " + spawner->CurrentMapId());
    Page::Value(Format("当前场上障碍物: {0}", page.options.spawnedObstacles.ids.size()));
    Page::Value(
        Format("当前规则: 空地 {0} / 解锁块 {1}", spawner->nullSpawnCount, spawner->unlockChunkSpawnCount));
    Page::Gap();
    DrawObstacleClearing(page);

    UI::Separator();
    UI::Label("指定障碍物");
    if (page.options.obstacles.IsEmpty()) {
        Page::Hint("未加载到障碍物数据");
    } else {
        Page::Dropdown("Obstacle ID", page.options.obstacles, 300);
        page.Button({"拿出障碍物", "obstacle.pick", {.index = page.options.obstacles.index}});
        // Belongs to the branch: the refresh button joins the line of the pick button only when
        // that button was drawn.
        UI::SameLine();
    }
    page.Button({"刷新障碍物列表", "obstacle.refresh"});

    UI::Separator();
    UI::Label("随机批量生成");
    // The count is kept as text in the state, so it stays in the field between frames.
    page.NumberField("随机生成数量", page.state.obstacleSpawnCountStr, {"按规则随机生成", "obstacle.random"});
}

}  // namespace game::console
