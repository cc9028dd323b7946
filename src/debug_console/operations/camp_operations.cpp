/*
 * Carries out the console's camp commands: achievements, rescued NPCs, food and tutorials.
 * Commands for a single target take it from the selection in ConsoleState. NPC commands change a
 * copy of the permanent progress, save it if it differs, and only then touch the scene, so they
 * also work on the save alone when there is no camp spawner. Results go to the log for
 * achievements and to a message in the state for the rest; a failed tutorial command also throws
 * that message.
 */
#include "camp/camp_food_run_effect_controller.h"
#include "camp/camp_rescued_npc_placeholder_spawner.h"
#include "camp/npcs/in_run_event_npc_visual_catalog.h"
#include "camp/rescue/in_run_event_catalog.h"
#include "camp/rescue/in_run_event_persistence.h"
#include "camp/rescue/in_run_event_states.h"
#include "catalog/records/achievement_key.h"
#include "core/logging/game_log.h"
#include "debug_console/console/console_lookups.h"
#include "debug_console/operations/operations.h"
#include "meta/achievement_panel.h"
#include "meta/achievements/achievement_manager.h"
#include "meta/enemy_handbook_progress.h"
#include "meta/skin_selection_save_service.h"
#include "save/achievement_save_manager.h"
#include "save/save_manager.h"
#include "tutorials/camp_dialogue_trigger.h"

