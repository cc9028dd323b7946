// The tabs Build and Command.

#include "debug_console/operations/operations.h"
#include "debug_console/tabs/console_page.h"
#include "diagnostics/build_transfer/build_transfer_service.h"
#include "engine/window/screen.h"
#include "engine/window/window.h"
#include "tutorials/dialogue/dialogue_manager.h"

namespace game::console {
namespace {

using UI = VeskUI;
using Page = ConsolePage;

Window& Desktop() {
    return World::Current().Module<Screen>().Window();
}

void BeginCommandSection(std::string_view title, std::string_view description) {
    UI::Label(title);
    Page::Hint(description);
    Page::Gap();
}

// Draws the dialogue replay in stages and stops with a hint at the first thing missing: an enabled
// DialogueManager, then any preset to play. The refresh button is drawn before these tests, so it
// can be reached in each case.
void DrawDialogueTestCommand(const Page& page) {
    DialogueReplay& dialogues = page.state.dialogues;
    BeginCommandSection("Camp / Camp NPC 对话测试",
                        "选择已有对话直接播放，台词、人物顺序、播放模式和句间参数全部沿用正式代码。");
    // Comes before the presets are tested or drawn, so that this frame already shows the current
    // sources.
    dialogues.RefreshDialogueTestSourcesIfChanged();
    page.Button({"刷新已有对话", "dialogue.refresh"});
    const DialogueManager* manager = DialogueManager::TryGetExisting();
    if (!manager || !manager->IsActiveAndEnabled())
        return Page::Hint("当前场景没有启用的 DialogueManager，请进入 Camp。");
    if (dialogues.presets.IsEmpty()) return Page::Hint("暂无可播放对话，等待玩家和 NPC 生成后点击刷新。");
    Page::Hint(dialogues.SourceSummary());
    // A new group refills the presets before the next dropdown is drawn, so that list never shows
    // a frame of the old group.
    if (Page::Dropdown("对话来源", dialogues.groups, 420)) dialogues.RefreshVisibleDialogueTestPresets();
    Page::Dropdown("已有对话", dialogues.presets, 560);
    Page::Hint(dialogues.GetDialogueTestUnavailableReason());
    page.Button({"播放所选对话", "dialogue.play"});
    Page::Value(dialogues.Message());
    for (const auto& [label, playback] : dialogues.History())
        Page::Hint(label + "：" +
                   (playback.IsCancelled()   ? "已被打断/取消"
                    : playback.IsCompleted() ? "已完成"
                                             : "排队/播放中"));
}

// The buttons exist only while CanResetCampTutorials agrees. Otherwise a hint takes their place
// and the chosen area is left as it was.
void DrawCampTutorialResetCommand(const Page& page) {
    BeginCommandSection(
        "营地教学重置 / 完整演出",
        "重置武器台、飞船或传送教学，无需删档或打一轮。只清除教学记录，保留已解救 NPC 和解锁进度。");
    if (!CanResetCampTutorials()) return Page::Hint("请进入营地后使用。仅查看台词可使用上方的对话回放。");
    Page::Dropdown("教学区域", page.state.campTutorialResetIndex, CampTutorialResetLabels, 420);
    page.Button({"重置所选教学", "tutorial.reset"});
    page.Button({"重置并立即演出（含运镜）", "tutorial.play"});
    page.Button({"重置全部三处教学", "tutorial.resetAll"});
    Page::Value(page.state.campTutorialResetMessage);
}

void DrawRuntimeCountQueryCommand(const Page& page) {
    BeginCommandSection("运行时数量查询",
                        "点击后采集一次当前 LightPhysics 活跃碰撞体、BulletRuntime、Seed 与 Fruit 数量。");
    page.Button({"查询数量", "command.counts"});
    Page::Value(page.state.runtimeCountQueryResult);
}

void DrawFixedEnemyCircleCommand(const Page& page) {
    BeginCommandSection("固定敌人环形生成",
                        "在场地中心半径 5 的圆周均匀生成全部普通 E_XX 敌人，附加选择的 EnemyGE 后锁定位置。");
    // Without tags the section ends here, which hides the kill button along with the spawn button.
    if (page.options.enemyTags.IsEmpty()) return Page::Hint("未找到 EnemyGE");
    // Borrows the labels of enemyTags but keeps an index of its own, so a choice made here does
    // not move the selection of that list.
    Page::Dropdown("EnemyGE", page.options.commandEnemyTagIndex, page.options.enemyTags.labels, 260);
    UI::SameLine();
    page.Buttons({{"生成敌人", "command.spawn"}, {"-KillAll", "enemy.killAll"}});
}

}  // namespace

// Mixes two kinds of buttons. Those that use the clipboard do their work right here, while the
// others run rows of the operation table on the shared buildCode field.
void DrawBuildTab(const Page& page) {
    ConsoleState& state = page.state;
    Page::Heading("Build码");
    UI::InputText("Build码", state.buildCode, 180);
    UI::SameLine();
    page.Button({"清除", "build.clear"});
    if (UI::Button("导出并复制Build码")) {
        // The code goes to a local variable and on to the clipboard, so the text field stays
        // unchanged. An empty result leaves the clipboard as it was.
        const std::string code = BuildTransferService::ExportCurrentBuildToCode();
        if (!code.empty()) Desktop().SetClipboardText(code);
    }
    UI::SameLine();
    // ImportBuildCode throws when it is refused, and no operation row stands around it here, so
    // the call needs its own Try. This way of importing includes the skills.
    if (UI::Button("通过剪切板导入Build码"))
        Page::Try([] { ImportBuildCode(Desktop().ClipboardText(), true); });
    page.Button({"导出Build", "build.export"});
    UI::SameLine();
    if (UI::Button("复制Build码")) Desktop().SetClipboardText(state.buildCode);
    UI::SameLine();
    page.Buttons({{"导入Build", "build.import"}, {"导入Build(无技能)", "build.importNoSkills"}});
    UI::Separator();
    UI::Checkbox("复制手持物品(~键)", state.duplicateItemEnabled);
}

void DrawCommandTab(const Page& page) {
    Page::Heading("指令");
    DrawDialogueTestCommand(page);
    // These sections share one signature and are drawn in the order listed, each behind a
    // separator. A new section of the same form only needs an entry here.
    for (const auto section :
         {DrawCampTutorialResetCommand, DrawRuntimeCountQueryCommand, DrawFixedEnemyCircleCommand}) {
        Page::Gap();
        UI::Separator();
        Page::Gap();
        section(page);
    }
}

}  // namespace game::console
