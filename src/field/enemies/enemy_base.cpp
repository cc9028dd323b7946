#include "field/enemies/enemy_base.h"

#include "catalog/black_board/game_black_board.h"
#include "combat/content/definitions/unit_definition_factory.h"
#include "combat/session/combat_entity_lifecycle.h"
#include "combat/statuses/frozen_effect_service.h"
#include "combat/unit_state/contributions/attribute_contribution_service.h"
#include "combat/unit_state/state/unit_state.h"
#include "core/hooks/scene_object_rules.h"
#include "core/pools/object_pool.h"
#include "engine/registry/register.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/process_hooks.h"
#include "field/enemies/attacks/enemy_attack_controller.h"
#include "field/enemies/enemy_boss.h"
#include "field/enemies/enemy_combat_controller.h"
#include "field/enemies/enemy_debuff_utility.h"
#include "field/enemies/enemy_lifecycle_controller.h"
#include "field/enemies/movement/enemy_movement_controller.h"
#include "field/enemies/presentation/enemy_view_controller.h"
#include "field/enemies/traits/enemy_trait_queries.h"
#include "field/entities/unit_persistence_binding.h"
#include "field/physics2d/light_body.h"
#include "field/physics2d/light_collider.h"
#include "meta/achievement_events.h"
#include "run/loop/level_manager.h"
#include "run/modes/difficulty_manager.h"
#include "run/waves/endless_level_manager.h"
#include "run/waves/spawn_manager.h"
#include "skills/catalogue/global_bonus_skills.h"

