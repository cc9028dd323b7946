/*
 * Checks landing and overlap by stepping a real world and comparing positions and the names that
 * handlers noted. One test lets a letter hang, fall on a box and then on the ground; the other
 * leads a trigger into a letter, parts them and lets them meet again.
 */
#include "engine/bodies/falling_boxes.h"

#include <gtest/gtest.h>

namespace engine {
namespace {

struct FallingBoxesTest : ::testing::Test {
    SolidBox& Box(const char* name, Vector3 position, Vector3 size) {
        SceneObject& object = world.Create(name);
        object.Transform().SetPosition(position);
        return object.Add<SolidBox>([size](SolidBox& box) { box.size = size; });
    }
    // Notes the names of what its box meets.
    FallingBody& Letter(const char* name, Vector3 position) {
        SolidBox& box = Box(name, position, {1, 1, 1});
        FallingBody& body = box.Object().Add<FallingBody>();
        body.collisionEntered.Add(&body, [this](SolidBox& other) { hits.push_back(other.Name()); });
        body.triggerEntered.Add(&body, [this](SolidBox& other) { entries.push_back(other.Name()); });
        return body;
    }
    void Steps(int count) {
        for (int i = 0; i < count; ++i) world.Step(FrameClock::kFixedStep);
    }
    World world;
    std::vector<std::string> hits, entries;
};

using Names = std::vector<std::string>;

TEST_F(FallingBoxesTest, ALetterHangsFallsLandsAndFallsOnWhenTheBoxBelowGoes) {
    Box("BG ground", {0, -2, 0}, {20, 0.02f, 20});
    SolidBox& enemy = Box("Enemy", {0.2f, -1, 0}, {1, 1, 1});
    FallingBody& letter = Letter("W", {0, 5, 0});
    letter.isKinematic = true;
    Steps(20);
    EXPECT_EQ(letter.Position(), Vector3(0, 5, 0));
    FallingBody::SetKinematicBelow(letter.Object(), false);
    Steps(100);
    // The enemy's top is at -1 + 0.5 = -0.5, so the letter's centre comes to rest at 0, plus the
    // gap of 0.001 that the tolerance allows for.
    EXPECT_NEAR(letter.Position().y, 0, 0.002f);
    EXPECT_EQ(hits, Names{"Enemy"});
    enemy.SetEnabled(false);
    // So fast that one step is longer than the letter and the ground together.
    letter.SetPosition({0, 5, 0});
    letter.velocity = {0, -400, 0};
    Steps(1);
    // With the enemy disabled only the ground is left: its top is at -2 + 0.01 = -1.99, and half a
    // letter above that is -1.49.
    EXPECT_NEAR(letter.Position().y, -1.49f, 0.002f);
    Steps(20);
    EXPECT_NEAR(letter.Position().y, -1.49f, 0.002f);
    EXPECT_EQ(hits, (Names{"Enemy", "BG ground"}));
}

TEST_F(FallingBoxesTest, AnEnemyWalksIntoALandedLetter) {
    FallingBody& letter = Letter("W", {0, 0, 0});
    letter.isKinematic = true;
    FallingBody& enemy = Letter("Enemy", {3, 0, 0});
    enemy.isKinematic = true;
    enemy.Get<SolidBox>().isTrigger = true;
    enemy.MoveTo({0.9f, 0, 0});
    EXPECT_EQ(enemy.Position(), Vector3(3, 0, 0));
    Steps(3);
    EXPECT_EQ(enemy.Position(), Vector3(0.9f, 0, 0));
    // At 0.9 apart, boxes of width 1 overlap by 0.1. The letter's box was made first, so its body
    // is told first and notes "Enemy".
    EXPECT_EQ(entries, (Names{"Enemy", "W"}));
    // In depth they pass each other.
    enemy.SetPosition({0, 0, 5});
    // This step must see them apart, or the pair would still count as touching and not be told
    // again.
    Steps(1);
    enemy.SetPosition({0, 0, 0.5f});
    letter.triggerEntered.Add(&letter, [&](SolidBox& other) { world.DestroyNow(other.Object()); });
    Steps(2);
    // The letter notes the enemy before its second handler destroys it. The enemy is then told
    // nothing, so no second "W" follows.
    EXPECT_EQ(entries, (Names{"Enemy", "W", "Enemy"}));
}

}  // namespace
}  // namespace engine
