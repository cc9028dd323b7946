#pragma once

#include "field/physics2d/world/collider_registry.h"
#include "field/physics2d/world/grid_layer.h"

#include <array>
#include <bit>

namespace game {

// The static or the moving colliders once more, each layer in a grid of its own, for the search of pairs. In
// a siege most of what fills the cells is the reach of guns and claws, which meets few others: a search reads
// only the layers that it can meet, and a layer that nobody can meet is never filed.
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
    // Files the layers that any of the sources can meet. Without it a search misses them.
    void PrepareFor(const ColliderRegistry& registry, std::span<const std::int32_t> sources);

    // Calls visit(grid) for each layer whose colliders the source can meet.
    template <class Visit>
    void ForEachMet(const ColliderRegistry::PairTraits& source, Visit visit) const {
        for (std::uint32_t layers = source.mask & present_; layers != 0; layers &= layers - 1)
            if (const Layer& layer = layers_[static_cast<std::size_t>(std::countr_zero(layers))];
                layer.masks >> source.layer & 1)
                visit(layer.grid);
    }

private:
    struct Layer {
        std::vector<std::int32_t> indices, filedIndices;
        // All that one of its colliders or another wants to meet.
        std::uint32_t masks = 0;
        GridLayer grid;
    };

    std::array<Layer, 32> layers_;
    std::uint32_t present_ = 0;
    Revision revision_;
};

}  // namespace game
