/*
 * Creates towers, genes and enemies from their IDs and keeps track of them. Towers and genes are
 * instantiated from a template, loaded, listed and then announced to the skill events. Enemies
 * come from a pool instead, which is built on first use and reports back through hooks; the enemy
 * world holds the registered ones and answers queries about them. Fixed updates drive that world,
 * and ordinary updates drive the pool's prewarming.
 */
#include "run/waves/spawn_manager.h"

#include "catalog/black_board/game_black_board.h"
#include "combat/session/combat_entity_lifecycle.h"
#include "engine/base/cleanup_batch.h"
#include "engine/registry/register.h"
#include "field/enemies/enemy_base.h"
#include "field/enemies/enemy_pool_manager.h"
#include "field/enemies/enemy_world.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "save/save_manager.h"
#include "skills/skill_event_manager.h"

namespace game {

REGISTER_TYPE(SpawnManager);

namespace {

// A unit that failed to load leaves nothing behind, neither in the session nor in the scene.
[[noreturn]] void DiscardAndRethrow(EntityWithData& unit, const std::exception_ptr& loadFailure) {
    SceneObject& object = unit.Object();
    object.World().Destroy(object);
    // A failure during the cleanup must not hide the load failure, so both go into one aggregate
    // error. If the cleanup succeeds, the load failure is thrown on unchanged.
    try {
        if (ICombatEntityLifecycle* session = unit.EntityLifecycle()) session->ReleaseEntity(&object, true);
        object.SetActive(false);
    } catch (...) {
        throw Error(ErrorKind::Aggregate, "One or more errors occurred.", {},
                    {loadFailure, std::current_exception()});
    }
    std::rethrow_exception(loadFailure);
}

// Has two ways to fail: a missing prefab or one without the Unit component is logged and gives
// null, while an exception from loading is passed on after the unit is discarded. Callers list a
// unit only after this returns, so a failed one never enters their lists.
template <class Unit>
Unit* CreateUnit(EntityDataSO& data, const SceneObject* prefab, const std::string& id,
                 SpawnManager::StateInitializer initializer, std::string_view failureText) {
    SceneObject* object = nullptr;
    if (prefab) {
        // The scope covers just the instantiation and ends before the explicit load below, which
        // needs the name, the ID and the initializer in place first.
        const SuppressAutoLoadScope suppression;
        object = &Instantiate(*prefab, Vector3::Zero());
    }
    Unit* unit = object ? object->TryGet<Unit>() : nullptr;
    if (!unit) {
        // A prefab of the wrong kind has already put an object into the scene, so it is removed
        // before giving up.
        if (object) object->World().Destroy(*object);
        GameLog::WTF(std::string(failureText) + id);
        return nullptr;
    }
    object->SetName(id);
    unit->SetSpecifiedID(id);
    try {
        unit->LoadDataWithPreparedState(&data, std::move(initializer));
    } catch (...) {
        DiscardAndRethrow(*unit, std::current_exception());
    }
    return unit;
}

// Gives null both without a board and for an ID without data, so callers need a single check.
EnemyDataSO* TryGetEnemyData(std::string_view id) {
    const GameBlackBoard* board = GameBlackBoard::Instance();
    return board ? board->GetEnemyData(id).Get() : nullptr;
}

}  // namespace

// The enemy world exists from the start, so the methods that forward to it need no null check. The
// pool is made later, by Pool().
SpawnManager::SpawnManager() : enemyWorld_(std::make_unique<EnemyWorld>()) {}
// Defined here, where EnemyWorld and EnemyPoolManager are complete types, as a unique_ptr needs
// that to destroy what it owns.
SpawnManager::~SpawnManager() = default;

void SpawnManager::OnFixedUpdate() {
    enemyWorld_->FixedTick();
}

void SpawnManager::OnUpdate() {
    // Tests the pointer instead of calling Pool(), so that an update doesn't build a pool nobody
    // has asked for. OnDisable does the same.
    if (enemyPoolManager_) enemyPoolManager_->TickPrewarm();
}

void SpawnManager::OnDisable() {
    if (enemyPoolManager_) enemyPoolManager_->CancelPrewarm();
}

// ---- towers and genes

TowerBase* SpawnManager::SpawnTower(std::string_view id, StateInitializer initializer) {
    const GameBlackBoard* board = GameBlackBoard::Instance();
    const Ref<TowerDataSO> data = board ? board->GetTowerData(id) : nullptr;
    if (!data) return nullptr;
    // This has to be noted before the initializer is moved into CreateUnit, because a moved-from
    // function can no longer tell whether it was set.
    const bool isPrepared = initializer != nullptr;
    auto* tower = CreateUnit<TowerBase>(*data, data->TowerTemplate.Get(), std::string(id),
                                        std::move(initializer), "生成防御塔失败或错误的预制体！ID： ");
    if (!tower) return nullptr;
    // The tower is listed before it is announced, so whatever reacts to the event already finds it
    // in the list. SpawnGene keeps the same order.
    towerList_.emplace_back(tower);
    PublishUnlessPrepared(tower, isPrepared);
    return tower;
}

GeneBase* SpawnManager::SpawnGene(std::string_view id, StateInitializer initializer) {
    const GameBlackBoard* board = GameBlackBoard::Instance();
    const Ref<GeneDataSO> data = board ? board->GetGeneData(id) : nullptr;
    if (!data) return nullptr;
    const bool isPrepared = initializer != nullptr;
    auto* gene = CreateUnit<GeneBase>(*data, data->GeneTemplate.Get(), std::string(id),
                                      std::move(initializer), "生成基因失败或错误的预制体！ID： ");
    if (!gene) return nullptr;
    geneList_.emplace_back(gene);
    PublishUnlessPrepared(gene, isPrepared);
    return gene;
}

// Prepared units, and those made while a restore blocks gameplay, stay unannounced;
// PublishPreparedSpawn can announce them later. Without a SaveManager nothing is blocked.
void SpawnManager::PublishUnlessPrepared(EntityWithData* entity, bool wasPrepared) {
    const SaveManager* saves = SaveManager::TryGetExisting();
    if (!wasPrepared && !(saves && saves->IsGameplayRestoreBlocked())) PublishPreparedSpawn(entity);
}

// Makes no check of the restore state, so the caller decides when the time is right. Whatever is
// not a tower is announced as a prop.
void SpawnManager::PublishPreparedSpawn(EntityWithData* entity) {
    if (!entity) return;
    SkillEventManager::TriggerSkillEvent(dynamic_cast<TowerBase*>(entity) ? ESkillTriggerType::OnTowerSpawned
                                                                          : ESkillTriggerType::OnPropSpawned);
}

// Only the first character decides, and its case matters. Other prefixes give null, B among them,
// although IsBossPoint uses it for bosses. SpawnEnemy can be called directly with such IDs, as it
// doesn't look at the prefix.
const std::type_info* SpawnManager::GetEntityType(std::string_view id) {
    if (id.starts_with('T') || id.starts_with('1')) return &typeid(TowerBase);
    if (id.starts_with('E') || id.starts_with('2')) return &typeid(EnemyBase);
    if (id.starts_with('P') || id.starts_with('3')) return &typeid(GeneBase);
    return nullptr;
}

EntityWithData* SpawnManager::SpawnEntity(std::string_view id, StateInitializer initializer) {
    const std::type_info* type = GetEntityType(id);
    if (!type) return nullptr;
    if (*type == typeid(TowerBase)) return SpawnTower(id, std::move(initializer));
    if (*type == typeid(GeneBase)) return SpawnGene(id, std::move(initializer));
    // Enemies come from the pool and take no initializer, so passing one is an error instead of
    // being silently dropped. An unknown ID has already returned null by now.
    if (initializer) ThrowArgument("敌人生成不接受物品持久状态初始化。", "initializer");
    return SpawnEnemy(id);
}

// ---- enemies

EnemyBase* SpawnManager::SpawnEnemy(std::string_view id, Vector3 position, const Quaternion& rotation) {
    EnemyDataSO* data = TryGetEnemyData(id);
    if (data && data->EnemyPrefab) return Pool().Spawn(*data, id, position, rotation);
    // Data without a prefab and missing data give different messages, so the log shows which of
    // the two to fill in.
    GameLog::WarnOnce(
        Format(data ? "生成敌人失败，缺少敌人预制体！ID： {0}" : "生成敌人失败，缺少敌人数据！ID： {0}", id));
    return nullptr;
}

void SpawnManager::RecycleEnemy(EnemyBase* enemy) {
    Pool().Recycle(enemy);
}

const std::vector<Ref<EnemyBase>>& SpawnManager::EnemyList() const {
    return enemyWorld_->EnemyList();
}

const std::vector<Ref<EnemyBase>>& SpawnManager::GetEnemiesByStandPoint(UnitStandPoint side) const {
    return enemyWorld_->GetEnemiesByStandPoint(side);
}

void SpawnManager::GetEnemiesInRange(UnitStandPoint side, Vector3 center, float range,
                                     std::vector<Ref<EnemyBase>>& results) {
    enemyWorld_->GetEnemiesInRange(side, center, range, results);
}

void SpawnManager::GetEnemiesInRange(UnitStandPoint side, Vector3 center, float range,
                                     std::vector<EnemyBase*>& results) {
    enemyWorld_->GetEnemiesInRange(side, center, range, results);
}

void SpawnManager::RegisterEnemy(EnemyBase* enemy) {
    enemyWorld_->Register(enemy);
}

void SpawnManager::UnregisterEnemy(EnemyBase* enemy) {
    enemyWorld_->Unregister(enemy);
}

void SpawnManager::MoveEnemyStandPoint(EnemyBase* enemy, UnitStandPoint from, UnitStandPoint to) {
    enemyWorld_->MoveEnemyStandPoint(enemy, from, to);
}

// ---- pools

EnemyPoolManager& SpawnManager::Pool() {
    // The hooks are set up once, with the first pool. They capture this, so the pool must not be
    // used after this manager is gone.
    if (enemyPoolManager_) return *enemyPoolManager_;
    using Callback = EnemyPoolManager::EnemyCallback;
    EnemyPoolManager::Hooks hooks{.registerEnemy = [this](EnemyBase* enemy) { RegisterEnemy(enemy); },
                                  .unregisterEnemy = [this](EnemyBase* enemy) { UnregisterEnemy(enemy); },
                                  .getOnEnemyLoaded = [this]() -> Callback {
                                      // The listeners are checked each time the getter is called,
                                      // so one added after the pool was built still counts. An
                                      // empty callback says that nobody is listening.
                                      if (!onEnemyLoaded_.HasListeners()) return {};
                                      return [this](EnemyBase* enemy) { onEnemyLoaded_.Raise(*enemy); };
                                  },
                                  .getOnEnemySpawned = [this]() -> Callback {
                                      // The enemy is on the field by now, and its spawner must learn of it.
                                      return [this](EnemyBase* enemy) { OnEnemySpawned.RaiseLogged(enemy); };
                                  }};
    enemyPoolManager_ = std::make_unique<EnemyPoolManager>(Object(), std::move(hooks));
    return *enemyPoolManager_;
}

// Makes the same check as SpawnEnemy, so an enemy that can't be spawned is reported here and not
// prewarmed.
EnemyDataSO* SpawnManager::TryGetPrewarmRecord(std::string_view id) {
    EnemyDataSO* data = TryGetEnemyData(id);
    if (data && data->EnemyPrefab) return data;
    GameLog::WarnOnce(Format(
        data ? "敌人 {0} 缺少预制体，无法预热对象池。" : "敌人 {0} 缺少参数表配置，无法预热对象池。", id));
    return nullptr;
}

void SpawnManager::PrewarmEnemy(std::string_view id, std::int32_t count) {
    // Returns before the lookup, so a count of 0 neither logs a warning nor builds the pool.
    if (count <= 0) return;
    if (EnemyDataSO* data = TryGetPrewarmRecord(id)) Pool().Prewarm(data, count);
}

void SpawnManager::ResetEnemyPoolPrewarmTargets() {
    Pool().ResetPrewarmTargets();
}

// Unlike PrewarmEnemy, this passes the data and the count on unchecked and builds the pool
// whatever they are.
void SpawnManager::AddEnemyPoolPrewarmTarget(EnemyDataSO* data, std::int32_t count) {
    Pool().AddPrewarmTarget(data, count);
}

void SpawnManager::CompleteEnemyPoolPrewarm() {
    Pool().CompletePrewarm();
}

}  // namespace game
