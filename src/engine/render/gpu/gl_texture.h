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
    // Frees those whose texture is gone. A small one that nobody has drawn for many sweeps goes too: it is
    // quickly read again.
    void Sweep();
    // What the copies take.
    std::size_t Bytes() const;
    // Another user of the context has bound textures.
    void ForgetBindings() { bound_.fill(0); }

private:
    struct Copy {
        Life life;
        GLuint name = 0;
        std::uint32_t version = 0;
        std::size_t bytes = 0;
        // Sweeps since it was last drawn.
        int idleSweeps = 0;
        bool isQuicklyRead = false;
    };
    void BindName(int unit, GLuint name);
    void Update(Copy& copy, Texture& texture);

    std::unordered_map<std::int32_t, Copy> copies_;
    std::array<GLuint, 16> bound_{};
    std::vector<Color32> scratch_;
    GLuint background_ = 0;
};

}  // namespace engine
