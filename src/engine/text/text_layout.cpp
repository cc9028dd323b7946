#include "engine/text/text_layout.h"

#include "engine/base/text.h"
#include "engine/text/whole_words.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <span>

namespace engine {
namespace {

bool IsBreakingBlank(char32_t code) {
    return code == U' ' || code == U'\t' || code == 0x3000 || code == 0x200B;
}

// It joins the words on its two sides, in any script.
constexpr char32_t kFixedBlank = 0xA0;

// Scripts written without blanks: a line may end after any character.
bool IsIdeographic(char32_t code) {
    return (code >= 0x2E80 && code < 0xA4D0) || (code >= 0xAC00 && code < 0xD7B0) ||
           (code >= 0xF900 && code < 0xFB00) || (code >= 0xFE30 && code < 0xFE50) ||
           (code >= 0xFF00 && code < 0xFFEF) || code >= 0x20000;
}
// Punctuation that never begins a line, and what never ends one.
bool StaysWithPrevious(char32_t code) {
    constexpr std::u32string_view kClosing = U"、。，．：；？！）］｝〕〉》」』】〗”’…ー々,.:;?!)]}%";
    return kClosing.find(code) != kClosing.npos;
}
bool StaysWithNext(char32_t code) {
    constexpr std::u32string_view kOpening = U"（［｛〔〈《「『【〖“‘([{";
    return kOpening.find(code) != kOpening.npos;
}

bool MayBreakBetween(char32_t before, char32_t after) {
    // Most texts are made of such pairs.
    if (before < 0x80 && after < 0x80 && before != U'-') return false;
    if (before == kFixedBlank || after == kFixedBlank) return false;
    if (StaysWithPrevious(after) || StaysWithNext(before)) return false;
    // "long-lived", but not "-25%".
    if (before == U'-') return after < U'0' || after > U'9';
    if (before == 0x2014) return after != 0x2014;
    return IsIdeographic(before) || IsIdeographic(after);
}

// "0.6 s", "2 → 3" and "range +5" each stay on one line.
bool IsJoinedByBlank(char32_t before, char32_t after, char32_t next) {
    constexpr char32_t kArrow = U'→';
    if (before == kArrow || after == kArrow) return true;
    if (after == U'+' || after == U'-') return IsDigit(next) && !StaysWithPrevious(before);
    return after == U's' && IsDigit(before) && !IsLetterOrDigit(next);
}

// Pictures stand among letters like Chinese characters.
bool MayBreakBefore(const std::vector<MarkupCharacter>& characters, int index) {
    const int count = static_cast<int>(characters.size());
    const auto codeAt = [&](int i) {
        if (i < 0 || i >= count) return U'\n';
        const MarkupCharacter& character = characters[static_cast<std::size_t>(i)];
        return character.sprite >= 0 ? U'中' : character.code;
    };
    const char32_t before = codeAt(index - 1), after = codeAt(index);
    if (IsBreakingBlank(after)) return false;
    if (IsBreakingBlank(before)) return !IsJoinedByBlank(codeAt(index - 2), after, codeAt(index + 1));
    if (!MayBreakBetween(before, after)) return false;
    if (!IsIdeographic(before) || StaysWithPrevious(before)) return true;
    // In "射程 +5" the figure's word is not torn either.
    int end = index;
    while (IsWithinWord(codeAt(end - 1), codeAt(end))) ++end;
    if (end > index && IsBreakingBlank(codeAt(end)) && !MayBreakBefore(characters, end + 1)) return false;
    // A Chinese word has no blanks: what leads up to a fixed one is taken for it.
    const auto isPartOfName = [](char32_t code) {
        return code == U'）' || IsDigit(code) || (IsIdeographic(code) && !StaysWithPrevious(code));
    };
    while (index < count && isPartOfName(codeAt(index))) ++index;
    return index == count || codeAt(index) != kFixedBlank;
}

// Where a line ends that has no place for it: "range +5" is parted before "+5" is torn.
int PlaceToCut(const std::vector<MarkupCharacter>& characters, int begin, int end) {
    for (int at = end; at > begin + 1; --at)
        if (IsBreakingBlank(characters[static_cast<std::size_t>(at - 1)].code)) return at;
    return end;
}

// These marks have one code for Latin and Chinese texts, and a Chinese typeface draws them its own way:
// quotes as wide as a character, which tears a hole into "it’s", and dots half-way up.
bool IsQuote(char32_t code) {
    return code == U'‘' || code == U'’' || code == U'“' || code == U'”';
}
bool IsSharedMark(char32_t code) {
    return IsQuote(code) || code == U'…';
}
// A paragraph with any Chinese in it is Chinese, so that both quotes around an English word agree; but what
// stands inside a Latin word belongs to the word.
bool StandsAmongLatin(const std::vector<MarkupCharacter>& characters, std::size_t index) {
    const auto isLetter = [](const MarkupCharacter& c) { return c.sprite < 0 && IsLetter(c.code); };
    const auto isChinese = [](const MarkupCharacter& c) { return c.sprite < 0 && IsIdeographic(c.code); };
    const auto isLatinLetter = [&](const MarkupCharacter& c) { return isLetter(c) && !isChinese(c); };
    if (index > 0 && index + 1 < characters.size() && isLatinLetter(characters[index - 1]) &&
        isLatinLetter(characters[index + 1]))
        return true;
    const auto endsLine = [](const MarkupCharacter& c) { return c.sprite < 0 && c.code == U'\n'; };
    const auto at = characters.begin() + static_cast<std::ptrdiff_t>(index);
    const auto begin = std::find_if(std::make_reverse_iterator(at), characters.rend(), endsLine).base();
    const auto end = std::find_if(at, characters.end(), endsLine);
    return std::none_of(begin, end, isChinese) && std::any_of(begin, end, isLetter);
}

bool IsDrawnForLatin(const Font& face, const Glyph& glyph, char32_t code) {
    constexpr float kWide = 0.9f, kRaised = 0.25f;
    const float size = face.Metrics().pointSize;
    return IsQuote(code) ? glyph.advance < kWide * size : glyph.bearingY < kRaised * size;
}
// From the first that draws it so, among the font and its fallbacks.
bool TryGetForLatin(Font& font, char32_t code, FontCharacter& character) {
    const auto take = [&](const Ref<Font>& face) {
        const Glyph* glyph = face ? face->TryGetGlyph(code) : nullptr;
        if (!glyph || !IsDrawnForLatin(*face, *glyph, code)) return false;
        character = {code, glyph, face.Get(), 1};
        return true;
    };
    return take(font) || std::any_of(font.fallbacks.begin(), font.fallbacks.end(), take) ||
           std::any_of(Font::GlobalFallbacks().begin(), Font::GlobalFallbacks().end(), take);
}

bool EndsPhrase(char32_t code) {
    constexpr std::u32string_view kMarks = U"、。，；：？！…";
    return IsBreakingBlank(code) || kMarks.find(code) != kMarks.npos;
}

// Parts a paragraph that needs several lines anew, so that they are about as long as each other and end with
// a phrase where they can. Centred lines that are merely filled leave a single character on the last one, and
// part Chinese words, which have no blanks. `positions` says how far each character stands from the text's
// beginning.
class LineBalancer {
public:
    LineBalancer(const std::vector<MarkupCharacter>& characters, const std::vector<float>& positions,
                 float limit)
        : characters_(characters), positions_(positions), limit_(limit) {}

