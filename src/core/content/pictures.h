#pragma once

#include "core/prelude.h"
#include "engine/base/ref.h"

#include <string>

namespace engine {
class Sprite;
}

namespace game {

// Most records don't name their picture: it is found under their id. One that is named stays.
void FillPicture(Ref<Sprite>& picture, const std::string& path);

}  // namespace game
