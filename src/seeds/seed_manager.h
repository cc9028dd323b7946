#pragma once

#include "core/scene/singleton.h"
#include "engine/base/event.h"
#include "seeds/seed_data.h"

#include <optional>
#include <vector>

namespace engine {
class Sprite;
}

namespace game {

class FruitActivationService;

// The rarer wishes of an activation.
struct SeedActivationOptions {
    Sprite* fruitSpriteOverride = nullptr;
    std::vector<SeedHandle>* createdHandles = nullptr;  // Gets the fruits, the activated seed first.
    float fruitDamageMultiplierOverride = 0;
    float activationDamageBonusPercent = 0;  // On top of the tower's bonus, or the inherited one.
};

// The game's way to seeds and fruits. It decides when one may be sown, how a fruit looks, what it is worth
// and who is credited, and tells of every change.
class SeedManager : public Singleton<SeedManager> {
public:
    static constexpr float NormalFruitAttackMultiplier = 1, EnhancedFruitAttackMultiplier = 2;

    // The flag allows a listener to make a duplicate, for which it passes false. These four lose their
    // listeners when the manager is disabled.
    static Event<const SeedEventPayload&, bool> OnSeedPlaced, OnFruitCreated;
    static Event<const SeedEventPayload&> OnFruitConsumed;
    static Event<Vector3, bool> OnSeedActivated;  // Where, and whether to an enhanced fruit.
    Event<std::int32_t> OnSeedCountChanged, OnFruitCountChanged;

    std::int32_t GlobalFruitMultiplier = 1;  // For activations that name no number of fruits.
    std::vector<Ref<Sprite>> normalFruitSprites, enhancedFruitSprites;
    Ref<Sprite> goldConeFruitSprite;
    Ref<Sprite> seedSprite;  // Left open it comes from "Prefabs/Seed/Seed_Normal", with the way of drawing.

    // Only in the shop and in a combat that has started; else the handle isn't valid.
    SeedHandle PlaceSeed(Vector3 position, bool isEnhanced = false, std::int32_t baseDamage = 0,
                         std::string_view sourceId = {}, TowerBase* sourceTower = nullptr,
                         std::int32_t sourceEntityId = 0, bool allowSkillDuplication = true,
                         const SeedFruitDamage& inherited = {}, std::int32_t inheritedFromRuntimeId = 0);

    // The fallbacks count for a seed that has no damage, or no source at all. A bonus of 0 is the tower's
    // own.
    bool ActivateSeedFromStoredSource(SeedHandle handle, bool makeEnhancedFruit = false,
                                      std::int32_t fruitMultiplier = 0, std::int32_t fallbackBaseDamage = 0,
                                      std::string_view fallbackSourceId = {},
                                      TowerBase* fallbackSourceTower = nullptr,
                                      std::int32_t fallbackSourceEntityId = 0,
                                      float fruitDamageBonusPercent = 0,
                                      const SeedActivationOptions& options = {});
    // A normal fruit of twice the damage, with a look of its own.
    bool ActivateSeedAsGoldConeFromStoredSource(SeedHandle handle, std::int32_t fruitMultiplier,
                                                std::int32_t fallbackBaseDamage,
                                                std::string_view fallbackSourceId,
                                                TowerBase* fallbackSourceTower,
                                                std::int32_t fallbackSourceEntityId,
                                                float fruitDamageBonusPercent,
                                                std::vector<SeedHandle>* createdHandles = nullptr);
    // With these damages, unless the seed has inherited its own.
    bool ActivateSeed(SeedHandle handle, std::int32_t fruitDamage, std::int32_t splitFruitDamage,
                      const SeedSource& source, bool makeEnhancedFruit = false,
                      std::int32_t fruitMultiplier = 0, float fruitDamageBonusPercent = 0);

    SeedHandle SpawnFruitCopy(SeedHandle original, bool allowSkillDuplication);
    // Four, a quarter turn apart.
    void SpawnSplitFruits(Vector3 position, std::int32_t damage, const SeedSource& source,
                          std::int32_t baseDamage = 0, float fruitDamageBonusPercent = 0);
    void NotifyFruitConsumed(SeedHandle handle);
    bool TryRemoveRuntime(SeedHandle handle, SeedEndReason reason);
    bool TrySetRuntimeFlag(SeedHandle handle, SeedRuntimeFlags flag, bool enabled);
    void ClearAll();

    bool TryGetReadonly(SeedHandle handle, SeedReadonlyData& data) const;
    bool TryGetReadonlyByRuntimeId(std::int32_t runtimeId, SeedReadonlyData& data) const;
    void QuerySeedsInRadiusNonAlloc(Vector2 center, float radius, std::vector<SeedHandle>& results) const;
    void QueryReadyFruitsInRadiusNonAlloc(Vector2 center, float radius,
                                          std::vector<SeedHandle>& results) const;
    void GetAllSeedsNonAlloc(std::vector<SeedHandle>& results) const;
    // Seeds and fruits.
    void GetAllSeedFruitsNonAlloc(std::vector<SeedHandle>& results) const;
    std::int32_t SeedCount() const;
    std::int32_t FruitCount() const;

    // Without the service no fruit freezes.
    void BindFruitActivations(FruitActivationService* service) { fruitActivations_ = service; }
    void UnbindFruitActivations(FruitActivationService* service);

    void OnEnable() override;
    void OnStart() override { FollowLevel(); }
    void OnDisable() override;

private:
    struct Activation;

    void FollowLevel();
    bool CanPlaceSeedNow() const;
    Sprite* LoadSeedSprite();
    Sprite* LoadFruitSprite(bool isEnhanced) const;
    bool Activate(const SeedReadonlyData& seed, const Activation& activation);
    SeedHandle SpawnFruit(Vector2 position, bool isEnhanced, const SeedFruitDamage& damage,
                          const SeedSource& source, Sprite* sprite, std::optional<Vector2> launchTarget = {});
    void AnnounceFruit(SeedHandle fruit, bool allowSkillDuplication);
    void AnnounceCount(bool ofFruits);

    FruitActivationService* fruitActivations_ = nullptr;
    bool allowSeedPlacement_ = false;
    std::vector<Subscription> subscriptions_;
};

}  // namespace game