    void Balance(std::span<TextLine> lines) {
        const int begin = lines.front().begin, end = lines.back().end;
        ideal_ = Width(begin, end) / static_cast<float>(lines.size());
        ends_.assign(1, {begin, 0, -1});
        // How well the text up to each end can be parted into one line, two lines and so on.
        std::size_t previous = 0;
        for (std::size_t line = 0; line < lines.size(); ++line) {
            const std::size_t first = ends_.size();
            const bool isLast = line + 1 == lines.size();
            for (int at = isLast ? end : ends_[previous].at + 1; at <= end; ++at)
                if (isLast || (at < end && MayBreakBefore(characters_, at)))
                    AddEnd(at, previous, first, isLast);
            if (ends_.size() == first) return;
            previous = first;
        }
        int from = static_cast<int>(ends_.size()) - 1;
        for (auto line = lines.rbegin(); line != lines.rend(); ++line) {
            line->end = ends_[static_cast<std::size_t>(from)].at;
            from = ends_[static_cast<std::size_t>(from)].from;
            line->begin = ends_[static_cast<std::size_t>(from)].at;
        }
    }

private:
    struct End {
        int at;
        float cost;
        int from;
    };
    // In squares of the limit: so much unevenness is worth a line that ends with a phrase, and so much more
    // one that ends with a word.
    static constexpr float kTornPhrase = 0.08f, kTornWord = 0.12f;

