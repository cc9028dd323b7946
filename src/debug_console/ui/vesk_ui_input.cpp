/*
 * Edits one-line text fields, turning the frame's mouse and key input into changes of the caller's
 * string. The text is decoded into characters for the edit, since caret and selection are indexes
 * of characters, and is encoded again only after a change. UpdateFocus first decides whether the
 * field has the focus; then a FocusedField lives for one frame, where Edit must come before
 * DrawMarks, which relies on the caret and scroll offset that Edit leaves. The InputFieldState is
 * a copy out of the context and has to be stored again. Number fields make their text anew from
 * the value in each call.
 */
#include "debug_console/ui/vesk_widget_parts.h"
#include "engine/base/parse.h"
#include "engine/base/unicode.h"
#include "engine/window/screen.h"
#include "engine/window/window.h"

namespace game {

using namespace vesk;

namespace {

using FieldState = VeskUI::InputFieldState;

constexpr float kPadding = 8;

std::u32string Decode(std::string_view text) {
    std::u32string characters;
    for (std::size_t at = 0; at < text.size();) characters += NextCharacter(text, at);
    return characters;
}

std::string Encode(std::u32string_view characters) {
    std::string text;
    for (const char32_t character : characters) AppendCharacter(text, character);
    return text;
}

int LengthOf(std::u32string_view text) {
    return static_cast<int>(text.size());
}

bool IsWordAt(std::u32string_view text, int index) {
    return index >= 0 && index < LengthOf(text) && VeskUI::IsWordChar(text[static_cast<std::size_t>(index)]);
}

Window& Clipboard() {
    return World::Current().Module<Screen>().Window();
}

// One frame of the field that has the focus.
class FocusedField {
public:
    FocusedField(std::string_view text, FieldState& state, const Rect& area)
        : text_(Decode(text)), state_(state), area_(area) {
        // The caller may have changed the text since the last frame: a caret at 10 in a text cut
        // to 4 goes to 4. The anchor has only an upper limit, because −1 must stay −1.
        state_.CursorIndex = Clamp(state_.CursorIndex, 0, LengthOf(text_));
        state_.SelectionAnchor = std::min(state_.SelectionAnchor, LengthOf(text_));
    }

    void Edit(bool isPressed) {
        if (isPressed) Press();
        Drag();
        // At most one of these acts in a frame, in this order. A shortcut that was handled thus
        // keeps the frame's typed characters out of the text.
        if (!TryShortcut() && !TryMoveCaret() && !TryErase()) Type();
        const float caret = WidthUpTo(state_.CursorIndex);
        // Scrolls just far enough to keep the caret in view. In an area 100 wide a caret at 130
        // moves the offset from 0 to 30; going back to 20 then brings it to 20.
        state_.ScrollOffset = std::max(0.0f, Clamp(state_.ScrollOffset, caret - area_.width, caret));
    }

    void DrawMarks() const {
        VeskDrawList& list = context_.DrawListForeground;
        const auto placeOf = [&](int index) { return area_.x + (WidthUpTo(index) - state_.ScrollOffset); };
        if (state_.HasSelection()) {
            const float left = placeOf(state_.SelectionMin()), right = placeOf(state_.SelectionMax());
            list.PushClipRect(area_);
            list.AddRect({left, area_.y + 3, right - left, area_.height - 6}, VeskUI::Style.InputSelection);
            list.PopClipRect();
        }
        const float caret = placeOf(state_.CursorIndex);
        context_.CaretPosition = Vector2{caret, area_.YMax()};
        if (ToInt64(context_.Time * 2) % 2 == 0)
            list.AddRect({caret, area_.y + 4, 2, area_.height - 8}, VeskUI::Style.InputCursor);
    }

    bool HasChanged() const { return hasChanged_; }
    std::string Text() const { return Encode(text_); }

private:
    float WidthUpTo(int index) const {
        return context_.TextRenderer.CalcTextWidth(text_, 0, index, VeskUI::Style.FontSize);
    }

    int IndexUnderPointer() const {
        return context_.TextRenderer.GetCharIndexAtX(
            text_, context_.MousePosition.x - area_.x + state_.ScrollOffset, VeskUI::Style.FontSize);
    }

    void Press() {
        const int index = IndexUnderPointer();
        // A double click in front of the b of "foo bar" gives index 4 and selects 4 to 7.
        // IsDragging must be off, or moving the mouse with the button held would pull the caret
        // out of the word.
        if (context_.DoubleClicked) {
            // From before a word's first letter the search would find the word before.
            state_.SelectionAnchor = VeskUI::FindWordStart(text_, IsWordAt(text_, index) ? index + 1 : index);
            state_.CursorIndex = VeskUI::FindWordEnd(text_, index);
            state_.IsDragging = false;
        } else if (context_.ShiftHeld) {
            MoveCaret(index);
        } else {
            state_.CursorIndex = state_.SelectionAnchor = index;
            state_.IsDragging = true;
        }
    }

