#pragma once

#include "core/prelude.h"

namespace game {

// What skills add to the electronic scale.
class ElectronicScaleModifierService {
public:
    // UNBUILT: must drop everything and do nothing from then on.
    void Dispose() {}
    // UNBUILT: raise the share that electronic scales pass on.
    void SetTransferRatioBonus(float /*bonus*/) {}
};

}  // namespace game
