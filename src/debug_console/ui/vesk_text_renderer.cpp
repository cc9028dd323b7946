/*
 * Lays out text as textured quads and measures it. LoadFont must come first; without a font,
 * AddText draws nothing and sizes and widths come out as zero. AddText walks the characters with a
 * pen, and each glyph is placed, clipped and appended to a run of its font and page, so that the
 * render pass needs one texture per run. Measuring uses the same advances, so measured and drawn
 * places agree. Clear opens a frame, and BuildMesh copies it for drawing.
 */
#include "debug_console/ui/vesk_text_renderer.h"

#include "debug_console/ui/vesk_draw_list.h"
#include "engine/base/unicode.h"
#include "engine/ui/text/font_textures.h"

namespace game {
namespace {

// Half of a made-up bold: small light letters on a dark window look thin without it.
constexpr float kFaceWeight = 0.06f;
// In font sizes. The widgets are laid out for a face of usual proportions; Chinese faces claim much more room
// above and below than their glyphs take, and would sit too low in every field.
constexpr float kHighestAscent = 0.93f, kTallestLine = 1.15f;

float ScaleOf(const FontCharacter& character, float fontSize) {
    // The character brings its own font, so glyphs of fonts made at different sizes come out
    // alike: made at 90 and drawn at 15, the scale is 1/6.
    return fontSize / character.font->Metrics().pointSize;
}

// Whole pixels, so that edges stay sharp.
Rect PlaceOf(const FontCharacter& character, Vector2 pen, float scale) {
    const Glyph& glyph = *character.glyph;
    const FontMetrics& metrics = character.font->Metrics();
    // With a point size of 90 and an ascent of 104, the cap takes 83.7, which lifts the glyph.
    const float ascent = std::min(metrics.ascentLine, kHighestAscent * metrics.pointSize);
    return {std::floor(pen.x + scale * glyph.bearingX + 0.5f),
            std::floor(pen.y + scale * ascent - scale * glyph.bearingY + 0.5f),
            std::ceil(scale * glyph.width), std::ceil(scale * glyph.height)};
}

Rect UvOf(const FontCharacter& character) {
    const Rect& texels = character.glyph->place;
    const GlyphPage& page = *character.font->Pages().at(static_cast<std::size_t>(character.glyph->page));
    const auto width = static_cast<float>(page.width), height = static_cast<float>(page.height);
    // Half a texel is left off at each side, so that smoothing doesn't fetch the neighbouring
    // glyph: 20 texels from 10 on are read from 10.5 to 29.5.
    return {(texels.x + 0.5f) / width, (texels.y + 0.5f) / height, (texels.width - 1) / width,
            (texels.height - 1) / height};
}

}  // namespace

void VeskTextRenderer::LoadFont() {
    fontAsset_ = Load<Font>("Fonts/VeskUI_Font SDF");
    if (!fontAsset_) fontAsset_ = DefaultFont();
    if (!fontAsset_) return GameLog::LogWarning("[VeskTextRenderer] 未找到字体资源！");
    // A copy, so that the settings below don't reach other text drawn with the shared material.
    fontMaterial_ = TextMaterial(false, fontAsset_->Margin()).Copy();
    fontMaterial_->SetFloat(PropertyIdOf("_Softness"), 0);
    fontMaterial_->SetFloat(PropertyIdOf("_FaceDilate"), kFaceWeight);
}

void VeskTextRenderer::SetSharpness(float sharpness) {
    if (!fontMaterial_) return;
    fontMaterial_->SetFloat(PropertyIdOf("_Softness"), Clamp01(1 - sharpness));
    fontMaterial_->SetFloat(PropertyIdOf("_FaceDilate"), 0.1f);
}

bool VeskTextRenderer::TryGetCharacter(char32_t code, FontCharacter& character) const {
    return fontAsset_ && fontAsset_->TryGetCharacter(code, character) && character.glyph;
}

float VeskTextRenderer::LineHeight(float fontSize) const {
    const FontMetrics& metrics = fontAsset_->Metrics();
    return fontSize * std::min(metrics.lineHeight / metrics.pointSize, kTallestLine);
}

float VeskTextRenderer::AdvanceOf(char32_t code, float fontSize) const {
    FontCharacter character;
    // An unknown character takes half the font size, 7.5 at 15, just as AddText moves its pen.
    return TryGetCharacter(code, character) ? ScaleOf(character, fontSize) * character.glyph->advance
                                            : fontSize * 0.5f;
}

Vector2 VeskTextRenderer::AddText(std::string_view text, Vector2 position, Color32 color, float fontSize) {
    if (!fontAsset_ || text.empty()) return {};
    fontSize = SizeOrOwn(fontSize);
    Vector2 pen = position;
    float widest = 0;
    for (std::size_t at = 0; at < text.size();) {
        const char32_t code = NextCharacter(text, at);
        if (code == '\n') {
            pen = {position.x, pen.y + LineHeight(fontSize)};
        } else if (FontCharacter character; TryGetCharacter(code, character)) {
            AddGlyph(character, pen, color, fontSize);
            pen.x += ScaleOf(character, fontSize) * character.glyph->advance;
        } else {
            pen.x += fontSize * 0.5f;
        }
        widest = std::max(widest, pen.x - position.x);
    }
    return {widest, LineHeight(fontSize)};
}

void VeskTextRenderer::AddGlyph(const FontCharacter& character, Vector2 pen, Color32 color, float fontSize) {
    const int page = character.glyph->page;
    if (page < 0) return;
    const float scale = ScaleOf(character, fontSize);
    const Rect whole = PlaceOf(character, pen, scale);
    const Rect shown =
        clipRectStack_.empty() ? whole : VeskDrawList::RectIntersect(whole, clipRectStack_.back());
    // Leaving here also keeps the divisions below from a glyph of no width or height, such as a
    // blank.
    if (shown.width <= 0 || shown.height <= 0) return;

    // The page counts upwards, the interface downwards.
    const Rect uv = UvOf(character);
    // The texture is cut in the same share as the glyph. If one from 100 to 120 is cut at 115, its
    // lowest quarter goes: the texture starts 5/20 higher and keeps 15/20 of its height.
    const Rect shownUv{uv.x + uv.width * (shown.x - whole.x) / whole.width,
                       uv.y + uv.height * (whole.YMax() - shown.YMax()) / whole.height,
                       uv.width * shown.width / whole.width, uv.height * shown.height / whole.height};
    AppendVeskQuad(vertices_, {shown.x, screenHeight_ - shown.YMax(), shown.width, shown.height}, shownUv,
                   color, scale);
    // A new run begins only where font or page changes, so the order of drawing is kept. Counts
    // must add up to the vertices, since the render pass cuts the mesh by them.
    if (runs_.empty() || runs_.back().font.Get() != character.font || runs_.back().page != page)
        runs_.push_back({character.font, page});
    runs_.back().vertexCount += 4;
}

Vector2 VeskTextRenderer::CalcTextSize(std::string_view text, float fontSize) const {
    if (!fontAsset_ || text.empty()) return {};
    fontSize = SizeOrOwn(fontSize);
    float widest = 0, width = 0, lines = 1;
    for (std::size_t at = 0; at < text.size();) {
        const char32_t code = NextCharacter(text, at);
        // A break at the very end counts too: one letter and a break measure two lines high.
        if (code == '\n') ++lines;
        width = code == '\n' ? 0 : width + AdvanceOf(code, fontSize);
        widest = std::max(widest, width);
    }
    return {widest, LineHeight(fontSize) * lines};
}

float VeskTextRenderer::CalcTextWidth(std::u32string_view text, int startIndex, int length,
                                      float fontSize) const {
    if (!fontAsset_ || startIndex < 0 || startIndex >= std::ssize(text) || length <= 0) return 0;
    float width = 0;
    for (const char32_t code :
         text.substr(static_cast<std::size_t>(startIndex), static_cast<std::size_t>(length)))
        width += AdvanceOf(code, SizeOrOwn(fontSize));
    return width;
}

int VeskTextRenderer::GetCharIndexAtX(std::u32string_view text, float localX, float fontSize) const {
    if (!fontAsset_) return 0;
    int index = 0;
    float x = 0;
    for (const char32_t code : text) {
        const float advance = AdvanceOf(code, SizeOrOwn(fontSize));
        // The middle of a character decides: with two of width 8, 3 gives 0, 5 gives 1 and 13
        // gives 2, the places between characters.
        if (localX < x + advance / 2) break;
        x += advance;
        ++index;
    }
    return index;
}

std::string VeskTextRenderer::FitText(std::string_view text, float width, float fontSize) const {
    if (CalcTextSize(text, fontSize).x <= width) return std::string(text);
    float used = CalcTextSize("...", fontSize).x;
    std::size_t kept = 0;
    // kept follows only when a character has fitted, so the cut never splits one. With width 50,
    // dots of 12 and characters of 10, three stay, as a fourth would make 52. The dots are added
    // even where they alone are too wide.
    for (std::size_t at = 0; at < text.size(); kept = at) {
        used += AdvanceOf(NextCharacter(text, at), SizeOrOwn(fontSize));
        if (used > width) break;
    }
    return std::string(text.substr(0, kept)) + "...";
}

void VeskTextRenderer::PopClipRect() {
    if (!clipRectStack_.empty()) clipRectStack_.pop_back();
}

std::optional<Rect> VeskTextRenderer::CurrentClipRect() const {
    return clipRectStack_.empty() ? std::nullopt : std::optional(clipRectStack_.back());
}

void VeskTextRenderer::Clear(Vector2 screenSize) {
    screenHeight_ = screenSize.y;
    vertices_.clear();
    runs_.clear();
    clipRectStack_.clear();
}

void VeskTextRenderer::BuildMesh() {
    // Runs count into the vertices, so both are copied together.
    textMesh_ = vertices_;
    textMeshRuns_ = runs_;
}

}  // namespace game
