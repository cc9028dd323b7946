// The kinds of mana genes, but for those that work through guards and phantoms.
#include "combat/statuses/poison_runtime_service.h"
#include "combat/unit_state/state/unit_state.h"
#include "economy/virtual_coin_manager.h"
#include "engine/base/format.h"
#include "engine/base/numbers.h"
#include "field/bullets/bullet_collision_relays.h"
#include "field/bullets/projectile_hit_rule.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/maps/special_terrain_tiles.h"
#include "mechanics/genes/blighted_mana_charge.h"
#include "mechanics/genes/gene_runtime_utility.h"
#include "mechanics/genes/mana_gene_bindings.h"
#include "mechanics/genes/mana_resource_service.h"
#include "mechanics/weight/weight_manager.h"
#include "save/save_manager.h"

namespace game {

namespace {

// Holds the remaining kinds of mana genes, the factory that picks a class by the configured kind,
// and the base members that all kinds share. Most kinds turn mana gains into steps through
// CountCombatMana, which carries the remainder to the next gain, and then raise a value in another
// service. Kinds whose effect lasts for one combat clear both the remainder and the effect in
// OnCombatEnd. Kinds that act on other units do so through links, which are reached with
// ForEachActiveLink or called for their tower's mana and shots.
std::int32_t CalculateManaGoldCoin(std::int32_t mana, std::int32_t manaPerCoin, std::int32_t coinPerThreshold,
                                   std::int32_t maximumVirtualCoin) {
    // One check covers all four values: anything below 1 gives no coins, and the division below
    // can't be by zero.
    if (std::min({mana, manaPerCoin, coinPerThreshold, maximumVirtualCoin}) < 1) return 0;
    // 250 mana at 100 per coin step is 2 steps; at 3 coins each that makes 6, cut to a maximum of
    // 5.
    return std::min(maximumVirtualCoin, MultiplySaturating(coinPerThreshold, mana / manaPerCoin));
}

// With 2 extra splits, 3 thresholds at 1 each and a maximum of 4, the sum of 5 is cut to 4. The
// saturating steps keep a huge gain from wrapping to a negative count before the cut.
std::int32_t AdvanceManaSplitter(std::int32_t extra, std::int32_t thresholds, std::int32_t perThreshold,
                                 std::int32_t maximum) {
    return std::min(maximum, AddSaturating(extra, MultiplySaturating(thresholds, perThreshold)));
}

// Virtual coins for the mana that it holds.
class ManaGoldOrbSourceBinding final : public ManaGeneSourceBinding {
public:
    using ManaGeneSourceBinding::ManaGeneSourceBinding;

    // Mana held before the activation counts at once, without waiting for the next change.
    void Activate() override {
        RefreshVirtualCoin(Runtime.Session().services.ManaResources()->GetMana(Entity));
    }
    void OnManaTotalChanged(std::int32_t total) override { RefreshVirtualCoin(total); }
    void Dispose() override { VirtualCoinManager::Unregister(coinKey_); }

private:
    void RefreshVirtualCoin(std::int32_t total) const {
        // Sets the value anew from the total, so the coins also go down when mana is spent.
        VirtualCoinManager::SetSourceValue(
            coinKey_,
            CalculateManaGoldCoin(total, Rule.manaPerCoin, Rule.coinPerThreshold, Rule.maximumVirtualCoin),
            ObjectId);
    }

    // Made once for each binding; setting and unregistering must use the same key.
    const std::int32_t coinKey_ = VirtualCoinManager::CreateSourceKey();
};

// Grows heavier during a combat.
class LeadManaOrbSourceBinding final : public ManaGeneSourceBinding {
public:
    using ManaGeneSourceBinding::ManaGeneSourceBinding;

    void OnManaGained(std::int32_t amount) override {
        // Without a positive weight per threshold nothing is counted, and the remainder stays as
        // it is.
        const std::int32_t steps = Rule.weightPerThreshold > 0 ? CountCombatMana(amount) : 0;
        if (steps == 0) return;
        // 2 steps at 0.5 weight with a tile multiplier of 2 add 2. The multiplier is read at each
        // gain, so weight gained earlier isn't scaled again.
        const float gain = static_cast<float>(steps) * Rule.weightPerThreshold *
                           static_cast<float>(SnowAmplifierTiles::GetMultiplier(OwnerObject()));
        // The sum so far is kept by WeightManager under this key, not in the binding.
        const float weight = WeightManager::GetRuntimeBonusWeight(OwnerObject(), weightSourceKey_) + gain;
        WeightManager::SetBonusWeightContribution(OwnerObject(), weightSourceKey_,
                                                  std::min(weight, std::numeric_limits<float>::max()));
    }
    void OnCombatEnd() override {
        accumulatedMana_ = 0;
        WeightManager::RemoveBonusWeightContribution(OwnerObject(), weightSourceKey_);
    }
    // The weight must not outlast the binding, also when it goes in the middle of a combat.
    void Dispose() override { OnCombatEnd(); }

private:
    // The object id keeps the weights of two such orbs apart.
    const std::string weightSourceKey_ = "Combat.ManaGene.LeadManaOrb." + ToText(ObjectId);
};

// A split lens that splits more and more during a combat.
class ManaSplitterSourceBinding final : public ManaGeneSourceBinding {
public:
    using ManaGeneSourceBinding::ManaGeneSourceBinding;

