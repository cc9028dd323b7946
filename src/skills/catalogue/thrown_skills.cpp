// Active skills that throw or drop something on the field.

#include "catalog/damage/damage_int_math.h"
#include "combat/statuses/combat_runtime_utility.h"
#include "combat/statuses/projectile_status_service.h"
#include "economy/virtual_coin_manager.h"
#include "engine/base/exact_math.h"
#include "engine/base/random.h"
#include "engine/content/instantiate.h"
#include "engine/tween/tween.h"
#include "field/bullets/bullet_collision_relays.h"
#include "field/bullets/explosion.h"
#include "field/enemies/movement/enemy_movement_controller.h"
#include "presentation/audio/audio_manager.h"
#include "presentation/effects/area_sprite_variant_utility.h"
#include "presentation/effects/blackhole_controller.h"
#include "presentation/effects/particle_manager.h"
#include "skills/catalogue/global_bonus_skills.h"
#include "skills/catalogue/skill_gravity_grenade.h"
#include "skills/catalogue/skill_kit.h"
#include "skills/companions/compound_eye_temporary_view.h"
#include "skills/companions/thrown_bomb.h"
#include "skills/new_meta_skill_runtime.h"

#include <numbers>

namespace game {
namespace {

using namespace skill_kit;

constexpr float pullRadius = 4, pullDuration = 0.2f;
// The flight and the fuse of the grenade's template together.
constexpr float delayTime = 2;

// The bonus is a fraction: 0.5 gives 4 * 1.5 = 6.
float FinalRadius() {
    return pullRadius * (1 + Skill_Firework::GlobalExplosionRadiusBonus);
}

// A bonus can only widen it.
float EffectiveRadius() {
    // With a bonus of -0.25 the final radius would be 3, and the blast still reaches 4.
    return std::max(pullRadius, FinalRadius());
}

void PlayParticles(std::string_view name, Vector3 position) {
    if (ParticleManager* particles = ParticleManager::TryGetExisting())
        particles->PlayOneShot(name, position.XY());
}

void PlayBang(Vector3 position) {
    PlayParticles("OnTowerDie", position);
    Audio::AudioManager::Instance().PlayOneShotSFX(AudioKey::_SFX_Level_Item_Destroy);
}

// The picture bends more and more, and snaps back.
Routine Distort(Vector3 center, float radius) {
    constexpr float blackholeVisualDuration = 0.5f, blackholeVisualFadeDuration = 0.15f;
    // Runs for 0.65 seconds in all: strength climbs during the first 0.5 and falls away during the
    // last 0.15.
    for (float elapsed = 0; elapsed < blackholeVisualDuration + blackholeVisualFadeDuration;
         elapsed += FrameSeconds()) {
        // Looked up again in each frame, because the controller may go away while the routine
        // waits.
        BlackholeController* holes = BlackholeController::TryGetExisting();
        if (!holes) co_return;
        // Stays at 1 until the fade begins, as the clamp cuts off the negative part. At 0.575
        // seconds it is 1 - 0.075 / 0.15 = 0.5, which halves the strength and brings the edge glow
        // halfway back to 1.
        const float left = 1 - Clamp01((elapsed - blackholeVisualDuration) / blackholeVisualFadeDuration);
        holes->AddBlackhole(
            center, radius,
            Clamp(elapsed / blackholeVisualDuration, 0.15f, 1.0f) * left * holes->distortStrength,
            holes->falloff, std::lerp(1.0f, holes->edgeGlow, left));
        co_await NextFrame();
    }
}

// Scatters pools of acid round the princess.
class Skill_AcidSprayer : public ActiveSkill {
public:
    using ActiveSkill::ActiveSkill;
    using ActiveSkill::Execute;
    void Execute() override {
        PlayerController* player = Helpers::MainPlayer();
        // The base Execute comes last, after the pools, so a cast that leaves none on the ground
        // never gets that far.
        if (!CheckCanExecute() || !player || !poolTemplate) return;
        const float sprayRadius = std::max(0.0f, Value(0));
        // A radius of 2.5 gives 20 pools. A radius of 0 still gives one, right under the princess.
        const std::int32_t count = std::max(1, ToInt32(std::ceil(sprayRadius * kPoolsPerUnit)));
        // One random angle turns the whole spiral, so two casts don't leave the same pattern.
        const float first = Random::Shared().Unit() * 360;
        bool hasSprayed = false;
        // A sunflower's spiral covers the circle evenly.
        for (std::int32_t i = 0; i < count; ++i) {
            // The root makes up for outer rings being larger, so pools don't crowd the middle. Of
            // 4 pools, the first lands between 0 and 0.5 of the radius and the last between 0.87
            // and 1, before the scatter is added.
            const auto k = static_cast<float>(i);
            const float angle = (k * kGoldenAngle + first) * std::numbers::pi_v<float> / 180;
            // One after the other: compilers differ in which side of a sum they throw first.
            const float distance =
                sprayRadius * std::sqrt((Random::Shared().Unit() + k) / static_cast<float>(count));
            const Vector2 scatter = Random::Shared().InsideUnitCircle() * kScatter;
            Vector2 offset = Vector2{exact::Cos(angle), exact::Sin(angle)} * distance + scatter;
            // The scatter can carry a pool up to 0.35 past the rim; this draws it back onto it.
            // With a radius of 0 it puts the pool back in the centre.
            if (offset.Length() > sprayRadius) offset = offset.Normalized() * sprayRadius;
            // One pool that appears is enough for the cast to count, even when others fail.
            if (SpawnPool(*player, player->Transform().Position() + Vector3{offset, 0})) hasSprayed = true;
        }
        if (hasSprayed)
            ActiveSkill::Execute();
        else
            GameLog::LogWarning("[Skill_AcidSprayer] 无法生成毒酸液区域");
    }

private:
    static constexpr float kPoolsPerUnit = 8, kGoldenAngle = 137.50777f, kScatter = 0.35f;
    static constexpr float kPoolSeconds = 6, kTickSeconds = 0.5f, kGroundedSeconds = 0.55f;
    static constexpr std::int32_t kDamage = 5;

