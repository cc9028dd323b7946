/*
 * Draws three scenes and saves each as a picture to be judged by eye; the tests state no expected
 * pixels of their own. Each adds a camera, fills the world, steps and captures it, and only then
 * saves. The fixture makes a token sprite in code, so that two of the scenes need no sprite files.
 */
#include "engine/render/mesh_renderer.h"
#include "engine/render/sorting_group.h"
#include "engine/render/sprite_renderer.h"
#include "engine/content/assets.h"
#include "engine/render/line_renderer.h"
#include "engine/render/trail_renderer.h"
#include "engine/render/particle_system.h"
#include "engine/render/testing/picture_test.h"

namespace engine {
namespace {

class Look : public PictureTest {
protected:
    Look() : PictureTest(1280, 720) {}
    // Paints a disc with a dark rim. Texture and sprite are held by pointer in the fixture's
    // lists, so references to earlier tokens stay good as the lists grow.
    Sprite& Token(int size = 128) {
        std::vector<Color32> pixels;
        for (int y = 0; y < size; ++y)
            for (int x = 0; x < size; ++x) {
                // Takes the middle of the pixel and maps the picture to -1 to 1: at size 128 the
                // first column lies at about -0.996.
                const float dx = (float(x) + 0.5f) / float(size) * 2 - 1, dy = (float(y) + 0.5f) / float(size) * 2 - 1;
                const float r = std::sqrt(dx * dx + dy * dy);
                // Half the size is the number of pixels in one unit of r, so the edge fades over
                // one pixel at any size: at 128, from r = 0.844 to 0.86.
                const float edge = std::clamp((0.86f - r) * float(size) / 2, 0.0f, 1.0f);
                const float face = std::clamp((0.76f - r) * float(size) / 2, 0.0f, 1.0f);
                // Red grows with dy, so a token that is turned or upside down can be told from an
                // upright one.
                const Color c = LerpUnclamped(Color{0.16f, 0.12f, 0.2f, 1}, Color{0.35f + 0.3f * dy, 0.6f, 0.3f, 1}, face);
                pixels.push_back(ToColor32(c.WithAlpha(edge)));
            }
        textures_.push_back(std::make_unique<Texture>("Token", size, size, pixels));
        // At size 128 a token is one unit wide, and the borders leave a middle of 48 pixels. A
        // size of 80 or less would leave none.
        sprites_.push_back(std::make_unique<Sprite>("Token", *textures_.back(), SpriteInfo{.rect = {0, 0, float(size), float(size)}, .pixelsPerUnit = 128, .border = {40, 40, 40, 40}}));
        return *sprites_.back();
    }
    SpriteRenderer& Put(Sprite& s, float x, float y) {
        SceneObject& o = world_.Create("S");
        o.Transform().SetPosition({x, y, 0});
        auto& r = o.Add<SpriteRenderer>();
        r.SetSprite(s);
        return r;
    }
};

TEST_F(Look, Gallery) {
    AddCamera(5.4f).clearColor = {0.8f, 0.75f, 0.6f, 1};
    Sprite& t = Token();
    const char* names[] = {"_BlendAmount", "_OverlayAmount", "_Outline", "_MaskIntensity", "_ShaftAmount", "_Glow", "_Overlay"};
    float x = -8;
    // A plain token to compare the others with.
    Put(t, x, 4);
    for (const char* n : names) {
        auto& r = Put(t, x += 1.5f, 4);
        // One property is raised for each token, so a change in the picture points to a single
        // effect.
        r.OwnMaterial().SetFloat(PropertyIdOf(n), 0.6f);
        r.OwnMaterial().SetColor(PropertyIdOf("_OverlayColor"), {1, 0.2f, 0.1f, 1});
        r.OwnMaterial().SetColor(PropertyIdOf("_OutlineColor"), {1, 0.2f, 0.1f, 1});
    }
    // Turn, fade and shrinking grow together: the last token stands at 75 degrees with alpha and
    // scale at 0.25.
    for (int i = 0; i < 6; ++i) {
        auto& r = Put(t, -8 + 1.5f * float(i), 2.4f);
        r.Transform().SetLocalAngle(float(i) * 15);
        r.SetColor({1, 1, 1, 1 - float(i) * 0.15f});
        r.Transform().SetLocalScale({1 - float(i) * 0.15f, 1 - float(i) * 0.15f, 1});
    }
    auto& s = Put(t, -6, 0);
    s.SetDrawMode(SpriteDrawMode::Sliced);
    // Far from the token's square shape, so corners that are wrongly stretched show at once.
    s.SetSize({4, 1.5f});
    auto& u = Put(t, -1, 0);
    u.SetDrawMode(SpriteDrawMode::Tiled);
    // 4.3 is no whole number of tokens, so the tiling has a remainder to deal with.
    u.SetSize({4.3f, 2});
    auto& g = Put(t, 4, 0);
    auto m = Material::TryCreate("Custom/SpriteGlowGrayTint");
    g.SetSharedMaterial(*m);
    // The default token's size in pixels; the two must change together.
    m->SetVector(PropertyIdOf("_SpritePixelSize"), {128, 128, 0, 0});
    m->SetFloat(PropertyIdOf("_OutlineWidth"), 12);
    m->SetColor(PropertyIdOf("_GlowColor"), {3, 3, 1, 0.9f});
    g.Transform().SetLocalScale({1.2f, 1.2f, 1});
    // Covers the middle of the larger token behind it, so that mainly what reaches past the rim is
    // seen.
    Put(t, 4, 0).SetSortingOrder(1);
    StepAndCapture(0.4);
    Save("render/gallery");
}


// Sets sprites from four folders in rows, like words on a page.
TEST_F(Look, Art) {
    AddCamera(5.4f).clearColor = {0.55f, 0.62f, 0.4f, 1};
    float x = -9, y = 4.4f;
    for (const char* folder : {"Sprites/Towers", "Sprites/Enemies", "Sprites/Items", "Sprites/Genes"})
        for (const Ref<Sprite>& s : LoadAll<Sprite>(folder)) {
            // Narrow sprites still take a whole unit, and stand in the middle of it.
            const float w = std::max(s->Size().x, 1.0f);
            if (x + w > 9.5f) { x = -9; y -= 1.3f; }
            // Leaves only the inner loop, but y never rises again, so later folders stop at their
            // first sprite. Eight rows fit, from 4.4 down to -4.7.
            if (y < -5) break;
            auto& r = Put(*s, x + w / 2, y);
            (void)r;
            x += w + 0.1f;
        }
    StepAndCapture(0.4);
    Save("render/art");
}

TEST_F(Look, Effects) {
    AddCamera(5.4f).clearColor = {0.3f, 0.34f, 0.25f, 1};
    auto& line = world_.Create("L").Add<LineRenderer>();
    // A sharp bend, right angles and a nearly upright end, without rounding.
    line.SetPoints(std::vector<Vector3>{{-8, 4, 0}, {-6, 2, 0}, {-4, 4, 0}, {-4, 2, 0}, {-2, 2, 0}, {-1.9f, 4, 0}});
    line.SetWidths(0.5f, 0.2f);
    line.SetColors(Gradient::Between({1, 0.3f, 0.2f, 0.6f}, {1, 1, 0.2f, 0.6f}));
    auto& round = world_.Create("L").Add<LineRenderer>();
    // The same path three units lower, now rounded, so the two can be compared bend by bend. Being
    // translucent, they also show where triangles overlap.
    round.SetPoints(std::vector<Vector3>{{-8, 1, 0}, {-6, -1, 0}, {-4, 1, 0}, {-4, -1, 0}, {-2, -1, 0}, {-1.9f, 1, 0}});
    round.SetWidths(0.5f, 0.5f);
    round.SetRounding(6, 6);
    round.SetColors(Gradient::Between({0.4f, 0.8f, 1, 0.6f}, {1, 1, 1, 0.6f}));
    auto& ants = world_.Create("L").Add<LineRenderer>();
    // Four points make the rectangle, as closing adds the fourth side. Tiled at width 0.06, the
    // last point's u is 9 / 0.06 = 150.
    ants.SetPoints(std::vector<Vector3>{{-8, -4, 0}, {-8, -2, 0}, {-3, -2, 0}, {-3, -4, 0}});
    ants.SetClosed(true);
    ants.SetWidths(0.06f, 0.06f);
    ants.SetRounding(4, 4);
    ants.SetTextureMode(LineTexture::Tile);
    auto m = Material::TryCreate("Custom/MarchingAnts");
    // The same width as the line's own; change both together.
    m->SetFloat(PropertyIdOf("_LineWidth"), 0.06f);
    ants.SetSharedMaterial(*m);
    auto& po = world_.Create("P");
    po.Transform().SetPosition({2, 2, 0});
    auto& p = po.Add<ParticleSystem>();
    // A fixed seed, so that pictures of different runs can be compared.
    p.SetSeed(3);
    p.shape = ParticleShape::Cone;
    p.startLife = {0.8f, 1.4f};
    p.startSpeed = {2, 3};
    p.startSize = {0.2f, 0.5f};
    p.rate = 60;
    p.gravity = 0.2f;
    p.startColor = {Color{1, 0.8f, 0.2f, 1}, Color{1, 0.3f, 0.1f, 1}};
    p.colorOverLife = Gradient{{}, {{1, 0}, {0, 1}}};
    auto& to = world_.Create("T");
    auto& t = to.Add<TrailRenderer>();
    t.startWidth = 0.5f;
    t.lifeSeconds = 1;
    t.SetColors(Gradient::Between({1, 1, 1, 1}, {0.3f, 0.5f, 1, 0}));
    // 70 steps last about 1.17 seconds, longer than the trail's life of 1, so its oldest part is
    // already going. The angle ends at 5.52, short of a full circle, which keeps head and tail
    // apart. The same steps give the particles time to spread.
    for (int i = 0; i < 70; ++i) {
        const float a = float(i) * 0.08f;
        to.Transform().SetPosition({6 + 1.5f * std::cos(a), -2 + 1.5f * std::sin(a), 0});
        world_.Step(1.0 / 60);
    }
    StepAndCapture();
    Save("render/effects");
}

}  // namespace
}  // namespace engine
