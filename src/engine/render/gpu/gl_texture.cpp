/*
 * Keeps device copies of textures by instance id and binds them to units. Bind compares the copy's
 * version with the texture's and calls Update when they differ; Update creates the GL texture at
 * first and sends the changed part, with colours multiplied by their alpha. bound_ remembers what
 * a unit holds, which spares repeated binds, and has to be forgotten when something binds past it.
 * Sweep frees the copies of dead textures, and long unused ones that are quickly read again.
 */
#include "engine/render/gpu/gl_texture.h"

#include "engine/base/log.h"
#include "engine/render/picture_read_ahead.h"

#include <algorithm>

namespace engine {
namespace {

// At two seconds a sweep, long enough for a look into a window and back.
constexpr int kMostIdleSweeps = 15;
// A page of this size is unpacked within a frame.
constexpr std::size_t kQuickPixels = 1024 * 1024;

// Colours times their alpha: only then do clear pixels not darken the edges when the picture is scaled.
Color32 Multiply(Color32 c) {
    const auto scaled = [&](std::uint8_t value) {
        // Adding 127 rounds to the nearest: 200 at alpha 128 gives 25727 / 255, so 100.
        return static_cast<std::uint8_t>((value * c.a + 127) / 255);
    };
    return {scaled(c.r), scaled(c.g), scaled(c.b), c.a};
}

}  // namespace

// What a device may read of a texture.
class TextureUpload {
public:
    explicit TextureUpload(Texture& texture) : texture_(texture) {}

