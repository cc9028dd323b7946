/*
 * Builds a framebuffer around a colour texture, with a depth and stencil buffer for kinds that
 * need masks, and rebuilds it when the size changes. Resizing leaves the new framebuffer bound and
 * its texture on unit 0.
 */
#include "engine/render/gpu/gl_buffer.h"

namespace engine {

GlBuffer::~GlBuffer() {
    Free();
}

// GL ignores the name 0 when deleting, so this also works before the first Resize and for kinds
// without masks.
void GlBuffer::Free() {
    glDeleteFramebuffers(1, &buffer_);
    glDeleteTextures(1, &color_);
    glDeleteRenderbuffers(1, &masks_);
    buffer_ = color_ = masks_ = 0;
}

void GlBuffer::Resize(int width, int height) {
    if (width == width_ && height == height_) return;
    Free();
    width_ = width;
    height_ = height;
    glGenFramebuffers(1, &buffer_);
    glBindFramebuffer(GL_FRAMEBUFFER, buffer_);
    glGenTextures(1, &color_);
    glActiveTexture(GL_TEXTURE0);
    glBindTexture(GL_TEXTURE_2D, color_);
    // Storage made this way can't change size, which is why Resize starts from new names.
    glTexStorage2D(GL_TEXTURE_2D, 1, kind_ == Kind::Picture ? GL_RGBA8 : GL_RGBA16F, width, height);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
    glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, color_, 0);
    if (kind_ != Kind::Bright) {
        glGenRenderbuffers(1, &masks_);
        glBindRenderbuffer(GL_RENDERBUFFER, masks_);
        glRenderbufferStorage(GL_RENDERBUFFER, GL_DEPTH24_STENCIL8, width, height);
        glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_DEPTH_STENCIL_ATTACHMENT, GL_RENDERBUFFER, masks_);
    }
    // OpenGL ES 3.0 doesn't promise drawing into RGBA16F, so callers must ask IsComplete.
    isComplete_ = glCheckFramebufferStatus(GL_FRAMEBUFFER) == GL_FRAMEBUFFER_COMPLETE;
}

}  // namespace engine
