#pragma once

#include <functional>

namespace engine {
class SceneObject;
}

namespace game {

// What the object pool asks about the things it copies. The folders of field units and enemies set these.
struct SceneObjectRules {
    static inline std::function<bool(const engine::SceneObject&)> isFieldUnit, isEnemy;
    // Around the making of a field unit, so that it doesn't load its record by itself meanwhile.
    static inline std::function<void()> beginSuppressAutoLoad, endSuppressAutoLoad;
};

}  // namespace game
