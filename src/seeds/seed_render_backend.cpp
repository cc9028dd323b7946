/*
 * Draws seeds and fruits as batched quads, grouped by field square and texture into renderer
 * objects below one root. Render hands the queued changes to the stable chunks, where a location
 * table finds the quad to rewrite, and gives the moving states to the dynamic chunks, which are
 * refilled on each call. Sprite ids lead through the registry to texture and corners. The registry
 * is held by reference and must outlive the renderers.
 */
#include "seeds/seed_render_backend.h"

#include "engine/base/numbers.h"
#include "engine/render/renderer.h"
#include "engine/render/texture.h"
#include "engine/scene/world.h"

#include <algorithm>

namespace game {
namespace {

constexpr float kStaticSeedChunkSizeMultiplier = 4;
// How far a quad may reach over the edge of its chunk's square.
constexpr float kChunkMargin = 2;

}  // namespace

// The quads of one square and one texture, without gaps, in the world's coordinates.
class SeedChunk : public Renderer {
public:
    Ref<Texture> texture;
    engine::Bounds bounds;
    float spriteRotation = 0;

    SeedChunk() { item_.isLit = true; }

    bool IsEmpty() const { return runtimeIds_.empty(); }
    void Clear() {
        runtimeIds_.clear();
        vertices_.clear();
    }
    // Needs a sprite of four vertices and uvs, paired with kShares by index. Scale comes before
    // rotation, so a stretch follows the sprite's own axes: at 90 degrees across is (0, 1), and a
    // corner at (1, 0) scaled by 2 lands 2 above the position.
    std::size_t Append(const SeedRenderState& state, const Sprite& sprite) {
        constexpr Vector2 kShares[] = {{0, 0}, {0, 1}, {1, 1}, {1, 0}};
        const float angle = (state.Rotation + spriteRotation) * kDegreesToRadians;
        const Vector2 across{std::cos(angle), std::sin(angle)}, up{-across.y, across.x};
        for (std::size_t i = 0; i < 4; ++i) {
            const Vector2 corner = sprite.Vertices()[i] * state.Scale, uv = sprite.Uvs()[i];
            vertices_.push_back({Vector3(state.Position + across * corner.x + up * corner.y, 0),
                                 engine::Color::White().WithAlpha(state.Alpha),
                                 {uv.x, uv.y},
                                 kShares[i]});
        }
        runtimeIds_.push_back(state.RuntimeId);
        return runtimeIds_.size() - 1;
    }
    // The last quad takes its place. Gives that one's runtime id.
    std::int32_t Erase(std::size_t slot) {
        // With ids 7, 8, 9, erasing slot 0 leaves 9, 8, copies vertices 8 to 11 over 0 to 3 and
        // returns 9. Erasing the last slot returns the erased id itself.
        const std::int32_t moved = runtimeIds_[slot] = runtimeIds_.back();
        runtimeIds_.pop_back();
        for (std::size_t i = 0; i < 4; ++i) vertices_[4 * slot + i] = vertices_[4 * runtimeIds_.size() + i];
        vertices_.resize(4 * runtimeIds_.size());
        return moved;
    }
    void ShowIfUsed() {
        item_.bounds = bounds;
        SetEnabled(!IsEmpty());
    }

