#pragma once

#include "engine/render/material.h"
#include "engine/render/sprite.h"
#include "seeds/seed_data.h"

#include <map>
#include <span>
#include <unordered_map>

namespace game {

class SeedChunk;

// Gives sprites the small numbers that the store keeps. 0 is none.
class SeedSpriteRegistry {
public:
    std::int32_t Register(Sprite* sprite);
    Sprite* GetSprite(std::int32_t spriteId) const;

private:
    std::vector<Ref<Sprite>> sprites_;
};

enum class SeedRenderBackendMode : std::int32_t {
    Legacy,  // Only seeds rest in chunks, four times as wide; ripe fruits are posed anew every frame.
    // In both of these, ripe fruits rest in chunks too. A chunk's quads are rewritten one by one.
    EventDrivenDormantChunk,
    EventDrivenSlotChunk
};

struct SeedChunkRenderSettings {
    Ref<Material> material;
    std::int32_t RenderLayer = 0;
    float SpriteLocalRotationZ = 0;
    std::int32_t SortingLayerId = 0;
    std::int32_t SortingOrder = 10;
};

// Keeps quads in chunks, one for each square of the field and each texture. A change touches one quad.
class SeedChunkRenderer {
public:
    static constexpr std::size_t MaxDormantChunkCount = 128;

    SeedChunkRenderer(const SeedSpriteRegistry& sprites, SceneObject& root, SeedChunkRenderSettings settings,
                      float chunkSize);

    void ApplyChanges(std::span<const SeedStableRenderChange> changes);
    // For what moves: these in place of all that it showed.
    void ReplaceAll(std::span<const SeedRenderState> states);

    std::int32_t ActiveChunkCount() const;
    std::int32_t ActiveInstanceCount() const { return static_cast<std::int32_t>(locations_.size()); }
    std::int32_t LastAppliedChangeCount() const { return lastAppliedChangeCount_; }

private:
    struct SeedChunkKey {
        std::int32_t CellX, CellY, TextureId;
        auto operator<=>(const SeedChunkKey&) const = default;
    };
    struct Location {
        SeedChunk* chunk;
        std::size_t slot;
    };

    // Null when the state has no sprite.
    SeedChunk* ChunkFor(const SeedRenderState& state);
    void Remove(std::int32_t runtimeId);
    void TrimDormantChunks();

    const SeedSpriteRegistry& sprites_;
    Ref<SceneObject> root_;
    SeedChunkRenderSettings settings_;
    float chunkSize_;
    std::map<SeedChunkKey, SeedChunk*> chunks_;  // Children of the root; empty ones lie dormant.
    std::unordered_map<std::int32_t, Location> locations_;
    std::int32_t lastAppliedChangeCount_ = 0;
};

// Draws the seed world: what rests from chunks that only hear of changes, the rest anew every frame.
class SeedRenderBackend {
public:
    SeedRenderBackend(const SeedSpriteRegistry& sprites, SceneObject& parent, SeedRenderBackendMode mode,
                      const SeedChunkRenderSettings& settings, float chunkSize);
    SeedRenderBackend(const SeedRenderBackend&) = delete;
    ~SeedRenderBackend();

    SeedRenderBackendMode Mode() const { return mode_; }
    const SeedChunkRenderer& StableChunks() const { return stable_; }
    void Render(std::span<const SeedRenderState> dynamicStates,
                std::span<const SeedStableRenderChange> stableChanges);

private:
    SeedRenderBackendMode mode_;
    Ref<SceneObject> root_;
    SeedChunkRenderer stable_, dynamic_;
};

}  // namespace game
