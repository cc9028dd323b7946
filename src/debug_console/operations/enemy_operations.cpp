#include "catalog/black_board/game_black_board.h"
#include "catalog/damage/damage_info.h"
#include "catalog/damage/damage_int_math.h"
#include "catalog/records/enemy_data.h"
#include "catalog/records/tower_data.h"
#include "combat/content/enemies/enemy_trait_configuration.h"
#include "combat/content/reader/configuration_snapshot.h"
#include "combat/content/towers/mana_configuration.h"
#include "core/logging/game_log.h"
#include "debug_console/console/console_cheats.h"
#include "debug_console/console/console_lookups.h"
#include "debug_console/operations/operations.h"
#include "field/enemies/traits/enemy_trait_service.h"
#include "field/physics2d/light_body.h"
#include "mechanics/towers/bomb_sheep.h"
#include "mechanics/towers/sheep_runtime_integration_service.h"
#include "run/hud/enemy_enhance_progress_system.h"
#include "run/loop/level_manager.h"
#include "run/waves/endless_level_manager.h"
#include "run/waves/spawn_manager.h"
#include "run/waves/wave_manager.h"

namespace game::console {
namespace {

constexpr float CommandEnemySpawnRadius = 5;

bool IsSlot(int slot) {
    return slot >= 0 && slot < DummyCount;
}

DummySlot& SlotOf(ConsoleState& state, int slot) {
    return state.dummies[static_cast<std::size_t>(slot)];
}

std::string GetSelectedDummyEnemyId(const ConsoleState& state, int slot) {
    if (!IsSlot(slot)) return "";
    return state.options.enemies.IdAt(state.options.dummyEnemyTypeIndices[static_cast<std::size_t>(slot)]);
}

// A copy: deaths change the spawner's list.
std::vector<Ref<EnemyBase>> LiveEnemies() {
    const SpawnManager* spawner = SpawnManager::TryGetExisting();
    return spawner ? spawner->EnemyList() : std::vector<Ref<EnemyBase>>();
}

void RestoreCommandFixedEnemyPosition(EnemyBase& enemy, Vector3 position) {
    enemy.Transform().SetPosition(position);
    LightBody2D* body = enemy.Rb();
    if (!body) return;
    body->SetPosition(position.XY());
    body->SetLinearVelocity({});
    body->SetAngularVelocity(0);
}

// In play the tower that makes a bomb sheep arms it; one from the console takes that tower's numbers.
void InitializeDebugBombSheep(EnemyBase& enemy) {
    const std::string sheepId = "BombSheep";
    if (enemy.Data()->ID != sheepId) return;
    const Ref<TowerDataSO> tower = GameBlackBoard::Instance()->GetTowerData("T_MutationBlaster");
    std::optional<ManaWeaponConfiguration> weapon;
    if (tower)
        weapon = ManaWeaponConfiguration::Table().TryRead(
            tower->ID, CombatConfigurationSnapshot::Parse(tower->ID, tower->MechParams).Values());
    if (!weapon || !enemy.SheepIntegration())
        return GameLog::LogWarning("[DbgHelperVesk] 炸弹羊爆炸初始化失败：缺少异变轰击者配置或战斗会话。");
    BombSheepSnapshot bomb;
    bomb.Radius = weapon->bombSheepExplosionRadius;
    bomb.Damage = DamageIntMath::RoundToDamageInt(static_cast<float>(tower->Atk) *
                                                  weapon->bombSheepDamagePercent / 100);
    bomb.SourceId = sheepId;
    bomb.DamageType = DamageType::Mana;
    enemy.SheepIntegration()->ArmBombSheep(&enemy, bomb);
}

EnemyBase* SpawnDebugEnemy(const std::string& id, Vector3 position) {
    SpawnManager* spawner = SpawnManager::TryGetExisting();
    EnemyBase* enemy = spawner ? spawner->SpawnEnemy(id, position) : nullptr;
    if (enemy) InitializeDebugBombSheep(*enemy);
    return enemy;
}

void CaptureDummyFixedPosition(DummySlot& dummy) {
    if (const EnemyBase* enemy = dummy.enemy.Get()) dummy.fixedPosition = enemy->Transform().Position();
}

// One that was never placed stays where it is now.
void RestoreDummyFixedPosition(DummySlot& dummy) {
    if (!dummy.fixedPosition) CaptureDummyFixedPosition(dummy);
    RestoreCommandFixedEnemyPosition(*dummy.enemy.Get(), *dummy.fixedPosition);
}

struct CommandEnemyDefinition {
    std::string ID;
    std::int32_t Order = 0;
};

std::vector<CommandEnemyDefinition> GetCommandEnemyDefinitions(const OptionList& enemies) {
    std::vector<CommandEnemyDefinition> definitions;
    for (const std::string& id : enemies.ids) {
        const Ref<EnemyDataSO> record = GameBlackBoard::Instance()->GetEnemyData(id);
        if (!record || record->IsBoss) continue;
        if (const auto order = TryGetCommandEnemyOrder(record->AssetName()))
            definitions.push_back({id, *order});
    }
    std::ranges::stable_sort(definitions, {}, &CommandEnemyDefinition::Order);
    return definitions;
}

std::optional<std::int32_t> TryGetNextScheduledEnemyTagRound(const LevelManager& level,
                                                             EndlessLevelManager& rounds) {
    constexpr std::int32_t kEndlessLookAhead = 3;
    const std::int32_t from = std::max(level.Round() + 1, 0);
    const std::int32_t to =
        level.HasFiniteEnd() ? level.MaxRound() : std::max(from, level.MaxRound()) + kEndlessLookAhead;
    for (std::int32_t round = from; round < to; ++round)
        if (rounds.GetRoundData(round) && !rounds.GetWaveTagData(round).empty()) return round;
    return {};
}

void RebuildWaveFlags() {
    if (auto* flags = EnemyEnhanceProgressSystem::TryGetExisting()) flags->RebuildFlagsForCurrentRound();
}

}  // namespace

// ---- dummies

bool IsDummyAlive(const ConsoleState& state, int slot) {
    const EnemyBase* enemy =
        IsSlot(slot) ? state.dummies[static_cast<std::size_t>(slot)].enemy.Get() : nullptr;
    return enemy && enemy->Object().IsActiveSelf() && enemy->Health() > 0;
}

void ActivateDummy(ConsoleState& state, int slot) {
    const std::string id = GetSelectedDummyEnemyId(state, slot);
    if (id.empty()) return GameLog::LogWarning("[DbgHelperVesk] 当前没有可用的 Dummy 敌人类型");
    DropActiveDummy(state);
    if (IsDummyAlive(state, slot) && SlotOf(state, slot).enemy.Get()->Data()->ID != id)
        KillDummy(state, slot);
    state.activeDummyIndex = slot;
}

void DropActiveDummy(ConsoleState& state) {
    const int slot = std::exchange(state.activeDummyIndex, -1);
    if (IsDummyAlive(state, slot)) CaptureDummyFixedPosition(SlotOf(state, slot));
}

void SetDummyLock(ConsoleState& state, int slot, bool isLocked) {
    if (IsSlot(slot)) SlotOf(state, slot).isLocked = isLocked;
}

void SetDummyType(ConsoleState& state, int slot, int option) {
    if (!IsSlot(slot)) return;
    state.options.dummyEnemyTypeIndices[static_cast<std::size_t>(slot)] =
        ClampIndex(option, state.options.enemies.ids.size());
}

void KillDummy(ConsoleState& state, int slot) {
    if (!IsSlot(slot)) return;
    DummySlot& dummy = SlotOf(state, slot);
    if (IsDummyAlive(state, slot)) {
        DamageInfo hit;
        hit.sourceObj = state.owner;
        hit.hitObj = dummy.enemy.Get()->Object();
        dummy.enemy.Get()->Executed(hit);
    }
    dummy = {.isLocked = dummy.isLocked};
    if (state.activeDummyIndex == slot) state.activeDummyIndex = -1;
}

void MoveActiveDummyToPointer(ConsoleState& state) {
    const int slot = state.activeDummyIndex;
    if (!IsSlot(slot)) return;
    const Vector3 pointer = GetMouseWorldPosition();
    DummySlot& dummy = SlotOf(state, slot);
    if (!IsDummyAlive(state, slot))
        dummy.enemy = EnemyLife(SpawnDebugEnemy(GetSelectedDummyEnemyId(state, slot), pointer));
    EnemyBase* enemy = dummy.enemy.Get();
    if (!enemy) return;
    enemy->FillHpTo(kDummyHp);
    RestoreCommandFixedEnemyPosition(*enemy, pointer);
}

void SyncFixedDummyPositions(ConsoleState& state) {
    for (int slot = 0; slot < DummyCount; ++slot) {
        if (slot == state.activeDummyIndex) continue;
        DummySlot& dummy = SlotOf(state, slot);
        if (!state.fixDummyPosition && !dummy.isLocked)
            dummy.fixedPosition.reset();
        else if (IsDummyAlive(state, slot))
            RestoreDummyFixedPosition(dummy);
    }
}

// ---- traits

bool TryApplyTagToEnemy(EnemyBase* enemy, const std::string& tagId) {
    if (!enemy || !enemy->EnemyTraits() || !EnemyTraitService::Supports(tagId)) return false;
    const auto* values = GameBlackBoard::Instance()->GetEnemyTagData(tagId);
    EnemyTraitService& traits = *enemy->EnemyTraits();
    // An enemy holds one trait. Registering a second leaves the first, and calls that a success.
    return values && traits.Register(enemy, tagId, EnemyTraitConfiguration::Parse(tagId, *values)) &&
           traits.HasTrait(enemy, tagId);
}

void ApplyTagToDummy(ConsoleState& state, int slot) {
    const std::string tag = state.options.enemyTags.SelectedId();
    if (tag.empty() || !IsSlot(slot)) return;
    if (!IsDummyAlive(state, slot))
        return GameLog::LogWarningFormat("[DbgHelperVesk] Dummy{0} 当前不存在，无法添加标签", slot + 1);
    if (TryApplyTagToEnemy(SlotOf(state, slot).enemy.Get(), tag))
        GameLog::LogFormat("已为Dummy{0}添加标签: {1} ({2})", slot + 1, NameOfTag(tag), tag);
}

void ApplyTagToAllEnemies(ConsoleState& state) {
    const std::string tag = state.options.enemyTags.SelectedId();
    if (tag.empty() || !SpawnManager::TryGetExisting()) return;
    int count = 0;
    for (const Ref<EnemyBase>& enemy : LiveEnemies())
        if (enemy && enemy->Object().IsActiveSelf() && TryApplyTagToEnemy(enemy.Get(), tag)) ++count;
    GameLog::LogFormat("已为 {0} 个敌人添加标签: {1} ({2})", count, NameOfTag(tag), tag);
}

void ReplaceNextWaveEnemyTag(ConsoleState& state) {
    const std::string tag = state.options.enemyTags.SelectedId();
    const LevelManager* level = LevelManager::TryGetExisting();
    EndlessLevelManager* rounds = EndlessLevelManager::TryGetExisting();
    if (tag.empty() || !level || !rounds) return;
    const auto round = TryGetNextScheduledEnemyTagRound(*level, *rounds);
    if (!round) return GameLog::LogWarning("[DbgHelperVesk] 后续没有本应出现 EnemyGE 的波次，无法修改");
    if (!rounds->TryReplaceWaveEnemyTag(*round, tag))
        return GameLog::LogWarning("[DbgHelperVesk] 下一次 EnemyGE 波次没有可替换的标签");
    RebuildWaveFlags();
    GameLog::LogFormat("[DbgHelperVesk] 已强制将下一次 EnemyGE 的第 {0} 波修改为: {1} ({2})", *round + 1,
                       NameOfTag(tag), tag);
}

void RefreshEnemyTagsAfterDebugTokenChange() {
    const LevelManager* level = LevelManager::TryGetExisting();
    EndlessLevelManager* rounds = EndlessLevelManager::TryGetExisting();
    if (!level || !rounds) return;
    const bool isInShop = level->State() == LevelState::Shop;
    EndlessLevelManager::InvalidatePreviewTagsAfterTokenChange(
        rounds->WaveTagDatas(), std::max(0, level->Round() + (isInShop ? 0 : 1)));
    if (isInShop && level->WaveManager())
        level->WaveManager()->selectTags = level->GetWaveTagData(level->Round());
    RebuildWaveFlags();
}

// ---- all enemies

void SpawnFixedEnemyCircleWithTag(ConsoleState& state) {
    const ConsoleOptions& options = state.options;
    if (!options.enemyTags.Holds(options.commandEnemyTagIndex) || !SpawnManager::TryGetExisting()) return;
    const auto definitions = GetCommandEnemyDefinitions(options.enemies);
    if (definitions.empty())
        return GameLog::LogWarning("[DbgHelperVesk] 未找到可用于 Command 指令的普通 E_XX 敌人");
    const std::string tag = options.enemyTags.IdAt(options.commandEnemyTagIndex);
    int count = 0;
    for (std::size_t i = 0; i < definitions.size(); ++i) {
        const float angle = static_cast<float>(i) * 2 * kPi / static_cast<float>(definitions.size());
        const Vector3 position = Vector3{std::cos(angle), std::sin(angle), 0} * CommandEnemySpawnRadius;
        EnemyBase* enemy = SpawnDebugEnemy(definitions[i].ID, position);
        if (!enemy) continue;
        TryApplyTagToEnemy(enemy, tag);
        state.commandFixedEnemies.push_back({EnemyLife(enemy), position});
        RestoreCommandFixedEnemyPosition(*enemy, position);
        ++count;
    }
    GameLog::LogFormat("[DbgHelperVesk] Command 生成 {0} 个固定敌人并添加标签: {1} ({2})", count,
                       NameOfTag(tag), tag);
}

void SyncCommandFixedEnemyPositions(ConsoleState& state) {
    std::erase_if(state.commandFixedEnemies, [](const FixedEnemyPosition& fixed) {
        return !fixed.Enemy.IsCurrent() || !fixed.Enemy.Get()->Object().IsActive();
    });
    for (const FixedEnemyPosition& fixed : state.commandFixedEnemies)
        RestoreCommandFixedEnemyPosition(*fixed.Enemy.Get(), fixed.Position);
}

void KillAllEnemies(ConsoleState& state) {
    for (const Ref<EnemyBase>& enemy : LiveEnemies())
        if (enemy && !enemy->IsDead() && enemy->Object().IsActive()) enemy->Dead({}, state.owner.Get());
}

void FillAllEnemiesHpTo(std::int32_t health) {
    for (const Ref<EnemyBase>& enemy : LiveEnemies())
        if (enemy && !enemy->IsDead() && enemy->Persistence()) enemy->FillHpTo(health);
}

void SetAllEnemyHp(ConsoleState& state, std::int32_t health) {
    state.customEnemyHpValue = std::max(health, 1);
    state.customEnemyHpStr = ToText(state.customEnemyHpValue);
    if (!SpawnManager::TryGetExisting())
        return GameLog::LogWarning("[DbgHelperVesk] 未找到 SpawnManager，无法设置敌人血量");
    FillAllEnemiesHpTo(state.customEnemyHpValue);
}

void ForceEndCombatPhase() {
    LevelManager* level = LevelManager::TryGetExisting();
    if (!level || level->State() != LevelState::Combat) return;
    if (WaveManager* wave = level->WaveManager(); wave && wave->IsWaveRunning())
        wave->EndWave(true);
    else
        level->CombatWaveClear();
}

}  // namespace game::console
