/*
 * Copies the look of the loot chest's arrow and keeps the copy bobbing above a sprite. CreateLike
 * makes a holder that is switched off, with the copied sprite as its child. ShowAbove sets the
 * target and starts the bob; from then on the late update moves the holder, or hides it once the
 * target is gone, disabled or inactive. The bob runs on unscaled time, so it goes on while the
 * game is paused.
 */
#include "ui/widgets/motion/hover_target_arrow.h"

#include "engine/content/assets.h"
#include "engine/content/instantiate.h"
#include "engine/registry/register.h"
#include "engine/render/sorting_group.h"
#include "engine/render/sorting_layers.h"
#include "engine/render/sprite.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/world.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace game {

REGISTER_TYPE(HoverTargetArrow);

namespace {

constexpr std::string_view kChest = "Prefabs/Level/Loot/LootChest";
constexpr std::string_view kPromptLayer = "InteractPrompt";

void SortAbove(SceneObject& object, const SpriteRenderer& model) {
    auto& group = object.Add<SortingGroup>();
    group.sortsAtRoot = true;
    // The prompt layer is used if it exists, otherwise the model's own; the order is the model's
    // either way.
    group.SetSortingLayer(sorting_layers::Exists(kPromptLayer) ? sorting_layers::IdOf(kPromptLayer)
                                                               : model.SortingLayer());
    group.SetSortingOrder(model.SortingOrder());
}

}  // namespace

HoverTargetArrow* HoverTargetArrow::Create(SceneObject* owner) {
    const Ref<SceneObject> chest = Load<SceneObject>(kChest);
    return CreateLike(chest ? chest->TryGetBelow<HoverArrowModel>(true) : nullptr, owner);
}

HoverTargetArrow* HoverTargetArrow::CreateLike(const HoverArrowModel* model, SceneObject* owner) {
    const SpriteRenderer* visual = model ? model->ArrowVisual() : nullptr;
    if (!owner || !visual || !visual->Sprite()) return nullptr;

    SceneObject& object = owner->World().Create("HoverTargetArrow");
    object.SetActive(false);
    object.SetLayer(visual->Object().Layer());
    object.SetParent(owner);
    SceneObject& copy = Instantiate(visual->Object(), object);
    copy.Transform().SetLocalPosition({});
    // The copy leaves the original's parents behind, so their turn and scale have to go into its
    // local values.
    copy.Transform().SetLocalRotation(visual->Transform().Rotation());
    copy.Transform().SetLocalScale(visual->Transform().WorldScale());
    copy.SetActive(true);
    SortAbove(object, *visual);

    auto& made = object.Add<HoverTargetArrow>();
    made.arrow = copy.TryGet<SpriteRenderer>();
    made.arrow->SetEnabled(true);
    made.floatDistance = model->ArrowFloatDistance();
    // RefreshPosition divides by this, so it must not be 0.
    made.floatDuration = std::max(model->ArrowMoveDuration(), 0.01f);
    return &made;
}

void HoverTargetArrow::ShowAbove(SpriteRenderer* sprite) {
    if (!sprite) return Hide();
    // The bob starts anew only for another sprite or after hiding. Calling this every frame with
    // the same sprite doesn't disturb it.
    if (target != sprite || !Object().IsActiveSelf()) shownAt = Clock().UnscaledTime();
    target = sprite;
    Object().SetActive(true);
    RefreshPosition();
}

void HoverTargetArrow::Hide() {
    target = nullptr;
    Object().SetActive(false);
}

void HoverTargetArrow::RefreshPosition() {
    if (!target || !arrow) return;
    const Bounds below = target->Bounds(), own = arrow->Bounds();
    const double turn =
        std::numbers::pi * (Clock().UnscaledTime() - shownAt) / static_cast<double>(floatDuration);
    // Starts at the top and takes floatDuration for each way. With a distance of 0.2 and 0.5 s it
    // is 0.2 at first, 0.1 after 0.25 s, 0 after 0.5 s and 0.2 again after a full second.
    const float bob = floatDistance * static_cast<float>(std::cos(turn) * 0.5 + 0.5);
    auto& place = Transform();
    const Vector3 at = place.Position();
    // Moves the holder by the gap between where the arrow's bounds are and where they should be,
    // so the pivot of its sprite doesn't matter. Over an upper edge at 3.5 with a bob of 0.2, the
    // arrow's lower edge comes to 3.5 + 0.04 + 0.2 = 3.74.
    place.SetPosition(
        {at.x + below.center.x - own.center.x,
         at.y + (below.center.y + below.extents.y + TipGap + bob) - (own.center.y - own.extents.y),
         below.center.z - 0.1f});
}

void HoverTargetArrow::OnLateUpdate() {
    if (target && target->IsEnabled() && target->Object().IsActive())
        RefreshPosition();
    else
        Hide();
}

}  // namespace game
