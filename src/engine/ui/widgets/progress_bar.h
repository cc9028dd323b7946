#pragma once

#include "engine/scene/component.h"

#include <string>

namespace engine {

class Graphic;
class Image;

// Shows a share from 0 to 1, as a filled image or a stretched rectangle.
class ProgressBar : public Component {
public:
    float Value() const { return value_; }
    // At once, or gliding there on unscaled time.
    void SetFill(float value);
    void AnimateFill(float value);
    // What is drawn at this moment.
    float ShownValue() const { return shown_; }

    SceneObject* Fill() const { return fill_.Get(); }
    void SetFillObject(Ref<SceneObject> fill);
    float animationSeconds = 0.25f;
    // What it shows when it starts, unless told not to, or set before.
    float initialFill = 1;
    bool setsInitialFill = true;

    void OnStart() override;
    void OnUpdate() override;

private:
    void Show(float value);

    Ref<SceneObject> fill_;
    float value_ = 0, shown_ = 0, from_ = 0;
    float elapsed_ = 0;
    bool isMoving_ = false;
    bool wasSet_ = false;
};

}  // namespace engine
