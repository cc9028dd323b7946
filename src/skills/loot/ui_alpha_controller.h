#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"

#include <string>
#include <vector>

namespace game {

// Bits that may be combined.
enum class UIComponentType : std::int32_t {
    None = 0,
    Image = 1,
    StyledText = 2,
    RawImage = 4,
    CanvasGroup = 8,
    All = 15
};

// A named group of interface elements that fade together.
struct AlphaRule {
    std::string ruleName;
    std::vector<Ref<SceneObject>> targetObjects;
    UIComponentType componentTypes = UIComponentType::All;
    bool includeChildren = true;
    // Leaves inactive objects and all below them as they are.
    bool ignoreDisabled = false;
    bool operator==(const AlphaRule&) const = default;
};

// Sets the opacity of groups of interface elements; animations and bound operations drive it.
class UIAlphaController : public Component {
public:
    std::vector<AlphaRule> alphaRules;

    float Alpha() const { return _alpha; }
    // For every rule.
    void SetAlpha(float alpha);
    // For one rule; the value is not remembered.
    void SetAlpha(std::int32_t ruleIndex, float alpha);
    void SetAlpha(std::string_view ruleName, float alpha);

private:
    float _alpha = 1;
};

}  // namespace game
