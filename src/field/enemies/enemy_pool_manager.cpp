/*
 * Hands out enemies from queues keyed by their prefab's id and takes them back when they are
 * recycled. Spawn draws from a queue, or instantiates when it is empty, then loads, registers and
 * activates the enemy. Prewarming fills the same queues ahead of need, either at once or through
 * TickPrewarm, which keeps at most one background batch going. Every way into a queue goes through
 * PushToPool, which also records the key by which the enemy finds its queue again.
 */
#include "field/enemies/enemy_pool_manager.h"

#include "catalog/records/enemy_data.h"
#include "core/logging/game_log.h"
#include "engine/base/text.h"
#include "engine/scene/world.h"
#include "field/enemies/enemy_base.h"

#include <algorithm>
#include <limits>

namespace game {
namespace {

constexpr Vector3 kParkingPlace{0, -10000, 0};

[[noreturn]] void ThrowNoEnemy(const std::string& templateName) {
    ThrowInvalidOperation("敌人预制体 " + templateName + " 缺少 EnemyBase，无法预热。");
}

}  // namespace

EnemyPoolManager::EnemyPoolManager(SceneObject& poolRootParent, Hooks hooks)
    : poolRootParent_(poolRootParent), hooks_(std::move(hooks)) {}

// The data is loaded and the enemy registered while it is still inactive, so it is already
// complete when it is switched on. The spawned callback comes last and may be empty; calling an
// empty std::function would throw, hence the test.
EnemyBase* EnemyPoolManager::Spawn(EnemyDataSO& data, std::string_view id, Vector3 position,
                                   const Quaternion& rotation) {
    EnemyBase* enemy = Get(data, position, rotation);
    if (!enemy) {
        GameLog::WTFOnce("生成敌人失败或错误的预制体！ID： " + std::string(id));
        return nullptr;
    }
    enemy->SetSpecifiedID(std::string(id));
    enemy->LoadDataForSpawn(&data, hooks_.getOnEnemyLoaded());
    hooks_.registerEnemy(enemy);
    enemy->Object().SetActive(true);
    enemy->OnSpawnedFromPool();
    if (const EnemyCallback spawned = hooks_.getOnEnemySpawned()) spawned(enemy);
    return enemy;
}

EnemyBase* EnemyPoolManager::Get(EnemyDataSO& data, Vector3 position, const Quaternion& rotation) {
    if (!data.EnemyPrefab) return nullptr;
    auto& pool = enemyPools_[data.EnemyPrefab.Id()];
    EnemyBase* enemy = nullptr;
    // Entries whose enemy is gone are dropped on the way, and the pop after each round also
    // removes the one that is taken. A queue of a lost entry, A and B gives A and keeps B.
    for (; !enemy && !pool.empty(); pool.pop_front()) enemy = pool.front().Get();
    if (!enemy) enemy = CreateEnemy(*data.EnemyPrefab, position, rotation);
    if (!enemy) return nullptr;
    enemy->Object().SetParent(nullptr);
    enemy->Transform().SetPositionAndRotation(position, rotation);
    // A fresh copy may come out active, so both ways end alike: switched off and without a parent,
    // for the caller to activate.
    enemy->Object().SetActive(false);
    return enemy;
}

EnemyBase* EnemyPoolManager::CreateEnemy(const SceneObject& prefab, Vector3 position,
                                         const Quaternion& rotation) {
    const SuppressAutoLoadScope suppression;
    // Below the pool's root it belongs to the pool's scene, whichever scene is the active one.
    SceneObject& copy = Instantiate(prefab, position, rotation, poolRootParent_.Get());
    EnemyBase* enemy = copy.TryGet<EnemyBase>();
    if (enemy)
        enemyPoolKeys_[enemy->InstanceId()] = prefab.InstanceId();
    else
        copy.World().Destroy(copy);
    return enemy;
}

void EnemyPoolManager::Recycle(EnemyBase* enemy) {
    if (!enemy) return;
    hooks_.unregisterEnemy(enemy);
    // Queued twice, one object would be handed out as two enemies.
    const SceneObject* parent = enemy->Object().Parent();
    // A pooled enemy is switched off and sits two levels below the pool's root, under the holder
    // of its kind. Being inactive alone is not enough, because an enemy from Get is inactive too.
    const bool isPooled = !enemy->Object().IsActiveSelf() && parent && poolRootParent_ == parent->Parent();
    if (!isPooled) PushToPool(*enemy, KeyOf(*enemy));
}

// The recorded key comes first, then the prefab of its data. An enemy with neither gets a queue
// under its own object's id.
EnemyPoolManager::PoolKey EnemyPoolManager::KeyOf(const EnemyBase& enemy) const {
    if (const auto known = enemyPoolKeys_.find(enemy.InstanceId()); known != enemyPoolKeys_.end())
        return known->second;
    const EnemyDataSO* data = enemy.Data();
    return data && data->EnemyPrefab ? data->EnemyPrefab.Id() : enemy.Object().InstanceId();
}

void EnemyPoolManager::PushToPool(EnemyBase& enemy, PoolKey key) {
    enemyPoolKeys_[enemy.InstanceId()] = key;
    // It is switched off first, so that its last damage number still appears where it stood.
    enemy.Object().SetActive(false);
    enemy.Transform().SetPosition(kParkingPlace);
    enemy.Object().SetParent(&PoolRootFor(enemy.Object()));
    enemyPools_[key].emplace_back(enemy);
}

// "Slime(Clone)" is kept under "SlimeEnemyPool". Holders go by name and queues by key, so two
// templates of one name share a holder but not a queue.
SceneObject& EnemyPoolManager::PoolRootFor(const SceneObject& enemy) {
    std::string name = ReplaceAll(enemy.Name(), "(Clone)", "") + "EnemyPool";
    SceneObject* root = poolRootParent_->FindChild(name);
    return root ? *root : poolRootParent_->AddChild(std::move(name));
}

SceneObject& EnemyPoolManager::StagingRoot() {
    if (!prewarmStagingRoot_) {
        prewarmStagingRoot_ = poolRootParent_->AddChild("EnemyPrewarmStaging");
        // Copies made below an inactive parent do not become active in the scene before they are
        // integrated.
        prewarmStagingRoot_->SetActive(false);
    }
    return *prewarmStagingRoot_;
}

std::int32_t EnemyPoolManager::PooledCount(const EnemyDataSO& data) const {
    const auto pool = enemyPools_.find(data.EnemyPrefab.Id());
    return pool == enemyPools_.end() ? 0 : static_cast<std::int32_t>(pool->second.size());
}

// Counts only what waits in the queue, not the enemies on the field: a target of 20 with 14
// waiting leaves 6.
std::int32_t EnemyPoolManager::MissingCount(const EnemyDataSO* data, std::int32_t target) const {
    if (!data || !data->EnemyPrefab || target <= 0) return 0;
    return std::max(0, target - PooledCount(*data));
}

void EnemyPoolManager::FillPoolSynchronously(const EnemyDataSO* data, std::int32_t target) {
    for (std::int32_t missing = MissingCount(data, target); missing > 0; --missing) {
        const SceneObject& prefab = *data->EnemyPrefab;
        EnemyBase* enemy = CreateEnemy(prefab, prefab.Transform().Position(), prefab.Transform().Rotation());
        if (!enemy) ThrowNoEnemy(prefab.Name());
        PushToPool(*enemy, prefab.InstanceId());
    }
}

void EnemyPoolManager::Prewarm(EnemyDataSO* data, std::int32_t count) {
    // The running batch is brought in first, so that its copies count towards the target and are
    // not made a second time.
    CompletePendingPrewarm();
    FillPoolSynchronously(data, count);
}

void EnemyPoolManager::AddPrewarmTarget(EnemyDataSO* data, std::int32_t count) {
    prewarmTargets_.push_back({data, count});
}

void EnemyPoolManager::CompletePrewarm() {
    CompletePendingPrewarm();
    // The list is emptied before the filling starts, so no target is left on it even if a fill
    // throws.
    for (const PrewarmTarget& target : std::exchange(prewarmTargets_, {}))
        FillPoolSynchronously(target.Data.Get(), target.Count);
}

void EnemyPoolManager::CompletePendingPrewarm() {
    if (!prewarmOperation_) return;
    prewarmOperation_->copies.Finish();
    // With an endless budget the loop cannot stop early, so the batch is used up and cleared here.
    IntegratePrewarmResults(std::numeric_limits<double>::infinity());
}

// A call waits for the running batch, brings in part of it, or starts the next one. With 40
// missing and nothing else changing, the batches hold 16, 16 and 8. Targets stay listed when they
// are met, so a queue that spawns have drained is filled up again.
void EnemyPoolManager::TickPrewarm() {
    if (prewarmOperation_) {
        if (!prewarmOperation_->copies.IsDone()) return;
        IntegratePrewarmResults(PrewarmIntegrationBudgetSeconds);
        if (prewarmOperation_) return;
    }
    // Earlier targets go first, and what is missing is worked out anew each time, so recycled
    // enemies lessen the work.
    for (const PrewarmTarget& target : prewarmTargets_) {
        const std::int32_t missing = MissingCount(target.Data.Get(), target.Count);
        if (missing == 0) continue;
        const SceneObject& prefab = *target.Data->EnemyPrefab;
        prewarmOperation_ = Batch{.copies = InstantiateInBackground(
                                      prefab, std::min(missing, AsyncPrewarmBatchSize), StagingRoot()),
                                  .key = prefab.InstanceId()};
        return;
    }
}

// The time is checked after a copy is done, so a call gets at least one copy further however small
// the budget. The position is kept in the batch, and the next call goes on from there.
void EnemyPoolManager::IntegratePrewarmResults(double budgetSeconds) {
    World& world = poolRootParent_->World();
    const double start = world.Clock().RealTime();
    Batch& batch = *prewarmOperation_;
    const std::vector<Ref<SceneObject>>& copies = batch.copies.Objects();
    while (batch.nextResult < copies.size()) {
        // The index moves on before the copy is handled, so a copy that throws is not met again.
        SceneObject* copy = copies[batch.nextResult++].Get();
        if (!copy) continue;
        EnemyBase* enemy = copy->TryGet<EnemyBase>();
        if (!enemy) {
            world.Destroy(*copy);
            ThrowNoEnemy(copy->Name());
        }
        const SuppressAutoLoadScope suppression;
        // Being active once runs its first hooks now, and not when it is spawned.
        copy->SetParent(poolRootParent_.Get(), false);
        copy->SetActive(true);
        PushToPool(*enemy, batch.key);
        if (world.Clock().RealTime() - start >= budgetSeconds) break;
    }
    if (batch.nextResult >= copies.size()) prewarmOperation_.reset();
}

void EnemyPoolManager::CancelPrewarm() {
    prewarmTargets_.clear();
    std::optional<Batch> batch = std::exchange(prewarmOperation_, std::nullopt);
    if (!batch) return;
    // Copies still in the making are cancelled as a whole; finished ones have to be destroyed one
    // by one below.
    if (!batch->copies.IsDone()) return batch->copies.Cancel();
    const std::vector<Ref<SceneObject>>& copies = batch->copies.Objects();
    // Those before nextResult are in the queues already and stay there. With 5 of 16 brought in,
    // the last 11 are destroyed.
    for (std::size_t i = batch->nextResult; i < copies.size(); ++i)
        if (copies[i]) copies[i]->World().Destroy(*copies[i]);
}

}  // namespace game
