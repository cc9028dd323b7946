#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"

#include <functional>

namespace game {

class TowerBase;

// A see-through copy of a tower that fires with its attack.
class ProjectorPhantomController : public Component {
public:
    // UNBUILT: must show the source and fire, until the time is up or `isValid` says no.
    void Initialize(TowerBase* /*source*/, float /*lifetime*/, std::function<bool()> /*isValid*/ = {}) {}
    // UNBUILT: must fade before it goes.
    void BeginFadeOut() { World().Destroy(Object()); }
};

}  // namespace game