    std::uint32_t Version() const { return texture_.version_; }
    // The part to send to somebody who has seen `version`.
    Texture::Box ChangedSince(std::uint32_t version) const {
        // Version 0 stands for a reader without a copy. changed_ covers just the step from
        // knownVersion_ to now, so a reader that saw something older gets the whole picture.
        return version != 0 && version == texture_.knownVersion_
                   ? texture_.changed_
                   : Texture::Box{0, 0, texture_.width_, texture_.height_};
    }
    void ReadAgain() {
        if (!texture_.colors_.empty() || texture_.format_ != TextureFormat::Color) return;
        try {
            read_ = PictureReadAhead::Take(texture_.file_);
            // Update steps through the pixels by the texture's own size, so a picture of another
            // size is replaced by a plain one as well.
            if (read_->width == texture_.width_ && read_->height == texture_.height_) return;
        } catch (const Error& error) {
            LogWarning("The picture '" + texture_.Name() + "' can't be read, so a plain one stands in. " +
                       error.Message());
        }
        read_ = std::make_shared<const Bitmap>(Bitmap::Plain(texture_.width_, texture_.height_));
    }
    std::span<const Color32> Colors() const { return read_ ? read_->pixels : texture_.colors_; }
    std::span<const std::uint8_t> Alphas() const { return texture_.alphas_; }
    void MarkTaken() {
        texture_.knownVersion_ = texture_.version_;
        // The file can give the pixels again, so they needn't stay in memory; ReadAgain fetches
        // them for a later upload. Swapping frees the memory, which clear would not.
        if (!texture_.options_.isReadable && !texture_.file_.empty())
            std::vector<Color32>().swap(texture_.colors_);
    }

private:
    Texture& texture_;
    std::shared_ptr<const Bitmap> read_;
};

GlTextures::~GlTextures() {
    for (const auto& [id, copy] : copies_) glDeleteTextures(1, &copy.name);
}

void GlTextures::Bind(int unit, Texture* texture) {
    if (!texture) texture = &Texture::White();
    if (texture == &Texture::Background()) return BindName(unit, background_);
    Copy& copy = copies_[texture->InstanceId()];
    if (copy.version != TextureUpload(*texture).Version()) {
        Update(copy, *texture);
        // Update has bound a texture on unit 0 without telling bound_.
        bound_.fill(0);
    }
    copy.idleSweeps = 0;
    BindName(unit, copy.name);
}

void GlTextures::BindName(int unit, GLuint name) {
    GLuint& bound = bound_[static_cast<std::size_t>(unit)];
    if (bound == name) return;
    glActiveTexture(GL_TEXTURE0 + static_cast<GLenum>(unit));
    glBindTexture(GL_TEXTURE_2D, name);
    bound = name;
}

void GlTextures::Update(Copy& copy, Texture& texture) {
    TextureUpload source(texture);
    const bool isNew = copy.name == 0;
    const bool isColor = texture.Format() == TextureFormat::Color;
    glActiveTexture(GL_TEXTURE0);
    if (isNew) {
        copy.life = texture.GetLife();
        const std::size_t pixels =
            static_cast<std::size_t>(texture.Width()) * static_cast<std::size_t>(texture.Height());
        // Sweep may drop such a copy: 1024 × 1024 pixels still pass, 2048 × 1024 don't.
        copy.isQuicklyRead = !texture.IsReadable() && !texture.File().empty() && pixels <= kQuickPixels;
        copy.bytes = isColor ? pixels * 4 : pixels;
        // The one smaller level has half the width and height, so a quarter of the bytes: 1024 ×
        // 1024 colours make 4194304 + 1048576.
        if (texture.Options().hasMipmaps) copy.bytes += copy.bytes / 4;
        glGenTextures(1, &copy.name);
        glBindTexture(GL_TEXTURE_2D, copy.name);
        const TextureOptions& options = texture.Options();
        const GLint filter = options.filter == TextureFilter::Point ? GL_NEAREST : GL_LINEAR;
        const GLint wrap = options.wrap == TextureWrap::Clamp ? GL_CLAMP_TO_EDGE : GL_REPEAT;
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, filter);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER,
                        options.hasMipmaps ? GL_LINEAR_MIPMAP_LINEAR : filter);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, wrap);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, wrap);
        // Pages leave two pixels around each part: enough for one halving.
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAX_LEVEL, options.hasMipmaps ? 1 : 0);
        // Gives the one channel for red, green, blue and alpha alike, which is white already
        // multiplied by its alpha.
        if (!isColor)
            for (const GLenum channel :
                 {GL_TEXTURE_SWIZZLE_R, GL_TEXTURE_SWIZZLE_G, GL_TEXTURE_SWIZZLE_B, GL_TEXTURE_SWIZZLE_A})
                glTexParameteri(GL_TEXTURE_2D, channel, GL_RED);
        glTexImage2D(GL_TEXTURE_2D, 0, isColor ? GL_RGBA8 : GL_R8, texture.Width(), texture.Height(), 0,
                     isColor ? GL_RGBA : GL_RED, GL_UNSIGNED_BYTE, nullptr);
    } else {
        glBindTexture(GL_TEXTURE_2D, copy.name);
    }
    // Must be asked before copy.version is overwritten.
    const auto box = source.ChangedSince(copy.version);
    copy.version = source.Version();
    const int width = box.right - box.left, height = box.top - box.bottom;
    const auto rowLength = static_cast<std::size_t>(texture.Width());
    // The box's lower left pixel: in a texture 100 wide, left 5 and bottom 2 give 205.
    const std::size_t first =
        static_cast<std::size_t>(box.bottom) * rowLength + static_cast<std::size_t>(box.left);
    if (isColor) {
        // Has to come before Colors, which would be empty for a texture whose pixels were dropped.
        source.ReadAgain();
        // In bands, so that a large page needs no second copy of its size.
        constexpr int kBandRows = 64;
        for (int band = 0; band < height; band += kBandRows) {
            // A height of 150 goes in bands of 64, 64 and 22 rows.
            const int rows = std::min(kBandRows, height - band);
            scratch_.resize(static_cast<std::size_t>(rows) * static_cast<std::size_t>(width));
            auto out = scratch_.begin();
            for (int y = band; y < band + rows; ++y) {
                const auto row = source.Colors().subspan(first + static_cast<std::size_t>(y) * rowLength,
                                                         static_cast<std::size_t>(width));
                out = std::transform(row.begin(), row.end(), out, [](Color32 c) { return Multiply(c); });
            }
            glTexSubImage2D(GL_TEXTURE_2D, 0, box.left, box.bottom + band, width, rows, GL_RGBA,
                            GL_UNSIGNED_BYTE, scratch_.data());
        }
    } else {
        // Rows of single bytes needn't end on a multiple of four, and the row length lets GL step
        // over the pixels beside the box. Both go back to GL's defaults below, which the packed
        // colour bands count on.
        glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
        glPixelStorei(GL_UNPACK_ROW_LENGTH, texture.Width());
        glTexSubImage2D(GL_TEXTURE_2D, 0, box.left, box.bottom, width, height, GL_RED, GL_UNSIGNED_BYTE,
                        source.Alphas().data() + first);
        glPixelStorei(GL_UNPACK_ROW_LENGTH, 0);
        glPixelStorei(GL_UNPACK_ALIGNMENT, 4);
    }
    if (texture.Options().hasMipmaps) glGenerateMipmap(GL_TEXTURE_2D);
    // Comes last, since it may free the pixels that were just read.
    source.MarkTaken();
}

std::size_t GlTextures::Bytes() const {
    std::size_t bytes = 0;
    for (const auto& [id, copy] : copies_) bytes += copy.bytes;
    return bytes;
}

void GlTextures::Sweep() {
    for (auto at = copies_.begin(); at != copies_.end();) {
        Copy& copy = at->second;
        // Counts first, so a copy goes at the sixteenth sweep in a row without a Bind; the next
        // Bind makes it anew.
        const bool isForgotten = ++copy.idleSweeps > kMostIdleSweeps && copy.isQuicklyRead;
        if (!copy.life.IsAlive() || isForgotten) {
            glDeleteTextures(1, &copy.name);
            at = copies_.erase(at);
        } else {
            ++at;
        }
    }
    // A freed number may come back for another texture.
    ForgetBindings();
}

}  // namespace engine
