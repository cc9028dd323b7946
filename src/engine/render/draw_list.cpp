#include "engine/render/draw_list.h"

#include "engine/render/draw_system.h"
#include "engine/render/joined_draws.h"
#include "engine/render/point_mover.h"
#include "engine/scene/world.h"

namespace engine {
void DrawItem::Enter(const SceneObject& object, std::int32_t id) {
    object_ = &object;
    id_ = id;
    if (system_) return;
    system_ = &object.World().Module<DrawSystem>();
    index_ = static_cast<std::uint32_t>(system_->items_.size());
    system_->items_.push_back(this);
}

void DrawItem::Leave() {
    if (!system_) return;
    std::vector<DrawItem*>& items = system_->items_;
    items[index_] = items.back();
    items[index_]->index_ = index_;
    items.pop_back();
    system_ = nullptr;
}

void DrawSink::Restart(const Camera* camera) {
    camera_ = camera;
    step_ = Clip::Step::Draw;
    vertexCount_ = indexCount_ = 0;
    batches_.clear();
}

void DrawSink::Begin(const DrawState& state, std::size_t vertices, std::size_t indices) {
    if (step_ != Clip::Step::Draw && state.clip == Clip{}) {
        DrawState stepped = state;
        stepped.clip.step = step_;
        return Begin(stepped, vertices, indices);
    }
    if (vertexCount_ + vertices > vertices_.size()) vertices_.resize((vertexCount_ + vertices) * 2);
    if (indexCount_ + indices > indices_.size()) indices_.resize((indexCount_ + indices) * 2);
    if (batches_.empty() || batches_.back().mesh || !LooksEqual(batches_.back().state, state)) {
        Batch& batch = batches_.emplace_back();
        batch.state = state;
        batch.firstIndex = static_cast<std::uint32_t>(indexCount_);
    }
    batches_.back().indexCount += static_cast<std::uint32_t>(indices);
}

std::span<Vertex> DrawSink::AddQuads(const DrawState& state, std::size_t quads) {
    if (quads == 0) return {};
    Begin(state, quads * 4, quads * 6);
    std::uint32_t* index = indices_.data() + indexCount_;
    for (std::size_t i = 0; i < quads; ++i) {
        const auto first = static_cast<std::uint32_t>(vertexCount_ + i * 4);
        *index++ = first;
        *index++ = first + 1;
        *index++ = first + 2;
        *index++ = first;
        *index++ = first + 2;
        *index++ = first + 3;
    }
    const std::span<Vertex> room(vertices_.data() + vertexCount_, quads * 4);
    vertexCount_ += quads * 4;
    indexCount_ += quads * 6;
    return room;
}

void DrawSink::AddQuads(const DrawState& state, std::span<const Vertex> corners, const Matrix4* toWorld) {
    const std::span<Vertex> room = AddQuads(state, corners.size() / 4);
    std::copy_n(corners.begin(), room.size(), room.begin());
    if (!toWorld) return;
    const PointMover move(*toWorld);
    for (Vertex& vertex : room) vertex.position = move(vertex.position);
}

void DrawSink::AddTriangles(const DrawState& state, std::span<const Vertex> vertices,
                            std::span<const std::uint16_t> indices, const Matrix4* toWorld) {
    if (indices.empty()) return;
    Begin(state, vertices.size(), indices.size());
    const auto first = static_cast<std::uint32_t>(vertexCount_);
    for (const std::uint16_t index : indices) indices_[indexCount_++] = first + index;
    Vertex* to = vertices_.data() + vertexCount_;
    std::copy(vertices.begin(), vertices.end(), to);
    vertexCount_ += vertices.size();
    if (!toWorld) return;
    const PointMover move(*toWorld);
    for (std::size_t i = 0; i < vertices.size(); ++i) to[i].position = move(to[i].position);
}

void DrawSink::AddMesh(const DrawState& state, Mesh& mesh, const Matrix4& toWorld) {
    Batch& batch = batches_.emplace_back();
    batch.state = state;
    if (state.clip == Clip{}) batch.state.clip.step = step_;
    batch.mesh = &mesh;
    batch.toWorld = toWorld;
}

}  // namespace engine
