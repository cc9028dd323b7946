#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "catalog/records/achievement_data.h"
#include "catalog/records/achievement_key.h"
#include "core/prelude.h"
#include "engine/base/ordered_map.h"
#include "engine/scene/component.h"

namespace game {

class AchievementManager;
class RunCheckpointData;

// One achievement while it can be earned. What listens in its name ends with it.
class AchievementBase : public Receiver {
public:
    AchievementBase(AchievementManager& manager, AchievementKey key) : Manager(manager), Key(key) {}

    AchievementManager& Manager;
    const AchievementKey Key;
    // The run has broken what its victory asks for. Nothing forgives that before the run ends.
    bool IsSpoiled = false;

    void AddProgress(std::int32_t amount);
    void AddProgressIf(bool isMet) { AddProgress(isMet ? 1 : 0); }
    // A value that the rule remembers between events.
    template <class T>
    T& Keep(T first = {}) {
        const auto value = std::make_shared<T>(std::move(first));
        kept_.push_back(value);
        return *value;
    }

private:
    std::vector<std::shared_ptr<void>> kept_;
};

// How one achievement is earned.
struct AchievementRule {
    AchievementKey key;
    void (*registerListeners)(AchievementBase&);
    const char* completionLog;
    // 0 leaves the target to the record.
    std::int32_t fixedTarget = 0;
    // Only for those that count over all runs.
    std::int32_t (*storedProgress)() = nullptr;

    std::int32_t ResolveTarget(const AchievementDataSO& record) const {
        return fixedTarget > 0 ? fixedTarget : std::max(1, record.TargetValue);
    }
};

struct AchievementHandlerRegistry {
    // Both null for a key that names no achievement.
    static const AchievementRule* Find(AchievementKey key);
    static const AchievementRule* Find(std::string_view keyName);
};

struct AchievementRuntimeState {
    std::int32_t Current = 0;
    std::int32_t Target = 1;
    bool IsCompleted = false;
};

// Watches a run for the achievements that aren't earned yet. Only completions and the lifetime counters
// outlast the scene. It must be made after the level manager, which clears the events that rules listen to.
class AchievementManager : public Component {
public:
    // Tells the progress and the target.
    Event<AchievementKey, std::int32_t, std::int32_t> OnProgressChanged;
    Event<AchievementKey> OnAchievementCompleted;

    void OnCreate() override;
    void OnUpdate() override;
    void OnApplicationPause(bool isPaused) override;
    void OnApplicationQuit() override;
    void OnDestroy() override;

    // Makes all rules anew, from what the file says.
    void Initialize();
    void Clear() { achievements_.clear(); }
    // The amount may be negative.
    void AddProgress(AchievementKey key, std::int32_t amount);
    // One that the file lists is at 1 of 1.
    std::optional<AchievementRuntimeState> TryGetProgress(AchievementKey key) const;
    static bool IsAchievementCompleted(AchievementKey key);
    // True when this call has completed it.
    bool DebugCompleteAchievement(AchievementKey key);

    void CaptureCheckpoint(RunCheckpointData& checkpoint) const;
    void RestoreCheckpoint(const RunCheckpointData& checkpoint);

private:
    struct Entry {
        AchievementRuntimeState state;
        std::unique_ptr<AchievementBase> handler;
    };

    OrderedMap<AchievementKey, Entry> achievements_;
    float autoSaveTimer_ = 0;
};

}  // namespace game
