// The kinds of mana genes that work through guards and phantoms.
#include "combat/unit_state/contributions/attribute_contribution_service.h"
#include "combat/unit_state/state/unit_state.h"
#include "engine/base/numbers.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "mechanics/genes/gene_runtime_utility.h"
#include "mechanics/genes/mana_gene_bindings.h"
#include "mechanics/towers/guard_formation_registry.h"
#include "mechanics/towers/guard_formation_service.h"
#include "mechanics/towers/guard_phantom_registry.h"
#include "mechanics/towers/guard_phantom_service.h"
#include "mechanics/towers/guard_tower_rules.h"
#include "presentation/floating_text/floating_text_manager.h"

#include <unordered_map>

namespace game {

namespace {

// Builds the source and link bindings of three kinds of mana genes that act on a tower's guards or
// phantom spawners. A source reacts to the gene's own mana and to combat events and makes the
// links; a link does the work on its one tower. Links subscribe to a registry before they look at
// what is already there, so spawners and formations that appear later are treated the same way.
// What a link places in another service has to be taken back in its Dispose. Source and link
// classes are paired: a source casts its links to the type that its own CreateLink makes.
constexpr float kLargest = std::numeric_limits<float>::max();

// NaN fails the comparison and ends as 0, just as a negative value does; infinity is cut to the
// largest float.
float SanitizeNonNegativeFinite(float value) {
    return value > 0 ? std::min(value, kLargest) : 0;
}

// An interval that lacks only a rounding error is complete.
std::int32_t CalculateCompletedIntervals(float elapsed, float interval) {
    // With an interval of 0.5 and 1.49995 elapsed, the quotient is 3.0001 instead of 2.9999, so
    // the third interval counts. The interval must be above 0, which the caller sees to.
    return ToInt32((static_cast<double>(elapsed) + 0.0001) / static_cast<double>(interval));
}

// A link that does something to every phantom spawner of its tower, also to those that come later.
class SpawnerLinkBinding : public ManaGeneLinkBinding {
public:
    void Dispose() override {
        // The subscriptions go first, so no event can add a spawner while the loop empties the
        // list. The loop ends because RemoveSpawner erases the entry before it runs the hook.
        registryEvents_.Clear();
        while (!spawners_.empty()) RemoveSpawner(spawners_.back().get());
    }

protected:
    GuardPhantomRegistry& Registry() const { return *Source->Runtime.Session().services.GuardPhantoms(); }

    // Called from Activate of the derived links. Subscribing comes before the present spawners are
    // read, so none is missed in between, and AddSpawner drops one that arrives by both ways.
    void FollowSpawners() {
        registryEvents_ +=
            Registry().ServiceAdded.Subscribe([this](GuardPhantomService* spawner, TowerBase* tower) {
                if (tower == TargetTower.Get()) AddSpawner(spawner->shared_from_this());
            });
        // No check of the tower is needed here: RemoveSpawner ignores a spawner that isn't in the
        // list.
        registryEvents_ += Registry().ServiceRemoved.Subscribe(
            [this](GuardPhantomService* spawner, TowerBase*) { RemoveSpawner(spawner); });
        GuardPhantomRegistry::Spawners present;
        Registry().AppendServices(TargetTower.Get(), present);
        for (const auto& spawner : present) AddSpawner(spawner);
    }

    // Runs after the spawner has entered the list.
    virtual void OnSpawnerAdded(GuardPhantomService& spawner) = 0;
    // Runs after the spawner has left the list, but while it is still alive.
    virtual void OnSpawnerRemoved(GuardPhantomService& spawner) = 0;

    GuardPhantomRegistry::Spawners spawners_;

private:
    void AddSpawner(const std::shared_ptr<GuardPhantomService>& spawner) {
        if (std::ranges::count(spawners_, spawner) > 0) return;
        spawners_.push_back(spawner);
        OnSpawnerAdded(*spawner);
    }

    void RemoveSpawner(const GuardPhantomService* spawner) {
        const auto found =
            std::ranges::find_if(spawners_, [&](const auto& known) { return known.get() == spawner; });
        if (found == spawners_.end()) return;
        // The list may hold the last reference, so this copy keeps the spawner alive until the
        // hook has returned.
        const std::shared_ptr<GuardPhantomService> removed = *found;
        spawners_.erase(found);
        OnSpawnerRemoved(*removed);
    }

