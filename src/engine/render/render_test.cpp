/*
 * Draws overlapping coloured squares in front of a camera and checks single pixels to see which
 * one ends on top. The scene is built up in steps: two sprites first, then a mesh that has to
 * cover both.
 */
#include "engine/render/mesh_renderer.h"
#include "engine/render/sorting_group.h"
#include "engine/render/sprite_renderer.h"
#include "engine/render/testing/picture_test.h"

namespace engine {
namespace {

constexpr Color32 kRed{255, 0, 0, 255}, kGreen{0, 255, 0, 255}, kBlue{0, 0, 255, 255};

class Drawing : public PictureTest {
protected:
    SpriteRenderer& Place(Vector3 position, const Color32& color, float size = 1) {
        SceneObject& object = world_.Create("Square");
        object.Transform().SetPosition(position);
        object.Transform().SetLocalScale({size, size, 1});
        SpriteRenderer& renderer = object.Add<SpriteRenderer>();
        renderer.SetSprite(MakeSquare(color));
        return renderer;
    }
};

TEST_F(Drawing, NearerSpritesCoverFartherOnesWhateverTheirHeight) {
    AddCamera();
    // Red is lower but nearer, at z -0.1 against 0, so it must win in the middle, where the two
    // overlap.
    Place({0, -0.2f, -0.1f}, kRed);
    Place({0, 0.2f, 0}, kGreen);
    EXPECT_COLOR_NEAR(PixelAfterStep(320, 180), kRed, 0);
    // Away from the middle green shows, which proves that it was drawn and not just missing.
    EXPECT_COLOR_NEAR(Pixel(320, 180 + 60), kGreen, 0);

    // A mesh is sorted by the bounds that were set on it, not by its place.
    Mesh mesh;
    const Vector3 corners[] = {{-1, -1, 0}, {-1, 1, 0}, {1, 1, 0}, {1, -1, 0}};
    const std::uint16_t triangles[] = {0, 1, 2, 0, 2, 3};
    mesh.SetVertices(corners);
    mesh.SetColors(std::vector<Color32>(4, kBlue));
    mesh.SetTriangles(triangles);
    // The corners lie at z 0, behind red at -0.1. Only these bounds, at z -0.5, bring the mesh to
    // the front.
    mesh.SetBounds({{0, 0, -0.5f}, {1, 1, 0}});
    world_.Create("Mesh").Add<MeshRenderer>().SetMesh(mesh);
    EXPECT_COLOR_NEAR(PixelAfterStep(320, 180), kBlue, 0);
}

}  // namespace
}  // namespace engine
