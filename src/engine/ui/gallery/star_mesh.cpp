// A shape made by code, for the gallery.

#include "engine/base/numbers.h"
#include "engine/registry/register.h"
#include "engine/render/mesh_renderer.h"

namespace engine {

// Gives the mesh renderer on its object a star with soft colours.
class StarMesh : public Component {
public:
    std::int32_t points = 5;
    float innerRadius = 0.45f;
    Color inner{1, 0.97f, 0.91f, 1};
    Color outer{0.89f, 0.34f, 0.18f, 1};

    // The mesh is built here once, from the values the fields have at creation. Vertex 0 is the
    // centre and the rim follows from 1.
    void OnCreate() override {
        std::vector<Vector3> corners{{0, 0, 0}};
        std::vector<Color> colors{inner};
        std::vector<std::uint16_t> triangles;
        // Tips and notches alternate, so five points make ten rim corners; fewer than two points
        // count as two.
        const int count = std::max(points, 2) * 2;
        for (int i = 0; i < count; ++i) {
            // Begins at the top and goes clockwise: with ten corners at 90, 54, 18 degrees and so
            // on.
            const float angle = kPi / 2 - 2 * kPi * static_cast<float>(i) / static_cast<float>(count);
            const float radius = i % 2 == 0 ? 1 : innerRadius;
            corners.push_back({std::cos(angle) * radius, std::sin(angle) * radius, 0});
            colors.push_back(i % 2 == 0 ? outer : LerpUnclamped(inner, outer, 0.4f));
            // The last triangle closes the rim by returning to vertex 1: with ten corners it is 0,
            // 10, 1.
            triangles.insert(triangles.end(), {0, static_cast<std::uint16_t>(i + 1),
                                               static_cast<std::uint16_t>(i + 1 == count ? 1 : i + 2)});
        }
        mesh_.SetVertices(corners);
        mesh_.SetColors(colors);
        mesh_.SetTriangles(triangles);
        mesh_.RecalculateBounds();
        Get<MeshRenderer>().SetMesh(mesh_);
    }

private:
    Mesh mesh_{"Star"};
};

REGISTER_TYPE(StarMesh)
    .Field("points", &StarMesh::points)
    .Field("innerRadius", &StarMesh::innerRadius)
    .Field("inner", &StarMesh::inner)
    .Field("outer", &StarMesh::outer);

}  // namespace engine
