#pragma once

#include "engine/scene/routine.h"
#include "mechanics/links/attribute_runtime_service.h"
#include "mechanics/links/link_manager.h"

#include <array>
#include <optional>

namespace game {

// The part of the link manager that compares the units' numbers before and after an update, and shows what
// changed as rising texts.
class LinkStatTexts {
public:
    using Change = LinkManager::GameplaySnapshotChange;

    // The `SnapshotId` of the numbers that are no attributes.
    static constexpr std::string_view SpikeSnapshotKey = "NewGAS.Status.Spike";
    static constexpr std::string_view SpikeDamageSnapshotKey = "NewGAS.Projectile.SpikeDamage";
    static constexpr std::string_view SelfSpikeDamageSnapshotKey = "NewGAS.Status.SelfSpikeDamageBonus";
    static constexpr std::string_view PhantomRecyclerAttackSnapshotKey = "NewGAS.Gene.PhantomRecyclerAttack";
    static constexpr std::string_view DirectionalProjectileSnapshotKey = "NewGAS.Gene.DirectionalProjectiles";
    static constexpr std::string_view LifestealSnapshotKey = "NewGAS.Projectile.Lifesteal";
    static constexpr std::string_view BounceSnapshotKey = "NewGAS.Projectile.Bounce";
    static constexpr std::string_view ImpulseSnapshotKey = "NewGAS.Projectile.Impulse";
    static constexpr std::string_view DamageNegateSnapshotKey = "NewGAS.Status.DamageNegate";

    // The places of a unit's numbers in its snapshot. Texts are shown in this order.
    enum Slot : std::size_t {
        kSpike,
        kSpikeDamage,
        kSelfSpikeDamage,
        kPhantomRecyclerAttack,
        kFirstAttribute,
        kDirectionalProjectiles = kFirstAttribute + AttributeRuntimeService::kAttributeKeyCount,
        kLifesteal,
        kBounce,
        kImpulse,
        kDamageNegate,
        kSlotCount
    };
    using Values = std::array<GameplaySnapshotValue, kSlotCount>;
    struct UnitSnapshot {
        Ref<SceneObject> object;
        Values values{};
    };
    using Snapshots = std::vector<UnitSnapshot>;

    struct Text {
        std::string text;
        bool isBuff = true;
    };

    explicit LinkStatTexts(LinkManager& manager) : manager_(manager) {}

    Snapshots CaptureGameplaySnapshots(std::span<const Ref<SceneObject>> objects) const;
    static bool AreGameplaySnapshotsEqual(const Snapshots& a, const Snapshots& b);
    static std::vector<Change> DiffGameplaySnapshots(const Snapshots& baseline, const Snapshots& before,
                                                     const Snapshots& after);
    // Raises the manager's event with what changed, and makes `after` the baseline. It never throws.
    void DetectGameplaySnapshotChanges(const Snapshots& before, Snapshots after);
    // Shows the changes a moment later, those of one unit one after another. What has changed again by then
    // is told once.
    Routine Show(std::vector<Change> changes);
    // Those that aren't shown yet will tell the attributes of now.
    void UpdateWaiting();
    // None for a change that the player isn't told of.
    static std::optional<Text> Describe(const Change& change);

    // Until the first update after a scene load or a run's start, nothing is shown.
    bool IsSuppressed() const { return suppressGameplayFloatingText_; }
    void Suppress();
    void StartFrom(Snapshots baseline);
    void Rebaseline(const Snapshots& units);

private:
    Values Capture(SceneObject& object) const;
    void Collect(std::vector<Change> changes);

    LinkManager& manager_;
    Snapshots previousGameplaySnapshots_;
    // What isn't shown yet, since when, and how often something was added.
    std::vector<Change> waiting_;
    std::int32_t waitingSinceFrame_ = 0;
    int collected_ = 0;
    bool suppressGameplayFloatingText_ = true;
};

}  // namespace game
