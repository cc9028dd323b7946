/*
 * Carries a hit from its vetoes to the loss of health and, when health runs out, to the death of
 * the enemy; executions and heals have shorter paths of their own. The same DamageInfo travels
 * through the stages, and each may change it for the next. Listeners run between the steps and can
 * end the enemy's life, so an EnemyLife taken at the start is asked again before the work goes on.
 * Killing hits and executions both end in Dead, which marks the enemy dead before it tells others
 * and recycles it last.
 */
#include "field/enemies/enemy_combat_controller.h"

#include "catalog/damage/damage_int_math.h"
#include "combat/session/combat_entity_lifecycle.h"
#include "core/events/events_manager.h"
#include "core/hooks/game_telemetry.h"
#include "engine/audio/sound_system.h"
#include "engine/base/exact_math.h"
#include "engine/base/random.h"
#include "engine/registry/register.h"
#include "field/bullets/bullet_world_ports.h"
#include "field/enemies/attacks/enemy_attack_controller.h"
#include "field/enemies/enemy_base.h"
#include "field/enemies/movement/enemy_movement_controller.h"
#include "field/enemies/presentation/enemy_view_controller.h"
#include "field/enemies/traits/enemy_trait_service.h"
#include "field/entities/tower_base.h"
#include "field/entities/unit_persistence_binding.h"
#include "meta/achievement_events.h"
#include "meta/enemy_handbook_progress.h"
#include "presentation/audio/audio_manager.h"
#include "presentation/audio/death_sound.h"
#include "presentation/effects/particle_manager.h"
#include "presentation/floating_text/floating_text_manager.h"
#include "run/modes/difficulty_manager.h"
#include "skills/new_meta_skill_runtime.h"

