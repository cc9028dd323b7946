#include "engine/text/font.h"

#include "engine/base/log.h"
#include "engine/base/text.h"
#include "engine/registry/register.h"
#include "engine/text/distance_field.h"
#include "engine/text/font_face.h"

#include <algorithm>
#include <cmath>

namespace engine {
namespace {

const std::vector<std::string>& Folders() {
    static const std::vector<std::string> folders{"/usr/share/fonts", "/usr/local/share/fonts"};
    return folders;
}
Ref<Font>& DefaultFont() {
    static Ref<Font> font;
    return font;
}

REGISTER_TYPE(Font)
    .Property(
        "file", [](Font& f) { return f.EditRecipe().file; },
        [](Font& f, const std::string& v) { f.EditRecipe().file = v; })
    .Property(
        "faceIndex", [](Font& f) { return f.EditRecipe().faceIndex; },
        [](Font& f, int v) { f.EditRecipe().faceIndex = v; })
    .Property(
        "pointSize", [](Font& f) { return f.EditRecipe().pointSize; },
        [](Font& f, float v) { f.EditRecipe().pointSize = v; })
    .Property(
        "margin", [](Font& f) { return f.EditRecipe().margin; },
        [](Font& f, int v) { f.EditRecipe().margin = v; })
    .Field("fallbacks", &Font::fallbacks)
    .Field("bold", &Font::bold);

}  // namespace

struct Font::Outstanding {
    int page, x, y;
    FontFace::Bitmap bitmap;
};

Font::Font(std::string name, const Recipe& recipe) : recipe_(recipe) {
    SetAssetName(std::move(name));
    Open();
}

void Font::OnAssetEnabled() {
    try {
        Open();
    } catch (const Error& error) {
        LogWarning(error.Message());
        // Lines as high as those of most typefaces.
        metrics_ = {recipe_.pointSize, 1, recipe_.pointSize * 1.4f, recipe_.pointSize * 1.1f,
                    recipe_.pointSize * -0.3f};
    }
}

void Font::Open() {
    const std::string path = FindFontFile(Folders(), recipe_.file);
    if (path.empty())
        throw Error(ErrorKind::FileNotFound,
                    "Font '" + Name() + "': there is no file '" + recipe_.file + "'.");
    // Drawn at double size, so that the field keeps what lies between its texels.
    face_ = std::make_unique<FontFace>(path, recipe_.faceIndex, recipe_.pointSize * 2);
    const FontFace::LineMetrics lines = face_->Lines();
    metrics_ = {recipe_.pointSize, 1, lines.lineHeight / 2, lines.ascent / 2, lines.descent / 2};
}

Font::Font() = default;
Font::~Font() = default;

Ref<Font> Font::Default() {
    return DefaultFont();
}
void Font::SetDefault(Ref<Font> font) {
    DefaultFont() = std::move(font);
}
std::vector<Ref<Font>>& Font::GlobalFallbacks() {
    static std::vector<Ref<Font>> fonts;
    return fonts;
}

Font::Resolved& Font::SlotOf(char32_t code) {
    const std::size_t page = code >> 8;
    if (page >= resolved_.size()) resolved_.resize(page + 1);
    if (!resolved_[page]) resolved_[page] = std::make_unique<std::array<Resolved, 256>>();
    return (*resolved_[page])[code & 255];
}

bool Font::TryGetCharacter(char32_t code, FontCharacter& character) {
    constexpr char32_t kLast = 0x10FFFF;
    Resolved& known = SlotOf(std::min(code, kLast));
    if (known.fontLife.IsAlive()) {
        character = known.character;
        return true;
    }
    if (!FindAnywhere(code, character)) return false;
    // A blank stands in only until a fallback knows better.
    if (character.code == code) known = {character, character.font->GetLife()};
    return true;
}

bool Font::FindAnywhere(char32_t code, FontCharacter& character) {
    const auto take = [&](Font* font, char32_t wanted) {
        const Glyph* glyph = font ? font->TryGetGlyph(wanted) : nullptr;
        if (glyph) character = {wanted, glyph, font, 1};
        return glyph != nullptr;
    };
    if (take(this, code)) return true;
    for (const Ref<Font>& font : fallbacks)
        if (take(font.Get(), code)) return true;
    for (const Ref<Font>& font : GlobalFallbacks())
        if (take(font.Get(), code)) return true;
    return take(Default().Get(), code) || take(this, U' ');
}

const Glyph* Font::TryGetGlyph(char32_t code) {
    const auto found = glyphs_.find(code);
    return found != glyphs_.end() ? found->second.get() : MakeGlyph(code);
}

void Font::AddCharacters(std::string_view text) {
    FontCharacter ignored;
    for (std::size_t at = 0; at < text.size();) TryGetCharacter(NextCharacter(text, at), ignored);
}

const Glyph* Font::MakeGlyph(char32_t code) {
    auto& slot = glyphs_[code];
    FontFace::Bitmap bitmap;
    if (!face_ || !face_->TryDraw(code, bitmap)) return nullptr;
    slot = std::make_unique<Glyph>();
    slot->advance = bitmap.advance / 2;
    if (bitmap.width == 0 || bitmap.height == 0) return slot.get();

    const int margin = recipe_.margin;
    const int width = FieldLength(bitmap.width, margin), height = FieldLength(bitmap.height, margin);
    slot->bearingX = static_cast<float>(bitmap.left) / 2;
    slot->bearingY = static_cast<float>(bitmap.top) / 2;
    // Whole texels, so that the quad and the field agree.
    slot->width = static_cast<float>(width - 2 * margin);
    slot->height = static_cast<float>(height - 2 * margin);
    Place(*slot, width, height);
    outstanding_.push_back({slot->page, penX_ - width, penY_, std::move(bitmap)});
    return slot.get();
}

const std::vector<std::unique_ptr<GlyphPage>>& Font::Pages() const {
    for (const auto& [index, x, y, bitmap] : outstanding_) {
        const std::vector<std::uint8_t> field =
            MakeDistanceField(bitmap.coverage, bitmap.width, bitmap.height, recipe_.margin);
        const int width = FieldLength(bitmap.width, recipe_.margin),
                  height = FieldLength(bitmap.height, recipe_.margin);
        GlyphPage& page = *pages_[static_cast<std::size_t>(index)];
        page.pixels.resize(static_cast<std::size_t>(page.width) * static_cast<std::size_t>(page.height));
        for (int row = 0; row < height; ++row)
            std::copy_n(field.begin() + row * width, width,
                        page.pixels.begin() + (y + height - 1 - row) * page.width + x);
        page.changedFrom = page.changedFrom == page.changedTo ? y : std::min(page.changedFrom, y);
        page.changedTo = std::max(page.changedTo, y + height);
        ++page.revision;
    }
    outstanding_.clear();
    return pages_;
}

void Font::Place(Glyph& glyph, int width, int height) {
    const int size = recipe_.pageSize;
    if (penX_ + width > size) {
        penX_ = 0;
        penY_ += rowHeight_;
        rowHeight_ = 0;
    }
    if (pages_.empty() || penY_ + height > size) {
        auto page = std::make_unique<GlyphPage>();
        page->width = page->height = size;
        pages_.push_back(std::move(page));
        penX_ = penY_ = rowHeight_ = 0;
    }
    const auto margin = static_cast<float>(recipe_.margin);
    glyph.page = static_cast<int>(pages_.size()) - 1;
    glyph.place = {static_cast<float>(penX_) + margin, static_cast<float>(penY_) + margin, glyph.width,
                   glyph.height};
    penX_ += width;
    rowHeight_ = std::max(rowHeight_, height);
}

}  // namespace engine