    bool SpawnPool(PlayerController& player, Vector3 position) {
        // The spawn request holds only the address of this local, so it has to be handed over
        // before the method returns.
        BulletInfo shot = PrincessShot(*this, kDamage, DamageType::Normal);
        const BondEffects::BulletEffects lifetime = BondEffects::CreateAcidFloodLifetimeEffects();
        AreaBulletSpawn pool;
        pool.objectTemplate = poolTemplate.Get();
        pool.info = &shot;
        pool.sourceObject = &player.Object();
        pool.position = position;
        // A negative bonus is ignored, so the scale never drops below 1; a bonus of 0.5 makes it
        // 1.5.
        pool.scale = 1 + std::max(0.0f, Skill_SpongePad::GlobalAcidAreaBonus);
        pool.lifeSpan = BondEffects::ResolveAcidFloodDuration(kPoolSeconds);
        pool.tickInterval = NewMetaSkillRuntime::ModifyAcidDamageInterval(kTickSeconds);
        pool.tracksToxicAcidPool = true;
        pool.extraRuntimeEffects = lifetime;
        pool.visualSprite = AreaSpriteVariantUtility::SelectRandomSprite(acidPoolVariantSprites);
        if (ProjectileStatusService* statuses = player.ProjectileStatuses())
            statuses->AppendSkillAcidEffects(pool.extraHitEffectSpecs, SkillData()->ID, kGroundedSeconds, 1);
        return BulletRuntimeSpawnUtility::SpawnAreaBullet(pool);
    }

