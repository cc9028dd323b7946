#pragma once

#include "core/prelude.h"
#include "engine/render/draw_list.h"
#include "engine/text/font.h"

#include <optional>

namespace game {

// The texts of one layer of the interface, as quads out of the font's pages, and the measures that layout
// needs. Texts are UTF-8; the text of a field comes as characters, which is what its caret counts. A size of
// 0 or less is the renderer's own.
class VeskTextRenderer {
public:
    // Quads that follow each other in the mesh and lie on one page of one font.
    struct PageRun {
        Ref<Font> font;
        int page = 0;
        std::size_t vertexCount = 0;
    };

    VeskTextRenderer() { LoadFont(); }

    // Without any font all text is invisible and measures nothing.
    void LoadFont();
    void SetFontSize(float size) { fontSize_ = size; }
    void SetSharpness(float sharpness);
    Font* FontAsset() const { return fontAsset_.Get(); }
    const Material* FontMaterial() const { return fontMaterial_.get(); }
    // A character that no font has is a blank.
    bool TryGetCharacter(char32_t code, FontCharacter& character) const;

    // `position` is the top left corner of the first line. Answers the widest line, and the height of one.
    Vector2 AddText(std::string_view text, Vector2 position, Color32 color, float fontSize);
    Vector2 CalcTextSize(std::string_view text, float fontSize) const;
    float CalcTextWidth(std::u32string_view text, int startIndex, int length, float fontSize) const;
    // The place of the caret that is nearest to this distance from the text's beginning.
    int GetCharIndexAtX(std::u32string_view text, float localX, float fontSize) const;
    // The text itself when it fits, else as much of it as fits with "..." behind.
    std::string FitText(std::string_view text, float width, float fontSize) const;

    // Unlike a draw list's, the new clip replaces the one before.
    void PushClipRect(const Rect& rect) { clipRectStack_.push_back(rect); }
    void PopClipRect();
    std::optional<Rect> CurrentClipRect() const;

    void Clear(Vector2 screenSize);
    void BuildMesh();
    std::span<const Vertex> TextMesh() const { return textMesh_; }
    std::span<const PageRun> TextMeshRuns() const { return textMeshRuns_; }

private:
    float SizeOrOwn(float fontSize) const { return fontSize > 0 ? fontSize : fontSize_; }
    float LineHeight(float fontSize) const;
    float AdvanceOf(char32_t code, float fontSize) const;
    void AddGlyph(const FontCharacter& character, Vector2 pen, Color32 color, float fontSize);

    Ref<Font> fontAsset_;
    std::unique_ptr<Material> fontMaterial_;
    float fontSize_ = 15;
    float screenHeight_ = 0;
    std::vector<Vertex> vertices_, textMesh_;
    std::vector<PageRun> runs_, textMeshRuns_;
    std::vector<Rect> clipRectStack_;
};

}  // namespace game
