#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"

namespace game {

// The outlines of the units' footprints show in the shop and go for the fight.
class OutlineVisibilityManager : public Component {
public:
    void ShowAllOutlines();
    void HideAllOutlines();

    void OnEnable() override;
    void OnDisable() override;
};

}  // namespace game