    float Width(int begin, int end) const {
        while (end > begin + 1 && IsBlank(end - 1)) --end;
        return positions_[static_cast<std::size_t>(end)] - positions_[static_cast<std::size_t>(begin)];
    }
    bool IsBlank(int index) const {
        const MarkupCharacter& character = characters_[static_cast<std::size_t>(index)];
        return character.sprite < 0 && (character.code == U'\n' || IsBreakingBlank(character.code));
    }
    float CostOfTearing(int at) const {
        const MarkupCharacter& before = characters_[static_cast<std::size_t>(at - 1)];
        const MarkupCharacter& after = characters_[static_cast<std::size_t>(at)];
        if (before.sprite >= 0 || after.sprite >= 0) return kTornPhrase;
        if (EndsPhrase(before.code)) return 0;
        return IsWithinWord(before.code, after.code) ? kTornPhrase + kTornWord : kTornPhrase;
    }
    void AddEnd(int at, std::size_t previous, std::size_t first, bool isLast) {
        const float torn = isLast ? 0 : CostOfTearing(at);
        End best{at, std::numeric_limits<float>::max(), -1};
        for (std::size_t from = previous; from < first && ends_[from].at < at; ++from) {
            const float width = Width(ends_[from].at, at);
            const float uneven = (width - ideal_) / limit_;
            const float cost = ends_[from].cost + uneven * uneven + torn;
            if (width <= limit_ && cost < best.cost) best = {at, cost, static_cast<int>(from)};
        }
        if (best.from >= 0) ends_.push_back(best);
    }

