/*
 * Keeps one seed world for the enabled driver of a scene and passes what it holds to a render
 * backend. Enabling builds the world, the late update ticks it and then renders, and disabling
 * drops world and backend. The static operations reach the world through one shared instance:
 * lookups answer false or empty without it, while RequireCurrent throws. Within a frame the
 * backend must exist before the world's queued changes are taken, because a new one has its
 * starting contents put in that queue.
 */
#include "seeds/seed_world_driver.h"

#include "engine/registry/register.h"
#include "engine/scene/process_hooks.h"
#include "field/grid/grid_map_manager.h"

namespace game {

REGISTER_TYPE(SeedWorldDriver).Field("renderBackendMode", &SeedWorldDriver::renderBackendMode);

Event<SeedEntityKind, SeedEndReason> SeedWorldDriver::OnEntityRemoved;

namespace {

constexpr float kCellsPerChunk = 8;

Ref<SeedWorldDriver> instance;

REGISTER_HOOK(ProcessStage::Reset, "SeedWorldDriver", [] {
    SeedWorldDriver::OnEntityRemoved.Clear();
    instance = nullptr;
});

}  // namespace

SeedWorldDriver* SeedWorldDriver::Current() {
    return instance.Get();
}

SeedWorld* SeedWorldDriver::CurrentWorld() {
    return instance ? instance->world_.get() : nullptr;
}

SeedWorldDriver& SeedWorldDriver::RequireCurrent() {
    if (!instance) ThrowInvalidOperation("种子玩法需要已启用的场景 SeedWorldDriver。");
    return *instance;
}

void SeedWorldDriver::OnEnable() {
    // A second driver switches itself off before it gets a world. The first stays current, since
    // OnDisable clears the instance only for the driver that holds it.
    if (instance && instance != this) {
        SetEnabled(false);
        GameLog::LogError("场景中存在重复的 SeedWorldDriver，请检查场景配置。");
        return;
    }
    instance = this;
    const GridMapManager* board = GridMapManager::TryGetExisting();
    // Without a board of at least two tiles a cell counts as 1, which makes a chunk 8 wide. Cells
    // of 0.5 make it 4.
    const float cellSize = board && board->gridTiles.size() > 1 ? board->cellSize() : 1;
    configuredChunkSize_ = kCellsPerChunk * cellSize;
    world_ = std::make_shared<SeedWorld>(cellSize, [&clock = Clock()] { return clock.Time(); });
    // The service may have been bound while there was no world.
    world_->BindFruitActivations(fruitActivations_);
    // Passed on to the static event, so listeners stay subscribed when the world is replaced.
    world_->OnEntityRemoved.Add(+[](SeedEntityKind kind, SeedEndReason reason) {
        SeedWorldDriver::OnEntityRemoved.Raise(kind, reason);
    });
}

void SeedWorldDriver::OnDisable() {
    if (instance == this) instance = nullptr;
    if (world_) world_->ClearAllImmediate();
    world_ = nullptr;
    DisposeRenderBackend();
    spriteRegistry_.Clear();
}

void SeedWorldDriver::OnLateUpdate() {
    // The local copy keeps the world alive if the driver is disabled during the tick. In that case
    // world_ is null afterwards, hence the second test. An empty world is still rendered, so that
    // the last queued removals reach the backend.
    if (const std::shared_ptr<SeedWorld> world = world_; world && world->RuntimeCount() > 0) world->Tick();
    if (world_) RenderWorld();
}

// A new backend starts with all that rests.
void SeedWorldDriver::EnsureRenderBackend() {
    if (hasActiveRenderBackend_ && activeRenderBackendMode_ == renderBackendMode) return;
    backend_ = SeedRenderBackend::Create(renderBackendMode, spriteRegistry_, Object(), renderSettings_,
                                         configuredChunkSize_);
    activeRenderBackendMode_ = renderBackendMode;
    hasActiveRenderBackend_ = true;
    if (IsUsingLegacyBackend())
        world_->QueueAllStaticSeedRenderUpserts();
    else
        world_->QueueAllOptimizedStableRenderUpserts();
}

void SeedWorldDriver::RenderWorld() {
    EnsureRenderBackend();
    world_->GetRenderStatesNonAlloc(renderStates_);
    world_->ConsumeStableRenderChangesNonAlloc(stableChanges_);
    backend_->Render(renderStates_, stableChanges_);
}

void SeedWorldDriver::DisposeRenderBackend() {
    // The null backend keeps backend_ callable for the counters, and the cleared flag makes the
    // next render create a real one.
    backend_ = std::make_unique<SeedRenderBackend_Null>();
    hasActiveRenderBackend_ = false;
}

void SeedWorldDriver::ConfigureDefaultSpriteRender(const SeedChunkRenderSettings& settings) {
    SeedWorldDriver& driver = RequireCurrent();
    driver.renderSettings_ = settings;
    // Settings are handed over only at creation, so a change needs a new backend.
    driver.DisposeRenderBackend();
}

void SeedWorldDriver::BindFruitActivations(FruitActivationService* service) {
    fruitActivations_ = service;
    if (world_) world_->BindFruitActivations(service);
}

void SeedWorldDriver::UnbindFruitActivations(FruitActivationService* service) {
    if (service == fruitActivations_) BindFruitActivations(nullptr);
}

bool SeedWorldDriver::TryGetReadonly(SeedHandle handle, SeedReadonlyData& data) {
    data = {};
    return CurrentWorld() && CurrentWorld()->TryGetReadonly(handle, data);
}

bool SeedWorldDriver::TryGetReadonlyByRuntimeId(std::int32_t runtimeId, SeedReadonlyData& data) {
    data = {};
    return CurrentWorld() && CurrentWorld()->TryGetReadonlyByRuntimeId(runtimeId, data);
}

bool SeedWorldDriver::TryUpdatePosition(SeedHandle handle, Vector2 position) {
    return CurrentWorld() && CurrentWorld()->TryUpdatePosition(handle, position);
}

bool SeedWorldDriver::TryAmplifyFruit(SeedHandle handle, float sizeMultiplier, float damageBonusPercent) {
    return CurrentWorld() && CurrentWorld()->TryAmplifyFruit(handle, sizeMultiplier, damageBonusPercent);
}

void SeedWorldDriver::QueryReadyFruitsInRadiusNonAlloc(Vector2 center, float radius,
                                                       std::vector<SeedHandle>& results) {
    results.clear();
    if (CurrentWorld()) CurrentWorld()->QueryReadyFruitsInRadiusNonAlloc(center, radius, results);
}

void SeedWorldDriver::ClearAll(SeedEndReason reason) {
    if (!instance) return;
    instance->world_->ClearAll(reason);
    // SceneUnload resets the store at once, so the result is drawn now and not at the next late
    // update.
    if (reason == SeedEndReason::SceneUnload) instance->RenderWorld();
}

}  // namespace game