namespace game::console {
namespace {

using Spawner = CampRescuedNpcPlaceholderSpawner;
using People = InRunEventCatalog;

// Whether the parse succeeded is not passed on, so a caller that must tell a missing name checks
// for it first, as the achievement commands do.
template <class Enum>
Enum ValueNamed(const std::string& name) {
    Enum value{};
    TryParseEnum(name, value);
    return value;
}

// True when it wasn't completed before.
bool CompleteAchievement(const std::string& key) {
    // A manager in the scene handles the completion itself; without one, the key is marked
    // directly in the save.
    if (auto* manager = InScene<AchievementManager>(true))
        return manager->DebugCompleteAchievement(ValueNamed<AchievementKey>(key));
    if (AchievementSaveManager::IsAchievementCompleted(key)) return false;
    AchievementSaveManager::MarkAchievementCompleted(key);
    return true;
}

void RefreshAchievementPanels() {
    for (auto* panel : World::Current().FindAll<AchievementPanel>(true)) panel->RefreshFromSave();
}

// The rules of what is open again must listen again.
void RefreshAchievements() {
    if (auto* manager = InScene<AchievementManager>(true)) manager->Initialize();
    RefreshAchievementPanels();
}

// Removes the rescue records first and the scene objects second, and answers with the message to
// show.
std::string DeleteNpc(const std::string& id) {
    Spawner* spawner = Spawner::FindForCamp();
    // The robot's box has no rescue record, so it is handled before the save is asked for.
    if (id == CampNpcSpawnMarker::AssistantRobotBoxId)
        return spawner && spawner->DebugDeleteNpcInstances(id) > 0 ? "已删除机器人箱子"
                                                                   : "场景中没有可删除的机器人箱子";
    if (id.empty() || !SaveManager::ActiveMainProgress()) return "NPC 删除失败：当前存档不存在";

    // The untouched copy is compared later to decide whether anything needs writing.
    const InRunEventPermanentState before = InRunEventPersistence::LoadPermanentState();
    InRunEventPermanentState progress = before;
    // Removes duplicates of the record too, and the number removed goes into the message.
    const std::size_t records =
        std::erase_if(progress.RescuedNpcs, [&](const RescuedNpcRecord& npc) { return npc.NpcId == id; });
    // Assigns only the robot's part of the progress: its other fields return to their defaults,
    // while the flag stays set and the rest of the state is kept.
    if (id == People::AssistantRobotNpcId)
        static_cast<AssistantRobotProgress&>(progress) = {.AssistantRobotUnlockStateInitialized = true};
    // Unchanged progress skips the write. A failed write returns before any object is deleted, so
    // the scene doesn't run ahead of the save.
    if (progress != before && !InRunEventPersistence::SavePermanentState(progress, true, true))
        return "NPC 删除失败：存档不可用";
    // The handbook's discoveries go together with this NPC, but only after the save above has gone
    // through.
    if (id == People::BookSpiritNpcId) EnemyHandbookProgress::ResetDiscoveryState();
    const std::int32_t objects = spawner ? spawner->DebugDeleteNpcInstances(id) : 0;
    if (records == 0 && objects == 0) return id + " 没有可删除的解救记录或 Camp 实例";
    const NpcPresentationEntry* entry = InRunEventNpcVisualCatalog::Get(id);
    return Format("已删除 {0} 及其关联物品，同时清理解救记录 {1} 条{2}", id, records,
                  entry && entry->AlwaysInCamp ? "；该 NPC 为常驻角色，重进 Camp 后会恢复" : "");
}

// Records the rescue first, then spawns the NPC if a camp spawner exists. Repeating it for a
// rescued NPC adds no second record but still spawns.
std::string RescueNpc(const std::string& id) {
    Spawner* spawner = Spawner::FindForCamp();
    if (id == CampNpcSpawnMarker::AssistantRobotBoxId) {
        // This text stands when there is no spawner; otherwise the spawner receives the string to
        // fill in.
        std::string outcome = "机器人箱子生成失败：当前不在 Camp 场景";
        if (spawner) spawner->DebugSpawnAssistantRobotBox(outcome);
        return outcome;
    }
    if (id.empty() || !SaveManager::ActiveMainProgress()) return "NPC 解救失败：当前存档不存在";

    const InRunEventPermanentState before = InRunEventPersistence::LoadPermanentState();
    InRunEventPermanentState progress = before;
    // Points into `progress`, so writing through it changes the copy that is saved. The push_back
    // below could move the records, but it runs only when this pointer is null.
    RescuedNpcRecord* record = progress.TryGetRescueRecord(id);
    // His introduction brings the gifts. A merging write would mark it as heard again.
    const bool repeatsIntroduction =
        record && id == People::IllusionistNpcId && SkinSelectionSaveService::HasMissingIllusionistGifts();
    if (repeatsIntroduction) record->CampIntroductionCompleted = false;
    const bool isNew = !record;
    // The battle ordinal is at least 1: with no battle started yet, 0 becomes 1, while 7 stays 7.
    if (isNew)
        progress.RescuedNpcs.push_back(
            {.NpcId = id, .BattleOrdinal = std::max(progress.TotalBattleStarts, 1)});
    // Rescuing the blacksmith unlocks the robot as well, and both flags are set together.
    if (id == People::BlacksmithNpcId || id == People::AssistantRobotNpcId)
        progress.AssistantRobotUnlocked = progress.AssistantRobotUnlockStateInitialized = true;
    // The last argument is true just for the repeated introduction, so that the flag cleared above
    // isn't merged back.
    if (progress != before && !InRunEventPersistence::SavePermanentState(progress, true, repeatsIntroduction))
        return "NPC 解救失败：存档不可用";
    // The saved record is enough here: the NPC appears on the next visit to the camp.
    if (!spawner)
        return isNew ? "已解救 " + id + "；进入 Camp 后会自动生成"
                     : id + " 已处于解救状态；进入 Camp 后会自动生成";
    std::string outcome;
    spawner->DebugSpawnNpc(id, outcome);
    return (isNew ? "已解救 " + id + "；" : id + " 已处于解救状态；") + outcome;
}

const std::string& SelectedTutorial(const ConsoleState& state) {
    // The clamp keeps a stray index on the nearest key instead of reading outside the array.
    return CampTutorialResetKeys[static_cast<std::size_t>(
        ClampIndex(state.campTutorialResetIndex, CampTutorialResetKeys.size()))];
}

}  // namespace

// ---- achievements

void GrantAchievement(ConsoleState& state) {
    const std::string key = state.options.achievements.SelectedId();
    if (key.empty()) return;
    // Asked before the refresh, and used only to choose the log line; the refresh runs in both
    // cases.
    const bool isNew = CompleteAchievement(key);
    RefreshAchievements();
    GameLog::LogFormat(isNew ? "[DbgHelperVesk] 已获得成就: {0}" : "[DbgHelperVesk] 成就已经获得: {0}", key);
}

void ClearAchievement(ConsoleState& state) {
    const std::string key = state.options.achievements.SelectedId();
    if (key.empty()) return;
    const bool hadProgress = AchievementSaveManager::ClearAchievement(ValueNamed<AchievementKey>(key), true);
    RefreshAchievements();
    GameLog::LogFormat(hadProgress ? "[DbgHelperVesk] 已清除成就及其累计进度: {0}"
                                   : "[DbgHelperVesk] 已重置成就监听，当前没有已保存进度: {0}",
                       key);
}

void GrantAllAchievements(ConsoleState& state) {
    // count_if calls the function once for each id, so the counting also does the granting. With
    // 40 ids of which 37 were complete, it logs 3. The panels are refreshed once afterwards, not
    // per achievement.
    const auto added = std::ranges::count_if(state.options.achievements.ids, CompleteAchievement);
    RefreshAchievements();
    GameLog::LogFormat("[DbgHelperVesk] 已获得所有成就，本次新增 {0} 个", added);
}

void ClearAllAchievements() {
    // The save is emptied before the refresh, so that the manager and panels start again from the
    // cleared progress.
    AchievementSaveManager::Reset();
    RefreshAchievements();
    GameLog::LogInfo("[DbgHelperVesk] 已清除所有成就及累计进度，成就条件监听已重新注册");
}

// ---- people and food

void DebugRescueAndSpawnCampNpc(ConsoleState& state) {
    state.campNpcDebugMessage = RescueNpc(state.options.campNpcs.SelectedId());
}

void DebugDeleteCampNpc(ConsoleState& state) {
    state.campNpcDebugMessage = DeleteNpc(state.options.campNpcs.SelectedId());
}

void DebugDeleteAllCampNpcs(ConsoleState& state) {
    // The failure text is set first and stays if the function returns early.
    state.campNpcDebugMessage = "NPC 删除失败：当前存档不存在";
    if (!SaveManager::ActiveMainProgress()) return;
    // Counted before the reset, which clears the records that the message reports.
    const std::size_t records = InRunEventPersistence::LoadPermanentState().RescuedNpcs.size();
    InRunEventPersistence::ResetNpcRescueProgress();
    if (Spawner* spawner = Spawner::FindForCamp()) spawner->DebugDeleteAllNpcInstances();
    state.campNpcDebugMessage =
        Format("已删除全部 NPC 及其场景物品，同时清理解救记录 {0} 条；常驻 NPC 重进 Camp 后会恢复", records);
}

void DebugSpawnCampFood(ConsoleState& state) {
    // Stays as the answer outside the camp; a spawner gets the same string to write its own
    // outcome.
    state.campFoodDebugMessage = "食物生成失败：当前不在 Camp 场景";
    if (Spawner* spawner = Spawner::FindForCamp())
        spawner->DebugSpawnFood(ValueNamed<CampFoodType>(state.options.campFoods.SelectedId()),
                                state.campFoodDebugMessage);
}

void DebugAcquireCampFood(ConsoleState& state) {
    // With a run effect controller in the scene the food takes effect at once; otherwise the
    // command falls back to spawning it in the camp.
    auto* meal = InScene<CampFoodRunEffectController>();
    if (!meal) return DebugSpawnCampFood(state);
    meal->DebugSetActiveFood(ValueNamed<CampFoodType>(state.options.campFoods.SelectedId()),
                             state.campFoodDebugMessage);
}

// ---- the camp's tutorials

bool CanResetCampTutorials() {
    const auto* trigger = InScene<CampDialogueTrigger>();
    return trigger && trigger->IsActiveAndEnabled();
}

void ResetCampTutorial(ConsoleState& state) {
    std::string& message = state.campTutorialResetMessage;
    // Works without a trigger in the scene, unlike the restart below. The same message is kept for
    // the window and thrown to the caller.
    if (!CampDialogueTrigger::TryResetArea(SelectedTutorial(state), message)) ThrowInvalidOperation(message);
}

void RestartCampTutorial(ConsoleState& state) {
    std::string& message = state.campTutorialResetMessage;
    auto* trigger = InScene<CampDialogueTrigger>();
    // The next step uses the pointer, so this relies on the throw not returning.
    if (!trigger) ThrowInvalidOperation("请先进入营地");
    if (!trigger->TryRestartTutorialForDebug(SelectedTutorial(state), message))
        ThrowInvalidOperation(message);
    // Reached only after a successful restart, so a failure leaves the menu open with its message.
    state.showMenu = false;
}

void ResetAllCampTutorials(ConsoleState& state) {
    std::string& message = state.campTutorialResetMessage;
    if (!CampDialogueTrigger::TryResetAllAreas(message)) ThrowInvalidOperation(message);
}

}  // namespace game::console
