/*
 * Lets the user pick one of several strings from a list that opens beside its field. A click is
 * sorted out first, closing or opening the list; then the field is drawn, and after it the open
 * list on the overlay layer. What must outlast the frame, namely which list is open, its rectangle
 * and its scroll offset, lies in the context's Popups, so at most one list is open at a time. A
 * DropdownList itself is made anew for each call.
 */
#include "debug_console/ui/vesk_widget_parts.h"

namespace game {

using namespace vesk;

namespace {

constexpr Color32 kTrack{30, 40, 50, 150}, kThumb{70, 110, 160, 180}, kThumbHovered{100, 150, 200, 220};
constexpr float kInset = 3, kScrollbarRoom = 8, kShortestThumb = 16;

// The list of a dropdown, which lies over everything while it is open.
class DropdownList {
public:
    DropdownList(std::span<const std::string> options, int maxVisibleItems)
        : options_(options),
          count_(static_cast<float>(options.size())),
          visible_(std::min(count_, static_cast<float>(maxVisibleItems))) {}

    void Open(std::int32_t id, const Rect& field, int selectedIndex) {
        popups_.activeDropdownId = id;
        popups_.activeDropdownTriggerRect = field;
        popups_.activeDropdownRect = {};
        // The selected entry comes to the top as far as the end of the list allows. With entries
        // of 24 pixels, 20 in all and 8 visible, the limit is 288: entry 5 gives 120, entry 18
        // gives 288, and an index of −1 gives 0.
        popups_.dropdownScrollOffset =
            Clamp(entryHeight_ * static_cast<float>(selectedIndex), 0.0f, MaxScroll());
    }

    // True when an entry was chosen.
    bool Show(const Rect& field, int& selectedIndex) {
        // Placed anew in each frame, so it follows the field; the rectangle is kept for the next
        // frame's click, which Dropdown tests before it gets here.
        const Rect list = popups_.activeDropdownRect = PlaceBeside(field);
        context_.RegisterInteractiveRect(list);
        float& offset = popups_.dropdownScrollOffset;
        if (list.Contains(context_.MousePosition))
            offset = Clamp(offset - entryHeight_ * context_.ScrollDelta, 0.0f, MaxScroll());
        context_.DrawListOverlay.AddRectFilled(list, style_.DropdownBackground, style_.WindowBorder);

        const Rect entries{list.x + kInset, list.y + kInset,
                           list.width - 2 * kInset - (Scrolls() ? kScrollbarRoom : 0),
                           list.height - 2 * kInset};
        const std::optional<int> chosen = ShowEntries(entries, selectedIndex);
        if (Scrolls()) ShowScrollbar({list.XMax() - kScrollbarRoom - 2, entries.y, 6, entries.height});
        if (!chosen) return false;
        selectedIndex = *chosen;
        popups_.activeDropdownId = 0;
        popups_.dropdownCloseFrame = context_.Frame();
        return true;
    }

private:
    bool Scrolls() const { return count_ > visible_; }
    float MaxScroll() const { return entryHeight_ * (count_ - visible_); }

    Rect PlaceBeside(const Rect& field) const {
        const float height = entryHeight_ * visible_ + 2 * kInset;
        const float below = field.YMax() + 2, above = field.y - height - 2;
        const WindowState* window = context_.CurrentWindow();
        // Upwards only when the list would pass the window's lower edge and has room above. A
        // field at 300, 26 high, with a list of 198: below it would end at 526, so in a window
        // that ends at 500 it starts at 100 instead.
        const bool goesUp = window && below + height > window->Rect.YMax() && above >= 0;
        return {field.x, goesUp ? above : below, field.width, height};
    }

