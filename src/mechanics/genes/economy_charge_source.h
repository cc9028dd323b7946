#pragma once

#include <memory>
#include <string>

#include "combat/content/genes/item_configurations.h"
#include "combat/unit_state/contributions/contribution_handles.h"
#include "combat/unit_state/values/unit_id.h"
#include "mechanics/genes/economy_charge_service.h"

namespace game {

class AttributeContributionService;
class FieldItem;
class FixedWeightService;
class MoneyTreeWalker;
class SafeRuntime;

// How far a charge has come.
class ChargeClock {
public:
    explicit ChargeClock(float seconds);

    void Advance(float seconds) { elapsed_ += seconds; }
    // Takes one full charge off the clock, when there is one.
    bool TakeCharge();
    // Both stop just short of the end.
    void Accelerate(float seconds);
    void Fill();
    void Reset() { elapsed_ = received_ = 0; }
    float Elapsed() const { return elapsed_; }
    void SetElapsed(float seconds) { elapsed_ = seconds; }
    float Remaining() const { return std::max(0.0f, duration_ - elapsed_); }

private:
    float duration_;
    float elapsed_ = 0;
    // From neighbors, in this charge.
    float received_ = 0;
};

// One economy gene on the field. Its kind says what it does.
class EconomyChargeSource final : public IChargeAcceleratable,
                                  public std::enable_shared_from_this<EconomyChargeSource> {
public:
    EconomyChargeSource(GeneBase& gene, const EconomyChargeConfiguration& configuration,
                        EconomyChargeService& service, FixedWeightService& fixedWeights);
    ~EconomyChargeSource();

    // Alive, and neither pledged nor switched off.
    static bool IsAvailable(const GeneBase* gene);

    GeneBase* Gene() const { return gene_.Get(); }
    const std::string& Id() const { return id_; }
    EconomyGeneKind Kind() const { return kind_; }
    const EconomyChargeConfiguration& Configuration() const { return configuration_; }
    bool IsDisposed() const { return disposed_; }
    bool IsUsable() const { return !disposed_ && IsAvailable(Gene()); }
    bool IsCharging() const;
    // 2 on a tile that amplifies it.
    std::int32_t EffectCopies() const;
    EconomyChargeSnapshot GetSnapshot() const;

    void Apply();
    void Tick(float deltaSeconds);
    void RefreshAvailability(bool topologyCommitted);
    bool HasWeightChanged() const { return weightCoinsDirty_; }
    void FlushWeightConsumer();
    void AccelerateCharge(float seconds) override;
    void FillCharge() override;
    bool OpenSafe();
    void Dispose();

private:
    void CompleteCharge();
    void ResetCombat();
    void StateChanged(bool isShop);
    void RequestLinkedSafes();
    void RefreshResonatorTowers();
    void ChargeCompleted(const SceneObject* source);
    void Overheal(std::int32_t amount);
    void RecalculateWeightCoins();
    std::int32_t ProvidedCoins() const;
    void PublishCoins() const;

    Ref<GeneBase> gene_;
    std::int32_t objectId_;
    std::string id_;
    EconomyGeneKind kind_;
    EconomyChargeConfiguration configuration_;
    EconomyChargeService& service_;
    FixedWeightService& fixedWeights_;
    ChargeClock clock_;

    std::int32_t coinKey_;
    // Before the terrain multiplies them.
    std::int32_t virtualCoins_ = 0;
    // What has not become a coin yet.
    std::int64_t overheal_ = 0;
    // The frame from which a key asks its safes to open.
    std::optional<std::int32_t> keyFrame_;
    std::unique_ptr<SafeRuntime> safe_;
    std::unique_ptr<MoneyTreeWalker> moneyTree_;
    std::optional<bool> lastAvailable_;
    std::int32_t lastMultiplier_ = 0;
    bool weightCoinsDirty_ = false;
    bool disposed_ = false;
    SubscriptionBag subscriptions_, resonatorTowers_;
};

// What a money tree or an energy cell gives to one tower, or a charge that a connector carries to one unit.
class EconomyChargeLink final : public IChargeAcceleratable,
                                public std::enable_shared_from_this<EconomyChargeLink> {
public:
    EconomyChargeLink(const EconomyChargeSource& source, FieldItem& target,
                      const EconomyChargeService& service, AttributeContributionService& attributes,
                      ChargeCompletionService& chargeCompletions);

    // Null once the unit is gone.
    SceneObject* Target() const;
    SceneObject* Source() const { return source_.Get(); }
    EconomyGeneKind Kind() const { return kind_; }
    std::int32_t EffectCopies() const { return effectCopies_; }
    bool IsCharging() const;
    float Elapsed() const { return clock_.Elapsed(); }
    void SetElapsed(float seconds) { clock_.SetElapsed(seconds); }

    void Apply();
    void Tick(float deltaSeconds);
    void AccelerateCharge(float seconds) override;
    void FillCharge() override;
    void Dispose();

private:
    bool CanCharge() const;
    void CompleteCharge();
    void CombatReset();
    void RefreshAttack();
    void ReplaceAttackContribution(float percent);
    void RefreshLoad();
    void RemoveContributions();

    std::string contentId_;
    EconomyGeneKind kind_;
    Ref<SceneObject> source_;
    UnitId sourceUnit_;
    EntityHandle sourceEntity_;
    EconomyChargeConfiguration configuration_;
    std::int32_t effectCopies_;
    Ref<FieldItem> target_;
    Ref<TowerBase> tower_;
    const EconomyChargeService& service_;
    AttributeContributionService& attributes_;
    ChargeCompletionService& chargeCompletions_;
    ChargeClock clock_;
    AttributeContributionHandle attack_, load_;
    bool refreshingLoad_ = false;
    bool disposed_ = false;
    SubscriptionBag subscriptions_;
};

}  // namespace game
