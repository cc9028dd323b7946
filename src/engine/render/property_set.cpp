/*
 * Gives names numbers that hold for the whole process, and stores a set's values in a vector
 * sorted by those numbers. Setting, removing and reading all find their place by binary search, so
 * the order must survive each change. It also makes two sets with the same values equal, whatever
 * order they were filled in. The typed getters go through TryGet and then the As functions, which
 * turn a missing value or another kind into a neutral one.
 */
#include "engine/render/property_set.h"

#include "engine/base/numbers.h"

#include <deque>
#include <unordered_map>

namespace engine {
namespace {

struct Names {
    std::unordered_map<std::string_view, PropertyId> ids;
    // Never moves its elements, so that views of them stay good.
    std::deque<std::string> texts;
};
Names& AllNames() {
    static Names names;
    return names;
}

bool IsBefore(const PropertySet::Entry& entry, PropertyId id) {
    return entry.id < id;
}

}  // namespace

PropertyId PropertyIdOf(std::string_view name) {
    Names& names = AllNames();
    if (const auto found = names.ids.find(name); found != names.ids.end()) return found->second;
    names.texts.emplace_back(name);
    // Taken after the text is appended, so the first name gets 1 and its text lies at index 0. The
    // number 0 is never given out, and PropertyName answers it with an empty view.
    const auto id = static_cast<PropertyId>(names.texts.size());
    // The key has to view the stored copy, because the caller's text may be gone after this call.
    names.ids.emplace(names.texts.back(), id);
    return id;
}

std::string_view PropertyName(PropertyId id) {
    const Names& names = AllNames();
    const auto index = static_cast<std::size_t>(id);
    return index >= 1 && index <= names.texts.size() ? std::string_view(names.texts[index - 1])
                                                     : std::string_view();
}

void PropertySet::Remove(PropertyId id) {
    const auto at = std::lower_bound(entries_.begin(), entries_.end(), id, IsBefore);
    if (at != entries_.end() && at->id == id) entries_.erase(at);
}

// Replaces the value in place or inserts it where the search ended: with ids 2 and 7 present, 5
// goes between them. An id therefore occurs at most once.
void PropertySet::Set(PropertyId id, PropertyValue value) {
    const auto at = std::lower_bound(entries_.begin(), entries_.end(), id, IsBefore);
    if (at != entries_.end() && at->id == id)
        at->value = std::move(value);
    else
        entries_.insert(at, {id, std::move(value)});
}

void PropertySet::SetFloats(PropertyId id, std::span<const float> values) {
    Set(id, std::vector<float>(values.begin(), values.end()));
}
void PropertySet::SetVectors(PropertyId id, std::span<const Vector4> values) {
    Set(id, std::vector<Vector4>(values.begin(), values.end()));
}

// The pointer leads into the vector, so it holds only until an entry is added or removed.
const PropertyValue* PropertySet::TryGet(PropertyId id) const {
    const auto at = std::lower_bound(entries_.begin(), entries_.end(), id, IsBefore);
    return at != entries_.end() && at->id == id ? &at->value : nullptr;
}

float PropertySet::GetFloat(PropertyId id) const {
    const PropertyValue* value = TryGet(id);
    return value ? AsFloat(*value) : 0;
}
std::int32_t PropertySet::GetInt(PropertyId id) const {
    const PropertyValue* value = TryGet(id);
    return value ? AsInt(*value) : 0;
}
Vector4 PropertySet::GetVector(PropertyId id) const {
    const PropertyValue* value = TryGet(id);
    return value ? AsVector(*value) : Vector4{};
}
// Goes through the vector form, so a value stored as a Vector4 reads as a colour too, with x, y,
// z, w as r, g, b, a.
Color PropertySet::GetColor(PropertyId id) const {
    const Vector4 v = GetVector(id);
    return {v.x, v.y, v.z, v.w};
}
Texture* PropertySet::GetTexture(PropertyId id) const {
    const PropertyValue* value = TryGet(id);
    return value ? AsTexture(*value) : nullptr;
}

float AsFloat(const PropertyValue& value) {
    if (const auto* number = std::get_if<float>(&value)) return *number;
    // Whole numbers beyond 16777216 may be rounded here: 16777217 reads as 16777216.
    if (const auto* number = std::get_if<std::int32_t>(&value)) return static_cast<float>(*number);
    return 0;
}
std::int32_t AsInt(const PropertyValue& value) {
    if (const auto* number = std::get_if<std::int32_t>(&value)) return *number;
    if (const auto* number = std::get_if<float>(&value)) return ToInt32(static_cast<double>(*number));
    return 0;
}
Vector4 AsVector(const PropertyValue& value) {
    if (const auto* vector = std::get_if<Vector4>(&value)) return *vector;
    if (const auto* color = std::get_if<Color>(&value)) return {color->r, color->g, color->b, color->a};
    return {};
}
Texture* AsTexture(const PropertyValue& value) {
    const auto* texture = std::get_if<Ref<Texture>>(&value);
    return texture ? texture->Get() : nullptr;
}

}  // namespace engine
