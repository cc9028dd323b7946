#pragma once

#include "core/prelude.h"
#include "engine/registry/asset.h"

namespace engine {
class SceneObject;
class Sprite;
}  // namespace engine

namespace game {

// Base of the content records: what the game's things are called and how they are found.
class EntityDataSO : public DataAsset {
public:
    std::string ID;  // "T_Pistol": under this the registry finds it.
    std::string Name;
    std::string Description;
};

}  // namespace game
