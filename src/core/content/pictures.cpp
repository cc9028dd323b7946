/*
 * Fills an empty sprite reference from a path; a set one causes no load.
 */
#include "core/content/pictures.h"

#include "engine/content/assets.h"
#include "engine/render/sprite.h"

namespace game {

void FillPicture(Ref<Sprite>& picture, const std::string& path) {
    if (!picture) picture = Load<Sprite>(path);
}

}  // namespace game
