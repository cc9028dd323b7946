/*
 * Draws small scenes through the whole path from component to device and checks single pixels of
 * the result, and the counts of items and calls where sharing matters. Changes to a scene show
 * only after a step: PixelAfterStep makes one and reads a pixel, while Pixel reads further ones
 * from the same picture. Pixels count from the bottom left, so (320, 240) is the world's (0, 0.6).
 * Squares from Place serve for sprites, and Panel for states that no sprite sets by itself.
 * Colours are compared with a tolerance, 0 where nothing is mixed or rounded.
 */
#include "engine/base/log.h"
#include "engine/base/test_mode.h"
#include "engine/render/light.h"
#include "engine/render/mesh_renderer.h"
#include "engine/render/occluder.h"
#include "engine/render/post_volume.h"
#include "engine/render/sorting_group.h"
#include "engine/render/sorting_layers.h"
#include "engine/render/sprite_renderer.h"
#include "engine/render/testing/picture_test.h"
#include "engine/storage/persistent_directory.h"

namespace engine {
namespace {

constexpr Color32 kRed{255, 0, 0, 255}, kGreen{0, 255, 0, 255}, kBlue{0, 0, 255, 255}, kBlack{0, 0, 0, 255},
    kWhite{255, 255, 255, 255};

// The picture is 640 × 360 with 100 pixels a unit; its middle is the world's origin.
class Drawing : public PictureTest {
protected:
    // Puts a square of one unit, 100 pixels wide, at a place in the world, also when it has a
    // parent. Each call makes a sprite of its own, so tests that count calls set one shared sprite
    // afterwards.
    SpriteRenderer& Place(Vector3 position, const Color32& color, SceneObject* parent = nullptr) {
        SceneObject& object = world_.Create("Square", parent);
        object.Transform().SetPosition(position);
        SpriteRenderer& renderer = object.Add<SpriteRenderer>();
        renderer.SetSprite(MakeSquare(color));
        return renderer;
    }
    const DrawSystem::Counts& Counts() { return world_.Module<DrawSystem>().LastCounts(); }
};

TEST_F(Drawing, NearerSpritesCoverFartherOnesWhateverTheirHeight) {
    AddCamera();
    // Red reaches from -0.7 to 0.3 and green from -0.3 to 0.7. Both cover the middle, where red's
    // smaller z wins though green was made later; at a height of 0.6 there is only green.
    Place({0, -0.2f, -0.1f}, kRed);
    Place({0, 0.2f, 0}, kGreen);
    EXPECT_COLOR_NEAR(PixelAfterStep(320, 180), kRed, 0);
    EXPECT_COLOR_NEAR(Pixel(320, 240), kGreen, 0);

    // A mesh is sorted by the bounds that were set on it, not by its place.
    Mesh mesh;
    const Vector3 corners[] = {{-1, -1, 0}, {-1, 1, 0}, {1, 1, 0}, {1, -1, 0}};
    const std::uint16_t triangles[] = {0, 1, 2, 0, 2, 3};
    mesh.SetVertices(corners);
    mesh.SetColors(std::vector<Color32>(4, kBlue));
    mesh.SetTriangles(triangles);
    // The centre's z of -0.5 brings the mesh before red at -0.1, though its corners lie at z 0
    // like the green square.
    mesh.SetBounds({{0, 0, -0.5f}, {1, 1, 0}});
    world_.Create("Mesh").Add<MeshRenderer>().SetMesh(mesh);
    EXPECT_COLOR_NEAR(PixelAfterStep(320, 180), kBlue, 0);
}

TEST_F(Drawing, LayerThenOrderThenDepthThenAgeDecide) {
    AddCamera();
    // All else is equal at first, so the later id lies on top. Each step below then changes one
    // stronger key, against what the weaker ones say.
    SpriteRenderer& older = Place({0, 0, 0}, kRed);
    SpriteRenderer& newer = Place({0, 0, 0}, kGreen);
    EXPECT_COLOR_NEAR(PixelAfterStep(320, 180), kGreen, 0);
    older.Transform().SetPosition({0, 0, -1});
    EXPECT_COLOR_NEAR(PixelAfterStep(320, 180), kRed, 0);
    newer.SetSortingOrder(1);
    EXPECT_COLOR_NEAR(PixelAfterStep(320, 180), kGreen, 0);
    older.SetSortingLayerName("Unit");
    // Even a very low order loses nothing here, because the layer's rank is compared before it.
    older.SetSortingOrder(-30000);
    EXPECT_COLOR_NEAR(PixelAfterStep(320, 180), kRed, 0);
}

TEST_F(Drawing, GroupIsDrawnAsOneBlock) {
    AddCamera();
    SceneObject& unit = world_.Create("Unit");
    SortingGroup& group = unit.Add<SortingGroup>();
    // Red covers pixels 270 to 370, green 320 to 420 and blue 220 to 320. So 310 tells red from
    // blue, and 345 tells red from green.
    Place({0, 0, 0}, kRed, &unit).SetSortingOrder(500);
    Place({0.5f, 0, 0}, kGreen, &unit).SetSortingOrder(400);
    Place({-0.5f, 0, 0}, kBlue).SetSortingOrder(1);
    // Blue's order of 1 beats the group's 0. The 500 and 400 count only within the group, where
    // they put red over green.
    EXPECT_COLOR_NEAR(PixelAfterStep(310, 180), kBlue, 0);
    EXPECT_COLOR_NEAR(Pixel(345, 180), kRed, 0);
    group.SetSortingOrder(2);
    EXPECT_COLOR_NEAR(PixelAfterStep(310, 180), kRed, 0);

    // A group within it can't leave the block, unless it sorts at the root.
    SceneObject& inner = world_.Create("Inner", &unit);
    SortingGroup& innerGroup = inner.Add<SortingGroup>();
    // Within the unit's block the inner group's -1 stands against red's 500, so white stays
    // hidden.
    innerGroup.SetSortingOrder(-1);
    Place({0, 0, 0}, kWhite, &inner);
    EXPECT_COLOR_NEAR(PixelAfterStep(310, 180), kRed, 0);
    innerGroup.sortsAtRoot = true;
    // At the root its 3 stands against the unit's 2, and white comes out on top.
    innerGroup.SetSortingOrder(3);
    EXPECT_COLOR_NEAR(PixelAfterStep(310, 180), kWhite, 0);
    // Without the outer group its parts sort with all others again.
    group.SetEnabled(false);
    innerGroup.SetEnabled(false);
    // Red's own 500 now meets blue's 1 directly, and the white square has no group left to lift
    // it.
    EXPECT_COLOR_NEAR(PixelAfterStep(310, 180), kRed, 0);
}

TEST_F(Drawing, OfTwoFiguresTheLowerOneIsInFrontAndWhoIsBehindAnOccluderShinesThrough) {
    AddCamera();
    // The foot is the figure's own transform, so it lies at the middle of the square.
    const auto stand = [&](float height, const Color32& color) {
        SceneObject& figure = world_.Create("Figure");
        figure.Transform().SetPosition({0, height, 0});
        auto& group = figure.Add<SortingGroup>();
        group.foot = figure.Transform();
        Place({0, height, 0}, color, &figure);
    };
    stand(-0.2f, kRed);
    // Made later and at the same z, green would win by its id. Only the groups' depth can put the
    // lower figure in front.
    stand(0.2f, kGreen);
    EXPECT_COLOR_NEAR(PixelAfterStep(320, 180), kRed, 0);
    EXPECT_COLOR_NEAR(Pixel(320, 240), kGreen, 0);

    // It stands between the two, though it is drawn before both.
    SpriteRenderer& tree = Place({0, 0.5f, 0}, kBlue);
    tree.SetSortingOrder(-500);
    // Green at half opacity over blue: 255 × 0.5 is about 128 of one and 127 of the other.
    constexpr Color32 kShining{0, 128, 127, 255};
    auto& occluder = tree.Object().Add<Occluder>();
    EXPECT_COLOR_NEAR(PixelAfterStep(320, 190), kRed, 0);
    // This is at a height of 0.6, where tree and green overlap. The points at 190 and 170 lie on
    // red, which stands before the tree and stays whole.
    EXPECT_COLOR_NEAR(Pixel(320, 240), kShining, 1);
    EXPECT_COLOR_NEAR(Pixel(320, 170), kRed, 0);
    // The occluder itself stays enabled; the cover drops out because its sprite is no longer live.
    tree.SetEnabled(false);
    EXPECT_COLOR_NEAR(PixelAfterStep(320, 240), kGreen, 0) << "hidden by what nobody sees";
    tree.SetEnabled(true);
    EXPECT_COLOR_NEAR(PixelAfterStep(320, 240), kShining, 1);
    // The tree is still drawn, but as a plain sprite with order -500, behind both figures.
    occluder.SetEnabled(false);
    EXPECT_COLOR_NEAR(PixelAfterStep(320, 240), kGreen, 0);
}

TEST_F(Drawing, ACrowdAmongOccludersTakesNoMoreCallsThanOneFigure) {
    AddCamera();
    // One shared white sprite, tinted by each renderer, so that different pictures can't be what
    // keeps the calls apart.
    Sprite& square = MakeSquare({255, 255, 255, 255});
    const auto put = [&](Vector2 place, const Color& color) -> SceneObject& {
        SceneObject& object = world_.Create("Square");
        object.Transform().SetPosition(place);
        auto& renderer = object.Add<SpriteRenderer>();
        renderer.SetSprite(square);
        renderer.SetColor(color);
        return object;
    };
    // Trees and figures by turns, from the top down: each hides the lower half of whoever stands behind it.
    constexpr int kCount = 12;
    // Feet go down from 1.25 to -1.5 in steps of 0.25. The squares are one unit high, so each
    // overlaps its next three neighbours.
    const auto footOf = [](int index) { return 1.25f - 0.25f * static_cast<float>(index); };
    for (int index = 0; index < kCount; index += 2) {
        SceneObject& tree = put({0, footOf(index)}, Color{0, 0, 1, 1});
        // The order rises downwards, so a lower tree lies over the trees behind it.
        tree.Get<SpriteRenderer>().SetSortingOrder(-500 + index);
        tree.Add<Occluder>().footShare = 0.5f;
        SceneObject& figure = put({0.25f, footOf(index + 1)}, Color{1, 0, 0, 1});
        figure.Add<SortingGroup>().foot = figure.Transform();
    }
    StepAndCapture();
    for (int index = 0; index < kCount; ++index) {
        // A point 0.375 above the square's middle. The next lower square ends 0.25 above that
        // middle, so whatever else lies here stands behind.
        const int uppermost = 180 + static_cast<int>((footOf(index) + 0.375f) * 100);
        // Up to two figures stand behind a tree, and each shines through by half.
        const auto blue = static_cast<std::uint8_t>(255 >> std::min(index / 2, 2));
        const Color32 tree{static_cast<std::uint8_t>(255 - blue), 0, blue, 255};
        // Column 335 is x 0.15, where trees and figures both lie. Column 385 is x 0.65, which only
        // figures reach, and above the first tree there is none.
        EXPECT_COLOR_NEAR(Pixel(335, uppermost), index % 2 ? kRed : tree, 1) << index;
        if (index > 0) EXPECT_COLOR_NEAR(Pixel(385, uppermost), kRed, 0) << index;
    }
    // The trees, what they hide, and all figures.
    EXPECT_EQ(Counts().drawCalls, 3);
}

TEST_F(Drawing, OverlayCameraDrawsItsLayersOverAllOthers) {
    Camera& main = AddCamera();
    // The two masks share no layer, so each square is drawn by one camera at most.
    main.layerMask = {Layers::kDefault};
    SceneObject& object = world_.Create("UpperCamera");
    object.Transform().SetPosition({0, 0, -10});
    Camera& upper = object.Add<Camera>();
    upper.kind = CameraKind::Overlay;
    upper.depth = 1;
    // With the same height as the main camera both show the world at one scale, and the pixels
    // below hold for either.
    upper.halfHeight = main.halfHeight;
    upper.layerMask = {Layers::kGridUnit};
    // Red is farther away and has the lower order, so it can win only because its camera comes
    // later. Blue is nearest, but its layer is in neither mask.
    Place({0, 0, 5}, kRed).Object().SetLayer(Layers::kGridUnit);
    Place({0.2f, 0, 0}, kGreen).SetSortingOrder(1000);
    Place({0, 0, -1}, kBlue).Object().SetLayer(Layers::kUI);
    EXPECT_COLOR_NEAR(PixelAfterStep(320, 180), kRed, 0);
    // Green reaches to x 0.7 and red to 0.5, so at 0.6 the main camera's picture shows: the upper
    // camera didn't clear it.
    EXPECT_COLOR_NEAR(Pixel(380, 180), kGreen, 0);
}

TEST_F(Drawing, CameraKeepsToItsViewportAndBarsStayBlack) {
    // A quarter to three quarters of 640 pixels is 160 to 480. The square is blown up far beyond
    // that, so only the viewport can end it.
    AddCamera().viewport = {0.25f, 0, 0.5f, 1};
    Place({0, 0, 0}, kRed).Transform().SetLocalScale({50, 50, 1});
    EXPECT_COLOR_NEAR(PixelAfterStep(161, 180), kRed, 0);
    EXPECT_COLOR_NEAR(Pixel(158, 180), kBlack, 0);
}

TEST_F(Drawing, ColoursAboveOneBrighten) {
    AddCamera();
    // 100 × 1.5 is 150, which shows that the tint isn't cut off at 1 before it is multiplied.
    Place({0, 0, 0}, {100, 100, 100, 255}).SetColor({1.5f, 1, 1, 1});
    EXPECT_COLOR_NEAR(PixelAfterStep(320, 180), (Color32{150, 100, 100, 255}), 1);
}

TEST_F(Drawing, NeighboursThatLookAlikeShareACall) {
    AddCamera();
    Sprite& sprite = MakeSquare(kRed);
    std::vector<SpriteRenderer*> pictures;
    for (int i = 0; i < 100; ++i) {
        SpriteRenderer& renderer = Place({0, 0, 0}, kRed);
        renderer.SetSprite(sprite);
        // Copies of their own, with equal values.
        renderer.OwnMaterial().SetFloat(PropertyIdOf("_BlendAmount"), 0.5f);
        pictures.push_back(&renderer);
    }
    StepAndCapture();
    EXPECT_EQ(Counts().drawn, 100);
    EXPECT_EQ(Counts().drawCalls, 1);
    // All squares lie on one another, so their order can't be changed to save a call: 50 before
    // the odd one, itself, and 49 after it.
    pictures[50]->OwnMaterial().SetFloat(PropertyIdOf("_BlendAmount"), 0.6f);
    StepAndCapture();
    EXPECT_EQ(Counts().drawCalls, 3);
    pictures[50]->Transform().SetPosition({100, 0, 0});
    StepAndCapture();
    EXPECT_EQ(Counts().drawn, 99) << "what no camera sees isn't drawn";
}

TEST_F(Drawing, ThingsThatLieApartShareACallAndOthersStayInOrder) {
    AddCamera();
    const Color32 colors[] = {kRed, kGreen, kBlue};
    std::vector<Ref<Sprite>> kinds;
    // Three sprites, each used by every third square, so that neighbours in the list never look
    // alike.
    for (const Color32& color : colors) kinds.emplace_back(MakeSquare(color));
    std::vector<SpriteRenderer*> squares;
    for (std::size_t i = 0; i < 30; ++i) {
        squares.push_back(&Place({0, 0, 0}, kWhite));
        squares[i]->SetSprite(kinds[i % 3]);
    }
    const auto put = [&](auto placeOf) {
        for (std::size_t i = 0; i < squares.size(); ++i) squares[i]->Transform().SetPosition(placeOf(i));
        StepAndCapture();
    };
    // Side by side, as on a board.
    put([](std::size_t i) {
        // A board of 6 by 5 with a spacing of one unit: i 0 lies at (-2.5, -2) and i 29 at (2.5,
        // 2). Nothing overlaps, so one call for each of the three sprites is enough.
        return Vector3{static_cast<float>(i % 6) - 2.5f, static_cast<float>(i / 6) * 0.5f - 1, 0} *
               Vector3{1, 2, 1};
    });
    EXPECT_EQ(Counts().drawCalls, 3);
    for (RandomTest test(20); test.Next();) {
        put([&](std::size_t) {
            // At random places squares overlap, and joining may then move a batch only past those
            // it doesn't touch.
            return Vector3{test.Source().Range(-2.8f, 2.8f), test.Source().Range(-1.4f, 1.4f), 0};
        });
        EXPECT_LT(Counts().drawCalls, 30) << test.Run();
        for (int y = 10; y < 360; y += 20)
            for (int x = 10; x < 640; x += 20) {
                // Turns a pixel into a place in the world: (330, 180) is (0.1, 0).
                const Vector2 point{(static_cast<float>(x) - 320) / 100, (static_cast<float>(y) - 180) / 100};
                Color32 expected = kBlack;
                bool isAtEdge = false;
                for (std::size_t i = 0; i < squares.size(); ++i) {
                    const Vector2 way = squares[i]->Transform().Position().XY() - point;
                    const float distance = std::max(std::fabs(way.x), std::fabs(way.y));
                    // Within two pixels of an edge rounding decides what is seen, so such points
                    // are passed over.
                    isAtEdge |= std::fabs(distance - 0.5f) < 0.02f;
                    // Order and depth are equal, so the later square lies on top and the last one
                    // that holds the point gives its colour.
                    if (distance < 0.5f) expected = colors[i % 3];
                }
                if (!isAtEdge) ASSERT_TRUE(IsColorNear(Pixel(x, y), expected, 0)) << test.Run();
            }
    }
}

TEST_F(Drawing, TintedSpritesShareACallAndLookAsIfEachHadItsOwn) {
    AddCamera();
    const Ref<Sprite> square = MakeSquare({200, 100, 40, 255});
    std::vector<SpriteRenderer*> sprites;
    for (int i = 0; i < 4; ++i) {
        SpriteRenderer& renderer = *sprites.emplace_back(&Place({static_cast<float>(i) - 2, 0, 0}, kRed));
        renderer.SetSprite(square);
        PropertySet tint;
        tint.SetColor(PropertyIdOf("_BaseColor"), {1, 0.5f, 1, 1});
        // The remainder switches blending and the quotient the overlay, so the four sprites go
        // through all combinations: none, blend, overlay, both.
        tint.SetFloat(PropertyIdOf("_BlendAmount"), i % 2 ? 0.4f : 0);
        tint.SetFloat(PropertyIdOf("_OverlayAmount"), i / 2 ? 0.75f : 0);
        tint.SetColor(PropertyIdOf("_OverlayColor"), {0, 0.5f, 1, 1});
        renderer.ApplyProperties(tint);
    }
    std::vector<Color32> shared;
    // The squares stand at x -2 to 1, with their middles at pixels 120, 220, 320 and 420.
    for (int i = 0; i < 4; ++i) shared.push_back(PixelAfterStep(120 + 100 * i, 180));
    EXPECT_EQ(Counts().drawCalls, 1);

    // Any other property, even one without effect, leaves all of them to the shader.
    for (SpriteRenderer* renderer : sprites) {
        PropertySet tint;
        renderer->ReadProperties(tint);
        // An alpha of 1 changes nothing to see, but the calls go from one to four. The colours of
        // both ways must agree, but for small differences of rounding.
        tint.SetFloat(PropertyIdOf("_Alpha"), 1);
        renderer->ApplyProperties(tint);
    }
    for (int i = 0; i < 4; ++i) EXPECT_COLOR_NEAR(PixelAfterStep(120 + 100 * i, 180), shared[i], 4);
    EXPECT_EQ(Counts().drawCalls, 4);
}

TEST_F(Drawing, SlicedPictureKeepsItsBorders) {
    AddCamera();
    // 8 × 8 pixels, red but for a blue rim of 2.
    std::vector<Color32> pixels(64, kRed);
    for (std::size_t i = 0; i < 64; ++i)
        if (i % 8 < 2 || i % 8 > 5 || i / 8 < 2 || i / 8 > 5) pixels[i] = kBlue;
    Texture texture("Panel", 8, 8, pixels, {.filter = TextureFilter::Point});
    // At 10 pixels a unit a border of 2 is 0.2 units wide, which is 20 pixels on the screen.
    Sprite panel("Panel", texture, {.rect = {0, 0, 8, 8}, .pixelsPerUnit = 10, .border = {2, 2, 2, 2}});
    SpriteRenderer& renderer = Place({0, 0, 0}, kRed);
    renderer.SetSprite(panel);
    renderer.SetDrawMode(SpriteDrawMode::Sliced);
    renderer.SetSize({4, 2});
    // The panel of 4 × 2 units reaches from pixel 120 to 520. Its border ends at 140 and so lies
    // between 138 and 142; a stretched border would be 100 wide.
    EXPECT_COLOR_NEAR(PixelAfterStep(320 - 200 + 18, 180), kBlue, 0);
    EXPECT_COLOR_NEAR(Pixel(320 - 200 + 22, 180), kRed, 0);
    EXPECT_COLOR_NEAR(Pixel(320 + 198, 180), kBlue, 0);
    EXPECT_COLOR_NEAR(Pixel(320 + 202, 180), kBlack, 0);
    // Tiles of 0.4 units between the borders: the picture's middle has no blue in it.
    renderer.SetDrawMode(SpriteDrawMode::Tiled);
    EXPECT_COLOR_NEAR(PixelAfterStep(320, 180), kRed, 0);
    EXPECT_EQ(renderer.Bounds().Size(), (Vector3{4, 2, 0}));
}

// A canvas that draws one large square in two runs.
class Panel : public Component, public Drawable {
public:
    // Its bounds are never set, so the test against the camera's view would mean nothing.
    Panel() : item(*this) { item.isAlwaysVisible = true; }
    // The item is listed exactly while the component is live, so the draw system never calls a
    // panel that is gone.
    void OnLiveChanged(bool isLive) override { isLive ? item.Enter(Object(), InstanceId()) : item.Leave(); }
    void Draw(DrawSink& sink) override {
        for (const auto& [state, color, size] : runs) {
            const Vertex corners[] = {{{-size, -size, 0}, color, {}, {0, 0}},
                                      {{-size, size, 0}, color, {}, {0, 1}},
                                      {{size, size, 0}, color, {}, {1, 1}},
                                      {{size, -size, 0}, color, {}, {1, 0}}};
            // The corners are the panel's own, and its matrix carries them into the world, or into
            // pixels on an overlay.
            sink.AddQuads(state, corners, &Transform().LocalToWorld());
        }
    }
    struct Run {
        DrawState state;
        Color color;
        float size;
    };
    DrawItem item;
    std::vector<Run> runs;
};

TEST_F(Drawing, ClipRectangleAndMasksCutRuns) {
    AddCamera();
    Panel& panel = world_.Create("Panel").Add<Panel>();
    DrawState clipped;
    clipped.clip.hasRect = true;
    // The clip reaches from pixel 270 to 370, while the run itself is 3 units wide. So 271 is the
    // first column read inside and 268 lies outside.
    clipped.clip.rect = {-0.5f, -0.5f, 1, 1};
    panel.runs = {{clipped, {1, 0, 0, 1}, 1.5f}};
    EXPECT_COLOR_NEAR(PixelAfterStep(271, 180), kRed, 0);
    EXPECT_COLOR_NEAR(Pixel(268, 180), kBlack, 0);

    // A mask of 0.5 around a picture of 1.5, then a picture outside all masks.
    DrawState begin, inside, end;
    begin.clip.step = Clip::Step::BeginMask;
    inside.clip.maskLevel = 1;
    end.clip.step = Clip::Step::EndMask;
    // The ending run repeats the shape of the beginning one, and takes back the mask where it was
    // set. The last run has level 0 and must show without any mask.
    panel.runs = {{begin, {1, 1, 1, 1}, 0.5f},
                  {inside, {0, 1, 0, 1}, 1.5f},
                  {end, {1, 1, 1, 1}, 0.5f},
                  {DrawState{}, {0, 0, 1, 1}, 0.2f}};
    EXPECT_COLOR_NEAR(PixelAfterStep(271, 180), kGreen, 0);
    EXPECT_COLOR_NEAR(Pixel(268, 180), kBlack, 0);
    EXPECT_COLOR_NEAR(Pixel(320, 180), kBlue, 0);
}

TEST_F(Drawing, OverlayItemsLieOverEveryCameraInPixels) {
    AddCamera();
    // High order and small z would put red over everything that a camera draws, but the overlay
    // isn't sorted together with it.
    Place({0, 0, -5}, kRed).SetSortingOrder(9999);
    Panel& panel = world_.Create("Panel").Add<Panel>();
    panel.item.target = DrawTarget::Overlay;
    panel.Transform().SetPosition({320, 180, 0});
    panel.runs = {{DrawState{}, {0, 1, 0, 1}, 10}};
    // The panel covers 20 pixels around (320, 180), from 310 to 330. At 332 the red square shows
    // again, so one unit was one pixel.
    EXPECT_COLOR_NEAR(PixelAfterStep(328, 172), kGreen, 0);
    EXPECT_COLOR_NEAR(Pixel(332, 180), kRed, 0);
}

TEST_F(Drawing, FastMeshTakesPartialUploadsAndIndexRanges) {
    AddCamera();
    // Places and colours lie in streams of their own, so that one can be uploaded without the
    // other.
    const VertexAttribute layout[] = {{VertexPart::Position, 3, 0}, {VertexPart::Color, 4, 1}};
    Mesh mesh("Bullets");
    mesh.SetVertexLayout(8, layout);
    const auto square = [](float x) {
        return std::array<Vector3, 4>{Vector3{x, -1, 0}, {x, 1, 0}, {x + 1, 1, 0}, {x + 1, -1, 0}};
    };
    std::vector<Vector3> places;
    // The squares lie side by side, at pixels 220 to 320 and 320 to 420, and each of the points
    // read below belongs to one of them.
    for (const float x : {-1.0f, 0.0f})
        for (const Vector3& corner : square(x)) places.push_back(corner);
    mesh.UploadVertices(0, std::span<const Vector3>(places));
    mesh.UploadVertices(1, std::span<const Color32>(std::vector<Color32>(8, kRed)));
    const std::uint16_t indices[] = {0, 1, 2, 0, 2, 3, 4, 5, 6, 4, 6, 7};
    mesh.SetIndices(indices);
    mesh.SetBounds({{0, 0, 0}, {2, 2, 0}});
    world_.Create("Bullets").Add<MeshRenderer>().SetMesh(mesh);
    EXPECT_COLOR_NEAR(PixelAfterStep(270, 180), kRed, 0);
    EXPECT_COLOR_NEAR(Pixel(370, 180), kRed, 0);
    // Four colours for eight vertices: the first square changes, and the second keeps what was
    // uploaded before.
    mesh.UploadVertices(1, std::span<const Color32>(std::vector<Color32>(4, kGreen)));
    EXPECT_COLOR_NEAR(PixelAfterStep(270, 180), kGreen, 0);
    EXPECT_COLOR_NEAR(Pixel(370, 180), kRed, 0);
    // Skips the first six indices, which are the first square's two triangles.
    mesh.SetIndexRange(6, 6);
    EXPECT_COLOR_NEAR(PixelAfterStep(270, 180), kBlack, 0);
    // The layout has room for eight vertices, so a ninth must be refused and not written past the
    // end.
    EXPECT_THROW(mesh.UploadVertices(1, std::span<const Color32>(std::vector<Color32>(9, kRed))), Error);
}

TEST_F(Drawing, ASmallPictureLeavesTheChipWhenItIsNoLongerSeenAndComesBack) {
    const std::filesystem::path file = PersistentDirectory() / "seen.png";
    Bitmap{64, 64, std::vector<Color32>(64 * 64, kGreen)}.Save(file);
    const auto texture = Texture::FromPng(file, {.isReadable = false});
    Sprite sprite("Seen", *texture, {.rect = {0, 0, 64, 64}, .pixelsPerUnit = 64});
    AddCamera();
    SpriteRenderer& renderer = Place({}, kRed);
    // A first picture without the new sprite, so that what the rest of the scene needs on the chip
    // is in the baseline.
    PixelAfterStep(320, 180);
    const std::size_t without = Device()->Facts().textureBytes;
    renderer.SetSprite(sprite);
    EXPECT_COLOR_NEAR(PixelAfterStep(320, 180), kGreen, 0);
    EXPECT_EQ(Device()->Facts().textureBytes, without + 64 * 64 * 4);

    // A tiny picture keeps the thousands of steps below quick.
    world_.Module<Screen>().SetSize(8, 8);
    const auto drawFor = [&](int seconds) {
        // A minute is 3600 steps of a sixtieth of a second.
        for (int i = 0; i < seconds * 60; ++i) world_.Step(1.0 / 60);
    };
    drawFor(60);
    // The baseline is left out of this bound, because its own pictures may have gone in the
    // meantime.
    EXPECT_GE(Device()->Facts().textureBytes, 64u * 64 * 4) << "it is still seen";
    renderer.SetEnabled(false);
    drawFor(60);
    EXPECT_LT(Device()->Facts().textureBytes, without + 64 * 64 * 4);
    renderer.SetEnabled(true);
    // The middle of the 8 × 8 picture. The texture must be back by the first picture in which it
    // is seen again.
    EXPECT_COLOR_NEAR(PixelAfterStep(4, 4), kGreen, 0);
    std::filesystem::remove(file);
}

TEST_F(Drawing, LightsColourTheWorldButNotTheInterface) {
    AddCamera();
    Place({0, 0, 0}, kWhite);
    // A square on a layer that takes no light, seen at pixel 520. It stays white under both
    // lights.
    Place({2, 0, 0}, kWhite).SetSortingLayerName("TooltipUI");
    Light& sun = world_.Create("Sun").Add<Light>();
    sun.kind = LightKind::Global;
    sun.color = {1, 0.5f, 0.5f, 1};
    sun.intensity = 0.8f;
    // 255 × 0.8 is 204, and half of that is 102 for green and blue.
    EXPECT_COLOR_NEAR(PixelAfterStep(320, 180), (Color32{204, 102, 102, 255}), 1);
    EXPECT_COLOR_NEAR(Pixel(520, 180), kWhite, 0);
    Light& lamp = world_.Create("Lamp").Add<Light>();
    // The square's corners are about 0.71 from the lamp, well within the inner radius. Light is
    // taken at the vertices, so the whole square gets the lamp's full colour.
    lamp.innerRadius = 2;
    lamp.outerRadius = 3;
    lamp.color = {0, 0, 0.2f, 1};
    // Lights add up: 0.2 × 255 is 51, and blue goes from 102 to 153.
    EXPECT_COLOR_NEAR(PixelAfterStep(320, 180), (Color32{204, 102, 153, 255}), 1);
    sun.SetEnabled(false);
    lamp.SetEnabled(false);
    // With no light left the scene is drawn unlit, not dark.
    EXPECT_COLOR_NEAR(PixelAfterStep(320, 180), kWhite, 0);
}

TEST_F(Drawing, BrightColoursGlowUnderAVolume) {
    AddCamera();
    Place({0, 0, 0}, kWhite).SetColor({4, 1, 0.5f, 1});
    // The square ends at pixel 370, so without a volume nothing reaches 375.
    EXPECT_COLOR_NEAR(PixelAfterStep(375, 180), kBlack, 0);
    PostProfile glow, grey;
    glow.bloom = 1;
    grey.saturation = 0;
    PostVolume& volume = world_.Create("Volume").Add<PostVolume>();
    volume.profile = glow;
    StepAndCapture();
    EXPECT_GT(Pixel(375, 180).r, 60);
    // The glow takes the colour of what shines, which has much more red than blue.
    EXPECT_GT(Pixel(375, 180).r, Pixel(375, 180).b);
    EXPECT_COLOR_NEAR(Pixel(550, 180), kBlack, 0);
    // The higher priority counts, and the interface lies over all of it.
    PostVolume& stronger = world_.Create("Volume").Add<PostVolume>();
    stronger.profile = grey;
    stronger.priority = 1;
    Panel& panel = world_.Create("Panel").Add<Panel>();
    panel.item.target = DrawTarget::Overlay;
    panel.runs = {{DrawState{}, {1, 0, 0, 1}, 20}};
    StepAndCapture();
    // Without saturation all channels are equal. The glow at 375 is gone as well, so the stronger
    // volume replaces the other and isn't mixed with it.
    EXPECT_EQ(Pixel(320, 180).r, Pixel(320, 180).b);
    EXPECT_COLOR_NEAR(Pixel(375, 180), kBlack, 0);
    // The panel stands at the world's origin, which is the lower left corner for an overlay. It
    // keeps its red, so the grey doesn't touch it.
    EXPECT_COLOR_NEAR(Pixel(10, 10), kRed, 0);
}

TEST_F(Drawing, ShaderReadsWhatLiesBehind) {
    AddCamera();
    Place({-1, 0, 0}, kRed);
    // Reads the picture behind it with left and right exchanged, so that a plain copy of the
    // background can't pass for the right result.
    Material mirror(Shader::Add(
        {.name = "Test/Mirror",
         .properties = {{"_MainTex", Ref<Texture>()}},
         .fragment = "vec4 Shade() { return texture(_MainTex, vec2(1.0 - vScreen.x, vScreen.y)); }"}));
    Panel& panel = world_.Create("Panel").Add<Panel>();
    panel.Transform().SetPosition({1, 0, -1});
    DrawState state;
    state.texture = &Texture::Background();
    state.material = &mirror;
    panel.runs = {{state, {1, 1, 1, 1}, 0.9f}};
    // Drawn after the red square, which must already be in the background when the shader reads
    // it.
    panel.item.order = 1;
    // Pixel 420 mirrors 220, the middle of red. Pixel 500 mirrors 140, which is left of red's edge
    // at 170.
    EXPECT_COLOR_NEAR(PixelAfterStep(420, 180), kRed, 0);
    EXPECT_COLOR_NEAR(Pixel(500, 180), kBlack, 0);
}

TEST_F(Drawing, PassesDrawOverCamerasAndPicture) {
    AddCamera();
    int cameras = 0;
    const auto draw = [](DrawSink& sink, Vector2 middle, float size, const Color& color) {
        const std::span<Vertex> quad = sink.AddQuads(DrawState{}, 1);
        const Vector2 corners[] = {{-1, -1}, {-1, 1}, {1, 1}, {1, -1}};
        for (std::size_t i = 0; i < 4; ++i) quad[i] = {Vector3(middle + corners[i] * size), color, {}, {}};
    };
    // The subscription is kept in a variable, because the pass ends with it.
    const Subscription world =
        world_.Module<DrawSystem>().AddPass(PassMoment::AfterTransparents, [&](DrawSink& sink) {
            ++cameras;
            draw(sink, {0, 0}, 1, {1, 0, 0, 1});
        });
    Subscription picture = world_.Module<DrawSystem>().AddPass(PassMoment::AfterPicture, [&](DrawSink& sink) {
        // In pixels: the green square reaches from 5 to 15 both ways.
        draw(sink, {10, 10}, 5, {0, 1, 0, 1});
    });
    EXPECT_COLOR_NEAR(PixelAfterStep(320, 180), kRed, 0);
    EXPECT_COLOR_NEAR(Pixel(10, 10), kGreen, 0);
    // Checked after a single step, in which one camera was drawn.
    EXPECT_EQ(cameras, 1);
    picture.Disconnect();
    EXPECT_COLOR_NEAR(PixelAfterStep(10, 10), kBlack, 0);
}

TEST_F(Drawing, DamagedShaderIsToldOnceAndTheRestIsDrawn) {
    AddCamera();
    // The broken square is nearer and would hide the green one if anything of it were drawn.
    SpriteRenderer& broken = Place({0, 0, -1}, kRed);
    Material material(
        Shader::Add({.name = "Test/Broken", .properties = {}, .fragment = "vec4 Shade() { return oops; }"}));
    broken.SetSharedMaterial(material);
    Place({0, 0, 0}, kGreen);
    LogCapture log;
    EXPECT_COLOR_NEAR(PixelAfterStep(320, 180), kGreen, 0);
    // A second picture with the same shader must not log the error again.
    StepAndCapture();
    EXPECT_EQ(log.Count(LogType::Error), 1);
}

TEST_F(Drawing, EveryStandardShaderCompilesWithAllItsEffects) {
    AddCamera();
    LogCapture log;
    for (const std::string_view name :
         {shaders::kSprite, shaders::kText, shaders::kInterface, std::string_view("Custom/S_UI"),
          std::string_view("Custom/MarchingAnts"), std::string_view("Materials/S_SpriteGlowGrayTint")}) {
        SpriteRenderer& renderer = Place({0, 0, 0}, kRed);
        // The fixture's list holds the material, since the renderer stays in the scene for the
        // following rounds.
        renderer.SetSharedMaterial(*materials_.emplace_back(Material::TryCreate(name)));
        StepAndCapture();
        for (const std::string& effect : renderer.SharedMaterial()->Shader().Info().switches) {
            const PropertyId id = PropertyIdOf(effect);
            // Sets each switch as a number and as a colour, so the loop needn't know which kind it
            // is.
            renderer.OwnMaterial().SetFloat(id, 0.5f);
            renderer.OwnMaterial().SetColor(id, {0.5f, 0.5f, 0.5f, 0.5f});
        }
        StepAndCapture();
    }
    // Any entry fails the test, a warning too, and its message says what went wrong.
    for (const LogEntry& entry : log.Entries()) ADD_FAILURE() << entry.message;
}

TEST(DrawingWithoutContext, IsQuiet) {
    LogCapture log;
    const std::unique_ptr<Window> window = Window::OpenNull(320, 200);
    EXPECT_EQ(GraphicsDevice::Create(*window), nullptr);
    // Why there is none is the window's to tell.
    EXPECT_EQ(log.Count(LogType::Warning), 0);
    World world;
    // Carries the window's size into the world's screen, which holds without a device too.
    window->Update(world);
    world.Create("Sprite").Add<SpriteRenderer>();
    world.Create("Camera").Add<Camera>();
    // With sprite and camera in place but no device, the step must go through without drawing.
    world.Step(0.02);
    EXPECT_EQ(world.Module<Screen>().Width(), 320);
    EXPECT_TRUE(world.Module<DrawSystem>().Capture().IsEmpty());
    // The empty picture is noticed before anything is saved, so the path is never written to.
    EXPECT_FALSE(world.Module<DrawSystem>().CaptureScreen("/tmp/never.png"));
}

}  // namespace
}  // namespace engine
