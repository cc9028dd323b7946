#pragma once

#include "core/prelude.h"
#include "engine/base/ordered_map.h"
#include "engine/base/ref.h"

#include <functional>

namespace engine {
class SceneObject;
}

namespace game {

// Pins the weight of units for as long as they are registered with the combat session.
class FixedWeightService {
public:
    using Apply = std::function<void(SceneObject*, float)>;
    using Remove = std::function<void(SceneObject*)>;

    // Pins them in the WeightManager.
    FixedWeightService();
    FixedWeightService(Apply apply, Remove remove) : apply_(std::move(apply)), remove_(std::move(remove)) {}

    void Register(SceneObject* unit, float weight);
    void Release(std::int32_t objectId);
    void Dispose();

private:
    OrderedMap<std::int32_t, Ref<SceneObject>> owners_;
    Apply apply_;
    Remove remove_;
    bool disposed_ = false;
};

}  // namespace game
