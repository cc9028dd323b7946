#pragma once

#include "core/prelude.h"
#include "engine/base/color.h"
#include "engine/base/ref.h"
#include "engine/base/vector.h"

#include <string_view>

namespace engine {
class Component;
class Label;
class SceneObject;
struct PointerEvent;
}  // namespace engine

namespace game {

// How a button looks under the pointer: its label lights up and grows, and its picture may grow too.
class HoverHighlight {
public:
    struct Look {
        Color labelColor;
        float labelScale = 1, visualScale = 1;
    };

    // Remembers the normal look. The picture is the child "Visual", or else the button's own graphic.
    void Attach(const SceneObject& element, Label* label);
    void Set(bool isHighlighted, const Look& look);

    // A child of the element, or of the part "Motion" that an entrance moves. Null when it has none.
    static SceneObject* FindPart(const SceneObject& element, std::string_view name);
    // Otherwise the pointer would leave the element each time it came onto one of its parts. An element
    // without a graphic of its own is found only by its parts, and keeps them.
    static void LetOnlyElementTakePointer(const SceneObject& element);
    // A finger that was lifted is nowhere, and a window that has opened over the element takes the mouse away
    // from it: no other exit would come.
    static bool IsPointerStillInside(const Component& element, const PointerEvent* event);

private:
    Ref<Label> label_;
    Ref<SceneObject> visual_;
    Color normalColor_;
    Vector3 normalScale_, normalVisualScale_;
    bool isHighlighted_ = false;
};

}  // namespace game
