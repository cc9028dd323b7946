/*
 * Checks sprite loading from end to end: a fresh content folder gets page files, pictures, prefabs
 * and materials, and sprites are then loaded from it by name and through prefabs. The tests
 * compare the geometry worked out from the page files and count the log entries. SetContentFolders
 * comes after the files are written, so that the loader finds them when it looks for pages. The
 * folder is removed before and after each test, so that no files carry over.
 */
#include "engine/base/log.h"
#include "engine/content/assets.h"
#include "engine/content/content_faults.h"
#include "engine/content/instantiate.h"
#include "engine/render/bitmap.h"
#include "engine/render/material.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/world.h"
#include "engine/storage/persistent_directory.h"

#include <gtest/gtest.h>

namespace engine {
namespace {

class SpriteFiles : public ::testing::Test {
protected:
    SpriteFiles() : folder_(PersistentDirectory() / "sprite_files") {
        std::filesystem::remove_all(folder_);
        for (const char* name : {"Art", "Prefabs", "Materials"}) CreateFolder(folder_ / name);
        // 4 by 8 pixels, so 32 colours. The page file must state the same size, or the loader
        // refuses the picture.
        Bitmap page{4, 8, std::vector<Color32>(32, {255, 0, 0, 255})};
        page.Save(folder_ / "Art" / "atlas_00.png");
        WriteFile(folder_ / "Art" / "atlas_00.json",
                  std::string_view(R"({"page": "atlas_00.png", "width": 4, "height": 8,
            "filter": "bilinear", "sprites": [{"name": "Sprites/Towers/T_Test", "rect": [1, 1, 2, 3], "pivot": [0.5, 0],
            "pixelsPerUnit": 2, "border": [1, 0, 0, 0]}]})"));
        Bitmap{4, 4, std::vector<Color32>(16)}.Save(folder_ / "Art" / "Alone.png");
        // The other form of page file, with a list under "pages".
        WriteFile(folder_ / "Art" / "single.json",
                  std::string_view(R"({"pages": [{"page": "Alone.png", "width": 4, "height": 4, "sprites": [
            {"name": "Sprites/Skills/Alone", "rect": [1, 0, 2, 2], "pivot": [0, 0], "pixelsPerUnit": 1,
            "border": [0, 0, 0, 0]}]}]})"));
        WriteFile(folder_ / "Prefabs" / "Tower.json", std::string_view(R"({"name": "Tower", "components": {
            "SpriteRenderer": {"sprite": "Sprites/Towers/T_Test", "sortingLayer": "Unit", "sortingOrder": 7,
            "material": "Materials/M_Glow"}}})"));
        WriteFile(folder_ / "Prefabs" / "Ghost.json", std::string_view(R"({"name": "Ghost", "components": {
            "SpriteRenderer": {"sprite": "Sprites/Towers/T_Nobody"}}})"));
        WriteFile(
            folder_ / "Materials" / "M_Glow.json",
            std::string_view(
                R"({"shader": "Sprites/Default", "values": {"_Glow": 2, "_GlowColor": [2, 1, 0, 1]}})"));
        WriteFile(folder_ / "Materials" / "M_Lost.json",
                  std::string_view(R"({"shader": "Custom/Nobody", "values": {"_X": 1}})"));
        SetContentFolders({folder_});
    }
    ~SpriteFiles() override { std::filesystem::remove_all(folder_); }
    FilePath folder_;
};

