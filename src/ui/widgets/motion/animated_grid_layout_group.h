#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"

namespace game {

// Eases its rectangle towards a placeholder, on unscaled time. Speeds are rates a second.
class AnimatedLayoutFollower : public Component {
public:
    bool FollowPosition = true, FollowRotation = true, FollowSize = true;
    bool UseWorldSpace = true;
    float positionLerpSpeed = 1, rotationLerpSpeed = 1, sizeLerpSpeed = 1;
    bool snapOnTargetChanged = false;

    SceneObject* Target() const { return target_.Get(); }
    void SetTarget(SceneObject* target);
    void Configure(bool followPosition, bool followRotation, bool followSize, float positionSpeed,
                   float rotationSpeed, float sizeSpeed);
    void SnapToTarget() { Approach(1, 1, 1); }

    void OnLateUpdate() override;

private:
    // Each is the share of the remaining way.
    void Approach(float position, float rotation, float size);

    Ref<SceneObject> target_;
};

// A list whose items glide to their places. An ordinary layout arranges unseen placeholders, and each visible
// item follows the placeholder with its index.
class AnimatedGridLayoutGroup : public Component {
public:
    Ref<SceneObject> placeholderContainer, visualContainer;
    Ref<SceneObject> placeholderTemplate, visualItemTemplate;
    // All of these are handed on to the followers.
    bool followPosition = true, followRotation = true, followSize = true, useWorldSpace = true;
    float positionLerpSpeed = 1, rotationLerpSpeed = 1, sizeLerpSpeed = 1;
    bool snapOnTargetChanged = false;

    // Both make a new item from the template, which starts at its place.
    SceneObject& AddChildWithAnimation() { return InsertChildWithAnimation(visualContainer->ChildCount()); }
    SceneObject& InsertChildWithAnimation(int index);
    void RemoveChildWithAnimation(SceneObject& visual);
    void RebindByIndex();
    void BindFollowerToPlaceholder(SceneObject& visual, SceneObject& placeholder) const;
    void ForceRebuildLayout() const;
    void SyncContainerCanvasScaler() const;

    void OnCreate() override { SyncContainerCanvasScaler(); }
    void OnLateUpdate() override;

private:
    int cachedPlaceholderCount_ = -1, cachedVisualCount_ = -1;
};

}  // namespace game
