#pragma once

#include "catalog/records/tower_data.h"
#include "field/entities/field_item.h"
#include "field/entities/shoot_bulletable.h"
#include "field/entities/unit_persistence_binding.h"
#include "field/grid/input/overlay_mouse_input_listener.h"

namespace game {

class TowerAttackSolver_Bullet;
struct TowerMechanismDefinition;

// Every tower on the field: guns, walls, traps, guard towers and the dragon. Health, armor, links and price
// are in FieldItem; shooting is the work of the attack solver on a child object.
class TowerBase : public FieldItem, public IShootBulletable, public IOverlayMouseInputListener {
public:
    // In percent.
    static constexpr float WallEnemyAttackNegateChance = 20;

    // Null for a tower that doesn't shoot.
    Ref<TowerAttackSolver_Bullet> attackSolver;
    Ref<FeedbackPlayer> _feedbackOnFire;
    Ref<FeedbackPlayer> _feedbackOnPowerUp;
    // The tags to which the tower's tag mechanism reacts.
    std::vector<EItemTag> Tags_BeAffected;
    // Its bullets follow their target.
    bool isChaseTarget = false;

    Filter<std::int32_t>& OnTowerArmorChanging = OnArmorChanging;
    Filter<std::int32_t>& OnTowerRecovering = OnRecovering;
    Event<std::int32_t, std::int32_t>& OnTowerArmorChanged = OnArmorChanged;
    Event<std::int32_t> OnAttackArmorGained;
    // Tells by how much health rose.
    Event<std::int32_t> OnRecovered;
    Event<> OnDamaged;
    Event<> OnTowerAttack;
    Event<> OnMouseEnterEvent;
    Event<> OnMouseExitEvent;
    Event<> BodyVisualRendererChanged;
    static Event<TowerBase*> OnRewardChanged;
    static Event<TowerBase*> OnAnyHpDamaged;

    TowerBase();
    ~TowerBase() override;
    void OnCreate() override;
    void OnStart() override;

    // ---- content

    // Null until a record is loaded.
    TowerDataSO* Data() const { return data_.Get(); }
    EntityDataSO* GetEntityData() const override { return Data(); }
    void LoadData(EntityDataSO* data, const LoadCallback& onLoaded = {}) override;
    void LoadDataByID(const std::string& id, const LoadCallback& onLoaded = {}) override;
    // Makes the session bind the state and register the tower with every service that it needs.
    void RegisterGameplay();
    void RefreshAttackSolverRuntimeState();
    void RefreshChargingAttackSpeedCompensation();
    // Never null.
    TowerPersistenceBinding* Persistence() { return &persistence_; }
    const TowerPersistenceBinding* Persistence() const { return &persistence_; }
    UnitPersistenceBinding* GetPersistenceBinding() final { return &persistence_; }
    EItemRarity Rarity() const { return rarity_; }
    bool IsWall() const { return data_ && data_->IsWall > 0; }
    // Whether this is the dragon, whose death ends the run.
    bool IsBasement() const;
    // A charging tower waits only for its load between shots.
    bool IsCharging() const;

    // ---- armor, damage, healing and death

    void AddArmorFromAttack(std::int32_t amount);
    void TakeDamage(DamageInfo& hit) override;
    void RecoverHp(std::int32_t amount) override { RecoverHp(amount, true); }
    void RecoverHp(std::int32_t amount, bool allowOverhealEvent,
                   bool showRecoveryTextOnSuppressedOverheal = false);
    UnitHealingResult RecoverHpShowingAppliedAmount(std::int32_t amount);
    UnitHealingResult RecoverHpWithResult(std::int32_t amount) override;
    void Dead() override;

    // ---- links

    void ClearLinks() override;
    void ApplyLinks(std::span<const Ref<GridUnit>> neighbours) override;
    void RefreshLinkDependentBonuses();
    // A linked unit may also be far away, at the other end of a connector.
    bool IsAdjacentLink(const ILinkable* unit) const;
    bool IsAdjacentLinkForGameplayRuntime(const ILinkable* unit) const { return IsAdjacentLink(unit); }

    // ---- shots

    BulletInfo GetBulletInfo() override;
    SceneObject* GetSource() const override { return &Object(); }
    void FillBulletInfo(BulletInfo& info);
    DamageType GetResolvedBulletDamageType() const;
    // Called once for each attack.
    void CallOnTowerAttack() { OnTowerAttack.Raise(); }

    // ---- looks

    // What twitches on an attack; null stands for the tower's own picture.
    void SetAttackVisualTransform(engine::Transform* transform);
    void BeginAttackVisualOverride(engine::Transform* transform);
    void EndAttackVisualOverride() { attackVisualOverride_ = nullptr; }
    SpriteRenderer* BaseVisualRenderer() const { return sr.Get(); }
    // The picture on which statuses are shown.
    SpriteRenderer* BodyVisualRenderer() const { return bodyOverride_ ? bodyOverride_.Get() : sr.Get(); }
    void SetBodyVisualRenderer(SpriteRenderer* renderer);
    bool BodyReceivesSkillFeedback() const { return bodyReceivesSkillFeedback_; }
    void SetBodySkillFeedbackEnabled(bool isEnabled);
    void PlayClickPowerUpFeedback();

    // ---- pointer

    void OnOverlayMouseEnter() override;
    void OnOverlayMouseExit() override { OnMouseExitEvent.Raise(); }
    void OnOverlayMouseOver() override {}
    void OnOverlayMouseDown() override {}
    void OnOverlayMouseUp() override {}
    void OnOverlayMouseClick() override {}
    bool SupportsClickToFollow() const override { return false; }
    SceneObject* GetSceneObject() const final { return &Object(); }

protected:
    void RegistEvents() override;

private:
    void NotifyRewardChanged() override { OnRewardChanged.Raise(this); }
    void NotifyArmorCommitted(const UnitResourceChange& change) override;
    std::int32_t ModifyArmorGain(std::int32_t amount) override;
    float KeepArmorPercent() const override;
    void ParseMechanism();
    void InitializeContentState(const LoadCallback& onLoaded);
    void ConfigureTagMechanism();
    void RefreshMechanismTags();
    void TakeHealthDamage(DamageInfo& hit, const HostStay& stay);
    void PlayAttackVisual();

    Ref<TowerDataSO> data_;
    std::unique_ptr<TowerMechanismDefinition> mechanismDefinition_;
    TowerPersistenceBinding persistence_;
    Ref<SpriteRenderer> bodyOverride_;
    Ref<engine::Transform> attackVisual_;
    Ref<engine::Transform> attackVisualOverride_;
    EItemRarity rarity_ = EItemRarity::Rank1;
    bool hasMechanismDefinition_ = false;
    bool bodyReceivesSkillFeedback_ = true;
};

}  // namespace game