    SubscriptionBag registryEvents_;
};

// ---- the shadow bell: its mana lets the phantoms of its towers last longer, for good

class ShadowBellLinkBinding final : public SpawnerLinkBinding {
public:
    bool Activate() override {
        FollowSpawners();
        return true;
    }
    // Uses the add hook again: it works out the whole bonus from the bell's state, not an
    // increase, so it also serves spawners that are already known.
    void RefreshDurationBonus() {
        // Walks a copy of the list, so a spawner that comes or goes during the loop can't
        // invalidate the iteration.
        for (const auto& spawner : GuardPhantomRegistry::Spawners(spawners_)) OnSpawnerAdded(*spawner);
    }

private:
    void OnSpawnerAdded(GuardPhantomService& spawner) override {
        const UnitState* bell = Source->Gene ? Source->Gene->UnitState() : nullptr;
        // A growth bonus of 0.5 on a gene that is applied twice gives 1.0. Without the gene or its
        // state the bonus is 0.
        const float bonus =
            bell ? bell->ShadowBellDurationGrowthBonus() * static_cast<float>(ApplicationCount) : 0;
        // The bell's object id is the key; OnSpawnerRemoved has to pass the same one to take the
        // bonus back.
        spawner.SetUniqueDurationBonus(Source->ObjectId, SanitizeNonNegativeFinite(bonus));
    }
    void OnSpawnerRemoved(GuardPhantomService& spawner) override {
        spawner.RemoveUniqueDurationBonus(Source->ObjectId);
    }
};

// Keeps no counter of its own. The growth lives in the gene's UnitState, and there is no
// OnCombatEnd to reset it.
class ShadowBellSourceBinding final : public ManaGeneSourceBinding {
public:
    using ManaGeneSourceBinding::ManaGeneSourceBinding;

