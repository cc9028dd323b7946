#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "core/prelude.h"
#include "engine/base/ordered_map.h"

namespace game {

class GeneBase;
class GeneLaserNetworkBinding;
class ToxicAcidPoolRegistry;
struct GeneLaserNetworkConfiguration;

// Hub genes span lasers between the guns that are linked to them, or from those guns to acid pools. What
// touches a laser is hurt again and again.
class GeneLaserNetworkService {
public:
    explicit GeneLaserNetworkService(const ToxicAcidPoolRegistry& toxicAcidPools)
        : toxicAcidPools_(toxicAcidPools) {}

    static bool Supports(std::string_view contentId);

    void Register(GeneBase* gene, const GeneLaserNetworkConfiguration& configuration);
    void Remove(std::int32_t objectId);
    void Tick(float deltaSeconds);
    void Clear();
    void Dispose();
    std::int32_t Count() const { return static_cast<std::int32_t>(networks_.size()); }

private:
    const ToxicAcidPoolRegistry& toxicAcidPools_;
    // By the hub's object id. Shared, since a hit may remove its own hub.
    OrderedMap<std::int32_t, std::shared_ptr<GeneLaserNetworkBinding>> networks_;
    std::vector<std::shared_ptr<GeneLaserNetworkBinding>> tickBuffer_;
    bool disposed_ = false;
};

}  // namespace game
