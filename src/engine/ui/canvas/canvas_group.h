#pragma once

#include "engine/scene/component.h"

namespace engine {

// Three separate switches for everything below: how opaque it is, whether widgets answer, and whether the
// pointer hits it. Alpha 0 alone still takes the pointer.
class CanvasGroup : public Component {
public:
    float Alpha() const { return alpha_; }
    void SetAlpha(float alpha);
    bool IsInteractable() const { return isInteractable_; }
    void SetInteractable(bool isInteractable);
    bool BlocksPointer() const { return blocksPointer_; }
    void SetBlocksPointer(bool blocks) { blocksPointer_ = blocks; }
    // Groups above count no more, for all three.
    bool IgnoresParents() const { return ignoresParents_; }
    void SetIgnoresParents(bool ignores);

    // Taken together for one object: alpha multiplied, the switches only while all agree.
    struct Combined {
        float alpha = 1;
        bool isInteractable = true;
        bool blocksPointer = true;
    };
    static Combined Above(const SceneObject& object);

    void OnLiveChanged(bool isLive) override;

private:
    void TellWidgets();

    float alpha_ = 1;
    bool isInteractable_ = true;
    bool blocksPointer_ = true;
    bool ignoresParents_ = false;
};

}  // namespace engine
