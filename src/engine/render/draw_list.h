#pragma once

#include "engine/base/matrix.h"
#include "engine/base/rect.h"
#include "engine/render/material.h"

#include <cstdint>
#include <span>
#include <vector>

namespace engine {

class Camera;
class DrawShift;
class DrawSink;
class DrawSystem;
class Mesh;
class SceneObject;
class SortingGroup;
class World;

// The one kind of vertex that sprites, canvases, lines and particles share.
struct Vertex {
    Vector3 position;
    Color color;
    // x, y: place in the texture. z, w are the shader's: the text shader reads the glyph's scale from w.
    Vector4 uv0;
    // Corner of the quad, 0 to 1.
    Vector2 uv1;
};

// What may be seen of a run of triangles.
struct Clip {
    // World x and y for cameras, pixels for overlay canvases.
    Rect rect;
    bool hasRect = false;
    // Only where so many mask shapes lie over each other.
    std::uint8_t maskLevel = 0;
    enum class Step : std::uint8_t {
        Draw,
        // These triangles are a mask's shape: where their picture is visible, the level goes from maskLevel
        // to the next, or back. They colour nothing.
        BeginMask,
        EndMask,
        // Colours nothing, and hides what is drawn with DrawBehind and lies farther away, which means at a
        // greater z.
        Cover,
        DrawBehind,
    };
    Step step = Step::Draw;

    bool operator==(const Clip&) const = default;
};

// Neighbours in draw order with equal values are drawn in one call.
struct DrawState {
    // Read as "_MainTex" unless the properties hold one. None: the material's own, then white.
    Texture* texture = nullptr;
    // None: the sprite material.
    const Material* material = nullptr;
    const PropertySet* properties = nullptr;
    // Looked at before `properties`.
    const PropertySet* materialProperties = nullptr;
    Clip clip;
};

// Something that cameras can draw: it owns a DrawItem and enters it while it is to be seen.
class Drawable {
public:
    virtual ~Drawable() = default;
    // Once a frame, before any camera draws: the place to bring the item's bounds up to date.
    virtual void PrepareDraw() {}
    // Puts its triangles into the picture, in their order. Called for each camera that sees it.
    virtual void Draw(DrawSink& sink) = 0;
};

enum class DrawTarget : std::uint8_t {
    // All cameras whose layer mask holds the object's layer.
    Cameras,
    // `DrawItem::camera` alone.
    OneCamera,
    // Over all cameras; world x and y are pixels of the picture.
    Overlay,
};

// One entry of the cameras' lists. Order: sorting layer, then order, then depth (farther first), then id.
// Whatever lies below an object with a SortingGroup is sorted within that group's block.
class DrawItem {
public:
    explicit DrawItem(Drawable& owner) : owner_(owner) {}
    DrawItem(const DrawItem&) = delete;
    DrawItem& operator=(const DrawItem&) = delete;
    ~DrawItem() { Leave(); }

    std::int32_t sortingLayer = 0;
    std::int32_t order = 0;
    // World box: outside a camera's view it isn't drawn. The centre's z is the depth.
    Bounds bounds;
    bool isAlwaysVisible = false;
    // Lights of the scene colour it, up to the sorting layer "FG".
    bool isLit = false;
    // Moved with its object by a DrawShift; off for what has its own place in the world.
    bool isCarried = true;
    DrawTarget target = DrawTarget::Cameras;
    Ref<Camera> camera;

    // `object` gives the layer and the sorting group, `id` breaks ties. Twice is harmless.
    void Enter(const SceneObject& object, std::int32_t id);
    void Leave();

private:
    friend class DrawSystem;
    Drawable& owner_;
    DrawSystem* system_ = nullptr;
    const SceneObject* object_ = nullptr;
    std::int32_t id_ = 0;
    std::uint32_t index_ = 0;
    // The nearest live ones at or above the object, as of these counts of moves and of changed holders.
    SortingGroup* group_ = nullptr;
    const DrawShift* shift_ = nullptr;
    std::uint32_t seenMoves_ = 0, seenHolders_ = 0;
};

// Takes triangles in draw order, copies them into the shared stream and joins neighbours of equal state.
class DrawSink {
public:
    // Null while overlay canvases are drawn.
    const Camera* ViewedBy() const { return camera_; }

    // Quads of four corners each: bottom left, top left, top right, bottom right.
    void AddQuads(const DrawState& state, std::span<const Vertex> corners, const Matrix4* toWorld = nullptr);
    // Indices count from the first of these vertices.
    void AddTriangles(const DrawState& state, std::span<const Vertex> vertices,
                      std::span<const std::uint16_t> indices, const Matrix4* toWorld = nullptr);
    // Room for `quads` × 4 corners that the caller fills at once, in world space: the fastest way.
    std::span<Vertex> AddQuads(const DrawState& state, std::size_t quads);
    // Drawn from its own buffers.
    void AddMesh(const DrawState& state, Mesh& mesh, const Matrix4& toWorld);

    // One run of triangles that is drawn in one call.
    struct Batch {
        DrawState state;
        std::uint32_t firstIndex = 0, indexCount = 0;
        Mesh* mesh = nullptr;
        Matrix4 toWorld;
    };
    std::span<const Vertex> Vertices() const { return {vertices_.data(), vertexCount_}; }
    std::span<const std::uint32_t> Indices() const { return {indices_.data(), indexCount_}; }
    std::span<const Batch> Batches() const { return batches_; }
    // For all that is added from now on without a clip of its own.
    void SetStep(Clip::Step step) { step_ = step; }
    // For the next camera; keeps its memory. Null: an overlay.
    void Restart(const Camera* camera);
    // What was added since there were `first` of them.
    std::span<Vertex> VerticesFrom(std::size_t first) {
        return {vertices_.data() + first, vertexCount_ - first};
    }
    std::span<Batch> BatchesFrom(std::size_t first) { return std::span(batches_).subspan(first); }

private:
    // Makes a new batch unless the last one has an equal state, and room behind what there is.
    void Begin(const DrawState& state, std::size_t vertices, std::size_t indices);

    const Camera* camera_ = nullptr;
    Clip::Step step_ = Clip::Step::Draw;
    // Longer than what they hold: they only grow.
    std::vector<Vertex> vertices_;
    std::vector<std::uint32_t> indices_;
    std::size_t vertexCount_ = 0, indexCount_ = 0;
    std::vector<Batch> batches_;
};

}  // namespace engine
