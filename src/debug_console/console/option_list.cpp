/*
 * Keeps a dropdown's ids and labels in two parallel vectors, and brings a stray position back into
 * range when it is read.
 */
#include "debug_console/console/option_list.h"

#include <algorithm>

namespace game::console {

int ClampIndex(int index, std::size_t count) {
    // std::clamp needs low <= high, which an empty list would break with 0 and -1. With 3 entries,
    // 7 becomes 2 and -4 becomes 0.
    return count == 0 ? 0 : std::clamp(index, 0, static_cast<int>(count) - 1);
}

void OptionList::Clear() {
    ids.clear();
    labels.clear();
}

void OptionList::Add(std::string id, std::string label) {
    ids.push_back(std::move(id));
    labels.push_back(std::move(label));
}

int OptionList::PositionOf(std::string_view id) const {
    const auto found = std::ranges::find(ids, id);
    return found == ids.end() ? -1 : static_cast<int>(found - ids.begin());
}

std::string OptionList::IdAt(int position) const {
    return IsEmpty() ? "" : ids[static_cast<std::size_t>(ClampIndex(position, ids.size()))];
}

std::string OptionList::Take(int position) {
    Select(position);
    return SelectedId();
}

std::string OptionList::SelectedLabel() const {
    return IsEmpty() ? "" : labels[static_cast<std::size_t>(ClampIndex(index, labels.size()))];
}

}  // namespace game::console
