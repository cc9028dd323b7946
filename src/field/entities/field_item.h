#pragma once

#include "field/entities/entity_with_data.h"
#include "mechanics/links/link_topology.h"

namespace engine {
class FeedbackPlayer;
class SpriteRenderer;
}  // namespace engine

namespace game {

class EnemyBase;
class GameplayUnitDefinition;
class GridUnit;
class HostStay;
class LightBody2D;
struct UnitResourceChange;

// What towers and genes have in common: an item of the player that stands on the grid, has health and armor,
// is linked to its neighbours and can be sold. `TryGet<FieldItem>()` finds either kind.
//
// Health and armor live in the bound unit state. Until one is bound they wait in the persistence binding.
class FieldItem : public EntityWithData,
                  public ILinkable,
                  public IUnitLifetime,
                  public IDamageable,
                  public ISalable,
                  public IUnit,
                  public ICombatDamageHost,
                  public IArmorEffectReceiver {
public:
    static constexpr std::int32_t MaxConcurrentArmorFx = 8;

    // These three are found when the item is created.
    Ref<GridUnit> gridUnit;
    Ref<LightBody2D> Rb;
    Ref<SpriteRenderer> sr;
    Ref<FeedbackPlayer> _feedbackOnRecovery;
    LinkTopology links;

    // Each listener may change the amount of an armor gain, or of a heal.
    Filter<std::int32_t> OnArmorChanging;
    Filter<std::int32_t> OnRecovering;
    // Tells the armor before and after.
    Event<std::int32_t, std::int32_t> OnArmorChanged;
    // Tells the part of a heal that didn't fit below the maximum.
    Event<std::int32_t> OnOverheal;
    // The first listener that answers true keeps the item alive.
    Question<bool> OnUnitDeadBefore;

    void OnDestroy() override;

    // Null until a record is loaded.
    const std::shared_ptr<const GameplayUnitDefinition>& AttributeDefinition() const {
        return attributeDefinition_;
    }
    // The record's id; empty until one is loaded.
    const std::string& ContentId() const;

    // ---- health and armor

    std::int32_t Hp() const final;
    void SetHp(std::int32_t hp) final;
    std::int32_t MaxHp() const final;
    void SetMaxHp(std::int32_t maxHp) final;
    bool IsDead() const final { return isDead_; }
    void SetIsDead(bool isDead) { isDead_ = isDead; }
    std::int32_t Armor() const;
    void SetArmor(std::int32_t armor);
    // `reason` names the change, for example "Armor.Gain". A dead item ignores it.
    void CommitArmor(std::int32_t value, std::string_view reason, bool additive);
    void AddArmor(std::int32_t amount) { GainArmor(amount, "Armor.Gain"); }
    // The armor flies from the enemy to the item, and counts when it arrives.
    void AddArmorWithFX(std::int32_t amount, EnemyBase* enemy, SceneObject* effectTemplate);
    // At the end of a wave: only the armor that some rule keeps stays.
    void ClearAllArmor();
    void OnArmorEffectArrived(std::int32_t amount) final { AddArmor(amount); }
    void OnArmorEffectFinished() final;
    std::shared_ptr<const AttributeSourceIdentity> CreateResourceReason(std::string_view slot) const;
    void RefreshDamageMask();

    // ---- damage, healing and death

    bool BeforeHitted(DamageInfo& hit) final { return OnUnitHitBefore.Ask(hit); }
    bool BeforeCombatDamage(DamageInfo& hit) final;
    HostDamageResult TakeCombatDamageWithResult(DamageInfo& hit) final;
    void ApplyIncomingDamageEffects(DamageInfo& hit);
    // Tells the enemy that made this attack that it has hit.
    static void NotifyEnemyAttackHit(DamageInfo& hit);
    std::int32_t HealMultiplier() const { return healMultiplier_; }
    void SetHealMultiplier(std::int32_t multiplier) { healMultiplier_ = multiplier; }
    // What a heal of this amount comes to, after the difficulty and all filters.
    std::int32_t ResolveRecoverAmount(std::int32_t amount) const;
    // True when a listener prevents the death.
    bool BeforeDead();
    virtual void Dead() = 0;

    // ---- side, price and tags

    UnitStandPoint StandPoint() const final { return standPoint_; }
    void SwitchStandPoint(UnitStandPoint side) final { standPoint_ = side; }
    void SetStandPoint(UnitStandPoint side) { standPoint_ = side; }
    float BuyCost() const { return buyCost_; }
    void SetBuyCost(float cost) { buyCost_ = cost; }
    float Reward() const final { return reward_; }
    void SetReward(float reward) final;
    // Beside some obstacles an item counts as having every tag; MutableBaseTags are always its own.
    const std::vector<EItemTag>& Tags() const final;
    void SetTags(std::vector<EItemTag> tags) { tags_ = std::move(tags); }
    std::vector<EItemTag>& MutableBaseTags() { return tags_; }
    bool HasTag(EItemTag tag) const;

    // ---- links

    bool ConnectByConnector() const final { return connectByConnector_; }
    void SetConnectByConnector(bool isConnected) final { connectByConnector_ = isConnected; }
    SceneObject* GetSceneObject() const override { return &Object(); }
    LinkTopology& GetLinks() final { return links; }
    bool HasLink(const ILinkable* unit) const final { return links.Contains(unit); }
    void ClearLinkTopology() final { links.Clear(); }
    void AddLink(ILinkable* unit) override;
    void RemoveLink(ILinkable* unit) override { links.Remove(unit); }
    void ClearLinks() override { links.Clear(); }
    void ClearLinkEffects() override;
    void ApplyLinks(std::span<const Ref<GridUnit>> neighbours) override;
    void ApplyLinkContributions() final { ApplyLinkContributions(1); }
    // Takes the effect of each linked unit `count` times, in an order that doesn't depend on how links came.
    void ApplyLinkContributions(std::int32_t count);
    bool IsMortgaged() const override { return links.IsMortgaged(); }
    void ReleaseLinkTopology() final;

protected:
    // The small things in which the two kinds differ.
    struct Kind {
        std::string_view className;
        std::string_view resourceRule;
        std::string_view maximumHealthSource;
        bool skipsEqualHealthWrites;
    };
    // How a heal is shown and told.
    struct RecoveryStyle {
        bool allowOverhealEvent = true;
        bool showTextOnSuppressedOverheal = false;
        // The text shows the amount that was asked for, not the part that had an effect.
        bool showResolvedAmount = false;
    };

    explicit FieldItem(const Kind& kind);
    ~FieldItem() override;

    void FindParts();
    void CancelArmorEffects();
    // Lets go of the state and makes the persistence binding ready for the next one.
    void ResetStateForLoad();
    void GainArmor(std::int32_t amount, std::string_view reason);
    // False when the hit is vetoed.
    bool PassesVetoes(DamageInfo& hit);
    void AbsorbWithArmor(DamageInfo& hit);
    void AnnounceHit(DamageInfo& hit);
    // False when a listener has moved, reloaded or released the item meanwhile.
    bool LowerHealth(const DamageInfo& hit, const HostStay& stay);
    void PlayHitEffect() const;
    void PlayDeathEffect() const;
    // The result is empty when the change has to wait for the ability system's next safe point.
    UnitHealingResult Recover(std::int32_t amount, RecoveryStyle style, const Event<std::int32_t>* recovered);
    void RunDeathListeners(CombatCleanupBatch& batch);
    void LeaveField(CombatCleanupBatch& batch);

    virtual void NotifyRewardChanged() = 0;
    virtual void NotifyArmorCommitted(const UnitResourceChange& change);
    virtual std::int32_t ModifyArmorGain(std::int32_t amount) = 0;
    // The share of armor that stays at the end of a wave, in percent.
    virtual float KeepArmorPercent() const;
    virtual void ReleaseMortgageTargets() {}

    std::shared_ptr<const GameplayUnitDefinition> attributeDefinition_;

private:
    std::int32_t ReadPending(EUnitProperty property) const;

    Kind kind_;
    std::vector<EItemTag> tags_;
    UnitStandPoint standPoint_ = UnitStandPoint::Gun;
    float buyCost_ = 0;
    float reward_ = 0;
    std::int32_t healMultiplier_ = 1;
    std::int32_t activeArmorFxCount_ = 0;
    bool isDead_ = false;
    bool connectByConnector_ = false;
};

}  // namespace game
