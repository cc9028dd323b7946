#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "core/prelude.h"
#include "engine/base/function_ref.h"
#include "mechanics/links/suspended_links.h"

namespace engine {
class SceneObject;
}

namespace game {

class EnemyBase;
class EntityWithData;
class FieldItem;
class GeneBase;
class TowerBase;
struct DamageInfo;
struct DamageLifecycleConfiguration;
struct StatusSession;

// Runs the genes that act through damage, kills and deaths: they give linked units spikes, revive them, pay
// for their kills, wear them down, or burst as they lose health. Each such gene is a source, and each unit
// that it acts on has one link to it.
class DamageLifecycleService {
public:
    // Poisons the attacker by the spikes of the unit that it has hurt.
    using ReflectPoison = std::function<void(EnemyBase*, TowerBase*, SceneObject*)>;

    DamageLifecycleService(const StatusSession& session, ReflectPoison reflectPoison)
        : session_(session), reflectPoison_(std::move(reflectPoison)) {}
    void Dispose();
    void Tick(float deltaTime);

    void Register(GeneBase* gene, const DamageLifecycleConfiguration& configuration);
    // The object may be a source, a target or both.
    void Remove(std::int32_t objectId);
    bool ContainsSource(std::int32_t objectId) const { return FindSource(objectId) != nullptr; }
    void ApplyLink(SceneObject* target, std::int32_t sourceId);
    void ClearLinks(const SceneObject* target);
    LinkSuspension& Suspension() { return wear_; }

    // A simulated destruction has reached the object.
    void Damaged(const SceneObject* owner);
    // A unit that comes back, with its run or out of the storage box, has the spikes that it was given.
    void NotifyUnitRestored(FieldItem& unit) const;
    void NotifyDamageLifecycleGeneDying(const GeneBase* gene);
    // Whether the tower's explosions must report their kills.
    bool HasDamageLifecycleExplosionListener(const TowerBase* tower) const;
    void NotifyDamageLifecycleExplosionKill(TowerBase* tower, EnemyBase* enemy);
    float GetCrystalSpikeCriticalChancePercent(const SceneObject* owner) const;
    // Rolls that chance.
    void ModifyDamageLifecycleSpike(DamageInfo& hit, EntityWithData* owner) const;

private:
    class DamageLifecycleSource;
    class DamageLifecycleLink;
    using SourcePtr = std::shared_ptr<DamageLifecycleSource>;
    using LinkPtr = std::shared_ptr<DamageLifecycleLink>;

    SourcePtr FindSource(std::int32_t objectId) const;
    // Takes them out first, then ends all of them, whatever fails.
    void End(FunctionRef<bool(const DamageLifecycleLink&)> isLinkOver,
             FunctionRef<bool(const DamageLifecycleSource&)> isSourceOver);

    const StatusSession& session_;
    ReflectPoison reflectPoison_;
    // Both in the order of their making; a board holds few.
    std::vector<SourcePtr> sources_;
    std::vector<LinkPtr> links_;
    // How long links have worn their units, in seconds.
    SuspendedLinks<float> wear_;
    // What a tick walks: its effects may add and remove sources and links.
    std::vector<SourcePtr> sourceBuffer_;
    std::vector<LinkPtr> linkBuffer_;
    bool disposed_ = false;
};

}  // namespace game
