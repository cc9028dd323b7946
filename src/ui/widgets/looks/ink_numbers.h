#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"

#include <string>

namespace game {

// For a text on a cream plate: the numbers that it marks in red stand out by their weight too, and in a red
// as dark as the guides'. Pure red is paler than the words around it, and many eyes see it as a faint yellow.
class InkNumbers : public Component {
public:
    static std::string Ink(const std::string& text);

    void OnCreate() override;
};

}  // namespace game
