#pragma once

#include "core/prelude.h"
#include "engine/base/event.h"
#include "engine/base/vector.h"

namespace engine {
class SceneObject;
}

namespace game {

class BulletTemplateAsset;
class TowerBase;

struct LavaSpawnEventContext {
    SceneObject* SourceObject = nullptr;
    TowerBase* SourceTower = nullptr;
    Vector3 Position;
};

// Tells of every area of lava that appears, for the towers that react to it.
class LavaSpawnEventService {
public:
    Event<const LavaSpawnEventContext&> Spawned;

    void Dispose();
    void NotifyIfLavaAreaSpawned(const SceneObject* objectTemplate, const BulletTemplateAsset* bulletTemplate,
                                 SceneObject* sourceObject, TowerBase* sourceTower, Vector3 position);

private:
    bool disposed_ = false;
};

// Lava is known by the exact names of its templates.
struct LavaAreaIdentityUtility {
    static bool IsLavaArea(const SceneObject* objectTemplate, const BulletTemplateAsset* bulletTemplate);
    static bool IsLavaTemplate(const BulletTemplateAsset* bulletTemplate);
};

struct LavaAreaVisualUtility {
    static constexpr float MinScatterScaleFactor = 0.9f;
    static constexpr float MaxScatterScaleFactor = 1.15f;

    static float SampleScatterScaleFactor();
};

}  // namespace game
