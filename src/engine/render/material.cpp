/*
 * Stores a material's own values on top of its shader's standard ones. Typed writes go through
 * Set, which asks the shader first; reads go through TryGet, which looks in values_ and then in
 * the shader, and the typed getters only convert its result. The shader is held by bare pointer,
 * so it must outlive the material.
 */
#include "engine/render/material.h"

namespace engine {

Material::Material(engine::Shader& shader, std::string name) : shader_(&shader) {
    SetAssetName(name.empty() ? shader.Name() : std::move(name));
}

std::unique_ptr<Material> Material::TryCreate(std::string_view shader) {
    engine::Shader* found = engine::Shader::Find(shader);
    return found ? std::make_unique<Material>(*found) : nullptr;
}

// A field added to the class has to be copied here by hand, or copies fall back to its default.
std::unique_ptr<Material> Material::Copy() const {
    auto copy = std::make_unique<Material>(*shader_, Name());
    copy->values_ = values_;
    copy->renderQueue = renderQueue;
    copy->culling = culling;
    return copy;
}

Material& Material::ForSprites() {
    // The shader must be findable by the first call, which builds the one shared instance.
    static Material material(*engine::Shader::Find(shaders::kSprite));
    return material;
}
Material& Material::ForInterface() {
    static Material material(*engine::Shader::Find(shaders::kInterface));
    return material;
}

void Material::SetShader(engine::Shader& shader) {
    shader_ = &shader;
    PropertySet kept;
    for (const PropertySet::Entry& entry : values_.Entries())
        if (shader.Has(entry.id)) kept.Set(entry.id, entry.value);
    values_ = std::move(kept);
}

void Material::Set(PropertyId id, PropertyValue value) {
    const PropertyValue* standard = shader_->StandardOf(id);
    if (!standard) return;
    // Materials that look alike stay equal, and are drawn together.
    if (*standard == value)
        values_.Remove(id);
    else
        values_.Set(id, std::move(value));
}

const PropertyValue* Material::TryGet(PropertyId id) const {
    const PropertyValue* own = values_.TryGet(id);
    return own ? own : shader_->StandardOf(id);
}
float Material::GetFloat(PropertyId id) const {
    const PropertyValue* value = TryGet(id);
    // A property that the shader lacks reads as 0, just as GetTexture gives null for it.
    return value ? AsFloat(*value) : 0;
}
Color Material::GetColor(PropertyId id) const {
    const PropertyValue* value = TryGet(id);
    const Vector4 color = value ? AsVector(*value) : Vector4{};
    return {color.x, color.y, color.z, color.w};
}
Texture* Material::GetTexture(PropertyId id) const {
    const PropertyValue* value = TryGet(id);
    return value ? AsTexture(*value) : nullptr;
}

}  // namespace engine
