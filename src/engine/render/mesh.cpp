/*
 * Keeps vertices and indices in memory, in one of two forms, until a device takes them. The simple
 * setters gather whole lists, which Pack weaves into a single stream; SetVertexLayout and
 * UploadVertices write streams directly. Switching form discards the vertices of the other one,
 * while the indices serve both. Version counters on layout, indices and streams tell what has
 * changed.
 */
#include "engine/render/mesh.h"

#include "engine/render/draw_list.h"

namespace engine {
namespace {

constexpr std::size_t SizeOf(const VertexAttribute& attribute) {
    // Color takes four bytes whatever count says. The other parts are floats, so a Uv0 of 2 takes
    // 8 bytes.
    return attribute.part == VertexPart::Color ? 4 : attribute.count * sizeof(float);
}

// The simple form shares its layout with sprites.
constexpr VertexAttribute kSimpleLayout[] = {
    {VertexPart::Position, 3}, {VertexPart::FloatColor, 4}, {VertexPart::Uv0, 4}, {VertexPart::Uv1, 2}};

}  // namespace

// The lists as last set, and packed as their woven copy. isPacked tells whether that copy still
// matches them.
struct Mesh::SimpleLists {
    std::vector<Vector3> positions;
    std::vector<Vector2> uvs;
    std::vector<Color> colors;
    std::vector<Vertex> packed;
    bool isPacked = false;
};

Mesh::Mesh(std::string name) {
    SetAssetName(std::move(name));
}
Mesh::~Mesh() = default;

// The simple setters come through here, as they are about to change a list and the packed copy
// goes stale. On the switch from the fast form the streams are cleared, so that Pack finds none
// and sets its own layout even if the vertex count happens to match.
Mesh::SimpleLists& Mesh::Simple() {
    if (!simple_) {
        simple_ = std::make_unique<SimpleLists>();
        streams_.clear();
        vertexCount_ = 0;
    }
    simple_->isPacked = false;
    return *simple_;
}

void Mesh::SetVertices(std::span<const Vector3> positions) {
    Simple().positions.assign(positions.begin(), positions.end());
    RecalculateBounds();
}
void Mesh::SetUvs(std::span<const Vector2> uvs) {
    Simple().uvs.assign(uvs.begin(), uvs.end());
}
void Mesh::SetColors(std::span<const Color32> colors) {
    auto& list = Simple().colors;
    list.resize(colors.size());
    std::transform(colors.begin(), colors.end(), list.begin(), ToColor);
}
void Mesh::SetColors(std::span<const Color> colors) {
    Simple().colors.assign(colors.begin(), colors.end());
}
void Mesh::SetTriangles(std::span<const std::uint32_t> indices) {
    // Called only to switch the form; the indices live outside the lists.
    Simple();
    SetIndices(indices);
}
void Mesh::SetTriangles(std::span<const std::uint16_t> indices) {
    Simple();
    SetIndices(indices);
}

void Mesh::Clear() {
    simple_.reset();
    streams_.clear();
    attributes_.clear();
    ++layoutVersion_;
    vertexCount_ = 0;
    SetIndices(std::span<const std::uint32_t>());
    bounds_ = {};
}

void Mesh::RecalculateBounds() {
    // In the fast form there are no lists to measure, so this empties the box, and bounds set by
    // hand are lost.
    if (!simple_ || simple_->positions.empty()) {
        bounds_ = {};
        return;
    }
    Vector3 min = simple_->positions.front(), max = min;
    for (const Vector3& p : simple_->positions) {
        min = {std::min(min.x, p.x), std::min(min.y, p.y), std::min(min.z, p.z)};
        max = {std::max(max.x, p.x), std::max(max.y, p.y), std::max(max.z, p.z)};
    }
    bounds_ = engine::Bounds::FromMinMax(min, max);
}

void Mesh::Pack() {
    if (!simple_ || simple_->isPacked) return;
    SimpleLists& lists = *simple_;
    const std::size_t count = lists.positions.size();
    const bool hasColors = lists.colors.size() == count, hasUvs = lists.uvs.size() == count;
    lists.packed.resize(count);
    for (std::size_t i = 0; i < count; ++i) {
        const Vector2 uv = hasUvs ? lists.uvs[i] : Vector2{};
        // Missing colours become white and missing uvs zero.
        lists.packed[i] = {
            lists.positions[i], hasColors ? lists.colors[i] : Color::White(), {uv.x, uv.y, 0, 1}, uv};
    }
    if (vertexCount_ != count || streams_.empty()) {
        // SetVertexLayout resets simple_, so the lists are parked in kept meanwhile. The reference
        // stays valid because only the pointer moves. When the count is unchanged, the layout and
        // its version are left alone.
        auto kept = std::move(simple_);
        SetVertexLayout(count, kSimpleLayout);
        simple_ = std::move(kept);
    }
    if (count) UploadVertices(0, std::as_bytes(std::span<const Vertex>(lists.packed)));
    lists.isPacked = true;
}

void Mesh::SetVertexLayout(std::size_t count, std::span<const VertexAttribute> attributes) {
    simple_.reset();
    attributes_.assign(attributes.begin(), attributes.end());
    std::size_t streams = 0;
    for (const VertexAttribute& attribute : attributes)
        streams = std::max<std::size_t>(streams, attribute.stream + 1u);
    if (streams > 4) ThrowOutOfRange("attributes", "A mesh has 1 to 4 streams.");
    streams_.assign(streams, {});
    // Strides add up per stream: the simple layout gives 12 + 16 + 16 + 8 = 52 bytes.
    for (const VertexAttribute& attribute : attributes)
        streams_[attribute.stream].stride += SizeOf(attribute);
    for (Stream& stream : streams_) stream.bytes.resize(stream.stride * count);
    vertexCount_ = count;
    ++layoutVersion_;
}

void Mesh::UploadVertices(int stream, std::span<const std::byte> bytes) {
    if (stream < 0 || static_cast<std::size_t>(stream) >= streams_.size())
        ThrowOutOfRange("stream", "'" + Name() + "' has no such stream.");
    Stream& target = streams_[static_cast<std::size_t>(stream)];
    if (bytes.size() > target.bytes.size())
        ThrowOutOfRange("bytes", "'" + Name() + "' has no room for so many vertices.");
    std::copy(bytes.begin(), bytes.end(), target.bytes.begin());
    // The new bytes are a stretch from the start. Once the device has caught up, it restarts with
    // this upload; until then it keeps the longest one. Uploads of 400 and then 100 bytes leave
    // 400, or the tail of the first would not be taken.
    target.changed =
        target.version == target.knownVersion ? bytes.size() : std::max(target.changed, bytes.size());
    ++target.version;
}

void Mesh::SetIndices(std::span<const std::uint32_t> indices) {
    indices_.assign(indices.begin(), indices.end());
    ++indexVersion_;
    // Widens the range to the whole list, so SetIndexRange has to come after SetIndices.
    SetIndexRange(0, indices.size());
}
void Mesh::SetIndices(std::span<const std::uint16_t> indices) {
    indices_.assign(indices.begin(), indices.end());
    ++indexVersion_;
    SetIndexRange(0, indices.size());
}
void Mesh::SetIndexRange(std::size_t first, std::size_t count) {
    // Clamped, not refused: of 12 indices, first 9 and count 6 leave 3, and first 20 leaves none.
    firstIndex_ = std::min(first, indices_.size());
    indexCount_ = std::min(count, indices_.size() - firstIndex_);
}

}  // namespace engine
