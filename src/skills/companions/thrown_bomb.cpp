/*
 * Runs one throw as a single routine on a pooled object: flight, landing, fuse, then the caller's
 * callback and the return to the pool. Since the object is used again, Fly resets the scale at the
 * start, restores the colour after each blink and stops the tweens before handing it back.
 */
#include "skills/companions/thrown_bomb.h"

#include "core/pools/object_pool.h"
#include "engine/base/numbers.h"
#include "engine/content/assets.h"
#include "engine/registry/register.h"
#include "engine/render/sprite_renderer.h"
#include "engine/tween/tween.h"
#include "skills/new_meta_skill_helpers.h"

namespace game {

REGISTER_TYPE(ThrownBomb)
    .Field("picture", &ThrownBomb::picture)
    .Field("throwDuration", &ThrownBomb::throwDuration)
    .Field("throwHeight", &ThrownBomb::throwHeight)
    .Field("spinDegrees", &ThrownBomb::spinDegrees)
    .Field("fuseDuration", &ThrownBomb::fuseDuration)
    .Field("blinkStartInterval", &ThrownBomb::blinkStartInterval)
    .Field("blinkEndInterval", &ThrownBomb::blinkEndInterval)
    .Field("blinkColor", &ThrownBomb::blinkColor)
    .Field("needsCombat", &ThrownBomb::needsCombat);

// The callback is handed to the routine and runs at most once. After a false result it does not
// run, so the caller has to deal with the effect itself.
bool ThrownBomb::Throw(std::string_view templatePath, Vector3 target, std::function<void()> explode) {
    const Ref<SceneObject> bombTemplate = Load<SceneObject>(templatePath);
    if (!bombTemplate) return false;
    SceneObject* object =
        ObjectPool::Instance()->GetObject(bombTemplate.Get(), target + Vector3{0, 1, 0}, {}, true);
    ThrownBomb* bomb = object ? object->TryGet<ThrownBomb>() : nullptr;
    if (bomb) bomb->StartRoutine(bomb->Fly(target, std::move(explode)));
    return bomb != nullptr;
}

Routine ThrownBomb::Fly(Vector3 target, std::function<void()> explode) {
    const auto isLive = [this] { return !needsCombat || NewMetaSkillHelpers::IsInCombat(); };
    Transform().SetLocalScale(Vector3::One());
    LocalTurnTo(Transform(), spinDegrees, throwDuration, TurnKind::Full).SetEase(Ease::OutQuad);
    JumpTo(Transform(), target, throwHeight, 1, throwDuration).SetEase(Ease::OutQuad);
    co_await Delay(throwDuration);
    // Ends what is left of the flight tweens, so they cannot pull the bomb off the exact target
    // set next or fight the landing wobble.
    KillTweens(Transform());
    Transform().SetPosition(target);
    LocalTurnTo(Transform(), 0, 0.1).SetEase(Ease::OutBack);
    PunchScale(Transform(), {0.15f, -0.15f, 0}, 0.2, 6, 0.5f);

    const Color color = picture->Color();
    // The end of combat is noticed between blinks, not during one, and not before landing. A fuse
    // of 0 skips the loop and so the division as well.
    for (float elapsed = 0; elapsed < fuseDuration && isLive();) {
        // With the defaults the first blink lasts 0.4 seconds and the second about 0.31, as 0.4 of
        // 1.5 seconds have passed. The floor of 0.02 keeps elapsed growing even with intervals of
        // 0, so the loop ends.
        const float period =
            std::max(0.02f, std::lerp(blinkStartInterval, blinkEndInterval, elapsed / fuseDuration));
        picture->SetColor(blinkColor);
        co_await Delay(period / 2);
        picture->SetColor(color);
        co_await Delay(period / 2);
        elapsed += period;
    }
    KillTweens(Transform());
    // Asked again because the loop also ends when combat does.
    if (isLive()) explode();
    ObjectPool::Instance()->PushObject(&Object());
}

}  // namespace game
