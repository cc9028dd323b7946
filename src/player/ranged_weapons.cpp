/*
 * Aims and fires the ranged weapons, and lets the bow and the laser remove enemy bullets that come
 * close to a guarded body. DefaultWeapon drives its shots from OnUpdate, which turns, fires and
 * starts the next wait. GuardingRangedWeapon does the last two in Attack, which builds the shot,
 * hands it to Fire and starts the wait only if that succeeds. Bow and laser supply their constants
 * through kind_; the laser also extends Fire with effects and a lifespan. The guarding runs apart
 * from the shooting, through a registry that the weapon joins while it is enabled.
 */
#include "player/ranged_weapons.h"

#include "engine/base/exact_math.h"
#include "engine/base/numbers.h"
#include "engine/base/scratch_list.h"
#include "engine/content/assets.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "field/bullets/bullet_runtime.h"
#include "field/bullets/bullet_runtime_effects.h"
#include "field/bullets/bullet_runtime_spawn_utility.h"
#include "field/bullets/bullet_template_asset.h"
#include "field/bullets/bullet_trail_visual.h"
#include "field/entities/player_controller.h"
#include "presentation/audio/audio_manager.h"
#include "presentation/effects/muzzle_flashes.h"
#include "skills/new_meta_skill_runtime.h"

