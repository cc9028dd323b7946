#pragma once

#include <unordered_map>

#include "combat/ability_system/values/handles.h"
#include "core/prelude.h"
#include "engine/base/event.h"

namespace engine {
class SceneObject;
}

namespace game {

struct DamageInfo;
struct StatusSession;

// Wounds every enemy that hurts one of the registered towers or genes.
class WoundRetaliationService {
public:
    explicit WoundRetaliationService(const StatusSession& session) : session_(session) {}
    void Dispose();

    // Fewer than one stack releases the owner.
    void Set(SceneObject* owner, std::int32_t stacks);
    void Release(const SceneObject* owner);

private:
    struct Registration {
        Ref<SceneObject> Owner;
        EntityHandle Entity;
        std::int32_t Stacks = 0;
        Subscription hurt;
    };

    void Retaliate(const Registration& registration, const DamageInfo& hit) const;

    const StatusSession& session_;
    // By the owner's id.
    std::unordered_map<std::int32_t, Registration> registrations_;
    bool disposed_ = false;
};

}  // namespace game
