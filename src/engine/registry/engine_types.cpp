// Types of the registry itself and of the folders below it, which can't register their own.

#include "engine/registry/register.h"
#include "engine/tween/ease.h"

namespace engine {

// What every object and component can be told by a scene file.
REGISTER_TYPE(SceneObject).Operation("SetActive", &SceneObject::SetActive);
REGISTER_TYPE(Component).Operation("SetEnabled", &Component::SetEnabled);

// Bases without fields of their own.
REGISTER_TYPE(Asset);
REGISTER_TYPE(DataAsset).Base<Asset>();

#define EASES(curve)                           \
    Value("In" #curve, Ease::In##curve)        \
        .Value("Out" #curve, Ease::Out##curve) \
        .Value("InOut" #curve, Ease::InOut##curve)
REGISTER_ENUM(Ease)
    .Value("Linear", Ease::Linear)
    .EASES(Sine)
    .EASES(Quad)
    .EASES(Cubic)
    .EASES(Quart)
    .EASES(Quint)
    .EASES(Bounce)
    .EASES(Back)
    .EASES(Elastic);
#undef EASES

}  // namespace engine