    // Must stay declared ahead of the sprites, whose initializer reads it: members are built in
    // order of declaration.
    Ref<SceneObject> poolTemplate = Load<SceneObject>("Prefabs/Bullet/Bullet_ToxicPoisonArea");
    std::vector<Ref<Sprite>> acidPoolVariantSprites =
        AreaSpriteVariantUtility::ResolveVariantSprites(poolTemplate.Get());
};
REGISTER_SKILL(Skill_AcidSprayer);

// A bomb whose blast grows with the coins held. While it flies it counts as coins itself.
class Skill_CoinBomb : public ActiveSkill {
public:
    using ActiveSkill::ActiveSkill;
    using ActiveSkill::Execute;
    // The count stays as it is, but the coins each bomb stands for come from the skill's values,
    // so the total is reported anew.
    void UpdateValues() override { SetBombCount(activeBombCount); }
    void Execute() override {
        const SceneObject* player = PlayerObject();
        if (!CheckCanExecute() || !player || !explosionTemplate) return;
        ActiveSkill::Execute();
        // Has to come before the throw: when that fails the bomb explodes at once, and Explode
        // takes one off the count again.
        SetBombCount(activeBombCount + 1);
        // The bomb lands where the princess stood at the cast, wherever she walks meanwhile.
        const Vector3 target = player->Transform().Position();
        // A bomb in the air goes off even when the skill is gone by then.
        const auto explode = [self = std::static_pointer_cast<Skill_CoinBomb>(shared_from_this()), target] {
            self->Explode(target);
        };
        if (!ThrownBomb::Throw("Prefabs/Skills/CoinBomb", target, explode)) explode();
    }
    // Takes the coins of all flying bombs away at once, though the bombs themselves still land.
    void Cleanup() override { SetBombCount(0); }

private:
    static constexpr float ExplosionRadius = 2.5f, ExplosionLifeSpan = 0.5f, ExplosionTickInterval = 10;

    void SetBombCount(std::int32_t count) {
        // A bomb that lands after Cleanup would bring the count to -1; it is held at 0 instead, so
        // no negative coins are reported.
        activeBombCount = std::max(0, count);
        // Reports the total for all bombs in the air, not a change: 3 bombs at 20 coins set 60,
        // and no bombs set 0. The product is taken in 64 bits and then clamped, so it can't wrap.
        VirtualCoinManager::SetSourceValue(
            virtualCoinSourceKey,
            DamageIntMath::ClampToDamageInt(std::int64_t{activeBombCount} * Count(Value(1, Value(0)))));
    }
    void Explode(Vector3 target) {
        // The damage is worked out before the count goes down, while this bomb's own coins are
        // still reported. Swapping the two steps would make the last bomb in the air weaker.
        BulletInfo shot = PrincessShot(
            *this,
            Count(Value(0) * static_cast<float>(VirtualCoinManager::EffectiveCoin()) * BackupBlastFactor()),
            DamageType::Fire);
        SetBombCount(activeBombCount - 1);
        PlayBang(target);
        AreaBulletSpawn blast;
        blast.objectTemplate = explosionTemplate.Get();
        blast.info = &shot;
        blast.sourceObject = PlayerObject();
        blast.position = target;
        blast.scale = Explosion::ResolveFinalRadius(nullptr, &shot, ExplosionRadius);
        blast.isExplosion = true;
        blast.lifeSpan = ExplosionLifeSpan;
        // The interval of 10 seconds is far longer than the blast's life of 0.5, so no second tick
        // fits into it.
        blast.tickInterval = ExplosionTickInterval;
        if (!BulletRuntimeSpawnUtility::SpawnAreaBullet(blast))
            GameLog::LogWarning("[Skill_CoinBomb] 无法生成金币炸弹爆炸区域");
    }

