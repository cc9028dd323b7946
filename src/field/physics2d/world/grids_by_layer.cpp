/*
 * Sorts colliders by layer and mask, and files a grid only for the kinds that one of the sources
 * can meet. Assign must come first: it fills the index lists and the layer bits that PrepareFor
 * reads. PrepareFor then skips a grid whose filed list still equals the wanted one.
 */
#include "field/physics2d/world/grids_by_layer.h"

namespace game {

void GridsByLayer::Assign(const ColliderRegistry& registry, std::span<const std::int32_t> indices,
                          const Revision& revision) {
    // With a changed revision the filed lists are emptied below, since equal indices alone don't
    // prove that a grid holds the current cells.
    const bool isOutdated = std::exchange(revision_, revision) != revision;
    present_ = 0;
    for (std::vector<Kind>& kinds : layers_)
        for (Kind& kind : kinds) {
            kind.indices.clear();
            if (isOutdated) kind.filedIndices.clear();
        }
    for (const std::int32_t index : indices) {
        const ColliderRegistry::PairTraits& traits = registry.ActiveTraits()[static_cast<std::size_t>(index)];
        std::vector<Kind>& kinds = layers_[traits.layer];
        auto kind = std::ranges::find(kinds, traits.mask, &Kind::mask);
        if (kind == kinds.end()) kind = kinds.insert(kind, {.mask = traits.mask});
        kind->indices.push_back(index);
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
    // Each turn drops the lowest set bit: 1010 in binary gives layer 1, then layer 3.
    for (std::size_t source = 0; source < masksByLayer.size(); ++source)
        for (std::uint32_t met = masksByLayer[source] & present_; met != 0; met &= met - 1)
            for (Kind& kind : layers_[static_cast<std::size_t>(std::countr_zero(met))]) {
                // An object may change its layer without having moved.
                if ((kind.mask >> source & 1) == 0 || kind.filedIndices == kind.indices) continue;
                kind.grid.PlaceBySpans(registry.ActiveSnapshots(), kind.indices, revision_.cellSize);
                kind.grid.File();
                kind.filedIndices = kind.indices;
            }
}

}  // namespace game
