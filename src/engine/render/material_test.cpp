/*
 * Checks how property sets, materials and sprite renderers behave together. Tests that need a
 * renderer build it in a World of their own and compare its answers without drawing a frame. The
 * property ids at the top are shared by the tests.
 */
#include "engine/render/sprite_renderer.h"
#include "engine/scene/world.h"

#include <gtest/gtest.h>

namespace engine {
namespace {

const PropertyId kGlowColor = PropertyIdOf("_GlowColor"), kBaseColor = PropertyIdOf("_BaseColor"),
                 kBlend = PropertyIdOf("_BlendAmount"), kGlow = PropertyIdOf("_Glow");

TEST(PropertySets, ReadChangeApplyKeepsWhatOthersWrote) {
    World world;
    SpriteRenderer& renderer = world.Create("Unit").Add<SpriteRenderer>();
    PropertySet a, b, c, saved;
    // Applying replaces the renderer's whole set, so a writer reads first, changes its own entry
    // and applies the result. That is how b picks up the glow colour of a before it adds the base
    // colour.
    renderer.ReadProperties(a);
    a.SetColor(kGlowColor, {2, 1, 0, 1});
    renderer.ApplyProperties(a);
    renderer.ReadProperties(b);
    b.SetColor(kBaseColor, {1, 0, 0, 1});
    renderer.ApplyProperties(b);
    renderer.ReadProperties(saved);
    // Applied without reading first, c wipes both colours; applying saved brings them back and
    // drops the blend amount in turn.
    c.SetFloat(kBlend, 1);
    renderer.ApplyProperties(c);
    renderer.ApplyProperties(saved);

    PropertySet now;
    now.SetFloat(kGlow, 3);
    renderer.ReadProperties(now);
    EXPECT_EQ(now.GetColor(kGlowColor), (Color{2, 1, 0, 1}));
    EXPECT_EQ(now.GetColor(kBaseColor), (Color{1, 0, 0, 1}));
    EXPECT_FALSE(now.Has(kBlend));
    EXPECT_FALSE(now.Has(kGlow)) << "the caller's own values are emptied first";
    renderer.ApplyProperties({});
    EXPECT_FALSE(renderer.HasProperties());
}

TEST(Materials, OwnCopyIsMadeOnceAndLeavesTheSharedOneAlone) {
    World world;
    const std::unique_ptr<Material> shared = Material::TryCreate("Sprites/Default");
    shared->SetFloat(kGlow, 1);
    SpriteRenderer& renderer = world.Create("Unit").Add<SpriteRenderer>();
    renderer.SetSharedMaterial(*shared);
    EXPECT_EQ(renderer.SharedMaterial(), shared.get());
    // The first call swaps the shared material for a copy, and the next one returns that same
    // copy.
    Material& own = renderer.OwnMaterial();
    own.SetFloat(kGlow, 5);
    EXPECT_EQ(&renderer.OwnMaterial(), &own);
    EXPECT_EQ(renderer.SharedMaterial(), &own);
    EXPECT_EQ(shared->GetFloat(kGlow), 1);
    // A Ref tests false once its target is gone, which shows below that the copy was destroyed.
    const Ref<Material> remembered = own;
    renderer.SetSharedMaterial(*shared);
    EXPECT_EQ(renderer.SharedMaterial(), shared.get());
    EXPECT_FALSE(remembered) << "the copy dies when another material is assigned";
}

TEST(Materials, IgnoreWhatTheirShaderLacks) {
    EXPECT_EQ(Material::TryCreate("Custom/NoSuchShader"), nullptr);
    const std::unique_ptr<Material> material = Material::TryCreate("UI/Default");
    // This shader has no such property, so the write is dropped and the read gives 0, not 5.
    material->SetFloat(kGlow, 5);
    EXPECT_FALSE(material->Has(kGlow));
    EXPECT_EQ(material->GetFloat(kGlow), 0);
    EXPECT_EQ(PropertyIdOf("_Glow"), kGlow);
}

TEST(SpriteRenderers, AnswerWhileInactive) {
    World world;
    SceneObject& object = world.Create("Unit");
    object.SetActive(false);
    object.Transform().SetPosition({1, 2, 3});
    SpriteRenderer& renderer = object.Add<SpriteRenderer>();
    EXPECT_EQ(renderer.Bounds(), (Bounds{{1, 2, 3}, {}})) << "without a sprite the bare position";
    Texture texture("T", 20, 10);
    Sprite sprite("S", texture, {.rect = {0, 0, 20, 10}, .pivot = {0, 0}, .pixelsPerUnit = 10});
    renderer.SetSprite(sprite);
    // 20 by 10 pixels at 10 per unit make 2 by 1 units. With the pivot in the lower left corner,
    // the centre lies at (1 + 1, 2 + 0.5), and the extents are half the size.
    EXPECT_EQ(renderer.Bounds(), (Bounds{{2, 2.5f, 3}, {1, 0.5f, 0}}));
    renderer.SetFlipX(true);
    // Flipping mirrors about the pivot: the centre goes from 1 right of x = 1 to 1 left of it.
    EXPECT_EQ(renderer.Bounds(), (Bounds{{0, 2.5f, 3}, {1, 0.5f, 0}}));

    SpriteRenderer& copy = world.Create("Copy").Add<SpriteRenderer>();
    renderer.SetColor({1, 0, 0, 1});
    renderer.OwnMaterial().SetFloat(kGlow, 2);
    copy.CopyLookFrom(renderer);
    EXPECT_EQ(copy.Color(), (Color{1, 0, 0, 1}));
    EXPECT_EQ(copy.SharedMaterial()->GetFloat(kGlow), 2);
    EXPECT_NE(copy.SharedMaterial(), renderer.SharedMaterial());
}

}  // namespace
}  // namespace engine