    std::optional<int> ShowEntries(const Rect& entries, int selectedIndex) {
        VeskTextRenderer& text = context_.TextRendererOverlay;
        std::optional<int> chosen;
        for (int i = 0; i < std::ssize(options_); ++i) {
            const Rect row{entries.x,
                           entries.y + entryHeight_ * static_cast<float>(i) - popups_.dropdownScrollOffset,
                           entries.width, entryHeight_};
            if (!row.Overlaps(entries)) continue;
            if (row.Contains(context_.MousePosition) && entries.Contains(context_.MousePosition)) {
                Fill(context_.DrawListOverlay, row, style_.DropdownOptionHovered);
                if (context_.MouseClicked) chosen = i;
            }
            if (i == selectedIndex) text.AddText("✓", {row.x + 4, row.y + 4}, style_.DropdownSelected, 12);
            text.AddText(text.FitText(options_[static_cast<std::size_t>(i)], row.width - 28, style_.FontSize),
                         {row.x + 22, row.y + 5}, i == selectedIndex ? style_.DropdownSelected : style_.Text,
                         style_.FontSize);
        }
        return chosen;
    }

    void ShowScrollbar(const Rect& track) {
        // The thumb shows the visible share of the list: 8 of 20 entries on a track of 192 give
        // 76.8 pixels, while 8 of 200 are raised from 7.68 to 16. Only a list that scrolls gets
        // here, so the count is not 0.
        const ScrollThumb thumb{track, std::max(track.height * visible_ / count_, kShortestThumb),
                                MaxScroll()};
        const Rect place = thumb.At(popups_.dropdownScrollOffset);
        const bool isHovered = place.Contains(context_.MousePosition);
        Fill(context_.DrawListOverlay, track, kTrack);
        Fill(context_.DrawListOverlay, place, isHovered ? kThumbHovered : kThumb);
        thumb.Drag(context_.GetId("__dropdown_scrollbar__"), isHovered, popups_.dropdownScrollOffset);
    }

    // Members are initialised in this order, and later ones read earlier ones: the popups come out
    // of the context, the entry height out of the style.
    VeskContext& context_ = Context();
    VeskPopups& popups_ = context_.Popups;
    const VeskStyle& style_ = VeskUI::Style;
    const float entryHeight_ = style_.FontSize + 10;
    std::span<const std::string> options_;
    float count_, visible_;
};

void DrawField(const Rect& field, std::string_view shown, bool isHovered) {
    const VeskStyle& style = VeskUI::Style;
    Context().DrawListForeground.AddRectFilled(
        field, isHovered ? style.DropdownHovered : style.DropdownNormal, style.WindowBorder);
    Write(Context().TextRenderer.FitText(shown, field.width - 30, style.FontSize),
          {field.x + 10, field.y + (field.height - style.FontSize) / 2}, style.Text);
    Write("▼", {field.XMax() - 20, field.y + (field.height - 10) / 2}, style.TextHighlight, 10);
}

}  // namespace

bool VeskUI::Dropdown(std::string_view label, int& selectedIndex, std::span<const std::string> options,
                      float width, int maxVisibleItems) {
    EnsureScrollAreaStarted();
    VeskContext& context = Context();
    VeskPopups& popups = context.Popups;
    const std::int32_t id = context.GetId(label);
    const Rect field = PlaceItem({width, Style.FontSize + 12});
    const bool isHovered = IsItemHovered(field);
    DropdownList list(options, maxVisibleItems);
    // A click while this list is open is spent here: inside the list it is left to Show, elsewhere
    // it closes the list, also on the field itself, which would otherwise open again at once.
    if (context.MouseClicked && popups.activeDropdownId == id) {
        if (!popups.activeDropdownRect.Contains(context.MousePosition)) popups.activeDropdownId = 0;
    } else if (context.MouseClicked && isHovered) {
        // The list lies beside the field, not over it, so the click that opens it cannot choose an
        // entry too.
        list.Open(id, field, selectedIndex);
    }

    const bool hasSelection = selectedIndex >= 0 && selectedIndex < std::ssize(options);
    DrawField(field,
              hasSelection ? std::string_view(options[static_cast<std::size_t>(selectedIndex)]) : "选择...",
              isHovered);
    const bool isChosen =
        popups.activeDropdownId == id && !options.empty() && list.Show(field, selectedIndex);
    FinishField(field, label);
    return isChosen;
}

}  // namespace game