    void Activate() override {
        // The relay sits on the gene's object and may be there already. Retain here is paired with
        // Release in Dispose.
        relay_ = &OwnerObject()->GetOrAdd<SplitLensCollisionRelay>();
        // The sign of the configured reduction doesn't matter: -30 and 30 are the same.
        relay_->Retain(std::abs(Rule.damageReductionPercent), ResolveSplitCount());
    }
    void OnManaGained(std::int32_t amount) override {
        // Outside combat no thresholds are completed, so the gain adds no splits.
        SetExtraSplit(AdvanceManaSplitter(extraSplit_, CountCombatMana(amount), Rule.splitPerThreshold,
                                          Rule.maximumExtraSplit));
    }
    void OnCombatEnd() override {
        accumulatedMana_ = 0;
        // Goes back to the base count; the relay itself stays retained until Dispose.
        SetExtraSplit(0);
    }
    void Dispose() override {
        // Emptying the member first makes Release run once for a Retain, even if Dispose is called
        // again.
        if (const auto relay = std::exchange(relay_, nullptr)) relay->Release();
    }

private:
    std::int32_t ResolveSplitCount() const {
        // A base count below 1 is taken as 1, so 0 with 2 extra splits gives 3.
        return AddSaturating(std::max(1, Rule.baseSplitCount), extraSplit_);
    }
    void SetExtraSplit(std::int32_t extra) {
        extraSplit_ = extra;
        // There is no relay before Activate or after Dispose; the count is remembered even so, and
        // Activate reads it.
        if (relay_) relay_->SetSplitCount(ResolveSplitCount());
    }

    Ref<SplitLensCollisionRelay> relay_;
    std::int32_t extraSplit_ = 0;
};

// Does nothing by itself; its source calls it when the shop opens.
class ManaWateringCanLinkBinding final : public ManaGeneLinkBinding {
public:
    void ApplyPermanentAttack(std::int32_t bonus) const {
        // The growth is recorded under the gene's logical id, which can't be read once the gene is
        // gone.
        if (!Source->Gene) return;
        // A bonus of 6 from a can that is applied twice gives the tower 12 attack.
        GeneRuntimeUtility::AddPermanentAttack(
            TargetTower.Get(), static_cast<float>(MultiplySaturating(bonus, ApplicationCount)),
            "Growth.WateringCan", Source->Gene->Persistence()->LogicalId(), Source->Rule.contentId, "1",
            "Attack");
    }
};

// Earns attack in combat, and gives it to its towers when the shop opens. A run may be continued in between,
// so what it owes is kept in its state.
class ManaWateringCanSourceBinding final : public ManaGeneSourceBinding {
public:
    using ManaGeneSourceBinding::ManaGeneSourceBinding;

    bool ProvidesLinkEffects() const override { return true; }
    LinkPtr CreateLink(const TowerBase* tower) override {
        return tower ? std::make_shared<ManaWateringCanLinkBinding>() : nullptr;
    }
    // Picks up layers that were still owed when the state was last written.
    void Activate() override { OnGeneStateRestored(); }
    void OnGeneStateRestored() override {
        if (const UnitState* state = Gene->UnitState())
            pendingLayers_ = ClampToInt32(state->GetPersistentMechanismInteger(kPendingLayersKey));
    }
    void OnManaGained(std::int32_t amount) override {
        // Each completed threshold adds a layer, which is written to the state at once.
        SetPendingLayers(AddSaturating(pendingLayers_, CountCombatMana(amount)));
    }
    void OnShopEntered() override {
        // A continued shop has had its due; what the can has earned since is for the next one.
        if (SaveManager::IsRunBeingRestored()) return;
        // Must be read before the layers are set to 0 below.
        const std::int32_t bonus = PendingAttackBonus();
        // The remainder is dropped here and not at the end of combat, because this kind has no
        // OnCombatEnd.
        accumulatedMana_ = 0;
        // The debt is cleared, in the state too, before the towers get their attack, so it can't
        // be paid twice.
        SetPendingLayers(0);
        Runtime.ForEachActiveLink(Links, [bonus](ManaGeneLinkBinding& link) {
            static_cast<ManaWateringCanLinkBinding&>(link).ApplyPermanentAttack(bonus);
        });
    }
    float TooltipAttack() const override { return static_cast<float>(PendingAttackBonus()); }

private:
    // Used both to write and to read the layers; under another name, layers that are already
    // stored would not be found.
    static inline const NoteKey kPendingLayersKey{"Gene.ManaWateringCan.PendingLayers"};

