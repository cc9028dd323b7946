#pragma once

#include "engine/scene/component.h"
#include "engine/ui/layout/layout_source.h"

#include <vector>

namespace engine {

class RectTransform;

// Places and sizes its own object's children, or its own rectangle, during a layout.
class LayoutController {
public:
    virtual void Arrange(LayoutAxis axis) = 0;
    // Those that size their own rectangle come before those that place children.
    virtual bool IsSelfController() const { return false; }

protected:
    ~LayoutController() = default;
};

struct LayoutPadding {
    float left = 0, right = 0, top = 0, bottom = 0;
    bool operator==(const LayoutPadding&) const = default;
    float Along(LayoutAxis axis) const {
        return axis == LayoutAxis::Horizontal ? left + right : top + bottom;
    }
    float Before(LayoutAxis axis) const { return axis == LayoutAxis::Horizontal ? left : top; }
};

enum class LayoutAlignment {
    UpperLeft,
    UpperCenter,
    UpperRight,
    MiddleLeft,
    MiddleCenter,
    MiddleRight,
    LowerLeft,
    LowerCenter,
    LowerRight,
};

// Base of everything that lays out children. A layout first asks all groups for their sizes, from the leaves
// up, then lets them place their children, from the root down: widths first, then heights.
class LayoutGroup : public Component, public LayoutSource, public LayoutController {
public:
    const LayoutPadding& Padding() const { return padding_; }
    void SetPadding(const LayoutPadding& padding);
    LayoutAlignment ChildAlignment() const { return alignment_; }
    void SetChildAlignment(LayoutAlignment alignment);

    // Reads the children's sizes for an axis into SetTotal; called before Measure and Arrange.
    virtual void CalculateLayoutInput(LayoutAxis axis) = 0;
    LayoutSizes Measure(LayoutAxis axis) override { return totals_[static_cast<int>(axis)]; }

    // The children that take part, as of the last CalculateLayoutInput(Horizontal).
    const std::vector<RectTransform*>& Members() const { return members_; }

    void OnAttached() override;
    void OnLiveChanged(bool isLive) override;

protected:
    LayoutGroup() = default;
    void CollectMembers();
    void SetTotal(LayoutAxis axis, const LayoutSizes& sizes) { totals_[static_cast<int>(axis)] = sizes; }
    // 0 left or top, 0.5 middle, 1 right or bottom.
    float AlignmentShare(LayoutAxis axis) const;
    // Where the first child begins, when all of them need `needed` without padding.
    float StartOffset(LayoutAxis axis, float needed) const;
    // Counted from the left or the top. Without a size the child keeps its own.
    void PlaceChild(RectTransform& child, LayoutAxis axis, float position, const float* size,
                    float scale = 1) const;
    // After a changed setting.
    void MarkLayout();

    LayoutPadding padding_;
    LayoutAlignment alignment_ = LayoutAlignment::UpperLeft;

private:
    std::vector<RectTransform*> members_;
    LayoutSizes totals_[2];
};

}  // namespace engine
