#include "engine/text/font_face.h"

#include "engine/base/error.h"

#include <ft2build.h>
#include FT_FREETYPE_H

#include <filesystem>

namespace engine {
namespace {

float FromFixed(FT_Pos value) {
    return static_cast<float>(value) / 64;
}

}  // namespace

struct FontFace::Handles {
    FT_Library library = nullptr;
    FT_Face face = nullptr;
    ~Handles() {
        if (face) FT_Done_Face(face);
        if (library) FT_Done_FreeType(library);
    }
};

FontFace::FontFace(const std::string& path, int faceIndex, float pixelSize)
    : handles_(std::make_unique<Handles>()) {
    const auto check = [&](FT_Error error, const char* what) {
        if (error) throw Error(ErrorKind::BadContent, "Font '" + path + "': " + what + ".");
    };
    check(FT_Init_FreeType(&handles_->library), "the font library doesn't start");
    check(FT_New_Face(handles_->library, path.c_str(), faceIndex, &handles_->face), "it can't be read");
    check(FT_Set_Char_Size(handles_->face, 0, static_cast<FT_F26Dot6>(pixelSize * 64), 72, 72),
          "it has no such size");
}

FontFace::~FontFace() = default;

FontFace::LineMetrics FontFace::Lines() const {
    const FT_Size_Metrics& metrics = handles_->face->size->metrics;
    return {FromFixed(metrics.height), FromFixed(metrics.ascender), FromFixed(metrics.descender)};
}

bool FontFace::TryDraw(char32_t code, Bitmap& bitmap) const {
    const FT_Face face = handles_->face;
    const FT_UInt index = FT_Get_Char_Index(face, code);
    if (index == 0) return false;
    // Unhinted: the field is drawn at every size.
    if (FT_Load_Glyph(face, index, FT_LOAD_NO_HINTING | FT_LOAD_NO_BITMAP) ||
        FT_Render_Glyph(face->glyph, FT_RENDER_MODE_NORMAL))
        return false;
    const FT_Bitmap& drawn = face->glyph->bitmap;
    bitmap.width = static_cast<int>(drawn.width);
    bitmap.height = static_cast<int>(drawn.rows);
    bitmap.left = face->glyph->bitmap_left;
    bitmap.top = face->glyph->bitmap_top;
    bitmap.advance = static_cast<float>(face->glyph->linearHoriAdvance) / 65536;
    bitmap.coverage.resize(static_cast<std::size_t>(drawn.width) * drawn.rows);
    for (unsigned row = 0; row < drawn.rows; ++row)
        std::copy_n(drawn.buffer + static_cast<std::ptrdiff_t>(row) * drawn.pitch, drawn.width,
                    bitmap.coverage.begin() + static_cast<std::ptrdiff_t>(row * drawn.width));
    return true;
}

std::string FindFontFile(const std::vector<std::string>& folders, const std::string& file) {
    namespace fs = std::filesystem;
    for (const std::string& folder : folders) {
        std::error_code ignored;
        for (fs::recursive_directory_iterator
                 at(folder, fs::directory_options::skip_permission_denied, ignored),
             end;
             at != end; at.increment(ignored)) {
            if (ignored) break;
            if (at->path().filename() == file) return at->path().string();
        }
    }
    return {};
}

}  // namespace engine
