#pragma once

#include "core/prelude.h"

namespace game {

// What skills add to the share of weight that electronic scales pass on.
class ElectronicScaleModifierService {
public:
    float TransferRatioBonus() const { return transferRatioBonus_; }
    void SetTransferRatioBonus(float bonus) {
        if (!disposed_) transferRatioBonus_ = bonus;
    }
    void Dispose() {
        transferRatioBonus_ = 0;
        disposed_ = true;
    }

private:
    float transferRatioBonus_ = 0;
    bool disposed_ = false;
};

}  // namespace game