    Ref<SceneObject> explosionTemplate = Load<SceneObject>("Prefabs/Bullet/Bullet_Explosion");
    // Built once and kept, so that later reports replace the value under the same key instead of
    // leaving an old one behind.
    std::int32_t virtualCoinSourceKey =
        GameplayRuntimeUtility::BuildSourceKey(PlayerObject(), SkillData()->ID);
    std::int32_t activeBombCount = 0;
};
REGISTER_SKILL(Skill_CoinBomb);

// An eye that splits the bullets that pass it.
class Skill_CompoundEye : public CountedSkill {
public:
    explicit Skill_CompoundEye(SkillDataSO& data) : CountedSkill(data) {
        // Eyes don't outlast the fight: peace removes even those whose time isn't up.
        listeners.OnPeace([this] { DestroyAll(spawnedEyes); });
    }
    void UpdateValues() override { SetUsesPerWave(static_cast<float>(Count(Value(0, 1), 1))); }
    using CountedSkill::Execute;
    void Execute() override {
        const PlayerController* player = Helpers::MainPlayer();
        const Ref<SceneObject> eyeTemplate = Load<SceneObject>("Prefabs/Skills/CompoundEyeTemporary");
        if (!CheckCanExecute() || !player || !eyeTemplate) return;
        SceneObject& eye = Instantiate(*eyeTemplate, Placement{.position = player->VisualCenterPosition()});
        eye.Get<SplitLensCollisionRelay>().Retain(0, SplitCount);
        auto& view = eye.Get<CompoundEyeTemporaryView>();
        view.StartRoutine(Expire(view));
        // Eyes that have expired leave empty references behind; without this the list would grow
        // with each cast.
        std::erase_if(spawnedEyes, [](const Ref<SceneObject>& old) { return !old; });
        spawnedEyes.emplace_back(&eye);
        CountedSkill::Execute();
    }
    void Cleanup() override {
        listeners.Clear();
        DestroyAll(spawnedEyes);
    }

private:
    static constexpr float Duration = 8;
    static constexpr std::int32_t SplitCount = 20;

    // The view's farewell runs on the player's clock; the eye's life must stand still in a pause.
    static Routine Expire(CompoundEyeTemporaryView& view) {
        constexpr float kFarewellSeconds = 0.2f;
        // Waits 7.8 seconds, so that the farewell of 0.2 ends when the full 8 are over.
        co_await Delay(Duration - kFarewellSeconds);
        view.ScheduleAnimatedDespawn(kFarewellSeconds);
    }

