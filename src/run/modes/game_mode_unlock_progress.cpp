#include "run/modes/game_mode_unlock_progress.h"

#include "economy/currency_manager.h"
#include "engine/base/text.h"
#include "engine/registry/type_info.h"
#include "save/earned_progress.h"
#include "save/save_manager.h"

namespace game {
namespace {

using Field = MainProgressField;

std::shared_ptr<const MainProgressData> StoredProgress() {
    SaveManager* saves = SaveManager::TryGetExisting();
    return saves ? saves->TryReadMainSaveSnapshot() : nullptr;
}

bool HoldsIgnoringCase(const IdList& ids, std::string_view id) {
    return std::ranges::any_of(ids, [&](const std::string& held) { return EqualsIgnoringCase(held, id); });
}

// As the game spells it; empty for what is no map.
std::string_view KnownScene(std::string_view id) {
    for (const std::string_view known : SceneUnlockProgress::SceneIds)
        if (EqualsIgnoringCase(known, id)) return known;
    return {};
}

}  // namespace

SceneUnlockProgress::SceneUnlockProgress(const MainProgressData* record) {
    if (!record) return;
    debugOverride_ = record->DebugScenes();
    unlocked_ = CopyOf(debugOverride_ < 0 ? record->DebugUnlockedScenes() : record->UnlockedScenes());
}

SceneUnlockProgress SceneUnlockProgress::Load() {
    return SceneUnlockProgress(StoredProgress().get());
}

bool SceneUnlockProgress::IsUnlocked(std::string_view id) const {
    const std::string_view scene = KnownScene(id);
    return scene == SceneIds[0] ||
           (!scene.empty() && (debugOverride_ > 0 || HoldsIgnoringCase(unlocked_, scene)));
}

std::optional<MainProgressData> SceneUnlockProgress::TryCreatePurchase(const MainProgressData* record,
                                                                       std::string_view id) {
    const std::string_view scene = KnownScene(id);
    if (!record || scene.empty() || SceneUnlockProgress(record).IsUnlocked(scene) ||
        record->CurrencyBalance() < Cost)
        return std::nullopt;
    IdList bought = CopyOf(record->UnlockedScenes()), debugOpened = CopyOf(record->DebugUnlockedScenes());
    // A map that was bought and is only locked by the developer's switch isn't paid twice.
    const bool isPaid = HoldsIgnoringCase(bought, scene);
    if (!isPaid) bought.emplace_back(scene);
    if (record->DebugScenes() < 0) debugOpened.emplace_back(scene);
    MainProgressData update;
    update.SetUnlockedScenes(std::move(bought));
    update.SetCurrencyBalance(record->CurrencyBalance() - (isPaid ? 0 : Cost));
    update.SetDebugScenes(record->DebugScenes());
    update.SetDebugUnlockedScenes(std::move(debugOpened));
    return update;
}

bool SceneUnlockProgress::TryPurchase(std::string_view id) {
    SaveManager* saves = SaveManager::TryGetExisting();
    CurrencyManager* wallet = CurrencyManager::TryGetExisting();
    if (!saves || !wallet || saves->CurrentRun()) return false;
    std::optional<MainProgressData> update = TryCreatePurchase(StoredProgress().get(), id);
    if (!update || !saves->SaveMainProgressFrom(*update, {Field::UnlockedScenes, Field::CurrencyBalance,
                                                          Field::DebugScenes, Field::DebugUnlockedScenes}))
        return false;
    wallet->SetCurrency(update->CurrencyBalance());
    return true;
}

GameModeUnlockProgress::GameModeUnlockProgress(const MainProgressData* record) : sceneProgress_(record) {
    if (!record) return;
    highestWave_ = std::max(0, record->HighestClearedEndlessWave());
    seenModes_ = CopyOf(record->SeenModes());
    legacyModesUnlocked_ = record->DebugModes() > 0;
}

GameModeUnlockProgress GameModeUnlockProgress::Load() {
    return GameModeUnlockProgress(StoredProgress().get());
}

std::int32_t GameModeUnlockProgress::RequiredWave(EGameMode mode) {
    switch (mode) {
        case EGameMode::NoConnector: return 13;
        case EGameMode::Survivor: return 15;
        case EGameMode::Pure: return 17;
        case EGameMode::Standard:
        case EGameMode::Conveyor: break;
    }
    return 0;
}

bool GameModeUnlockProgress::IsUnlocked(EGameMode mode, bool available) const {
    return mode == EGameMode::Standard || legacyModesUnlocked_ ||
           (available && highestWave_ >= RequiredWave(mode));
}

bool GameModeUnlockProgress::IsUnread(EGameMode mode) const {
    return RequiredWave(mode) > 0 && IsUnlocked(mode) && !ListHolds(&seenModes_, EnumName(mode));
}

std::optional<MainProgressData> GameModeUnlockProgress::CreateClearUpdate(const MainProgressData& record,
                                                                          bool endless,
                                                                          std::int32_t clearedWave) {
    if (!endless || clearedWave <= std::max(0, record.HighestClearedEndlessWave())) return std::nullopt;
    MainProgressData update;
    update.SetHighestClearedEndlessWave(clearedWave);
    return update;
}

void GameModeUnlockProgress::RecordClear(bool endless, std::int32_t clearedWave) {
    const auto stored = endless ? StoredProgress() : nullptr;
    std::optional<MainProgressData> update =
        stored ? CreateClearUpdate(*stored, endless, clearedWave) : std::nullopt;
    if (update &&
        !EarnedProgress::Save(*SaveManager::TryGetExisting(), *update, {Field::HighestClearedEndlessWave}))
        GameLog::LogError("[GameModeUnlock] 无尽通关进度未能写入主存档。");
}

bool GameModeUnlockProgress::MarkSeen(EGameMode mode) {
    const auto stored = StoredProgress();
    GameModeUnlockProgress progress(stored.get());
    if (!stored || !progress.IsUnlocked(mode)) return false;
    if (!progress.IsUnread(mode)) return true;
    progress.seenModes_.push_back(EnumName(mode));
    MainProgressData update;
    update.SetSeenModes(progress.seenModes_);
    return SaveManager::TryGetExisting()->SaveMainProgressFrom(update, {Field::SeenModes});
}

}  // namespace game
