#pragma once

#include "engine/base/color.h"
#include "engine/base/format.h"
#include "engine/base/rect.h"
#include "engine/base/vector.h"

#include <concepts>
#include <ostream>

// How a failing test shows our values, which would else be bytes. The test library finds these functions by
// their name, each beside the type that it prints.
namespace engine {

template <class First, class... Others>
void PrintNumbers(std::ostream* out, First first, Others... others) {
    *out << '(' << ToText(first);
    ((*out << ", " << ToText(others)), ...);
    *out << ')';
}

inline void PrintTo(const Vector2& v, std::ostream* out) {
    PrintNumbers(out, v.x, v.y);
}
inline void PrintTo(const Vector3& v, std::ostream* out) {
    PrintNumbers(out, v.x, v.y, v.z);
}
inline void PrintTo(const Vector2Int& v, std::ostream* out) {
    PrintNumbers(out, v.x, v.y);
}
inline void PrintTo(const Color& c, std::ostream* out) {
    PrintNumbers(out, c.r, c.g, c.b, c.a);
}
inline void PrintTo(const Color32& c, std::ostream* out) {
    PrintNumbers(out, c.r, c.g, c.b, c.a);
}
inline void PrintTo(const Rect& r, std::ostream* out) {
    PrintTo(r.Min(), out);
    *out << " to ";
    PrintTo(r.Max(), out);
}
inline void PrintTo(const Bounds& b, std::ostream* out) {
    PrintTo(b.Min(), out);
    *out << " to ";
    PrintTo(b.Max(), out);
}

// Ids and handles have a text of their own.
template <class T>
requires requires(const T& value) {
    { value.ToString() } -> std::convertible_to<std::string_view>;
}
void PrintTo(const T& value, std::ostream* out) {
    *out << value.ToString();
}

}  // namespace engine

namespace game {
using engine::PrintTo;
}
