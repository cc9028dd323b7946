/*
 * Works out how many screen pixels one canvas unit takes: a fixed factor, the screen's size
 * against a reference, or its dots per inch against a physical unit. Changed settings reach a live
 * canvas at once, by fitting it again.
 */
#include "engine/ui/canvas/canvas_scaler.h"

#include "engine/base/numbers.h"
#include "engine/scene/world.h"
#include "engine/ui/canvas/canvas.h"
#include "engine/window/screen.h"

#include <cmath>

namespace engine {
namespace {

// How many of each unit an inch has.
float UnitsPerInch(PhysicalUnit unit) {
    switch (unit) {
        case PhysicalUnit::Centimeters: return 2.54f;
        case PhysicalUnit::Millimeters: return 25.4f;
        case PhysicalUnit::Inches: return 1;
        case PhysicalUnit::Points: return 72;
        case PhysicalUnit::Picas: return 6;
    }
    return 1;
}

}  // namespace

void CanvasScaler::SetValues(const Settings& settings) {
    if (settings == settings_) return;
    settings_ = settings;
    if (auto* canvas = TryGet<Canvas>(); canvas && canvas->IsLive()) canvas->Fit();
}

float CanvasScaler::FactorFor(Vector2 screen) const {
    float factor = settings_.scaleFactor;
    if (settings_.mode == ScaleMode::ScaleWithScreen) {
        const Vector2 reference = settings_.referenceResolution;
        // A screen of 1024 by 768 against 1920 by 1080 gives 0.533 and 0.711; mixed half and half
        // by their logarithms that is 0.616.
        const float width = screen.x / reference.x, height = screen.y / reference.y;
        switch (settings_.screenMatch) {
            case ScreenMatch::MatchWidthOrHeight:
                // Halfway between half and double size is the true size.
                factor = std::exp2(Lerp(std::log2(width), std::log2(height), settings_.match));
                break;
            case ScreenMatch::Expand: factor = std::fmin(width, height); break;
            case ScreenMatch::Shrink: factor = std::fmax(width, height); break;
        }
    } else if (settings_.mode == ScaleMode::ConstantPhysicalSize) {
        const class World* world = Object().TryWorld();
        const Screen* device = world ? world->TryModule<Screen>() : nullptr;
        const float dpi = device ? device->DotsPerInch() : 0;
        // At 96 dots per inch, points give 96 / 72 = 1.33 pixels per unit.
        factor = (dpi > 0 ? dpi : settings_.fallbackScreenDpi) / UnitsPerInch(settings_.physicalUnit);
    }
    // Infinity or NaN, as from a reference side of 0, and factors near zero or below become 1.
    return std::isfinite(factor) && factor > 0.0001f ? factor : 1;
}

}  // namespace engine
