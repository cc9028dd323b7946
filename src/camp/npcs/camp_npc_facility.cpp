/*
 * Hides the pieces of a person's facility and lets them drop into view one after another once it
 * is unlocked. The final poses are recorded once, when the anchor is created, and hiding, lifting
 * and animating all start from them. A reveal takes two steps, PrepareReveal and then PlayReveal,
 * while SetUnlocked ends a running one and switches the pieces at once. The anchor ties this to an
 * id and takes its first state from the save.
 */
#include "camp/npcs/camp_npc_facility.h"

#include "camp/rescue/in_run_event_persistence.h"
#include "engine/content/instantiate.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/render/material.h"
#include "engine/render/particle_system.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/world.h"

#include <algorithm>

namespace game {

REGISTER_TYPE(CampNpcSceneFacilityAnchor)
    .Field("npcId", &CampNpcSceneFacilityAnchor::npcId)
    .Field("facilityRoots", &CampNpcSceneFacilityAnchor::facilityRoots)
    .Field("focusTarget", &CampNpcSceneFacilityAnchor::focusTarget)
    .Field("revealEffectPrefab", &CampNpcSceneFacilityAnchor::revealEffectPrefab)
    .Field("dropHeight", &CampNpcSceneFacilityAnchor::dropHeight)
    .Field("dropDuration", &CampNpcSceneFacilityAnchor::dropDuration)
    .Field("settleDuration", &CampNpcSceneFacilityAnchor::settleDuration)
    .Field("revealInterval", &CampNpcSceneFacilityAnchor::revealInterval);
MAY_STAY_EMPTY(CampNpcSceneFacilityAnchor, "focusTarget");

namespace {

// Caps the lift: a dropHeight of 0.5 still raises a piece by only 0.18.
constexpr float MaxRevealLift = 0.18f;
constexpr double FacilityFlashDuration = 0.16, kEffectSeconds = 1.5;

Vector3 Squeezed(Vector3 scale, float x, float y) {
    return {scale.x * x, scale.y * y, scale.z};
}

void Flash(SpriteRenderer& renderer) {
    // The blend runs from 1 down to 0 as share goes from 0 to 1. The Ref covers a renderer
    // destroyed meanwhile.
    const auto fade = [picture = Ref(&renderer)](float share) {
        if (picture) picture->OwnMaterial().SetFloat(PropertyIdOf("_BlendAmount"), 1 - share);
    };
    Progress(FacilityFlashDuration, fade).SetEase(Ease::OutQuad).SetUnscaled().LinkTo(renderer.Object());
}

void ShowPiece(SceneObject& piece, const FacilityPieces::Reveal& reveal) {
    piece.SetActive(true);
    const std::vector<SpriteRenderer*> pictures = piece.GetAllBelow<SpriteRenderer>(true);
    if (reveal.flashes)
        for (SpriteRenderer* picture : pictures) Flash(*picture);
    if (!reveal.effect) return;
    SceneObject& effect = Instantiate(
        *reveal.effect, pictures.empty() ? piece.Transform().Position() : pictures.front()->Bounds().center);
    effect.SetName(piece.Name() + "_RevealEffect");
    if (reveal.flashes && !pictures.empty()) {
        const Vector3 size = pictures.front()->Bounds().Size();
        // Takes 0.65 of the longer side, within limits: 2 by 1 gives 1.3, a side of 1 is raised to
        // 0.8 and one of 3 is cut to 1.5.
        effect.Transform().SetLocalScale(Vector3::One() *
                                         Clamp(std::max(size.x, size.y) * 0.65f, 0.8f, 1.5f));
    }
    for (ParticleSystem* particles : effect.GetAllBelow<ParticleSystem>(true)) particles->Play(false);
    // Linked to the effect, so the captured reference isn't used if the effect is destroyed
    // earlier.
    DelayedCall(kEffectSeconds, [&effect] { effect.World().Destroy(effect); }).SetUnscaled().LinkTo(effect);
}

}  // namespace

// Has to run while the pieces stand in their final places, because every later pose is worked out
// from these. The owner is left out, since hiding it would switch off the anchor as well; empty
// and repeated entries are skipped.
void FacilityPieces::Record(std::span<const Ref<engine::Transform>> pieces, const engine::Transform& owner) {
    poses_.clear();
    for (const Ref<engine::Transform>& piece : pieces)
        if (piece && piece.Get() != &owner &&
            std::ranges::find(poses_, piece, &FacilityPose::Root) == poses_.end())
            poses_.push_back({piece, piece->LocalPosition(), piece->LocalRotation(), piece->LocalScale()});
}

void FacilityPieces::RestoreFinalPose() const {
    for (const FacilityPose& pose : poses_) {
        if (!pose.Root) continue;
        pose.Root->SetLocalPosition(pose.LocalPosition);
        pose.Root->SetLocalRotation(pose.LocalRotation);
        pose.Root->SetLocalScale(pose.LocalScale);
    }
}

void FacilityPieces::KillReveal(bool restoreFinalPose) {
    revealSequence_.Kill();
    // Killing alone would leave a piece wherever the animation had brought it, lifted or squeezed.
    if (restoreFinalPose) RestoreFinalPose();
}

// Returns how many pieces were switched: of three with one already in the wanted state, 2.
std::int32_t FacilityPieces::SetUnlocked(bool isUnlocked) {
    KillReveal(true);
    std::int32_t changed = 0;
    for (const FacilityPose& pose : poses_) {
        if (!pose.Root || pose.Root->Object().IsActiveSelf() == isUnlocked) continue;
        pose.Root->Object().SetActive(isUnlocked);
        ++changed;
    }
    return changed;
}

bool FacilityPieces::PrepareReveal(float dropHeight) {
    // Hides the pieces and ends a running reveal. The lift is added to the recorded pose, so
    // preparing twice doesn't raise a piece twice.
    SetUnlocked(false);
    for (const FacilityPose& pose : poses_) {
        if (!pose.Root) continue;
        pose.Root->SetLocalPosition(pose.LocalPosition +
                                    Vector3{0, Clamp(dropHeight, 0.0f, MaxRevealLift), 0});
        pose.Root->SetLocalScale(Squeezed(pose.LocalScale, 0.9f, 0.86f));
    }
    return !poses_.empty();
}

Tween FacilityPieces::PlayReveal(const Reveal& reveal, SceneObject& owner) {
    if (poses_.empty()) return {};
    const double drop = Clamp(reveal.dropDuration, 0.08f, 0.18f),
                 settle = Clamp(reveal.settleDuration, 0.06f, 0.12f);
    Sequence all;
    // With a drop of 0.1, a settle of 0.1 and an interval of 0.05, the second piece appears at
    // 0.05, lands at 0.15 and has its final scale at 0.25.
    double start = 0;
    for (const FacilityPose& pose : poses_) {
        if (!pose.Root) continue;
        all.InsertCall(start,
                       [piece = pose.Root, reveal] {
                           if (piece) ShowPiece(piece->Object(), reveal);
                       })
            .Insert(start, LocalMoveYTo(*pose.Root, pose.LocalPosition.y, drop).SetEase(Ease::OutCubic))
            .Insert(start,
                    ScaleTo(*pose.Root, Squeezed(pose.LocalScale, 1.04f, 1.04f), drop).SetEase(Ease::OutQuad))
            .Insert(start + drop, ScaleTo(*pose.Root, pose.LocalScale, settle).SetEase(Ease::OutBack));
        start += static_cast<double>(std::max(reveal.interval, 0.0f));
    }
    return revealSequence_ = all.SetUnscaled().LinkTo(owner);
}

// With several enabled anchors for one id the last found wins; an empty id finds none.
CampNpcSceneFacilityAnchor* CampNpcSceneFacilityAnchor::Find(std::string_view npcId) {
    CampNpcSceneFacilityAnchor* last = nullptr;
    for (auto* anchor : engine::World::Current().FindAll<CampNpcSceneFacilityAnchor>())
        if (!npcId.empty() && anchor->npcId == npcId && anchor->IsEnabled()) last = anchor;
    return last;
}

std::int32_t CampNpcSceneFacilityAnchor::SetAllUnlocked(bool isUnlocked) {
    std::int32_t changed = 0;
    for (auto* anchor : engine::World::Current().FindAll<CampNpcSceneFacilityAnchor>(true))
        changed += anchor->SetUnlocked(isUnlocked);
    return changed;
}

engine::Transform& CampNpcSceneFacilityAnchor::FocusTarget() const {
    return focusTarget ? *focusTarget : pieces_.First() ? *pieces_.First() : Transform();
}

void CampNpcSceneFacilityAnchor::OnCreate() {
    // Recording comes first, as hiding works on the recorded poses. The pieces stay hidden until
    // OnStart has asked the save.
    pieces_.Record(facilityRoots, Transform());
    SetUnlocked(false);
}

void CampNpcSceneFacilityAnchor::OnStart() {
    SetUnlocked(InRunEventPersistence::IsNpcFunctionUnlocked(npcId));
}

}  // namespace game
