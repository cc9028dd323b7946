#pragma once

#include "core/vocabulary/game_mode.h"
#include "save/main_progress_data.h"

#include <algorithm>

namespace game {

// Which maps are open. All but the forest are bought with crystals. It is a view of one moment's main save.
class SceneUnlockProgress {
public:
    static constexpr std::string_view SceneIds[] = {"Forest", "Desert", "Snow", "Crystal"};
    // As players see them, wherever they choose one.
    static constexpr std::string_view SceneIdsInOrderOfShow[] = {"Forest", "Snow", "Crystal", "Desert"};
    static_assert(std::ranges::is_permutation(SceneIds, SceneIdsInOrderOfShow),
                  "Each land stands in both lists.");
    static constexpr std::int32_t Cost = 500;

    explicit SceneUnlockProgress(const MainProgressData* record);
    static SceneUnlockProgress Load();

    // Ids are compared without regard to case.
    bool IsUnlocked(std::string_view id) const;
    // The patch that would buy it; none when it can't be bought.
    static std::optional<MainProgressData> TryCreatePurchase(const MainProgressData* record,
                                                             std::string_view id);
    static bool TryPurchase(std::string_view id);

private:
    // Above 0 all maps are open; below 0 only the developer's own list counts.
    std::int32_t debugOverride_ = 0;
    IdList unlocked_;
};

// Which game modes are open: each needs a wave of endless play. It is a view of one moment's main save.
class GameModeUnlockProgress {
public:
    explicit GameModeUnlockProgress(const MainProgressData* record);
    static GameModeUnlockProgress Load();
    // How far endless play lets anybody come is measured in docs/balance.md.
    static std::int32_t RequiredWave(EGameMode mode);

    std::int32_t HighestClearedEndlessWave() const { return highestWave_; }
    bool IsUnlocked(EGameMode mode, bool available = true) const;
    bool IsSceneUnlocked(std::string_view sceneId) const { return sceneProgress_.IsUnlocked(sceneId); }
    // Open, and never chosen yet.
    bool IsUnread(EGameMode mode) const;

    // None unless the wave is a new best.
    static std::optional<MainProgressData> CreateClearUpdate(const MainProgressData& record, bool endless,
                                                             std::int32_t clearedWave);
    static void RecordClear(bool endless, std::int32_t clearedWave);
    static bool MarkSeen(EGameMode mode);

private:
    std::int32_t highestWave_ = 0;
    IdList seenModes_;
    bool legacyModesUnlocked_ = false;
    SceneUnlockProgress sceneProgress_;
};

}  // namespace game
