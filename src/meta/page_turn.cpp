/*
 * Plays three short tweens on parts of a window, and none when playPageTurnAnimation is off. No
 * running tween is kept here, so each method first ends those already on its part, lest quick page
 * turns pile up.
 */
#include "meta/page_turn.h"

#include "engine/registry/register.h"
#include "engine/scene/transform.h"
#include "engine/tween/tween.h"

namespace game {

REGISTER_TYPE(PageTurn)
    .Field("playPageTurnAnimation", &PageTurn::playPageTurnAnimation)
    .Field("pageTurnZoomDuration", &PageTurn::pageTurnZoomDuration)
    .Field("pageTurnStartScale", &PageTurn::pageTurnStartScale)
    .Field("pageTurnEase", &PageTurn::pageTurnEase)
    .Field("pagePointPulseDuration", &PageTurn::pagePointPulseDuration)
    .Field("pagePointPulseScale", &PageTurn::pagePointPulseScale)
    .Field("pageAuxiliaryPunchDuration", &PageTurn::pageAuxiliaryPunchDuration)
    .Field("pageAuxiliaryPunchStrength", &PageTurn::pageAuxiliaryPunchStrength)
    .Field("pageAuxiliaryPunchVibrato", &PageTurn::pageAuxiliaryPunchVibrato)
    .Field("pageAuxiliaryPunchElasticity", &PageTurn::pageAuxiliaryPunchElasticity);

void PageTurn::ZoomIn(engine::Transform& part) const {
    if (!playPageTurnAnimation) return;
    KillTweens(part);
    part.SetLocalScale(pageTurnStartScale);
    ScaleTo(part, 1, pageTurnZoomDuration).SetEase(pageTurnEase).SetUnscaled();
}

void PageTurn::Pulse(engine::Transform& point) const {
    if (!playPageTurnAnimation) return;
    KillTweens(point);
    point.SetLocalScale(Vector3::One());
    // Two loops go from 1 to 1.25 and back, 0.32 s in all with the defaults, so the point ends at
    // its usual size.
    ScaleTo(point, pagePointPulseScale, pagePointPulseDuration)
        .SetEase(Ease::OutBack)
        .SetLoops(2, LoopKind::BackAndForth)
        .SetUnscaled();
}

void PageTurn::Punch(engine::Transform& part) const {
    if (!playPageTurnAnimation) return;
    // Completed and not killed: a punch stopped halfway would leave the part beside its place, and
    // the next one would start from there.
    CompleteTweens(part);
    PunchPosition(part, pageAuxiliaryPunchStrength, pageAuxiliaryPunchDuration, pageAuxiliaryPunchVibrato,
                  pageAuxiliaryPunchElasticity)
        .SetUnscaled();
}

}  // namespace game
