#pragma once

#include "combat/ability_system/values/handles.h"
#include "core/prelude.h"

namespace game {

class TowerBase;
class ProjectileEffectSpecWriter;
class GeneBase;
struct DirectionalGeneConfiguration;

// Genes that act on the tower they point at.
class DirectionalGeneService {
public:
    // UNBUILT: must keep the services and hooks that the session hands in.
    template <class... Dependencies>
    explicit DirectionalGeneService(Dependencies&&...) {}

    // UNBUILT: must drop everything and do nothing from then on.
    void Dispose() {}
    // UNBUILT: must follow the links, and keep each crown's effect on the towers that it points at.
    void Start() {}
    void Register(GeneBase*, EntityHandle, std::int32_t, std::string_view,
                  const DirectionalGeneConfiguration&) {}
    void Remove(std::int32_t /*objectId*/) {}
    bool ContainsSource(std::int32_t /*objectId*/) const { return false; }
    void Tick() {}
    void Clear() {}
    // UNBUILT: must add the poison of the genes that point at the tower to its shot.
    void AppendPoison(TowerBase*, ProjectileEffectSpecWriter*&) {}
};

}  // namespace game
