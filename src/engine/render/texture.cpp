#include "engine/render/texture.h"

#include "engine/render/bitmap.h"

#include <array>
#include <fstream>
#include <optional>

namespace engine {
namespace {

std::size_t Area(int width, int height) {
    // The largest that every graphics device of the last ten years takes.
    constexpr int kLargest = 16384;
    if (width < 1 || height < 1 || width > kLargest || height > kLargest)
        ThrowOutOfRange("size", "A texture has 1 to 16384 pixels a side.");
    return static_cast<std::size_t>(width) * static_cast<std::size_t>(height);
}

template <class Pixel>
void CopyRows(std::vector<Pixel>& to, int toWidth, const Pixel* from, int fromWidth, int fromX, int fromY,
              int left, int bottom, int right, int top) {
    for (int y = bottom; y < top; ++y)
        std::copy_n(from + static_cast<std::ptrdiff_t>(y - fromY) * fromWidth + (left - fromX), right - left,
                    to.begin() + static_cast<std::ptrdiff_t>(y) * toWidth + left);
}

struct PngSize {
    int width, height;
};
// From the file's first bytes; none when it is missing or no picture.
std::optional<PngSize> ReadPngSize(const std::filesystem::path& file) {
    constexpr std::string_view kStart("\x89PNG\r\n\x1a\n\0\0\0\rIHDR", 16);
    std::array<char, 24> head{};
    std::ifstream in(file, std::ios::binary);
    if (!in.read(head.data(), head.size()) || !std::string_view(head.data(), head.size()).starts_with(kStart))
        return std::nullopt;
    const auto number = [&](std::size_t at) {
        int value = 0;
        for (std::size_t i = at; i < at + 4; ++i) value = value << 8 | static_cast<unsigned char>(head[i]);
        return value;
    };
    return PngSize{number(16), number(20)};
}

}  // namespace

Texture::Texture(std::string name, int width, int height, TextureFormat format, TextureOptions options)
    : width_(width), height_(height), format_(format), options_(options) {
    SetAssetName(std::move(name));
    const std::size_t area = Area(width, height);
    if (format == TextureFormat::Color)
        colors_.assign(area, {0, 0, 0, 0});
    else
        alphas_.assign(area, 0);
}

Texture::Texture(std::string name, int width, int height, std::span<const Color32> pixels,
                 TextureOptions options)
    : width_(width), height_(height), format_(TextureFormat::Color), options_(options) {
    SetAssetName(std::move(name));
    if (pixels.size() != Area(width, height))
        ThrowArgument("The texture '" + Name() + "' needs one colour for each of its pixels.", "pixels");
    colors_.assign(pixels.begin(), pixels.end());
}

std::unique_ptr<Texture> Texture::FromPng(const std::filesystem::path& file, TextureOptions options) {
    if (const std::optional<PngSize> size = options.isReadable ? std::nullopt : ReadPngSize(file)) {
        auto texture = std::make_unique<Texture>(file.stem().string(), 1, 1, TextureFormat::Color, options);
        texture->width_ = size->width;
        texture->height_ = size->height;
        texture->colors_ = {};
        texture->file_ = file;
        return texture;
    }
    const Bitmap image = Bitmap::Load(file);
    auto texture =
        std::make_unique<Texture>(file.stem().string(), image.width, image.height, image.pixels, options);
    texture->file_ = file;
    return texture;
}

Texture::~Texture() = default;

Texture& Texture::White() {
    static constexpr Color32 kPixel;
    static Texture white("White", 1, 1, std::span(&kPixel, 1));
    return white;
}

Texture& Texture::Background() {
    static Texture background("Background", 1, 1);
    return background;
}

Color32 Texture::Pixel(int x, int y) const {
    if (!options_.isReadable || x < 0 || y < 0 || x >= width_ || y >= height_) return {0, 0, 0, 0};
    const auto at =
        static_cast<std::size_t>(y) * static_cast<std::size_t>(width_) + static_cast<std::size_t>(x);
    return format_ == TextureFormat::Color ? colors_[at] : Color32{255, 255, 255, alphas_[at]};
}

Texture::Box Texture::Cut(int x, int y, int width, int height) const {
    return {std::max(x, 0), std::max(y, 0), std::min(x + width, width_), std::min(y + height, height_)};
}

void Texture::SetAlpha(int x, int y, int width, int height, std::span<const std::uint8_t> alpha) {
    if (format_ != TextureFormat::Alpha) ThrowInvalidOperation("'" + Name() + "' keeps colours.");
    if (width < 0 || height < 0 ||
        alpha.size() != static_cast<std::size_t>(width) * static_cast<std::size_t>(height))
        ThrowArgument("One byte is needed for each pixel.", "alpha");
    const Box box = Cut(x, y, width, height);
    if (box.left >= box.right || box.bottom >= box.top) return;
    CopyRows(alphas_, width_, alpha.data(), width, x, y, box.left, box.bottom, box.right, box.top);
    MarkChanged(box);
}

void Texture::MarkChanged(const Box& box) {
    if (version_ == knownVersion_) {
        changed_ = box;
    } else {
        changed_ = {std::min(changed_.left, box.left), std::min(changed_.bottom, box.bottom),
                    std::max(changed_.right, box.right), std::max(changed_.top, box.top)};
    }
    ++version_;
}

}  // namespace engine
