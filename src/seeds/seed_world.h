#pragma once

#include "engine/base/event.h"
#include "seeds/seed_animation.h"
#include "seeds/seed_spatial_index.h"

#include <functional>

namespace game {

class EnemyBase;
class FruitActivationService;
class SeedManager;

// Of the payload it takes what is not the store's own to give: the place, the damages and the sources.
struct SeedSpawnRequest : SeedEventPayload {
    std::int32_t SpriteId = 0;
    float Radius = 0;                     // Of a fruit; 0 or less is the default.
    std::optional<Vector2> LaunchTarget;  // Left open it lands somewhere near.
};

struct SeedActivateRequest {
    SeedFruitDamage Damage;
    SeedSource Source;
    bool MakeEnhancedFruit = false;
    std::int32_t FruitMultiplier = 1;
    std::int32_t FruitSpriteId = 0;
    float FruitRadius = 0;
};

// Every seed and fruit of a scene, each a row that stays where it is until the store is reset. A handle that
// names nothing, or the wrong kind, makes an operation answer false and change nothing.
class SeedWorld {
public:
    static constexpr float ContactCooldown = 0.5f;  // Until a fruit is ripe.
    static constexpr float SeedLifetime = 5, FruitLifetime = 5;
    static constexpr float DefaultFruitRadius = 0.4f;

    SeedWorld(float gridCellSize, std::function<double()> now);

    // When an end begins, except by SceneUnload: the entity counts no more, but can still be read.
    Event<SeedEntityKind, SeedEndReason> OnEntityRemoved;

    SeedHandle SpawnSeed(const SeedSpawnRequest& request) { return Spawn(request, false); }
    SeedHandle SpawnFruit(const SeedSpawnRequest& request) { return Spawn(request, true); }
    // From where the original lies.
    SeedHandle SpawnFruitCopy(SeedHandle original);
    // The fruit keeps the seed's handle, and grows where the seed is seen.
    bool TryActivateSeed(SeedHandle handle, const SeedActivateRequest& request);
    bool TryAmplifyFruit(SeedHandle handle, float sizeMultiplier, float damageBonusPercent);
    bool TryUpdatePosition(SeedHandle handle, Vector2 position);
    bool TrySetRuntimeFlag(SeedHandle handle, SeedRuntimeFlags flag, bool enabled);

    bool TryConsumeFruit(SeedHandle handle);
    bool TryRemove(SeedHandle handle, SeedEndReason reason);
    // Everything fades, and then the store is reset. SceneUnload resets it at once.
    void ClearAll(SeedEndReason reason);
    void ClearAllImmediate();

    bool TryGetReadonly(SeedHandle handle, SeedReadonlyData& data) const;
    bool TryGetReadonlyByRuntimeId(std::int32_t runtimeId, SeedReadonlyData& data) const;
    // By their positions, whatever their size.
    void QuerySeedsInRadiusNonAlloc(Vector2 center, float radius, std::vector<SeedHandle>& results) const;
    void QueryReadyFruitsInRadiusNonAlloc(Vector2 center, float radius,
                                          std::vector<SeedHandle>& results) const;
    void GetAllSeedsNonAlloc(std::vector<SeedHandle>& results) const;
    // Seeds and fruits.
    void GetAllSeedFruitsNonAlloc(std::vector<SeedHandle>& results) const;
    // Also those that are fading.
    void GetDebugSnapshotsNonAlloc(std::vector<SeedReadonlyData>& results) const;

    std::int32_t SeedCount() const { return static_cast<std::int32_t>(activeSeedIndices_.size()); }
    std::int32_t AnimatingFruitCount() const {
        return static_cast<std::int32_t>(activeAnimatingFruitIndices_.size());
    }
    std::int32_t ReadyFruitCount() const {
        return static_cast<std::int32_t>(activeReadyFruitIndices_.size());
    }
    std::int32_t FruitCount() const { return AnimatingFruitCount() + ReadyFruitCount(); }
    std::int32_t RuntimeCount() const {
        return SeedCount() + FruitCount() + static_cast<std::int32_t>(activeDisappearingIndices_.size());
    }
    std::int32_t TotalSlotCount() const { return static_cast<std::int32_t>(handleSlotToDenseIndex_.size()); }
    std::int32_t FreeSlotCount() const { return static_cast<std::int32_t>(freeSlots_.size()); }

    // Null for none.
    void BindFruitActivations(FruitActivationService* service) { fruitActivations_ = service; }
    void Tick();

