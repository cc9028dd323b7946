#include "skills/skill_ui_manager.h"

#include "catalog/black_board/game_black_board.h"
#include "catalog/records/skill_data.h"
#include "engine/registry/register.h"
#include "engine/scene/process_hooks.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "presentation/audio/audio_manager.h"
#include "presentation/camera/camera_controller.h"
#include "run/loop/level_manager.h"
#include "run/waves/wave_manager.h"
#include "save/save_manager.h"
#include "skills/bonds/skill_bond_combat_effects.h"
#include "skills/hud/skill_inventory_system.h"
#include "skills/loot/skill_chest.h"
#include "skills/loot/skill_selection_system.h"
#include "skills/skill_event_manager.h"

#include <algorithm>

namespace game {

REGISTER_TYPE(SkillUIManager);

Event<> SkillUIManager::OnSkillSelected;
Event<> SkillUIManager::OnAllSkillSelected;
Event<SkillDataSO*> SkillUIManager::OnSkillAdded;
Event<SkillDataSO*> SkillUIManager::OnSkillRemoved;
Event<SkillDataSO*> SkillUIManager::OnSkillLevelUp;
Event<SkillDataSO*> SkillUIManager::OnSkillDisplayChanged;

namespace {

constexpr std::int32_t kSkillOptions = 3, kTokenOptions = 2;
// Counted from 0.
constexpr std::int32_t kTokenRounds[] = {2, 5};

REGISTER_HOOK(ProcessStage::Reset, "SkillUIManager", [] {
    SkillUIManager::OnSkillSelected.Clear();
    SkillUIManager::OnAllSkillSelected.Clear();
    SkillUIManager::OnSkillAdded.Clear();
    SkillUIManager::OnSkillRemoved.Clear();
    SkillUIManager::OnSkillLevelUp.Clear();
    SkillUIManager::OnSkillDisplayChanged.Clear();
});

// The origin stands for "no enemy has fallen", and lies under the dragon.
Vector3 OrBesideTheDragon(Vector3 position) {
    constexpr float kUnset = 9.9999994e-11f;
    return position.SquaredLength() < kUnset ? Vector3{-1, 0, 0} : position;
}

WaveManager& Waves() {
    return *Ref(Ref(LevelManager::Instance())->WaveManager());
}

}  // namespace

void SkillUIManager::CallSkillAdded(SkillDataSO* skillData) {
    OnSkillAdded.Raise(skillData);
}

void SkillUIManager::CallSkillRemoved(SkillDataSO* skillData) {
    OnSkillRemoved.Raise(skillData);
}

void SkillUIManager::CallSkillLevelUp(SkillDataSO* skillData) {
    OnSkillLevelUp.Raise(skillData);
}

void SkillUIManager::CallSkillDisplayChanged(SkillDataSO* skillData) {
    OnSkillDisplayChanged.Raise(skillData);
}

void SkillUIManager::OnCreate() {
    Singleton::OnCreate();
    selection_ = World().FindFirst<game::SkillSelectionSystem>(true);
    inventory_ = World().FindFirst<game::SkillInventorySystem>(true);
}

void SkillUIManager::OnEnable() {
    LevelManager::OnSwitchLevelState.Add(this, &SkillUIManager::OnSwitchLevelState);
}

void SkillUIManager::OnDisable() {
    LevelManager::OnSwitchLevelState.Remove(this, &SkillUIManager::OnSwitchLevelState);
    SetChestOpeningState(false);
}

void SkillUIManager::RemoveSkill(SkillDataSO* skillData) {
    if (inventory_) inventory_->RemoveSkillItem(skillData, game::SkillInventorySystem::kHighestLevel);
}

// ---- entering the loot phase

void SkillUIManager::OnSwitchLevelState(LevelState state) {
    if (state != LevelState::Loot) return;
    pendingLootChestIds.clear();
    _lootChestSequence = 0;
    hasEndedLoot_ = false;
    // A chest that still stands from before belongs to this phase, or its choice would be refused.
    for (SkillChest* chest : World().FindAll<SkillChest>(true))
        if (chest->LootChestId() >= 0) pendingLootChestIds.insert(chest->LootChestId());

    SaveManager* saves = SaveManager::TryGetExisting();
    if (saves && saves->IsReloadingScene()) {
        saves->TryRestoreLootChestsAfterStateEntered();
        // A saved loot phase without a chest would never end.
        if (pendingLootChestIds.empty()) StartRoutine(EndLootAfterRestore());
    } else {
        SpawnChestsOfRound();
    }
    FocusCameraOnLoot();
}

Routine SkillUIManager::EndLootAfterRestore() {
    co_await Until([] { return !SaveManager::IsRunBeingRestored(); });
    EndLootWhenDone();
}

void SkillUIManager::SpawnChestsOfRound() {
    SpawnSkillChest();
    if (std::ranges::count(kTokenRounds, LevelManager::Instance()->Round()) > 0) SpawnTokenChest();
    SkillEventManager::TriggerSkillEvent(ESkillTriggerType::OnLootChestSpawned);
    Audio::AudioManager::Instance().PlayOneShotSFX(AudioKey::_SFX_Interact_Loot_Get);
    SaveManager* saves = SaveManager::TryGetExisting();
    if (!saves || saves->IsReloadingScene()) return;
    if (saves->SaveLevel()) saves->SaveAutoSave(false);
}

void SkillUIManager::FocusCameraOnLoot() {
    const LevelManager* level = LevelManager::TryGetExisting();
    CameraController* cameras = CameraController::TryGetExisting();
    if (!level || !level->WaveManager() || !cameras) return;
    const Vector3 place = selection_->GetModifiedByCollider2D(OrBesideTheDragon(Waves().LastSpawnPosition()));
    cameras->SwitchToLootFocusCamera({}, place);
}

// ---- placing chests

void SkillUIManager::SpawnSkillChest() {
    SpawnSkillChestAt(Waves().LastSpawnPosition(), LootChestSource::DefaultSkill);
}

void SkillUIManager::SpawnSkillChest(Vector3 position) {
    SpawnSkillChestAt(position, LootChestSource::DogeExtra);
}

void SkillUIManager::SpawnSkillChestAt(Vector3 position, LootChestSource source) {
    const auto& wave = *Waves().CurrentWaveData();
    selection_->SpawnSkillChest(OrBesideTheDragon(position), wave.LootRarityDistribution(),
                                selection_->ExtraOptionCount() + kSkillOptions,
                                BuildLootChestSeedContext(LootChestType::Skill, source), wave.Night());
}

void SkillUIManager::SpawnTokenChest() {
    if (!TokenChestsAllowed()) return;
    selection_->SpawnTokenChest(
        OrBesideTheDragon(Waves().LastSpawnPosition()), selection_->ExtraOptionCount() + kTokenOptions,
        BuildLootChestSeedContext(LootChestType::Token, LootChestSource::DefaultToken),
        Waves().CurrentWaveData()->Night());
}

LootChestSeedContext SkillUIManager::BuildLootChestSeedContext(LootChestType type, LootChestSource source) {
    SaveManager* saves = SaveManager::TryGetExisting();
    const LevelManager* level = LevelManager::TryGetExisting();
    return {.RunSeed = saves ? saves->EnsureSingleRunRandomSeed() : 0,
            .Round = level ? level->Round() : 0,
            .ChestSequence = _lootChestSequence++,
            .ChestType = static_cast<std::int32_t>(type),
            .ChestSource = static_cast<std::int32_t>(source)};
}

bool SkillUIManager::IsLootChestAllowed(EGameMode mode, bool isTokenChest) {
    return !isTokenChest || mode != EGameMode::Pure;
}

bool SkillUIManager::TokenChestsAllowed() {
    const GameBlackBoard* board = GameBlackBoard::TryGetExisting();
    return !board || IsLootChestAllowed(board->GetGameMode(), true);
}

// ---- resolving them

std::int32_t SkillUIManager::RegisterLootChest() {
    pendingLootChestIds.insert(nextLootChestId);
    return nextLootChestId++;
}

void SkillUIManager::CallSkillSelected(SkillDataSO* skillData) {
    CallSkillSelected(RegisterLootChest(), skillData);
}

void SkillUIManager::CallSkillSelected(std::int32_t chestId, SkillDataSO* skillData) {
    const Ref<SkillDataSO> chosen[] = {skillData};
    Resolve(chestId, chosen, "SkillUIManager: 忽略重复或未登记的宝箱完成回调，ID={0}");
}

void SkillUIManager::CallAllSkillsSelected(std::int32_t chestId, std::span<const Ref<SkillDataSO>> skills) {
    Resolve(chestId, skills, "SkillUIManager: 忽略重复或未登记的宝箱全选回调，ID={0}");
}

void SkillUIManager::Resolve(std::int32_t chestId, std::span<const Ref<SkillDataSO>> skills,
                             std::string_view refusal) {
    if (pendingLootChestIds.erase(chestId) == 0) {
        GameLog::LogWarningFormat(refusal, chestId);
        SetChestOpeningState(false);
        return;
    }
    // Whatever a new skill does, the input comes back and the phase can end.
    CombatCleanupBatch batch;
    for (const Ref<SkillDataSO>& skill : skills)
        if (skill) batch.Run([&] { Grant(*skill); });
    SkillBondCombatEffects::ClearFarTreasureOffers();
    batch.Run([] { OnSkillSelected.Raise(); });
    SetChestOpeningState(false);
    EndLootWhenDone();
    batch.ThrowIfFailed();
}

void SkillUIManager::Grant(SkillDataSO& skillData) {
    inventory_->AddSkillItem(&skillData,
                             1 + SkillBondCombatEffects::GetFarTreasureOfferLevelBonus(&skillData));
    SkillEventManager::TriggerSkillEvent(ESkillTriggerType::OnLootGot);
}

void SkillUIManager::EndLootWhenDone() {
    const LevelManager* level = LevelManager::TryGetExisting();
    if (hasEndedLoot_ || !pendingLootChestIds.empty() || !level || level->State() != LevelState::Loot) return;
    hasEndedLoot_ = true;
    OnAllSkillSelected.Raise();
}

void SkillUIManager::SetChestOpeningState(bool isOpening) {
    _isChestOpening = isOpening;
    if (isOpening)
        GameplayInputGate::LockAll(this);
    else
        GameplayInputGate::UnlockAll(this);
}

// ---- saved runs

std::vector<LootChestSaveData> SkillUIManager::ExportUnopenedLootChestSaveData() const {
    std::vector<LootChestSaveData> chests;
    for (const SkillChest* chest : World().FindAll<SkillChest>(true))
        chests.push_back(chest->BuildSaveData());
    return chests;
}

void SkillUIManager::RestoreLootChestSequence(std::int32_t nextSequence) {
    _lootChestSequence = std::max(nextSequence, 0);
}

}  // namespace game
