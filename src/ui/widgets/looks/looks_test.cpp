/*
 * Checks which images get a rarity's material, the warnings given when none can be set, and the
 * mesh of the ring that shows a skill's level. Both tests build their widgets on the fixture's
 * canvas. The log is captured throughout, so that the warnings can be compared by their text.
 */
#include "core/logging/game_log.h"
#include "engine/render/material.h"
#include "field/grid/input/input_fixture.h"
#include "ui/widgets/looks/rarity_color_controller.h"
#include "ui/widgets/looks/skill_level_ring.h"

namespace game {
namespace {

struct LooksTest : InputFixture {
    SceneObject& canvas = AddCanvas().Object();
    LogCapture log;
};

TEST_F(LooksTest, TintsOnlyMarkedPictures) {
    const auto marked = Material::TryCreate("Custom/S_UI"), gold = Material::TryCreate("UI/Default");
    // The plain image has no material, so the search by shader must pass it over.
    Image &frame = AddImage(canvas, "Frame", {}), &plain = AddImage(canvas, "Plain", {});
    frame.SetMaterial(marked.get());
    auto& card = canvas.Add<RarityColorController>();
    card.rarityMappings = {{EItemRarity::Rank5, gold.get()}};

    // The number counts from 1 while the enum's values count from 0, so 5 means Rank5.
    card.SetRarityByInt(5);
    EXPECT_EQ(frame.Material(), gold.get());
    EXPECT_EQ(plain.Material(), nullptr);
    card.ClearMaterials();
    EXPECT_EQ(frame.Material(), nullptr);
    // Found once, it stays a member.
    card.SetMaterial(gold.get());
    EXPECT_EQ(frame.Material(), gold.get());

    // Rank3 has no mapping, and 0 and 7 lie outside 1 to 6; none of these calls may touch the
    // frame.
    card.SetRarity(EItemRarity::Rank3);
    card.SetRarityByInt(0);
    card.SetRarityByInt(7);
    card.SetMaterial(nullptr);
    // The new search looks at the materials worn now. The frame wears the gold one, whose shader
    // isn't the one sought, so nothing is found and the next call warns.
    card.RefreshRenderers();
    card.SetRarity(EItemRarity::Rank5);
    for (const char* message :
         {"[RarityColorController] 未找到稀有度 Rank3 对应的材质",
          "[RarityColorController] 稀有度值超出范围: 0，应在1-6之间",
          "[RarityColorController] 稀有度值超出范围: 7，应在1-6之间",
          "[RarityColorController] 尝试设置空材质", "[RarityColorController] 没有找到目标渲染器"})
        EXPECT_TRUE(log.Has(LogType::Warning, message)) << message;
    EXPECT_EQ(frame.Material(), gold.get());
}

TEST_F(LooksTest, ARingHasAnArcForEachLevel) {
    auto& ring = AddRect(canvas, "Ring", {0, 0, 100, 100}).Add<SkillLevelRing>();
    ring.SetLevel(2, 4);
    const auto& vertices = ring.Mesh().Vertices();
    // Each arc has 61 pairs of an outer and an inner vertex. Between them lie 60 quads, or 120
    // triangles.
    ASSERT_EQ(vertices.size(), 4 * 122u);
    EXPECT_EQ(ring.Mesh().Indices().size(), 4 * 120 * 3u);
    const auto near = [](const Vertex& vertex, float x, float y) {
        EXPECT_NEAR(vertex.position.x, x, 1e-3f);
        EXPECT_NEAR(vertex.position.y, y, 1e-3f);
    };
    // The first pair is at the top: the outer edge at 50, half the rect's width, and the inner one
    // 6 further in.
    near(vertices[0], 0, 50);
    near(vertices[1], 0, 44);
    // The second begins at the right.
    near(vertices[122], 50, 0);
    // Vertex 122 opens the second arc, the last one filled at level 2; 244 opens the third.
    EXPECT_EQ(vertices[122].color, ring.filledColor);
    EXPECT_EQ(vertices[244].color, ring.unfilledColor);

    // A level above the maximum and a maximum of 0 still give one arc, and it is filled.
    ring.SetLevel(9, 0);
    ASSERT_EQ(ring.Mesh().Vertices().size(), 122u);
    EXPECT_EQ(ring.Mesh().Vertices()[0].color, ring.filledColor);
    EXPECT_FALSE(ring.Raycast({50, 50}, nullptr));
}

}  // namespace
}  // namespace game
