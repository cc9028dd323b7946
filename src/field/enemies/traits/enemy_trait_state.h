#pragma once

#include "combat/content/enemies/enemy_trait_configuration.h"
#include "combat/statuses/cold_resistance_service.h"
#include "combat/unit_state/contributions/attribute_contribution_service.h"
#include "field/enemies/enemy_base.h"
#include "field/enemies/traits/enemy_trait_service.h"

namespace game {

// A row of the catalogue: what one trait does at each moment. Most leave all but one or two empty.
struct EnemyTraitRule {
    using State = EnemyTraitService::TraitState;
    // On the body a visual walks, turns and grows with it.
    enum class VisualPlace { Body, Root, None };

    std::string_view id;
    VisualPlace visual = VisualPlace::Body;
    void (*activate)(State&) = nullptr;
    // Follows once the visual exists.
    void (*afterVisual)(State&) = nullptr;
    // False cancels the hit.
    bool (*beforeHit)(State&, DamageInfo&) = nullptr;
    // The enemy has lost health, and lives.
    void (*hurt)(State&, DamageInfo&) = nullptr;
    void (*beforeAttack)(State&, SceneObject& target) = nullptr;
    void (*attackHit)(State&, SceneObject& target) = nullptr;
    void (*dead)(State&) = nullptr;

    // Null for an unknown id.
    static const EnemyTraitRule* Find(std::string_view id);
};

// One enemy's trait, and all that must be undone when it ends. It is current only for the life in which it
// was given, so that it never touches the next enemy that uses the object.
class EnemyTraitService::TraitState : public std::enable_shared_from_this<TraitState> {
public:
    TraitState(EnemyTraitService& service, EnemyBase& enemy, EntityHandle entity, const EnemyTraitRule& rule,
               EnemyTraitConfiguration configuration);

    EnemyTraitService& Service() const { return service_; }
    // Only while the state matches its entity.
    EnemyBase& Enemy() const { return *enemy_; }
    std::string_view Id() const { return rule_.id; }
    const EnemyTraitConfiguration& Configuration() const { return configuration_; }
    SceneObject* Visual() const { return visual_.Get(); }
    bool MatchesEntity() const { return enemy_ && service_.FindEntity(enemy_.Get()) == entity_; }
    bool IsCurrent() const { return !disposed_ && MatchesEntity(); }
    bool Consumed() const { return consumed_; }

    void Activate();
    void Tick(float deltaTime);
    void Dispose();

    // ---- for the rules; each of these is undone at the end

    AttributeContributionHandle AddAttribute(EUnitProperty property, EPropertyBonusType bonus, float amount);
    void RetainEffect(const OwnedStatusEffect& effect);
    void Listen(Subscription subscription) { subscriptions_ += std::move(subscription); }
    // Runs unless the object has begun another life.
    void OnRestore(std::function<void(EnemyBase&)> undo) { restorations_.push_back(std::move(undo)); }
    ColdResistanceHandle coldResistance;
    OwnedStatusEffect heatPowerBoostEffect;

    // Mana that has not healed it yet.
    std::int64_t mana = 0;
    std::int64_t lastTriggerFrame = -1;

    engine::Transform* Anchor(std::string_view name) const;
    // The trait is used up, and is released after the delay.
    void ConsumeVisual(float delay);
    void ConsumeRefraction();
    void NotifyMagicProtectionConsumed(bool isDepleted);
    void SetMarked(bool isMarked);
    void RequestWeightAttackRefresh() { weightAttackDirty_ = service_.weightConsumersDirty_ = true; }
    void RecalculateWeight(float totalWeight);
    void FlushWeightConsumer(float totalWeight);

private:
    void SubscribeHooks();
    bool BeforeHit(DamageInfo& hit);
    void OnHpChanged(DamageInfo& hit);
    void RunOnTarget(void (*rule)(TraitState&, SceneObject&), const DamageInfo& attack);
    void OnDead();

    AttributeContributionService& Attributes() const;
    void RemoveAttribute(AttributeContributionHandle& handle);
    void CreateVisual();
    void RecycleVisual();
    void Restore();

    EnemyTraitService& service_;
    Ref<EnemyBase> enemy_;
    EntityHandle entity_;
    const EnemyTraitRule& rule_;
    EnemyTraitConfiguration configuration_;

    SubscriptionBag subscriptions_;
    std::vector<AttributeContributionHandle> contributions_;
    std::vector<OwnedStatusEffect> statuses_;
    std::vector<std::function<void(EnemyBase&)>> restorations_;
    // Those of the contributions that change while the trait lasts.
    AttributeContributionHandle attackEffect_, frenzyMoveEffect_, frenzyAttackSpeedEffect_;
    Ref<SceneObject> visual_;
    // Seconds until a consumed trait is released.
    float timer_ = 0;
    bool marked_ = false;
    bool weightAttackDirty_ = false;
    bool consumed_ = false;
    bool disposed_ = false;
};

}  // namespace game
