/*
 * Lets a layout arrange placeholders while the visible items ease towards them. The group pairs
 * items and placeholders by sibling index and gives each paired item a follower, which then moves
 * it in its own late update. Inserting rebuilds the layout at once so that the new item can start
 * at its place, while removing leaves the new pairing to the group's late update. The pairing
 * holds only while both containers keep their children in the same order.
 */
#include "ui/widgets/motion/animated_grid_layout_group.h"

#include "engine/content/instantiate.h"
#include "engine/registry/register.h"
#include "engine/scene/rect_transform.h"
#include "engine/scene/world.h"
#include "engine/ui/canvas/canvas_scaler.h"
#include "engine/ui/layout/layouts.h"

namespace game {

REGISTER_TYPE(AnimatedLayoutFollower)
    .Field("FollowPosition", &AnimatedLayoutFollower::FollowPosition)
    .Field("FollowRotation", &AnimatedLayoutFollower::FollowRotation)
    .Field("FollowSize", &AnimatedLayoutFollower::FollowSize)
    .Field("UseWorldSpace", &AnimatedLayoutFollower::UseWorldSpace)
    .Field("positionLerpSpeed", &AnimatedLayoutFollower::positionLerpSpeed)
    .Field("rotationLerpSpeed", &AnimatedLayoutFollower::rotationLerpSpeed)
    .Field("sizeLerpSpeed", &AnimatedLayoutFollower::sizeLerpSpeed)
    .Field("snapOnTargetChanged", &AnimatedLayoutFollower::snapOnTargetChanged);
REGISTER_TYPE(AnimatedGridLayoutGroup)
    .Field("placeholderContainer", &AnimatedGridLayoutGroup::placeholderContainer)
    .Field("visualContainer", &AnimatedGridLayoutGroup::visualContainer)
    .Field("placeholderTemplate", &AnimatedGridLayoutGroup::placeholderTemplate)
    .Field("visualItemTemplate", &AnimatedGridLayoutGroup::visualItemTemplate)
    .Field("followPosition", &AnimatedGridLayoutGroup::followPosition)
    .Field("followRotation", &AnimatedGridLayoutGroup::followRotation)
    .Field("followSize", &AnimatedGridLayoutGroup::followSize)
    .Field("useWorldSpace", &AnimatedGridLayoutGroup::useWorldSpace)
    .Field("positionLerpSpeed", &AnimatedGridLayoutGroup::positionLerpSpeed)
    .Field("rotationLerpSpeed", &AnimatedGridLayoutGroup::rotationLerpSpeed)
    .Field("sizeLerpSpeed", &AnimatedGridLayoutGroup::sizeLerpSpeed)
    .Field("snapOnTargetChanged", &AnimatedGridLayoutGroup::snapOnTargetChanged);

void AnimatedLayoutFollower::SetTarget(SceneObject* target) {
    // The exchange stores the new target before the comparison, so the snap already goes to the
    // new one. Setting the same target again doesn't snap.
    if (std::exchange(target_, target) != target && snapOnTargetChanged) SnapToTarget();
}

void AnimatedLayoutFollower::Configure(bool followPosition, bool followRotation, bool followSize,
                                       float positionSpeed, float rotationSpeed, float sizeSpeed) {
    FollowPosition = followPosition;
    FollowRotation = followRotation;
    FollowSize = followSize;
    positionLerpSpeed = positionSpeed;
    rotationLerpSpeed = rotationSpeed;
    sizeLerpSpeed = sizeSpeed;
}

void AnimatedLayoutFollower::OnLateUpdate() {
    // The share of the remaining way to cover in this frame, made so that the frame rate doesn't
    // change the pace. At speed 5 a frame of 0.1 s covers 1 - e^-0.5, about 0.39. Two frames of
    // 0.05 s each leave about 0.78 of the way, together 0.61, which is the same.
    const auto share = [&](bool follows, float speed) {
        return follows ? Clamp01(1 - std::exp(-speed * Clock().UnscaledDelta())) : 0;
    };
    Approach(share(FollowPosition, positionLerpSpeed), share(FollowRotation, rotationLerpSpeed),
             share(FollowSize, sizeLerpSpeed));
}

void AnimatedLayoutFollower::Approach(float position, float rotation, float size) {
    if (!target_) return;
    engine::Transform& own = Transform();
    const engine::Transform& goal = target_->Transform();
    RectTransform &ownRect = own.MakeRect(), &goalRect = target_->Transform().MakeRect();
    // World space works even if the two containers lie differently. The other mode copies anchored
    // positions, which mean the same place only when parents and anchors are alike.
    if (UseWorldSpace) {
        // A share of 0 comes from a follow flag that is off; nothing is written then.
        if (position > 0) own.SetPosition(LerpUnclamped(own.Position(), goal.Position(), position));
        if (rotation > 0) own.SetRotation(SlerpUnclamped(own.Rotation(), goal.Rotation(), rotation));
    } else {
        ownRect.SetAnchoredPosition(
            LerpUnclamped(ownRect.AnchoredPosition(), goalRect.AnchoredPosition(), position));
        if (rotation > 0)
            own.SetLocalRotation(SlerpUnclamped(own.LocalRotation(), goal.LocalRotation(), rotation));
    }
    // Sizes go by SizeDelta in both modes, so the two rectangles become equally large only if
    // their anchors span alike.
    ownRect.SetSizeDelta(LerpUnclamped(ownRect.SizeDelta(), goalRect.SizeDelta(), size));
}

// Placeholders and items must be measured alike.
void AnimatedGridLayoutGroup::SyncContainerCanvasScaler() const {
    auto* placeholders = placeholderContainer ? placeholderContainer->TryGet<CanvasScaler>() : nullptr;
    const auto* visuals = visualContainer ? visualContainer->TryGet<CanvasScaler>() : nullptr;
    // The values go one way, from the visuals to the placeholders, and only if both containers
    // have a scaler of their own.
    if (!placeholders || !visuals) return;
    placeholders->SetValues(visuals->Values());
}

SceneObject& AnimatedGridLayoutGroup::InsertChildWithAnimation(int index) {
    // Both containers and both templates must be set by now. With 3 placeholders an index of 7
    // becomes 3, which is the end, and -1 becomes 0.
    index = Clamp(index, 0, placeholderContainer->ChildCount());
    SceneObject& placeholder =
        Instantiate(*placeholderTemplate, {.parent = placeholderContainer.Get(), .active = true});
    placeholder.SetSiblingIndex(index);
    // The layout has to run before the snap below, or the new item would start at a place the
    // placeholder hasn't been given yet. The items behind it keep their own placeholders and glide
    // to where these have moved.
    ForceRebuildLayout();
    SceneObject& visual = Instantiate(*visualItemTemplate, *visualContainer);
    visual.SetSiblingIndex(index);
    BindFollowerToPlaceholder(visual, placeholder);
    // Snaps whatever snapOnTargetChanged says, so a new item never glides in from where the
    // template stood.
    visual.Get<AnimatedLayoutFollower>().SnapToTarget();
    return visual;
}

// Both go at the end of the frame; the count check after that lets the others move up.
void AnimatedGridLayoutGroup::RemoveChildWithAnimation(SceneObject& visual) {
    // An item beyond the last placeholder has none to take along, and Child must not be asked for
    // an index that isn't there.
    if (const int index = visual.SiblingIndex(); index < placeholderContainer->ChildCount())
        World().Destroy(placeholderContainer->Child(index));
    World().Destroy(visual);
}

void AnimatedGridLayoutGroup::ForceRebuildLayout() const {
    if (placeholderContainer) Layouts::RebuildNow(*placeholderContainer);
}

void AnimatedGridLayoutGroup::BindFollowerToPlaceholder(SceneObject& visual, SceneObject& placeholder) const {
    // Must be read before SetTarget below, after which the follower has a target and no longer
    // counts as new.
    const bool isNew =
        !visual.TryGet<AnimatedLayoutFollower>() || !visual.Get<AnimatedLayoutFollower>().Target();
    auto& follower = visual.GetOrAdd<AnimatedLayoutFollower>();
    // An item that is still being animated in keeps its following switched off.
    if (isNew)
        follower.Configure(followPosition, followRotation, followSize, positionLerpSpeed, rotationLerpSpeed,
                           sizeLerpSpeed);
    // Refreshed at every binding, unlike the settings in Configure, which a follower gets only
    // while it is new.
    follower.UseWorldSpace = useWorldSpace;
    follower.SetTarget(&placeholder);
    // This is the group's own flag. It snaps even when the target has stayed the same, which
    // SetTarget doesn't do.
    if (snapOnTargetChanged) follower.SnapToTarget();
}

void AnimatedGridLayoutGroup::RebindByIndex() {
    if (!placeholderContainer || !visualContainer) return;
    // Storing the counts here keeps the late update from binding again until one of them changes.
    // With 4 placeholders and 5 items only the first 4 pairs are bound, and the fifth item keeps
    // the target it had, if any.
    cachedPlaceholderCount_ = placeholderContainer->ChildCount();
    cachedVisualCount_ = visualContainer->ChildCount();
    for (int i = 0; i < std::min(cachedPlaceholderCount_, cachedVisualCount_); ++i)
        BindFollowerToPlaceholder(visualContainer->Child(i), placeholderContainer->Child(i));
}

void AnimatedGridLayoutGroup::OnLateUpdate() {
    if (!placeholderContainer || !visualContainer) return;
    // The cached counts start at -1, so the first check binds unless RebindByIndex has run
    // already. A new order with equal counts isn't noticed here; call RebindByIndex after one.
    if (placeholderContainer->ChildCount() != cachedPlaceholderCount_ ||
        visualContainer->ChildCount() != cachedVisualCount_)
        RebindByIndex();
}

}  // namespace game
