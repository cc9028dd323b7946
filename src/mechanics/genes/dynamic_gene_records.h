#pragma once

#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "combat/content/genes/gene_definition.h"
#include "combat/unit_state/state/unit_state.h"
#include "core/prelude.h"
#include "engine/scene/object.h"
#include "mechanics/genes/gene_lens_binding.h"
#include "mechanics/towers/dynamic_gene_guard_runtime_service.h"

namespace game {

class DynamicGeneRuntimeService;
class GuardFormationService;
class FieldItem;
class GeneBase;
class TowerBase;

// The genes that have a rule of their own. Those whose configuration says it all are Other.
enum class DynamicGeneKind : std::uint8_t {
    Other,
    BlackHoleDriver,
    BloodIcePick,
    BloodleadIngot,
    BloodPact,
    BloodWhip,
    BlossomMirror,
    BouquetVase,
    CoinAmulet,
    CoinCoil,
    ColdVault,
    EternalTentacle,
    FrozenBloom,
    GildedShadow,
    GlacialCup,
    GlassWateringCan,
    GoldenAlchemicPot,
    GravityAnchor,
    GrowthHormone,
    Harden,
    IcePiercer,
    IronbloodCage,
    IronBloodfang,
    LeadShadow,
    LizardTails,
    MechaNest,
    PhantomRecycler,
    PhantomWeight,
    RainforestCycler,
    SagePaddle,
    ShadowClip,
    ShadowMaker,
    ShadowRefraction,
    SoulCage,
    SpaceEngine,
    SuctionCup,
    TemperedGlass,
    ThornNest,
    ValuationCube,
    WateringCan,
    WhiteLily,
    YggdrasilSeed,
};

// Whom one gene may be linked to.
struct DynamicGeneTraits {
    enum class Targets : std::uint8_t {
        Nobody,
        Towers,
        TowersAndGenes,
        // Towers that attack and are no walls.
        Weapons,
        LinkableWeapons,
        AllButWalls,
        Guards,
        // Towers and genes of rank 2 and above.
        Valuables,
    };

    std::string_view contentId;
    DynamicGeneKind kind = DynamicGeneKind::Other;
    Targets targets = Targets::Towers;
    // The first gene of this content keeps a target for itself.
    bool isOnePerTarget = false;

    static const DynamicGeneTraits& Of(std::string_view contentId);
    bool Accepts(const TowerBase* tower, const GeneBase* gene) const;
};

// Collects units of something, and pays them out in whole steps.
struct StepProgress {
    std::int64_t remainder = 0;

    // The steps that this amount completes. A step of 0 is never reached.
    std::int64_t Add(std::int64_t amount, std::int32_t step);
};

// How often the step fits into the amount; 0 when either is not positive.
constexpr std::int32_t WholeSteps(std::int32_t amount, std::int32_t step) {
    return amount > 0 && step > 0 ? amount / step : 0;
}

// One dynamic gene on the field.
struct DynamicGeneSource {
    struct Bounces {
        StepProgress progress;
        std::int32_t stacks = 0;
    };

    DynamicGeneSource(GeneBase& gene, EntityHandle entity, const GeneDefinition& definition);

    // Alive, and neither pledged nor switched off; and its component, or else its object, is active.
    bool IsUsable() const;
    bool IsAvailableOnField() const;
    bool Is(DynamicGeneKind kind) const { return Traits.kind == kind; }
    // Null once the gene is gone.
    SceneObject* Object() const;
    // 2 on a tile that amplifies it.
    std::int32_t SnowMultiplier() const;
    // Below 1 it withdraws them.
    void PublishVirtualCoins(std::int32_t coins) const;

    Ref<GeneBase> Gene;
    std::int32_t ObjectId;
    EntityHandle Entity;
    std::string ContentId;
    const DynamicGeneTraits& Traits;
    std::int32_t VirtualCoinKey;

    GeneDefinition Definition;
    // Its records again, each all 0 where the gene has none.
    ArmorHealingGeneConfiguration ArmorHealing;
    WeightGeneConfiguration WeightConfiguration;
    DynamicAttributeGeneConfiguration DynamicAttributes;
    LensGeneConfiguration LensConfiguration;
    PlantGeneConfiguration Plant;
    ResourceProgressGeneConfiguration ResourceProgress;
    RoundRewardGeneConfiguration RoundRewards;
    FrozenKillGeneConfiguration FrozenKill;
    GuardGeneConfiguration Guard;

