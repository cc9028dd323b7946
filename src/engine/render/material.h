#pragma once

#include "engine/render/shader.h"

namespace engine {

// A shader with values. What its shader lacks can't be set, and is silently ignored.
class Material : public Asset {
public:
    explicit Material(engine::Shader& shader, std::string name = {});
    // Null for an unknown shader: callers try the next name.
    static std::unique_ptr<Material> TryCreate(std::string_view shader);
    std::unique_ptr<Material> Copy() const;
    // The standard ones, for whatever has no material of its own. Never write to them: copy.
    static Material& ForSprites();
    static Material& ForInterface();

    const std::string& Name() const { return AssetName(); }
    void SetName(std::string name) { SetAssetName(std::move(name)); }
    engine::Shader& Shader() const { return *shader_; }
    const std::string& ShaderName() const { return shader_->Name(); }
    // Keeps the values that the new shader has too.
    void SetShader(engine::Shader& shader);

    bool Has(PropertyId id) const { return shader_->Has(id); }
    void Set(PropertyId id, PropertyValue value);
    void SetFloat(PropertyId id, float value) { Set(id, value); }
    void SetColor(PropertyId id, const Color& value) { Set(id, value); }
    void SetTexture(PropertyId id, Ref<Texture> value) { Set(id, std::move(value)); }
    // Own value, else the shader's standard; null when the shader lacks it.
    const PropertyValue* TryGet(PropertyId id) const;
    float GetFloat(PropertyId id) const;
    Color GetColor(PropertyId id) const;
    Texture* GetTexture(PropertyId id) const;
    // Only what differs from the shader's standard.
    const PropertySet& Values() const { return values_; }

    // Kept for those who set them; drawing doesn't ask.
    int renderQueue = 3000;
    int culling = 0;

private:
    engine::Shader* shader_;
    PropertySet values_;
};

}  // namespace engine
