#pragma once

#include <cstdint>

#include "core/prelude.h"

namespace game {

class DynamicGeneLink;
class DynamicGeneRuntimeService;
class GuardFormationService;
class GuardPhantomRegistry;
class GuardPhantomService;
class TowerBase;

// Adds phantoms to those that a spawner makes.
class IGuardPhantomSpawnModifier {
public:
    virtual std::int32_t GetExtraPhantomCount(GuardPhantomService& spawner, TowerBase& tower) = 0;

protected:
    ~IGuardPhantomSpawnModifier() = default;
};

// The beams between a tower and its phantoms.
class GeneShadowRefractionBinding {
public:
    // UNBUILT: must follow the spawner's phantoms.
    void Attach(GuardPhantomService&) {}
    // UNBUILT: must let go of all spawners.
    void Dispose() {}
};

// Runs the dynamic genes that make phantoms, hold guards in place or grow thorns.
class DynamicGeneGuardRuntimeService {
public:
    DynamicGeneGuardRuntimeService(GuardPhantomRegistry&, DynamicGeneRuntimeService&) {}

    // UNBUILT: must call the genes' HandleGuardPhantomExpired for every phantom that expires.
    void InitializeGenePhantomObservers() {}
    // UNBUILT: must keep the link's spawner, hold and thorns in step with its gene.
    void RefreshGuardGeneLink(DynamicGeneLink&, float /*deltaSeconds*/) {}
    // UNBUILT: must lift the link's hold on its formation, and take it and its bonus duration from its
    // spawner.
    static void ReleaseGuardGeneLink(DynamicGeneLink&) {}
    // UNBUILT: must run the spawners that genes have made.
    void TickGeneGuardServices() {}
    // UNBUILT: must drop the spawner of this tower.
    void RemoveGeneGuardTarget(std::int32_t /*objectId*/) {}
    // UNBUILT: must drop all spawners and observers.
    void Dispose() {}
};

}  // namespace game
