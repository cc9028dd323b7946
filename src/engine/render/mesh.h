#pragma once

#include "engine/base/color.h"
#include "engine/base/rect.h"
#include "engine/registry/asset.h"

#include <cstddef>
#include <memory>
#include <span>
#include <string>
#include <vector>

namespace engine {

enum class VertexPart : std::uint8_t {
    Position,
    Normal,
    // Four bytes, 0 to 255.
    Color,
    // Four floats, which may exceed 1.
    FloatColor,
    Uv0,
    Uv1
};

// One value of a vertex: where it lies within the bytes of its stream.
struct VertexAttribute {
    VertexPart part;
    // How many numbers: Position 3, Normal 3, colours 4, Uv0 2 or 4, Uv1 2.
    std::uint8_t count;
    std::uint8_t stream = 0;
};

// Triangles that code rewrites as often as it likes. Index order is draw order.
//
// The simple form takes whole lists. The fast form declares streams once and then uploads the first n
// vertices of one stream and an index range each frame; its bounds are set by hand.
class Mesh : public Asset {
public:
    explicit Mesh(std::string name = {});
    ~Mesh() override;

    const std::string& Name() const { return AssetName(); }
    void SetName(std::string name) { SetAssetName(std::move(name)); }

    // ---- simple form; lists of another length than the positions count as missing
    void SetVertices(std::span<const Vector3> positions);
    void SetUvs(std::span<const Vector2> uvs);
    void SetColors(std::span<const Color32> colors);
    void SetColors(std::span<const Color> colors);
    void SetTriangles(std::span<const std::uint32_t> indices);
    void SetTriangles(std::span<const std::uint16_t> indices);
    void Clear();
    void RecalculateBounds();

    // ---- fast form
    // Makes room for `count` vertices with this layout, attributes of one stream in order. Old contents are
    // lost.
    void SetVertexLayout(std::size_t count, std::span<const VertexAttribute> attributes);
    // Writes from the stream's first vertex on. Throws when it doesn't fit.
    void UploadVertices(int stream, std::span<const std::byte> bytes);
    template <class V>
    void UploadVertices(int stream, std::span<const V> vertices) {
        UploadVertices(stream, std::as_bytes(vertices));
    }
    void SetIndices(std::span<const std::uint32_t> indices);
    void SetIndices(std::span<const std::uint16_t> indices);
    // Only these indices are drawn from now on.
    void SetIndexRange(std::size_t first, std::size_t count);

    const engine::Bounds& Bounds() const { return bounds_; }
    void SetBounds(const engine::Bounds& bounds) { bounds_ = bounds; }

    std::size_t IndexCount() const { return indexCount_; }
    std::size_t FirstIndex() const { return firstIndex_; }

private:
    friend class MeshUpload;
    struct Stream {
        std::vector<std::byte> bytes;
        std::size_t stride = 0;
        // Counts uploads; `changed` bytes from the start are new since `knownVersion`, the last one that a
        // device took.
        std::uint32_t version = 0, knownVersion = 0;
        std::size_t changed = 0;
    };
    struct SimpleLists;
    SimpleLists& Simple();
    // Writes changed lists into the one stream of the simple form.
    void Pack();

    std::vector<VertexAttribute> attributes_;
    std::vector<Stream> streams_;
    std::vector<std::uint32_t> indices_;
    std::uint32_t layoutVersion_ = 0, indexVersion_ = 0;
    std::size_t vertexCount_ = 0, firstIndex_ = 0, indexCount_ = 0;
    engine::Bounds bounds_;
    std::unique_ptr<SimpleLists> simple_;
};

}  // namespace engine
