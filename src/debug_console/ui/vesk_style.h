/*
 * Holds the starting look of the widgets as plain members that can be changed while running,
 * beside fixed shades from which some of them start.
 */
#pragma once

#include "core/prelude.h"
#include "engine/base/color.h"

namespace game {

// The size of the text and every colour of the widgets, in cold blue. They read it at each call.
struct VeskStyle {
    static constexpr Color32 IceBlue{100, 180, 255, 255};
    static constexpr Color32 IceCyan{120, 220, 255, 255};
    static constexpr Color32 FrostWhite{220, 240, 255, 255};
    static constexpr Color32 DeepIce{30, 60, 100, 255};
    static constexpr Color32 DarkIce{20, 40, 70, 255};

    float FontSize = 15;
    Color32 Text = FrostWhite;
    Color32 TextDim{140, 180, 210, 255};
    // Copied when the style is made: this, InputCursor, TabUnderline and DropdownSelected begin as
    // IceCyan, but changing one leaves the others as they are.
    Color32 TextHighlight = IceCyan;
    // The last number is opacity: 230 of 255 lets about a tenth of the picture behind show
    // through.
    Color32 WindowBackground{15, 30, 50, 230};
    Color32 WindowBorder{60, 120, 180, 180};
    Color32 TitleBarBackground{30, 70, 120, 240};
    Color32 TitleBarGradient{20, 50, 90, 240};
    Color32 CloseButtonNormal{180, 80, 80, 200};
    Color32 CloseButtonHovered{220, 100, 100, 255};
    // The three states grow both lighter and denser, with opacity 200, 230 and 255, so a press
    // stands out most.
    Color32 ButtonNormal{40, 80, 130, 200};
    Color32 ButtonHovered{60, 110, 170, 230};
    Color32 ButtonActive{80, 140, 200, 255};
    Color32 ButtonBorder{80, 150, 220, 150};
    Color32 CheckboxUnchecked{30, 50, 80, 200};
    Color32 CheckboxChecked{60, 140, 220, 255};
    Color32 CheckboxBorder{80, 140, 200, 180};
    Color32 CheckboxHovered{100, 180, 255, 200};
    Color32 SliderTrack{25, 45, 75, 200};
    Color32 SliderFill{60, 140, 220, 255};
    Color32 SliderHandle{180, 220, 255, 255};
    Color32 SliderHandleHovered{220, 240, 255, 255};
    Color32 InputBackground{20, 40, 70, 220};
    Color32 InputBorder{60, 120, 180, 180};
    Color32 InputBorderFocused{100, 180, 255, 255};
    Color32 InputCursor = IceCyan;
    // At 100 of 255 it covers about two fifths, so what lies beneath can still be seen.
    Color32 InputSelection{60, 140, 220, 100};
    Color32 TabNormal{25, 50, 80, 180};
    Color32 TabHovered{40, 80, 130, 200};
    Color32 TabActive{50, 100, 160, 230};
    Color32 TabUnderline = IceCyan;
    Color32 TreeNodeHovered{50, 90, 140, 150};
    Color32 DropdownNormal{30, 55, 90, 220};
    Color32 DropdownHovered{45, 80, 130, 230};
    // Lists and menus that open over other widgets are nearly solid, 245 here and 250 for
    // MenuBackground, so little of what they cover shows.
    Color32 DropdownBackground{20, 40, 70, 245};
    Color32 DropdownOptionHovered{50, 100, 170, 255};
    Color32 DropdownSelected = IceCyan;
    Color32 MenuBarBackground{20, 45, 75, 230};
    Color32 MenuBackground{25, 50, 85, 250};
    Color32 MenuHovered{50, 90, 150, 255};
    Color32 MenuItemHovered{60, 110, 180, 255};
    Color32 HeaderNormal{35, 65, 105, 220};
    Color32 HeaderHovered{50, 90, 145, 240};
    Color32 Separator{60, 110, 170, 120};
    Color32 ScrollbarTrack{20, 40, 70, 150};
    Color32 ScrollbarThumb{60, 120, 180, 200};
    Color32 ScrollbarThumbHovered{80, 150, 220, 255};
};

}  // namespace game