    std::int32_t PendingAttackBonus() const {
        // 3 layers at 4 attack each make 12; a negative setting gives 0.
        return std::max(0, MultiplySaturating(Rule.attackPerThreshold, pendingLayers_));
    }
    void SetPendingLayers(std::int32_t layers) {
        // The exchange answers the old count, so the state is written only when the count has
        // changed.
        if (std::exchange(pendingLayers_, layers) != layers && Gene && Gene->UnitState())
            Gene->UnitState()->SetMechanismValue(kPendingLayersKey, layers);
    }

    // Completed thresholds that are not paid out yet, not attack points. Mirrors the value in the
    // gene's state.
    std::int32_t pendingLayers_ = 0;
};

// Its links only name the units that share its mana; the service counts the seeds.
class ManaFruitSourceBinding final : public ManaGeneSourceBinding {
public:
    using ManaGeneSourceBinding::ManaGeneSourceBinding;

    bool ProvidesLinkEffects() const override { return true; }
    LinkPtr CreateLink(const TowerBase*) override { return std::make_shared<ManaGeneLinkBinding>(); }
};

// Multiplies the weight of its units, and more so for the rest of a combat once it has gained enough.
class AstralAnchorSourceBinding final : public ManaGeneSourceBinding {
public:
    using ManaGeneSourceBinding::ManaGeneSourceBinding;

    bool ProvidesLinkEffects() const override { return true; }
    LinkPtr CreateLink(const TowerBase*) override { return std::make_shared<ManaGeneLinkBinding>(); }
    float CurrentMultiplier() const override {
        // The largest value wins and they aren't multiplied: a base of 1.5 with 2 when empowered
        // gives 2, and no setting brings it below 1.
        return std::max({1.0f, Rule.baseMultiplier, isEmpowered_ ? Rule.empoweredMultiplier : 1});
    }
    void OnManaGained(std::int32_t amount) override {
        // One completed threshold is enough; further ones in the same combat change nothing.
        if (CountCombatMana(amount) > 0) SetEmpowered(true);
    }
    void OnCombatEnd() override {
        accumulatedMana_ = 0;
        SetEmpowered(false);
    }

private:
    void SetEmpowered(bool isEmpowered) {
        // Stops when nothing changes, so the targets aren't refreshed again at every threshold.
        // The flag already has its new value when the refresh below runs, so a multiplier read
        // there is the current one.
        if (std::exchange(isEmpowered_, isEmpowered) == isEmpowered) return;
        Runtime.ForEachActiveLink(
            Links, [this](ManaGeneLinkBinding& link) { Runtime.RefreshAstralTarget(*link.Target); });
    }

    bool isEmpowered_ = false;
};

// Charges from the mana of its tower. A charge lets one attack deal all the poison that an enemy has coming.
class BlightedManaOrbLinkBinding final : public ManaGeneLinkBinding {
public:
    // The charge works through rules on the tower's shots, so the link needs the projectile
    // ability.
    bool RequiresProjectileAbility() const override { return true; }
    bool Activate() override {
        // A tower tells of an attack after it has built all its shots, so those share one number.
        attacks_ = TargetTower->OnTowerAttack.Subscribe([this] { chargeState_.AdvanceAttack(); });
        return true;
    }
    // The handler captures this link, so it has to be disconnected before the link goes.
    void Dispose() override { attacks_.Disconnect(); }

    // Driven by the mana of the linked tower, not of the gene, so the source has no OnManaGained.
    void OnTargetManaDeltaChanged(std::int32_t delta) override {
        const ManaGeneRuntimeConfiguration& rule = Source->Rule;
        // 2 empowered attacks per trigger on a gene applied 3 times make 6 for each trigger. A
        // threshold or attack count below 1 is taken as 1.
        chargeState_.AddMana(
            delta, std::max(1, rule.manaThreshold),
            MultiplySaturating(std::max(1, rule.empoweredAttacksPerTrigger), ApplicationCount));
    }

    void OnCombatEnd() override {
        // Serials start again, so the used ones must be forgotten with them; otherwise a new
        // attack with an old number would be refused.
        chargeState_.ResetAttackSerial();
        consumedAttacks_.Clear();
    }

    void AppendProjectileRules(ProjectileHitRuleWriter& writer) const override {
        // Decided when the shots are built: an attack made without a charge carries no rule and
        // can't settle poison later.
        if (!chargeState_.IsArmed() || !TargetTower) return;
        ProjectileHitRuleSpec rule;
        rule.Type = ProjectileHitRuleType::BlightedManaSettlement;
        rule.GeneObjectId = Source->ObjectId;
        // TrySettlePoison gets this number back on a hit and uses it to let each attack settle
        // only once.
        rule.AttackSerial = chargeState_.AttackSerial();
        rule.SourceTower = TargetTower;
        rule.ProjectileStatuses = TargetTower->ProjectileStatuses();
        writer.Add(rule);
    }

