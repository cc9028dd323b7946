#pragma once

#include "combat/statuses/lava_spawn_event_service.h"
#include "field/bullets/bullet_runtime.h"
#include "field/bullets/bullet_template_asset.h"
#include "field/bullets/bullet_world_driver.h"

#include <algorithm>

namespace game {

// Counts the pools of lava on the ground.
struct LavaGroundBulletUtility {
    static bool IsRuntimeLavaBullet(const BulletRuntime* bullet) {
        const BulletTemplateAsset* made = bullet && bullet->IsFlying() ? bullet->Template.Get() : nullptr;
        return made && bullet->Identity.Kind == BulletKind::Area && made->isGroundedBullet &&
               made->atGround && LavaAreaIdentityUtility::IsLavaTemplate(made);
    }
    static std::int32_t CountActiveLavaGroundBullets() {
        const BulletWorldDriver* bullets = BulletWorldDriver::Current();
        return bullets ? static_cast<std::int32_t>(
                             std::ranges::count_if(bullets->ActiveBullets(), &IsRuntimeLavaBullet))
                       : 0;
    }
};

}  // namespace game
