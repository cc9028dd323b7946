/*
 * Tests the variant runtime, its components and the text sprites against the shipped profile,
 * which the fixture edits in place. The runtime caches what it reads, so edits must come before
 * the first question or be followed by Reset. The text case also builds a sprite profile in a
 * temporary folder and follows a label's text through to its layout.
 */
#include "core/variants/content_variant_components.h"

#include "core/variants/content_variant_text.h"
#include "engine/content/assets.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/world.h"
#include "engine/ui/text/label.h"

#include <gtest/gtest.h>

#include <filesystem>

namespace game {
namespace {

// Changes the shipped profile and puts it back.
struct ContentVariantTest : testing::Test {
    // Drops whatever was cached earlier, so the first question in a test reads the edited profile.
    ContentVariantTest() : profile(*Load<ContentVariantProfile>(ContentVariantProfile::ResourcePath)) {
        before = {profile.mode, profile.fixedLocaleCode};
        ContentVariantRuntime::Reset();
    }
    ~ContentVariantTest() override {
        profile.mode = before.first;
        profile.fixedLocaleCode = before.second;
        // The overrides point to the fixture's own sprites, which are destroyed right after this
        // body, so they must not stay in the shared profile.
        profile.spriteOverrides.clear();
        profile.disabledEffectKeys = effects;
        ContentVariantRuntime::Reset();
    }
    // Asks twice, because a failed read must not be cached: the second question has to fail with
    // the same message.
    void ExpectFailure(const char* message) const {
        for (int i = 0; i < 2; ++i) try {
                ContentVariantRuntime::IsLanguageLocked();
                FAIL() << message;
            } catch (const Error& error) {
                EXPECT_EQ(error.Message(), message);
            }
    }
    // A reference, not a copy: edits have to reach the object that the runtime loads.
    ContentVariantProfile& profile;
    std::pair<ContentVariantMode, std::string> before;
    // Initialised from the profile, so it must be declared after it.
    const std::vector<std::string> effects{profile.disabledEffectKeys};
    Sprite a{"a", nullptr, {.rect = {0, 0, 1, 1}}}, b{"b", nullptr, {.rect = {0, 0, 1, 1}}};
};

// Sets no mode and so relies on the shipped profile being standard. The override and the disabled
// key are present but must have no effect.
TEST_F(ContentVariantTest, TheStandardVariantChangesNothing) {
    profile.spriteOverrides = {{&a, &b}};
    profile.disabledEffectKeys = {"Combat.EnemyDeath"};
    EXPECT_EQ(ContentVariantRuntime::ResolveSprite(&a), &a);
    EXPECT_TRUE(ContentVariantRuntime::IsEffectAllowed("Combat.EnemyDeath"));
    EXPECT_EQ(ContentVariantRuntime::FixedLocaleCode(), "zh-Hans-x-reviewed");
}

TEST_F(ContentVariantTest, TheReviewedVariantSwapsPicturesAndStopsEffects) {
    profile.mode = ContentVariantMode::MainlandReviewed;
    profile.spriteOverrides = {{&a, &b}};
    profile.disabledEffectKeys = {"Combat.TowerDeath"};
    EXPECT_TRUE(ContentVariantRuntime::IsLanguageLocked());
    // Index 3 stands for Combat.TowerDeath, which is disabled above. 0 and 9 have no key and stay
    // allowed.
    EXPECT_FALSE(ContentVariantEffects::IsParticleAllowed(3));
    EXPECT_TRUE(ContentVariantEffects::IsParticleAllowed(0));
    EXPECT_TRUE(ContentVariantEffects::IsParticleAllowed(9));

    World world;
    SceneObject& object = world.Create("Icon");
    auto& renderer = object.Add<SpriteRenderer>();
    // The picture must be set before the component is added, since OnCreate takes the original
    // from the renderer.
    renderer.SetSprite(&a);
    object.Add<ContentVariantSprite>();
    EXPECT_EQ(renderer.Sprite(), &b);
}

TEST_F(ContentVariantTest, TheReviewedVariantSwapsThePicturesInTexts) {
    const auto original = MakeDataAsset<SpriteSheet>("Blood"),
               replacement = MakeDataAsset<SpriteSheet>("Paint");
    // The process id keeps test runs at the same time out of each other's folder.
    const FilePath folder =
        std::filesystem::temp_directory_path() / ("variant_test_" + std::to_string(getpid()));
    std::filesystem::create_directories(folder / "ContentVariants");
    // The file only names the class. The mapping is filled in memory below, because its sheets
    // exist only in this test.
    WriteFile(folder / "ContentVariants/TextSprites.json", R"({"class": "ContentVariantTextSpriteProfile"})");
    SetContentFolders({folder});
    Load<ContentVariantTextSpriteProfile>(ContentVariantTextSpriteProfile::ResourcePath)->Overrides = {
        {original.get(), replacement.get()}};
    // ResolveText loads the same path later, when the folder is gone, so the test relies on Load
    // handing back the object edited above.
    SetContentFolders({"content", "build/assets"});
    std::filesystem::remove_all(folder);

    // In order: a tag with more attributes, one with blanks around "=", a sheet without a
    // replacement, and the name= form, which isn't rewritten.
    const std::string text =
        R"(<sprite="Blood" index=0> <sprite = "Blood"> <sprite="Coin"> <sprite name="Blood">)";
    EXPECT_EQ(ContentVariantTextSprites::ResolveText(text), text);
    profile.mode = ContentVariantMode::MainlandReviewed;
    // Only the runtime is reset, not the text sprites, whose own Reset would raise the number in
    // the alias from 0 to 1.
    ContentVariantRuntime::Reset();
    const std::string resolved = ContentVariantTextSprites::ResolveText(text);
    EXPECT_EQ(resolved, R"(<sprite="ContentVariant_0_Blood" index=0> <sprite = "ContentVariant_0_Blood"> )"
                        R"(<sprite="Coin"> <sprite name="Blood">)");
    EXPECT_EQ(ContentVariantTextSprites::ResolveAsset("ContentVariant_0_Blood"), replacement.get());
    EXPECT_FALSE(ContentVariantTextSprites::ResolveAsset("Coin"));

    World world;
    auto& label = world.Create("Label").Add<Label>();
    label.Object().Add<ContentVariantText>();
    label.SetText(text);
    // The layout sees the alias, while Text still returns what was set.
    EXPECT_EQ(label.Layout().Markup().sprites.at(0).sheet, "ContentVariant_0_Blood");
    EXPECT_EQ(label.Text(), text);
    ContentVariantTextSprites::Reset();
    EXPECT_FALSE(ContentVariantTextSprites::ResolveAsset("ContentVariant_0_Blood"));
}

TEST_F(ContentVariantTest, WrongProfilesFailAtEveryQuestion) {
    // No Reset is needed between these cases, since each failed read leaves the cache empty.
    profile.mode = static_cast<ContentVariantMode>(7);
    ExpectFailure("内容版本 Mode 无效。");
    profile.mode = ContentVariantMode::MainlandReviewed;
    profile.fixedLocaleCode = " ";
    ExpectFailure("过审版本未配置固定 Locale。");
    profile.fixedLocaleCode = "zh";
    // The same pair twice is still a duplicate original.
    profile.spriteOverrides = {{&a, &b}, {&a, &b}};
    ExpectFailure("内容版本素材映射存在空引用或重复原图。");
}

}  // namespace
}  // namespace game