    // Since the dragon was last healed, in seconds.
    float Elapsed = 0;
    // The runtime weight that it last gave itself.
    std::optional<float> WeightContribution;
    // Expired phantoms, overheal or mana.
    StepProgress Progress;
    // What a cold vault has earned in this combat.
    std::int32_t BonusCoin = 0;
    // By target: what a sage paddle keeps while its links are made anew.
    std::unordered_map<std::int32_t, Bounces> SavedBounce;
    Ref<SceneObject> SoulCageArmorFx;
    std::unique_ptr<GeneLensBinding> Lens;
    Subscription OverhealHandler;
    // The growth of a phantom recycler that the run's file doesn't have yet.
    std::optional<std::int32_t> UnsavedGrowth;
    bool IsReleased = false;
    // A failing step is logged once.
    bool HasFailed = false;
};

// What one dynamic gene does to one unit. It owns one bonus on that unit, which is never saved.
class DynamicGeneLink final : public IGuardPhantomSpawnModifier {
public:
    DynamicGeneLink(DynamicGeneRuntimeService& runtime, std::shared_ptr<DynamicGeneSource> source,
                    FieldItem& host, const AbilitySystemComponent& system, std::int32_t applicationCount,
                    std::span<const UnitId> route);

    void Start();
    // Between these two the link is in nobody's list, and gives the unit no bonus.
    void Suspend();
    void Resume();
    // Goes on with what a link between the same two units has gathered.
    void TakeOver(const DynamicGeneLink& former);
    void Dispose();
    bool IsDisposed() const { return disposed_; }

    bool IsUsable() const;
    static bool IsActiveHost(const FieldItem* host);
    bool Is(DynamicGeneKind kind) const { return Source->Is(kind); }
    // Null once the unit is gone.
    SceneObject* Target() const;
    // What the gene gives once, as often as it applies.
    float Scaled(float value) const { return value * static_cast<float>(ApplicationCount); }
    std::int32_t Scaled(std::int32_t value) const;
    AttributeSourceIdentityPtr CreateIdentity(std::string_view ruleId, std::string_view instanceKey) const;

    // 0 takes the bonus back.
    void SetAttribute(float magnitude, std::vector<AttributeDependencyInput> dependencies = {});
    // The same, with a record of what the magnitude was computed from.
    void SetDynamicAttribute(float magnitude, std::string_view inputKey, const GameplayModifierValue& input,
                             const GameplayModifierValue& secondary, const UnitState* inputOwner);

    bool HealsPeriodically() const {
        return Is(DynamicGeneKind::WhiteLily) || Is(DynamicGeneKind::LizardTails);
    }
    void RefreshPeriodicHealing();
    void RemovePeriodicHealing();
    void RefreshHealMultiplier();
    bool HasAppliedHealMultiplier() const { return appliedHealMultiplier_; }
    void RefreshArmorRage(bool inCombat);
    std::int32_t GetExtraPhantomCount(GuardPhantomService& spawner, TowerBase& tower) override;

    const std::shared_ptr<DynamicGeneSource> Source;
    const Ref<FieldItem> Host;
    // Null when the host is a gene.
    const Ref<TowerBase> Tower;
    const std::int32_t TargetObjectId;
    const EntityHandle TargetEntity;
    const std::int32_t ApplicationCount;
    const std::vector<UnitId> Route;
    EUnitProperty Property = EUnitProperty::Atk;
    EPropertyBonusType BonusType = EPropertyBonusType::Percent;
    float RequestedAttributeMagnitude = 0;
    AttributeSourceIdentityPtr BouquetIdentity;
    StepProgress Progress;
    // Of rage, life steal or bounces.
    std::int32_t RuntimeStacks = 0;
    bool HasFailed = false;

    // ---- kept by the guards' service
    // How long the guards have stood still, in seconds.
    float Elapsed = 0;
    std::weak_ptr<GuardFormationService> GuardFormation;
    std::weak_ptr<GuardPhantomService> PhantomService;
    float PhantomDuration = 0;
    std::unique_ptr<GeneShadowRefractionBinding> ShadowRefraction;
    // By enemy: the game time until which thorns spare it.
    std::unordered_map<std::int32_t, double> NextThornDamage;

private:
    AbilitySystemComponent* TryAbilitySystem() const;
    std::int32_t OnArmorChanging(std::int32_t amount);
    void HoldRage(std::int32_t stacks);

    DynamicGeneRuntimeService& runtime_;
    UnitStatePtr attributeState_;
    UnitBindingLease attributeLease_;
    AttributeSourceIdentityPtr attributeIdentity_;
    GameplayModifierValue lastDependencyInput_, lastDependencySecondary_;
    EffectHandle periodicHealingEffect_;
    Subscription armorSubscription_;
    // The part of RuntimeStacks that is the tower's, and not a blood pact's, and what the tower holds of it.
    std::int32_t ownRage_ = 0, heldRage_ = 0;
    bool appliedHealMultiplier_ = false;
    bool disposed_ = false;
};

}  // namespace game
