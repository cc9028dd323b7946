#pragma once

#include <cstdint>
#include "core/prelude.h"

namespace game {

class GeneBase;
struct LanolinVialConfiguration;

// UNBUILT: must keep the vials and pay them.
// The lanolin vials, which gain from the death of sheep.
class LanolinVialService {
public:
    // UNBUILT: must register the vial.
    void Register(GeneBase*, const LanolinVialConfiguration&) {}
    // UNBUILT: must forget the vial.
    void Remove(std::int32_t /*objectId*/) {}
    // UNBUILT: must bring a restored vial's growth within its limits.
    void NotifyGeneRestored(GeneBase*) {}
};

}  // namespace game
