#pragma once

#include "engine/base/rect.h"
#include "engine/registry/asset.h"

#include <array>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

namespace engine {

class FontFace;

// One picture of glyphs: distances to the outline, one byte a texel, row 0 at the bottom. Glyphs are only
// added; none ever moves, so their places can be remembered for good.
struct GlyphPage {
    int width = 0, height = 0;
    std::vector<std::uint8_t> pixels;
    // Counts up with every added glyph; rows from changedFrom to changedTo are new since TakeChanges.
    std::uint32_t revision = 0;
    int changedFrom = 0, changedTo = 0;
};

// In the font's own units at its point size; the rectangle in texels from the lower left corner of the page,
// without the margin around it.
struct Glyph {
    float width = 0, height = 0, bearingX = 0, bearingY = 0, advance = 0;
    float scale = 1;
    int page = -1;
    Rect place;
};

class Font;
// A character as a font, or one of its fallbacks, draws it.
struct FontCharacter {
    char32_t code = 0;
    const Glyph* glyph = nullptr;
    Font* font = nullptr;
    float scale = 1;
};

struct FontMetrics {
    float pointSize = 48;
    float scale = 1;
    float lineHeight = 0, ascentLine = 0, descentLine = 0;
};

// A typeface whose glyphs are made when they are first asked for. As content it is a data asset of class
// "Font".
class Font : public DataAsset {
public:
    struct Recipe {
        // A file name, found among the system's fonts; the index
        // chooses within a collection.
        std::string file;
        int faceIndex = 0;
        float pointSize = 48;
        // Texels around each glyph: how far outlines and glows can reach.
        int margin = 6;
        int pageSize = 2048;
    };
    // Throws a file-not-found error when there is no such file.
    Font(std::string name, const Recipe& recipe);
    // For content files: opened once the fields are read.
    Font();
    ~Font() override;
    // A file that is missing or damaged is logged; the fallbacks draw all of the text then.
    void OnAssetEnabled() override;
    Recipe& EditRecipe() { return recipe_; }

    const std::string& Name() const { return AssetName(); }
    const FontMetrics& Metrics() const { return metrics_; }
    int Margin() const { return recipe_.margin; }
    // With all glyphs that were made so far.
    const std::vector<std::unique_ptr<GlyphPage>>& Pages() const;

    // Fonts to ask, in order, for what this one lacks.
    std::vector<Ref<Font>> fallbacks;
    // The same typeface in bold; without one the weight is made by the shader.
    Ref<Font> bold;

    // Searches this font, its fallbacks, the global fallbacks, the default font, then takes this font's
    // blank. False only when there is not even that.
    bool TryGetCharacter(char32_t code, FontCharacter& character);
    // This font's own face only.
    const Glyph* TryGetGlyph(char32_t code);
    // Makes the glyphs of all these characters now.
    void AddCharacters(std::string_view text);

    static Ref<Font> Default();
    static void SetDefault(Ref<Font> font);
    static std::vector<Ref<Font>>& GlobalFallbacks();

private:
    void Open();
    const Glyph* MakeGlyph(char32_t code);
    bool FindAnywhere(char32_t code, FontCharacter& character);
    void Place(Glyph& glyph, int width, int height);

    Recipe recipe_;
    FontMetrics metrics_;
    std::unique_ptr<FontFace> face_;
    // Null for characters that the face lacks.
    std::unordered_map<char32_t, std::unique_ptr<Glyph>> glyphs_;
    struct Resolved {
        FontCharacter character;
        // Of the fallback that draws it.
        Life fontLife;
    };
    Resolved& SlotOf(char32_t code);
    // By code, 256 to a page: every letter of every text is looked up here, and most texts use one page.
    std::vector<std::unique_ptr<std::array<Resolved, 256>>> resolved_;
    std::vector<std::unique_ptr<GlyphPage>> pages_;
    // A glyph has its place from the beginning, and its picture once somebody looks at the pages: texts are
    // also laid out where nothing is drawn.
    struct Outstanding;
    mutable std::vector<Outstanding> outstanding_;
    // Rows of glyphs in the last page.
    int penX_ = 0, penY_ = 0, rowHeight_ = 0;
};

}  // namespace engine