TEST_F(SpriteFiles, AreFoundByNameAndShownByTemplates) {
    const Ref<Sprite> sprite = Load<Sprite>("Sprites/Towers/T_Test");
    ASSERT_TRUE(sprite);
    EXPECT_EQ(sprite->PixelRect(), (Rect{1, 4, 2, 3})) << "files count from the top";
    // 2 by 3 pixels at 2 per unit are 1 by 1.5 units. With the pivot at the bottom middle the
    // centre is at y 0.75, and the extents are half the size.
    EXPECT_EQ(sprite->Bounds(), (Bounds{{0, 0.75f, 0}, {0.5f, 0.75f, 0}}));
    EXPECT_EQ(sprite->Name(), "T_Test");
    EXPECT_FALSE(sprite->Texture()->IsReadable());
    EXPECT_EQ(LoadAll<Sprite>("Sprites/Towers").size(), 1u);
    const Ref<Sprite> alone = Load<Sprite>("Sprites/Skills/Alone");
    ASSERT_TRUE(alone);
    EXPECT_EQ(alone->PixelRect(), (Rect{1, 2, 2, 2}));
    EXPECT_EQ(alone->Texture()->Width(), 4);
    EXPECT_NE(alone->Texture(), sprite->Texture());

    World world;
    const Ref<SceneObject> tower = Load<SceneObject>("Prefabs/Tower");
    ASSERT_TRUE(tower);
    const auto& renderer = Instantiate(*tower).Get<SpriteRenderer>();
    EXPECT_EQ(renderer.Sprite(), sprite.Get());
    EXPECT_EQ(renderer.SortingLayerName(), "Unit");
    EXPECT_EQ(renderer.SortingOrder(), 7);
    EXPECT_EQ(renderer.SharedMaterial()->GetFloat(PropertyIdOf("_Glow")), 2);

    // A missing picture is told once; the game goes on.
    LogCapture log;
    EXPECT_FALSE(Load<Sprite>("Sprites/Towers/T_Nobody"));
    EXPECT_TRUE(log.Entries().empty());
    const Ref<SceneObject> ghost = Load<SceneObject>("Prefabs/Ghost");
    ASSERT_TRUE(ghost);
    EXPECT_TRUE(ghost->Get<SpriteRenderer>().Sprite());
    EXPECT_EQ(log.Count(LogType::Warning), 1);
    EXPECT_EQ(log.Entries().size(), 1u);
}

// A record that names a picture, such as a catalogue of skins, would be lost with it.
TEST_F(SpriteFiles, APictureThatCannotBeReadIsAPlainOneOfItsSize) {
    const std::string whole = ReadTextFile(folder_ / "Art" / "atlas_00.png");
    // An empty file, a cut-off one and one of zeros. Their sizes, 0, 10 and 60, keep the names
    // apart, so each round meets a page that hasn't been tried yet.
    for (const std::string& damaged : {std::string(), whole.substr(0, 10), std::string(60, '\0')}) {
        const std::string name = "Damaged" + std::to_string(damaged.size());
        WriteFile(folder_ / "Art" / (name + ".png"), damaged);
        WriteFile(
            folder_ / "Art" / (name + ".json"),
            R"({"page": ")" + name + R"(.png", "width": 40, "height": 80, "sprites": [{"name": "Sprites/)" +
                name +
                R"(", "rect": [10, 10, 20, 30], "pivot": [0.5, 0], "pixelsPerUnit": 10, "border": [0, 0, 0, 0]}]})");
        WriteFile(
            folder_ / "Prefabs" / (name + ".json"),
            R"({"name": "Tower", "components": {"SpriteRenderer": {"sprite": "Sprites/)" + name + R"("}}})");
        // Makes the loader look again, since the new page file isn't in its index yet.
        SetContentFolders({folder_});
        LogCapture log;
        const Ref<SceneObject> tower = Load<SceneObject>("Prefabs/" + name);
        ASSERT_TRUE(tower) << name;
        const Sprite* sprite = tower->Get<SpriteRenderer>().Sprite();
        ASSERT_TRUE(sprite);
        // 20 pixels at 10 per unit. The numbers come from the page file, so the plain picture can
        // take this width although the real one couldn't be read.
        EXPECT_EQ(sprite->Size().x, 2);
        EXPECT_EQ(sprite->Pivot(), (Vector2{0.5f, 0}));
        EXPECT_EQ(log.Count(LogType::Warning), 1);
        EXPECT_EQ(log.Entries().size(), 1u);
        // An unreadable picture is only a warning and doesn't count as a fault of the content.
        EXPECT_TRUE(IsContentWhole());
    }
}

TEST_F(SpriteFiles, AMaterialWithAnUnknownShaderIsAContentFault) {
    LogCapture log;
    EXPECT_FALSE(Load<Material>("Materials/M_Lost"));
    ASSERT_EQ(log.Entries().size(), 1u);
    EXPECT_NE(log.Entries()[0].message.find("there is no such shader"), std::string::npos);
}

}  // namespace
}  // namespace engine
