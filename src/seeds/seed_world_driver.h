#pragma once

#include "engine/scene/component.h"
#include "seeds/render/seed_render_backend.h"
#include "seeds/seed_world.h"

namespace game {

// Owns the scene's seed world while it is enabled, ticks it and has it drawn. Without a driver the static
// operations find nothing, except those that go through RequireCurrent.
class SeedWorldDriver : public Component {
public:
    // After the bullets, which sow and activate.
    static constexpr int kOrder = -30;
    static Event<SeedEntityKind, SeedEndReason> OnEntityRemoved;

    SeedRenderBackendMode renderBackendMode = SeedRenderBackendMode::Legacy;

    static SeedWorldDriver* Current();
    static SeedWorld* CurrentWorld();
    static SeedWorldDriver& RequireCurrent();

    static std::int32_t RegisterSprite(Sprite* sprite) {
        return RequireCurrent().spriteRegistry_.Register(sprite);
    }
    static void ConfigureDefaultSpriteRender(const SeedChunkRenderSettings& settings);
    static void SetRenderBackendMode(SeedRenderBackendMode mode) {
        RequireCurrent().renderBackendMode = mode;
    }
    static SeedHandle SpawnSeed(const SeedSpawnRequest& request) {
        return RequireCurrent().world_->SpawnSeed(request);
    }
    static SeedHandle SpawnFruit(const SeedSpawnRequest& request) {
        return RequireCurrent().world_->SpawnFruit(request);
    }

    static bool TryGetReadonly(SeedHandle handle, SeedReadonlyData& data);
    static bool TryGetReadonlyByRuntimeId(std::int32_t runtimeId, SeedReadonlyData& data);
    static bool TryUpdatePosition(SeedHandle handle, Vector2 position);
    static bool TryAmplifyFruit(SeedHandle handle, float sizeMultiplier, float damageBonusPercent);
    static void QueryReadyFruitsInRadiusNonAlloc(Vector2 center, float radius,
                                                 std::vector<SeedHandle>& results);
    static void ClearAll(SeedEndReason reason);

    std::int32_t SeedCount() const { return world_ ? world_->SeedCount() : 0; }
    std::int32_t FruitCount() const { return world_ ? world_->FruitCount() : 0; }
    bool IsUsingLegacyBackend() const { return renderBackendMode == SeedRenderBackendMode::Legacy; }
    // For diagnostics. All are 0 until the first frame.
    SeedChunkCounters StaticSeedChunkCounters() const { return backend_->StableChunkCounters(); }
    std::int32_t ActiveProxyCount() const { return backend_->ActiveProxyCount(); }

    void BindFruitActivations(FruitActivationService* service);
    // Only if it is the one that is bound.
    void UnbindFruitActivations(FruitActivationService* service);

    void OnEnable() override;
    void OnLateUpdate() override;
    void OnDisable() override;

private:
    void EnsureRenderBackend();
    void DisposeRenderBackend();
    void RenderWorld();

    std::shared_ptr<SeedWorld> world_;  // Shared with a tick in which the driver is disabled.
    FruitActivationService* fruitActivations_ = nullptr;
    SeedSpriteRegistry spriteRegistry_;
    SeedChunkRenderSettings renderSettings_;
    float configuredChunkSize_ = 0;
    SeedRenderBackendMode activeRenderBackendMode_ = SeedRenderBackendMode::Legacy;
    bool hasActiveRenderBackend_ = false;
    std::unique_ptr<ISeedRenderOptimizedBackend> backend_ = std::make_unique<SeedRenderBackend_Null>();
    std::vector<SeedRenderState> renderStates_;
    std::vector<SeedStableRenderChange> stableChanges_;
};

}  // namespace game
