#include "engine/render/mesh_renderer.h"
#include "engine/render/sorting_group.h"
#include "engine/render/sprite_renderer.h"
#include "engine/render/testing/picture_test.h"

namespace engine {
namespace {

class Look : public PictureTest {
protected:
    Look() : PictureTest(1280, 720) {}
    Sprite& Token(int size = 128) {
        std::vector<Color32> pixels;
        for (int y = 0; y < size; ++y)
            for (int x = 0; x < size; ++x) {
                const float dx = (float(x) + 0.5f) / float(size) * 2 - 1, dy = (float(y) + 0.5f) / float(size) * 2 - 1;
                const float r = std::sqrt(dx * dx + dy * dy);
                const float edge = std::clamp((0.86f - r) * float(size) / 2, 0.0f, 1.0f);
                const float face = std::clamp((0.76f - r) * float(size) / 2, 0.0f, 1.0f);
                const Color c = LerpUnclamped(Color{0.16f, 0.12f, 0.2f, 1}, Color{0.35f + 0.3f * dy, 0.6f, 0.3f, 1}, face);
                pixels.push_back(ToColor32(c.WithAlpha(edge)));
            }
        textures_.push_back(std::make_unique<Texture>("Token", size, size, pixels));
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
    Put(t, x, 4);
    for (const char* n : names) {
        auto& r = Put(t, x += 1.5f, 4);
        r.OwnMaterial().SetFloat(PropertyIdOf(n), 0.6f);
        r.OwnMaterial().SetColor(PropertyIdOf("_OverlayColor"), {1, 0.2f, 0.1f, 1});
        r.OwnMaterial().SetColor(PropertyIdOf("_OutlineColor"), {1, 0.2f, 0.1f, 1});
    }
    for (int i = 0; i < 6; ++i) {
        auto& r = Put(t, -8 + 1.5f * float(i), 2.4f);
        r.Transform().SetLocalAngle(float(i) * 15);
        r.SetColor({1, 1, 1, 1 - float(i) * 0.15f});
        r.Transform().SetLocalScale({1 - float(i) * 0.15f, 1 - float(i) * 0.15f, 1});
    }
    auto& s = Put(t, -6, 0);
    s.SetDrawMode(SpriteDrawMode::Sliced);
    s.SetSize({4, 1.5f});
    auto& u = Put(t, -1, 0);
    u.SetDrawMode(SpriteDrawMode::Tiled);
    u.SetSize({4.3f, 2});
    auto& g = Put(t, 4, 0);
    auto m = Material::TryCreate("Custom/SpriteGlowGrayTint");
    g.SetSharedMaterial(*m);
    m->SetVector(PropertyIdOf("_SpritePixelSize"), {128, 128, 0, 0});
    m->SetFloat(PropertyIdOf("_OutlineWidth"), 12);
    m->SetColor(PropertyIdOf("_GlowColor"), {3, 3, 1, 0.9f});
    g.Transform().SetLocalScale({1.2f, 1.2f, 1});
    Put(t, 4, 0).SetSortingOrder(1);
    StepAndCapture(0.4);
    Save("render/gallery");
}

}  // namespace
}  // namespace engine
