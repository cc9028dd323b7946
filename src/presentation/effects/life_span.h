#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"

namespace game {

// Takes its object away after a while. The clock starts anew whenever the object is enabled.
class LifeSpan : public Component {
public:
    bool needAutoRecycle = true;
    float lifeSpan = 1;
    bool useObjectPool = false;  // Else the object is destroyed.
    float curLifeTime = 0;

    // From 0 to 1.
    float NowLifeProgress() const;

    void OnEnable() override { curLifeTime = 0; }
    void OnUpdate() override;
};

}  // namespace game
