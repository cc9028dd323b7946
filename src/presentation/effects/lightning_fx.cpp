/*
 * Draws lines from one point to several others for a limited time. Each update either redraws the
 * targets it was given or looks for enemies and links the one nearest to it with the rest; both
 * ways end in DrawLinks, which reuses lines copied from a template child. When its time is up, the
 * effect goes to the callback it was played with, or is destroyed if it has none.
 */
#include "presentation/effects/lightning_fx.h"

#include "engine/content/instantiate.h"
#include "engine/registry/register.h"
#include "engine/render/line_renderer.h"
#include "engine/scene/world.h"
#include "field/physics2d/light_collider.h"
#include "field/physics2d/light_physics_system.h"

namespace game {

REGISTER_TYPE(LightningFx).Field("expand", &LightningFx::expand).Field("lifetime", &LightningFx::lifetime);

void LightningFx::OnCreate() {
    SceneObject* line = Object().FindChild("Line");
    lineTemplate_ = line ? line->TryGet<LineRenderer>() : nullptr;
    if (!lineTemplate_) return;
    // The template is only copied, never drawn itself; EnsureLineCount switches the copies on. Its
    // points are world positions, hence the world space.
    line->SetActive(false);
    lineTemplate_->SetUsesWorldSpace(true);
    ApplyLineColors(lineTemplate_.Get());
}

void LightningFx::BeginManualLinks(Vector3 origin, float customLifetime) {
    Transform().SetPosition(origin);
    targets_.clear();
    // 0 or less keeps the present lifetime; a positive value also holds for later plays.
    if (customLifetime > 0) lifetime = customLifetime;
}

void LightningFx::UpdateManualLinks() {
    DrawLinks(Transform().Position(), targets_);
}

void LightningFx::SetManualLinks(Vector3 origin, std::span<const Vector3> targets, float customLifetime) {
    BeginManualLinks(origin, customLifetime);
    targets_.assign(targets.begin(), targets.end());
    useManualTargets_ = !targets_.empty();
}

void LightningFx::PlayManualLinks(Vector3 origin, std::span<const Vector3> targets, float customLifetime,
                                  ReturnToPool returnToPool) {
    SetManualLinks(origin, targets, customLifetime);
    // Set again because SetManualLinks clears it for an empty list, and the effect would then look
    // for enemies.
    useManualTargets_ = true;
    returnToPool_ = std::move(returnToPool);
    timer_ = 0;
    Object().SetActive(true);
    UpdateManualLinks();
}

void LightningFx::SetColors(const Color& startColor, const Color& endColor) {
    colors_ = Gradient::Between(startColor, endColor);
    ApplyColors();
}

void LightningFx::ApplyColors() const {
    ApplyLineColors(lineTemplate_.Get());
    for (const Ref<LineRenderer>& line : activeLines_) ApplyLineColors(line.Get());
}

// Until SetColors is called there is no gradient, and the lines keep the template's colours.
void LightningFx::ApplyLineColors(LineRenderer* line) const {
    if (line && colors_) line->SetColors(*colors_);
}

void LightningFx::OnUpdate() {
    if (useManualTargets_)
        UpdateManualLinks();
    else
        LinkEnemies();
    timer_ += Clock().Delta();
    if (timer_ < lifetime) return;
    // Taken out first, because switching the object off runs OnDisable, which clears the callback.
    if (const ReturnToPool returnToPool = std::exchange(returnToPool_, nullptr)) {
        Object().SetActive(false);
        returnToPool(*this);
    } else {
        World().Destroy(Object());
    }
}

void LightningFx::OnDisable() {
    returnToPool_ = nullptr;
    useManualTargets_ = false;
    timer_ = 0;
    targets_.clear();
    EnsureLineCount(0);
}

// From the enemy nearest to the effect to all others near that one.
void LightningFx::LinkEnemies() {
    const Vector2 here = Transform().Position().XY();
    overlapResults_.clear();
    if (LightPhysicsSystem* physics = LightPhysicsSystem::Instance())
        physics->Queries().OverlapCircle(here, expand, {Layers::kEnemy}, overlapResults_);
    targets_.clear();
    for (const Ref<LightCollider2D>& collider : overlapResults_) {
        // An enemy has more than one collider.
        const Vector3 place = collider->Transform().Position();
        if (std::ranges::find(targets_, place) == targets_.end()) targets_.push_back(place);
    }
    if (targets_.size() < 2) {
        EnsureLineCount(0);
        return;
    }
    const Vector3 hub =
        *std::ranges::min_element(targets_, {}, [&](Vector3 place) { return Distance(place.XY(), here); });
    // The hub would otherwise be linked to itself. With expand at 3, places up to 6 from it stay.
    std::erase_if(targets_,
                  [&](Vector3 place) { return place == hub || Distance(place.XY(), hub.XY()) > 2 * expand; });
    DrawLinks(hub, targets_);
}

void LightningFx::DrawLinks(Vector3 from, std::span<const Vector3> targets) {
    EnsureLineCount(targets.size());
    // Without a template no lines are made, so there may be fewer lines than targets.
    for (std::size_t i = 0; i < std::min(targets.size(), activeLines_.size()); ++i) {
        const Vector3 ends[] = {from, targets[i]};
        activeLines_[i]->SetPoints(ends);
    }
}

// Lines are added but not removed: with five made and two wanted, the last three are switched off
// and wait for reuse.
void LightningFx::EnsureLineCount(std::size_t lineCount) {
    while (lineTemplate_ && activeLines_.size() < lineCount)
        activeLines_.emplace_back(Instantiate(*lineTemplate_, {.parent = &Object()}));
    for (std::size_t i = 0; i < activeLines_.size(); ++i)
        if (activeLines_[i]) activeLines_[i]->Object().SetActive(i < lineCount);
}

}  // namespace game
