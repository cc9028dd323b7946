#pragma once

#include "engine/render/gpu/gl_buffer.h"
#include "engine/render/post_volume.h"

namespace engine {

// Treats the drawn scene by a profile, and puts the result into the picture.
class GlPost {
public:
    GlPost() = default;
    GlPost(const GlPost&) = delete;
    ~GlPost();

    // Where cameras draw meanwhile; null when this device can't keep colours above 1.
    const GlBuffer* BeginScene(int width, int height);
    void Finish(const PostProfile& profile, const GlBuffer& picture);

private:
    void MakePrograms();
    void Run(GLuint program, GLuint source, const GlBuffer& target);

    GlBuffer scene_{GlBuffer::Kind::Scene};
    GlBuffer bright_{GlBuffer::Kind::Bright}, blurred_{GlBuffer::Kind::Bright};
    GLuint pickBright_ = 0, blur_ = 0, join_ = 0, array_ = 0;
};

}  // namespace engine
