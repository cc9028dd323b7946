// Enumerations of folders below the registry, which can't register their own.

#include "engine/registry/register.h"
#include "engine/tween/ease.h"

namespace engine {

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
