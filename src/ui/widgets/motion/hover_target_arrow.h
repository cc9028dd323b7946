#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"

namespace engine {
class SceneObject;
class SpriteRenderer;
}  // namespace engine

namespace game {

// Who lends the arrow its look: the loot chest.
class HoverArrowModel {
public:
    // Null when it has none.
    virtual SpriteRenderer* ArrowVisual() const = 0;
    // Height of the bob, in world units, and seconds from one end to the other.
    virtual float ArrowFloatDistance() const = 0;
    virtual float ArrowMoveDuration() const = 0;

protected:
    ~HoverArrowModel() = default;
};

// A bobbing arrow above what the pointer rests on.
class HoverTargetArrow : public Component {
public:
    // Null without a chest or its arrow: then there is none to show.
    static HoverTargetArrow* Create(SceneObject* owner);
    static HoverTargetArrow* CreateLike(const HoverArrowModel* model, SceneObject* owner);

    // Null hides it.
    void ShowAbove(SpriteRenderer* sprite);
    void Hide();
    void RefreshPosition();

    void OnLateUpdate() override;

private:
    static constexpr float TipGap = 0.04f;

    Ref<SpriteRenderer> arrow, target;
    float floatDistance = 0, floatDuration = 1;
    double shownAt = 0;
};

}  // namespace game
