#pragma once

#include "engine/base/color.h"
#include "engine/registry/asset.h"

#include <cstdint>
#include <filesystem>
#include <memory>
#include <span>
#include <string>
#include <vector>

namespace engine {

enum class TextureFilter : std::uint8_t { Point, Bilinear };
enum class TextureWrap : std::uint8_t { Clamp, Repeat };
// Alpha keeps one byte a pixel (glyph pages, masks); shaders read it as white with that alpha.
enum class TextureFormat : std::uint8_t { Color, Alpha };

struct TextureOptions {
    TextureFilter filter = TextureFilter::Bilinear;
    TextureWrap wrap = TextureWrap::Clamp;
    // Smaller copies, for pictures that are drawn at less than half their size. Needs clear pixels around
    // each part.
    bool hasMipmaps = false;
    // Keeps the pixels for code that reads them. Pages of pictures don't.
    bool isReadable = true;
};

// A picture for shaders. Row 0 is the bottom row everywhere. It needs no graphics context: whoever draws
// takes the pixels over when they are first needed.
class Texture : public Asset {
public:
    // Clear pixels.
    Texture(std::string name, int width, int height, TextureFormat format = TextureFormat::Color,
            TextureOptions options = {});
    Texture(std::string name, int width, int height, std::span<const Color32> pixels,
            TextureOptions options = {});
    // Throws when the file is missing or no picture. Pixels that nobody can ask for are read when first
    // drawn.
    static std::unique_ptr<Texture> FromPng(const std::filesystem::path& file, TextureOptions options = {});
    // One white pixel; stands in wherever a material has no texture.
    static Texture& White();
    // What has been drawn so far, for pictures that bend or tint what lies behind them. vScreen in the shader
    // is the place in it. Costs a copy of the picture for each run of triangles.
    static Texture& Background();
    ~Texture() override;

    const std::string& Name() const { return AssetName(); }
    int Width() const { return width_; }
    int Height() const { return height_; }
    TextureFormat Format() const { return format_; }
    const TextureOptions& Options() const { return options_; }

    bool IsReadable() const { return options_.isReadable; }
    // Empty for one that was made in memory.
    const std::filesystem::path& File() const { return file_; }
    // Clear outside, and when the texture isn't readable.
    Color32 Pixel(int x, int y) const;

    // Replaces a part; what lies outside is cut off.
    void SetAlpha(int x, int y, int width, int height, std::span<const std::uint8_t> alpha);

private:
    friend class TextureUpload;
    struct Box {
        int left = 0, bottom = 0, right = 0, top = 0;
    };
    Box Cut(int x, int y, int width, int height) const;
    void MarkChanged(const Box& box);

    int width_, height_;
    TextureFormat format_;
    TextureOptions options_;
    std::vector<Color32> colors_;
    std::vector<std::uint8_t> alphas_;
    // Where unreadable pixels come from again, for a second graphics context.
    std::filesystem::path file_;
    // Counts changes. `changed_` surrounds those since `knownVersion_`, the last one that a device took.
    std::uint32_t version_ = 1, knownVersion_ = 0;
    Box changed_;
};

}  // namespace engine
