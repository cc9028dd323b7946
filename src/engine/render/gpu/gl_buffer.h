#pragma once

#include <GLES3/gl3.h>

namespace engine {

// A picture in the making: colours that can be read as a texture, and masks if wanted.
class GlBuffer {
public:
    enum class Kind {
        // 8 bits a channel, with masks.
        Picture,
        // Brighter than 1, with masks.
        Scene,
        // Brighter than 1.
        Bright,
    };
    explicit GlBuffer(Kind kind) : kind_(kind) {}
    GlBuffer(const GlBuffer&) = delete;
    ~GlBuffer();

    // Old contents are lost when the size changes.
    void Resize(int width, int height);
    bool IsComplete() const { return isComplete_; }
    GLuint Name() const { return buffer_; }
    GLuint Texture() const { return color_; }
    int Width() const { return width_; }
    int Height() const { return height_; }

private:
    void Free();
    Kind kind_;
    GLuint buffer_ = 0, color_ = 0, masks_ = 0;
    int width_ = 0, height_ = 0;
    bool isComplete_ = false;
};

}  // namespace engine
