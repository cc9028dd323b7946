// Materials in files: {"shader": "Sprites/Default", "values": {"_Glow": 2, "_GlowColor": [2, 1, 0, 1]}}.

#include "engine/content/assets.h"
#include "engine/content/content_text.h"
#include "engine/render/material.h"

namespace engine {
namespace {

// Parses into a fresh T and assigns only on success, so a failed read leaves value as it was.
template <class T>
bool ReadAs(PropertyValue& value, const JsonValue& json) {
    T read{};
    if (!ValueTypeOf<T>().Read(&read, json, {})) return false;
    value = std::move(read);
    return true;
}

// Of the kind that the shader's standard value has.
bool ReadValue(PropertyValue& value, const JsonValue& json) {
    // The JSON alone can't tell the kind: [2, 1, 0, 1] might be a vector, a colour or a list of
    // floats. The alternative that value holds on entry decides. A texture is written as text, by
    // which it is loaded.
    if (std::holds_alternative<Ref<Texture>>(value)) {
        if (!json.IsText()) return false;
        value = Load<Texture>(json.AsText());
        return true;
    }
    if (std::holds_alternative<float>(value)) return ReadAs<float>(value, json);
    if (std::holds_alternative<std::int32_t>(value)) return ReadAs<std::int32_t>(value, json);
    if (std::holds_alternative<Vector4>(value)) return ReadAs<Vector4>(value, json);
    if (std::holds_alternative<Color>(value)) return ReadAs<Color>(value, json);
    if (std::holds_alternative<std::vector<float>>(value)) return ReadAs<std::vector<float>>(value, json);
    // Reached by elimination, so a new alternative of PropertyValue needs its own test above, or
    // it would be read as a list of vectors.
    return ReadAs<std::vector<Vector4>>(value, json);
}

class MaterialLoader : public AssetLoader {
public:
    std::unique_ptr<Tracked> Begin(const std::string& path, const ContentFiles& files) override {
        const ContentFile* file = files.TryFind(path, "json");
        if (!file) return nullptr;
        const ContentText text(*file);
        const JsonValue* shader = text.Json().Find("shader");
        std::unique_ptr<Material> material =
            shader && shader->IsText() ? Material::TryCreate(shader->AsText()) : nullptr;
        // The lines below dereference material, so they rely on Fail not returning. It gets the
        // wrong value, or the whole document when "shader" is absent.
        if (!material) text.Fail(shader ? *shader : text.Json(), "there is no such shader");
        const JsonValue* values = text.Json().Find("values");
        if (!values) return material;
        for (const JsonMember& member : values->Members()) {
            const PropertyId id = PropertyIdOf(member.name);
            const PropertyValue* standard = material->Shader().StandardOf(id);
            if (!standard) text.Fail(member.value, material->ShaderName() + " has no '" + member.name + "'");
            // The copied standard lends its kind to ReadValue; its contents are then replaced.
            PropertyValue value = *standard;
            if (!ReadValue(value, member.value))
                text.Fail(member.value, "'" + member.name + "' is of the wrong kind");
            // Set doesn't store a value equal to the standard, so a file may spell out standards
            // and the material still has no values of its own.
            material->Set(id, std::move(value));
        }
        return material;
    }
    std::vector<std::string> List(std::string_view folder, const ContentFiles& files) override {
        return ListFiles(folder, "json", files);
    }
};
REGISTER_ASSET_LOADER(Material, MaterialLoader);

}  // namespace
}  // namespace engine