    const std::vector<MarkupCharacter>& characters_;
    const std::vector<float>& positions_;
    float limit_, ideal_ = 0;
    std::vector<End> ends_;
};

// More lines than that are there to be read, and would take too long.
constexpr std::size_t kMostBalancedLines = 8;

void BalanceParagraphs(const std::vector<MarkupCharacter>& characters, const std::vector<float>& positions,
                       float limit, std::span<TextLine> lines) {
    LineBalancer balancer(characters, positions, limit);
    const auto endsParagraph = [&](const TextLine& line) {
        return characters[static_cast<std::size_t>(line.end - 1)].code == U'\n';
    };
    for (std::size_t first = 0, next = 0; first < lines.size(); first = next) {
        while (next + 1 < lines.size() && !endsParagraph(lines[next])) ++next;
        ++next;
        if (next - first > 1 && next - first <= kMostBalancedLines)
            balancer.Balance(lines.subspan(first, next - first));
    }
}

bool HoldsOneCharacter(std::span<const MarkupCharacter> line) {
    return std::ranges::count_if(line, [](const MarkupCharacter& character) {
               return character.sprite >= 0 || (!StaysWithPrevious(character.code) &&
                                                !IsBreakingBlank(character.code) && character.code != U'\n');
           }) == 1;
}

Rect Including(const Rect& a, const Rect& b) {
    return Rect::FromMinMax({std::min(a.x, b.x), std::min(a.y, b.y)},
                            {std::max(a.XMax(), b.XMax()), std::max(a.YMax(), b.YMax())});
}

}  // namespace

void TextLayout::Resolve(const TextStyle& style, const PictureSource& pictures) {
    placed_.clear();
    Font* const regular = style.font.Get() ? style.font.Get() : Font::Default().Get();
    for (const MarkupCharacter& character : markup_.characters) {
        const MarkupState& state = markup_.states[static_cast<std::size_t>(character.state)];
        Placed& placed = placed_.emplace_back();
        const float spacing = style.characterSpacing * state.size / 100;
        if (character.sprite >= 0) {
            placed.picture =
                pictures ? pictures(markup_.sprites[static_cast<std::size_t>(character.sprite)]) : nullptr;
            placed.scale = state.size;
            placed.advance = placed.picture ? placed.picture->advance * state.size + spacing : 0;
            continue;
        }
        if (!regular || character.code == U'\n' || character.code == U'\r') continue;
        Font* font = state.isBold && regular->bold ? regular->bold.Get() : regular;
        FontCharacter found;
        const bool isForLatin = IsSharedMark(character.code) &&
                                StandsAmongLatin(markup_.characters, placed_.size() - 1) &&
                                TryGetForLatin(*font, character.code, found);
        if (!isForLatin && !font->TryGetCharacter(character.code == U'\t' ? U' ' : character.code, found))
            continue;
        const FontMetrics& metrics = found.font->Metrics();
        placed.glyph = found.glyph;
        placed.font = found.font;
        placed.scale =
            state.size / std::max(metrics.pointSize, 1.0f) * metrics.scale * found.scale * found.glyph->scale;
        placed.isEmboldened = state.isBold && !regular->bold;
        placed.advance =
            found.glyph->advance * placed.scale * (character.code == U'\t' ? 4.0f : 1.0f) + spacing;
    }
}

void TextLayout::MeasureLine(TextLine& line) const {
    line.width = 0;
    int last = line.end;
    // Blanks at the end hang over and count for nothing.
    while (last > line.begin &&
           (IsBreakingBlank(markup_.characters[static_cast<std::size_t>(last - 1)].code) ||
            markup_.characters[static_cast<std::size_t>(last - 1)].code == U'\n'))
        if (markup_.characters[static_cast<std::size_t>(last - 1)].sprite >= 0)
            break;
        else
            --last;
    for (int i = line.begin; i < last; ++i) line.width += placed_[static_cast<std::size_t>(i)].advance;
}

// The length of what moved down to a new line, and the last place where it may be parted.
void TextLayout::FindBreaks(int begin, int end, float& used, int& candidate) const {
    for (int i = begin; i < end; ++i) used += placed_[static_cast<std::size_t>(i)].advance;
    for (int i = begin + 1; i <= end; ++i)
        if (MayBreakBefore(markup_.characters, i)) candidate = i;
}

void TextLayout::BreakLines(const TextStyle& style, float width) {
    lines_.clear();
    hasCutWord_ = false;
    const auto& characters = markup_.characters;
    const int count = static_cast<int>(characters.size());
    const float limit = style.wraps && width > 0 ? width + 0.01f : std::numeric_limits<float>::max();
    int begin = 0, candidate = -1;
    float used = 0;
    const auto finish = [&](int end) {
        lines_.push_back({begin, end});
        begin = end;
        candidate = -1;
        used = 0;
    };
    for (int i = 0; i < count; ++i) {
        const MarkupCharacter& character = characters[static_cast<std::size_t>(i)];
        if (character.code == U'\n') {
            finish(i + 1);
            continue;
        }
        const float advance = placed_[static_cast<std::size_t>(i)].advance;
        if (character.sprite < 0 && IsBreakingBlank(character.code)) {
            used += advance;
            continue;
        }
        if (i > begin && MayBreakBefore(characters, i)) candidate = i;
        // What moves down may still be too long: then it is parted again.
        while (used + advance > limit && i > begin) {
            hasCutWord_ |= candidate <= begin;
            finish(candidate > begin ? candidate : PlaceToCut(characters, begin, i));
            FindBreaks(begin, i, used, candidate);
        }
        used += advance;
    }
    // Also an empty text has a line, and so has what follows a last line break.
    if (begin < count || lines_.empty() || characters.back().code == U'\n') lines_.push_back({begin, count});
    const bool isCentred =
        style.horizontal == HorizontalAlign::Center || style.horizontal == HorizontalAlign::Geometry;
    if (lines_.size() < 2 || hasCutWord_) return;
    if (!isCentred) return BringWordsDown(limit);
    std::vector<float> positions{0};
    for (const Placed& placed : placed_) positions.push_back(positions.back() + placed.advance);
    BalanceParagraphs(characters, positions, limit, lines_);
}

// Where a Chinese paragraph would end with a single character on a line of its own, the word before it comes
// down too.
void TextLayout::BringWordsDown(float limit) {
    const std::span characters = markup_.characters;
    const auto codeAt = [&](int i) { return characters[static_cast<std::size_t>(i)].code; };
    const auto charactersOf = [&](const TextLine& line) {
        return characters.subspan(static_cast<std::size_t>(line.begin),
                                  static_cast<std::size_t>(line.end - line.begin));
    };
    for (std::size_t i = 1; i < lines_.size(); ++i) {
        TextLine &before = lines_[i - 1], &last = lines_[i];
        const char32_t tail = codeAt(before.end - 1);
        const bool beginsParagraph = tail == U'\n' || last.begin == last.end;
        const bool endsParagraph = i + 1 == lines_.size() || codeAt(last.end - 1) == U'\n';
        if (beginsParagraph || !endsParagraph || !HoldsOneCharacter(charactersOf(last)) ||
            (!IsIdeographic(tail) && !IsIdeographic(codeAt(last.begin))))
            continue;
        int begin = last.begin - 1;
        while (begin > before.begin &&
               (!MayBreakBefore(markup_.characters, begin) || IsWithinWord(codeAt(begin - 1), codeAt(begin))))
            --begin;
        TextLine longer{begin, last.end};
        MeasureLine(longer);
        if (begin > before.begin && longer.width <= limit) before.end = last.begin = begin;
    }
}

void TextLayout::Arrange(std::string_view text, const TextStyle& style, float size, float width,
                         const PictureSource& pictures) {
    fontSize_ = size;
    ReadMarkup(text, size, style.isBold, style.hasMarkup, markup_);
    Resolve(style, pictures);
    BreakLines(style, width);

    const Font* base = style.font.Get() ? style.font.Get() : Font::Default().Get();
    size_ = {};
    if (!base) return;
    const FontMetrics& metrics = base->Metrics();
    float top = 0;
    for (std::size_t i = 0; i < lines_.size(); ++i) {
        TextLine& line = lines_[i];
        MeasureLine(line);
        // The tallest size of the line decides; an empty line counts with the size around it.
        float tallest = 0;
        for (int c = line.begin; c < line.end; ++c)
            tallest = std::max(
                tallest,
                markup_
                    .states[static_cast<std::size_t>(markup_.characters[static_cast<std::size_t>(c)].state)]
                    .size);
        if (tallest == 0) tallest = size;
        const float scale = tallest / metrics.pointSize * metrics.scale;
        line.ascent = metrics.ascentLine * scale;
        line.height = metrics.lineHeight * scale;
        line.baseline = -(top + line.ascent);
        const bool endsParagraph =
            line.end > line.begin && markup_.characters[static_cast<std::size_t>(line.end - 1)].code == U'\n';
        size_.x = std::max(size_.x, line.width);
        size_.y = top + line.height;
        top += line.height + (style.lineSpacing + (endsParagraph ? style.paragraphSpacing : 0)) * size / 100;
    }
}

void TextLayout::FindFittingSize(std::string_view text, const TextStyle& style, Vector2 inner,
                                 const PictureSource& pictures) {
    const auto fits = [&](float size) {
        Arrange(text, style, size, inner.x, pictures);
        return !hasCutWord_ && size_.y <= inner.y + 0.01f && size_.x <= inner.x + 0.01f;
    };
    if (fits(style.maxSize)) return;
    float low = style.minSize, high = style.maxSize;
    while (high - low > 0.25f) {
        const float middle = (low + high) / 2;
        (fits(middle) ? low : high) = middle;
    }
    Arrange(text, style, low, inner.x, pictures);
}

void TextLayout::Set(std::string_view text, const TextStyle& style, Vector2 area,
                     const PictureSource& pictures) {
    const Vector2 inner{area.x - style.margins.x - style.margins.z,
                        area.y - style.margins.y - style.margins.w};
    if (style.hasAutoSize)
        FindFittingSize(text, style, inner, pictures);
    else
        Arrange(text, style, style.size, inner.x, pictures);
    PlaceQuads(style, area);
}

// Each returns what is really covered, without the margin.
Rect TextLayout::FillLetter(TextQuad& quad, const Placed& placed, const MarkupState& state,
                            Vector2 at) const {
    const Glyph& glyph = *placed.glyph;
    const float s = placed.scale;
    const auto margin = static_cast<float>(placed.font->Margin());
    const Rect core{at.x + s * glyph.bearingX, at.y + s * (glyph.bearingY - glyph.height), s * glyph.width,
                    s * glyph.height};
    quad.place = {core.x - s * margin, core.y - s * margin, core.width + 2 * s * margin,
                  core.height + 2 * s * margin};
    quad.texels = {glyph.place.x - margin, glyph.place.y - margin, glyph.place.width + 2 * margin,
                   glyph.place.height + 2 * margin};
    quad.fieldScale = s;
    quad.font = placed.font;
    quad.page = glyph.page;
    quad.isEmboldened = placed.isEmboldened;
    quad.takesTextColor = !state.hasColor;
    if (state.hasColor) quad.color = state.color;
    return core;
}

Rect TextLayout::FillPicture(TextQuad& quad, const Placed& placed, const MarkupState& state, Vector2 at) {
    const InlinePicture& picture = *placed.picture;
    const float s = placed.scale;
    quad.place = {at.x + s * picture.bearingX, at.y + s * (picture.bearingY - picture.height),
                  s * picture.width, s * picture.height};
    quad.picture = static_cast<int>(pictures_.size());
    pictures_.push_back(picture.picture);
    const MarkupCharacter& character = markup_.characters[static_cast<std::size_t>(quad.character)];
    const bool isTinted = markup_.sprites[static_cast<std::size_t>(character.sprite)].isTinted;
    quad.takesTextColor = isTinted && !state.hasColor;
    if (isTinted && state.hasColor) quad.color = state.color;
    return quad.place;
}

void TextLayout::PlaceQuads(const TextStyle& style, Vector2 area) {
    quads_.clear();
    pictures_.clear();
    drawn_ = {};
    const float left = style.margins.x, right = area.x - style.margins.z;
    const float bottom = style.margins.y, top = area.y - style.margins.w;
    float shift = top;
    if (style.vertical == VerticalAlign::Middle || style.vertical == VerticalAlign::Geometry)
        shift = (top + bottom + size_.y) / 2;
    if (style.vertical == VerticalAlign::Bottom) shift = bottom + size_.y;

    bool isFirst = true;
    for (std::size_t n = 0; n < lines_.size(); ++n) {
        TextLine& line = lines_[n];
        line.baseline += shift;
        float pen = left;
        if (style.horizontal == HorizontalAlign::Center || style.horizontal == HorizontalAlign::Geometry)
            pen = (left + right - line.width) / 2;
        if (style.horizontal == HorizontalAlign::Right) pen = right - line.width;
        float stretch = 0;
        if (style.horizontal == HorizontalAlign::Justified && n + 1 < lines_.size() &&
            markup_.characters[static_cast<std::size_t>(line.end - 1)].code != U'\n') {
            int gaps = 0;
            for (int i = line.begin; i < line.end - 1; ++i)
                gaps += IsBreakingBlank(markup_.characters[static_cast<std::size_t>(i)].code);
            if (gaps > 0) stretch = std::max(right - left - line.width, 0.0f) / static_cast<float>(gaps);
        }
        for (int i = line.begin; i < line.end; ++i) {
            const Placed& placed = placed_[static_cast<std::size_t>(i)];
            const MarkupCharacter& character = markup_.characters[static_cast<std::size_t>(i)];
            const bool hasGlyph = placed.glyph && placed.glyph->page >= 0;
            if (placed.picture || hasGlyph) {
                const MarkupState& state = markup_.states[static_cast<std::size_t>(character.state)];
                // Filled where it stands: copying so many costs more than working them out.
                TextQuad& quad = quads_.emplace_back();
                quad.character = i;
                quad.link = state.link;
                const Vector2 at{pen, line.baseline + state.rise};
                const Rect core =
                    hasGlyph ? FillLetter(quad, placed, state, at) : FillPicture(quad, placed, state, at);
                drawn_ = isFirst ? core : Including(drawn_, core);
                isFirst = false;
            }
            pen += placed.advance;
            if (stretch > 0 && IsBreakingBlank(character.code)) pen += stretch;
        }
    }
    Vector2 correction;
    if (style.horizontal == HorizontalAlign::Geometry) correction.x = (left + right) / 2 - drawn_.Center().x;
    if (style.vertical == VerticalAlign::Geometry) correction.y = (top + bottom) / 2 - drawn_.Center().y;
    if (quads_.empty() || correction == Vector2{}) return;
    for (TextQuad& quad : quads_) quad.place.x += correction.x, quad.place.y += correction.y;
    for (TextLine& line : lines_) line.baseline += correction.y;
    drawn_.x += correction.x;
    drawn_.y += correction.y;
}

const std::string* TextLayout::LinkAt(Vector2 point) const {
    for (const TextQuad& quad : quads_) {
        if (quad.link < 0) continue;
        // The whole height of the line answers, not only the letter's.
        for (const TextLine& line : lines_)
            if (quad.character >= line.begin && quad.character < line.end) {
                const Rect area{quad.place.x, line.baseline + line.ascent - line.height, quad.place.width,
                                line.height};
                if (area.Contains(point)) return &markup_.links[static_cast<std::size_t>(quad.link)];
            }
    }
    return nullptr;
}

Vector2 TextLayout::Measure(std::string_view text, const TextStyle& style, float wrapWidth,
                            const PictureSource& pictures) {
    // One for all calls: measuring happens many times a frame and on one thread.
    static TextLayout layout;
    const float horizontal = style.margins.x + style.margins.z, vertical = style.margins.y + style.margins.w;
    const float size = style.hasAutoSize ? style.maxSize : style.size;
    layout.Arrange(text, style, size, wrapWidth > 0 ? std::max(wrapWidth - horizontal, 1.0f) : 0, pictures);
    return {layout.size_.x + horizontal, layout.size_.y + vertical};
}

}  // namespace engine
