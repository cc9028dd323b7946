#pragma once

#include "engine/base/event.h"
#include "engine/language/text_receiver.h"
#include "engine/text/text_layout.h"
#include "engine/ui/graphics/graphic.h"
#include "engine/ui/layout/layout_source.h"
#include "engine/ui/text/sprite_sheet.h"

#include <functional>
#include <string>
#include <string_view>

namespace engine {

// Shows a text on a canvas. All measures are right as soon as the text is set, also on inactive objects.
class Label : public Graphic, public LayoutSource, public TextReceiver {
public:
    void ReceiveText(const std::string& text) override { SetText(text); }

    // As it was set, before the preprocessor.
    const std::string& Text() const { return text_; }
    // Setting the same text again costs nothing; a text that fits the old one's memory allocates nothing.
    void SetText(std::string_view text);

    const TextStyle& Style() const { return style_; }
    void SetStyle(const TextStyle& style);
    // Font, size, weight, alignment, spacing, colour, material and sheet.
    void CopyStyleFrom(const Label& other);

    engine::Font* Font() const { return style_.font.Get(); }
    void SetFont(Ref<engine::Font> font) { Change(&TextStyle::font, std::move(font)); }
    float Size() const { return style_.size; }
    void SetSize(float size) { Change(&TextStyle::size, size); }
    bool IsBold() const { return style_.isBold; }
    void SetBold(bool isBold) { Change(&TextStyle::isBold, isBold); }
    HorizontalAlign Horizontal() const { return style_.horizontal; }
    void SetHorizontal(HorizontalAlign align) { Change(&TextStyle::horizontal, align); }
    VerticalAlign Vertical() const { return style_.vertical; }
    void SetVertical(VerticalAlign align) { Change(&TextStyle::vertical, align); }
    bool Wraps() const { return style_.wraps; }
    void SetWraps(bool wraps) { Change(&TextStyle::wraps, wraps); }
    bool HasAutoSize() const { return style_.hasAutoSize; }
    void SetAutoSize(bool has) { Change(&TextStyle::hasAutoSize, has); }
    void SetAutoSizeRange(float min, float max);
    // Left, bottom, right, top.
    Vector4 Margins() const { return style_.margins; }
    void SetMargins(const Vector4& margins) { Change(&TextStyle::margins, margins); }
    float LineSpacing() const { return style_.lineSpacing; }
    void SetLineSpacing(float spacing) { Change(&TextStyle::lineSpacing, spacing); }
    float ParagraphSpacing() const { return style_.paragraphSpacing; }
    void SetParagraphSpacing(float spacing) { Change(&TextStyle::paragraphSpacing, spacing); }
    float CharacterSpacing() const { return style_.characterSpacing; }
    void SetCharacterSpacing(float spacing) { Change(&TextStyle::characterSpacing, spacing); }
    bool HasMarkup() const { return style_.hasMarkup; }
    void SetMarkup(bool has) { Change(&TextStyle::hasMarkup, has); }

    // Pictures for <sprite>, asked before the default sheet.
    SpriteSheet* Sheet() const { return sheet_.Get(); }
    void SetSheet(Ref<SpriteSheet> sheet);
    // Sees every text that is set, and gives what is shown.
    void SetPreprocessor(std::function<std::string(const std::string&)> preprocess);

    // Without a limit to its width.
    Vector2 PreferredSize() const { return Measure(0.0f); }
    float PreferredHeight(float width) const { return Measure(width).y; }
    // Of the lines as they are laid out in the present rectangle.
    Vector2 DrawnSize();
    const TextLayout& Layout();
    // The id of the link under a point of the screen; null when there is none.
    const std::string* LinkAt(Vector2 screenPoint);

    // One for each character that is shown; tags are none.
    struct Letter {
        // Blanks have no quad.
        bool isVisible = false;
        std::uint32_t firstVertex = 0;
    };
    // Builds the mesh afresh, which undoes what was done to it, and says where in it each letter lies. Its
    // four vertices may be moved in Mesh().Vertices(); UploadMesh() shows them so until the next rebuild.
    const std::vector<Letter>& RebuildLetters();

    // Names every label whose text has changed, once for each change, when it is laid out. Listeners may
    // rebuild layouts; that alone tells nothing new.
    static Event<Label&>& TextChanged();

    void OnPopulateMesh(GraphicMesh& mesh) override;
    void OnPrepare() override;
    LayoutSizes Measure(LayoutAxis axis) override;

private:
    template <class T>
    void Change(T TextStyle::*field, std::type_identity_t<T> value) {
        if (style_.*field == value) return;
        style_.*field = std::move(value);
        MarkText();
    }
    void MarkText();
    Vector2 Measure(float width) const;
    TextStyle ShownStyle() const;
    const std::string& ShownText() const { return preprocess_ ? processed_ : text_; }
    PictureSource Pictures() const;
    void UpdateLayout();

    std::string text_, processed_;
    TextStyle style_;
    Ref<SpriteSheet> sheet_;
    std::function<std::string(const std::string&)> preprocess_;
    TextLayout layout_;
    // Of each quad of the layout, in the mesh.
    std::vector<std::uint32_t> firstVertices_;
    std::vector<Letter> letters_;
    Vector2 layoutArea_;
    bool isLayoutMarked_ = true;
    bool hasNews_ = false;
    // Without a limit, and at the last width that was asked for: layouts ask several times.
    mutable Vector2 preferred_, wrapped_;
    mutable float wrapWidth_ = 0;
    mutable bool isPreferredKnown_ = false;
};

}  // namespace engine
