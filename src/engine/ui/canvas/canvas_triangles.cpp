// From the list of graphics to as few runs of triangles as their order allows.

#include "engine/scene/object.h"

#include "engine/render/point_mover.h"
#include "engine/ui/canvas/canvas_content.h"
#include "engine/ui/graphics/graphic.h"

namespace engine {
namespace {

// 16-bit indices reach this far.
constexpr std::uint32_t kMaxVertices = 65000;
// How many earlier runs a graphic may join when nothing of the later ones lies under it.
constexpr std::size_t kLookBack = 12;

// Boxes that merely share an edge do not touch: 0 to 10 and 10 to 20 have no pixel in common, so
// neighbours in a row do not part each other's runs.
bool Touch(const Rect& a, const Rect& b) {
    return a.x < b.XMax() && b.x < a.XMax() && a.y < b.YMax() && b.y < a.YMax();
}

// The smallest box that holds both. It may cover empty space between them, which can only prevent
// a later join, not allow a wrong one.
Rect Around(const Rect& a, const Rect& b) {
    return Rect::FromMinMax({std::fmin(a.x, b.x), std::fmin(a.y, b.y)},
                            {std::fmax(a.XMax(), b.XMax()), std::fmax(a.YMax(), b.YMax())});
}

}  // namespace

void CanvasContent::Draw(DrawSink& sink) {
    // With a new list to come, the old triangles hold for one more picture.
    if (areTrianglesMarked_ && !isStructureMarked_) BuildTriangles();
    // The vertices are in canvas units and the canvas's own place is added here, so moving it
    // leaves the triangles as they are.
    const Matrix4& toWorld = canvas_.Transform().LocalToWorld();
    for (const Run& run : runs_) {
        if (run.indexCount == 0) continue;
        DrawState state;
        state.texture = run.texture.Get();
        state.material = run.material ? run.material.Get() : &Material::ForInterface();
        state.clip = run.clip;
        sink.AddTriangles(state, {vertices_.data() + run.firstVertex, run.vertexCount},
                          {indices_.data() + run.firstIndex, run.indexCount}, &toWorld);
    }
}

// Works in two passes. The first only sorts the pieces into runs, since a late graphic may still
// join an early run; the second writes them out run by run, so that each run's vertices and
// indices lie in one block.
void CanvasContent::BuildTriangles() {
    areTrianglesMarked_ = false;
    runs_.clear();
    pieces_.clear();
    vertices_.clear();
    indices_.clear();
    for (std::size_t i = 0; i < elements_.size(); ++i) {
        const Element& element = elements_[i];
        const bool isShape = element.step != Clip::Step::Draw;
        // A shape is kept even when fully transparent or cut away: what it masks depends on its
        // step being drawn.
        if (element.tint.a <= 0 && !isShape) continue;
        if (element.cut >= 0 &&
            cuts_[static_cast<std::size_t>(element.cut)].area.Against(element.box) ==
                ClipArea::Overlap::None &&
            !isShape)
            continue;
        const auto runCount = static_cast<std::uint32_t>(element.graphic->mesh_.Runs().size());
        for (std::uint32_t run = 0; run < runCount; ++run)
            if (element.graphic->mesh_.Runs()[run].indexCount > 0) AddPiece(static_cast<int>(i), run);
    }
    for (Run& run : runs_) {
        run.firstVertex = static_cast<std::uint32_t>(vertices_.size());
        run.firstIndex = static_cast<std::uint32_t>(indices_.size());
        for (int piece = run.firstPiece; piece >= 0; piece = pieces_[static_cast<std::size_t>(piece)].next)
            EmitPiece(run, pieces_[static_cast<std::size_t>(piece)]);
        // Until here the count was an estimate made while joining. Cutting and split meshes change
        // it, so the real one is taken from what was written.
        run.vertexCount = static_cast<std::uint32_t>(vertices_.size()) - run.firstVertex;
        run.indexCount = static_cast<std::uint32_t>(indices_.size()) - run.firstIndex;
    }
}

void CanvasContent::AddPiece(int elementIndex, std::uint32_t meshRun) {
    const Element& element = elements_[static_cast<std::size_t>(elementIndex)];
    const GraphicMesh::Run& source = element.graphic->mesh_.Runs()[meshRun];
    // The whole mesh is counted even when only one of its runs is meant, so the estimate may be
    // too high for a split mesh.
    const auto size = element.graphic->mesh_.VertexCount();
    Clip clip;
    clip.maskLevel = element.maskLevel;
    clip.step = element.step;
    const int piece = static_cast<int>(pieces_.size());
    pieces_.push_back({elementIndex, meshRun, -1});

    // Looks from the latest run backwards for one with the same state. Joining an earlier run
    // draws the graphic before all later runs, which is allowed only while it touches none of
    // them. With picture, label, picture, the second picture joins the first unless it lies over
    // the label. Shapes skip the search and get a run of their own.
    for (std::size_t back = 0; back < kLookBack && back < runs_.size() && element.step == Clip::Step::Draw;
         ++back) {
        Run& run = runs_[runs_.size() - 1 - back];
        // A mask's shape parts what is drawn before and after it.
        if (run.clip.step != Clip::Step::Draw) break;
        if (run.clip == clip && run.texture == source.texture && run.material == source.material &&
            run.vertexCount + size <= kMaxVertices) {
            // Pieces of one run need not be neighbours in the list, so they are chained; adding at
            // the end keeps their drawing order.
            pieces_[static_cast<std::size_t>(run.lastPiece)].next = piece;
            run.lastPiece = piece;
            run.vertexCount += size;
            run.box = Around(run.box, element.box);
            return;
        }
        // Tested after the join: lying over the joined run itself does no harm, as the new piece
        // comes later within it.
        if (Touch(run.box, element.box)) break;
    }
    runs_.push_back({.texture = source.texture,
                     .material = source.material,
                     .clip = clip,
                     .box = element.box,
                     .firstPiece = piece,
                     .lastPiece = piece,
                     .vertexCount = size});
}

void CanvasContent::EmitPiece(Run& run, const Piece& piece) {
    const Element& element = elements_[static_cast<std::size_t>(piece.element)];
    const GraphicMesh& mesh = element.graphic->mesh_;
    const GraphicMesh::Run& source = mesh.Runs()[piece.meshRun];
    const Matrix4& toCanvas = nodes_[static_cast<std::size_t>(element.node)].toCanvas;
    const std::uint32_t* index = mesh.Indices().data() + source.firstIndex;

    const auto place = [&](const Vertex& vertex) {
        Vertex placed = vertex;
        placed.position = toCanvas.MultiplyPoint(vertex.position);
        placed.color = vertex.color * element.tint;
        return placed;
    };
    const ClipArea* area = element.cut >= 0 ? &cuts_[static_cast<std::size_t>(element.cut)].area : nullptr;
    // Only a graphic that is not wholly inside the area is cut triangle by triangle; the others
    // take the quicker way of copying below.
    if (area && area->Against(element.box) != ClipArea::Overlap::Whole) {
        for (std::uint32_t i = 0; i + 2 < source.indexCount; i += 3) {
            // Cutting can add vertices the estimate did not know of. What is left of the piece is
            // dropped before its indices outgrow 16 bits.
            if (vertices_.size() - run.firstVertex > kMaxVertices) return;
            const Vertex triangle[3] = {place(mesh.Vertices()[index[i]]),
                                        place(mesh.Vertices()[index[i + 1]]),
                                        place(mesh.Vertices()[index[i + 2]])};
            area->Cut(triangle, vertices_, indices_, run.firstVertex);
        }
        return;
    }
    // A label on several glyph pages has a run for each: take over only the vertices of this one.
    const bool isWhole = mesh.Runs().size() == 1;
    // The range of vertices to copy. For a split mesh it starts inside out, so that the first
    // index sets both ends.
    std::uint32_t least = isWhole ? 0 : UINT32_MAX, most = isWhole ? mesh.VertexCount() - 1 : 0;
    for (std::uint32_t i = 0; i < source.indexCount && !isWhole; ++i) {
        least = std::min(least, index[i]);
        most = std::max(most, index[i]);
    }
    // Indices count from the start of the run, not of the whole array, because Draw hands over
    // each run's vertices as a block of their own.
    const auto offset = static_cast<std::uint32_t>(vertices_.size()) - run.firstVertex;
    if (offset + (most - least) > kMaxVertices) return;
    const std::size_t first = vertices_.size();
    vertices_.insert(vertices_.end(), mesh.Vertices().begin() + least, mesh.Vertices().begin() + most + 1);
    const PointMover move(toCanvas);
    // White would leave the colours as they are, so the multiplication is spared.
    const bool isTinted = element.tint != Color::White();
    for (std::size_t i = first; i < vertices_.size(); ++i) {
        vertices_[i].position = move(vertices_[i].position);
        if (isTinted) vertices_[i].color = vertices_[i].color * element.tint;
    }
    const std::size_t firstIndex = indices_.size();
    indices_.resize(firstIndex + source.indexCount);
    // Moves each index from the mesh to the run: if the copied range starts at 8 and the run
    // already has 20 vertices, index 9 becomes 21.
    for (std::uint32_t i = 0; i < source.indexCount; ++i)
        indices_[firstIndex + i] = static_cast<std::uint16_t>(index[i] - least + offset);
}

}  // namespace engine
