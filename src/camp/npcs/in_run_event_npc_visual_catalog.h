#pragma once

#include "camp/food/camp_food_run_state.h"
#include "core/prelude.h"
#include "engine/content/assets.h"
#include "engine/registry/register.h"
#include "engine/render/sprite.h"

namespace game {

// The pictures of the camp's people and dishes.
class InRunEventNpcVisualCatalog {
public:
    // UNBUILT: must read the catalog's record.
    static Sprite* GetFoodSprite(CampFoodType food) {
        return Load<Sprite>("Sprites/Food/" + EnumName(food)).Get();
    }
};

}  // namespace game
