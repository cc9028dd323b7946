/*
 * Collects which layout roots are out of date and rebuilds them. World events and MarkLayoutOf
 * lead to Mark, which climbs to the outermost group and queues it; RebuildMarked later takes the
 * queue and hands each active root to RebuildNow. That measures from the leaves up and arranges
 * from the root down, first for widths and then for heights, because a height may depend on the
 * width given. SizesOf merges the wishes of the enabled sources on one object into one answer.
 */
#include "engine/ui/layout/layouts.h"

#include "engine/base/event.h"
#include "engine/scene/object.h"
#include "engine/scene/rect_transform.h"
#include "engine/scene/world.h"
#include "engine/ui/layout/layout_group.h"

#include <algorithm>

namespace engine {
namespace {

// Above 0 while groups write their children's rectangles: those changes are the answer, no new question.
int arranging = 0;

// Tied to a scope, so the count falls again when an Arrange throws; stuck above 0 it would silence
// rectResized for good. Counting instead of a flag lets rebuilds nest.
struct ArrangingScope {
    ArrangingScope() { ++arranging; }
    ~ArrangingScope() { --arranging; }
};

bool HasGroup(const SceneObject& object) {
    const auto* group = object.TryGet<LayoutGroup>();
    return group && group->IsEnabled();
}

bool HasController(const SceneObject& object) {
    for (std::size_t i = 0; i < object.ComponentCount(); ++i) {
        Component& component = object.ComponentAt(i);
        if (component.IsEnabled() && ComponentClass::Cast<LayoutController>(&component)) return true;
    }
    return false;
}

// Looks at the children's own switches and not at the root's, so an inactive root can be measured
// too.
void Measure(SceneObject& object, LayoutAxis axis) {
    for (int i = 0; i < object.ChildCount(); ++i)
        if (object.Child(i).IsActiveSelf()) Measure(object.Child(i), axis);
    for (std::size_t i = 0; i < object.ComponentCount(); ++i) {
        Component& component = object.ComponentAt(i);
        if (!component.IsEnabled()) continue;
        if (auto* group = ComponentClass::Cast<LayoutGroup>(&component)) group->CalculateLayoutInput(axis);
    }
}

void Arrange(SceneObject& object, LayoutAxis axis) {
    // Controllers of their own rectangle go first, so that children are placed within its new
    // size.
    for (const bool isSelf : {true, false})
        for (std::size_t i = 0; i < object.ComponentCount(); ++i) {
            Component& component = object.ComponentAt(i);
            if (!component.IsEnabled()) continue;
            auto* controller = ComponentClass::Cast<LayoutController>(&component);
            if (controller && controller->IsSelfController() == isSelf) controller->Arrange(axis);
        }
    for (int i = 0; i < object.ChildCount(); ++i)
        if (object.Child(i).IsActiveSelf()) Arrange(object.Child(i), axis);
}

}  // namespace

Layouts::Layouts(World& world) {
    world.rectFamilyChanged.Add(&receiver_, [this](SceneObject& parent) {
        if (HasController(parent)) Mark(parent);
    });
    world.rectResized.Add(&receiver_, [this](SceneObject& object) {
        if (arranging > 0) return;
        const SceneObject* parent = object.Parent();
        if (HasController(object) || (parent && HasGroup(*parent))) Mark(object);
    });
}

void Layouts::Mark(SceneObject& object) {
    SceneObject* root = HasController(object) ? &object : nullptr;
    // Stops at the first parent without an enabled group, even if there is another group further
    // up.
    for (SceneObject* at = object.Parent(); at && HasGroup(*at); at = at->Parent()) root = at;
    if (!root) return;
    // Rows of one list mark the same root, one after the other.
    const std::size_t recent = marked_.size() > 8 ? marked_.size() - 8 : 0;
    // Compares the last 8 marks at most; an older double ends up beside its twin after the sorting
    // in RebuildMarked and is skipped there.
    for (std::size_t i = recent; i < marked_.size(); ++i)
        if (marked_[i].root == root) return;
    int depth = 0;
    for (const SceneObject* at = root; at; at = at->Parent()) ++depth;
    marked_.push_back({*root, depth});
}

void Layouts::RebuildMarked() {
    std::vector<Due> due;
    // The swaps leave marked_ empty but with the spare storage, so marks made during the rebuild
    // wait for the next call and don't disturb this loop.
    due.swap(spare_);
    due.swap(marked_);
    std::sort(due.begin(), due.end(), [](const Due& a, const Due& b) {
        return a.depth != b.depth ? a.depth < b.depth : a.root < b.root;
    });
    for (std::size_t i = 0; i < due.size(); ++i) {
        SceneObject* root = due[i].root.Get();
        // What is inactive is marked again when it is switched on.
        if (!root || !root->IsActive() || (i > 0 && due[i - 1].root == due[i].root)) continue;
        // One root that throws doesn't keep the rest from being rebuilt.
        try {
            RebuildNow(*root);
        } catch (...) {
            LogListenerFailure(std::current_exception());
        }
    }
    due.clear();
    spare_.swap(due);
}

void Layouts::RebuildNow(SceneObject& root) {
    const ArrangingScope scope;
    for (const LayoutAxis axis : {LayoutAxis::Horizontal, LayoutAxis::Vertical}) {
        Measure(root, axis);
        Arrange(root, axis);
    }
}

// ---- what an object asks for

LayoutSizes Layouts::SizesOf(const SceneObject& object, LayoutAxis axis) {
    // Of each value the one of the highest priority that has a say.
    LayoutSizes best;
    int priorities[3] = {INT32_MIN, INT32_MIN, INT32_MIN};
    // A negative value is no say. Preferred sizes of 80 at priority 0 and 50 at priority 1 give
    // 50; at equal priorities they would give 80.
    const auto take = [](float& kept, int& keptPriority, float value, int priority) {
        if (value < 0 || priority < keptPriority) return;
        kept = priority > keptPriority ? value : std::max(kept, value);
        keptPriority = priority;
    };
    for (std::size_t i = 0; i < object.ComponentCount(); ++i) {
        Component& component = object.ComponentAt(i);
        if (!component.IsEnabled()) continue;
        auto* source = ComponentClass::Cast<LayoutSource>(&component);
        if (!source) continue;
        const int priority = source->LayoutPriority();
        const LayoutSizes sizes = source->Measure(axis);
        take(best.min, priorities[0], sizes.min, priority);
        take(best.preferred, priorities[1], sizes.preferred, priority);
        take(best.flexible, priorities[2], sizes.flexible, priority);
    }
    best.min = std::max(best.min, 0.0f);
    // A preferred 30 with a minimum of 50 becomes 50.
    best.preferred = std::max(best.min, best.preferred);
    best.flexible = std::max(best.flexible, 0.0f);
    return best;
}

void MarkLayoutOf(SceneObject& object) {
    if (World* world = object.TryWorld()) world->Module<Layouts>().Mark(object);
}

}  // namespace engine