    void Drag() {
        if (state_.IsDragging && context_.MouseDown && !context_.MouseClicked)
            state_.CursorIndex = IndexUnderPointer();
        if (!context_.MouseReleased) return;
        state_.IsDragging = false;
        if (!state_.HasSelection()) state_.ClearSelection();
    }

    bool TryShortcut() {
        if (context_.SelectAllRequested) {
            state_.SelectionAnchor = 0;
            state_.CursorIndex = LengthOf(text_);
        } else if ((context_.CopyRequested || context_.CutRequested) && state_.HasSelection()) {
            Clipboard().SetClipboardText(Encode(state_.GetSelectedText(text_)));
            if (!context_.CopyRequested) EraseSelection();
        } else if (context_.PasteRequested) {
            std::u32string pasted = Decode(Clipboard().ClipboardText());
            // The field has one line, so line breaks are dropped; a tab stays, unlike in Type.
            std::erase_if(pasted, [](char32_t character) { return character == '\r' || character == '\n'; });
            Insert(pasted);
        } else {
            return false;
        }
        return true;
    }

    int StepLeft() const {
        const int caret = state_.CursorIndex;
        return context_.CtrlHeld ? VeskUI::FindWordStart(text_, caret) : std::max(caret - 1, 0);
    }

    int StepRight() const {
        const int caret = state_.CursorIndex;
        return context_.CtrlHeld ? VeskUI::FindWordEnd(text_, caret) : std::min(caret + 1, LengthOf(text_));
    }

    // The anchor must be set before the caret moves, since BeginSelection takes the old caret for
    // it. With a selection already there, Shift keeps its anchor and only the caret's end moves.
    void MoveCaret(int index) {
        if (context_.ShiftHeld)
            state_.BeginSelection();
        else
            state_.ClearSelection();
        state_.CursorIndex = index;
    }

    bool TryMoveCaret() {
        // Without Shift an arrow key first leaves the selection by its edge: with 2 to 5 selected,
        // left goes to 2 and right to 5, not one further.
        const bool leavesSelection = !context_.ShiftHeld && state_.HasSelection();
        if (context_.LeftArrowPressed)
            MoveCaret(leavesSelection ? state_.SelectionMin() : StepLeft());
        else if (context_.RightArrowPressed)
            MoveCaret(leavesSelection ? state_.SelectionMax() : StepRight());
        else if (context_.HomePressed || context_.EndPressed)
            MoveCaret(context_.HomePressed ? 0 : LengthOf(text_));
        else
            return false;
        return true;
    }

    bool TryErase() {
        if (!context_.BackspacePressed && !context_.DeletePressed) return false;
        // Without a selection, the step that the caret would take is selected and then erased, so
        // with Ctrl a whole word goes. Where the text ends in that direction the step is empty,
        // and nothing counts as changed.
        if (!state_.HasSelection())
            state_.SelectionAnchor = context_.BackspacePressed ? StepLeft() : StepRight();
        EraseSelection();
        return true;
    }

    void Type() {
        if (!context_.HasKeyboardInput) return;
        std::u32string typed = Decode(context_.InputText);
        std::erase_if(typed, [](char32_t character) { return character < ' '; });
        Insert(typed);
    }

    void EraseSelection() {
        // Asked before DeleteSelection, which clears the selection.
        hasChanged_ |= state_.HasSelection();
        state_.DeleteSelection(text_);
        state_.ClearSelection();
    }

    void Insert(const std::u32string& characters) {
        // Nothing to insert must leave the selection alone; otherwise a frame without usable
        // characters would erase it.
        if (characters.empty()) return;
        EraseSelection();
        text_.insert(static_cast<std::size_t>(state_.CursorIndex), characters);
        state_.CursorIndex += LengthOf(characters);
        hasChanged_ = true;
    }

