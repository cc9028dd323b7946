/*
 * Holds the quads of many seeds in one mesh, so that they can be drawn together. A caller takes a
 * slot, stores the state in Instances and writes the slot's vertices into a buffer on the CPU; an
 * upload then sends them to the mesh and enables the renderer. Resetting hides the chunk again but
 * keeps its buffers for the next use.
 */
#include "seeds/render/seed_chunk.h"

#include "engine/base/exact_math.h"
#include "engine/base/numbers.h"
#include "engine/render/texture.h"
#include "engine/scene/world.h"

#include <algorithm>

namespace game {
namespace {

// How far a quad may reach over the edge of its chunk's square.
constexpr float kChunkMargin = 2;
constexpr Vector2 kCorners[] = {{0, 0}, {0, 1}, {1, 1}, {1, 0}};
// Must follow the order of the members of ChunkVertex, which is uploaded as it stands.
constexpr VertexAttribute kLayout[] = {
    {VertexPart::Position, 3}, {VertexPart::Color, 4}, {VertexPart::Uv0, 2}, {VertexPart::Uv1, 2}};

// For cell (2, -1) and size 4 the centre is (10, -2) and the reach 2 + 2 = 4, so x runs from 6 to
// 14 and y from -6 to 2.
Bounds ResolveChunkBounds(const SeedChunkKey& key, float chunkSize) {
    const Vector2 center = (Vector2Int{key.CellX, key.CellY}.ToFloat() + Vector2{0.5f, 0.5f}) * chunkSize;
    const float reach = chunkSize / 2 + kChunkMargin;
    return {{center, 0}, {reach, reach, 0.5f}};
}

}  // namespace

void SeedChunkRenderSettings::ConfigureRenderer(Renderer& renderer) const {
    renderer.Object().SetLayer(RenderLayer);
    renderer.SetSharedMaterial(material);
    renderer.SetSortingLayer(SortingLayerId);
    renderer.SetSortingOrder(SortingOrder);
}

// The sprite needs at least four vertices and UVs, in order around the quad, as the index pattern
// 0 1 2, 0 2 3 joins them.
SeedChunkSpriteGeometry::SeedChunkSpriteGeometry(const Sprite& sprite) : texture(sprite.Texture()) {
    std::copy_n(sprite.Vertices().begin(), Vertices.size(), Vertices.begin());
    std::copy_n(sprite.Uvs().begin(), Uvs.size(), Uvs.begin());
}

SeedChunk::SeedChunk() {
    item_.isLit = true;
    InitializeBuffers(InitialSlotCapacity);
}

void SeedChunk::ConfigureChunk(const SeedChunkKey& key, float chunkSize, Texture* texture,
                               const SeedChunkRenderSettings& settings) {
    Key = key;
    texture_ = texture;
    spriteRotation_ = settings.DefaultSpriteLocalRotationZ;
    item_.bounds = ResolveChunkBounds(key, chunkSize);
    mesh_.SetBounds(item_.bounds);
    settings.ConfigureRenderer(*this);
    ResetChunk();
}

void SeedChunk::ResetChunk() {
    Instances.clear();
    FreeSlots.clear();
    IsDirty = false;
    dirtySlots_ = 0;
    SetEnabled(false);
}

// A new layout loses what the mesh held.
void SeedChunk::InitializeBuffers(std::size_t capacity) {
    vertexBuffer_.resize(capacity * VertexCountPerSlot);
    std::vector<std::uint32_t> triangles;
    triangles.reserve(capacity * IndexCountPerSlot);
    // Slot 1 starts at vertex 4 and gets the indices 4 5 6, 4 6 7. They never change, so adding a
    // quad only widens the index range.
    for (std::uint32_t first = 0; first < vertexBuffer_.size(); first += VertexCountPerSlot)
        for (const std::uint32_t corner : {0u, 1u, 2u, 0u, 2u, 3u}) triangles.push_back(first + corner);
    mesh_.SetVertexLayout(vertexBuffer_.size(), kLayout);
    mesh_.SetIndices(triangles);
    mesh_.SetIndexRange(0, 0);
    // The buffer on the CPU keeps its old vertices through the resize, so one full upload restores
    // the mesh.
    requiresFullVertexUpload_ = true;
}

std::size_t SeedChunk::AcquireSlot() {
    if (!FreeSlots.empty()) {
        const std::size_t slot = FreeSlots.back();
        FreeSlots.pop_back();
        return slot;
    }
    // Growing before the new entry keeps the slots within the buffer: with 8 of 8 taken, capacity
    // becomes 16 and the answer is slot 8.
    if (Instances.size() == Capacity()) InitializeBuffers(2 * Capacity());
    Instances.emplace_back();
    return Instances.size() - 1;
}

void SeedChunk::WriteSlotVertices(std::size_t slot, const SeedChunkSpriteGeometry& geometry) {
    const SeedRenderState& state = Instances[slot];
    const float angle = (state.Rotation + spriteRotation_) * kDegreesToRadians;
    // The sprite's own axes after the turn. At 90 degrees across is (0, 1) and up is (-1, 0), so
    // the corner (1, 0) lands at (0, 1) from the position.
    const Vector2 across{exact::Cos(angle), exact::Sin(angle)}, up{-across.y, across.x};
    const Color32 color{255, 255, 255, static_cast<std::uint8_t>(Clamp01(state.Alpha) * 255 + 0.5f)};
    for (std::size_t i = 0; i < VertexCountPerSlot; ++i) {
        const Vector2 corner = geometry.Vertices[i] * state.Scale;
        vertexBuffer_[slot * VertexCountPerSlot + i] = {
            Vector3(state.Position + across * corner.x + up * corner.y, 0), color, geometry.Uvs[i],
            kCorners[i]};
    }
    // A count, not an index: writing slot 5 makes it at least 6.
    dirtySlots_ = std::max(dirtySlots_, slot + 1);
}

void SeedChunk::ClearSlotVertices(std::size_t slot) {
    std::ranges::fill(std::span(vertexBuffer_).subspan(slot * VertexCountPerSlot, VertexCountPerSlot),
                      ChunkVertex{});
    dirtySlots_ = std::max(dirtySlots_, slot + 1);
}

std::size_t SeedChunk::UploadAllSlots() {
    requiresFullVertexUpload_ = true;
    return UploadDirtySlots();
}

std::size_t SeedChunk::UploadDirtySlots() {
    // With 10 slots of which only slot 3 has changed, 4 slots or 16 vertices are sent, while the
    // index range still covers all 10, or 60 indices.
    const std::size_t slots = requiresFullVertexUpload_ ? Instances.size() : dirtySlots_;
    const auto changed = std::span<const ChunkVertex>(vertexBuffer_).first(slots * VertexCountPerSlot);
    mesh_.UploadVertices(0, changed);
    mesh_.SetIndexRange(0, Instances.size() * IndexCountPerSlot);
    dirtySlots_ = 0;
    requiresFullVertexUpload_ = IsDirty = false;
    SetEnabled(true);
    return changed.size();
}

void SeedChunk::Draw(DrawSink& sink) {
    if (mesh_.IndexCount() > 0) sink.AddMesh(StateFor(texture_.Get()), mesh_, Matrix4());
}

}  // namespace game
