#pragma once

#include <cstdint>
#include <optional>
#include <unordered_map>
#include <vector>

#include "combat/statuses/tower_tag_effect_config.h"
#include "core/prelude.h"
#include "mechanics/links/link_topology.h"

namespace game {

class TowerBase;
struct StatusSession;
struct TowerTagConfiguration;

// Many towers grow with each adjacent unit that carries a certain tag. This counts those units, and has the
// status runtime turn the counts into effects. Traps, guards and connectors do their own counting.
class TowerTagRuntimeService {
public:
    // What GetEffectState answers; above these it is the number of stacks.
    static constexpr std::int32_t NoSuchEffect = -2, Inactive = -1, RequirementMet = 0;

    explicit TowerTagRuntimeService(const StatusSession& session) : session_(session) {}
    void Dispose();
    bool IsActive() const;

    // Both add the tags that the tower reacts to, and answer whether it has a tag effect.
    bool TryConfigure(TowerBase* tower, const TowerTagConfiguration& configuration,
                      std::vector<EItemTag>& affectedTags);
    static bool TryGetPreviewRequirements(const TowerTagConfiguration& configuration,
                                          std::vector<EItemTag>& affectedTags);

    void ApplyLinkSnapshot(TowerBase* tower, const LinkTopology& links,
                           FunctionRef<bool(const ILinkable*)> isAdjacent);
    // Takes the effect back; the configuration stays.
    void Reset(SceneObject* towerObject);
    void Remove(std::int32_t objectId) { towers_.erase(objectId); }

    // Index 0 is the first part of the effect, 1 the second.
    std::int32_t GetEffectState(TowerBase* tower, std::int32_t applyIndex) const;
    const TowerTagEffectConfig* TryGetConfiguration(const SceneObject* owner) const;
    std::optional<TowerTagEffectStackState> TryGetStackState(const SceneObject* owner) const;
    bool TryGetEffectRequirements(const SceneObject* towerObject, EItemTag& requiredTag,
                                  EItemTag& secondaryRequiredTag, bool& countSeparately) const;

private:
    struct Entry {
        TowerTagEffectConfig configuration;
        // None until the first link update.
        std::optional<TowerTagEffectStackState> stacks;
    };

    const StatusSession& session_;
    // By the id of the tower's object.
    std::unordered_map<std::int32_t, Entry> towers_;
    bool disposed_ = false;
};

}  // namespace game
