#pragma once

#include <cstdint>
#include <functional>

#include "core/prelude.h"

namespace game {

class GeneBase;
struct LensGeneConfiguration;

// What a lens gene does to the shots that pass it.
class GeneLensBinding {
public:
    // UNBUILT: must configure the relay on the gene.
    GeneLensBinding(GeneBase&, std::int32_t /*virtualCoinKey*/, const LensGeneConfiguration&,
                    const std::function<bool()>& /*isUsable*/) {}
    // UNBUILT: must follow the gene's availability, weight and coins.
    void Refresh() {}
    // UNBUILT: must switch the relay off.
    void Dispose() {}
};

}  // namespace game