    bool ProvidesLinkEffects() const override { return true; }
    LinkPtr CreateLink(const TowerBase* tower) override {
        return tower ? std::make_shared<ShadowBellLinkBinding>() : nullptr;
    }
    void OnManaGained(std::int32_t amount) override { Grow(amount); }
    // Adds no mana, but takes the restored state through the same path as a gain.
    void OnGeneStateRestored() override { Grow(0); }

private:
    void Grow(std::int32_t mana) {
        if (Rule.durationPerThreshold <= 0 || !Gene || !Gene->UnitState()) return;
        // The callback holds only a weak reference, so the binding isn't kept alive by it, and
        // nothing happens if the binding is gone when it runs.
        Gene->UnitState()->AddShadowBellMana(
            mana, ManaThreshold(), Rule.durationPerThreshold, [grown = weak_from_this()] {
                if (const auto bell = grown.lock())
                    bell->Runtime.ForEachActiveLink(bell->Links, [](ManaGeneLinkBinding& link) {
                        static_cast<ShadowBellLinkBinding&>(link).RefreshDurationBonus();
                    });
            });
    }
};

// ---- the phantom box: its guns get phantoms, and every phantom that lasts earns mana for all its units

class PhantomManaBoxLinkBinding final : public SpawnerLinkBinding,
                                        public IGuardPhantomSpawnModifier,
                                        public IGuardPhantomLifecycleListener {
public:
    bool Activate() override {
        // Any other unit only shares the mana.
        if (!GeneRuntimeUtility::IsWeapon(TargetTower.Get())) return true;
        // Following starts before the link's own spawner exists, so that one too comes in through
        // ServiceAdded when it is registered.
        FollowSpawners();
        // The lower bounds keep a zero or negative setting from reaching the spawner.
        const auto spawner = std::make_shared<GuardPhantomService>(
            Registry(),
            GuardPhantomService::Settings{.spawnInterval = std::max(0.01f, Source->Rule.spawnInterval),
                                          .phantomDuration = std::max(0.1f, Source->Rule.phantomDuration)});
        // Set before Start, so that OnSpawnerRemoved can recognize the spawner from its first
        // event on.
        ownedSpawner_ = spawner;
        spawner->AddSpawnModifier(this);
        spawner->Start(TargetTower.Get());
        return true;
    }
    void Tick() override {
        // The local copy keeps the spawner alive if its own tick leads to OnSpawnerRemoved, which
        // clears the member.
        if (const auto spawner = ownedSpawner_) spawner->Tick();
    }
    void OnCombatEnd() override { phantoms_.clear(); }
    void Dispose() override {
        // The member is emptied first, while the local pointer keeps the spawner alive through the
        // steps below. It is null for a unit that isn't a weapon.
        const auto spawner = std::exchange(ownedSpawner_, nullptr);
        // Takes this link off the followed spawners before the own one is disposed, so that its
        // shutdown isn't reported back here.
        SpawnerLinkBinding::Dispose();
        if (!spawner) return;
        spawner->RemoveSpawnModifier(this);
        spawner->Dispose();
    }

    std::int32_t GetExtraPhantomCount(GuardPhantomService&, TowerBase&) override {
        // A phantomCount of 3 asks for 2 extra phantoms; 1 or less asks for none.
        return std::max(0, Source->Rule.phantomCount - 1);
    }
    // Pays for each full survival interval once, by comparing the intervals in the phantom's age
    // with those already paid.
    void OnGuardShadowPhantomTick(GuardPhantomService& spawner, TowerBase&, std::int32_t phantomId,
                                  float age) override {
        const std::int32_t completed =
            CalculateCompletedIntervals(age, std::max(0.01f, Source->Rule.survivalThreshold));
        // Only the first tick of a phantom inserts a record, with nothing paid yet; later ticks
        // find the same one.
        Phantom& phantom = phantoms_.try_emplace(phantomId, Phantom{&spawner}).first->second;
        if (completed <= phantom.awardedIntervals) return;
        // With a threshold of 2, an age of 6.5 completes 3 intervals; if 1 was paid, 2 are due, so
        // a long tick loses nothing. The record is updated before the award, so a nested tick
        // can't pay for them again.
        const std::int32_t unpaid = completed - std::exchange(phantom.awardedIntervals, completed);
        const ManaGeneRuntimeService::SourcePtr box[] = {Source};
        Source->Runtime.AwardMana(box, MultiplySaturating(Source->Rule.manaPerPhantomThreshold, unpaid));
    }
    // The objects of phantoms are used again, and their ids with them.
    void OnGuardShadowPhantomCreated(GuardPhantomService&, TowerBase&, std::int32_t phantomId,
                                     SceneObject&) override {
        phantoms_.erase(phantomId);
    }
    void OnGuardShadowPhantomExpired(GuardPhantomService&, TowerBase&, std::int32_t phantomId,
                                     float) override {
        phantoms_.erase(phantomId);
    }

private:
    struct Phantom {
        // Only compared, never dereferenced; it finds the records to drop when a spawner leaves.
        const GuardPhantomService* owner = nullptr;
        std::int32_t awardedIntervals = 0;
    };

    // Listens to every followed spawner, so phantoms that other sources create on this tower earn
    // mana too. The spawn modifier goes only on the link's own spawner.
    void OnSpawnerAdded(GuardPhantomService& spawner) override { spawner.AddLifecycleListener(this, true); }
    void OnSpawnerRemoved(GuardPhantomService& spawner) override {
        spawner.RemoveLifecycleListener(this);
        spawner.RemoveSpawnModifier(this);
        std::erase_if(phantoms_, [&](const auto& entry) { return entry.second.owner == &spawner; });
        // Once its own spawner has left the registry the link lets go of it, and Tick does nothing
        // from then on.
        if (ownedSpawner_.get() == &spawner) ownedSpawner_ = nullptr;
    }

    // Set only on weapons, between Activate and Dispose or the spawner's removal.
    std::shared_ptr<GuardPhantomService> ownedSpawner_;
    std::unordered_map<std::int32_t, Phantom> phantoms_;
};

class PhantomManaBoxSourceBinding final : public ManaGeneSourceBinding {
public:
    using ManaGeneSourceBinding::ManaGeneSourceBinding;

    bool ProvidesLinkEffects() const override { return true; }
    // Every unit gets a link, a gene as well; Activate decides whether it also spawns phantoms.
    LinkPtr CreateLink(const TowerBase*) override { return std::make_shared<PhantomManaBoxLinkBinding>(); }
};

// ---- the nest: its guards stay at home, and its mana makes them stronger for the combat

class ManaNestLinkBinding final : public ManaGeneLinkBinding {
public:
    bool Activate() override {
        GuardFormationRegistry& formations = *Services().GuardFormations();
        registryEvents_ +=
            formations.ServiceAdded.Subscribe([this](GuardFormationService* formation, TowerBase* tower) {
                if (tower == TargetTower.Get()) Hold(formation);
            });
        registryEvents_ +=
            formations.ServiceRemoved.Subscribe([this](GuardFormationService* formation, TowerBase*) {
                // The formation is going away, so the pointer is just forgotten and no suppression
                // is lifted.
                if (formation == suppressedFollower_) suppressedFollower_ = nullptr;
            });
        // The tower may have no formation yet; Hold ignores null, and the subscription above
        // catches a later one.
        Hold(formations.TryGet(TargetTower.Get()));
        return true;
    }
    void OnCombatEnd() override {
        // Swapping the handle for an empty one drops the whole bonus of the round and makes a
        // second call, as from Dispose, start from an empty handle.
        Services().AttributeContributions()->Remove(std::exchange(roundAttackSource_, {}));
    }
    void Dispose() override {
        // Unsubscribing first keeps a formation that appears meanwhile from being held after the
        // suppression was lifted.
        registryEvents_.Clear();
        if (auto* follower = std::exchange(suppressedFollower_, nullptr))
            follower->RemoveCombatFollowSuppression();
        OnCombatEnd();
    }

