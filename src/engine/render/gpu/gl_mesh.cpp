/*
 * Keeps a vertex array, an index buffer and up to four vertex buffers on the device for a mesh,
 * found by its instance id, and draws from them. Draw looks up the copy and lets Update compare
 * versions first: a new layout rebuilds the copy, while changed vertices or indices are just sent
 * again. MeshUpload is the view of the mesh that Update reads. Sweep frees the copies of meshes
 * that are gone.
 */
#include "engine/render/gpu/gl_mesh.h"

namespace engine {
namespace {

struct PartPlace {
    // −1: no shader reads it.
    int place;
    GLenum type;
    GLboolean isNormalized;
    std::size_t size;
};
// The places match the locations in the vertex shader of gl_program.cpp. The size counts even for
// a part with place −1, because the parts after it in the stream start behind it.
PartPlace PlaceOf(const VertexAttribute& attribute) {
    const std::size_t floats = attribute.count * sizeof(float);
    switch (attribute.part) {
        case VertexPart::Position: return {0, GL_FLOAT, GL_FALSE, floats};
        case VertexPart::Normal: return {-1, GL_FLOAT, GL_FALSE, floats};
        case VertexPart::Color: return {1, GL_UNSIGNED_BYTE, GL_TRUE, 4};
        case VertexPart::FloatColor: return {1, GL_FLOAT, GL_FALSE, floats};
        case VertexPart::Uv0: return {2, GL_FLOAT, GL_FALSE, floats};
        case VertexPart::Uv1: return {3, GL_FLOAT, GL_FALSE, floats};
    }
    return {-1, GL_FLOAT, GL_FALSE, 0};
}

}  // namespace

// What a device may read of a mesh.
class MeshUpload {
public:
    // Pack comes first, so that versions, streams and indices are read as it leaves them.
    explicit MeshUpload(Mesh& mesh) : mesh_(mesh) { mesh.Pack(); }

    std::uint32_t LayoutVersion() const { return mesh_.layoutVersion_; }
    std::uint32_t IndexVersion() const { return mesh_.indexVersion_; }
    std::span<const std::uint32_t> Indices() const { return mesh_.indices_; }
    std::size_t StreamCount() const { return mesh_.streams_.size(); }
    std::span<const VertexAttribute> Attributes() const { return mesh_.attributes_; }
    std::size_t Stride(std::size_t stream) const { return mesh_.streams_[stream].stride; }
    std::size_t Capacity(std::size_t stream) const { return mesh_.streams_[stream].bytes.size(); }

    // The bytes to send to somebody who has seen `version`, which is then the newest.
    std::span<const std::byte> TakeChanges(std::size_t stream, std::uint32_t& version) {
        Mesh::Stream& source = mesh_.streams_[stream];
        if (version == source.version) return {};
        // The changed count bridges just one step, from knownVersion to now. With known version 3
        // and newest 4, a reader that saw 3 gets the first `changed` bytes, and one that saw 2
        // gets the whole stream.
        const std::size_t count = version == source.knownVersion ? source.changed : source.bytes.size();
        version = source.knownVersion = source.version;
        return std::span<const std::byte>(source.bytes).first(count);
    }

private:
    Mesh& mesh_;
};

GlMeshes::~GlMeshes() {
    for (auto& [id, copy] : copies_) Free(copy);
}

// GL ignores the name 0, so unused places among the four streams do no harm. The reset makes array
// 0 again, which Update takes as not built.
void GlMeshes::Free(Copy& copy) {
    glDeleteVertexArrays(1, &copy.array);
    glDeleteBuffers(1, &copy.indices);
    glDeleteBuffers(static_cast<GLsizei>(copy.streams.size()), copy.streams.data());
    copy = {};
}

void GlMeshes::Draw(Mesh& mesh) {
    Copy& copy = copies_[mesh.InstanceId()];
    Update(copy, mesh);
    if (copy.isEmpty) return;
    glBindVertexArray(copy.array);
    // The offset is in bytes: first index 6 becomes 24.
    glDrawElements(GL_TRIANGLES, static_cast<GLsizei>(mesh.IndexCount()), GL_UNSIGNED_INT,
                   reinterpret_cast<const void*>(mesh.FirstIndex() * sizeof(std::uint32_t)));
}

void GlMeshes::Update(Copy& copy, Mesh& mesh) {
    MeshUpload source(mesh);
    // An empty mesh keeps array 0 and is looked at again on each draw, so it gets its buffers once
    // it has vertices.
    if (copy.array == 0 || copy.layoutVersion != source.LayoutVersion()) {
        Free(copy);
        copy.life = mesh.GetLife();
        copy.layoutVersion = source.LayoutVersion();
        copy.isEmpty = source.StreamCount() == 0 || source.Capacity(0) == 0;
        if (copy.isEmpty) return;
        glGenVertexArrays(1, &copy.array);
        glBindVertexArray(copy.array);
        glGenBuffers(1, &copy.indices);
        // The vertex array records this binding, so it must be bound before.
        glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, copy.indices);
        std::array<std::size_t, 4> offsets{};
        for (std::size_t i = 0; i < source.StreamCount(); ++i) {
            glGenBuffers(1, &copy.streams[i]);
            glBindBuffer(GL_ARRAY_BUFFER, copy.streams[i]);
            // Room without contents; the loop further down fills it. glBufferSubData can't enlarge
            // a buffer, so a stream that grows needs a new layout version.
            glBufferData(GL_ARRAY_BUFFER, static_cast<GLsizeiptr>(source.Capacity(i)), nullptr,
                         GL_DYNAMIC_DRAW);
        }
        // Offsets add up per stream: a position of three floats at 0, a normal at 12, byte colours
        // at 24.
        for (const VertexAttribute& attribute : source.Attributes()) {
            const PartPlace part = PlaceOf(attribute);
            std::size_t& offset = offsets[attribute.stream];
            if (part.place >= 0) {
                glBindBuffer(GL_ARRAY_BUFFER, copy.streams[attribute.stream]);
                glEnableVertexAttribArray(static_cast<GLuint>(part.place));
                glVertexAttribPointer(static_cast<GLuint>(part.place), attribute.count, part.type,
                                      part.isNormalized,
                                      static_cast<GLsizei>(source.Stride(attribute.stream)),
                                      reinterpret_cast<const void*>(offset));
            }
            offset += part.size;
        }
    }
    if (copy.isEmpty) return;
    for (std::size_t i = 0; i < source.StreamCount(); ++i) {
        const std::span<const std::byte> bytes = source.TakeChanges(i, copy.versions[i]);
        if (bytes.empty()) continue;
        glBindBuffer(GL_ARRAY_BUFFER, copy.streams[i]);
        glBufferSubData(GL_ARRAY_BUFFER, 0, static_cast<GLsizeiptr>(bytes.size()), bytes.data());
    }
    if (copy.indexVersion != source.IndexVersion()) {
        copy.indexVersion = source.IndexVersion();
        // The index buffer belongs to the vertex array.
        glBindVertexArray(copy.array);
        glBufferData(GL_ELEMENT_ARRAY_BUFFER, static_cast<GLsizeiptr>(source.Indices().size_bytes()),
                     source.Indices().data(), GL_DYNAMIC_DRAW);
    }
}

void GlMeshes::Sweep() {
    for (auto at = copies_.begin(); at != copies_.end();) {
        if (at->second.life.IsAlive()) {
            ++at;
            continue;
        }
        Free(at->second);
        at = copies_.erase(at);
    }
}

}  // namespace engine