    engine::Bounds Bounds() const override { return bounds; }
    void Draw(DrawSink& sink) override {
        if (!IsEmpty())
            std::ranges::copy(vertices_, sink.AddQuads(StateFor(texture.Get()), runtimeIds_.size()).begin());
    }

private:
    std::vector<std::int32_t> runtimeIds_;
    std::vector<Vertex> vertices_;
};

// The id is the index plus one: the first sprite gets 1, and gets 1 again when registered twice.
// Entries aren't removed, which keeps the ids in stored states valid.
std::int32_t SeedSpriteRegistry::Register(Sprite* sprite) {
    if (!sprite) return 0;
    const auto index = std::ranges::find(sprites_, sprite, &Ref<Sprite>::Get) - sprites_.begin();
    if (index == std::ssize(sprites_)) sprites_.emplace_back(sprite);
    return static_cast<std::int32_t>(index) + 1;
}

Sprite* SeedSpriteRegistry::GetSprite(std::int32_t spriteId) const {
    return spriteId > 0 && spriteId <= std::ssize(sprites_)
               ? sprites_[static_cast<std::size_t>(spriteId) - 1].Get()
               : nullptr;
}

// A chunk size below 1 is raised to 1, as ChunkFor divides by it.
SeedChunkRenderer::SeedChunkRenderer(const SeedSpriteRegistry& sprites, SceneObject& root,
                                     SeedChunkRenderSettings settings, float chunkSize)
    : sprites_(sprites), root_(root), settings_(std::move(settings)), chunkSize_(std::max(1.0f, chunkSize)) {}

SeedChunk* SeedChunkRenderer::ChunkFor(const SeedRenderState& state) {
    const Sprite* sprite = sprites_.GetSprite(state.SpriteId);
    if (!sprite || !sprite->Texture()) return nullptr;
    // Floor, not truncation, keeps the squares equally wide across zero: with a chunk size of 4, x
    // = -0.5 falls in cell -1, centered at -2.
    const SeedChunkKey key{FloorToInt(state.Position.x / chunkSize_),
                           FloorToInt(state.Position.y / chunkSize_), sprite->Texture()->InstanceId()};
    SeedChunk*& chunk = chunks_[key];
    if (chunk) return chunk;
    SceneObject& object = root_->AddChild("SeedChunk");
    object.SetLayer(settings_.RenderLayer);
    chunk = &object.Add<SeedChunk>();
    const Vector2 center = (Vector2Int{key.CellX, key.CellY}.ToFloat() + Vector2{0.5f, 0.5f}) * chunkSize_;
    const float reach = chunkSize_ / 2 + kChunkMargin;
    chunk->texture = sprite->Texture();
    chunk->bounds = {{center, 0}, {reach, reach, 0.5f}};
    chunk->spriteRotation = settings_.SpriteLocalRotationZ;
    chunk->SetSharedMaterial(settings_.material);
    chunk->SetSortingLayer(settings_.SortingLayerId);
    chunk->SetSortingOrder(settings_.SortingOrder);
    return chunk;
}

void SeedChunkRenderer::Remove(std::int32_t runtimeId) {
    const auto placed = locations_.find(runtimeId);
    if (placed == locations_.end()) return;
    const auto [chunk, slot] = placed->second;
    // The id being removed must still be in the table here: when its quad is the last one, Erase
    // returns that same id, and at would throw if it were gone.
    locations_.at(chunk->Erase(slot)).slot = slot;
    locations_.erase(placed);
}

void SeedChunkRenderer::ApplyChanges(std::span<const SeedStableRenderChange> changes) {
    lastAppliedChangeCount_ = static_cast<std::int32_t>(changes.size());
    if (changes.empty() || !root_) return;
    for (const auto& [state, isRemoval] : changes) {
        // An update is a removal and a new quad, so a state that changed its square or texture
        // leaves the old chunk, and a repeated id doesn't get two quads.
        Remove(state.RuntimeId);
        if (SeedChunk* chunk = isRemoval ? nullptr : ChunkFor(state))
            locations_[state.RuntimeId] = {chunk, chunk->Append(state, *sprites_.GetSprite(state.SpriteId))};
    }
    TrimDormantChunks();
}

void SeedChunkRenderer::ReplaceAll(std::span<const SeedRenderState> states) {
    if (!root_) return;
    // Emptied chunks keep their objects for the states that follow. This path leaves locations_
    // untouched, so one renderer must not mix it with ApplyChanges.
    for (const auto& [key, chunk] : chunks_) chunk->Clear();
    for (const SeedRenderState& state : states)
        if (SeedChunk* chunk = ChunkFor(state)) chunk->Append(state, *sprites_.GetSprite(state.SpriteId));
    TrimDormantChunks();
}

// Goes in key order: the first 128 empty chunks are hidden and kept for reuse, the 129th and later
// are destroyed. Their entries leave the map in the same pass, so no pointer to them remains
// there.
void SeedChunkRenderer::TrimDormantChunks() {
    std::size_t dormant = 0;
    std::erase_if(chunks_, [&](const auto& entry) {
        SeedChunk& chunk = *entry.second;
        chunk.ShowIfUsed();
        if (!chunk.IsEmpty() || ++dormant <= MaxDormantChunkCount) return false;
        chunk.World().Destroy(chunk.Object());
        return true;
    });
}

std::int32_t SeedChunkRenderer::ActiveChunkCount() const {
    return static_cast<std::int32_t>(
        std::ranges::count_if(chunks_, [](const auto& entry) { return !entry.second->IsEmpty(); }));
}

// The mode sets the width of the stable chunks: with a chunkSize of 5 they are 20 wide in Legacy
// and 5 otherwise, while the dynamic ones are 20 in either case. The root is declared before the
// renderers and so is ready when they take it.
SeedRenderBackend::SeedRenderBackend(const SeedSpriteRegistry& sprites, SceneObject& parent,
                                     SeedRenderBackendMode mode, const SeedChunkRenderSettings& settings,
                                     float chunkSize)
    : mode_(mode),
      root_(parent.AddChild("SeedRuntimeRenderBackend")),
      stable_(sprites, *root_, settings,
              mode == SeedRenderBackendMode::Legacy ? kStaticSeedChunkSizeMultiplier * chunkSize : chunkSize),
      dynamic_(sprites, *root_, settings, kStaticSeedChunkSizeMultiplier * chunkSize) {}

SeedRenderBackend::~SeedRenderBackend() {
    if (root_) root_->World().Destroy(*root_);
}

void SeedRenderBackend::Render(std::span<const SeedRenderState> dynamicStates,
                               std::span<const SeedStableRenderChange> stableChanges) {
    stable_.ApplyChanges(stableChanges);
    dynamic_.ReplaceAll(dynamicStates);
}

}  // namespace game
