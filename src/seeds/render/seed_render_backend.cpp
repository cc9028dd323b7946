/*
 * Draws seeds and fruits below a scene root of its own, partly from chunks and partly from pooled
 * sprite objects, the proxies. A frame raises its token first, hands the stable changes to a chunk
 * renderer, and then sends each dynamic state either to chunks or to a proxy synced under that
 * token. Proxies without the new token are recycled afterwards, so nothing has to announce that it
 * has stopped moving. The token must therefore rise before the first sync, and the recycling must
 * follow the last.
 */
#include "seeds/render/seed_render_backend.h"

#include "engine/registry/register.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/world.h"

#include <algorithm>

namespace game {

REGISTER_ENUM(SeedRenderBackendMode).All();

std::unique_ptr<SeedRenderBackend> SeedRenderBackend::Create(SeedRenderBackendMode mode,
                                                             const SeedSpriteRegistry& sprites,
                                                             SceneObject& parent,
                                                             const SeedChunkRenderSettings& settings,
                                                             float chunkSize) {
    using DirectDraw = SeedRenderBackend_GPUDirectDraw;
    using EventDriven = SeedRenderBackend_EventDrivenChunk;
    const bool isLegacy = mode == SeedRenderBackendMode::Legacy;
    SceneObject& root =
        parent.AddChild(isLegacy ? std::string(DirectDraw::BackendRootName)
                                 : Format("{0}_{1}", EventDriven::BackendRootPrefix, EnumName(mode)));
    // A chunk size below one is raised to one: 0.25 becomes 1, while 16 stays.
    const Setup setup{sprites, root, settings, std::max(1.0f, chunkSize)};
    if (isLegacy) return std::make_unique<DirectDraw>(setup);
    return std::make_unique<EventDriven>(setup, mode);
}

SeedRenderBackend::~SeedRenderBackend() {
    if (!setup_.BackendRoot) return;
    // Its successor draws in this same frame.
    setup_.BackendRoot->SetActive(false);
    setup_.BackendRoot->World().Destroy(*setup_.BackendRoot);
}

SeedRenderBackend::RenderProxy& SeedRenderBackend::GetOrCreateProxy(std::int32_t runtimeId) {
    // The index offered is the place a new proxy will take at the end of the list; for a known id
    // try_emplace ignores it. The reference returned holds only until the list changes again.
    const auto [known, isNew] = proxyByRuntimeId_.try_emplace(runtimeId, activeProxies_.size());
    if (!isNew) return activeProxies_[known->second];
    if (proxyPool_.empty()) {
        auto& renderer = setup_.BackendRoot->AddChild(std::string(proxyName_)).Add<SpriteRenderer>();
        setup_.settings.ConfigureRenderer(renderer);
        // A new proxy passes through the pool, so that both cases continue alike. Its cached
        // sprite id of 0 is no valid id, so the first sync sets the sprite.
        proxyPool_.push_back({renderer});
    }
    RenderProxy& proxy = activeProxies_.emplace_back(proxyPool_.back());
    proxyPool_.pop_back();
    proxy.RuntimeId = runtimeId;
    proxy.Renderer->SetEnabled(true);
    return proxy;
}

void SeedRenderBackend::SyncProxy(const SeedRenderState& state) {
    Sprite* sprite = setup_.spriteRegistry.GetSprite(state.SpriteId);
    // An unknown sprite leaves the token untouched, so a proxy that this id already has is
    // recycled at the end of the frame.
    if (!sprite || !setup_.BackendRoot) return;
    RenderProxy& proxy = GetOrCreateProxy(state.RuntimeId);
    proxy.FrameToken = renderFrameToken_;
    SpriteRenderer& renderer = *proxy.Renderer;
    // The cached values travel with their renderer through the pool, so a reused proxy that
    // already shows this sprite skips the setter.
    if (std::exchange(proxy.CachedSpriteId, state.SpriteId) != state.SpriteId) renderer.SetSprite(sprite);
    if (std::exchange(proxy.CachedAlpha, state.Alpha) != state.Alpha)
        renderer.SetColor(Color::White().WithAlpha(state.Alpha));
    Transform& pose = renderer.Transform();
    pose.SetLocalPosition({state.Position, 0});
    pose.SetLocalAngle(state.Rotation + setup_.settings.DefaultSpriteLocalRotationZ);
    pose.SetLocalScale({state.Scale, 1});
}

void SeedRenderBackend::RecycleStaleProxies() {
    // Running backwards means that the last proxy, which fills the gap, has already been checked.
    // With A, B, C and only B stale, C moves to index 1 and the list ends there.
    for (std::size_t i = activeProxies_.size(); i-- > 0;) {
        RenderProxy& proxy = activeProxies_[i];
        if (proxy.FrameToken == renderFrameToken_) continue;
        if (proxy.Renderer) proxy.Renderer->SetEnabled(false);
        proxyPool_.push_back(proxy);
        // This must precede the erase: if the stale proxy is itself the last, the entry written
        // here is its own, and the other order would bring it back.
        proxyByRuntimeId_[activeProxies_.back().RuntimeId] = i;
        proxyByRuntimeId_.erase(proxy.RuntimeId);
        proxy = activeProxies_.back();
        activeProxies_.pop_back();
    }
}

SeedRenderBackend_GPUDirectDraw::SeedRenderBackend_GPUDirectDraw(const Setup& setup)
    : SeedRenderBackend(setup, "SeedRuntimeMesh"),
      staticSeedChunkRenderer_({setup.spriteRegistry, setup.BackendRoot, setup.settings,
                                StaticSeedChunkSizeMultiplier * setup.ChunkSize}),
      readyFruitChunkRenderer_(setup) {}

void SeedRenderBackend_GPUDirectDraw::Render(
    std::span<const SeedRenderState> renderStates,
    std::span<const SeedStaticRenderChange> staticSeedRenderChanges) {
    ++renderFrameToken_;
    staticSeedChunkRenderer_.ApplyChanges(staticSeedRenderChanges);
    // A fruit that the chunks accept gets no sync, so a proxy it had until now is recycled in this
    // same frame.
    for (const SeedRenderState& state : renderStates)
        if (!readyFruitChunkRenderer_.TrySync(state, renderFrameToken_)) SyncProxy(state);
    RecycleStaleProxies();
    readyFruitChunkRenderer_.FinalizeFrame(renderFrameToken_);
}

SeedRenderBackend_EventDrivenChunk::SeedRenderBackend_EventDrivenChunk(const Setup& setup,
                                                                       SeedRenderBackendMode mode)
    : SeedRenderBackend(setup, "SeedEventDrivenDynamicMesh"), disappearanceRenderer_(setup) {
    if (mode == SeedRenderBackendMode::EventDrivenSlotChunk)
        stableChunkRenderer_ = std::make_unique<SeedDormantSlotChunkRenderer>(setup);
    else
        stableChunkRenderer_ = std::make_unique<SeedDormantRebuildChunkRenderer>(setup);
}

void SeedRenderBackend_EventDrivenChunk::Render(std::span<const SeedRenderState> dynamicRenderStates,
                                                std::span<const SeedStableRenderChange> stableRenderChanges) {
    ++renderFrameToken_;
    stableChunkRenderer_->ApplyChanges(stableRenderChanges);
    disappearanceChanges_.clear();
    currentDisappearing_.clear();
    for (const SeedRenderState& state : dynamicRenderStates) {
        // What was moving when its end began keeps its proxy.
        if (state.VisualState != SeedVisualState::Disappearing || HasProxy(state.RuntimeId)) {
            SyncProxy(state);
            continue;
        }
        currentDisappearing_.push_back(state.RuntimeId);
        disappearanceChanges_.push_back({state, false});
    }
    RecycleStaleProxies();

    // Sorted for the binary search below. With 3 and 7 in the previous frame and 7 and 9 now, 3 is
    // removed, while 7 and 9 are upserted.
    std::ranges::sort(currentDisappearing_);
    for (const std::int32_t runtimeId : previousDisappearing_)
        if (!std::ranges::binary_search(currentDisappearing_, runtimeId))
            disappearanceChanges_.push_back({{.RuntimeId = runtimeId}, true});
    disappearanceRenderer_.ApplyChanges(disappearanceChanges_);
    previousDisappearing_.swap(currentDisappearing_);
}

}  // namespace game
