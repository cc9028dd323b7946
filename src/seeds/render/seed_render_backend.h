#pragma once

#include "seeds/render/seed_chunk_renderers.h"

#include <memory>

namespace engine {
class SpriteRenderer;
}

namespace game {

enum class SeedRenderBackendMode : std::int32_t {
    Legacy,                   // The direct-draw backend.
    EventDrivenDormantChunk,  // The event-driven one, with chunks that are rebuilt,
    EventDrivenSlotChunk      // or with chunks of slots.
};

// Gets only what moves and what has changed, never the whole world.
class ISeedRenderOptimizedBackend {
public:
    virtual ~ISeedRenderOptimizedBackend() = default;

    // Of the chunks that the changes go to.
    virtual SeedChunkCounters StableChunkCounters() const = 0;
    virtual std::int32_t ActiveProxyCount() const = 0;
    // Once a frame: all that doesn't rest, and what has changed among the resting.
    virtual void Render(std::span<const SeedRenderState> dynamicStates,
                        std::span<const SeedStableRenderChange> stableChanges) = 0;
};

// Draws nothing. No mode selects it: a driver has it until its first frame.
class SeedRenderBackend_Null final : public ISeedRenderOptimizedBackend {
public:
    SeedChunkCounters StableChunkCounters() const override { return {}; }
    std::int32_t ActiveProxyCount() const override { return 0; }
    void Render(std::span<const SeedRenderState>, std::span<const SeedStableRenderChange>) override {}
};

// Draws the seed world: what rests from chunks, and the rest as proxies, which are pooled sprite objects.
// All of them hang below one root, which ends with the backend.
class SeedRenderBackend : public ISeedRenderOptimizedBackend {
public:
    static std::unique_ptr<SeedRenderBackend> Create(SeedRenderBackendMode mode,
                                                     const SeedSpriteRegistry& sprites, SceneObject& parent,
                                                     const SeedChunkRenderSettings& settings,
                                                     float chunkSize);
    SeedRenderBackend(const SeedRenderBackend&) = delete;
    ~SeedRenderBackend() override;

    std::int32_t ActiveProxyCount() const override {
        return static_cast<std::int32_t>(activeProxies_.size());
    }

protected:
    using Setup = SeedChunkRendererBase::Setup;

    SeedRenderBackend(const Setup& setup, std::string_view proxyName)
        : setup_(setup), proxyName_(proxyName) {}

    bool HasProxy(std::int32_t runtimeId) const { return proxyByRuntimeId_.contains(runtimeId); }
    void SyncProxy(const SeedRenderState& state);
    // Those that were not synced under the present token.
    void RecycleStaleProxies();

    std::uint32_t renderFrameToken_ = 0;

private:
    struct RenderProxy {
        Ref<SpriteRenderer> Renderer;
        std::int32_t RuntimeId = 0;
        std::uint32_t FrameToken = 0;
        std::int32_t CachedSpriteId = 0;
        float CachedAlpha = -1;
    };

    RenderProxy& GetOrCreateProxy(std::int32_t runtimeId);

    Setup setup_;
    std::string_view proxyName_;
    std::vector<RenderProxy> activeProxies_, proxyPool_;
    // The places in activeProxies_.
    std::unordered_map<std::int32_t, std::size_t> proxyByRuntimeId_;
};

// Only seeds come to it as changes. Ripe fruits are offered in every frame, and merged if they can be.
class SeedRenderBackend_GPUDirectDraw final : public SeedRenderBackend {
public:
    static constexpr std::string_view BackendRootName = "SeedRuntimeRenderBackend";
    static constexpr float StaticSeedChunkSizeMultiplier = 4;

    explicit SeedRenderBackend_GPUDirectDraw(const Setup& setup);

    SeedChunkCounters StableChunkCounters() const override { return staticSeedChunkRenderer_.Counters(); }
    void Render(std::span<const SeedRenderState> renderStates,
                std::span<const SeedStaticRenderChange> staticSeedRenderChanges) override;

private:
    SeedStaticChunkRenderer staticSeedChunkRenderer_;
    SeedReadyFruitChunkRenderer readyFruitChunkRenderer_;
};

// Seeds and ripe fruits come to it as changes. What fades from rest stays in chunks too, so that the end of a
// fight needs no thousands of proxies.
class SeedRenderBackend_EventDrivenChunk final : public SeedRenderBackend {
public:
    static constexpr std::string_view BackendRootPrefix = "SeedRuntimeRenderBackendOptimized";

    SeedRenderBackend_EventDrivenChunk(const Setup& setup, SeedRenderBackendMode mode);

    SeedChunkCounters StableChunkCounters() const override { return stableChunkRenderer_->Counters(); }
    void Render(std::span<const SeedRenderState> dynamicRenderStates,
                std::span<const SeedStableRenderChange> stableRenderChanges) override;

private:
    std::unique_ptr<ISeedChunkRenderer> stableChunkRenderer_;
    SeedDormantRebuildChunkRenderer disappearanceRenderer_;
    std::vector<SeedStableRenderChange> disappearanceChanges_;
    // Runtime ids, in rising order.
    std::vector<std::int32_t> previousDisappearing_, currentDisappearing_;
};

}  // namespace game
