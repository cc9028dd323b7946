/*
 * Draws the parts that give a debug window its structure: menus, tabs, tree rows and headers that
 * fold, each placed, tested against the pointer and drawn within one call. What must last between
 * frames lies in the context, the open menu in its Popups and the tab row and open nodes under
 * their ids, while the selected tab and a header's state belong to the caller. Calls that push an
 * id need their counterpart, but EndMenu and TreePop are due only after BeginMenu or TreeNode
 * returned true. The menu bar comes before the scrolled content, because ending it starts the
 * scroll area.
 */
#include "debug_console/ui/vesk_widget_parts.h"

namespace game {

using namespace vesk;

namespace {

constexpr float kMenuWidth = 180, kTreeIndent = 18;

// The parent id must be the tab bar's own, so BeginTabBar pushes before it asks for the key and
// EndTabBar asks before it pops; otherwise the two would use different keys.
std::int32_t TabBarRowKey() {
    return VeskContext::HashCombine(Context().ParentId(), VeskContext::HashLabel("tabbar_y"));
}

// It ends at the same place whatever the indentation.
float TreeRowWidth() {
    // In a window whose right edge is at 810, a row at StartX 60 is 730 wide and one indented to
    // 78 is 712; both end at 790.
    const WindowState* window = Context().CurrentWindow();
    return window ? window->Rect.XMax() - 20 - Context().StartX : 200;
}

// StartX carries the indentation on to later rows, and the cursor moves with it so that the very
// next row has it too. A negative distance takes it back.
void Indent(float distance) {
    Context().StartX += distance;
    Context().CursorPosition.x = Context().StartX;
}

void WriteArrow(bool isOpen, Vector2 position) {
    Write(isOpen ? "▼" : "►", position, VeskUI::Style.TextHighlight, 10);
}

void OpenMenu(std::int32_t id, const Rect& title) {
    VeskPopups& popups = Context().Popups;
    popups.activeMenuId = id;
    popups.activeMenuTitleRect = title;
    // No height yet: MenuItem stretches the rectangle down to its own lower edge.
    popups.activeMenuDropdownRect = {title.x, title.YMax(), kMenuWidth, 0};
}

}  // namespace

// ---- menus

void VeskUI::BeginMenuBar() {
    VeskContext& context = Context();
    VeskPopups& popups = context.Popups;
    popups.menuBarY = context.CursorPosition.y;
    popups.menuBarHeight = Style.FontSize + 10;
    // Cleared before the titles run. A pressed title or a chosen item sets it, and
    // CheckCloseMenuOnClickOutside reads it in EndWindow.
    popups.menuClickedThisFrame = false;
    // The bar's height plus the 6 that EndMenuBar leaves below it; the two must agree.
    if (WindowState* window = context.CurrentWindow()) window->MenuBarHeight = Style.FontSize + 16;
    context.DrawListForeground.AddRectFilled(
        {context.CursorPosition.x, popups.menuBarY, RowWidth(300), popups.menuBarHeight},
        Style.MenuBarBackground, Style.WindowBorder);
    context.CursorPosition.x += 6;
}

void VeskUI::EndMenuBar() {
    VeskContext& context = Context();
    context.CursorPosition = {context.StartX, context.Popups.menuBarY + context.Popups.menuBarHeight + 6};
    // Must wait until the cursor is below the bar: the scroll area takes its top from the cursor,
    // and the bar, drawn earlier, is neither clipped nor scrolled.
    BeginScrollArea();
}

// A press on the title opens or closes its menu; while another menu is open, hovering is enough to
// switch to this one. On true the id is pushed for the items and the caller owes an EndMenu, on
// false nothing is pushed.
bool VeskUI::BeginMenu(std::string_view label) {
    VeskContext& context = Context();
    VeskPopups& popups = context.Popups;
    const std::int32_t id = context.GetId(label);
    const Vector2 text = Measure(label);
    const Rect title{context.CursorPosition.x, popups.menuBarY, text.x + 18, popups.menuBarHeight};
    context.RegisterInteractiveRect(title);
    const bool isHovered = IsPointerOn(title, context.CurrentWindow());
    const bool isPressed = isHovered && context.MouseClicked;
    popups.menuClickedThisFrame |= isPressed;
    if (popups.activeMenuId == id) {
        if (isPressed) popups.activeMenuId = 0;
    } else if (isPressed || (isHovered && popups.activeMenuId != 0)) {
        OpenMenu(id, title);
    }

    const bool isOpen = popups.activeMenuId == id;
    if (isHovered || isOpen) Fill(context.DrawListForeground, title, Style.MenuHovered);
    Write(label, {title.x + 9, title.y + (title.height - text.y) / 2}, Style.Text);
    context.CursorPosition = {title.XMax(), title.y};
    if (!isOpen) return false;
    context.PushId(id);
    popups.currentMenuItemIndex = 0;
    return true;
}

void VeskUI::EndMenu() {
    Context().PopId();
}

// Items are stacked by a running index that BeginMenu sets back to 0: with a font size of 15 a row
// is 25 high, so the third begins 50 below the first. An item is chosen when the button is let go
// over it, which also closes the menu.
bool VeskUI::MenuItem(std::string_view label, std::string_view shortcut) {
    VeskContext& context = Context();
    VeskPopups& popups = context.Popups;
    const float size = Style.FontSize, height = size + 10;
    Rect& menu = popups.activeMenuDropdownRect;
    const Rect item{menu.x, menu.y + height * static_cast<float>(popups.currentMenuItemIndex++), kMenuWidth,
                    height};
    // The press that comes before the release must fall inside this rectangle, or EndWindow would
    // close the menu before the item could be chosen.
    menu.height = item.YMax() - menu.y;
    context.RegisterInteractiveRect(item);

    const bool isHovered = item.Contains(context.MousePosition);
    context.DrawListOverlay.AddRectFilled(item, Style.MenuBackground, Style.WindowBorder);
    if (isHovered) Fill(context.DrawListOverlay, item, Style.MenuItemHovered);
    VeskTextRenderer& text = context.TextRendererOverlay;
    text.AddText(label, {item.x + 10, item.y + (height - size) / 2}, Style.Text, size);
    text.AddText(
        shortcut,
        {item.XMax() - text.CalcTextSize(shortcut, size - 2).x - 10, item.y + (height - size + 2) / 2},
        Style.TextDim, size - 2);
    if (!isHovered || !context.MouseReleased) return false;
    popups.menuClickedThisFrame = true;
    popups.activeMenuId = 0;
    return true;
}

// ---- tabs

void VeskUI::BeginTabBar(std::string_view id) {
    VeskContext& context = Context();
    context.PushId(context.GetId(id));
    // Kept so that EndTabBar finds the top of the row again, wherever the tabs have left the
    // cursor.
    context.SetState(TabBarRowKey(), context.CursorPosition.y);
}

void VeskUI::EndTabBar() {
    VeskContext& context = Context();
    const float top = context.GetState(TabBarRowKey(), context.CursorPosition.y);
    context.PopId();
    context.CursorPosition = {context.StartX, top + Style.FontSize + 16};
}

bool VeskUI::TabItem(std::string_view label, int& selectedIndex, int thisIndex) {
    VeskContext& context = Context();
    const Rect tab = PlaceControl(label, Measure(label) + Vector2{26, 12});
    const bool isHovered = IsItemHovered(tab);
    // Set before the comparison below, so the pressed tab is drawn and returned as selected in the
    // same frame.
    if (isHovered && context.MouseClicked) selectedIndex = thisIndex;

    const bool isSelected = selectedIndex == thisIndex;
    const Color32 fill = isSelected ? Style.TabActive : isHovered ? Style.TabHovered : Style.TabNormal;
    context.DrawListForeground.AddRectFilled(tab, fill, Style.WindowBorder);
    if (isSelected)
        context.DrawListForeground.AddRect({tab.x, tab.YMax() - 2, tab.width, 2}, Style.TabUnderline);
    Write(label, {tab.x + 13, tab.y + 6}, isSelected ? Style.Text : Style.TextDim);
    context.LastItemY = tab.y;
    context.LastItemEndX = tab.XMax();
    context.CursorPosition.x = tab.XMax() + 3;
    return isSelected;
}

// ---- trees and headers

bool VeskUI::TreeNode(std::string_view label) {
    EnsureScrollAreaStarted();
    VeskContext& context = Context();
    const std::int32_t id = context.GetId(label);
    const Rect row = PlaceItem({TreeRowWidth(), std::max(Measure(label).y + 6, 16.0f)});
    if (IsItemHovered(row)) {
        // The state is stored under the node's id and counts as closed until it is first set. It
        // is read again below, so a press takes effect at once.
        if (context.MouseClicked) context.SetState(id, !context.GetState(id, false));
        Fill(context.DrawListForeground, row, Style.TreeNodeHovered);
    }
    const bool isOpen = context.GetState(id, false);
    WriteArrow(isOpen, {row.x + 2, row.y + 3});
    Write(label, {row.x + 16, row.y + 3}, Style.Text);
    AdvanceCursor(row.Size());
    if (!isOpen) return false;
    // From here the caller owes a TreePop, which undoes both steps. A closed node has left the ids
    // and the indentation alone.
    context.PushId(id);
    Indent(kTreeIndent);
    return true;
}

void VeskUI::TreePop() {
    Indent(-kTreeIndent);
    Context().PopId();
}

// A leaf keeps no state and reports the press itself, where a menu item waits for the release.
bool VeskUI::TreeLeaf(std::string_view label) {
    const Rect row = PlaceItem({TreeRowWidth(), Measure(label).y + 6});
    const bool isHovered = IsItemHovered(row);
    if (isHovered) Fill(Context().DrawListForeground, row, Style.TreeNodeHovered);
    Write("◆", {row.x + 4, row.y + 4}, Style.TextDim, 8);
    Write(label, {row.x + 16, row.y + 3}, isHovered ? Style.TextHighlight : Style.Text);
    AdvanceCursor(row.Size());
    return isHovered && Context().MouseClicked;
}

// Unlike a tree node, the header leaves its state with the caller and pushes neither an id nor an
// indentation, so nothing has to be ended after true.
bool VeskUI::CollapsingHeader(std::string_view label, bool& isOpen) {
    EnsureScrollAreaStarted();
    const Rect row = PlaceItem({RowWidth(200), Measure(label).y + 12});
    const bool isHovered = IsItemHovered(row);
    if (isHovered && Context().MouseClicked) isOpen = !isOpen;
    Context().DrawListForeground.AddRectFilled(row, isHovered ? Style.HeaderHovered : Style.HeaderNormal,
                                               Style.WindowBorder);
    WriteArrow(isOpen, {row.x + 8, row.y + 7});
    Write(label, {row.x + 26, row.y + 6}, Style.Text);
    AdvanceCursor(row.Size());
    return isOpen;
}

}  // namespace game