namespace game {

REGISTER_TYPE(DefaultWeapon).Base<WeaponBase>().Field("gunExecuteChance", &DefaultWeapon::gunExecuteChance);
REGISTER_TYPE(GuardingRangedWeapon)
    .Base<WeaponBase>()
    .Field("damageEachTargetOnlyOnce", &GuardingRangedWeapon::damageEachTargetOnlyOnce)
    .Field("attackFeedbackInterval", &GuardingRangedWeapon::attackFeedbackInterval)
    .Field("bodyGuardCenter", &GuardingRangedWeapon::bodyGuardCenter)
    .Field("bodyGuardRadius", &GuardingRangedWeapon::bodyGuardRadius)
    .Field("onlyGuardDuringCombat", &GuardingRangedWeapon::onlyGuardDuringCombat)
    .Field("playDeflectParticle", &GuardingRangedWeapon::playDeflectParticle)
    .Field("deflectParticleId", &GuardingRangedWeapon::deflectParticleId);
// May be empty because ShouldProcess fills it in from the weapon's source.
MAY_STAY_EMPTY(GuardingRangedWeapon, "bodyGuardCenter");
REGISTER_TYPE(BowWeapon).Base<GuardingRangedWeapon>().Field("woundStackPerHit", &BowWeapon::woundStackPerHit);
REGISTER_TYPE(LaserWeapon)
    .Base<GuardingRangedWeapon>()
    .Field("screenEdgeBounceCount", &LaserWeapon::screenEdgeBounceCount)
    .Field("limitLifeSpanToRange", &LaserWeapon::limitLifeSpanToRange)
    .Field("minimumLaserLifeSpan", &LaserWeapon::minimumLaserLifeSpan)
    .Field("attachTrailVisual", &LaserWeapon::attachTrailVisual);

namespace {

using Audio::AudioKey;
using Interception = PrincessEnemyBulletInterceptionUtility;

constexpr std::string_view BowDamageSourceId = "T_Bow";
constexpr std::string_view BowBulletResourcePath = "Prefabs/Bullet/Bow_Bullet";
constexpr std::string_view LaserDamageSourceId = "T_LaserGlove";
constexpr std::string_view LaserBulletResourcePath = "Prefabs/Bullet/Laser_Bullet/Laser_Bullet_Blue";
constexpr std::string_view LaserBulletTemplateResourcePath =
    "SO/BulletRuntime/Templates/Projectile/TrailBullet_RuntimeTemplate";
constexpr Color kLaserTrailColor{0, 0.7882353f, 0.9058824f, 1};

// Only the trail of a laser shot is seen, and so it is with every bullet that splits off it.
class LaserProjectileBodyHiddenRuntimeEffect final : public IBulletRuntimeEffect,
                                                     public IBulletRuntimeDerivedEffectFactory {
public:
    // One object serves all laser shots and the bullets derived from them, which works because the
    // effect keeps no state of its own.
    static const BulletEffectPtr& Instance() {
        static const BulletEffectPtr instance = std::make_shared<LaserProjectileBodyHiddenRuntimeEffect>();
        return instance;
    }
    void OnSpawn(BulletRuntime& bullet, BulletWorld&) override {
        bullet.Visual.RenderKind = BulletRenderKind::None;
    }
    BulletEffectPtr CreateDerivedEffect(BulletRuntime&, Vector2, Vector3, std::int32_t,
                                        SceneObject*) override {
        return Instance();
    }
};

}  // namespace

// ---- the gun

void DefaultWeapon::OnAwake() {
    // A prefab that is already set wins; otherwise the path is built from weaponName, so a weapon
    // without either stays without a prefab here.
    if (!bulletPrefab && !weaponName.empty())
        bulletPrefab = Load<SceneObject>("Prefabs/Bullet/" + weaponName + "_Bullet");
    // Unusable values are replaced, not raised to the limit: a damage of 0.5 becomes 10, not 1.
    if (fireRate <= 0) fireRate = 0.4f;
    if (damage < 1) damage = 10;
    if (range <= 0) range = 10;
    // Comes after the range has been corrected, and overwrites any radius set before.
    detectionRadius = range;
    EnsurePlayerWeaponAutoTargetLayer();
}

void DefaultWeapon::OnUpdate() {
    if (!autoFire) return;
    if (!IsInCombat()) return ClearManualLockedTarget();
    // A nonzero id means that a target had been chosen. Dropping it once it is no longer valid
    // also resets hasFindTarget_, so the next target gets a full aiming wait.
    if (currentTarget_.Id() != 0 && !IsValidAttackTarget(currentTarget_.Get())) {
        currentTarget_ = nullptr;
        hasFindTarget_ = false;
    }
    RefreshTarget();
    if (!IsValidAttackTarget(currentTarget_.Get())) return;
    // She aims anew at each target; what was left of the last wait is no part of it.
    if (!std::exchange(hasFindTarget_, true)) nextFireTime_ = Clock().Time() + fireRate;

    const Vector3 direction =
        (currentTarget_->Transform().Position() - ResolveStableAimOrigin()).Normalized();
    const float degrees = exact::Atan2(direction.y, direction.x) * kRadiansToDegrees;
    // The flag is true for targets to the right: 60 degrees gives true, 120 gives false. Turning
    // comes before the CanAttack check so that the weapon keeps tracking between shots.
    TurnPivotToward(degrees, std::abs(degrees) < 90);
    if (!CanAttack()) return;
    Attack(direction);
    SetNextFireTime();
}

BulletInfo DefaultWeapon::GetBulletInfo() {
    BulletInfo info = WeaponBase::GetBulletInfo();
    // Weapons of this class other than the gun keep the source that the base class filled in.
    if (weaponName != GunWeaponId) return info;
    info.sourceID = GunWeaponId;
    info.sourceObj = GetSource();
    return info;
}

std::optional<ProjectileHitRuleSpec> DefaultWeapon::TryBuildAttackHitRule() const {
    if (weaponName != GunWeaponId || gunExecuteChance <= 0) return std::nullopt;
    ProjectileHitRuleSpec rule;
    rule.Type = ProjectileHitRuleType::ExecuteByChance;
    // The chance is in percent, so 150 counts as 100. Zero or less has already returned without a
    // rule.
    rule.Chance = std::min(gunExecuteChance, 100.0f);
    return rule;
}

void DefaultWeapon::OnAttackFeedback() {
    if (playerController_) playerController_->PlayAttackFeedback();
    if (auto* flashes = MuzzleFlashes::TryGetExisting(); flashes && firePoint && weaponName == GunWeaponId)
        flashes->Show(firePoint->Position().XY(), lastShootDir_.XY());
    Audio::AudioManager::Instance().PlayOneShotSFX(weaponName == GunWeaponId
                                                       ? AudioKey::_SFX_Character_Char_Gun
                                                       : AudioKey::_SFX_Character_Char_MagicWand);
}

// ---- bow and laser

void GuardingRangedWeapon::OnAwake() {
    EnsurePlayerWeaponAutoTargetLayer();
    if (!bulletPrefab) bulletPrefab = Load<SceneObject>(kind_.bulletPath);
}

// Joining and leaving must stay paired, since the registry is given a bare pointer to this weapon.
// OnUpdate plays no part in it, so the weapon still guards with autoFire off.
void GuardingRangedWeapon::OnEnable() {
    BulletRuntimePreCollisionProcessorRegistry::Register(this);
}

void GuardingRangedWeapon::OnDisable() {
    BulletRuntimePreCollisionProcessorRegistry::Unregister(this);
    ClearManualLockedTarget();
}

void GuardingRangedWeapon::OnUpdate() {
    if (!autoFire) return;
    if (!IsInCombat()) return ClearManualLockedTarget();
    RefreshTarget();
    // An enemy that has died since the last search is back in its pool, not gone.
    if (!IsValidAttackTarget(currentTarget_.Get())) return;
    hasFindTarget_ = true;
    const Vector3 aim = ResolveStableAimDirection(currentTarget_.Get());
    TurnPivotToward(aim);
    // Called in each frame with a valid target; the CanAttack check inside Attack sets the pace.
    Attack(aim);
}

void GuardingRangedWeapon::Attack(Vector3 aim) {
    if (!CanAttack() || !bulletPrefab || !firePoint) return;
    // Stored before the shot is made because both MakeShot and later feedback work from the
    // direction really fired, which can differ from the aim.
    lastShootDir_ = ResolveShotDirection(aim);
    BulletInfo info = GetBulletInfo();
    BulletRuntimeSpawnOptions shot = MakeShot(info, lastShootDir_.XY());
    // Without this flag the weapon's own setting would not be marked as an override, which matters
    // most when that setting is false.
    shot.OverrideDamageEachTargetOnlyOnce = true;
    shot.DamageEachTargetOnlyOnce = damageEachTargetOnlyOnce;
    // A failed spawn starts no wait and plays no feedback, so the next frame can try again.
    if (!Fire(shot)) return;
    SetNextFireTime();
    OnAttackFeedback();
}

bool GuardingRangedWeapon::Fire(BulletRuntimeSpawnOptions& shot) {
    return BulletRuntimeSpawnUtility::Spawn(shot);
}

BulletInfo GuardingRangedWeapon::GetBulletInfo() {
    BulletInfo info = WeaponBase::GetBulletInfo();
    info.sourceID = kind_.damageSourceId;
    info.sourceObj = GetSource();
    info.PenetrationNum = kind_.penetration;
    return info;
}

void GuardingRangedWeapon::OnAttackFeedback() {
    PlayWeaponAttackScaleFeedback();
    // The scale effect above plays for each shot, while the player's feedback and the sound are
    // held to the interval. With an interval of 0.5 and a sound at 1.0, shots at 1.2 and 1.4 are
    // silent and one at 1.6 is heard.
    if (Clock().Time() < nextFeedbackTime_) return;
    nextFeedbackTime_ = Clock().Time() + attackFeedbackInterval;
    if (playerController_) playerController_->PlayAttackFeedback();
    Audio::AudioManager::Instance().PlayOneShotSFX(kind_.sound);
}

bool GuardingRangedWeapon::ShouldProcess(float /*deltaTime*/) {
    if (!IsActiveAndEnabled() || (onlyGuardDuringCombat && !IsInCombat())) return false;
    // Filled in on first need, and only if the source is another object than the weapon. If the
    // weapon is its own source, the center stays empty and nothing is guarded.
    if (!bodyGuardCenter && GetSource() != &Object()) bodyGuardCenter = GetSource()->Transform();
    return bodyGuardCenter && bodyGuardRadius > 0;
}

bool GuardingRangedWeapon::ShouldRecycle(BulletRuntime& bullet) {
    if (!bodyGuardCenter || !Interception::IsEnemyRuntimeProjectile(&bullet)) return false;
    const bool guardsPlayer = playerController_ && bodyGuardCenter == &playerController_->Transform();
    // For the player the circle lies around her touch center, which need not be her transform's
    // position.
    const Vector2 guard = guardsPlayer ? playerController_->TouchCenter() : bodyGuardCenter->Position().XY();
    const Vector2 center = Interception::CollisionCenterAt(bullet, bullet.Motion.Position);
    // Two circles are compared, and mere contact counts. With a guard radius of 0.5 and a bullet
    // radius of 0.1, a bullet 0.55 away is stopped and one 0.65 away goes on.
    if (Distance(guard, center) > bodyGuardRadius + Interception::ResolveInnerBulletRadius(bullet))
        return false;
    if (playDeflectParticle) deflect_.Play(bullet, center, deflectParticleId, Clock().Frame());
    return true;
}

BowWeapon::BowWeapon()
    : GuardingRangedWeapon({.damageSourceId = BowDamageSourceId,
                            .bulletPath = BowBulletResourcePath,
                            .sound = AudioKey::_SFX_Character_Char_Bow,
                            .penetration = 0}) {}

std::optional<ProjectileHitRuleSpec> BowWeapon::TryBuildAttackHitRule() const {
    // Zero or negative stacks mean that the hit carries no wound rule at all.
    if (woundStackPerHit <= 0) return std::nullopt;
    ProjectileHitRuleSpec rule;
    rule.Type = ProjectileHitRuleType::WoundOnHit;
    rule.Stacks = woundStackPerHit;
    return rule;
}

LaserWeapon::LaserWeapon()
    : GuardingRangedWeapon({.damageSourceId = LaserDamageSourceId,
                            .bulletPath = LaserBulletResourcePath,
                            .sound = AudioKey::_SFX_Character_Char_Glove,
                            .penetration = -1}) {}

float LaserWeapon::ResolveLaserLifeSpan() const {
    // This 0 is no real lifespan: Fire sets OverrideLifeSpan from the same flag, so it is marked
    // as not to be used.
    if (!limitLifeSpanToRange) return 0;
    // Time to cross the range: 10 units at a speed of 20 take 0.5 seconds, unless the minimum is
    // longer. A range of zero or less falls back to detectionRadius, and the floor of 0.01
    // prevents a division by zero.
    return std::max(minimumLaserLifeSpan,
                    (range > 0 ? range : detectionRadius) / std::max(bulletSpeed, 0.01f));
}

bool LaserWeapon::Fire(BulletRuntimeSpawnOptions& shot) {
    const ScratchList<BulletEffectPtr> effects;
    // The sum stops at the integer limit where it would otherwise overflow, and the effect is
    // added only if at least one bounce remains.
    if (const std::int32_t bounces =
            AddSaturating(screenEdgeBounceCount, NewMetaSkillRuntime::SkilletBonusBounceCount());
        bounces > 0)
        effects->push_back(std::make_shared<BulletScreenEdgeBounceRuntimeEffect>(bounces));
    // Hiding the body and adding the trail belong together; with the body hidden alone, the shot
    // could not be seen.
    if (attachTrailVisual) {
        effects->push_back(LaserProjectileBodyHiddenRuntimeEffect::Instance());
        effects->push_back(std::make_shared<BulletTrailVisualRuntimeEffect>(bulletPrefab.Get(), true,
                                                                            kLaserTrailColor, true, true));
    }
    // Assigned only after the list is complete, so that no effect is left out of the shot.
    shot.ExtraRuntimeEffects = *effects;
    shot.TemplateOverride = Load<BulletTemplateAsset>(LaserBulletTemplateResourcePath).Get();
    shot.OverrideLifeSpan = limitLifeSpanToRange;
    shot.LifeSpan = ResolveLaserLifeSpan();
    // The base class does the spawning, so all changes to the shot must be made before this call.
    return GuardingRangedWeapon::Fire(shot);
}

}  // namespace game
