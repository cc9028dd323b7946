/*
 * Sets the opacity of UI components by rules, each naming its target objects, the kinds of
 * component to touch and whether to go down into children. The three SetAlpha forms address all
 * rules, one by index or one by name, and meet in Apply, which walks each target's tree. Only the
 * form for all rules records its value in `_alpha`; a value set for a single rule leaves no trace
 * there.
 */
#include "skills/loot/ui_alpha_controller.h"

#include "core/logging/game_log.h"
#include "engine/base/numbers.h"
#include "engine/registry/register.h"
#include "engine/scene/object.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/graphics/raw_image.h"
#include "engine/ui/text/label.h"

namespace game {
namespace {

// `componentTypes` is a set of bits, so one rule may cover several kinds. An object without the
// component is passed over.
template <class T>
void SetAlphaOf(const SceneObject& object, const AlphaRule& rule, UIComponentType type, float alpha) {
    if ((static_cast<std::int32_t>(rule.componentTypes) & static_cast<std::int32_t>(type)) == 0) return;
    if (T* component = object.TryGet<T>()) component->SetAlpha(alpha);
}

void ApplyBelow(const SceneObject& object, const AlphaRule& rule, float alpha) {
    // An inactive object ends the walk for its whole branch. Without includeChildren,
    // ignoreDisabled has no effect and an inactive target is still set.
    if (rule.includeChildren && rule.ignoreDisabled && !object.IsActive()) return;
    SetAlphaOf<Image>(object, rule, UIComponentType::Image, alpha);
    SetAlphaOf<Label>(object, rule, UIComponentType::StyledText, alpha);
    SetAlphaOf<RawImage>(object, rule, UIComponentType::RawImage, alpha);
    SetAlphaOf<CanvasGroup>(object, rule, UIComponentType::CanvasGroup, alpha);
    for (int i = 0; rule.includeChildren && i < object.ChildCount(); ++i)
        ApplyBelow(object.Child(i), rule, alpha);
}

// Clamps here because the forms by index and by name pass their value on as given; 1.5 becomes 1.
// Empty target references are skipped.
void Apply(const AlphaRule& rule, float alpha) {
    for (const Ref<SceneObject>& target : rule.targetObjects)
        if (target) ApplyBelow(*target, rule, Clamp01(alpha));
}

// This and the next two give each overload a name of its own, so that the registration below can
// refer to it without a cast.
void SetAll(UIAlphaController& controller, float alpha) {
    controller.SetAlpha(alpha);
}

void SetByIndex(UIAlphaController& controller, std::int32_t ruleIndex, float alpha) {
    controller.SetAlpha(ruleIndex, alpha);
}

void SetByName(UIAlphaController& controller, const std::string& ruleName, float alpha) {
    controller.SetAlpha(ruleName, alpha);
}

}  // namespace

REGISTER_ENUM(UIComponentType)
    .Flags()
    .Value("None", UIComponentType::None)
    .Value("Image", UIComponentType::Image)
    .Value("StyledText", UIComponentType::StyledText)
    .Value("RawImage", UIComponentType::RawImage)
    .Value("CanvasGroup", UIComponentType::CanvasGroup)
    .Value("All", UIComponentType::All);

REGISTER_TYPE(AlphaRule)
    .Field("ruleName", &AlphaRule::ruleName)
    .Field("targetObjects", &AlphaRule::targetObjects)
    .Field("componentTypes", &AlphaRule::componentTypes)
    .Field("includeChildren", &AlphaRule::includeChildren)
    .Field("ignoreDisabled", &AlphaRule::ignoreDisabled);

REGISTER_TYPE(UIAlphaController)
    .Field("alphaRules", &UIAlphaController::alphaRules)
    .Property("Alpha", &UIAlphaController::Alpha, &SetAll)
    .Operation("SetAlpha", &SetAll)
    .Operation("SetAlphaByIndex", &SetByIndex)
    .Operation("SetAlphaByName", &SetByName);

// Overrides whatever single rules were set to before.
void UIAlphaController::SetAlpha(float alpha) {
    _alpha = Clamp01(alpha);
    for (const AlphaRule& rule : alphaRules) Apply(rule, _alpha);
}

void UIAlphaController::SetAlpha(std::int32_t ruleIndex, float alpha) {
    // std::ssize is signed, so a negative index is compared correctly and ends in the warning,
    // with nothing changed.
    if (ruleIndex >= 0 && ruleIndex < std::ssize(alphaRules))
        Apply(alphaRules[static_cast<std::size_t>(ruleIndex)], alpha);
    else
        GameLog::LogWarningFormat("[UIAlphaController] 无效的规则索引: {0}", ruleIndex);
}

// The first rule of that name wins; a later one with the same name can be reached only by its
// index or through the form for all rules.
void UIAlphaController::SetAlpha(std::string_view ruleName, float alpha) {
    for (const AlphaRule& rule : alphaRules)
        if (rule.ruleName == ruleName) return Apply(rule, alpha);
    GameLog::LogWarningFormat("[UIAlphaController] 未找到规则: {0}", ruleName);
}

}  // namespace game
