#pragma once

#include "engine/base/color.h"
#include "engine/base/curve.h"
#include "engine/base/gradient.h"
#include "engine/base/quaternion.h"
#include "engine/base/vector.h"
#include "engine/registry/value_type.h"
#include "engine/scene/layers.h"

// How values of each C++ type are read, written, compared and copied.
//
// A folder that brings a new type of value teaches it to the registry beside its header, before its first use
// in a registration:
//
//   template <>
//   struct engine::ValueTrait<Padding> {
//       static constexpr std::string_view kName = "Padding";
//       static bool Read(Padding& value, const JsonValue& json);   // false: wrong type, value untouched
//       static JsonValue Write(const Padding& value);
//   };
//
// Read and Write may take the context as a last argument, to resolve references. The type needs ==. Structs
// whose fields are registered with REGISTER_TYPE, and enumerations registered with REGISTER_ENUM, need no
// trait.
namespace engine {

template <class T>
struct ValueTrait;

template <class T>
concept HasValueTrait = requires {
    ValueTrait<T>::kName;
};

#define ENGINE_DECLARE_VALUE(Type, name, kind)                \
    template <>                                               \
    struct ValueTrait<Type> {                                 \
        static constexpr std::string_view kName = name;       \
        static constexpr ValueKind kKind = ValueKind::kind;   \
        static bool Read(Type& value, const JsonValue& json); \
        static JsonValue Write(const Type& value);            \
    }
// `members`: in records the value is an object of numbers with these names, in content a list.
#define ENGINE_DECLARE_VECTOR(Type, number, members)          \
    template <>                                               \
    struct ValueTrait<Type> {                                 \
        static constexpr std::string_view kName = #Type;      \
        static constexpr std::string_view kMembers = members; \
        using Number = number;                                \
        static bool Read(Type& value, const JsonValue& json); \
        static JsonValue Write(const Type& value);            \
    }
ENGINE_DECLARE_VALUE(bool, "Boolean", Bool);
ENGINE_DECLARE_VALUE(std::int32_t, "Int32", Int32);
ENGINE_DECLARE_VALUE(std::uint32_t, "UInt32", UInt32);
ENGINE_DECLARE_VALUE(std::int64_t, "Int64", Int64);
ENGINE_DECLARE_VALUE(float, "Single", Float);
ENGINE_DECLARE_VALUE(double, "Double", Double);
ENGINE_DECLARE_VALUE(std::string, "String", Text);
// [x, y], [x, y, z]; a rotation also as one number, degrees about z, or as three.
ENGINE_DECLARE_VECTOR(Vector2, float, "xy");
ENGINE_DECLARE_VECTOR(Vector3, float, "xyz");
ENGINE_DECLARE_VECTOR(Vector4, float, "xyzw");
ENGINE_DECLARE_VECTOR(Vector2Int, std::int32_t, "xy");
ENGINE_DECLARE_VECTOR(Quaternion, float, "xyzw");
// "#RRGGBBAA", a plain name, or [r, g, b, a], which may exceed 1.
ENGINE_DECLARE_VECTOR(Color, float, "rgba");
// A list of layer names, or their bits as one number.
ENGINE_DECLARE_VALUE(LayerMask, "LayerMask", Other);
// A list of [time, value] or [time, value, inSlope, outSlope]; an endless slope is "hold".
ENGINE_DECLARE_VALUE(Curve, "Curve", Other);
// {"colors": [[time, colour] …], "alphas": [[time, alpha] …]}
ENGINE_DECLARE_VALUE(Gradient, "Gradient", Other);
#undef ENGINE_DECLARE_VALUE
#undef ENGINE_DECLARE_VECTOR

}  // namespace engine
