/*
 * Leaves copies of a sprite that fade and vanish by themselves. SpawnGhost gives a separate object
 * the sprite's present look and a component that blends its colour and destroys it at the end of
 * its lifetime. Two routines repeat this, one for a span of time and one for a number of times;
 * they share one handle, so starting either stops the other.
 */
#include "presentation/effects/ghost_trail.h"

#include "engine/registry/register.h"
#include "engine/render/sorting_group.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/world.h"

namespace game {

REGISTER_TYPE(GhostTrail)
    .Field("referenceTransform", &GhostTrail::referenceTransform)
    .Field("referenceSR", &GhostTrail::referenceSR)
    .Field("ghostMaterial", &GhostTrail::ghostMaterial)
    .Field("ghostTrailLifetime", &GhostTrail::ghostTrailLifetime)
    .Field("startColor", &GhostTrail::startColor)
    .Field("endColor", &GhostTrail::endColor);

namespace {

// A ghost ages by itself, so that it also goes when its trail is switched off.
class FadingGhost : public Component {
public:
    Color from, to;
    float lifetime = 0;

    void OnUpdate() override {
        // Checked before the division, so that a lifetime of 0 removes the ghost on its first
        // update.
        if (elapsed_ >= lifetime) {
            World().Destroy(Object());
            return;
        }
        Get<SpriteRenderer>().SetColor(LerpUnclamped(from, to, elapsed_ / lifetime));
        // Added after painting, so that the first update shows the start colour.
        elapsed_ += Clock().Delta();
    }

private:
    float elapsed_ = 0;
};

}  // namespace

void GhostTrail::SpawnGhost() {
    if (!ghostMaterial || !referenceTransform || !referenceSR) return;
    SceneObject& ghost = World().Create("GhostTrail");
    ghost.SetLayer(referenceSR->Object().Layer());
    ghost.Transform().SetPositionAndRotation(referenceTransform->Position(), referenceTransform->Rotation());
    ghost.Transform().SetLocalScale(referenceTransform->LocalScale());
    ghost.Add<SpriteRenderer>([&](SpriteRenderer& picture) {
        picture.SetSprite(referenceSR->Sprite());
        picture.SetFlipX(referenceSR->FlipX());
        picture.SetFlipY(referenceSR->FlipY());
        const auto placeBelow = [&picture](const auto& figure) {
            picture.SetSortingLayer(figure.SortingLayer());
            picture.SetSortingOrder(figure.SortingOrder() - 1);
        };
        // Inside a group the sprite's order counts only among its members, so the ghost goes by
        // the group's: 5 there gives 4 here.
        const SortingGroup* group = SortingGroup::Nearest(&referenceSR->Object());
        group ? placeBelow(*group) : placeBelow(*referenceSR);
        picture.SetSharedMaterial(ghostMaterial);
        picture.SetColor(startColor);
    });
    ghost.Add<FadingGhost>([&](FadingGhost& fade) {
        fade.from = startColor;
        fade.to = endColor;
        fade.lifetime = ghostTrailLifetime;
    });
}

void GhostTrail::StartContinuousGhostByDuration(float intervalSeconds, float durationSeconds) {
    StopContinuousGhost();
    continuousGhostRoutine_ = StartRoutine(RepeatFor(intervalSeconds, durationSeconds));
}

void GhostTrail::StartContinuousGhostByTimes(float intervalSeconds, std::int32_t count) {
    StopContinuousGhost();
    continuousGhostRoutine_ = StartRoutine(RepeatTimes(intervalSeconds, count));
}

Routine GhostTrail::RepeatFor(float intervalSeconds, float durationSeconds) {
    for (float elapsed = 0; elapsed < durationSeconds; elapsed += intervalSeconds) {
        SpawnGhost();
        co_await Delay(intervalSeconds);
    }
}

// A count of 0 or less leaves no ghost.
Routine GhostTrail::RepeatTimes(float intervalSeconds, std::int32_t count) {
    for (; count > 0; --count) {
        SpawnGhost();
        co_await Delay(intervalSeconds);
    }
}

}  // namespace game
