/*
 * Keeps a live entry for each achievement that can still be earned: its progress and a handler
 * that owns its listeners. Creation loads the save, then joins the catalog's records with the rule
 * table. The rules report through AddProgress, which clamps the value, marks a completion in the
 * save and then raises the events. Whether something is completed is asked of the save, not of the
 * entries. Totals and completions are saved on a timer outside combat, and on pause, quit and
 * destruction; the spoiled flags travel with the run's checkpoint.
 */
#include "meta/achievements/achievement_manager.h"

#include <algorithm>

#include "catalog/black_board/game_black_board.h"
#include "engine/registry/register.h"
#include "engine/time/frame_clock.h"
#include "run/loop/level_manager.h"
#include "save/achievement_save_manager.h"
#include "save/format/save_fields.h"
#include "save/run_checkpoint_data.h"

namespace game {
namespace {

// A least distance between two timed saves, not a fixed beat, since combat can put one off.
constexpr float kAutoSaveInterval = 30;

constexpr std::string_view kSpoiledVictories = "SpoiledVictories";
REGISTER_SAVE_FIELDS({SaveField::Of<IdList>(kSpoiledVictories, {.run = 64}, RunOnlyKeys)});

}  // namespace

REGISTER_TYPE(AchievementManager);

void AchievementBase::AddProgress(std::int32_t amount) {
    Manager.AddProgress(Key, amount);
}

// The file must be loaded first: Initialize asks it what is completed and how far the stored
// totals have come.
void AchievementManager::OnCreate() {
    AchievementSaveManager::Load();
    Initialize();
}

// The timer runs on during combat. After a fight of 40 the first update outside combat saves at
// once, and only then does the count start from 0 again.
void AchievementManager::OnUpdate() {
    autoSaveTimer_ += Clock().Delta();
    // A hard disk would hold a fight up for a tenth of a second.
    if (autoSaveTimer_ < kAutoSaveInterval || LevelManager::IsInCombat()) return;
    autoSaveTimer_ = 0;
    AchievementSaveManager::Save(false);
}

void AchievementManager::OnApplicationPause(bool isPaused) {
    if (isPaused) AchievementSaveManager::Save(true);
}

void AchievementManager::OnApplicationQuit() {
    AchievementSaveManager::Save(true);
}

void AchievementManager::OnDestroy() {
    AchievementSaveManager::Save(true);
    Clear();
}

void AchievementManager::Initialize() {
    Clear();
    const GameBlackBoard* board = GameBlackBoard::Instance();
    if (!board) return GameLog::LogError("AchievementManager: GameBlackBoard 未初始化。");
    for (const Ref<AchievementDataSO>& record : board->GetAllAchievements()) {
        // The rule is looked up before the key is parsed, so a record with a bad key and one
        // without a rule each get their own warning and are both passed over below.
        const AchievementRule* rule = AchievementHandlerRegistry::Find(record->Key);
        if (AchievementKey key{}; !TryParseEnum(record->Key, key))
            GameLog::LogWarning("AchievementManager: 成就 " + record->ID + " 的 Key 无效或为空，跳过。");
        else if (!rule)
            GameLog::LogWarning(Format("AchievementManager: 未找到成就 [{0}] 的处理类。", EnumName(key)));
        if (!rule || IsAchievementCompleted(rule->key)) continue;
        Entry& entry = achievements_[rule->key];
        entry = {{.Target = rule->ResolveTarget(*record)},
                 std::make_unique<AchievementBase>(*this, rule->key)};
        // Brings the entry up to the file's total before anything listens. It bypasses Count, so
        // the total isn't added to the file twice. With 997 stored of 1000, 3 are left to earn; a
        // total at or over the target completes it here.
        if (rule->storedProgress) AddProgress(rule->key, rule->storedProgress());
        rule->registerListeners(*entry.handler);
    }
    GameLog::LogInfo(
        Format("[AchievementManager] 初始化完成，注册了 {0} 个成就处理器。", achievements_.size()));
}

void AchievementManager::AddProgress(AchievementKey key, std::int32_t amount) {
    Entry* entry = amount != 0 ? achievements_.Find(key) : nullptr;
    if (!entry || entry->state.IsCompleted) return;
    AchievementRuntimeState& state = entry->state;
    // The sum is made in 64 bits so that it can't overflow before it is clamped. 4999 + 5 of 5000
    // gives 5000, and 3 - 10 gives 0.
    state.Current = static_cast<std::int32_t>(
        std::clamp<std::int64_t>(std::int64_t{state.Current} + amount, 0, state.Target));
    const bool isReached = state.IsCompleted = state.Current >= state.Target;
    // Written first: a listener that fails must not cost the player an achievement.
    if (isReached) {
        // Entries are made only for keys that have a rule, so this lookup finds one.
        GameLog::LogInfo(AchievementHandlerRegistry::Find(key)->completionLog);
        AchievementSaveManager::MarkAchievementCompleted(EnumName(key));
    }
    // Raised even if the clamp left the value as it was, and before the completion event.
    OnProgressChanged.Raise(key, state.Current, state.Target);
    if (isReached) OnAchievementCompleted.Raise(key);
}

bool AchievementManager::IsAchievementCompleted(AchievementKey key) {
    return AchievementSaveManager::IsAchievementCompleted(EnumName(key));
}

// The file is asked first, so an entry that has just reached 5000 of 5000 is also told as 1 of 1.
// Empty for a key that is neither completed nor watched.
std::optional<AchievementRuntimeState> AchievementManager::TryGetProgress(AchievementKey key) const {
    if (IsAchievementCompleted(key)) return AchievementRuntimeState{1, 1, true};
    const Entry* entry = achievements_.Find(key);
    return entry ? std::optional(entry->state) : std::nullopt;
}

bool AchievementManager::DebugCompleteAchievement(AchievementKey key) {
    if (key == AchievementKey::None || IsAchievementCompleted(key)) return false;
    // With an entry, adding the whole target reaches it from any progress, and both events are
    // raised. Without one, the completion is written directly and no progress is told.
    if (const Entry* entry = achievements_.Find(key)) {
        AddProgress(key, entry->state.Target);
        return IsAchievementCompleted(key);
    }
    AchievementSaveManager::MarkAchievementCompleted(EnumName(key));
    OnAchievementCompleted.Raise(key);
    return true;
}

void AchievementManager::CaptureCheckpoint(RunCheckpointData& checkpoint) const {
    IdList spoiled;
    for (const auto& [key, entry] : achievements_)
        if (entry.handler->IsSpoiled && !IsAchievementCompleted(key)) spoiled.emplace_back(EnumName(key));
    checkpoint.Apply(kSpoiledVictories, SaveValue(std::move(spoiled)));
}

// Needs the handlers that Initialize makes. Each flag is overwritten, not just raised, so what was
// spoiled in the run before doesn't leak into the restored one.
void AchievementManager::RestoreCheckpoint(const RunCheckpointData& checkpoint) {
    const SaveValue* value = checkpoint.TryGetValue(kSpoiledVictories);
    const IdList* spoiled = value ? value->TryGet<IdList>() : nullptr;
    for (auto& [key, entry] : achievements_) entry.handler->IsSpoiled = ListHolds(spoiled, EnumName(key));
}

}  // namespace game
