#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace game::console {

// 0 for an empty list.
int ClampIndex(int index, std::size_t count);

// What a dropdown offers, and which of it is chosen. Widgets and web commands write `index` as they like.
struct OptionList {
    std::vector<std::string> ids, labels;
    int index = 0;

    bool IsEmpty() const { return ids.empty(); }
    bool Holds(int position) const { return position >= 0 && position < std::ssize(ids); }
    // The selection stays; clamp it when the list is whole again.
    void Clear();
    void Add(std::string id, std::string label);

    void Select(int position) { index = ClampIndex(position, ids.size()); }
    void Clamp() { Select(index); }
    // −1 when it isn't there.
    int PositionOf(std::string_view id) const;
    // These take the nearest entry for a position outside the list, and are empty when there is none.
    std::string IdAt(int position) const;
    std::string SelectedId() const { return IdAt(index); }
    std::string SelectedLabel() const;
    // Selects, and answers the id.
    std::string Take(int position);
};

}  // namespace game::console
