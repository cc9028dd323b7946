#include "debug_console/operations/dialogue_replay.h"

#include "camp/altars/camp_weapon_unlock_presentation.h"
#include "camp/npcs/camp_npc_controller.h"
#include "camp/npcs/camp_npc_function_unlock_catalog.h"
#include "camp/rescue/in_run_event_catalog.h"
#include "core/logging/game_log.h"
#include "debug_console/console/console_lookups.h"
#include "field/entities/player_controller.h"
#include "tutorials/camp_dialogue_trigger.h"
#include "tutorials/dialogue/dialogue_manager.h"

namespace game::console {
namespace {

constexpr double kCheckSeconds = 0.5;
constexpr std::size_t kHistoryLength = 6;
constexpr std::string_view kCampGroup = "Camp";

std::vector<CampNpcController*> AllNpcs() {
    auto npcs = World::Current().FindAll<CampNpcController>(true);
    std::ranges::sort(npcs, {}, [](const CampNpcController* npc) { return npc->InstanceId(); });
    return npcs;
}

std::string GetDialogueTestSourceSignature() {
    const PlayerController* player = PlayerController::MainPlayer();
    std::string signature =
        player ? Format("{0}:{1}", player->InstanceId(), player->Object().IsActive()) : "none";
    for (const CampNpcController* npc : AllNpcs())
        signature += Format("|{0}:{1}:{2}:{3}", npc->InstanceId(), npc->NpcId(), npc->Object().IsActive(),
                            npc->DialogueAnchor().InstanceId());
    return signature;
}

}  // namespace

void DialogueReplay::RefreshDialogueTestSourcesIfChanged() {
    const double now = World::Current().Clock().UnscaledTime();
    if (dialogueTestSourceSignature_ && now < dialogueTestNextSourceCheck_) return;
    dialogueTestNextSourceCheck_ = now + kCheckSeconds;
    if (dialogueTestSourceSignature_ != GetDialogueTestSourceSignature()) RefreshDialogueTestPresets();
}

void DialogueReplay::RefreshDialogueTestPresets() {
    const std::string group = groups.SelectedId(), label = presets.SelectedLabel();
    dialogueTestSourceSignature_ = GetDialogueTestSourceSignature();
    dialogueTestPresets_.clear();
    groups.Clear();
    if (PlayerController::MainPlayer()) {
        AddDialogueTestPreset("Camp · 武器教学", CampDialogueTrigger::CreateTutorialDialogue("weapon"),
                              nullptr);
        AddDialogueTestPreset("Camp · 飞船教学（完整四段）",
                              CampDialogueTrigger::CreateTutorialDialogue("item"), nullptr);
        AddDialogueTestPreset("Camp · 传送教学", CampDialogueTrigger::CreateTutorialDialogue("teleport"),
                              nullptr);
    }
    const auto npcs = AllNpcs();
    for (CampNpcController* npc : npcs) AddPresetsOf(*npc);

    groups.Select(groups.PositionOf(group));
    RefreshVisibleDialogueTestPresets();
    const auto kept = std::ranges::find(presets.labels, label);
    if (kept != presets.labels.end()) presets.index = static_cast<int>(kept - presets.labels.begin());
    dialogueTestSourceSummary_ =
        Format("检测到 NPC {0} 个（在场 {1}，未初始化 {2}），对话 {3} 段", npcs.size(),
               std::ranges::count_if(npcs, [](const auto* npc) { return npc->Object().IsActive(); }),
               std::ranges::count_if(npcs, [](const auto* npc) { return npc->NpcId().empty(); }),
               dialogueTestPresets_.size());
    dialogueTestMessage_ = "列表自动跟踪人物变化；切换语言后可点击刷新。";
}

void DialogueReplay::AddPresetsOf(CampNpcController& npc) {
    using People = InRunEventCatalog;
    const std::string& id = npc.NpcId();
    const InRunEventDefinition* event = People::GetByNpcId(id);
    const std::string prefix = "Camp NPC · " + (event ? event->NpcName() + " (" + id + ")" : id);
    const auto add = [&](const char* name, std::optional<DialogueData> dialogue) {
        AddDialogueTestPreset(prefix + name, std::move(dialogue), &npc);
    };
    const std::size_t before = dialogueTestPresets_.size();
    if (event) {
        add(" · 回营介绍", npc.CreateCampIntroductionDialogue());
        add(" · 日常闲聊", npc.CreateCampInteractionDialogue());
    }
    if (const auto* function = CampNpcFunctionUnlockCatalog::TryGet(id)) {
        add(" · 功能解锁需求", npc.CreateFunctionRequestDialogue(*function));
        add(" · 解锁感谢", npc.CreateFunctionThankYouDialogue(*function));
    }
    if (id == People::AssistantRobotNpcId) {
        add(" · 初次介绍", npc.CreateAssistantRobotDialogue(1));
        add(" · 工具箱介绍", npc.CreateAssistantRobotDialogue(2));
    }
    if (id == People::CookNpcId) {
        add(" · 首次供餐", npc.CreateCookFoodDialogue(true, false));
        add(" · 日常供餐", npc.CreateCookFoodDialogue(false, false));
        add(" · 餐后对白", npc.CreateCookFoodDialogue(false, true));
    }
    if (const PlayerController* player = PlayerController::MainPlayer();
        player && id == People::BlacksmithNpcId)
        AddDialogueTestPreset(
            "Camp · 武器解锁演出对白",
            CampWeaponUnlockPresentation::CreateDialogue(&npc.DialogueAnchor(), &player->Object()), &npc);
    if (id == People::AltarRestorerNpcId)
        AddDialogueTestPreset("Camp · 祭坛修复演出对白",
                              CampAltarRepairPresentation::CreateDialogue(&npc.DialogueAnchor()), &npc);
    if (dialogueTestPresets_.size() == before) add(" · 对话状态", {});
}

void DialogueReplay::AddDialogueTestPreset(std::string label, std::optional<DialogueData> dialogue,
                                           CampNpcController* npc) {
    constexpr const char* kPlayModes[] = {"Simultaneous", "Queue", "Interrupt"};
    const std::string group =
        npc ? "NPC · " + (npc->NpcId().empty() ? npc->Name() : npc->NpcId()) : std::string(kCampGroup);
    if (groups.PositionOf(group) < 0) groups.Add(group, group);
    if (dialogue)
        label += Format(" · {0} 句 · {1}", dialogue->Lines.size(),
                        kPlayModes[static_cast<int>(dialogue->PlayMode)]);
    dialogueTestPresets_.push_back({group, std::move(label), std::move(dialogue), npc});
}

void DialogueReplay::RefreshVisibleDialogueTestPresets() {
    presets = {};
    for (std::size_t i = 0; i < dialogueTestPresets_.size(); ++i)
        if (dialogueTestPresets_[i].group == groups.SelectedId())
            presets.Add(ToText(i), dialogueTestPresets_[i].label);
}

const DialogueReplay::Preset* DialogueReplay::Selected() const {
    const auto position = TryParseInt(presets.SelectedId());
    return position ? &dialogueTestPresets_[static_cast<std::size_t>(*position)] : nullptr;
}

std::string DialogueReplay::GetDialogueTestUnavailableReason() const {
    const Preset* preset = Selected();
    if (!preset) return "";
    if (preset->group != kCampGroup) {
        if (!preset->npc) return "NPC 已移除，等待列表自动刷新。";
        if (preset->npc->NpcId().empty())
            return "NPC 控制器尚未初始化，没有取得 NpcId；等待生成完成后列表会自动更新。";
        if (!preset->npc->Object().IsActive()) return "NPC 根对象尚未激活；激活后可直接播放。";
    }
    if (!preset->dialogue) return "该 NPC 当前没有配置可回放的对话。";
    if (preset->dialogue->Lines.empty()) return "正式构建器返回了空台词，请检查当前语言的对话配置。";
    for (const DialogueLine& line : preset->dialogue->Lines) {
        if (line.HasCustomTarget && !line.FollowTarget) return "对话跟随目标尚未就绪，请刷新后重试。";
        if (!line.HasCustomTarget && !PlayerController::MainPlayer())
            return "玩家尚未生成，等待列表自动刷新。";
    }
    return "";
}

void DialogueReplay::PlayDialogueTest() {
    const Preset* preset = Selected();
    DialogueManager* manager = DialogueManager::TryGetExisting();
    if (!preset || !manager) return;
    dialogueTestMessage_ = GetDialogueTestUnavailableReason();
    if (!dialogueTestMessage_.empty()) return;
    dialogueTestHistory_.push_back({Format("#{0} {1}", ++dialogueTestSubmissionCount_, preset->label),
                                    manager->Play(*preset->dialogue)});
    if (dialogueTestHistory_.size() > kHistoryLength)
        dialogueTestHistory_.erase(dialogueTestHistory_.begin());
    dialogueTestMessage_ = Format("已按正式代码参数提交第 {0} 次测试", dialogueTestSubmissionCount_);
    GameLog::LogInfo("[DbgHelperVesk] 对话测试 " + dialogueTestHistory_.back().label);
}

}  // namespace game::console
