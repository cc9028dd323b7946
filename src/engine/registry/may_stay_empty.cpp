/*
 * Keeps one program-wide list of class and field pairs, which AllowEmpty extends and MayStayEmpty
 * searches.
 */
#include "engine/registry/may_stay_empty.h"

#include "engine/scene/component.h"

#include <algorithm>

namespace engine {
namespace {

struct Allowed {
    const TypeInfo* type;
    std::string_view field;
};

// Filled while statics are made.
std::vector<Allowed>& AllAllowed() {
    // Made on first use, so registrations in other files can run in any order.
    static std::vector<Allowed> allowed;
    return allowed;
}

}  // namespace

bool MayStayEmpty(const TypeInfo& type, std::string_view field) {
    return std::ranges::any_of(AllAllowed(),
                               [&](const Allowed& one) { return one.field == field && type.IsA(*one.type); });
}

bool detail::AllowEmpty(const TypeInfo& type, std::initializer_list<std::string_view> fields) {
    // Only the view is stored: its text must outlive the list, as literals do.
    for (const std::string_view field : fields) AllAllowed().push_back({&type, field});
    return true;
}

}  // namespace engine