    // For a backend that has nothing yet: all that rests is queued for it, the seeds alone or the ripe fruits
    // too. There is one queue, and from then on it gets only the changes of that kind.
    void QueueAllStaticSeedRenderUpserts() { QueueAllRenderUpserts(false); }
    void QueueAllOptimizedStableRenderUpserts() { QueueAllRenderUpserts(true); }
    void ConsumeStableRenderChangesNonAlloc(std::vector<SeedStableRenderChange>& results);
    // All that is seen and doesn't rest.
    void GetRenderStatesNonAlloc(std::vector<SeedRenderState>& results) const;

private:
    using Row = std::size_t;
    using Rows = std::vector<Row>;

    // What the passes of every frame read.
    struct SeedHotState {
        Vector2 Position;  // In the air, where it was thrown from.
        float Rotation = 0;
        float Radius = 0;
        double SpawnTime = 0;  // Of the seed, and anew of its fruit.
        SeedVisualState VisualState = SeedVisualState::None;
        bool BlocksEnemy = false;
        bool IsEnding = false;
        bool IsAnimated = false;  // It is in activeAnimationIndices_.
        bool IsInChunk = false;
    };

    SeedHandle Spawn(const SeedSpawnRequest& request, bool isFruit);
    std::optional<Row> Resolve(SeedHandle handle) const;
    // As Resolve, but not one whose end is being announced.
    std::optional<Row> ResolveLive(SeedHandle handle) const;
    SeedReadonlyData Read(Row row) const;
    Rows* ListOf(SeedVisualState state);
    SeedSpatialIndex* GridOf(SeedVisualState state);
    void RemoveFromGameplayCollections(Row row);
    // For a row that is in no list and no grid.
    void EnterPhase(Row row, SeedVisualState state);
    void CommitLogicPosition(Row row, Vector2 position);
    void Animate(Row row, const SeedAnimationState& animation);
    SeedRenderState RenderStateOf(Row row) const;
    bool IsStaticSeedChunkEligible(Row row) const;
    bool IsOptimizedStableRenderEligible(Row row) const;
    // Queues an upsert of what rests, or a removal of what has stopped resting.
    void SyncChunk(Row row);
    void QueueAllRenderUpserts(bool includesFruits);
    void PropagateInheritedDamage(Row row);
    void Query(const SeedSpatialIndex& grid, Vector2 center, float radius,
               std::vector<SeedHandle>& results) const;

    void RemoveResolvedIndex(Row row, SeedEndReason reason);
    void RemoveResolvedIndexImmediate(Row row);
    void BeginDisappearAtIndex(Row row, SeedEndReason reason);
    void BeginDisappearAll(const Rows& list, SeedEndReason reason);
    void CompleteDisappearAtIndex(Row row);
    void FreeSlotOf(Row row);

    void UpdateAnimations(double now);
    void PromoteReadyFruits(double now);
    void ExpireActivePartition(const Rows& list, double now, float lifetime);
    void ProcessBlockingFruitCollisions();
    void ProcessReadyFruitCollisions();
    void ConsumeReadyFruit(SeedHandle handle, EnemyBase& enemy, SeedManager& manager);

    std::function<double()> now_;
    // The runtime id of a row is its number plus one.
    std::vector<SeedHotState> hotStates_;
    std::vector<SeedEventPayload> coldStates_;
    std::vector<SeedAnimationState> animationStates_;
    std::vector<SeedRenderState> renderStates_;
    Rows activeSeedIndices_, activeAnimatingFruitIndices_, activeReadyFruitIndices_,
        activeDisappearingIndices_, activeAnimationIndices_;
    std::vector<std::optional<Row>> handleSlotToDenseIndex_;
    std::vector<std::int32_t> freeSlots_;
    std::unordered_map<std::int32_t, Rows> inheritedFruitDamageChildrenBySourceRuntimeId_;
    SeedSpatialIndex seedStaticGrid_, fruitReadyGrid_;
    std::vector<SeedStableRenderChange> stableRenderChanges_;
    FruitActivationService* fruitActivations_ = nullptr;
    std::uint16_t versionSeed_ = 1;
    float maxReadyFruitRadius_ = 0;
    bool hasBlockingFruits_ = false;  // Or has had, since the last reset.
    bool chunksHoldFruits_ = false;
    bool resetStorageWhenEmpty_ = false;
};

}  // namespace game
