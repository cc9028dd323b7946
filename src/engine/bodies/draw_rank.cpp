/*
 * Works out which of two objects is drawn in front. DrawRank::Of finds the component that stands
 * for an object, records its sorting values as a step, adds a step for each sorting group found
 * around it, and turns the steps round so that the outermost comes first. Compare walks two such
 * lists together and lets the first step with different ids decide.
 */
#include "engine/bodies/draw_rank.h"

#include "engine/render/renderer.h"
#include "engine/render/sorting_group.h"
#include "engine/render/sorting_layers.h"
#include "engine/scene/object.h"

#include <algorithm>

namespace engine {
namespace {

Component* DrawnOn(const SceneObject& object) {
    if (auto* group = object.TryGet<SortingGroup>(); group && group->IsLive()) return group;
    return object.TryGet<Renderer>();
}

Component* DrawnBelow(const SceneObject& object) {
    if (Component* found = DrawnOn(object)) return found;
    for (int i = 0; i < object.ChildCount(); ++i)
        if (object.Child(i).IsActiveSelf())
            if (Component* found = DrawnBelow(object.Child(i))) return found;
    return nullptr;
}

// Looks at and below the object first, then at and below each ancestor, so an object that draws
// nothing takes the rank of something drawn near it in the tree.
Component* DrawnFor(const SceneObject& object) {
    for (const SceneObject* at = &object; at; at = at->Parent())
        if (Component* found = DrawnBelow(*at)) return found;
    return nullptr;
}

}  // namespace

DrawRank DrawRank::Of(const SceneObject& object) {
    DrawRank rank;
    const auto add = [&rank](float depth, std::int32_t layer, std::int32_t order, std::int32_t id) {
        rank.steps_[static_cast<std::size_t>(rank.count_++)] = {layer, sorting_layers::RankOf(layer), order,
                                                                depth, id};
    };
    const auto addGroup = [&add](const SortingGroup& group) {
        add(group.Depth(), group.SortingLayer(), group.SortingOrder(), group.InstanceId());
    };
    Component* drawn = DrawnFor(object);
    const SceneObject* around = nullptr;
    if (auto* group = dynamic_cast<SortingGroup*>(drawn)) {
        addGroup(*group);
        around = group->sortsAtRoot ? nullptr : group->Object().Parent();
    } else if (auto* renderer = dynamic_cast<Renderer*>(drawn)) {
        add(renderer->Transform().Position().z, renderer->SortingLayer(), renderer->SortingOrder(),
            renderer->InstanceId());
        around = &renderer->Object();
    } else {
        add(object.Transform().Position().z, 0, 0, object.InstanceId());
    }
    // Steps are added from the inside out, so when kMostSteps is reached, it is the outermost
    // groups that are left out.
    while (rank.count_ < kMostSteps) {
        const SortingGroup* group = SortingGroup::Nearest(around);
        if (!group) break;
        addGroup(*group);
        around = group->sortsAtRoot ? nullptr : group->Object().Parent();
    }
    std::reverse(rank.steps_.begin(), rank.steps_.begin() + rank.count_);
    return rank;
}

int DrawRank::Compare(const DrawRank& other) const {
    for (int i = 0; i < std::min(count_, other.count_); ++i) {
        const Step &a = steps_[static_cast<std::size_t>(i)], &b = other.steps_[static_cast<std::size_t>(i)];
        // The same id means a step that both share, which says nothing about their order within
        // it. Below one shared group, equal layers with orders 2 and 1 give 1: this one is in
        // front.
        if (a.id == b.id) continue;
        if (a.layerRank != b.layerRank) return a.layerRank > b.layerRank ? 1 : -1;
        if (a.order != b.order) return a.order > b.order ? 1 : -1;
        // Cameras look along +z.
        if (a.z != b.z) return a.z < b.z ? 1 : -1;
        return a.id > b.id ? 1 : -1;
    }
    return 0;
}

}  // namespace engine
