#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"

namespace game {

class GeneBase;

// Makes the night market's piggy bank worth more with each round that it stands on the field.
class NightMarketPiggyGrowth : public Component {
public:
    // UNBUILT: must give the gene's growth, added when it is missing.
    static NightMarketPiggyGrowth* EnsureFor(GeneBase* /*gene*/) { return nullptr; }
    // UNBUILT: must note the present round as the last one seen.
    void ResumeGrowthOnField() {}
};

}  // namespace game
