#include "field/obstacles/cursed_vault_curse_service.h"

#include "engine/registry/register.h"
#include "field/enemies/enemy_base.h"
#include "run/loop/level_manager.h"
#include "run/waves/spawn_manager.h"
#include "save/format/save_fields.h"
#include "save/save_manager.h"

#include <algorithm>
#include <cmath>

namespace game {

REGISTER_TYPE(PendingCurseSaveData)
    .Field("RemainingCombats", &PendingCurseSaveData::RemainingCombats)
    .Field("HpMultiplier", &PendingCurseSaveData::HpMultiplier);
REGISTER_SAVE_FIELDS({SaveField::Of<std::vector<PendingCurseSaveData>>(
    CursedVaultCurseService::PendingCursesSaveKey, {.run = 45}, RunOnlyKeys)});

namespace {

// Null while the run must not be saved.
SaveManager* TryGetReadySaves() {
    SaveManager* saves = SaveManager::TryGetExisting();
    return saves && !saves->IsReloadingScene() && !LevelManager::IsRunBeingSettled() ? saves : nullptr;
}

Routine SaveNextFrame() {
    co_await NextFrame();
    try {
        if (SaveManager* saves = TryGetReadySaves(); saves && saves->SaveLevel()) saves->SaveAutoSave(false);
    } catch (const std::exception& failure) {
        GameLog::LogError(std::string("[CursedVault] 刷新完整自动存档失败: ") + failure.what());
    }
}

}  // namespace

bool PendingCurseSaveData::IsValid() const {
    return RemainingCombats > 0 && HpMultiplier > 1 && std::isfinite(HpMultiplier);
}

void CursedVaultCurseService::QueueCurse(std::int32_t combatCount, float hpMultiplier) {
    const PendingCurseSaveData curse{combatCount, hpMultiplier};
    if (disposed || !curse.IsValid()) return;
    EnsureRegistered();
    pendingCurses.push_back(curse);
    RequestFullAutosave();
}

void CursedVaultCurseService::EnsureRegistered() {
    if (disposed) return;
    levelStates_ =
        LevelManager::OnSwitchLevelState.Subscribe(this, &CursedVaultCurseService::HandleLevelStateChanged);
    RebindSpawnManager();
}

void CursedVaultCurseService::RebindSpawnManager() {
    SpawnManager* spawner = SpawnManager::TryGetExisting();
    if (subscribedSpawnManager == spawner) return;
    subscribedSpawnManager = spawner;
    spawns_ = spawner ? spawner->OnEnemySpawned.Subscribe(this, &CursedVaultCurseService::HandleEnemySpawned)
                      : Subscription();
}

void CursedVaultCurseService::HandleLevelStateChanged(LevelState state) {
    if (disposed) return;
    RebindSpawnManager();
    if (state == LevelState::Combat)
        BeginCombat();
    else if (combatActive)
        EndCombat();
}

void CursedVaultCurseService::BeginCombat() {
    combatActive = true;
    activeCombatCurses = pendingCurses.size();
    currentCombatHpMultiplier = 1;
    for (const PendingCurseSaveData& curse : pendingCurses) currentCombatHpMultiplier *= curse.HpMultiplier;
}

void CursedVaultCurseService::HandleEnemySpawned(EnemyBase* enemy) {
    if (combatActive && enemy && enemy->Persistence() && currentCombatHpMultiplier > 1)
        enemy->MultiplyHp(currentCombatHpMultiplier, true);
}

void CursedVaultCurseService::EndCombat() {
    for (std::size_t i = 0; i < activeCombatCurses; ++i) --pendingCurses[i].RemainingCombats;
    std::erase_if(pendingCurses,
                  [](const PendingCurseSaveData& curse) { return curse.RemainingCombats < 1; });
    activeCombatCurses = 0;
    combatActive = false;
    currentCombatHpMultiplier = 1;
    RequestFullAutosave();
}

void CursedVaultCurseService::RequestFullAutosave() {
    SaveManager* saves = TryGetReadySaves();
    if (!saves) return;
    pendingAutosave_.Stop();
    pendingAutosave_ = saves->StartRoutine(SaveNextFrame());
}

const std::vector<PendingCurseSaveData>& CursedVaultCurseService::ValidateCheckpoint(
    const SavedCurses& curses) {
    if (!curses) ThrowInvalidOperation("检查点缺少诅咒宝库状态。");
    if (!std::ranges::all_of(*curses, &PendingCurseSaveData::IsValid))
        ThrowInvalidOperation("检查点包含无效诅咒宝库输入。");
    return *curses;
}

void CursedVaultCurseService::RestoreCheckpoint(const SavedCurses& curses) {
    if (disposed) return;
    const std::vector<PendingCurseSaveData>& valid = ValidateCheckpoint(curses);
    Reset();
    pendingCurses = valid;
    EnsureRegistered();
}

void CursedVaultCurseService::Reset() {
    levelStates_.Disconnect();
    spawns_.Disconnect();
    subscribedSpawnManager = nullptr;
    pendingAutosave_.Stop();
    pendingCurses.clear();
    activeCombatCurses = 0;
    combatActive = false;
    currentCombatHpMultiplier = 1;
}

void CursedVaultCurseService::Dispose() {
    Reset();
    disposed = true;
}

}  // namespace game
