#pragma once

#include "engine/base/color.h"
#include "engine/base/vector.h"
#include "engine/render/texture.h"

#include <string_view>
#include <variant>
#include <vector>

namespace engine {

// The number of a shader value's name, the same as long as the process runs.
enum class PropertyId : std::int32_t {};
PropertyId PropertyIdOf(std::string_view name);
std::string_view PropertyName(PropertyId id);

using PropertyValue =
    std::variant<float, std::int32_t, Vector4, Color, Ref<Texture>, std::vector<float>, std::vector<Vector4>>;

// A value of another kind reads as 0, as clear, or as no texture. Numbers are converted, and so are vectors
// and colours.
float AsFloat(const PropertyValue& value);
std::int32_t AsInt(const PropertyValue& value);
Vector4 AsVector(const PropertyValue& value);
Texture* AsTexture(const PropertyValue& value);

// Named values for a shader. A renderer's set lies over its material:
//   PropertySet set;  renderer.ReadProperties(set);  set.Set(kGlow, 2.0f);  renderer.ApplyProperties(set);
class PropertySet {
public:
    bool IsEmpty() const { return entries_.empty(); }
    void Clear() { entries_.clear(); }
    bool Has(PropertyId id) const { return TryGet(id) != nullptr; }
    void Remove(PropertyId id);

    void Set(PropertyId id, PropertyValue value);
    void SetFloat(PropertyId id, float value) { Set(id, value); }
    void SetInt(PropertyId id, std::int32_t value) { Set(id, value); }
    void SetVector(PropertyId id, const Vector4& value) { Set(id, value); }
    void SetColor(PropertyId id, const Color& value) { Set(id, value); }
    void SetTexture(PropertyId id, Ref<Texture> value) { Set(id, std::move(value)); }
    void SetFloats(PropertyId id, std::span<const float> values);
    void SetVectors(PropertyId id, std::span<const Vector4> values);

    const PropertyValue* TryGet(PropertyId id) const;
    // What isn't set reads as 0, as clear, or as no texture.
    float GetFloat(PropertyId id) const;
    std::int32_t GetInt(PropertyId id) const;
    Vector4 GetVector(PropertyId id) const;
    Color GetColor(PropertyId id) const;
    Texture* GetTexture(PropertyId id) const;

    struct Entry {
        PropertyId id;
        PropertyValue value;
        bool operator==(const Entry&) const = default;
    };
    // In order of id.
    std::span<const Entry> Entries() const { return entries_; }
    bool operator==(const PropertySet&) const = default;

private:
    std::vector<Entry> entries_;
};

}  // namespace engine
