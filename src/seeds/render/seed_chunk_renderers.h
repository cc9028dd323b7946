#pragma once

#include "seeds/render/seed_chunk.h"
#include "seeds/render/seed_sprite_registry.h"

#include <map>
#include <optional>
#include <span>
#include <unordered_map>

namespace game {

// For diagnostics; nothing in the game decides on them. All but the first two are of the last frame.
struct SeedChunkCounters {
    std::int32_t ActiveChunkCount = 0, ActiveInstanceCount = 0;
    std::int32_t LastAppliedChangeCount = 0, LastSlotUpdateCount = 0;
    std::int32_t LastUploadedChunkCount = 0, LastUploadedVertexCount = 0, LastCapacityGrowthCount = 0;
};

// Keeps seeds and fruits in chunks, and hears only of what changes.
class ISeedChunkRenderer {
public:
    virtual ~ISeedChunkRenderer() = default;
    virtual SeedChunkCounters Counters() const = 0;
    // A frame's changes, in their order. An upsert of what it can't draw is a removal.
    virtual void ApplyChanges(std::span<const SeedStableRenderChange> changes) = 0;
};

class SeedChunkRendererBase : public ISeedChunkRenderer {
public:
    static constexpr std::size_t MaxDormantChunkCount = 128;

    // What its backend lends it. The chunks are children of the root, and end with that.
    struct Setup {
        const SeedSpriteRegistry& spriteRegistry;
        Ref<SceneObject> BackendRoot;
        SeedChunkRenderSettings settings;
        float ChunkSize = 1;
    };

    static bool IsStableRenderState(const SeedRenderState& state);

    SeedChunkCounters Counters() const override;
    void ApplyChanges(std::span<const SeedStableRenderChange> changes) override;

protected:
    enum class Upload {
        Rebuild,    // No gaps between the quads; all are posed anew when one has changed.
        AllSlots,   // A change writes one slot, and the whole chunk is sent.
        DirtySlots  // A change writes one slot, and no more is sent than has to be.
    };
    enum class EmptiedChunk {
        Dormant,  // It waits for its own key, as long as not too many do.
        Pooled    // Any key may have it.
    };
    struct Style {
        std::string_view chunkName, meshName;
        Upload upload;
        EmptiedChunk emptied;
    };
    struct Location {
        SeedChunk* Chunk;
        std::size_t SlotIndex;
        // The count of frames, when it was last upserted.
        std::uint32_t FrameToken = 0;
    };

    SeedChunkRendererBase(Setup setup, Style style);

    virtual bool CanRender(const SeedRenderState& state) const { return IsStableRenderState(state); }
    // Null when it isn't taken.
    Location* Upsert(const SeedRenderState& state);
    void Remove(std::int32_t runtimeId);
    void ResetFrameCounters() { counters_ = {}; }
    void UploadDirtyChunks();

    std::unordered_map<std::int32_t, Location> locationsByRuntimeId_;

private:
    const SeedChunkSpriteGeometry* GetOrCreateSpriteGeometry(std::int32_t spriteId);
    SeedChunkKey CreateChunkKey(const SeedRenderState& state, const SeedChunkSpriteGeometry& geometry) const;
    SeedChunk& GetOrCreateChunk(const SeedChunkKey& key, const SeedChunkSpriteGeometry& geometry);
    void Write(const Location& location, const SeedRenderState& state,
               const SeedChunkSpriteGeometry& geometry);
    void MarkChunkDirty(SeedChunk& chunk);
    void RebuildChunkMesh(SeedChunk& chunk);
    void ReleaseChunk(SeedChunk& chunk);
    void TrimDormantChunks();

    Setup setup_;
    Style style_;
    std::vector<std::optional<SeedChunkSpriteGeometry>> geometryBySpriteId_;
    std::map<SeedChunkKey, SeedChunk*> activeChunksByKey_, dormantChunksByKey_;
    std::vector<SeedChunk*> chunkPool_, dirtyChunks_;
    std::int32_t dormantSequence_ = 0;
    SeedChunkCounters counters_;
};

// It takes what fades too, and passes over an upsert that changes nothing to be seen.
class SeedDormantRebuildChunkRenderer final : public SeedChunkRendererBase {
public:
    explicit SeedDormantRebuildChunkRenderer(Setup setup);

private:
    bool CanRender(const SeedRenderState& state) const override;
};

class SeedDormantSlotChunkRenderer final : public SeedChunkRendererBase {
public:
    explicit SeedDormantSlotChunkRenderer(Setup setup);
};

// Only seeds that have landed.
class SeedStaticChunkRenderer final : public SeedChunkRendererBase {
public:
    explicit SeedStaticChunkRenderer(Setup setup);

private:
    bool CanRender(const SeedRenderState& state) const override;
};

// Only ripe fruits. It hears of no changes: a fruit stays while it is offered in every frame.
class SeedReadyFruitChunkRenderer final : public SeedChunkRendererBase {
public:
    explicit SeedReadyFruitChunkRenderer(Setup setup);

    // False when the backend has to draw it.
    bool TrySync(const SeedRenderState& state, std::uint32_t frameToken);
    void FinalizeFrame(std::uint32_t frameToken);

private:
    bool CanRender(const SeedRenderState& state) const override;

    std::vector<std::int32_t> staleRuntimeIds_;
};

}  // namespace game
