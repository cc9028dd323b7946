#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"
#include "engine/tween/tween.h"

#include <optional>

namespace game {

// The bobbing mark on a weapon whose attack has fallen to 0. Under the pointer it explains itself in a
// bubble.
class ItemStatusBarWarningView : public Component {
public:
    // None means this object.
    Ref<SceneObject> warningRoot;
    float floatDistance = 0.12f;
    float floatDuration = 0.8f;

    void SetWarningVisible(bool isVisible, engine::Transform* followTarget);
    bool IsWarningVisible() const { return isWarningVisible_; }
    // Only while the warning holds; a bubble that is shown already goes on.
    void ShowHoverHint(bool flipHorizontally);
    void HideHoverHint() { HideDialogue(); }
    void ShowDialogue(bool flipHorizontally);
    void HideDialogue();

    void OnDisable() override;

private:
    RectTransform& WarningRect();
    void StopFloating();
    std::string DialogueChannelKey() const;

    Ref<engine::Transform> dialogueFollowTarget_;
    std::optional<Vector2> warningBaseAnchoredPosition_;
    // Whether the bubble that is shown is flipped; none while there is no bubble.
    std::optional<bool> shownFlip_;
    Tween floatTween_;
    bool isWarningVisible_ = false;
};

}  // namespace game
