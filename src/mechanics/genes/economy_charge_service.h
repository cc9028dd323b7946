#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <optional>

#include "combat/statuses/status_session.h"
#include "engine/base/ordered_map.h"
#include "engine/scene/object.h"
#include "mechanics/links/entity_link_index.h"
#include "mechanics/links/suspended_links.h"
#include "mechanics/towers/charge_acceleration_rules.h"

namespace game {

class EconomyChargeLink;
enum class EconomyGeneKind : std::uint8_t;
class EconomyChargeSource;
class GeneBase;
struct EconomyChargeConfiguration;

class IChargeAcceleratable {
public:
    // Neither completes the charge by itself; the first gives no more than neighbors may.
    virtual void AccelerateCharge(float seconds) = 0;
    virtual void FillCharge() = 0;

protected:
    ~IChargeAcceleratable() = default;
};

// What the tooltip of an economy gene shows.
struct EconomyChargeSnapshot {
    float attackPercent = 0;
    std::int32_t virtualCoin = 0;
    // In seconds.
    float chargeRemaining = 0;
};

// The genes whose effect is money or a charge: one source for each gene, and one link for each unit that it
// reaches. A change that is asked for while another one runs waits for its turn.
class EconomyChargeService {
public:
    explicit EconomyChargeService(const StatusSession& session) : session_(session) {}

    void Register(GeneBase* gene, const EconomyChargeConfiguration& configuration);
    // Its source, its mortgages, and the links from and to it.
    void Remove(std::int32_t objectId);
    bool ContainsSource(std::int32_t objectId) const { return sources_.Contains(objectId); }
    // Null when the object is no economy gene.
    EconomyChargeSource* TryGetSource(const SceneObject* owner) const;
    void Dispose();

    // ---- steps of an update of the links
    void ApplyLink(SceneObject* target, std::int32_t sourceId);
    // False for a gene whose effect doesn't travel through connectors.
    bool ApplyConnectorLink(SceneObject* target, SceneObject* sourceObject);
    void ClearLinks(SceneObject* target);
    LinkSuspension& Suspension() { return charges_; }
    void RefreshAvailability();
    void CollectMortgageLinks(ILinkable* target);

    // ---- steps of a frame
    void Tick(float deltaSeconds);
    void FlushWeightConsumers();

    // Of all links of a kind to this unit.
    std::int32_t CountCopies(const SceneObject* target, EconomyGeneKind kind) const;
    // The object's own charge, else one that a connector carries to it; null without either.
    IChargeAcceleratable* TryGetAcceleratable(const SceneObject* owner) const;
    void Accelerate(const SceneObject* owner, float seconds) const;
    void Fill(const SceneObject* owner) const;
    ChargeCompletionService& ChargeCompletions() { return chargeCompletions_; }

    bool OpenSafe(const SceneObject* owner);
    std::optional<EconomyChargeSnapshot> TryGetSnapshot(const GeneBase* gene) const;
    std::int32_t SourceCount() const { return static_cast<std::int32_t>(sources_.size()); }
    std::int32_t LinkCount() const { return static_cast<std::int32_t>(links_.size()); }

private:
    // Shared, so that one which ends itself from inside its own effect outlives that call.
    using SourcePtr = std::shared_ptr<EconomyChargeSource>;
    using LinkPtr = std::shared_ptr<EconomyChargeLink>;

    void Mutate(std::function<void()> mutation);
    void RegisterSource(GeneBase& gene, const EconomyChargeConfiguration& configuration);
    void RemoveRegistrations(std::int32_t objectId);
    void ClearRegistrations();
    void RequestLink(SceneObject* target, SourcePtr source, bool throughConnector);
    void AddLink(SceneObject& target, const EconomyChargeSource& source, bool throughConnector);
    std::vector<LinkPtr> TakeLinks(std::int32_t objectId, bool targetOnly);
    void CopySources(std::vector<SourcePtr>& into) const;

    const StatusSession& session_;
    ChargeCompletionService chargeCompletions_;
    OrderedMap<std::int32_t, SourcePtr> sources_;
    // By the ids of source and target together.
    OrderedMap<std::uint64_t, LinkPtr> links_;
    EntityLinkIndex linkIndex_;
    // How far the links' charges have come, in seconds.
    SuspendedLinks<float> charges_;
    std::deque<std::function<void()>> mutations_;
    std::vector<SourcePtr> tickSources_;
    std::vector<LinkPtr> tickLinks_;
    bool applyingMutation_ = false;
    bool disposed_ = false;
};

}  // namespace game
