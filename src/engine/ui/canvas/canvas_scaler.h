#pragma once

#include "engine/base/vector.h"
#include "engine/scene/component.h"

namespace engine {

enum class ScaleMode { ConstantPixelSize, ScaleWithScreen, ConstantPhysicalSize };
enum class ScreenMatch {
    // Between both ratios, by `match`: 0 width, 1 height.
    MatchWidthOrHeight,
    // The smaller ratio: all of the reference is visible.
    Expand,
    // The larger ratio: the reference covers the screen.
    Shrink,
};
enum class PhysicalUnit { Centimeters, Millimeters, Inches, Points, Picas };

// Sizes a root canvas for the screen, so that one layout fits all of them. While disabled, the last factor
// stays.
class CanvasScaler : public Component {
public:
    // All that can be set, to be copied whole from one scaler to another.
    struct Settings {
        ScaleMode mode = ScaleMode::ConstantPixelSize;
        float referencePixelsPerUnit = 100;
        float scaleFactor = 1;
        Vector2 referenceResolution{1920, 1080};
        ScreenMatch screenMatch = ScreenMatch::MatchWidthOrHeight;
        float match = 0;
        PhysicalUnit physicalUnit = PhysicalUnit::Points;
        float fallbackScreenDpi = 96;
        float defaultSpriteDpi = 96;
        float dynamicPixelsPerUnit = 1;
        bool operator==(const Settings&) const = default;
    };
    const Settings& Values() const { return settings_; }
    void SetValues(const Settings& settings);

    // Screen pixels for one canvas unit on a screen of this size.
    float FactorFor(Vector2 screenSize) const;

private:
    Settings settings_;
};

}  // namespace engine