    bool TrySettlePoison(std::int32_t attackSerial, EnemyBase& enemy) override {
        PoisonRuntimeService& poison = *Source->Runtime.Session().services.PoisonRuntime();
        // The order of the checks matters: TryConsume may spend a charge, so it comes last, after
        // a dead enemy or an attack that has already settled is ruled out. It is told whether the
        // enemy has any poison at all.
        if (enemy.IsDead() || consumedAttacks_.Contains(attackSerial) ||
            !chargeState_.TryConsume(poison.GetPoisonStack(&enemy) > 0))
            return false;
        // Contains has just shown that the serial is new, as this call requires. Other shots of
        // the same attack now fail that check.
        consumedAttacks_.RecordKnownUnique(attackSerial);
        poison.SettleRemainingDamage(&enemy);
        return true;
    }

private:
    static constexpr std::size_t ConsumedAttackHistoryCapacity = 256;

    Subscription attacks_;
    FixedAttackSerialHistory consumedAttacks_{ConsumedAttackHistoryCapacity};
    BlightedManaChargeState chargeState_;
};

class BlightedManaOrbSourceBinding final : public ManaGeneSourceBinding {
public:
    using ManaGeneSourceBinding::ManaGeneSourceBinding;

    bool ProvidesLinkEffects() const override { return true; }
    LinkPtr CreateLink(const TowerBase* tower) override {
        // Only weapons are linked; for any other unit there is nothing to charge.
        return GeneRuntimeUtility::IsWeapon(tower) ? std::make_shared<BlightedManaOrbLinkBinding>() : nullptr;
    }
};

}  // namespace

// The id and the configuration are kept as values, so keys built from them still work for clean-up
// when the gene is gone.
ManaGeneSourceBinding::ManaGeneSourceBinding(ManaGeneRuntimeService& runtime, GeneBase& gene,
                                             EntityHandle entity, ManaGeneRuntimeConfiguration configuration)
    : Runtime(runtime),
      Gene(&gene),
      ObjectId(gene.Object().InstanceId()),
      Entity(entity),
      Rule(std::move(configuration)) {}

ManaGeneRuntimeService::SourcePtr ManaGeneSourceBinding::Create(ManaGeneRuntimeService& runtime,
                                                                GeneBase& gene, EntityHandle entity,
                                                                const ManaGeneRuntimeConfiguration& rule) {
    using enum ManaGeneBindingKind;
    switch (rule.kind) {
        case ManaGoldOrb: return std::make_shared<ManaGoldOrbSourceBinding>(runtime, gene, entity, rule);
        case AstralAnchor: return std::make_shared<AstralAnchorSourceBinding>(runtime, gene, entity, rule);
        case ManaWateringCan:
            return std::make_shared<ManaWateringCanSourceBinding>(runtime, gene, entity, rule);
        case LeadManaOrb: return std::make_shared<LeadManaOrbSourceBinding>(runtime, gene, entity, rule);
        case ManaSplitter: return std::make_shared<ManaSplitterSourceBinding>(runtime, gene, entity, rule);
        case ManaFruit: return std::make_shared<ManaFruitSourceBinding>(runtime, gene, entity, rule);
        case BlightedManaOrb:
            return std::make_shared<BlightedManaOrbSourceBinding>(runtime, gene, entity, rule);
        // These three share one factory, since their classes are local to another source file.
        case ShadowBell:
        case PhantomManaBox:
        case ManaNest: return CreateGuardKind(runtime, gene, entity, rule);
    }
    // Reached only by a kind value without a case above; the content id in the message tells which
    // gene it was.
    ThrowInvalidOperation(rule.contentId + " 未注册 Mana Gene New 运行时。");
}

SceneObject* ManaGeneSourceBinding::OwnerObject() const {
    return Gene ? &Gene->Object() : nullptr;
}

std::int32_t ManaGeneSourceBinding::CountCombatMana(std::int32_t amount) {
    // Mana gained outside combat is dropped, not saved up for the next one.
    if (!GeneRuntimeUtility::IsCombatActive()) return 0;
    // Added in 64 bits, so the remainder plus a very large gain can't overflow.
    const std::int64_t total = accumulatedMana_ + amount;
    // With a threshold of 10, a remainder of 7 and a gain of 25, the total is 32: 2 stay for next
    // time and the answer is 3. ManaThreshold is at least 1, so the division is always defined.
    accumulatedMana_ = total % ManaThreshold();
    return ClampToInt32(total / ManaThreshold());
}

}  // namespace game
