#pragma once

#include "engine/render/material.h"
#include "engine/render/mesh.h"
#include "engine/render/renderer.h"
#include "engine/render/sprite.h"
#include "seeds/seed_data.h"

#include <array>

namespace game {

// How every seed and fruit is drawn, whatever its picture.
struct SeedChunkRenderSettings {
    Ref<Material> material;
    std::int32_t RenderLayer = 0;
    float DefaultSpriteLocalRotationZ = 0;
    std::int32_t SortingLayerId = 0;
    std::int32_t SortingOrder = 10;

    void ConfigureRenderer(Renderer& renderer) const;
};

// A square of the field and a texture.
struct SeedChunkKey {
    std::int32_t CellX = 0, CellY = 0, TextureId = 0;

    auto operator<=>(const SeedChunkKey&) const = default;
};

// The quad of one sprite, around its pivot.
struct SeedChunkSpriteGeometry {
    explicit SeedChunkSpriteGeometry(const Sprite& sprite);

    std::array<Vector2, 4> Vertices, Uvs;
    Ref<Texture> texture;
};

// The quads of one key in one mesh, in the world's coordinates. Each has a slot; a free slot's quad has no
// area. Nothing that is written is seen before it is uploaded.
class SeedChunk : public Renderer {
public:
    static constexpr std::size_t InitialSlotCapacity = 8, VertexCountPerSlot = 4, IndexCountPerSlot = 6;

    SeedChunk();
    void SetMeshName(std::string_view name) { mesh_.SetName(std::string(name)); }

    SeedChunkKey Key;
    // By slot; a free one has the runtime id 0.
    std::vector<SeedRenderState> Instances;
    std::vector<std::size_t> FreeSlots;
    bool IsDirty = false;
    // When it was emptied, counted by its renderer.
    std::int32_t DormantSequence = 0;

    void ConfigureChunk(const SeedChunkKey& key, float chunkSize, Texture* texture,
                        const SeedChunkRenderSettings& settings);
    // Empty and unseen. It keeps its capacity.
    void ResetChunk();

    std::size_t ActiveInstanceCount() const { return Instances.size() - FreeSlots.size(); }
    std::size_t Capacity() const { return vertexBuffer_.size() / VertexCountPerSlot; }
    // The one that was freed last, or else a new one, for which the capacity may double.
    std::size_t AcquireSlot();
    void WriteSlotVertices(std::size_t slot, const SeedChunkSpriteGeometry& geometry);
    void ClearSlotVertices(std::size_t slot);
    // Both answer how many vertices they have sent. A mesh is written from its start, so the second one
    // sends all up to the last slot that has changed.
    std::size_t UploadAllSlots();
    std::size_t UploadDirtySlots();

    engine::Bounds Bounds() const override { return item_.bounds; }
    void Draw(DrawSink& sink) override;

private:
    struct ChunkVertex {
        Vector3 position;
        Color32 color;
        Vector2 uv, corner;
    };

    void InitializeBuffers(std::size_t capacity);

    Mesh mesh_;
    Ref<Texture> texture_;
    float spriteRotation_ = 0;
    std::vector<ChunkVertex> vertexBuffer_;
    // Counted from the first.
    std::size_t dirtySlots_ = 0;
    bool requiresFullVertexUpload_ = false;
};

}  // namespace game
