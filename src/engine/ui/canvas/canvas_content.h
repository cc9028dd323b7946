#pragma once

#include "engine/render/draw_list.h"
#include "engine/ui/canvas/canvas.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/canvas/clip_area.h"
#include "engine/ui/graphics/masks.h"
#include "engine/ui/pointer/hit_tester.h"

namespace engine {

class Graphic;

// What one canvas draws: a flat list of its graphics with their places, and the triangles made from it. Each
// part is made again only when something under the canvas changed; moving the canvas as a whole costs
// nothing.
class CanvasContent : public Drawable {
public:
    explicit CanvasContent(Canvas& canvas) : canvas_(canvas) {}
    ~CanvasContent() override;

    void MarkStructure() { isStructureMarked_ = true; }
    void Leave() { item_.Leave(); }
    // Brings list, places and meshes up to date. Runs no code of the game but the filling of meshes.
    void Update();
    // Without the meshes, which nobody needs to find what lies under a point.
    void UpdatePlaces();
    // Enters the canvas into the lists of its cameras.
    void UpdateItem();

    void Draw(DrawSink& sink) override;

    // Appends the graphics under a point, topmost first; with `only`, those that lie directly on that canvas.
    void CollectHits(Vector2 screenPoint, std::vector<PointerHit>& hits, const Canvas* only = nullptr);
    bool CanBeHit();
    // Mostly tells it at once, as for the bar over a unit.
    bool IsKnownToBeMissed() { return !isStructureMarked_ && !CanBeHit(); }

private:
    // A transform between the canvas and a graphic.
    struct Node {
        Transform* transform = nullptr;
        int parent = -1;
        // Its moves less those of the canvas.
        std::uint32_t moves = 0;
        Matrix4 toCanvas;
        bool isMoved = true;
        // Counts up with each new place.
        std::uint32_t places = 0;
        // On the object above it: what lies on that may be shifted.
        const Graphic* carrier = nullptr;
        Vector2 shift;
    };
    struct Fade {
        Ref<CanvasGroup> group;
        int parent;
        float alpha;
    };
    struct Cut {
        Ref<RectMask> mask;
        int node;
        int parent;
        std::array<Vector2, 4> corners;
        ClipArea area;
    };
    struct Shape {
        Ref<Graphic> graphic;
        int node;
        int parent;
    };
    // A canvas that draws in place here.
    struct Owner {
        Ref<Canvas> canvas;
        Ref<HitTester> tester;
    };
    struct Element {
        Graphic* graphic = nullptr;
        int node = -1, fade = 0, cut = -1, shape = -1, owner = -1;
        Clip::Step step = Clip::Step::Draw;
        std::uint8_t maskLevel = 0;
        // Of the mesh and the node for which the rest holds.
        std::uint32_t meshCount = 0, places = 0;
        Color tint;
        // Around its mesh, in the canvas's units.
        Rect box;
    };
    struct Run {
        Ref<Texture> texture;
        Ref<Material> material;
        Clip clip;
        Rect box;
        int firstPiece = -1, lastPiece = -1;
        std::uint32_t firstVertex = 0, vertexCount = 0, firstIndex = 0, indexCount = 0;
    };
    struct Piece {
        int element;
        std::uint32_t meshRun;
        int next;
    };
    struct Branch;

    void ListAll();
    void ListBelow(SceneObject& object, Branch branch);
    int NodeOf(Branch& branch);
    bool PlaceNodes();
    void UpdateFades();
    void UpdateCuts();
    void UpdateElements();
    void UpdateElement(Element& element);

    void BuildTriangles();
    void AddPiece(int element, std::uint32_t meshRun);
    void EmitPiece(Run& run, const Piece& piece);
    bool IsShapeHit(int shape, Vector2 point) const;

    Canvas& canvas_;
    DrawItem item_{*this};
    bool isStructureMarked_ = true;
    bool arePlacesMarked_ = true;
    bool areTrianglesMarked_ = true;
    bool areBoundsMarked_ = true;
    std::uint32_t seenCanvasMoves_ = 0;

    std::vector<Node> nodes_;
    std::vector<Fade> fades_;
    std::vector<Cut> cuts_;
    std::vector<Shape> shapes_;
    std::vector<Owner> owners_;
    std::vector<Element> elements_;

    std::vector<Run> runs_;
    std::vector<Piece> pieces_;
    std::vector<Vertex> vertices_;
    std::vector<std::uint16_t> indices_;
};

}  // namespace engine