    std::vector<Ref<SceneObject>> spawnedEyes;
    SkillListeners listeners;
};
REGISTER_SKILL(Skill_CompoundEye);

}  // namespace

REGISTER_SKILL(Skill_GravityGrenade);

void Skill_GravityGrenade::ConsumeResources() {
    StartCooldown(Value(1, 8));
    PlayBounce();
}

void Skill_GravityGrenade::Execute() {
    SceneObject* player = PlayerObject();
    if (!CheckCanExecute() || !player) return;
    ActiveSkill::Execute();
    // The damage is fixed at the throw. The callback takes copies of the blow and the centre and
    // nothing of the skill, so later changes to the skill don't reach a grenade in the air.
    DamageInfo blow;
    blow.damage = RoundToInt(Value(0, 50));
    blow.sourceID = "T_Princess";
    blow.sourceObj = blow.hitObj = player;
    const Vector3 center = player->Transform().Position();
    // delayTime is read for this line alone. Changing it doesn't move the blast, which comes when
    // ThrownBomb calls back.
    GameLog::LogFormat("[Skill_GravityGrenade] 放置手雷于 {0}, 将在 {1} 秒后爆炸, 伤害: {2}",
                       Describe(center), delayTime, blow.damage);
    ThrownBomb::Throw("Prefabs/Skills/GravityGrenade", center, [center, blow] { DoExplosion(center, blow); });
    PlayParticles("OnGravityGrenadePlace", center);
}

void Skill_GravityGrenade::TriggerBondPhantomExplosion(TowerBase* sourceTower, Vector3 center,
                                                       float damagePercent) {
    DamageInfo blow;
    // The percentage applies to the grenade's own damage: 40 percent of 50 is 20. A negative
    // percentage counts as 0, and anything that comes out below 1 sets off no blast at all.
    blow.damage = DamageIntMath::Multiply(RoundToInt(Value(0, 50)), std::max(0.0f, damagePercent) / 100);
    if (!sourceTower || sourceTower->IsDead() || blow.damage < 1) return;
    blow.sourceID = SkillData()->ID;
    blow.sourceObj = blow.hitObj = &sourceTower->Object();
    // Lets Implode credit the kills to the tower and run the distortion on it when there is no
    // player. A thrown grenade leaves this empty.
    blow.sourceTower = sourceTower;
    Implode(center, blow);
}

// The end of a thrown grenade. Phantom blasts skip these log lines and go straight to Implode.
void Skill_GravityGrenade::DoExplosion(Vector3 center, const DamageInfo& blow) {
    GameLog::LogFormat("[Skill_GravityGrenade] 爆炸！聚集半径 {0} 内的敌人，伤害: {1}", pullRadius,
                       blow.damage);
    GameLog::LogFormat(
        "GlobalExplosionRadiusBonus: {0} OriginalRadius: {1} FinalRadius: {2} EffectiveRadius: {3}",
        Skill_Firework::GlobalExplosionRadiusBonus, pullRadius, FinalRadius(), EffectiveRadius());
    Implode(center, blow);
}

void Skill_GravityGrenade::Implode(Vector3 center, const DamageInfo& blow) {
    const float radius = EffectiveRadius();
    PlayBang(center);
    PlayParticles("OnGravityGrenadeExplode", center);
    // The distortion lasts many frames and needs an object to run on: the player if there is one,
    // otherwise the tower. With neither, the blast still does its damage.
    if (PlayerController* player = Helpers::MainPlayer()) {
        player->StartRoutine(Distort(center, radius));
        BondEffects::OnGravityGrenadeExploded(center, player);
    } else if (blow.sourceTower) {
        blow.sourceTower->StartRoutine(Distort(center, radius));
    }
    std::int32_t kills = 0;
    for (const Ref<EnemyBase>& enemy : EnemiesInCircle(center.XY(), radius)) {
        // The list was gathered before the first hit, so each entry is checked again when its turn
        // comes.
        if (!enemy || enemy->IsDead()) continue;
        // A fresh copy for each enemy, so that the direction and position of one hit don't carry
        // over to the next.
        DamageInfo hit = blow;
        hit.hitPosition = enemy->Transform().Position();
        const Vector2 inward = (center - hit.hitPosition).XY();
        // The distance that counts is the one to the enemy's own position, whatever the circle
        // query has returned.
        if (inward.Length() > radius) continue;
        // An enemy right in the centre has no direction to be drawn in: it is hurt but not moved,
        // and its hit carries no direction of its own.
        const bool isPulled = inward.Length() > 0.01f;
        hit.damageType = DamageType::Fire;
        hit.sourceKind = DamageSourceKind::Skill;
        hit.targetObj = &enemy->Object();
        // The hit points outward, like a blast, although the push that follows goes inward.
        if (isPulled) hit.dir = -inward.Normalized();
        if (enemy->TakeCombatDamageWithResult(hit).Killed)
            Explosion::NotifyExplosionKill(blow.sourceTower.Get(), enemy.Get(), ++kills);
        // The hit may have killed the enemy or removed its object, so it is checked again. The
        // speed is chosen to end the pull in the centre: from 3 away it is 3 / 0.2 = 15, kept up
        // for 0.2 seconds.
        if (isPulled && enemy && !enemy->IsDead() && enemy->MovementController())
            enemy->MovementController()->ApplyPush(inward.Normalized(), inward.Length() / pullDuration,
                                                   pullDuration);
    }
}

}  // namespace game
