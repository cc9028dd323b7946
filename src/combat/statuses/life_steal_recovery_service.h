#pragma once

#include <cstdint>
#include <unordered_map>

#include "combat/content/rules/lifesteal_stack_limit.h"
#include "core/prelude.h"

namespace engine {
class Component;
class SceneObject;
}  // namespace engine

namespace game {

struct StatusSession;

// Heals a tower or gene by stolen life, but not too often: what comes too early is lost.
class LifeStealRecoveryService {
public:
    static constexpr double CooldownSeconds = 0.5;

    explicit LifeStealRecoveryService(const StatusSession& session) : session_(session) {}
    void Dispose();

    bool TryRecover(Component* unit, std::int32_t amount);
    void Release(const SceneObject* owner);

private:
    const StatusSession& session_;
    // By the object's id.
    std::unordered_map<std::int32_t, double> nextAllowedRecoverTimeByUnit_;
    bool disposed_ = false;
};

}  // namespace game
