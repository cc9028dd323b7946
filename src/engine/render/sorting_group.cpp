/*
 * Gives a group its place among what is drawn: a layer, kept as an id and set by name, and a
 * depth. SteadyDepth remembers its last answer, so its result depends on earlier calls. Changes of
 * live state are counted in the world's DrawSystem.
 */
#include "engine/render/sorting_group.h"

#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/render/draw_system.h"
#include "engine/render/sorting_layers.h"
#include "engine/scene/world.h"

namespace engine {

std::string SortingGroup::SortingLayerName() const {
    return std::string(sorting_layers::NameOf(layer_));
}
void SortingGroup::SetSortingLayerName(const std::string& name) {
    layer_ = sorting_layers::IdOf(name);
}
float SortingGroup::Depth() const {
    const class Transform* ground = foot.Get();
    return ground ? ground->Position().y * kDepthPerUnit : Transform().Position().z;
}
// With some slack: in a crowd that pushes, two side by side would else change places many times a second.
float SortingGroup::SteadyDepth() {
    constexpr float kSlack = 0.08f * kDepthPerUnit;
    const float depth = Depth();
    // Keeps the old value while it lies within the slack. From 0.0300 at foot y 3.00, y 3.05 gives
    // 0.0305 and leaves it, while y 3.20 gives 0.0320 and pulls it to 0.0312.
    steadyDepth_ = foot ? std::clamp(steadyDepth_, depth - kSlack, depth + kSlack) : depth;
    return steadyDepth_;
}
SortingGroup* SortingGroup::Nearest(const SceneObject* object) {
    // Starts at the object itself and passes over groups that aren't live, so what lies below such
    // a one belongs to the next above.
    for (; object; object = object->Parent())
        if (auto* group = object->TryGet<SortingGroup>(); group && group->IsLive()) return group;
    return nullptr;
}
void SortingGroup::OnLiveChanged(bool isLive) {
    DrawSystem& system = World().Module<DrawSystem>();
    system.holderCount_ += isLive ? 1 : -1;
    ++system.holderChanges_;
}

REGISTER_TYPE(SortingGroup)
    .Property("sortingLayer", &SortingGroup::SortingLayerName, &SortingGroup::SetSortingLayerName)
    .Property("sortingOrder", &SortingGroup::SortingOrder, &SortingGroup::SetSortingOrder)
    .Field("sortsAtRoot", &SortingGroup::sortsAtRoot)
    .Field("foot", &SortingGroup::foot);
MAY_STAY_EMPTY(SortingGroup, "foot");

}  // namespace engine
