/*
 * Hands a click to the weapon and, if the weapon hasn't locked on to the target, shows a notice
 * there, at most once in five seconds of unscaled time.
 */
#include "player/aim_by_click.h"

#include "engine/scene/process_hooks.h"
#include "player/weapon_base.h"
#include "presentation/floating_text/floating_text_manager.h"

namespace game {
namespace {

// Who clicks on every enemy needn't read it each time.
constexpr double kQuietSeconds = 5;
double quietUntil = 0;
REGISTER_HOOK(ProcessStage::Reset, "AimByClick", [] { quietUntil = 0; });

}  // namespace

void AimByClick(WeaponBase& weapon, SceneObject& target) {
    // Asked before SetTarget can change the lock: a click on the locked target may release it,
    // which calls for no notice.
    const bool letsGo = weapon.ManualLockedTarget() == &target;
    weapon.SetTarget(&target);
    if (letsGo || weapon.ManualLockedTarget() == &target) return;

    auto* texts = FloatingTextManager::TryGetExisting();
    const double now = weapon.Clock().UnscaledTime();
    if (!texts || now < quietUntil) return;
    quietUntil = now + kQuietSeconds;
    texts->ShowItemActionFailure(target.Transform().Position(), "WeaponPicksTargets");
}

}  // namespace game
