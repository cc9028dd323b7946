/*
 * Defines what the traits do, as a table from trait id to the functions for each moment: when the
 * trait is given, after its visual, before a hit, when hurt, at its own attacks and at death. The
 * functions take their numbers from the trait's configuration and register undo steps,
 * subscriptions and effects with the trait state. A function run before a hit edits the damage in
 * place and returns false to refuse the hit. Many calls can end the trait midway, which is why
 * IsCurrent() is asked again between steps.
 */
#include "catalog/black_board/game_black_board.h"
#include "catalog/damage/damage_info.h"
#include "catalog/damage/damage_int_math.h"
#include "combat/session/combat_session.h"
#include "combat/statuses/frozen_effect_service.h"
#include "combat/statuses/status_runtime_service.h"
#include "combat/statuses/status_session.h"
#include "combat/unit_state/state/unit_facts.h"
#include "economy/storage_box_item.h"
#include "economy/virtual_coin_manager.h"
#include "engine/base/random.h"
#include "engine/base/scratch_list.h"
#include "field/bullets/bullet_runtime.h"
#include "field/bullets/enemy_projectile_bounce_rules.h"
#include "field/enemies/attacks/enemy_attack_controller.h"
#include "field/enemies/presentation/enemy_view_controller.h"
#include "field/enemies/traits/enemy_heat_power_visual.h"
#include "field/enemies/traits/enemy_trait_refraction.h"
#include "field/enemies/traits/enemy_trait_state.h"
#include "field/enemies/traits/trait_visuals.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "field/physics2d/light_body.h"
#include "field/physics2d/light_collider.h"
#include "field/physics2d/light_composite_collider.h"
#include "mechanics/genes/mana_change_event_service.h"
#include "mechanics/genes/plunder_debt_service.h"
#include "mechanics/links/gameplay_coating_service.h"
#include "mechanics/towers/guard_commander_mark_service.h"
#include "mechanics/towers/guard_tower_rules.h"
#include "mechanics/weight/weight_manager.h"
#include "presentation/floating_text/floating_text_manager.h"
#include "run/loop/level_manager.h"
#include "run/waves/spawn_manager.h"
#include "seeds/seed_manager.h"
#include "seeds/seed_world_driver.h"

#include <algorithm>

