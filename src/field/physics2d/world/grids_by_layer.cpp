#include "field/physics2d/world/grids_by_layer.h"

namespace game {

void GridsByLayer::Assign(const ColliderRegistry& registry, std::span<const std::int32_t> indices,
                          const Revision& revision) {
    const bool isOutdated = std::exchange(revision_, revision) != revision;
    present_ = 0;
    for (Layer& layer : layers_) {
        layer.indices.clear();
        layer.masks = 0;
        if (isOutdated) layer.filedIndices.clear();
    }
    for (const std::int32_t index : indices) {
        const ColliderRegistry::PairTraits& traits = registry.ActiveTraits()[static_cast<std::size_t>(index)];
        Layer& layer = layers_[traits.layer];
        layer.indices.push_back(index);
        layer.masks |= traits.mask;
        present_ |= LayerBit(traits.layer);
    }
}

void GridsByLayer::PrepareFor(const ColliderRegistry& registry, std::span<const std::int32_t> sources) {
    std::array<std::uint32_t, 32> masksByLayer{};
    for (const std::int32_t source : sources) {
        const ColliderRegistry::PairTraits& traits =
            registry.ActiveTraits()[static_cast<std::size_t>(source)];
        masksByLayer[traits.layer] |= traits.mask;
    }
    for (std::size_t source = 0; source < masksByLayer.size(); ++source)
        for (std::uint32_t met = masksByLayer[source] & present_; met != 0; met &= met - 1) {
            Layer& layer = layers_[static_cast<std::size_t>(std::countr_zero(met))];
            // An object may change its layer without having moved.
            if ((layer.masks >> source & 1) == 0 || layer.filedIndices == layer.indices) continue;
            layer.grid.BuildFromSpans(registry.ActiveSnapshots(), layer.indices, revision_.cellSize);
            layer.filedIndices = layer.indices;
        }
}

}  // namespace game