namespace game {

REGISTER_TYPE(EnemyCombatController);

namespace {

// The number that the source tower has in the saved run; none when no tower is behind the hit.
std::optional<std::int32_t> TryGetTowerEntityId(SceneObject* sourceObject, TowerBase* sourceTower) {
    if (!sourceObject) return std::nullopt;
    // The tower that the caller names wins; otherwise it is looked up on the source object.
    // Without a source object there is no number, even when a tower was given.
    TowerBase* tower = sourceTower ? sourceTower : sourceObject->TryGet<TowerBase>();
    const UnitPersistenceBinding* binding = tower ? tower->GetPersistenceBinding() : nullptr;
    return binding ? std::optional(binding->EntityID()) : std::nullopt;
}

// A status's tick: poison shares its damage out among all who gave it, and tells each share itself.
bool IsCountedByStatus(const DamageInfo& hit) {
    return hit.isDotDamage && hit.sourceKind == DamageSourceKind::Skill;
}

// All three must hold, because the sink is called right after and is handed the bullet.
bool RunsBulletStages(const DamageInfo& hit) {
    return hit.executeRuntimeHitStages && hit.sourceRuntimeHitSink && hit.sourceRuntimeBullet;
}

// Settles the critical hit once. A hit that is already critical keeps that without a roll, and a
// rate of 25 compares the roll with 0.25. A hit with damage below 1 is left unresolved.
void RollCritical(DamageInfo& hit) {
    if (hit.damage < 1 || hit.criticalRollResolved) return;
    hit.isCrit = hit.isCrit || Random::Shared().Unit() < hit.CriHitRate / 100;
    hit.criticalRollResolved = true;
}

// He would vanish behind the smoke of a footman, and among many sounds his fall is to be heard.
void PlayHeroFall(ParticleManager& particles, Vector2 middle) {
    constexpr int kPuffs = 7;
    constexpr float kReach = 0.55f;
    for (int puff = 0; puff < kPuffs; ++puff) {
        // Seven puffs stand about 51 degrees apart on a circle, the first at (0.55, 0) from the
        // middle.
        const float angle = 2 * kPi * static_cast<float>(puff) / kPuffs;
        particles.PlayOneShot(ParticleEffectId::OnEnemyDie,
                              middle + Vector2{exact::Cos(angle), exact::Sin(angle)} * kReach);
    }
    static const SoundEventId fall = SoundEventId::OfPath("event:/Fight/HeroFalls");
    SoundSystem::Shared().PlayOnce(fall);
}

// For the run's statistics, and for the number of the one tower.
void CountDamage(const EnemyLife& life, const DamageInfo& hit, std::int32_t amount) {
    if (hit.sourceID.empty()) return;
    EventsManager::CallEvent<EventType::T2_OnEnemyTakeDamage>(hit.sourceID, amount);
    // A listener of the first event may have ended this life, and then the tower's own event is
    // not sent.
    if (!life.IsCurrent()) return;
    if (const auto towerId = TryGetTowerEntityId(hit.sourceObj.Get(), hit.sourceTower.Get()))
        EventsManager::CallEvent<EventType::T2_OnEnemyTakeDamageIndividual>(*towerId, amount);
}

float ElementalBonusPercent(const EnemyBase& enemy, DamageType type) {
    if (type == DamageType::Fire) return enemy.RuntimeFireDamageTakenBonusPercent();
    return type == DamageType::Ice ? enemy.RuntimeIceDamageTakenBonusPercent() : 0;
}

}  // namespace

void EnemyCombatController::Bind(EnemyBase* enemy) {
    owner_ = enemy;
}

// Returns an empty result, with Committed unset, when the hit is vetoed, the life ends on the way
// or the amount falls below 1. Otherwise ResolvedDamage is what the stages worked out and
// AppliedDamage is what ApplyHealthDamage reports for it.
HostDamageResult EnemyCombatController::TakeDamageWithResult(DamageInfo& hit) {
    const EnemyLife life(owner_.Get());
    if (!life.IsCurrent() || !PassesVetoes(life, hit) || !RunStagesBeforeAmount(life, hit)) return {};
    const std::int32_t amount = ResolveAmount(hit);
    if (amount < 1) return {};

    owner_->RecordLastDamage(amount, hit);
    HostDamageResult result{
        .ResolvedDamage = amount, .AppliedDamage = owner_->ApplyHealthDamage(amount, hit), .Committed = true};
    RunStagesAfterHealthLoss(life, hit, amount);
    // Health is read only after the late stages, so whatever they did to it decides too. If one of
    // them has ended this life, Killed stays false and Dead is not called from here.
    result.Killed = life.IsCurrent() && owner_->Health() <= 0;
    if (result.Killed)
        Dead(hit.sourceID, hit.sourceObj.Get(), hit.sourceSeedRuntimeId, hit.sourceTower.Get());
    return result;
}

// Two vetoes, in this order. The first is passed over for combat damage and for hits that have it
// behind them, the second for hits marked combatBeforeHitResolved. A veto that lets the hit
// through but ends the life stops it as well.
bool EnemyCombatController::PassesVetoes(const EnemyLife& life, DamageInfo& hit) {
    if (!hit.combatDamage && !hit.beforeHitResolved && (!owner_->BeforeHitted(hit) || !life.IsCurrent()))
        return false;
    return hit.combatBeforeHitResolved || (owner_->BeforeCombatDamage(hit) && life.IsCurrent());
}

// The order matters: the roll comes first, then the traits may act on its outcome, and only then
// do the bullet's effects see the hit. The skills and listeners that follow can still change the
// damage, since ResolveAmount reads it afterwards.
bool EnemyCombatController::RunStagesBeforeAmount(const EnemyLife& life, DamageInfo& hit) {
    EnemyBase& enemy = *owner_;
    RollCritical(hit);
    if (EnemyTraitService* traits = enemy.EnemyTraits()) traits->ResolveCriticalImmunity(&enemy, hit);
    if (RunsBulletStages(hit))
        hit.sourceRuntimeHitSink->ApplyPostCriticalHitEffects(hit.sourceRuntimeBullet, &enemy, hit);
    if (life.IsCurrent()) NewMetaSkillRuntime::ModifyEnemyIncomingDamage(&enemy, hit);
    if (life.IsCurrent() && !hit.combatDamage) enemy.TriggerOnUnitHurt(hit);
    if (life.IsCurrent()) enemy.TriggerOnCombatDamageResolving(hit);
    return life.IsCurrent();
}

// Takes the elemental bonus first, then the critical factor, then the wound bonus, and the
// difficulty last. With 50 damage, a 25 percent bonus, a critical factor of 2 and a wound bonus of
// 5, it goes 50 + 13 = 63, 126, 131. The wound bonus is thus not multiplied, and it can carry a
// hit whose own damage is 0.
std::int32_t EnemyCombatController::ResolveAmount(DamageInfo& hit) const {
    // The raised damage is written back into the hit, so later stages that receive the hit see it
    // too. A bonus of zero or less changes nothing.
    if (const float bonus = ElementalBonusPercent(*owner_, hit.damageType); bonus > 0)
        hit.damage = DamageIntMath::Add(hit.damage, DamageIntMath::CeilMultiply(hit.damage, bonus / 100));
    std::int32_t amount = DamageIntMath::ClampToDamageInt(hit.damage);
    if (hit.isCrit) amount = DamageIntMath::Multiply(amount, hit.CriHitDamage);
    amount = DamageIntMath::Add(amount, hit.woundBonusDamage);
    DifficultyManager* difficulty = DifficultyManager::TryGetExisting();
    if (amount < 1 || !difficulty) return amount;
    return DamageIntMath::RoundToDamageInt(difficulty->ModifyIncomingEnemyDamage(amount));
}

void EnemyCombatController::RunStagesAfterHealthLoss(const EnemyLife& life, DamageInfo& hit,
                                                     std::int32_t amount) {
    if (!life.IsCurrent()) return;
    // Listeners of the health change get this settled copy. The bullet's rules get the hit itself,
    // whose damage is still without the critical factor and the wound bonus.
    DamageInfo dealt = BuildFinalDamageInfo(hit, amount);
    owner_->TriggerOnHPChanged(dealt);
    if (life.IsCurrent() && RunsBulletStages(hit))
        hit.sourceRuntimeHitSink->ApplyPostDamageHitRules(hit.sourceRuntimeBullet, owner_.Get(), hit);
    if (life.IsCurrent() && !IsCountedByStatus(hit)) CountDamage(life, hit, amount);
}

// A factor of 1 and a wound bonus of 0 keep the amount from being raised a second time: 131 stays
// 131. The copy still says whether the hit was critical, and the resolved flag keeps it from being
// rolled again.
DamageInfo EnemyCombatController::BuildFinalDamageInfo(const DamageInfo& hit, std::int32_t finalDamage) {
    DamageInfo dealt = hit;
    dealt.damage = finalDamage;
    dealt.CriHitDamage = 1;
    dealt.woundBonusDamage = 0;
    dealt.criticalRollResolved = true;
    // What only steered the hit on its way is not passed on.
    dealt.criticalImmunityResolved = dealt.combatDamage = dealt.combatBeforeHitResolved = false;
    dealt.isDirectWeaponHit = dealt.armorConnectorDamageTransferred = false;
    dealt.poisonStacksBeforeHit = dealt.woundStacksBeforeHit = 0;
    dealt.lifeStealRecoveryMultiplier = 1;
    return dealt;
}

// Skips the vetoes, the critical roll and the damage stages; only the difficulty's resistance can
// turn it away. The health that was left counts as the damage dealt, so an enemy with 340 left
// adds 340 to the statistics.
void EnemyCombatController::Executed(DamageInfo& hit) {
    const EnemyLife life(owner_.Get());
    if (!life.IsCurrent()) return;
    DifficultyManager* difficulty = DifficultyManager::TryGetExisting();
    if (difficulty && difficulty->TryRollEnemyExecuteResist(owner_.Get(), "Execute")) return;

    // Read before health is set to 0, since afterwards the amount would be lost. At 0 or less
    // nothing is counted or recorded, yet the enemy still dies.
    const std::int32_t health = owner_->Hp();
    if (health > 0) CountDamage(life, hit, health);
    if (!life.IsCurrent()) return;
    if (health > 0) owner_->RecordLastDamage(health, hit);
    owner_->SetCurrentHealth(0, "Resource.Enemy.Execution");
    if (!life.IsCurrent()) return;
    // Shown before Dead, whose last step recycles the enemy, while its place is still the one
    // where it fell.
    if (FloatingTextManager* texts = FloatingTextManager::TryGetExisting())
        texts->ShowExecuteText(Transform().Position());
    Dead(hit.sourceID, hit.sourceObj.Get(), hit.sourceSeedRuntimeId, hit.sourceTower.Get());
}

// Runs once for each life: IsDead turns back a second call, also one made by a listener from
// inside this death. What depends on the living state is read or played before MarkAsDead, and the
// listeners are told before Recycle, while the enemy still has its data.
void EnemyCombatController::Dead(std::string sourceId, SceneObject* sourceObject,
                                 std::int32_t sourceSeedRuntimeId, TowerBase* sourceTower) {
    if (!owner_ || owner_->IsDead()) return;
    EnemyBase& enemy = *owner_;
    const EntityHandle entity = enemy.CombatEntity();
    const bool isSelfInflicted = IsSelfInflictedSuicideDeath(sourceId, sourceObject);
    const EnemyMovementController* movement = enemy.MovementController();
    // Kept on the enemy for those who ask after the death; either the status or the movement can
    // say that it was frozen.
    enemy.wasFrozenWhenKilled_ = enemy.HasFrozenStatus() || (movement && movement->IsFrozen());
    PlayDeathEffects(isSelfInflicted);
    enemy.MarkAsDead();
    if (!isSelfInflicted) GameTelemetry::EnemyKilled(sourceId);

    // A failing listener must neither hide the death from the wave nor leave the corpse on the field.
    CombatCleanupBatch steps;
    if (ICombatEntityLifecycle* session = enemy.EntityLifecycle()) {
        steps.Run([&] { session->MarkEnemyDead(&enemy); });
        steps.Run([&] { session->NotifyEnemyDying(&enemy, entity, sourceObject); });
    }
    steps.Run([&] { EnemyHandbookProgress::RecordKill(enemy.Data()); });
    enemy.SetDeathSource(sourceId, sourceObject, sourceSeedRuntimeId);
    // A DeathSound on the same object takes the place of the common sound.
    const auto* ownSound = TryGet<Audio::DeathSound>();
    Audio::AudioManager::Instance().PlayOneShotSFX(ownSound ? ownSound->key
                                                            : AudioKey::_SFX_Enemy_Enemy_OnKill);
    if (enemy.Data() && enemy.Data()->IsBoss) steps.Run([&] { AchievementEvents::TriggerBossDead(&enemy); });
    steps.Run([&] { enemy.TriggerOnUnitDead(); });
    // Listeners of the general death event get an empty id, so that a suicide is credited to
    // nobody. The death source set above keeps the real one.
    if (isSelfInflicted) sourceId.clear();
    steps.Run([&] { EventsManager::CallEvent<EventType::T2_OnEnemyDead>(&enemy, sourceId); });
    if (const auto towerId = TryGetTowerEntityId(sourceObject, sourceTower))
        steps.Run([&] { EventsManager::CallEvent<EventType::T2_OnEnemyDeadIndividual>(&enemy, *towerId); });
    steps.Run([&] { enemy.Recycle(); });
    // Failures gathered by the steps surface only here, once the enemy has been recycled.
    steps.ThrowIfFailed();
}

// All must hold: the enemy has a suicide attack, no object stands behind the death, and the source
// id is the enemy's own data id. A tower's kill of such an enemy is therefore an ordinary death.
bool EnemyCombatController::IsSelfInflictedSuicideDeath(std::string_view sourceId,
                                                        const SceneObject* sourceObject) const {
    const EnemyAttackController* attacks = owner_ ? owner_->AttackController() : nullptr;
    return attacks && attacks->HasAttackType(EnemyAttackType::Suicide) && owner_->Data() && !sourceObject &&
           sourceId == owner_->Data()->ID;
}

void EnemyCombatController::PlayDeathEffects(bool isSelfInflicted) const {
    if (isSelfInflicted) Audio::AudioManager::Instance().PlayOneShotSFX(AudioKey::_SFX_Level_Item_Destroy);
    ParticleManager* particles = ParticleManager::TryGetExisting();
    if (!particles) return;
    const Vector2 position = Transform().Position().XY();
    if (isSelfInflicted) {
        particles->PlayOneShot(ParticleEffectId::OnTowerDie, position);
    } else {
        // A flier hovers over the ground, where what remains of him lies.
        const EnemyViewController* view = owner_->ViewController();
        const Vector2 body = position + (view ? view->BodyOffset() : Vector2());
        particles->PlayOneShot(ParticleEffectId::OnEnemyDie, body);
        // Turned away from the base, the opposite of the death direction, and laid at the ground
        // position instead of the body's.
        particles->PlayOneShot(ParticleEffectId::OnEnemyDiePersist, position, -GetDeathDirection());
        if (owner_->Data() && owner_->Data()->IsBoss) PlayHeroFall(*particles, body);
    }
}

// Height is dropped before normalizing, so the length is 1 in the plane. From (4, 8) to a base at
// (10, 0) the difference (6, -8) gives (0.6, -0.8).
Vector2 EnemyCombatController::GetDeathDirection() const {
    const SceneObject* base = owner_ ? owner_->BasementTower() : nullptr;
    return base ? (base->Transform().Position() - Transform().Position()).XY().Normalized() : Vector2();
}

// Answers with the amount asked, the amount gained and the rest: a heal of 50 that restores 30
// returns 50, 30 and 20. A dead enemy or an amount below 1 gives an empty result.
UnitHealingResult EnemyCombatController::RecoverHpWithResult(std::int32_t amount) {
    if (amount < 1 || !owner_ || owner_->IsDead()) return {};
    const EnemyLife life(owner_.Get());
    const std::int32_t gained = DamageIntMath::ClampToDamageInt(owner_->RecoverHealthResource(amount, true));
    AnnounceRecovery(life, gained);
    return {amount, gained, amount - gained};
}

void EnemyCombatController::RecoverHp(std::int64_t amount) {
    if (amount < 1 || !owner_ || owner_->IsDead()) return;
    const EnemyLife life(owner_.Get());
    AnnounceRecovery(life, DamageIntMath::ClampToDamageInt(owner_->RecoverHealthResource(amount, false)));
}

// A heal goes out through the same event as damage, with a negative amount: 30 gained is told as
// -30. The enemy stands as both source and target. A heal that restored nothing is not announced.
void EnemyCombatController::AnnounceRecovery(const EnemyLife& life, std::int32_t amount) {
    if (amount < 1 || !life.IsCurrent()) return;
    if (FloatingTextManager* texts = FloatingTextManager::TryGetExisting())
        texts->ShowUnitRecoveryText(Transform().Position(), amount);
    DamageInfo heal;
    heal.sourceID = "RecoverHp";
    heal.damage = -amount;
    heal.sourceObj = heal.hitObj = Object();
    owner_->TriggerOnHPChanged(heal);
}

}  // namespace game