namespace game {
namespace {

using State = EnemyTraitService::TraitState;
using Bonus = EPropertyBonusType;
using Place = EnemyTraitRule::VisualPlace;

constexpr float kShockwaveRadius = 1.5f;
constexpr std::int64_t kManaPerHeal = 10;
constexpr std::string_view kIronCuttingRule = "EnemyTrait.IronCutting";

// Cut off towards zero, and never negative.
std::int32_t Whole(float value) {
    return DamageIntMath::TruncateToDamageInt(std::max(0.0f, value));
}

// The share of damage that is left: 0.3 leaves 0.7. A ratio above 1 leaves nothing, and a negative
// one does not raise the damage.
float Remainder(float reductionRatio) {
    return 1 - Clamp01(reductionRatio);
}

// Halves go to the even number.
bool Reduce(DamageInfo& hit, float ratio) {
    // Half of 5 is 2.5 and becomes 2, half of 7 is 3.5 and becomes 4, and a hit of 1 halved
    // becomes 0.
    if (hit.damage >= 1)
        hit.damage = std::max(0, RoundToInt(Remainder(ratio) * static_cast<float>(hit.damage)));
    // A hit brought down to 0 is still let through; a reduction does not refuse it.
    return true;
}

// Returns true on either path; the condition decides just whether the damage is reduced.
bool ReduceIf(bool holds, const State& trait, DamageInfo& hit) {
    return !holds || Reduce(hit, trait.Configuration().damageReductionRatio);
}

bool IsBullet(const DamageInfo& hit) {
    return hit.sourceKind == DamageSourceKind::Bullet;
}

// Adds a share of what the enemy has of that input.
void AddShare(State& trait, EUnitProperty property, Bonus bonus, float share) {
    // Callers turn a multiplier into a share by taking away 1: a multiplier of 1.5 is a share of
    // 0.5, and an input of 4 then gets a bonus of 2. The check is here because an earlier step of
    // the same activation may have ended the trait.
    if (trait.IsCurrent())
        trait.AddAttribute(property, bonus, trait.Enemy().ReadAttributeInput(property, bonus) * share);
}

// False without an attack controller, and also for an enemy whose attacks are all of other types
// than the five listed. The traits that strengthen or use its blows then do nothing.
bool HasDamageAttack(const EnemyBase& enemy) {
    using enum EnemyAttackType;
    const EnemyAttackController* attacks = enemy.AttackController();
    return attacks && std::ranges::any_of(std::array{Melee, Ranged, DisableProjectile, Suicide, Charge},
                                          [&](EnemyAttackType type) { return attacks->HasAttackType(type); });
}

const CombatHostServices& Services(const State& trait) {
    return trait.Service().Session().services;
}

// ---- when the trait is given

void Enrage(State& trait) {
    EnemyBase& enemy = trait.Enemy();
    enemy.SetHp(enemy.MaximumHealth(), enemy.MaximumHealth());
    AddShare(trait, EUnitProperty::MoveSpeed, Bonus::BaseValue,
             trait.Configuration().moveSpeedMultiplier - 1);
    // The multiplier works on the Percent input, not on the attack value: at 1.2, an input of 50
    // gets 10 more.
    AddShare(trait, EUnitProperty::Atk, Bonus::Percent, trait.Configuration().attackPercentMultiplier - 1);
}

void ScaleBody(EnemyBase& enemy, float factor) {
    enemy.MultiplyBodyScale(factor);
    // Comes after the scaling, so that the view refreshes from the new size.
    if (EnemyViewController* view = enemy.ViewController()) view->RefreshBaseTransforms();
}

// Size and mass are undone in different ways: size by the inverse factor, so that other scalings
// made in between survive, and mass by putting back the value it had. The scale multiplier and the
// speed divisor are both divided by, so neither may be 0.
void Grow(State& trait) {
    const EnemyTraitConfiguration& values = trait.Configuration();
    ScaleBody(trait.Enemy(), values.bodyScaleMultiplier);
    // Registered before the health changes, so the size can be restored even if the trait ends at
    // that step.
    trait.OnRestore(
        [factor = 1 / values.bodyScaleMultiplier](EnemyBase& enemy) { ScaleBody(enemy, factor); });
    trait.Enemy().MultiplyHp(values.healthAndMassMultiplier, true);
    if (!trait.IsCurrent()) return;
    if (LightBody2D* body = trait.Enemy().Rb()) {
        // The mass is captured before it is multiplied below. The body is looked up again on
        // restore, as the enemy may no longer have one.
        trait.OnRestore([mass = body->Mass()](EnemyBase& enemy) {
            if (enemy.Rb()) enemy.Rb()->SetMass(mass);
        });
        body->SetMass(body->Mass() * values.healthAndMassMultiplier);
    }
    // A divisor of 2 gives a share of -0.5, so a base speed of 3 gets -1.5.
    AddShare(trait, EUnitProperty::MoveSpeed, Bonus::BaseValue, 1 / values.moveSpeedDivisor - 1);
}

template <class Collider>
void MakePassable(State& trait, Collider* collider) {
    if (!collider) return;
    // Remembers the flag as it was, so a collider that was a trigger before stays one afterwards.
    // The Ref is tested on restore because the collider may be gone by then.
    trait.OnRestore([kept = Ref<Collider>(collider), wasTrigger = collider->IsTrigger()](EnemyBase&) {
        if (kept) kept->SetTrigger(wasTrigger);
    });
    collider->SetTrigger(true);
}

void TakeWing(State& trait) {
    if (const LightBody2D* body = trait.Enemy().Rb()) {
        MakePassable(trait, body->AttachedCollider());
        // Changing the first collider may have ended the trait; the second is then left alone,
        // since its undo would come too late.
        if (trait.IsCurrent()) MakePassable(trait, body->AttachedCompositeCollider());
    }
    if (!trait.IsCurrent() || !trait.Enemy().AttackController()) return;
    // The undo is registered before the flag is set, and asks for the controller again when it
    // runs.
    trait.OnRestore([](EnemyBase& enemy) {
        if (enemy.AttackController()) enemy.AttackController()->SetRuntimeFlyTrait(false);
    });
    trait.Enemy().AttackController()->SetRuntimeFlyTrait(true);
}

void ResistCold(State& trait) {
    const EnemyTraitConfiguration& values = trait.Configuration();
    trait.coldResistance = Services(trait).ColdResistance()->Apply(&trait.Enemy(), values.slowReduction,
                                                                   values.frozenDurationReduction);
}

void ResistPoison(State& trait) {
    const EnemyTraitConfiguration& values = trait.Configuration();
    trait.RetainEffect(trait.Service().ApplyPoisonResistance(&trait.Enemy(), values.poisonCleansePeriod,
                                                             values.poisonCleansePercent));
}

void ThriveInAcid(State& trait) {
    trait.RetainEffect(trait.Service().ApplyCorrosion(&trait.Enemy(), trait.Configuration().healingPercent));
}

void TendWounds(State& trait) {
    const EnemyTraitConfiguration& values = trait.Configuration();
    // A negative recovery counts as 0, and the wounds are cut to whole ones: 2.9 gives 2.
    trait.RetainEffect(trait.Service().ApplyDebridement(&trait.Enemy(), values.debridementPeriod,
                                                        std::max(values.recoveryHealthFraction, 0.0f),
                                                        Whole(values.woundsPerPeriod)));
}

void HardenSkin(State& trait) {
    trait.RetainEffect(
        trait.Service().ApplyStoneSkin(&trait.Enemy(), Whole(trait.Configuration().stoneSkinStacks)));
}

void RaiseWard(State& trait) {
    // These charges are what SpendWardCharge later takes from, one successful call per blocked
    // hit.
    trait.RetainEffect(
        trait.Service().ApplyMagicProtection(&trait.Enemy(), Whole(trait.Configuration().protectionCharges)));
}

void FollowWeight(State& trait) {
    // Later changes only request a refresh, while the first value is worked out at once below.
    // Subscribing first leaves no gap between the two. The lambda holds a bare reference, so the
    // subscription must not outlive the trait.
    trait.Listen(WeightManager::OnWeightChanged.Subscribe([&trait] { trait.RequestWeightAttackRefresh(); }));
    trait.RecalculateWeight(WeightManager::GetTotalWeight());
}

void Hasten(State& trait) {
    // The configured ratio is already a share, so no 1 is taken away as with the multipliers: 0.2
    // adds a fifth of the base speed. A negative ratio counts as 0.
    AddShare(trait, EUnitProperty::MoveSpeed, Bonus::BaseValue,
             std::max(trait.Configuration().moveSpeedBonusRatio, 0.0f));
}

void Sharpen(State& trait) {
    // A flat amount, independent of the enemy's own attack.
    trait.AddAttribute(EUnitProperty::Atk, Bonus::AddValue,
                       std::max(trait.Configuration().additionalAttack, 0.0f));
}

void QuickenBlade(State& trait) {
    if (HasDamageAttack(trait.Enemy()))
        AddShare(trait, EUnitProperty::AttackSpeed, Bonus::Percent,
                 trait.Configuration().attackSpeedMultiplier - 1);
}

// It feeds on the mana that any unit gains.
void OnManaChanged(State& trait, std::int32_t delta) {
    // Asked again before each heal, because a heal may end the trait.
    const auto isAlive = [&] { return trait.IsCurrent() && !trait.Enemy().IsDead(); };
    const float healing = trait.Configuration().healingPerTenMana;
    // Mana that is spent arrives as a negative delta and is ignored; it does not lower what has
    // been gathered.
    if (delta < 1 || healing <= 0 || !isAlive()) return;
    trait.mana += delta;
    // The rest is carried over: 7 gathered plus 16 gained is 23, which heals twice and keeps 3.
    // The healing is cut to a whole number each time, so 2.5 per step heals 2.
    for (; trait.mana >= kManaPerHeal && isAlive(); trait.mana -= kManaPerHeal)
        trait.Enemy().RecoverHp(Whole(healing));
}

void FollowMana(State& trait) {
    trait.Listen(Services(trait).ManaChanges()->SubscribeDelta(
        [&trait](SceneObject*, std::int32_t delta, std::int32_t) {
            // The shared pointer keeps the trait state alive through the call, even if a heal ends
            // the trait and its other owners let go.
            OnManaChanged(*trait.shared_from_this(), delta);
        }));
}

// Listens for changes first and then reads the present mark, so an enemy that was marked before it
// got the trait is also shown as marked. The service must exist, as it is dereferenced unchecked.
void FollowMark(State& trait) {
    GuardCommanderMarkService& marks = *Services(trait).GuardCommanderMarks();
    trait.Listen(marks.Changed.Subscribe([&trait](EnemyBase* target, bool isMarked) {
        if (trait.IsCurrent() && target == &trait.Enemy()) trait.shared_from_this()->SetMarked(isMarked);
    }));
    trait.SetMarked(marks.IsMarked(&trait.Enemy()));
}

// Has to run after the visual is made: the contact looks for its mirror visual while it is built,
// and would otherwise keep to the default box for good.
void RaiseMirror(State& trait) {
    trait.Service().Refraction().Add(trait);
}

// ---- before it is hit

bool ReduceByWealth(State& trait, DamageInfo& hit) {
    // The coins are read at each hit, so spending them weakens the armor at once. The cap holds
    // for the coin part alone: a fixed 0.2 plus 500 coins at 0.001 each, capped at 0.3, gives 0.5,
    // and a hit of 100 becomes 50. Reduce then limits the sum to 1.
    const EnemyTraitConfiguration& values = trait.Configuration();
    const float forCoins = std::max(values.damageReductionPerCoin, 0.0f) *
                           static_cast<float>(VirtualCoinManager::EffectiveCoin());
    return Reduce(
        hit, values.damageReductionRatio + Clamp(forCoins, 0.0f, Clamp01(values.maximumCoinDamageReduction)));
}

bool ReduceFruit(State& trait, DamageInfo& hit) {
    SeedReadonlyData seed;
    // The id is tested before the lookup, and the lookup fills the seed before IsFruit is read. A
    // seed that can't be found counts as no fruit, and the hit keeps its full damage.
    const bool isFruit = hit.sourceKind == DamageSourceKind::Seed && hit.sourceSeedRuntimeId >= 1 &&
                         SeedWorldDriver::TryGetReadonlyByRuntimeId(hit.sourceSeedRuntimeId, seed) &&
                         seed.IsFruit;
    return ReduceIf(isFruit, trait, hit);
}

bool ReduceNormal(State& trait, DamageInfo& hit) {
    return ReduceIf(hit.damageType == DamageType::Normal, trait, hit);
}

bool ReduceWhileFrozen(State& trait, DamageInfo& hit) {
    return ReduceIf(trait.Enemy().HasFrozenStatus(), trait, hit);
}

bool ReduceGuardShots(State& trait, DamageInfo& hit) {
    // Damage over time is left whole even when a bullet caused it.
    if (!IsBullet(hit) || hit.isDotDamage) return true;
    const TowerBase* tower = hit.sourceTower.Get();
    // The tower is sought in the hit, then in the bullet, then on the source object; a later
    // source is asked only when the earlier ones gave none.
    if (!tower && hit.sourceRuntimeBullet) tower = hit.sourceRuntimeBullet->Refs.SourceTower.Get();
    if (!tower && hit.sourceObj) tower = hit.sourceObj->TryGet<TowerBase>();
    if (GuardTowerRules::IsGuardFamilyTower(tower))
        hit.damage =
            DamageIntMath::Multiply(hit.damage, Remainder(trait.Configuration().damageReductionRatio));
    return true;
}

bool SpendWardCharge(State& trait, DamageInfo& hit) {
    // The service decides from the damage whether a charge is spent. If none is, the hit goes on
    // unchanged.
    if (!trait.Service().TryConsumeMagicProtection(&trait.Enemy(), static_cast<float>(hit.damage)))
        return true;
    hit.damage = 0;
    return false;
}

std::int32_t TakeBounces(const State& trait, DamageInfo& hit) {
    return EnemyProjectileBounceRules::ConsumeSourceBounceBudget(
        hit, Whole(trait.Configuration().consumedBounces));
}

// The flat reduction is the same however many bounces were taken, but needs at least one. With a
// configured 4.7, which is cut to 4, a hit of 10 becomes 6 and one of 3 becomes 0. Other hits are
// sorted out first, so they use up no bounces.
bool SinkBounces(State& trait, DamageInfo& hit) {
    if (IsBullet(hit) && TakeBounces(trait, hit) >= 1)
        hit.damage = std::max(0, hit.damage - Whole(trait.Configuration().flatDamageReduction));
    return true;
}

// Weakens both this hit and the bullet itself, so what the bullet strikes next is hurt less too.
// At a ratio of 0.25 a hit of 40 becomes 30. Unlike in SinkBounces, the reduction applies even if
// the bullet had no bounce left to take.
bool DiffuseBullet(State& trait, DamageInfo& hit) {
    if (!IsBullet(hit)) return true;
    const float ratio = trait.Configuration().damageReductionRatio;
    TakeBounces(trait, hit);
    hit.damage = DamageIntMath::Multiply(hit.damage, Remainder(ratio));
    EnemyProjectileBounceRules::ReduceSourceBulletDamage(hit, ratio);
    return true;
}

// Refuses a bullet only if it is a grounded one and is at the ground right now; everything else
// can hit.
bool FlyOverGround(State& /*trait*/, DamageInfo& hit) {
    return !(IsBullet(hit) && hit.sourceBulletIsGrounded && hit.sourceBulletAtGround);
}

bool StopBullet(State& trait, DamageInfo& hit) {
    if (!IsBullet(hit)) return true;
    // A negative count fails the test. With a limit of 3, counts 0 to 2 scale the damage and 3
    // does not; at a multiplier of 2.5 a hit of 5 becomes 12.
    if (hit.sourceBulletPenetrationUsed >= 0 &&
        hit.sourceBulletPenetrationUsed < hit.sourceBulletPenetrationLimit)
        hit.damage =
            Whole(trait.Configuration().penetratingDamageMultiplier * static_cast<float>(hit.damage));
    // Asked for whether or not the bullet could penetrate further, and the hit itself still lands.
    hit.RequestSourceBulletExplode(hit.targetObj.Get(), true);
    return true;
}

// ---- when it is hurt

void FlashOnce(State& trait, DamageInfo& /*hit*/) {
    // Without a distance the trait is not used up.
    if (trait.Configuration().flashDistance <= 0) return;
    EnemyTraitService::Flash(&trait.Enemy(), trait.Configuration().flashDistance);
    auto* look = trait.Visual() ? trait.Visual()->TryGet<FlashEffect>() : nullptr;
    if (look) look->Consume();
    // The visual gets the time that its fade-out needs, or 0 when there is no effect to fade.
    trait.ConsumeVisual(look ? look->GetFadeOutDuration() : 0);
}

void RunFromFire(State& trait, DamageInfo& hit) {
    const float distance = trait.Configuration().dashDistanceEquivalent;
    const std::int64_t frame = trait.Enemy().Clock().Frame();
    // The exchange stands last so that only a fire hit with a valid distance marks the frame. A
    // second one in that frame gets the same number back and stops, so several burns at once give
    // one dash.
    if (hit.damageType != DamageType::Fire || distance <= 0 ||
        std::exchange(trait.lastTriggerFrame, frame) == frame)
        return;
    trait.heatPowerBoostEffect = trait.Service().ApplyHeatPowerBoost(&trait.Enemy(), distance);
    // Applying the boost may itself end the trait; a boost stored after that would stay on, so it
    // is taken off here.
    if (!trait.IsCurrent()) trait.heatPowerBoostEffect.Remove();
    if (auto* look = trait.Visual() ? trait.Visual()->TryGetBelow<EnemyHeatPowerVisual>() : nullptr)
        look->TriggerAbilityBurst();
}

// ---- its own attacks

void CutArmor(State& trait, SceneObject& target) {
    auto* item = target.TryGet<FieldItem>();
    // Takes no more than there is: with 3 armor and 5 damage it adds -3, which leaves 0. Being run
    // before the attack, it lets the blow meet the lowered armor.
    if (item && HasDamageAttack(trait.Enemy()))
        item->AddArmor(-std::min(item->Armor(), Whole(trait.Configuration().armorDamage)));
}

void PeelCoating(State& trait, SceneObject& target) {
    // The chance is drawn before the target is looked at, so a random number is used even on a
    // target without a coating. A chance of 0 returns here.
    if (Random::Shared().Unit() >= Clamp01(trait.Configuration().coatingRemovalChance)) return;
    const auto* unit = target.TryGet<EntityWithData>();
    GameplayCoatingService* coatings = target.TryGet<GridUnit>() && unit ? unit->Coatings() : nullptr;
    if (!coatings || coatings->GetExistingCoatingID(&target).empty()) return;
    coatings->RemoveCoating(&target, true);
    // It was paid for, and only a small mark on the item goes with it.
    if (auto* texts = FloatingTextManager::TryGetExisting())
        texts->ShowItemActionFailure(target.Transform().Position(), "CoatingStripped");
}

void Cripple(State& trait, SceneObject& target) {
    if (const auto* unit = target.TryGet<EntityWithData>(); unit && unit->StatusRuntime())
        unit->StatusRuntime()->ApplyCrippling(&target, trait.Configuration().armorBlockChance);
}

void LockMana(State& trait, SceneObject& target) {
    // Looks upwards from what was struck and locks the unit found there, whereas Cripple needs the
    // unit on the target itself.
    if (const auto* unit = target.TryGetAbove<EntityWithData>(); unit && unit->StatusRuntime())
        unit->StatusRuntime()->ApplyManaGainLock(&unit->Object(), trait.Configuration().manaLockDuration);
}

void CutWeight(State& trait, SceneObject& target) {
    // Limited to the weight that is there, so it can't push it below 0: a weight of 2 and a loss
    // of 5 give 2.
    const float loss = std::min(std::max(WeightManager::GetWeight(&target), 0.0f),
                                std::max(trait.Configuration().weightLoss, 0.0f));
    UnitState* state = nullptr;
    if (const auto* item = target.TryGet<FieldItem>())
        state = item->UnitState();
    else if (const auto* stored = target.TryGet<StorageBoxItem>())
        state = stored->UnitState();
    const UnitState* attacker = trait.Enemy().UnitState();
    // A persistent change needs a unit state on both sides, one to hold it and one to name as its
    // origin. If either is absent, the loss is booked under the rule's name alone.
    if (!state || !attacker) return WeightManager::AddBonusWeight(&target, -loss, kIronCuttingRule);
    WeightManager::AddPersistentBonusWeight(
        &target, state, -loss,
        AttributeSourceIdentity::Create({.ruleId = kIronCuttingRule,
                                         .instanceKey = "Weight",
                                         .originalUnit = attacker->Id(),
                                         .runSourceId = {},
                                         .contentId = attacker->Definition().Id(),
                                         .contentVersion = attacker->Definition().Version()}));
}

// ---- its death

bool IsWithin(const EnemyBase& enemy, Vector2 position, float radius) {
    // Compares squares to save the root. The rim counts as inside, and height is ignored.
    return (position - enemy.Transform().Position().XY()).SquaredLength() <= radius * radius;
}

// Pooled, it may still have the size that it had as another's.
void MakeAsLargeAs(float radius, EnemyBase& corpse) {
    const auto scaleTo = [&](float scale) {
        corpse.Transform().SetLocalScale(Vector3::One() * scale);
        corpse.RefreshWorldShape();
    };
    // Back to scale 1 first, so that the radius read next is the body's natural one. With 0.5
    // there and 1.5 wanted, the scale becomes 3. If either radius is 0, scale 1 stays.
    scaleTo(1);
    const float own = corpse.BodyRadius();
    if (own > 0 && radius > 0) scaleTo(radius / own);
}

// The corpse stays frozen in the way of bullets, and drifts off a little. A hero's is as large as he was.
void SpawnCorpse(SpawnManager& spawner, const std::string& id, Vector3 position, float radius,
                 SceneObject* deceased) {
    EnemyBase* corpse = spawner.SpawnEnemy(id, position);
    if (!corpse) return;
    // Killing the corpse is not required to clear the wave.
    corpse->SetIgnoreWaveClearRequirementKill(true);
    MakeAsLargeAs(radius, *corpse);
    GameBlackBoard* board = GameBlackBoard::TryGetExisting();
    const SceneObject* base = board ? board->GetGameData<SceneObject>(EGameData::BasementTower_GO) : nullptr;
    if (LightBody2D* body = corpse->Rb(); body && base) {
        const Vector3 away = (corpse->Transform().Position() - base->Transform().Position()).Normalized();
        // Multiplying by the mass cancels it out, so heavy and light corpses drift off at the same
        // speed. Without a base there is no push.
        body->AddForce(away.XY() * body->Mass(), LightForceMode::Impulse);
    }
    bool isFrozen = false;
    if (FrozenEffectService* frost = corpse->FrozenEffects())
        frost->TryApply(corpse, nullptr, deceased, -1, std::numeric_limits<float>::max(), false, isFrozen);
    if (EnemyViewController* view = corpse->ViewController()) view->StopAllEffects();
}

// Poison, traps and spikes kill in the middle of the ability system's work, when no unit can be made. The
// corpse of such a death comes in the next frame.
void LeaveCorpse(State& trait) {
    const Ref<SpawnManager> spawner = SpawnManager::TryGetExisting();
    const CombatSession* session = LevelManager::CurrentSession();
    if (!spawner || !session) return;
    // Copies all it needs, because the dead enemy may be gone when this runs. The deceased is held
    // as a Ref and looked up only then.
    const auto spawn =
        [spawner, id = trait.Configuration().corpseEnemyId, deceased = Ref(&trait.Enemy().Object()),
         position = trait.Enemy().Transform().Position(), radius = trait.Enemy().BodyRadius()] {
            SpawnCorpse(*spawner, id, position, radius, deceased.Get());
        };
    if (session->World()->IsAtSafePoint()) return spawn();
    DelayedCall(*spawner, "LeaveCorpse", 0, [spawn] {
        // The fight may have ended while the call was waiting; no corpse is made then.
        if (LevelManager::CurrentState() == LevelState::Combat) spawn();
    });
}

void EatFruit(State& trait) {
    SeedManager* seeds = SeedManager::TryGetExisting();
    if (!seeds) return;
    ScratchList<SeedHandle> fruits;
    // The handles are gathered first, so removing fruit does not disturb the list being walked. A
    // handle that can no longer be read is skipped.
    seeds->GetAllSeedFruitsNonAlloc(*fruits);
    for (const SeedHandle& fruit : fruits)
        if (SeedReadonlyData data;
            seeds->TryGetReadonly(fruit, data) &&
            IsWithin(trait.Enemy(), data.Position, trait.Configuration().fruitRemovalRadius))
            seeds->TryRemoveRuntime(fruit, SeedEndReason::ManualClear);
}

void ShatterArmor(State& trait) {
    SpawnManager* spawner = SpawnManager::TryGetExisting();
    if (!spawner) return;
    // Items are gathered as Refs before any armor changes, as that may alter the towers' and
    // genes' lists or destroy an item; each is tested again below.
    ScratchList<Ref<FieldItem>> near;
    const auto collect = [&](const auto& items) {
        for (const auto& item : items)
            if (item && IsWithin(trait.Enemy(), item->Transform().Position().XY(), kShockwaveRadius))
                near->emplace_back(item.Get());
    };
    collect(spawner->TowerList());
    collect(spawner->GeneList());
    const float kept = Remainder(trait.Configuration().armorRemovalRatio);
    // What is left is cut to a whole number: 10 armor at a removal ratio of 0.35 keeps 6.
    for (const Ref<FieldItem>& item : near)
        if (item) item->SetArmor(Whole(kept * static_cast<float>(item->Armor())));
}

void LeaveDebt(State& trait) {
    const GameBlackBoard* board = GameBlackBoard::TryGetExisting();
    // The debt is looked up by the trait's id; without an entry nothing is registered, and a
    // negative entry registers 0.
    if (std::int32_t debt = 0; board && board->TryGetEnemyTagPlunderDebt(trait.Id(), debt))
        trait.Service().PlunderDebts().Register(std::max(debt, 0));
}

// Anti-magic, shadow purge and the critical immunity of rattan armor are questions that others put to the
// service.
constexpr EnemyTraitRule kRules[] = {
    {.id = "GE_ET_Angry", .activate = Enrage},
    {.id = "GE_ET_AntiCold", .activate = ResistCold},
    {.id = "GE_ET_AntiMagic"},
    {.id = "GE_ET_BounceSink", .visual = Place::None, .beforeHit = SinkBounces},
    {.id = "GE_ET_Burden", .activate = FollowWeight},
    {.id = "GE_ET_CoatingPeel", .activate = Hasten, .attackHit = PeelCoating},
    {.id = "GE_ET_Corrosion", .activate = ThriveInAcid},
    {.id = "GE_ET_Crippling", .attackHit = Cripple},
    {.id = "GE_ET_Debridement", .activate = TendWounds},
    {.id = "GE_ET_DevilBlade", .activate = QuickenBlade, .beforeAttack = CutArmor},
    {.id = "GE_ET_DiffuseReflection", .beforeHit = DiffuseBullet},
    {.id = "GE_ET_Flash", .hurt = FlashOnce},
    {.id = "GE_ET_Fly", .activate = TakeWing, .beforeHit = FlyOverGround},
    {.id = "GE_ET_FrenzyMark", .afterVisual = FollowMark, .beforeHit = ReduceGuardShots},
    {.id = "GE_ET_Giant", .visual = Place::None, .activate = Grow},
    {.id = "GE_ET_GoldPlating", .beforeHit = ReduceByWealth},
    {.id = "GE_ET_Grit", .visual = Place::None, .dead = LeaveCorpse},
    {.id = "GE_ET_HeatPower", .hurt = RunFromFire},
    {.id = "GE_ET_IceArmor", .beforeHit = ReduceWhileFrozen},
    {.id = "GE_ET_IronCutting", .activate = Sharpen, .attackHit = CutWeight},
    {.id = "GE_ET_MagicProtection", .activate = RaiseWard, .beforeHit = SpendWardCharge},
    {.id = "GE_ET_ManaDevour", .visual = Place::Root, .activate = FollowMana, .attackHit = LockMana},
    {.id = "GE_ET_Pests", .visual = Place::Root, .dead = EatFruit},
    {.id = "GE_ET_Plunder", .dead = LeaveDebt},
    {.id = "GE_ET_PoisonResist", .activate = ResistPoison},
    {.id = "GE_ET_RattanArmor", .beforeHit = ReduceNormal},
    {.id = "GE_ET_Refraction", .afterVisual = RaiseMirror},
    {.id = "GE_ET_ShadowPurge", .visual = Place::Root},
    {.id = "GE_ET_Shield", .beforeHit = StopBullet},
    {.id = "GE_ET_Shockwave", .visual = Place::Root, .dead = ShatterArmor},
    {.id = "GE_ET_StoneSkin", .activate = HardenSkin},
    {.id = "GE_ET_Wilt", .beforeHit = ReduceFruit},
};

}  // namespace

// Needs the exact id, and gives null for one that is not in the table. A trait with no functions
// of its own, such as GE_ET_AntiMagic, still yields a rule, so its function members have to be
// tested before a call. The result points into a constant table: it stays valid throughout and
// must not be deleted.
const EnemyTraitRule* EnemyTraitRule::Find(std::string_view id) {
    const auto* rule = std::ranges::find(kRules, id, &EnemyTraitRule::id);
    return rule == std::end(kRules) ? nullptr : rule;
}

}  // namespace game
