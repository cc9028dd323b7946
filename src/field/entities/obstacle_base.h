#pragma once

#include "catalog/records/obstacle_data.h"
#include "core/vocabulary/audio_key.h"
#include "field/entities/entity_with_data.h"
#include "field/entities/unit_persistence_binding.h"

namespace engine {
class FeedbackPlayer;
class SpriteRenderer;
}  // namespace engine

namespace game {

class GridUnit;
class SpriteGlowController;

// A unit that belongs to nobody: a stone, a bush, a worm. It takes up tiles and can be broken. What it does
// to its neighbours is the work of the session's obstacle service.
class ObstacleBase final : public EntityWithData,
                           public IUnitLifetime,
                           public IDamageable,
                           public IUnit,
                           public ICombatDamageHost {
public:
    Ref<GridUnit> gridUnit;
    Ref<SpriteRenderer> sr;
    Ref<FeedbackPlayer> _feedbackOnRecovery;

    // The obstacle behaviours keep these, and saves store them. A round of −1 means never.
    std::int32_t GrowthRounds = 0;
    std::int32_t LastGrowthRound = -1;
    std::int32_t LastShopEffectRound = -1;
    bool SkipNextShopEffect = false;

    void OnCreate() override;
    void OnDestroy() override;

    // Null until a record is loaded.
    ObstacleDataSO* Data() const { return data_.Get(); }
    EntityDataSO* GetEntityData() const override { return Data(); }
    // Needs a combat session.
    void LoadData(EntityDataSO* data, const LoadCallback& onLoaded = {}) override;
    void LoadDataByID(const std::string& id, const LoadCallback& onLoaded = {}) override;
    // Never null.
    UnitPersistenceBinding* Persistence() { return &persistence_; }
    const UnitPersistenceBinding* Persistence() const { return &persistence_; }
    UnitPersistenceBinding* GetPersistenceBinding() override { return &persistence_; }
    UnitStandPoint StandPoint() const override { return standPoint_; }
    void SwitchStandPoint(UnitStandPoint side) override { standPoint_ = side; }

    // ---- health

    std::int32_t Hp() const override;
    void SetHp(std::int32_t hp) override;
    std::int32_t MaxHp() const override;
    void SetMaxHp(std::int32_t maxHp) override;
    bool IsDead() const override { return isDead_; }
    void SetIsDead(bool isDead) { isDead_ = isDead; }
    // Health keeps its share of the maximum.
    void ApplyDifficultyMaximumHealth(std::int32_t maximum);
    // For a restore: IsRestoringHp tells listeners that this is no damage.
    void SetHpAndRefreshVisual(std::int32_t hp);
    bool IsRestoringHp() const { return isRestoringHp_; }

    bool BeforeHitted(DamageInfo& hit) override { return OnUnitHitBefore.Ask(hit); }
    bool BeforeCombatDamage(DamageInfo& hit) override;
    void TakeDamage(DamageInfo& hit) override;
    HostDamageResult TakeCombatDamageWithResult(DamageInfo& hit) override;
    void RecoverHp(std::int32_t amount) override { RecoverHpWithResult(amount); }
    UnitHealingResult RecoverHpWithResult(std::int32_t amount) override;
    void Dead();

    // ---- looks and sounds

    // Shows the whole or the half-broken picture, by the health that is left.
    void RefreshVisualState();
    static bool HasHalfBreakStage(std::string_view id);
    bool ShouldPlayHalfBreakParticle() const;
    bool ShouldPlayHalfBreakSound() const;
    Audio::AudioKey GetBreakAudioKey() const;
    void SetTutorialHighlight(bool highlighted);

private:
    std::string_view ContentId() const;
    void ResolveBodyRenderer();
    void ApplyFootprint();
    void ShowSprite(engine::Sprite* sprite);
    void DisableBodyOutlineMaterial();
    void RegisterMechanism();
    void ShowDamage(std::int32_t damage, std::int32_t hpBefore);
    void PlayBreakEffects(bool withParticle, bool withSound) const;

    Ref<ObstacleDataSO> data_;
    UnitPersistenceBinding persistence_;
    // The services of the session with whose obstacle service it is registered; null while it is with none.
    std::shared_ptr<const CombatHostServices> registeredWith_;
    Ref<SpriteGlowController> tutorialGlowController_;
    UnitStandPoint standPoint_ = UnitStandPoint::Obstacle;
    bool hasSwitchSprite_ = false;
    bool isDead_ = false;
    bool isRestoringHp_ = false;
};

}  // namespace game
