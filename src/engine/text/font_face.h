#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

namespace engine {

// A font file, read by FreeType.
class FontFace {
public:
    // `pixelSize` is that of the bitmaps. Throws when the file can't be read as a font.
    FontFace(const std::string& path, int faceIndex, float pixelSize);
    ~FontFace();

    struct LineMetrics {
        float lineHeight, ascent, descent;
    };
    LineMetrics Lines() const;

    struct Bitmap {
        int width = 0, height = 0;
        // From the pen to the left edge, and from the baseline up to the top edge.
        int left = 0, top = 0;
        float advance = 0;
        std::vector<std::uint8_t> coverage;
    };
    // False when the face has no such character.
    bool TryDraw(char32_t code, Bitmap& bitmap) const;

private:
    struct Handles;
    std::unique_ptr<Handles> handles_;
};

// The full path of a font file; empty when it is nowhere.
std::string FindFontFile(const std::vector<std::string>& folders, const std::string& file);

}  // namespace engine
