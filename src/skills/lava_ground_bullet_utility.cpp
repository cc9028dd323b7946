/*
 * Recognises, counts and creates pools of lava, which are area bullets on the ground. Counting
 * applies the recognition test to the active bullets of the current world driver. Spawning fills a
 * damage record and an area description, lets the meta skills and the player's projectile statuses
 * add to them, and hands both to the shared area spawner, whose answer it returns.
 */
#include "skills/lava_ground_bullet_utility.h"

#include "combat/statuses/lava_spawn_event_service.h"
#include "combat/statuses/projectile_status_service.h"
#include "engine/content/assets.h"
#include "field/bullets/bullet_runtime.h"
#include "field/bullets/bullet_runtime_spawn_utility.h"
#include "field/bullets/bullet_template_asset.h"
#include "field/bullets/bullet_world_driver.h"
#include "field/entities/player_controller.h"
#include "presentation/effects/area_sprite_variant_utility.h"
#include "skills/new_meta_skill_runtime.h"

#include <algorithm>

namespace game {

// Null is allowed and gives false. The template is read only from a bullet in flight, and the
// kind, both ground flags and the lava identity must all agree.
bool LavaGroundBulletUtility::IsRuntimeLavaBullet(const BulletRuntime* bullet) {
    const BulletTemplateAsset* made = bullet && bullet->IsFlying() ? bullet->Template.Get() : nullptr;
    return made && bullet->Identity.Kind == BulletKind::Area && made->isGroundedBullet && made->atGround &&
           LavaAreaIdentityUtility::IsLavaTemplate(made);
}

std::int32_t LavaGroundBulletUtility::CountActiveLavaGroundBullets() {
    const BulletWorldDriver* bullets = BulletWorldDriver::Current();
    if (!bullets) return 0;
    return static_cast<std::int32_t>(std::ranges::count_if(bullets->ActiveBullets(), &IsRuntimeLavaBullet));
}

bool LavaGroundBulletUtility::SpawnPrincessLava(PlayerController& player, Vector3 position, float lifeSpan,
                                                std::span<const BulletEffectPtr> effects,
                                                float popInSeconds) {
    // Damage of 5 at an interval of 0.2 seconds comes to five ticks and 25 damage a second, before
    // anything else changes it.
    constexpr std::int32_t kDamage = 5;
    constexpr float kTickSeconds = 0.2f, kBurnSeconds = 1, kBurnPercent = 50;
    const Ref<SceneObject> lavaTemplate = Load<SceneObject>("Prefabs/Bullet/Bullet_LavaArea");
    if (!lavaTemplate) return false;
    BulletInfo shot;
    shot.standPoint = UnitStandPoint::Gun;
    shot.damage = kDamage;
    shot.sourceID = "T_Princess";
    shot.sourceObj = &player.Object();
    shot.damageType = DamageType::Fire;
    shot.PenetrationNum = -1;

    AreaBulletSpawn area;
    area.objectTemplate = lavaTemplate.Get();
    // This points to the local record above, which must therefore live until the spawn call at the
    // end has returned.
    area.info = &shot;
    area.sourceObject = &player.Object();
    area.position = position;
    area.scale = NewMetaSkillRuntime::ModifyLavaScale(1);
    area.lifeSpan = lifeSpan;
    area.tickInterval = kTickSeconds;
    area.extraRuntimeEffects = effects;
    area.spawnScaleDuration = popInSeconds;
    area.visualSprite = AreaSpriteVariantUtility::SelectRandomSprite(
        AreaSpriteVariantUtility::ResolveVariantSprites(lavaTemplate.Get()));
    // The growth fields are written only when the meta skills supply a growth for this life span;
    // otherwise the description keeps its defaults.
    if (float seconds = 0, most = 1; NewMetaSkillRuntime::TryGetLavaScaleGrowth(lifeSpan, seconds, most)) {
        area.scaleGrowthDuration = seconds;
        area.scaleGrowthMaxMultiplier = most;
    }
    // A player without this service still gets the pool, only without the added fire effect. It
    // has to be appended before the spawn, which reads the description.
    if (ProjectileStatusService* statuses = player.ProjectileStatuses())
        statuses->TryAppendProjectileFireDamageTaken(area.extraHitEffectSpecs, nullptr, &player.Object(),
                                                     kBurnSeconds, kBurnPercent);
    return BulletRuntimeSpawnUtility::SpawnAreaBullet(area);
}

}  // namespace game