namespace game {

REGISTER_TYPE(EnemyBase).Base<EntityWithData>().Field("lifecycleTriggerCollider",
                                                      &EnemyBase::lifecycleTriggerCollider);
REGISTER_TYPE(EnemyBoss).Base<EnemyBase>();

namespace {

REGISTER_HOOK(ProcessStage::BeforeFirstScene, "EnemyBase", [] {
    SceneObjectRules::isEnemy = [](const SceneObject& object) {
        return object.TryGet<EnemyBase>() != nullptr;
    };
});

constexpr std::string_view kSheepEffectIds[] = {"GE_SheepMark", "GE_SheepOnHit_OnHit",
                                                "GE_BombSheepOnHit_OnHit"};

void RunAttackChain(const Event<DamageInfo&>& chain, std::string_view name, DamageInfo& hit) {
    const auto listeners = chain.Capture();
    for (std::size_t i = 0; i < listeners.Count(); ++i) {
        const DamageInfo before = hit;
        try {
            listeners.Call(i, hit);
        } catch (...) {
            hit = before;
            GameLog::LogErrorFormat("{0} 回调异常：{1}", name, DescribeFailure(std::current_exception()));
        }
    }
}

RoundRuntimeDataPtr TryGetCurrentRound() {
    const LevelManager* level = LevelManager::TryGetExisting();
    EndlessLevelManager* rounds = EndlessLevelManager::TryGetExisting();
    return level && rounds ? rounds->GetCurrentRoundData(level->Round()) : nullptr;
}

}  // namespace

EnemyBase::EnemyBase() : persistence_(std::make_unique<UnitPersistenceBinding>()) {}
EnemyBase::~EnemyBase() = default;

void EnemyBase::OnCreate() {
    sr_ = Object().TryGetBelow<SpriteRenderer>();
    rb_ = TryGet<LightBody2D>();
    if (SceneObject* holder = Object().FindChild("BodyHolder")) {
        bodyHolderRoot_ = holder->Transform();
        if (SceneObject* body = holder->FindChild("Body")) {
            bodyRoot_ = body->Transform();
            bodyBaseLocalScale_ = bodyRoot_->LocalScale();
            bodyBaseLocalScale_.x = std::abs(bodyBaseLocalScale_.x);
        }
    }
    ApplyFacingVisual();
    BindParts();
}

void EnemyBase::BindParts() {
    lifecycleController_ = TryGet<EnemyLifecycleController>();
    combatController_ = TryGet<EnemyCombatController>();
    movementController_ = TryGet<EnemyMovementController>();
    attackController_ = TryGet<EnemyAttackController>();
    viewController_ = TryGet<EnemyViewController>();
    if (viewController_) viewController_->Bind(this);
    if (lifecycleController_) lifecycleController_->Bind(this, lifecycleTriggerCollider.Get());
    if (combatController_) combatController_->Bind(this);
    if (movementController_) movementController_->Bind(this);
    if (attackController_) attackController_->Bind(this);
}

void EnemyBase::OnStart() {
    EntityWithData::OnStart();
    if (!spawnLifecycleRoutine_.IsRunning()) CompleteSpawnLifecycle();
}

void EnemyBase::OnDisable() {
    if (ICombatEntityLifecycle* session = EntityLifecycle()) session->ReleaseEntity(&Object(), false);
}

void EnemyBase::OnDestroy() {
    if (SpawnManager* spawner = SpawnManager::TryGetExisting()) spawner->UnregisterEnemy(this);
    if (ICombatEntityLifecycle* session = EntityLifecycle()) session->ReleaseEntity(&Object(), true);
}

// ---- loading

void EnemyBase::LoadData(EntityDataSO* data, const LoadCallback& onLoaded) {
    LoadEnemyData(dynamic_cast<EnemyDataSO*>(data), onLoaded, {});
}

void EnemyBase::LoadDataByID(const std::string& id, const LoadCallback& onLoaded) {
    const GameBlackBoard* board = GameBlackBoard::Instance();
    data_ = board ? board->GetEnemyData(id) : nullptr;
    LoadData(data_.Get(), onLoaded);
}

void EnemyBase::LoadDataForSpawn(EnemyDataSO* data, const SpawnCallback& onSpawning) {
    LoadEnemyData(data, {}, onSpawning);
}

void EnemyBase::LoadEnemyData(EnemyDataSO* data, const LoadCallback& onLoaded,
                              const SpawnCallback& onSpawning) {
    data_ = data;
    attributeDefinition_ = UnitDefinitionFactory::Create(data);
    EnsureCombatServicesForContentLoad();
    InitializeContentState(onLoaded, onSpawning);
    OnUnitInit.Raise();
}

void EnemyBase::InitializeContentState(const LoadCallback& onLoaded, const SpawnCallback& onSpawning) {
    ClearSpawnDifficultyAttackSources();
    DifficultyManager::ClearEnemySpawnAttributeSources(this);
    ResetCombatState();
    if (const auto previous = DetachUnitStateForReload()) persistence_->ClearUnitState(previous.get());
    persistence_->ResetForContentLoad();

    health_.BeginInitialization();
    ApplyRoundFactors();
    const std::int64_t initialHealth = healthInitialization_.CalculateBeforeCallbacks();
    SetMaximumHealth(initialHealth, true, "Resource.Enemy.MaxHealthSetter");
    if (ICombatEntityLifecycle* session = EntityLifecycle())
        session->BindUnitState(this, attributeDefinition_, UnitContext::Field);

    if (attackController_) attackController_->InitializeAttacks();
    if (movementController_) movementController_->InitializeMovement();
    OnUnitHitBefore.Clear();
    OnCombatDamageBefore.Clear();
    if (lifecycleController_) lifecycleController_->ResetAfterLoad();
    if (viewController_) viewController_->ApplyDataVisuals();

    if (onLoaded) onLoaded(persistence_.get());
    if (onSpawning) onSpawning(this);
    if (onLoaded || onSpawning) ApplySpawnHealth(initialHealth);
}

void EnemyBase::ResetCombatState() {
    isDead_ = false;
    standPoint_ = UnitStandPoint::Monster;
    facingLeft_ = false;
    ApplyFacingVisual();
    ForgetLife();
}

void EnemyBase::ForgetLife() {
    spawnLifecycleRoutine_.Stop();
    spawnLifecycleStarted_ = false;
    basementTower_ = nullptr;
    lastDamageAmount_ = 0;
    lastDamage_ = {};
    lastDeath_ = {};
    wasFrozenWhenKilled_ = false;
    ignoreWaveClearRequirementKill_ = false;
}

void EnemyBase::ApplyRoundFactors() {
    const RoundRuntimeDataPtr round = TryGetCurrentRound();
    attackDamageMultiplier_ = round ? round->EnemyAttackFactor() : 1;
    speedFactor_ = round ? round->EnemySpeedFactor() : 1;
    healthInitialization_.Reset(data_->Hp, round ? round->HealthFactor() : 1,
                                1 - Skill_CursedDoll::GlobalEnemyHpReduction);
    if (rb_) rb_->SetMass((round ? round->EnemyMassFactor() : 1) * data_->RbMass);
}

void EnemyBase::ApplySpawnHealth(std::int64_t initialHealth) {
    game::UnitState* state = UnitState();
    if (!state) return;
    const std::int64_t maximum = healthInitialization_.CalculateAfterCallbacks(initialHealth);
    state->SetMaximumAndHealth(maximum, maximum, "Enemy.MaximumHealth",
                               CreateResourceReason("Resource.Enemy.Spawn", "Health"),
                               healthInitialization_.CaptureInputs(*state, true));
}

std::int32_t EnemyBase::PersistenceEntityId() const {
    return persistence_->EntityID();
}

void EnemyBase::ApplySpawnDifficultyStats(std::string_view ruleId, float healthMultiplier,
                                          float attackMultiplier) {
    const std::int32_t occurrence = healthInitialization_.AddMultiplier(ruleId, healthMultiplier);
    const std::string key = Format("{0}.Attack/{1}", ruleId, occurrence);
    const float input = UnitState() ? UnitState()->ReadStrategyPercentInput(EUnitProperty::Atk) : 100;
    spawnDifficultyAttackSources_.push_back(key);
    if (AttributeContributionService* contributions = AttributeContributions())
        contributions->Set(&Object(), key, EUnitProperty::Atk, EPropertyBonusType::Percent,
                           input * attackMultiplier - input);
}

void EnemyBase::ClearSpawnDifficultyAttackSources() {
    const std::vector<std::string> keys = std::exchange(spawnDifficultyAttackSources_, {});
    AttributeContributionService* contributions = AttributeContributions();
    if (!contributions) return;
    CombatCleanupBatch batch;
    for (const std::string& key : keys) batch.Run([&] { contributions->Remove(&Object(), key); });
    batch.ThrowIfFailed();
}

// ---- one life

void EnemyBase::OnSpawnedFromPool() {
    // That the last one was frozen must not protect the next one.
    if (auto* boss = dynamic_cast<EnemyBoss*>(this)) boss->ResetFrozenReapplyState();
    if (spawnLifecycleStarted_ || spawnLifecycleRoutine_.IsRunning()) return;
    spawnLifecycleRoutine_ = StartRoutine(CompleteSpawnLifecycleAfterSpawnSetup());
}

Routine EnemyBase::CompleteSpawnLifecycleAfterSpawnSetup() {
    co_await NextFrame();
    spawnLifecycleRoutine_ = {};
    CompleteSpawnLifecycle();
}

void EnemyBase::CompleteSpawnLifecycle() {
    if (spawnLifecycleStarted_ || isDead_ || !data_ || !IsActiveAndEnabled()) return;
    if (LevelManager::IsRunBeingSettled()) return;
    const GameBlackBoard* board = GameBlackBoard::TryGetExisting();
    SceneObject* base = board ? board->GetGameData<SceneObject>(EGameData::BasementTower_GO) : nullptr;
    if (!base) return GameLog::WTF(Name() + "找不到基地塔！");
    basementTower_ = base;
    spawnLifecycleStarted_ = true;
    if (data_->IsBoss) AchievementEvents::TriggerBossSpawned(this);
    OnUnitStart.Raise();
}

void EnemyBase::FixedTickByEnemyWorld() {
    if (attackController_) attackController_->UpdateAttack();
    if (movementController_) movementController_->UpdateMovement();
}

void EnemyBase::Recycle() {
    CombatCleanupBatch batch;
    if (attackController_) batch.Run([&] { attackController_->CleanupBeforeRecycle(); });
    if (movementController_) batch.Run([&] { movementController_->CleanupBeforeRecycle(); });
    if (lifecycleController_) batch.Run([&] { lifecycleController_->CleanupBeforeRecycle(); });
    if (SpawnManager* spawner = SpawnManager::TryGetExisting())
        spawner->RecycleEnemy(this);
    else if (ObjectPool* pool = ObjectPool::Instance())
        pool->PushObject(&Object());
    batch.ThrowIfFailed();
}

void EnemyBase::ClearRuntimeStateForRecycle() {
    ForgetLife();
    health_.Clear();
    healthInitialization_.Reset(0, 1, 1);
    spawnDifficultyAttackSources_.clear();
    fireDamageTakenBonusPercent_ = iceDamageTakenBonusPercent_ = 0;
    for (Event<DamageInfo&>* event :
         {&OnHPChanged, &OnUnitAttackBefore, &OnCombatAttackBefore, &OnUnitAttackHit, &OnCombatAttackHit,
          &OnUnitHurt, &OnCombatDamageResolving})
        event->Clear();
    for (Event<>* event : {&OnUnitInit, &OnUnitStart, &OnUnitDead}) event->Clear();
    IfUnitFlip.Clear();
    OnPoisoned.Clear();
    OnUnitHitBefore.Clear();
    OnCombatDamageBefore.Clear();
}

// ---- attacks and statuses

DamageInfo& EnemyBase::ProcessCombatAttackBefore(DamageInfo& hit) {
    RunAttackChain(OnCombatAttackBefore, "OnCombatAttackBefore", hit);
    return hit;
}

DamageInfo& EnemyBase::ProcessAttackBefore(DamageInfo& hit) {
    RunAttackChain(OnUnitAttackBefore, "OnUnitAttackBefore", hit);
    return ProcessCombatAttackBefore(hit);
}

bool EnemyBase::HasFrozenStatus() const {
    FrozenStatusSnapshot snapshot;
    return TryGetFrozenSnapshot(snapshot);
}

bool EnemyBase::TryGetFrozenSnapshot(FrozenStatusSnapshot& snapshot) const {
    snapshot = {};
    return FrozenEffects() && FrozenEffects()->TryGetSnapshot(this, snapshot);
}

// ---- side, facing and body

void EnemyBase::SwitchStandPoint(UnitStandPoint side) {
    const UnitStandPoint previous = std::exchange(standPoint_, side);
    if (SpawnManager* spawner = SpawnManager::TryGetExisting())
        spawner->MoveEnemyStandPoint(this, previous, side);
    if (attackController_) attackController_->RefreshAttackDetectorStandPoints();
}

Vector2 EnemyBase::ForwardDirection() const {
    constexpr float kLeastSquaredDistance = 0.001f;
    if (basementTower_) {
        const Vector2 toBase = (basementTower_->Transform().Position() - Transform().Position()).XY();
        if (toBase.SquaredLength() > kLeastSquaredDistance) return toBase.Normalized();
    }
    return {facingLeft_ ? -1.0f : 1.0f, 0};
}

void EnemyBase::SetFacingLeft(bool left, bool forceNotify) {
    if (std::exchange(facingLeft_, left) == left && !forceNotify) return;
    ApplyFacingVisual();
    TriggerIfUnitFlip();
}

void EnemyBase::ApplyFacingVisual() {
    Vector3 scale = bodyBaseLocalScale_;
    if (facingLeft_) scale.x = -scale.x;
    if (bodyRoot_) bodyRoot_->SetLocalScale(scale);
    if (sr_) sr_->SetFlipX(false);
}

void EnemyBase::MultiplyBodyScale(float multiplier) {
    if (!bodyRoot_) return;
    bodyBaseLocalScale_ *= multiplier;
    bodyBaseLocalScale_.x = std::abs(bodyBaseLocalScale_.x);
    ApplyFacingVisual();
}

float EnemyBase::BodyRadius() const {
    const auto* circle = dynamic_cast<const LightCircleCollider2D*>(rb_ ? rb_->AttachedCollider() : nullptr);
    return circle ? circle->WorldRadius() : 0;
}

void EnemyBase::RefreshWorldShape() {
    if (LightCollider2D* collider = rb_ ? rb_->AttachedCollider() : nullptr) collider->RefreshWorldShape();
}

// ---- bosses and debuffs

void EnemyBoss::LoadData(EntityDataSO* data, const LoadCallback& onLoaded) {
    ResetFrozenReapplyState();
    EnemyBase::LoadData(data, onLoaded);
}

bool EnemyBoss::IsImmuneToGameplayEffect(std::string_view effectId) const {
    return GameBlackBoard::IsBossImmuneToEffect(effectId);
}

bool EnemyDebuffUtility::CanApplySheepTransform(EnemyBase* enemy, bool rollDifficultyResistance) {
    if (!enemy || EnemyTraitQueries::IsShapeShiftImmune(enemy) || enemy->HasDebuffImmunity()) return false;
    if (const auto* boss = dynamic_cast<const EnemyBoss*>(enemy))
        for (const std::string_view effectId : kSheepEffectIds)
            if (boss->IsImmuneToGameplayEffect(effectId)) return false;
    if (!rollDifficultyResistance) return true;
    DifficultyManager* difficulty = DifficultyManager::TryGetExisting();
    return !difficulty || !difficulty->ShouldIgnoreSheepTransform(enemy);
}

}  // namespace game
