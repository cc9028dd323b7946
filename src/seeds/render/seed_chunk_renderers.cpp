/*
 * Sorts seeds and fruits into chunks by field square and texture, and keeps for each runtime id
 * the chunk and slot where it lies. Changes arrive either as a list through ApplyChanges or one by
 * one through TrySync, closed by FinalizeFrame. Both ways lead through Upsert and Remove, which
 * only mark chunks as dirty; the meshes are sent once at the end. The renderers differ in which
 * states they accept, how much they upload and whether an emptied chunk stays dormant under its
 * key or goes to a pool for any key.
 */
#include "seeds/render/seed_chunk_renderers.h"

#include "engine/base/numbers.h"
#include "engine/render/texture.h"
#include "engine/scene/world.h"

#include <algorithm>

namespace game {
namespace {

using Base = SeedChunkRendererBase;

// Compares only what shapes the quad, so a change of visual state alone causes no upload.
bool HasSamePresentation(const SeedRenderState& a, const SeedRenderState& b) {
    return a.SpriteId == b.SpriteId && a.Position == b.Position && a.Scale == b.Scale &&
           a.Rotation == b.Rotation && a.Alpha == b.Alpha;
}

}  // namespace

Base::SeedChunkRendererBase(Setup setup, Style style) : setup_(std::move(setup)), style_(style) {
    // Positions are divided by this size, so it must not be 0.
    setup_.ChunkSize = std::max(1.0f, setup_.ChunkSize);
}

bool Base::IsStableRenderState(const SeedRenderState& state) {
    return Approximately(state.Alpha, 1.0f) &&
           (state.VisualState == SeedVisualState::FruitReadyStatic ||
            (state.VisualState == SeedVisualState::SeedStatic && state.StaticRenderEligible));
}

SeedChunkCounters Base::Counters() const {
    SeedChunkCounters counters = counters_;
    counters.ActiveChunkCount = static_cast<std::int32_t>(activeChunksByKey_.size());
    counters.ActiveInstanceCount = static_cast<std::int32_t>(locationsByRuntimeId_.size());
    return counters;
}

void Base::ApplyChanges(std::span<const SeedStableRenderChange> changes) {
    ResetFrameCounters();
    if (!setup_.BackendRoot) return;
    for (const auto& [state, isRemoval] : changes) {
        // Id 0 marks a free slot, so it can't belong to a seed.
        if (state.RuntimeId < 1) continue;
        ++counters_.LastAppliedChangeCount;
        // A state that can't be drawn here also takes away the quad that an earlier state of the
        // same id left.
        if (isRemoval || !Upsert(state)) Remove(state.RuntimeId);
    }
    UploadDirtyChunks();
    // Has to follow the upload: a chunk that was emptied in this pass may still stand in
    // dirtyChunks_, and destroying it first would leave a dangling pointer there.
    TrimDormantChunks();
}

// The pointer leads into a vector that a later call may resize, so use it before asking for
// another sprite. An entry whose texture is gone is built anew.
const SeedChunkSpriteGeometry* Base::GetOrCreateSpriteGeometry(std::int32_t spriteId) {
    const Sprite* sprite = setup_.spriteRegistry.GetSprite(spriteId);
    if (!sprite || !sprite->Texture()) return nullptr;
    const auto index = static_cast<std::size_t>(spriteId);
    if (index >= geometryBySpriteId_.size()) geometryBySpriteId_.resize(index + 1);
    std::optional<SeedChunkSpriteGeometry>& geometry = geometryBySpriteId_[index];
    return geometry && geometry->texture ? &*geometry : &geometry.emplace(*sprite);
}

SeedChunkKey Base::CreateChunkKey(const SeedRenderState& state,
                                  const SeedChunkSpriteGeometry& geometry) const {
    // Rounds down, not towards zero: with size 4 the position (9.5, -0.5) belongs to cell (2, -1).
    return {FloorToInt(state.Position.x / setup_.ChunkSize), FloorToInt(state.Position.y / setup_.ChunkSize),
            geometry.texture->InstanceId()};
}

SeedChunk& Base::GetOrCreateChunk(const SeedChunkKey& key, const SeedChunkSpriteGeometry& geometry) {
    SeedChunk*& chunk = activeChunksByKey_[key];
    if (chunk) return *chunk;
    // A dormant chunk still has the key, bounds and texture it was configured with, so it is taken
    // back as it is. One from the pool may come from another key and is configured again.
    if (const auto dormant = dormantChunksByKey_.extract(key)) return *(chunk = dormant.mapped());
    if (chunkPool_.empty()) {
        chunk = &setup_.BackendRoot->AddChild(std::string(style_.chunkName)).Add<SeedChunk>();
        chunk->SetMeshName(style_.meshName);
    } else {
        chunk = chunkPool_.back();
        chunkPool_.pop_back();
    }
    chunk->ConfigureChunk(key, setup_.ChunkSize, geometry.texture.Get(), setup_.settings);
    return *chunk;
}

// Answers null if the state can't be drawn, but leaves an older quad of that id in place; removing
// it is up to the caller.
Base::Location* Base::Upsert(const SeedRenderState& state) {
    const SeedChunkSpriteGeometry* geometry =
        setup_.BackendRoot && CanRender(state) ? GetOrCreateSpriteGeometry(state.SpriteId) : nullptr;
    if (!geometry) return nullptr;
    const SeedChunkKey key = CreateChunkKey(state, *geometry);
    if (const auto placed = locationsByRuntimeId_.find(state.RuntimeId);
        placed != locationsByRuntimeId_.end()) {
        Location& location = placed->second;
        if (location.Chunk->Key == key) {
            if (!HasSamePresentation(location.Chunk->Instances[location.SlotIndex], state))
                Write(location, state, *geometry);
            return &location;
        }
        // Leaving the old chunk first lets a pooled chunk that this empties serve the new key at
        // once.
        Remove(state.RuntimeId);
    }
    SeedChunk& chunk = GetOrCreateChunk(key, *geometry);
    const std::size_t capacity = chunk.Capacity();
    Location& location = locationsByRuntimeId_[state.RuntimeId] = {&chunk, chunk.AcquireSlot()};
    if (chunk.Capacity() > capacity) ++counters_.LastCapacityGrowthCount;
    Write(location, state, *geometry);
    return &location;
}

void Base::Write(const Location& location, const SeedRenderState& state,
                 const SeedChunkSpriteGeometry& geometry) {
    // The state goes in first, because WriteSlotVertices reads it from there. With Rebuild the
    // vertices wait until the upload, so several changes to one chunk cost one rebuild.
    location.Chunk->Instances[location.SlotIndex] = state;
    MarkChunkDirty(*location.Chunk);
    if (style_.upload == Upload::Rebuild) return;
    location.Chunk->WriteSlotVertices(location.SlotIndex, geometry);
    ++counters_.LastSlotUpdateCount;
}

void Base::Remove(std::int32_t runtimeId) {
    const auto placed = locationsByRuntimeId_.find(runtimeId);
    if (placed == locationsByRuntimeId_.end()) return;
    SeedChunk& chunk = *placed->second.Chunk;
    const std::size_t slot = placed->second.SlotIndex;
    if (style_.upload == Upload::Rebuild) {
        // The last instance fills the gap, so A B C D without B becomes A D C and no slot is ever
        // free. This changes the drawing order.
        chunk.Instances[slot] = chunk.Instances.back();
        // The removed id must still be in the map here: if it held the last slot, this looks up
        // that very id, and at() would throw.
        locationsByRuntimeId_.at(chunk.Instances[slot].RuntimeId).SlotIndex = slot;
        chunk.Instances.pop_back();
    } else {
        // Here the other quads keep their slots, and only this one is blanked and offered for
        // reuse.
        chunk.Instances[slot] = {};
        chunk.ClearSlotVertices(slot);
        chunk.FreeSlots.push_back(slot);
        ++counters_.LastSlotUpdateCount;
    }
    locationsByRuntimeId_.erase(placed);
    if (chunk.ActiveInstanceCount() == 0)
        ReleaseChunk(chunk);
    else
        MarkChunkDirty(chunk);
}

void Base::MarkChunkDirty(SeedChunk& chunk) {
    if (!std::exchange(chunk.IsDirty, true)) dirtyChunks_.push_back(&chunk);
}

void Base::ReleaseChunk(SeedChunk& chunk) {
    activeChunksByKey_.erase(chunk.Key);
    // Also clears IsDirty, so a chunk that is still listed for upload is passed over unless it is
    // filled again.
    chunk.ResetChunk();
    if (style_.emptied == EmptiedChunk::Pooled) return chunkPool_.push_back(&chunk);
    chunk.DormantSequence = ++dormantSequence_;
    dormantChunksByKey_[chunk.Key] = &chunk;
}

void Base::RebuildChunkMesh(SeedChunk& chunk) {
    for (std::size_t slot = 0; slot < chunk.Instances.size(); ++slot) {
        if (const SeedChunkSpriteGeometry* geometry =
                GetOrCreateSpriteGeometry(chunk.Instances[slot].SpriteId))
            chunk.WriteSlotVertices(slot, *geometry);
        else
            chunk.ClearSlotVertices(slot);
    }
}

void Base::UploadDirtyChunks() {
    for (SeedChunk* chunk : dirtyChunks_) {
        // It has been emptied since, or it stands in the list twice.
        if (!setup_.BackendRoot || !chunk->IsDirty) continue;
        if (style_.upload == Upload::Rebuild) RebuildChunkMesh(*chunk);
        const std::size_t sent =
            style_.upload == Upload::DirtySlots ? chunk->UploadDirtySlots() : chunk->UploadAllSlots();
        counters_.LastUploadedVertexCount += static_cast<std::int32_t>(sent);
        ++counters_.LastUploadedChunkCount;
    }
    dirtyChunks_.clear();
}

void Base::TrimDormantChunks() {
    // The lowest sequence number belongs to the chunk that has been dormant longest, and it goes
    // first.
    while (dormantChunksByKey_.size() > MaxDormantChunkCount) {
        const auto oldest = std::ranges::min_element(
            dormantChunksByKey_, {}, [](const auto& entry) { return entry.second->DormantSequence; });
        oldest->second->World().Destroy(oldest->second->Object());
        dormantChunksByKey_.erase(oldest);
    }
}

SeedDormantRebuildChunkRenderer::SeedDormantRebuildChunkRenderer(Setup setup)
    : Base(std::move(setup), {"SeedDormantRebuildChunk", "SeedDormantRebuildChunkMesh", Upload::Rebuild,
                              EmptiedChunk::Dormant}) {}

// Disappearing seeds are taken at any alpha, so a fading one is rewritten whenever its alpha
// changes.
bool SeedDormantRebuildChunkRenderer::CanRender(const SeedRenderState& state) const {
    return IsStableRenderState(state) || state.VisualState == SeedVisualState::Disappearing;
}

SeedDormantSlotChunkRenderer::SeedDormantSlotChunkRenderer(Setup setup)
    : Base(std::move(setup), {"SeedStableDormantSlotChunk", "SeedStableDormantSlotChunkMesh",
                              Upload::DirtySlots, EmptiedChunk::Dormant}) {}

SeedStaticChunkRenderer::SeedStaticChunkRenderer(Setup setup)
    : Base(std::move(setup),
           {"SeedStaticChunk", "SeedStaticChunkMesh", Upload::AllSlots, EmptiedChunk::Pooled}) {}

bool SeedStaticChunkRenderer::CanRender(const SeedRenderState& state) const {
    return state.VisualState == SeedVisualState::SeedStatic && IsStableRenderState(state);
}

SeedReadyFruitChunkRenderer::SeedReadyFruitChunkRenderer(Setup setup)
    : Base(std::move(setup),
           {"SeedReadyFruitChunk", "SeedReadyFruitChunkMesh", Upload::Rebuild, EmptiedChunk::Pooled}) {}

bool SeedReadyFruitChunkRenderer::CanRender(const SeedRenderState& state) const {
    return state.VisualState == SeedVisualState::FruitReadyStatic && IsStableRenderState(state);
}

// Call this for each ready fruit of the frame, then FinalizeFrame with the same token. If it
// fails, the old quad keeps its old token and is cleared there.
bool SeedReadyFruitChunkRenderer::TrySync(const SeedRenderState& state, std::uint32_t frameToken) {
    Location* location = Upsert(state);
    if (location) location->FrameToken = frameToken;
    return location != nullptr;
}

void SeedReadyFruitChunkRenderer::FinalizeFrame(std::uint32_t frameToken) {
    ResetFrameCounters();
    // Stale ids are gathered first, because Remove erases from the map that this loop walks.
    staleRuntimeIds_.clear();
    for (const auto& [runtimeId, location] : locationsByRuntimeId_)
        if (location.FrameToken != frameToken) staleRuntimeIds_.push_back(runtimeId);
    // The order of removals decides which of two fruits lies on top, so the map's own must not.
    std::ranges::sort(staleRuntimeIds_);
    for (const std::int32_t runtimeId : staleRuntimeIds_) Remove(runtimeId);
    UploadDirtyChunks();
}

}  // namespace game
