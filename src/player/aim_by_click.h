#pragma once

namespace engine {
class SceneObject;
}

namespace game {

class WeaponBase;

// What the player's click on an enemy or an obstacle does. With some weapons she strikes whoever is near, and
// says so, since the pointer looks the same with all of them.
void AimByClick(WeaponBase& weapon, engine::SceneObject& target);

}  // namespace game
