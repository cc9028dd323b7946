#pragma once

#include "engine/render/texture.h"

#include <GLES3/gl3.h>

#include <unordered_map>

namespace engine {

// The graphics device's copies of textures, brought up to date when they are used.
class GlTextures {
public:
    GlTextures() = default;
    GlTextures(const GlTextures&) = delete;
    ~GlTextures();

    // Binds it to a texture unit; null binds the white one.
    void Bind(int unit, Texture* texture);
    // The texture that Texture::Background() stands for.
    void SetBackground(GLuint name) { background_ = name; }
    // Frees those whose texture is gone.
    void Sweep();
    // Another user of the context has bound textures.
    void ForgetBindings() { bound_.fill(0); }

private:
    struct Copy {
        Life life;
        GLuint name = 0;
        std::uint32_t version = 0;
    };
    void BindName(int unit, GLuint name);
    void Update(Copy& copy, Texture& texture);

    std::unordered_map<std::int32_t, Copy> copies_;
    std::array<GLuint, 16> bound_{};
    std::vector<Color32> scratch_;
    GLuint background_ = 0;
};

}  // namespace engine
