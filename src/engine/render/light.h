#pragma once

#include "engine/base/color.h"
#include "engine/base/vector.h"
#include "engine/scene/component.h"

#include <vector>

namespace engine {

enum class LightKind : std::uint8_t {
    // Everywhere.
    Global,
    // Around its object, fading from the inner to the outer radius.
    Point,
};

// Colours the sprites of the world, not the interface. A scene without lights shows all in full colour.
class Light : public Component {
public:
    LightKind kind = LightKind::Point;
    Color color;
    float intensity = 1;
    float innerRadius = 0, outerRadius = 1;

    void OnLiveChanged(bool isLive) override;
};

// The live lights of a world.
class Lights {
public:
    explicit Lights(World&) {}
    bool IsEmpty() const { return live_.empty(); }
    // What falls on a place; white without lights, and from there on up where only point lights are.
    Color At(Vector2 place) const;

private:
    friend class Light;
    std::vector<const Light*> live_;
};

}  // namespace engine
