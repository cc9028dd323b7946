#pragma once

#include "core/prelude.h"
#include "engine/base/color.h"
#include "engine/base/ref.h"
#include "engine/base/vector.h"

#include <algorithm>

namespace game {

// Small helpers for colours, vectors, indices and lists.
class ExpandedClass {
public:
    static constexpr Color OverrideAlphaColor(const Color& color, float alpha) {
        return color.WithAlpha(alpha);
    }
    static constexpr Vector3 OverrideZ(Vector3 vector, float z) { return {vector.x, vector.y, z}; }
    static constexpr bool IsValidIndexFor(int index, int length) { return index >= 0 && index < length; }

    // From one range to another, also beyond their ends. An empty range is an argument error.
    static float RemapTo(float value, float from1, float to1, float from2, float to2) {
        if (from1 == to1) ThrowArgument("from1 和 to1 不能相等", "from1");
        if (from2 == to2) ThrowArgument("from2 和 to2 不能相等", "from2");
        return (value - from1) / (to1 - from1) * (to2 - from2) + from2;
    }

    template <class List, class Item>
    static void AddUnique(List& list, Item&& item) {
        if (std::ranges::find(list, item) == list.end()) list.push_back(std::forward<Item>(item));
    }
    // The first equal element.
    template <class List, class Item>
    static void RemoveIfHave(List& list, const Item& item) {
        if (const auto found = std::ranges::find(list, item); found != list.end()) list.erase(found);
    }
    // Takes out what is null or destroyed, and keeps the order of the rest.
    template <class T>
    static std::vector<Ref<T>>& CleanList(std::vector<Ref<T>>& list) {
        std::erase_if(list, [](const Ref<T>& entry) { return !entry; });
        return list;
    }
};

}  // namespace game