    VeskContext& context_ = Context();
    std::u32string text_;
    FieldState& state_;
    Rect area_;
    bool hasChanged_ = false;
};

// Whether the field has the focus afterwards.
bool UpdateFocus(std::int32_t id, FieldState& state, bool isHovered) {
    VeskContext& context = Context();
    if (isHovered && context.MouseClicked) context.FocusedInputId = id;
    if (context.FocusedInputId != id) return false;
    // A click outside does not end the focus while a drag is under way. Leaving gives the keyboard
    // back, but a field that is issued later in the same frame can still take the focus and claim
    // it again.
    const bool leaves = context.EscapePressed || (context.MouseClicked && !isHovered && !state.IsDragging);
    context.WantCaptureKeyboard = !leaves;
    if (leaves) {
        context.FocusedInputId = 0;
        state.ClearSelection();
    }
    return !leaves;
}

void WriteInside(const Rect& area, std::string_view text, float scrollOffset, Color32 color) {
    VeskTextRenderer& renderer = Context().TextRenderer;
    // The window's clip must go on holding, or a field that is scrolled out would show its text.
    renderer.PushClipRect(VeskDrawList::RectIntersect(area, renderer.CurrentClipRect().value_or(area)));
    Write(text, {area.x - scrollOffset, area.y + (area.height - VeskUI::Style.FontSize) / 2}, color);
    renderer.PopClipRect();
}

}  // namespace

int VeskUI::InputFieldState::SelectionMin() const {
    return SelectionAnchor < 0 ? CursorIndex : std::min(CursorIndex, SelectionAnchor);
}

void VeskUI::InputFieldState::BeginSelection() {
    if (SelectionAnchor < 0) SelectionAnchor = CursorIndex;
}

std::u32string VeskUI::InputFieldState::GetSelectedText(std::u32string_view text) const {
    return std::u32string(text.begin() + SelectionMin(), text.begin() + SelectionMax());
}

void VeskUI::InputFieldState::DeleteSelection(std::u32string& text) {
    if (!HasSelection()) return;
    text.erase(text.begin() + SelectionMin(), text.begin() + SelectionMax());
    // SelectionMin needs the anchor, so the caret is moved before the selection is cleared.
    CursorIndex = SelectionMin();
    ClearSelection();
}

bool VeskUI::InputText(std::string_view label, std::string& text, float width) {
    return InputTextInternal(label, text, {}, width);
}

bool VeskUI::InputText(std::string_view label, std::string& text, std::string_view placeholder, float width) {
    return InputTextInternal(label, text, placeholder, width);
}

bool VeskUI::InputTextInternal(std::string_view label, std::string& text, std::string_view placeholder,
                               float width) {
    EnsureScrollAreaStarted();
    VeskContext& context = Context();
    const std::int32_t id = context.GetId(label);
    const Rect field = PlaceItem({width, Style.FontSize + 12});
    const Rect area{field.x + kPadding, field.y, width - 2 * kPadding, field.height};
    const bool isHovered = IsItemHovered(field);
    FieldState state = context.GetState(id, FieldState());
    // `wasFocused` is read before UpdateFocus can change the focus: in the frame in which the
    // focus goes, the cleared selection must still be stored.
    const bool wasFocused = context.FocusedInputId == id, isFocused = UpdateFocus(id, state, isHovered);

    const Color32 border = isFocused   ? Style.InputBorderFocused
                           : isHovered ? Style.CheckboxHovered
                                       : Style.InputBorder;
    context.DrawListForeground.AddRectFilled(field, Style.InputBackground, border);
    bool hasChanged = false;
    if (isFocused) {
        FocusedField focused(text, state, area);
        focused.Edit(isHovered && context.MouseClicked);
        focused.DrawMarks();
        hasChanged = focused.HasChanged();
        if (hasChanged) text = focused.Text();
    }
    if (isFocused || wasFocused) context.SetState(id, state);

    if (text.empty() && !isFocused)
        WriteInside(area, placeholder, 0, Style.TextDim);
    else
        WriteInside(area, text, state.ScrollOffset, Style.Text);
    FinishField(field, label);
    return hasChanged;
}

bool VeskUI::InputInt(std::string_view label, int& value, float width) {
    std::string text = std::to_string(value);
    if (!InputText(label, text, width)) return false;
    // A text that cannot be parsed, such as a lone minus sign, leaves the value, and the next call
    // shows that value again. The answer is true all the same.
    if (std::int32_t parsed = 0; TryParseInt32(text, parsed)) value = parsed;
    return true;
}

bool VeskUI::InputFloat(std::string_view label, float& value, float width) {
    std::string text = FormatNumber(value, "F2");
    if (!InputText(label, text, width)) return false;
    // Two places are shown, but the value keeps its further digits until an edited text is parsed;
    // infinity and NaN are turned away.
    if (float parsed = 0; TryParseFloat(text, parsed) && std::isfinite(parsed)) value = parsed;
    return true;
}

int VeskUI::FindWordStart(std::u32string_view text, int index) {
    // Begins with the character left of the index, so from a word's start it goes to the word
    // before: in "foo bar" 6 gives 4, and 4 gives 0. Without a word on the left it ends at 0.
    int at = std::max(0, std::min(index, LengthOf(text)) - 1);
    while (at > 0 && !IsWordAt(text, at)) --at;
    while (IsWordAt(text, at - 1)) --at;
    return at;
}

int VeskUI::FindWordEnd(std::u32string_view text, int index) {
    // In "foo bar" 0 gives 4, behind the blank, and 4 gives 7, the end of the text.
    int at = Clamp(index, 0, LengthOf(text));
    while (IsWordAt(text, at)) ++at;
    while (at < LengthOf(text) && !IsWordAt(text, at)) ++at;
    return at;
}

bool VeskUI::IsWordChar(char32_t character) {
    // The underscore makes "max_hp" one word, while "max-hp" is two.
    return IsLetterOrDigit(character) || character == '_';
}

}  // namespace game
