#pragma once

#include "engine/render/draw_list.h"
#include "engine/render/gpu/gl_texture.h"

#include <memory>
#include <unordered_map>

namespace engine {

// What all shaders may read.
struct GlFrame {
    Matrix4 worldToClip;
    float seconds = 0;
    Vector2 pictureSize;
};

// A shader compiled for one set of switched-on effects.
class GlProgram {
public:
    // `isMask`: for the shapes of masks, which count only where they are visible.
    GlProgram(const Shader& shader, std::uint32_t switches, bool isMask);
    GlProgram(const GlProgram&) = delete;
    ~GlProgram();

    bool IsReady() const { return program_ != 0; }
    // Makes it current and hands over the values of this state.
    void Use(const DrawState& state, const GlFrame& frame, const Matrix4* toWorld, GlTextures& textures);

private:
    struct Slot {
        PropertyId id;
        GLint place;
        const PropertyValue* standard;
        int unit;
        // What the program holds now.
        PropertyValue current;
    };
    void Send(Slot& slot, const PropertyValue& value);

    GLuint program_ = 0;
    std::vector<Slot> slots_;
    const Shader& shader_;
    GLint toClipPlace_ = -1, toWorldPlace_ = -1, tintPlace_ = -1, timePlace_ = -1, sizePlace_ = -1;
    Matrix4 toClip_, toWorld_;
    Color tint_ = Color::Clear();
};

class GlPrograms {
public:
    // Null when the driver refuses the shader; it was logged then.
    GlProgram* For(const DrawState& state);

private:
    std::unordered_map<std::uint64_t, std::unique_ptr<GlProgram>> programs_;
};

// The value that counts for a state: the material index's set, the renderer's set, the material. Null: the
// shader's standard.
const PropertyValue* FindValue(const DrawState& state, PropertyId id);

}  // namespace engine
