#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "core/prelude.h"
#include "engine/base/ordered_map.h"

namespace engine {
class Material;
class SceneObject;
}  // namespace engine

namespace game {

struct StatusSession;

// Blocks the damage of invincible towers and genes and draws a shimmer over them, which fades when the status
// ends. To make a unit invincible, use StatusRuntimeService.
class InvincibilityService {
public:
    explicit InvincibilityService(const StatusSession& session) : session_(session) {}
    void Dispose();

    // Without a material there is no shimmer.
    void SetActive(SceneObject* owner, bool active, Material* material);
    void Tick(float deltaSeconds);
    void Release(const SceneObject* owner);
    std::int32_t Count() const { return static_cast<std::int32_t>(projections_.size()); }

private:
    class InvincibleProjection;

    void Remove(const std::shared_ptr<InvincibleProjection>& projection);

    const StatusSession& session_;
    // By the owner's id.
    OrderedMap<std::int32_t, std::shared_ptr<InvincibleProjection>> projections_;
    std::vector<std::shared_ptr<InvincibleProjection>> tickBuffer_;
    bool disposed_ = false;
};

}  // namespace game
