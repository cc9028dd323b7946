#pragma once

namespace engine {

enum class LayoutAxis { Horizontal = 0, Vertical = 1 };

// What somebody would like to measure along one axis; −1 = no say.
struct LayoutSizes {
    float min = -1;
    float preferred = -1;
    float flexible = -1;
};

// Components that know how large their object should be: texts, images, groups, layout elements. Of several
// on one object the highest priority wins, value by value; among equals the largest value.
class LayoutSource {
public:
    // Widths of the whole tree are set before heights are asked for.
    virtual LayoutSizes Measure(LayoutAxis axis) = 0;
    virtual int LayoutPriority() const { return 0; }

protected:
    ~LayoutSource() = default;
};

}  // namespace engine
