#pragma once

#include <unordered_map>

#include "combat/ability_system/values/handles.h"
#include "core/prelude.h"

namespace engine {
class SceneObject;
}

namespace game {

struct StatusSession;

// Gives a wall armor for every so many hits that it takes.
class WallHitArmorService {
public:
    explicit WallHitArmorService(const StatusSession& session) : session_(session) {}
    void Dispose();

    void Configure(std::int32_t threshold, std::int32_t armor);
    void RecordHit(SceneObject* owner);
    // The armor that this hit earns.
    std::int32_t CountHit(EntityHandle entity);
    void ResetCombatState() { hits_.clear(); }
    void Release(EntityHandle entity) { hits_.erase(entity); }

private:
    const StatusSession& session_;
    std::unordered_map<EntityHandle, std::int32_t> hits_;
    std::int32_t threshold_ = 0;
    std::int32_t armor_ = 0;
    bool disposed_ = false;
};

}  // namespace game
