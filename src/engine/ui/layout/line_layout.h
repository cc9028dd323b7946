#pragma once

#include "engine/ui/layout/layout_group.h"

namespace engine {

// One row or one column of children.
//
// Along the line children get their minimum sizes, then all grow in step towards the preferred ones, then
// share the rest by flexible weight.
class LineLayout : public LayoutGroup {
public:
    float Spacing() const { return spacing_; }
    void SetSpacing(float spacing);
    // The last child comes first.
    bool IsReversed() const { return isReversed_; }
    void SetReversed(bool isReversed);

    // On: the group sets the child's size. Off: the child keeps it.
    bool ControlsWidth() const { return axes_[0].controls; }
    bool ControlsHeight() const { return axes_[1].controls; }
    void SetControlsWidth(bool on) { Set(axes_[0].controls, on); }
    void SetControlsHeight(bool on) { Set(axes_[1].controls, on); }
    // Children count as flexible; where the group doesn't control sizes, this only spreads their places.
    bool ExpandsWidth() const { return axes_[0].expands; }
    bool ExpandsHeight() const { return axes_[1].expands; }
    void SetExpandsWidth(bool on) { Set(axes_[0].expands, on); }
    void SetExpandsHeight(bool on) { Set(axes_[1].expands, on); }
    // A child scaled to a half takes half the room.
    bool UsesScaleX() const { return axes_[0].usesScale; }
    bool UsesScaleY() const { return axes_[1].usesScale; }
    void SetUsesScaleX(bool on) { Set(axes_[0].usesScale, on); }
    void SetUsesScaleY(bool on) { Set(axes_[1].usesScale, on); }

    void CalculateLayoutInput(LayoutAxis axis) override;
    void Arrange(LayoutAxis axis) override;

protected:
    explicit LineLayout(LayoutAxis line) : line_(line) {}

private:
    struct AxisSettings {
        bool controls = false, expands = true, usesScale = false;
    };
    struct Wish;
    void Set(bool& field, bool value);
    Wish WishOf(RectTransform& child, LayoutAxis axis) const;
    void ArrangeAcross(LayoutAxis axis);
    void ArrangeAlong(LayoutAxis axis);

    LayoutAxis line_;
    float spacing_ = 0;
    bool isReversed_ = false;
    AxisSettings axes_[2];
};

class HorizontalLayout : public LineLayout {
public:
    HorizontalLayout() : LineLayout(LayoutAxis::Horizontal) {}
};
class VerticalLayout : public LineLayout {
public:
    VerticalLayout() : LineLayout(LayoutAxis::Vertical) {}
};

}  // namespace engine