    float CurrentAttackPercent() const {
        return Services().AttributeContributions()->GetSourceValue(roundAttackSource_);
    }

    void ApplyThresholds(std::int32_t steps) {
        // The tower may be gone or have another combat entity than the one that was linked; the
        // bonus must not go to that one.
        if (!IsActive || !TargetTower || TargetTower->CombatEntity() != Target->Entity) return;
        const float before = CurrentAttackPercent();
        // 2 steps on a nest applied 3 times at 5 percent each add 30; with 10 from before, the new
        // total is 40.
        const float added = static_cast<float>(MultiplySaturating(steps, ApplicationCount)) *
                            std::max(0.0f, Source->Rule.attackPercentPerThreshold);
        const float after = std::min(before + added, kLargest);
        // Takes the new total, not the increase, since the contribution is kept under one handle.
        Services().AttributeContributions()->SetSource(
            roundAttackSource_, Target->OwnerObject.Get(), Target->Entity, "Gene.ManaNest.RoundAttack",
            EUnitProperty::Atk, EPropertyBonusType::Percent, after, Source->Entity);
        if (FloatingTextManager* texts = FloatingTextManager::TryGetExisting())
            texts->ShowMergedStatPercentChange(Target->OwnerObject.Get(), EUnitProperty::Atk, after - before);
    }

private:
    const CombatHostServices& Services() const { return Source->Runtime.Session().services; }

    void Hold(GuardFormationService* formation) {
        // Holds one formation at a time, so each suppression added is matched by at most one
        // removal.
        if (suppressedFollower_ || !formation) return;
        suppressedFollower_ = formation;
        formation->AddCombatFollowSuppression(false);
    }

    SubscriptionBag registryEvents_;
    AttributeContributionHandle roundAttackSource_;
    // Not owned. Set exactly while this link has a suppression to lift.
    GuardFormationService* suppressedFollower_ = nullptr;
};

class ManaNestSourceBinding final : public ManaGeneSourceBinding {
public:
    using ManaGeneSourceBinding::ManaGeneSourceBinding;

    bool ProvidesLinkEffects() const override { return true; }
    LinkPtr CreateLink(const TowerBase* tower) override {
        return GuardTowerRules::IsGuardFamilyTower(tower) ? std::make_shared<ManaNestLinkBinding>() : nullptr;
    }
    void OnManaGained(std::int32_t amount) override {
        const std::int32_t steps = CountCombatMana(amount);
        // A gain that completes no threshold stays in accumulatedMana_ and changes no attack.
        if (steps == 0) return;
        Runtime.ForEachActiveLink(Links, [steps](ManaGeneLinkBinding& link) {
            static_cast<ManaNestLinkBinding&>(link).ApplyThresholds(steps);
        });
    }
    // Drops only the mana left over toward the next threshold; the links remove their attack in
    // their own OnCombatEnd.
    void OnCombatEnd() override { accumulatedMana_ = 0; }
    float TooltipAttack() const override {
        // Shows the strongest link, not the sum, and 0 without links.
        float largest = 0;
        for (const LinkPtr& link : Links)
            largest =
                std::max(largest, static_cast<const ManaNestLinkBinding&>(*link).CurrentAttackPercent());
        return largest;
    }
};

}  // namespace

ManaGeneRuntimeService::SourcePtr ManaGeneSourceBinding::CreateGuardKind(
    ManaGeneRuntimeService& runtime, GeneBase& gene, EntityHandle entity,
    const ManaGeneRuntimeConfiguration& rule) {
    if (rule.kind == ManaGeneBindingKind::ShadowBell)
        return std::make_shared<ShadowBellSourceBinding>(runtime, gene, entity, rule);
    if (rule.kind == ManaGeneBindingKind::ManaNest)
        return std::make_shared<ManaNestSourceBinding>(runtime, gene, entity, rule);
    // Takes whatever isn't one of the two kinds above. Create sends only three kinds here, so
    // another guard kind needs its own branch before this line.
    return std::make_shared<PhantomManaBoxSourceBinding>(runtime, gene, entity, rule);
}

}  // namespace game
