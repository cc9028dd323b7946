#pragma once

#include "engine/scene/component.h"

#include <string_view>

namespace engine {

class Label;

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
    // Shows the drawn value × textMultiplier as a whole number, unless a text of its own was set.
    Label* Text() const { return text_.Get(); }
    void SetTextLabel(Ref<Label> label);
    // Until the next fill.
    void SetValueText(std::string_view text);
    float textMultiplier = 100;
    float animationSeconds = 0.25f;
    // What it shows when it starts, unless told not to, or set before.
    float initialFill = 1;
    bool setsInitialFill = true;

    void OnStart() override;
    void OnUpdate() override;

private:
    void Show(float value);

    Ref<SceneObject> fill_;
    Ref<Label> text_;
    bool hasOwnText_ = false;
    float value_ = 0, shown_ = 0, from_ = 0;
    float elapsed_ = 0;
    bool isMoving_ = false;
    bool wasSet_ = false;
};

}  // namespace engine
