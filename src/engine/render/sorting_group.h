#pragma once

#include "engine/scene/component.h"

namespace engine {

// Everything below its object is sorted among itself and drawn as one block, at this layer and order. A group
// within a group is one item of the outer block.
class SortingGroup : public Component {
public:
    std::int32_t SortingLayer() const { return layer_; }
    void SetSortingLayer(std::int32_t id) { layer_ = id; }
    std::string SortingLayerName() const;
    void SetSortingLayerName(const std::string& name);
    std::int32_t SortingOrder() const { return order_; }
    void SetSortingOrder(std::int32_t order) { order_ = order; }
    // Stands in the camera's list even below another group.
    bool sortsAtRoot = false;
    // Where a figure touches the ground: of two with the same order, the one that stands lower on the screen
    // is drawn over the other. None: their depth decides.
    Ref<class Transform> foot;

    // Farther ones are drawn first.
    float Depth() const;

    // The nearest live one at or above the object; null when there is none.
    static SortingGroup* Nearest(const SceneObject* object);

    void OnLiveChanged(bool isLive) override;

private:
    friend class DrawSystem;
    static constexpr float kDepthPerUnit = 0.01f;
    float SteadyDepth();
    // Its block in the list that is being made, and which list that is.
    std::uint32_t block_ = 0;
    std::uint64_t listed_ = 0;
    std::int32_t layer_ = 0, order_ = 0;
    float steadyDepth_ = 0;
};

}  // namespace engine
