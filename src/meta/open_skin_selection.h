#pragma once

#include "meta/skin_selection_panel.h"
#include "meta/window_opener.h"

namespace game {

// Opens the wardrobe, once the illusionist has one.
class OpenSkinSelection : public WindowOpener<SkinSelectionPanel> {
public:
    bool IsFunctionAvailable() const override;
};

}  // namespace game
