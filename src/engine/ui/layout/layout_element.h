/*
 * Keeps a minimum, preferred and flexible size for each axis and hands them out unchanged through
 * Measure. The size setters share Set, which marks the layout on a change. IgnoresLayout has no
 * part in Measure; a group reads it when it collects its children.
 */
#pragma once

#include "engine/scene/component.h"
#include "engine/ui/layout/layout_source.h"

namespace engine {

// Sizes set by hand. They beat what texts and images on the same object say; −1 = no say.
class LayoutElement : public Component, public LayoutSource {
public:
    float MinWidth() const { return sizes_[0].min; }
    float MinHeight() const { return sizes_[1].min; }
    float PreferredWidth() const { return sizes_[0].preferred; }
    float PreferredHeight() const { return sizes_[1].preferred; }
    float FlexibleWidth() const { return sizes_[0].flexible; }
    float FlexibleHeight() const { return sizes_[1].flexible; }
    void SetMinWidth(float value) { Set(sizes_[0].min, value); }
    void SetMinHeight(float value) { Set(sizes_[1].min, value); }
    void SetPreferredWidth(float value) { Set(sizes_[0].preferred, value); }
    void SetPreferredHeight(float value) { Set(sizes_[1].preferred, value); }
    void SetFlexibleWidth(float value) { Set(sizes_[0].flexible, value); }
    void SetFlexibleHeight(float value) { Set(sizes_[1].flexible, value); }

    // Groups above act as if this object weren't there.
    bool IgnoresLayout() const { return ignoresLayout_; }
    void SetIgnoresLayout(bool ignores);
    int LayoutPriority() const override { return priority_; }
    void SetLayoutPriority(int priority);

    LayoutSizes Measure(LayoutAxis axis) override { return sizes_[static_cast<int>(axis)]; }
    void OnAttached() override;
    void OnLiveChanged(bool isLive) override;

private:
    void Set(float& field, float value);

    // Indexed by LayoutAxis: 0 holds widths, 1 heights. They begin at −1, so a fresh element has
    // no say.
    LayoutSizes sizes_[2];
    bool ignoresLayout_ = false;
    // Above the 0 that LayoutSource gives by default, so these values win.
    int priority_ = 1;
};

}  // namespace engine
