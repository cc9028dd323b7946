#pragma once

#include "field/physics2d/world/collider_registry.h"
#include "field/physics2d/world/grid_layer.h"

#include <array>
#include <bit>

namespace game {

// The static or the moving colliders once more, those of each layer and mask in a grid of their own, for the
// search of pairs. In a siege most of what fills the cells is the reach of guns and claws, which meets few
// others: a search reads only the grids whose colliders it can meet, and what nobody can meet is never filed.
class GridsByLayer {
public:
    // Changes when a collider has moved, come or gone.
    struct Revision {
        std::int32_t colliders = -1, injected = -1;
        float cellSize = 0;
        bool operator==(const Revision&) const = default;
    };

    // Takes the colliders named by `indices` (ascending), whose cells are known from the whole grid.
    void Assign(const ColliderRegistry& registry, std::span<const std::int32_t> indices,
                const Revision& revision);
    // Files what any of the sources can meet. Without it a search misses them.
    void PrepareFor(const ColliderRegistry& registry, std::span<const std::int32_t> sources);

    // Calls visit(grid) for each grid whose colliders the source can meet.
    template <class Visit>
    void ForEachMet(const ColliderRegistry::PairTraits& source, Visit visit) const {
        for (std::uint32_t layers = source.mask & present_; layers != 0; layers &= layers - 1)
            for (const Kind& kind : layers_[static_cast<std::size_t>(std::countr_zero(layers))])
                if (kind.mask >> source.layer & 1 && !kind.indices.empty()) visit(kind.grid);
    }

private:
    // The colliders of one layer that want to meet the same others.
    struct Kind {
        std::uint32_t mask = 0;
        std::vector<std::int32_t> indices, filedIndices;
        GridLayer grid;
    };

    std::array<std::vector<Kind>, 32> layers_;
    std::uint32_t present_ = 0;
    Revision revision_;
};

}  // namespace game
