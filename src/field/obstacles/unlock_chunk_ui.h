#pragma once

#include "core/prelude.h"
#include "core/vocabulary/level_state.h"
#include "engine/base/event.h"
#include "engine/base/vector.h"
#include "engine/scene/component.h"

#include <string>

namespace engine {
class Button;
class Label;
}  // namespace engine

namespace game {

class UnlockChunkManager;

// The prompt of the phase in which chunks are opened: how many are done, and beside it the button that trades
// the rest for coins once the camp has taught that. It sits beside the UnlockChunkManager.
class UnlockChunkUI : public Component {
public:
    // {0} is the number opened, {1} the number required.
    std::string _chunkCountTextFormat = "({0}/{1})";
    Ref<SceneObject> _uiRoot;
    // Its localized text gets the count as its one variable.
    Ref<Label> _chunkCountText;
    // Left open, a button below this object with "Skip" in its name is taken, or else one is made.
    Ref<Button> _skipButton;
    Ref<Label> _skipLabelText, _skipCoinText;
    Vector2 _skipButtonSize{320, 100};
    float _skipButtonPromptSpacing = 36;
    // Left, right, top and bottom, for a button that is made without a template.
    Vector4 _skipButtonTextPadding{78, 10, 12, 18};

    void ShowUI();
    void HideUI();
    void RefreshSkipButton();
    void UpdateChunkCountText(std::int32_t opened, std::int32_t required, bool refreshSkipButton);

    void OnCreate() override;
    void OnEnable() override;
    void OnLateUpdate() override;
    void OnDisable() override { subscriptions_.Clear(); }

private:
    void BindSkipButton();
    void CreateSkipButton();
    SceneObject& BuildPlainSkipButton(SceneObject& parent) const;
    void SetSkipTexts(std::int32_t reward);
    void PlaceSkipButton();
    void Skip();

    Ref<UnlockChunkManager> _chunkManager;
    SubscriptionBag subscriptions_;
};

}  // namespace game
