#pragma once

#include "engine/base/bytes.h"
#include "engine/base/color.h"

#include <filesystem>
#include <vector>

namespace engine {

// Pixels in memory, row 0 at the bottom.
struct Bitmap {
    int width = 0, height = 0;
    std::vector<Color32> pixels;

    bool IsEmpty() const { return pixels.empty(); }
    Color32 At(int x, int y) const;
    bool operator==(const Bitmap&) const = default;

    // What is shown for a picture that is missing or can't be read: squares of two greys.
    static Bitmap Plain(int width, int height);

    // Throw when the data is no picture, or can't be written.
    static Bitmap FromPng(ByteSpan data, std::string_view name = "picture");
    static Bitmap Load(const std::filesystem::path& file);
    Bytes ToPng() const;
    void Save(const std::filesystem::path& file) const;
};

}  // namespace engine
