#pragma once

#include "combat/statuses/status_session.h"
#include "core/prelude.h"
#include "engine/base/event.h"

#include <functional>
#include <string>

namespace game {

class CoatingRuntimeConfigurationCatalog;
class CoatingRuntimeService;
class GridUnit;

// A coating is an item that is dropped onto a tower or a gene instead of onto the board. This puts it on and
// takes it off; a unit carries at most one.
class GameplayCoatingService {
public:
    struct CoatingApplyResult {
        bool Success = false, IsSameCoating = false;
    };
    // Says whether the player has got the coating back.
    using RecycleHandler = std::function<bool(GridUnit* unit, const std::string& coatingId)>;

    // The old and the new coating; an empty id is none.
    Event<SceneObject*, const std::string&, const std::string&> OnCoatingChanged;

    GameplayCoatingService(const StatusSession& session,
                           std::shared_ptr<const CoatingRuntimeConfigurationCatalog> configurations)
        : session_(session), configurations_(std::move(configurations)) {}
    void Dispose();

    static bool IsCoatingItem(std::string_view id);
    // `preserveCurrentHp` is for a unit that is being restored: it is not healed, and nothing is recycled.
    CoatingApplyResult ApplyCoating(GridUnit* unit, const std::string& coatingId, bool preserveCurrentHp);
    // False where it would be refused.
    bool CanApplyCoating(const GridUnit& unit, const std::string& coatingId) const;
    void RemoveCoating(SceneObject* unit, bool notifyChange);
    std::string GetExistingCoatingID(const SceneObject* unit) const;
    // What the unit's glass coating shares with everything linked to it.
    std::int32_t GetLinkedCoatingArmor(const SceneObject* unit) const;

    // ---- for skills
    void BindRecycleHandler(RecycleHandler handler);
    bool TryRecycleCoating(GridUnit* unit, const std::string& coatingId);
    // Into the storage box, else onto the nearest free tile. Without either the player gets its price, and
    // the answer is false.
    static bool SpawnRecycledCoating(const std::string& coatingId, Vector3 position);
    bool IsCoatingDiamondTagOverrideDisabled() const;
    bool CoatingDiamondKeepTags() const { return IsCoatingDiamondTagOverrideDisabled(); }
    void SetCoatingDiamondKeepTags(bool keepsTags);
    void SetCoatingArmorAttackRatio(float ratio);

private:
    CoatingRuntimeService& Runtime() const;
    bool Replace(SceneObject& unit, const std::string& oldId, const std::string& newId, bool isRestoring);

    const StatusSession& session_;
    std::shared_ptr<const CoatingRuntimeConfigurationCatalog> configurations_;
    RecycleHandler recycleHandler_;
    bool disposed_ = false;
};

}  // namespace game
