/*
 * Converts numbers, texts, vectors, colors, layer masks, curves and gradients to and from JSON.
 * Reading accepts several shapes for one type, such as a list or an object with named members,
 * while writing mostly sticks to one shape that Read takes back. The small helpers check shape and
 * range and are shared by the larger types. Each public Read collects its input in locals and
 * assigns at the end, so a false result leaves the caller's value as it was.
 */
#include "engine/registry/values.h"

namespace engine {
namespace {

// Takes a list of exactly `count` numbers and leaves the elements after them alone. The size is
// checked before anything is written, so callers can try one length after another on the same
// array without mixing them.
template <std::size_t N>
bool ReadFloats(const JsonValue& json, std::array<float, N>& values, std::size_t count = N) {
    if (!json.IsArray() || json.Items().size() != count) return false;
    for (std::size_t i = 0; i < count; ++i)
        if (!ValueTrait<float>::Read(values[i], json.Items()[i])) return false;
    return true;
}

// Members that records from other programs use: {"x": 1, "y": 2}. Missing ones keep their value.
template <std::size_t N>
bool ReadNamedFloats(const JsonValue& json, std::array<float, N>& values, std::string_view names) {
    if (!json.IsObject()) return false;
    // Letter i of `names` belongs to element i, so "xyz" needs N = 3. Members with other names are
    // ignored, and an empty object succeeds without changing anything.
    for (std::size_t i = 0; i < N; ++i)
        if (const JsonValue* member = json.Find(names.substr(i, 1)))
            if (!ValueTrait<float>::Read(values[i], *member)) return false;
    return true;
}

template <class Int>
bool ReadInteger(Int& value, const JsonValue& json) {
    std::int64_t number = 0;
    // The digits are parsed as a 64-bit integer without a detour through a floating-point number,
    // which couldn't hold every integer above 2^53.
    if (!json.IsInteger() || !TryParseInt64(json.Digits(), number)) return false;
    // Casting back and comparing catches numbers outside Int's range: −1 read as a 32-bit unsigned
    // number becomes 4294967295, which differs from −1, so the read fails.
    if (static_cast<std::int64_t>(static_cast<Int>(number)) != number) return false;
    value = static_cast<Int>(number);
    return true;
}

}  // namespace

bool ValueTrait<bool>::Read(bool& value, const JsonValue& json) {
    // There is no conversion from numbers: 0 and 1 are refused.
    if (!json.IsBool()) return false;
    value = json.AsBool();
    return true;
}
JsonValue ValueTrait<bool>::Write(const bool& value) {
    return value;
}

bool ValueTrait<std::int32_t>::Read(std::int32_t& value, const JsonValue& json) {
    return ReadInteger(value, json);
}
JsonValue ValueTrait<std::int32_t>::Write(const std::int32_t& value) {
    return value;
}

bool ValueTrait<std::uint32_t>::Read(std::uint32_t& value, const JsonValue& json) {
    return ReadInteger(value, json);
}
JsonValue ValueTrait<std::uint32_t>::Write(const std::uint32_t& value) {
    return value;
}

bool ValueTrait<std::int64_t>::Read(std::int64_t& value, const JsonValue& json) {
    return ReadInteger(value, json);
}
JsonValue ValueTrait<std::int64_t>::Write(const std::int64_t& value) {
    return value;
}

bool ValueTrait<float>::Read(float& value, const JsonValue& json) {
    float number = 0;
    // A number that parses to infinity is refused here, so everything built on this trait gets
    // finite values. Curve slopes have their own way to express infinity.
    if (!json.IsNumber() || !TryParseFloat(json.Digits(), number) || !std::isfinite(number)) return false;
    value = number;
    return true;
}
JsonValue ValueTrait<float>::Write(const float& value) {
    return value;
}

bool ValueTrait<double>::Read(double& value, const JsonValue& json) {
    double number = 0;
    if (!json.IsNumber() || !TryParseDouble(json.Digits(), number) || !std::isfinite(number)) return false;
    value = number;
    return true;
}
JsonValue ValueTrait<double>::Write(const double& value) {
    return value;
}

bool ValueTrait<std::string>::Read(std::string& value, const JsonValue& json) {
    // Numbers and booleans aren't turned into text; they fail.
    if (!json.IsText()) return false;
    value = json.AsText();
    return true;
}
JsonValue ValueTrait<std::string>::Write(const std::string& value) {
    return value;
}

bool ValueTrait<Vector2>::Read(Vector2& value, const JsonValue& json) {
    // Starting from the present value lets an object name some members only: {"y": 5} changes y
    // and keeps x.
    std::array<float, 2> v{value.x, value.y};
    if (!ReadFloats(json, v) && !ReadNamedFloats(json, v, "xy")) return false;
    value = {v[0], v[1]};
    return true;
}
JsonValue ValueTrait<Vector2>::Write(const Vector2& value) {
    // Writes a list without names; TraitValue adds the letters where the style asks for them.
    return JsonValue::Array{value.x, value.y};
}

bool ValueTrait<Vector3>::Read(Vector3& value, const JsonValue& json) {
    std::array<float, 3> v{value.x, value.y, value.z};
    // Two numbers leave z as it is.
    if (!ReadFloats(json, v) && !ReadFloats(json, v, 2) && !ReadNamedFloats(json, v, "xyz")) return false;
    value = {v[0], v[1], v[2]};
    return true;
}
JsonValue ValueTrait<Vector3>::Write(const Vector3& value) {
    return JsonValue::Array{value.x, value.y, value.z};
}

bool ValueTrait<Vector4>::Read(Vector4& value, const JsonValue& json) {
    std::array<float, 4> v{value.x, value.y, value.z, value.w};
    // A list needs all four numbers. To change fewer, the JSON has to use the named form.
    if (!ReadFloats(json, v) && !ReadNamedFloats(json, v, "xyzw")) return false;
    value = {v[0], v[1], v[2], v[3]};
    return true;
}
JsonValue ValueTrait<Vector4>::Write(const Vector4& value) {
    return JsonValue::Array{value.x, value.y, value.z, value.w};
}

bool ValueTrait<Vector2Int>::Read(Vector2Int& value, const JsonValue& json) {
    // Works on a copy, so that a good x followed by a bad y doesn't leave the value half changed.
    Vector2Int read = value;
    if (json.IsArray()) {
        if (json.Items().size() != 2 || !ReadInteger(read.x, json.Items()[0]) ||
            !ReadInteger(read.y, json.Items()[1]))
            return false;
    } else {
        if (!json.IsObject()) return false;
        const JsonValue *x = json.Find("x"), *y = json.Find("y");
        // An absent member gives a null pointer and is skipped, keeping its number; one that is
        // present but no integer fails the whole read.
        if ((x && !ReadInteger(read.x, *x)) || (y && !ReadInteger(read.y, *y))) return false;
    }
    value = read;
    return true;
}
JsonValue ValueTrait<Vector2Int>::Write(const Vector2Int& value) {
    return JsonValue::Array{value.x, value.y};
}

bool ValueTrait<Quaternion>::Read(Quaternion& value, const JsonValue& json) {
    float degrees = 0;
    std::array<float, 4> v{value.x, value.y, value.z, value.w};
    // The shape decides the meaning: 90 alone is a turn about z in degrees, three numbers are
    // Euler angles, and four numbers or named members are the raw components. The components are
    // stored as given, without normalizing.
    if (ValueTrait<float>::Read(degrees, json))
        value = Quaternion::FromZ(degrees);
    else if (ReadFloats(json, v, 3))
        value = Quaternion::FromEuler({v[0], v[1], v[2]});
    else if (ReadFloats(json, v) || ReadNamedFloats(json, v, "xyzw"))
        value = {v[0], v[1], v[2], v[3]};
    else
        return false;
    return true;
}
JsonValue ValueTrait<Quaternion>::Write(const Quaternion& value) {
    // Writes the raw components, which Read takes back as they are, so no angle conversion can add
    // rounding.
    return JsonValue::Array{value.x, value.y, value.z, value.w};
}

bool ValueTrait<Color>::Read(Color& value, const JsonValue& json) {
    if (json.IsText()) return TryParseColor(json.AsText(), value);
    // Alpha starts at 1 and not at the present alpha, so a color given without it becomes opaque:
    // [1, 0, 0] reads as [1, 0, 0, 1]. Red, green and blue do keep their values when the named
    // form omits them.
    std::array<float, 4> v{value.r, value.g, value.b, 1};
    if (!ReadFloats(json, v) && !ReadFloats(json, v, 3) && !ReadNamedFloats(json, v, "rgba")) return false;
    value = {v[0], v[1], v[2], v[3]};
    return true;
}
JsonValue ValueTrait<Color>::Write(const Color& value) {
    return JsonValue::Array{value.r, value.g, value.b, value.a};
}

bool ValueTrait<LayerMask>::Read(LayerMask& value, const JsonValue& json) {
    // A plain number is taken as the bits themselves. This is also what Write falls back to for
    // layers without a name.
    if (ReadInteger(value.bits, json)) return true;
    if (!json.IsArray()) return false;
    LayerMask read;
    for (const JsonValue& item : json.Items()) {
        // An item that is no text is treated like an unknown name, and either one fails the whole
        // list. A name for layer 3 adds the bit 8, and repeating it changes nothing.
        const int layer = item.IsText() ? Layers::NumberOf(item.AsText()) : -1;
        if (layer < 0) return false;
        read.bits |= 1u << layer;
    }
    value = read;
    return true;
}
JsonValue ValueTrait<LayerMask>::Write(const LayerMask& value) {
    JsonValue::Array names;
    for (int layer = 0; layer < 32; ++layer) {
        if (!value.Has(layer)) continue;
        // A list of names couldn't express a set layer that has none, so the whole mask is written
        // as a number instead and the names gathered so far are dropped.
        if (Layers::NameOf(layer).empty()) return value.bits;
        names.push_back(Layers::NameOf(layer));
    }
    return names;
}

// ---- curves and gradients

namespace {

constexpr std::string_view kHold = "hold";

bool ReadSlope(float& slope, const JsonValue& json) {
    // JSON has no number for infinity, so an infinite slope travels as this word, and WriteSlope
    // writes it for a slope that isn't finite.
    if (json.IsText() && json.AsText() == kHold) {
        slope = std::numeric_limits<float>::infinity();
        return true;
    }
    return ValueTrait<float>::Read(slope, json);
}
JsonValue WriteSlope(float slope) {
    return std::isfinite(slope) ? JsonValue(slope) : JsonValue(kHold);
}

bool ReadCurveKey(CurveKey& key, const JsonValue& json) {
    if (!json.IsArray()) return false;
    const JsonValue::Array& parts = json.Items();
    // A key is [time, value] or [time, value, inSlope, outSlope]. In the short form the slopes
    // keep what a new CurveKey has.
    if (parts.size() != 2 && parts.size() != 4) return false;
    // A failure may leave the key partly filled, which does no harm because the caller then drops
    // the key.
    return ValueTrait<float>::Read(key.time, parts[0]) && ValueTrait<float>::Read(key.value, parts[1]) &&
           (parts.size() == 2 || (ReadSlope(key.inSlope, parts[2]) && ReadSlope(key.outSlope, parts[3])));
}

// [[time, value] …], each value read by Value.
template <class Key, class V>
bool ReadTimedKeys(std::vector<Key>& keys, V Key::*value, const JsonValue& json) {
    // Adds to `keys` while reading, so the caller must pass a list it can throw away if this
    // fails.
    if (!json.IsArray()) return false;
    for (const JsonValue& item : json.Items()) {
        Key key;
        if (!item.IsArray() || item.Items().size() != 2 ||
            !ValueTrait<float>::Read(key.time, item.Items()[0]) ||
            !ValueTrait<V>::Read(key.*value, item.Items()[1]))
            return false;
        // Times may repeat but not go back: 0, 1, 1 is accepted, while 0, 2, 1 fails at the last
        // key. The keys aren't sorted on the caller's behalf.
        if (!keys.empty() && key.time < keys.back().time) return false;
        keys.push_back(key);
    }
    return true;
}

}  // namespace

bool ValueTrait<Curve>::Read(Curve& value, const JsonValue& json) {
    if (!json.IsArray()) return false;
    // The curve is built aside and moved into place at the end, so one bad key among many leaves
    // the old curve whole. An empty list is valid and adds no keys.
    Curve read;
    for (const JsonValue& item : json.Items()) {
        CurveKey key;
        if (!ReadCurveKey(key, item)) return false;
        // Keeps keys in ascending time, with equal times allowed, by the same rule as
        // ReadTimedKeys.
        if (!read.keys.empty() && key.time < read.keys.back().time) return false;
        read.keys.push_back(key);
    }
    value = std::move(read);
    return true;
}
JsonValue ValueTrait<Curve>::Write(const Curve& value) {
    JsonValue::Array keys;
    // Writes the long form with both slopes for each key, so nothing depends on a CurveKey's
    // defaults when it is read back.
    for (const CurveKey& key : value.keys)
        keys.push_back(
            JsonValue::Array{key.time, key.value, WriteSlope(key.inSlope), WriteSlope(key.outSlope)});
    return keys;
}

bool ValueTrait<Gradient>::Read(Gradient& value, const JsonValue& json) {
    if (!json.IsObject()) return false;
    Gradient read;
    for (const JsonMember& member : json.Members()) {
        // Any other member name fails the read, unlike the named vectors, where extra members are
        // ignored. Either list may be absent, and then a new Gradient's own keys stay.
        const bool isRead =
            member.name == "colors"   ? ReadTimedKeys(read.colorKeys, &GradientColorKey::color, member.value)
            : member.name == "alphas" ? ReadTimedKeys(read.alphaKeys, &GradientAlphaKey::alpha, member.value)
                                      : false;
        if (!isRead) return false;
    }
    value = std::move(read);
    return true;
}
JsonValue ValueTrait<Gradient>::Write(const Gradient& value) {
    JsonValue::Array colors, alphas;
    for (const GradientColorKey& key : value.colorKeys)
        colors.push_back(JsonValue::Array{key.time, ValueTrait<Color>::Write(key.color)});
    for (const GradientAlphaKey& key : value.alphaKeys)
        alphas.push_back(JsonValue::Array{key.time, key.alpha});
    // Both lists are written even when empty, so reading them back doesn't fall back on what a new
    // Gradient holds for a missing member.
    return JsonValue::Object{{"colors", std::move(colors)}, {"alphas", std::move(alphas)}};
}

}  // namespace engine
