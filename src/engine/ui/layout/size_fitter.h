/*
 * Declares a layout controller that sizes the object it sits on, with a mode of its own for width
 * and for height. Both start out unconstrained, so a new fitter changes nothing until a mode is
 * set.
 */
#pragma once

#include "engine/scene/component.h"
#include "engine/ui/layout/layout_group.h"

namespace engine {

enum class FitMode { Unconstrained, MinSize, PreferredSize };

// Gives its own rectangle the size that its contents ask for.
class SizeFitter : public Component, public LayoutController {
public:
    FitMode HorizontalFit() const { return fits_[0]; }
    FitMode VerticalFit() const { return fits_[1]; }
    void SetHorizontalFit(FitMode mode) { Set(fits_[0], mode); }
    void SetVerticalFit(FitMode mode) { Set(fits_[1], mode); }

    void Arrange(LayoutAxis axis) override;
    bool IsSelfController() const override { return true; }
    void OnAttached() override;
    void OnLiveChanged(bool isLive) override;

private:
    void Set(FitMode& field, FitMode mode);

    // Indexed by LayoutAxis: horizontal is 0, vertical is 1.
    FitMode fits_[2] = {FitMode::Unconstrained, FitMode::Unconstrained};
};

}  // namespace engine
