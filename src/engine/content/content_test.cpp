/*
 * Tests how scenes, prefabs and records are loaded, copied, checked and compared with a list. Most
 * tests write small JSON files into a temporary folder that the fixture makes the game's content,
 * then look at the loaded objects, the log or the content faults. Watcher and Recipe are
 * registered like the game's own classes, so the JSON can name them and set their fields. Since
 * loaded assets outlive a change of folders, the fixture forgets them at the end of each test.
 */
#include "engine/base/git_sum.h"
#include "engine/base/log.h"
#include "engine/content/assets.h"
#include "engine/content/content_check.h"
#include "engine/content/content_faults.h"
#include "engine/content/content_list.h"
#include "engine/content/content_watch.h"
#include "engine/content/demo/demo_components.h"
#include "engine/content/instantiate.h"
#include "engine/content/scene_files.h"
#include "engine/registry/register.h"
#include "engine/scene/world.h"
#include "engine/storage/persistent_directory.h"

#include <gtest/gtest.h>

namespace engine {
namespace {

// Knows a part of its own tree and something outside.
class Watcher : public Component {
public:
    Ref<SceneObject> part;
    Ref<Spinner> spinner;
    Ref<SceneObject> outside;
    std::vector<Ref<Component>> all;
    // What the hook saw, kept so that a test can tell whether the references and children were
    // there by then.
    std::string seen;
    int created = 0;
    int Patience() const { return patience_; }
    // Throws on purpose for a negative value: the "setter" case below expects the message with
    // file and place before it.
    void SetPatience(int patience) {
        if (patience < 0) ThrowArgument("Nobody has less than none.");
        patience_ = patience;
    }
    void OnCreate() override {
        ++created;
        seen = (part ? part->Name() : "none") + std::to_string(Object().ChildCount());
    }

private:
    int patience_ = 1;
};
// The strings are the names used in JSON. Patience goes through its setter, so a loaded value
// meets the same check as one set in code.
REGISTER_TYPE(Watcher)
    .Field("part", &Watcher::part)
    .Field("spinner", &Watcher::spinner)
    .Field("outside", &Watcher::outside)
    .Field("all", &Watcher::all)
    .Property("patience", &Watcher::Patience, &Watcher::SetPatience);

class Recipe : public DataAsset {
public:
    std::string ID;
    std::int32_t price = 5;
    Ref<Recipe> next;
    Ref<SceneObject> model;
    // A record without an "ID" takes its file's name: "SO/Soups/B" becomes "B".
    void OnAssetEnabled() override {
        if (ID.empty()) ID = AssetName();
    }
};
REGISTER_TYPE(Recipe)
    .Field("ID", &Recipe::ID)
    .Field("price", &Recipe::price)
    .Field("next", &Recipe::next)
    .Field("model", &Recipe::model);
class RareRecipe : public Recipe {
public:
    float glow = 1;
};
// Through the base a RareRecipe also reads "ID", "price", "next" and "model".
REGISTER_TYPE(RareRecipe).Base<Recipe>().Field("glow", &RareRecipe::glow);

// Files written by a test, in place of the game's.
class ContentTest : public testing::Test {
protected:
    // Sets the folders anew after each write, because the index is made once and wouldn't know the
    // new file. This also empties the content faults.
    void Write(const std::string& path, std::string_view text) {
        CreateFolder((folder_.Path() / path).parent_path());
        WriteFile(folder_.Path() / path, text);
        SetContentFolders({folder_.Path()});
    }
    // The body runs before the members go, so the assets are forgotten while world_ and folder_
    // still exist.
    ~ContentTest() override {
        ForgetLoadedAssets();
        SetContentFolders({"content"});
    }

    TemporaryDataFolder folder_;
    World world_;
};

TEST(SceneFile, RunsTemplatesOverridesAndBoundOperations) {
    // A relative path: the test has to run from the top of the source tree.
    SetContentFolders({"src/engine/content/test_content"});
    World world;
    ConnectSceneFiles(world);
    ASSERT_TRUE(world.LoadSceneNow("Windmills"));
    const auto angle = [&](const char* mill) {
        return world.FindByName(mill)->FindChild("Blades")->Transform().Angle();
    };
    // Ten steps of 0.1 make one second, so the angles checked next are also the speeds in degrees
    // per second: 45 and 180.
    for (int i = 0; i < 10; ++i) world.Step(0.1);
    EXPECT_NEAR(angle("Windmill"), 45, 0.01);
    EXPECT_NEAR(angle("Fast windmill"), 180, 0.01);
    EXPECT_TRUE(world.FindByName("Tower"));
    // Three seconds have passed after these. At 45 degrees a second the first mill reaches 90
    // after two and is back near 45 after three. One step is 4.5 degrees, which the tolerance of 5
    // covers.
    for (int i = 0; i < 20; ++i) world.Step(0.1);
    // Turned round after two seconds, slowed down, and the tower switched off.
    EXPECT_NEAR(angle("Windmill"), 45, 5);
    EXPECT_NEAR(angle("Fast windmill"), 10, 20);
    EXPECT_FALSE(world.FindByName("Windmill")->FindChild("Tower")->IsActive());
}

TEST(ContentFolders, AreFoundFromTheProgramAndNamedWhenMissing) {
    const TemporaryDataFolder root;
    // The program lies three levels below the tree, as the search expects. It needn't exist, since
    // only its path is used.
    const FilePath tree = root.Path() / "tree", program = tree / "build" / "release" / "game";
    try {
        FindContentFolders(program, root.Path() / "elsewhere");
        FAIL();
    } catch (const Error& error) {
        // With nothing found, the error has to name all three places: beside the program, in its
        // tree and in the working folder.
        for (const FilePath& place : {tree / "build" / "release", tree, root.Path() / "elsewhere"})
            EXPECT_NE(std::string(error.what()).find((place / "content").string()), std::string::npos)
                << place;
    }
    std::filesystem::create_directories(tree / "content");
    const std::vector<FilePath> ofTree{tree / "content", tree / "build" / "assets"};
    EXPECT_EQ(FindContentFolders(program, "/"), ofTree);
    // Nothing leads from this program to the tree, so the working folder has to.
    EXPECT_EQ(FindContentFolders("/nowhere/test", tree), ofTree);
    // A folder beside the program comes before both trees and is returned alone, without
    // "build/assets".
    std::filesystem::create_directories(tree / "build" / "release" / "content");
    EXPECT_EQ(FindContentFolders(program, tree),
              std::vector<FilePath>{tree / "build" / "release" / "content"});
}

TEST_F(ContentTest, DamagedSceneGivesOneLineWithPlaceAndObject) {
    // Each case becomes a scene file named after "what". Lines and columns count from 1, and for a
    // wrong member the place is that of its value: in "member" the key "postion" begins at column
    // 28 and its value at 39, which the message names. For "syntax" the test fixes just the file
    // name, not the parser's words.
    const struct {
        const char* what;
        const char* text;
        const char* message;
    } cases[] = {
        {"field", R"({"objects": [{"name": "A", "children": [
            {"name": "B", "components": {"Spinner": {"degreesPerSecnd": 4}}}]}]})",
         "Scenes/field.json:2:73: A/B: Spinner has no field 'degreesPerSecnd'"},
        {"type", R"({"objects": [{"name": "A", "components": {"Spinner": {"degreesPerSecond": "fast"}}}]})",
         "Scenes/type.json:1:75: A: Spinner's 'degreesPerSecond' must be of type Single, not 'fast'"},
        {"class", R"({"objects": [{"name": "A", "components": {"Spiner": {}}}]})",
         "Scenes/class.json:1:53: A: there is no component 'Spiner'; a new one needs REGISTER_TYPE"},
        {"member", R"({"objects": [{"name": "A", "postion": [1, 2]}]})",
         "Scenes/member.json:1:39: A: an object has no 'postion'"},
        {"template", R"({"objects": [{"template": "Prefabs/None"}]})",
         "Scenes/template.json:1:27: Object: there is no SceneObject 'Prefabs/None'"},
        {"reference", R"({"objects": [{"name": "A", "components": {"Watcher": {"part": "A/Lost"}}}]})",
         "Scenes/reference.json:1:63: A: there is no SceneObject 'A/Lost'"},
        {"setter", R"({"objects": [{"name": "A", "components": {"Watcher": {"patience": -1}}}]})",
         "Scenes/setter.json:1:67: A: Watcher's 'patience': Nobody has less than none."},
        {"operation", R"({"objects": [{"name": "A", "components": {"Spinner": {}, "Countdown": {
            "elapsed": [{"call": "Spinner.Revers"}]}}}]})",
         "Scenes/operation.json:2:34: A: Spinner has no operation 'Revers'"},
        {"target", R"({"objects": [{"name": "A", "components": {"Spinner": {}, "Countdown": {
            "elapsed": [{"call": "Spinner.Reverse", "target": "Lost"}]}}}]})",
         "Scenes/target.json:2:63: A: there is no SceneObject 'Lost'"},
        {"argument", R"({"objects": [{"name": "A", "components": {"Spinner": {}, "Countdown": {
            "elapsed": [{"call": "Spinner.SetSpeed"}]}}}]})",
         "Scenes/argument.json:2:25: A: 'SetSpeed' takes a Single that this event doesn't bring: give it in "
         "'with'"},
        {"syntax", "{\"objects\": [\n  {\"name\": }]}", "Scenes/syntax.json: "},
    };
    ConnectSceneFiles(world_);
    for (const auto& test : cases) {
        Write("Scenes/" + std::string(test.what) + ".json", test.text);
        // A new capture for each case, so that the count of one below means one line per damaged
        // scene.
        LogCapture log;
        EXPECT_FALSE(world_.LoadSceneNow(test.what));
        ASSERT_EQ(log.Entries().size(), 1u) << test.what;
        EXPECT_NE(log.Entries()[0].message.find(test.message), std::string::npos) << log.Entries()[0].message;
    }
    // A scene that fails halfway must leave no objects behind, not even those read before the
    // fault. The step after it shows that the world still runs.
    EXPECT_EQ(world_.CountLive().objects, 0);
    world_.Step(0.1);
}

TEST_F(ContentTest, CopiesLeadReferencesIntoTheCopyAndKeepOuterOnes) {
    // References are paths seen from the prefab's root, and "/" is the root itself. "Spinner#2" is
    // a second component of the same class on one object.
    Write("Prefabs/Copied.json", R"({"name": "Copied", "layer": "Enemy", "tag": "Base", "components": {
        "Watcher": {"part": "Arm/Hand", "spinner": "Arm", "all": ["Arm", "/"]}},
        "children": [{"name": "Arm", "position": [0.1, 0.2, 0.3], "components": {"Spinner": {}, "Spinner#2":
            {"enabled": false}}, "children": [{"name": "Hand", "position": [0.7, 0.1], "rotation": 30}]}]})");
    SceneObject& sun = world_.Create("Sun");
    const Ref<SceneObject> original = Load<SceneObject>("Prefabs/Copied");
    ASSERT_TRUE(original);
    EXPECT_TRUE(original->IsTemplate());
    // The template is loaded but isn't part of the world, so a search by name doesn't meet it.
    EXPECT_EQ(world_.FindByName("Copied"), nullptr);
    // Set in the template itself, since a file can't name an object of the world. The copy must
    // keep this reference as it is, while those into the template's own tree move to the copy.
    original->Get<Watcher>().outside = sun;

    SceneObject& copy = Instantiate(*original, Vector3{1, 2, 3});
    auto& watcher = copy.Get<Watcher>();
    EXPECT_EQ(copy.Name(), "Copied(Clone)");
    EXPECT_EQ(copy.Layer(), Layers::kEnemy);
    EXPECT_EQ(watcher.part.Get(), copy.FindPath("Arm/Hand"));
    EXPECT_EQ(watcher.spinner.Get(), copy.FindChild("Arm")->TryGet<Spinner>());
    EXPECT_EQ(watcher.all[1].Get(), &watcher);
    EXPECT_EQ(watcher.outside.Get(), &sun);
    // "Hand" is the name of the part and 1 the number of children: the arm was in place when
    // OnCreate ran.
    EXPECT_EQ(watcher.seen, "Hand1") << "all values stand before the first hook";
    EXPECT_FALSE(copy.FindChild("Arm")->ComponentAt(1).IsEnabled());

    // A copy of a copy: its references must lead into the second tree, not back into the first.
    SceneObject& second = Instantiate(copy);
    EXPECT_EQ(second.Name(), "Copied(Clone)(Clone)");
    EXPECT_EQ(second.Get<Watcher>().part.Get(), second.FindPath("Arm/Hand"));

    // The arm's other spinner is off from the file, so now nothing turns the hand. Position and
    // rotation are compared exactly: 0.1 and 0.7 have no exact binary form, so recomputing them in
    // each of the thousand steps could drift.
    copy.FindChild("Arm")->Get<Spinner>().SetEnabled(false);
    Transform& hand = copy.FindPath("Arm/Hand")->Transform();
    const Vector3 position = hand.Position();
    const Quaternion rotation = hand.Rotation();
    for (int i = 0; i < 1000; ++i) world_.Step(0.016);
    EXPECT_EQ(hand.Position(), position);
    EXPECT_EQ(hand.Rotation(), rotation);
}

TEST_F(ContentTest, CopyBelowInactiveParentWaitsForItsHooks) {
    Write("Prefabs/Sleeper.json", R"({"components": {"Watcher": {}}})");
    SceneObject& parent = world_.Create("Parent");
    parent.SetActive(false);
    // The copy itself is active, but its parent isn't, so its hook has to wait. Switching the
    // parent on runs it exactly once.
    SceneObject& copy = Instantiate(*Load<SceneObject>("Prefabs/Sleeper"), parent);
    EXPECT_EQ(copy.Get<Watcher>().created, 0);
    parent.SetActive(true);
    EXPECT_EQ(copy.Get<Watcher>().created, 1);
    // Here the copy has no parent and is itself made inactive, with the same result.
    Watcher& off = Instantiate(*Load<Watcher>("Prefabs/Sleeper"), {.active = false});
    EXPECT_EQ(off.created, 0);
}

TEST_F(ContentTest, BackgroundCopiesArriveTogether) {
    Write("Prefabs/Many.json", R"({"components": {"Watcher": {}}})");
    const SceneObject& original = *Load<SceneObject>("Prefabs/Many");
    SceneObject& parent = world_.Create("Stage");
    BackgroundCopies copies = InstantiateInBackground(original, 16, parent);
    // Started beside the first batch and cancelled only after that one has come, so the two must
    // not mix.
    BackgroundCopies cancelled = InstantiateInBackground(original, 5, parent);
    EXPECT_FALSE(copies.IsDone());
    EXPECT_TRUE(copies.Objects().empty());
    // The bound of 20 steps makes the test fail instead of hanging if the copies never arrive.
    for (int i = 0; i < 20 && !copies.IsDone(); ++i) world_.Step(0.01);
    ASSERT_EQ(copies.Objects().size(), 16u);
    for (const Ref<SceneObject>& object : copies.Objects()) EXPECT_EQ(object->Get<Watcher>().created, 1);
    cancelled.Cancel();
    for (int i = 0; i < 10; ++i) world_.Step(0.01);
    // 16 and not 21: none of the five cancelled copies stays below the parent.
    EXPECT_EQ(parent.ChildCount(), 16);

    BackgroundCopies hurried = InstantiateInBackground(original, 3, parent);
    // Finish brings the copies at once, without a step of the world.
    hurried.Finish();
    EXPECT_EQ(hurried.Objects().size(), 3u);
}

TEST_F(ContentTest, LoadsSharedRecordsOfAFolderInOrder) {
    // The small "recipe" is meant: class names are found whatever their case. This record and the
    // one in "Deep" name each other, so one has to be referred to before it is fully read.
    Write("SO/Soups/B.json", R"({"class": "recipe", "price": 9, "next": "SO/Soups/Deep/A"})");
    Write("SO/Soups/Deep/A.json", R"({"class": "RareRecipe", "ID": "a", "glow": 2, "next": "SO/Soups/B"})");
    Write("SO/Soups/A.json", R"({"class": "Recipe"})");
    // No record at all: LoadAll has to pass over it, though it lies in the folder. The next file
    // lies in a folder whose name merely begins alike.
    Write("SO/Soups/Other.json", R"([1, 2])");
    Write("SO/SoupsToo/X.json", R"({"class": "Recipe"})");

    const auto all = LoadAll<Recipe>("SO/Soups");
    // Sorted by path, not by the order of writing: "A", "B", "Deep/A". The RareRecipe counts as a
    // Recipe too.
    ASSERT_EQ(all.size(), 3u);
    EXPECT_EQ(all[0]->AssetPath(), "SO/Soups/A");
    EXPECT_EQ(all[1]->ID, "B") << "the enabled hook fills what is open";
    EXPECT_EQ(all[2]->AssetPath(), "SO/Soups/Deep/A");
    EXPECT_EQ(all[1]->next, all[2]);
    EXPECT_EQ(all[2]->next, all[1]) << "two records may name each other";
    EXPECT_EQ(Load<Recipe>("SO/Soups/B"), all[1]);
    EXPECT_EQ(LoadAll<RareRecipe>("SO/Soups").size(), 1u);
    // The record is there, but a plain Recipe isn't a RareRecipe, so the answer is none.
    EXPECT_FALSE(Load<RareRecipe>("SO/Soups/B")) << "another type";
    EXPECT_EQ(Load<TextAsset>("SO/Soups/Other")->Text(), "[1, 2]");
}

TEST_F(ContentTest, MissingOrStrayPathsGiveNone) {
    // Written directly and not with Write, as it has to lie outside the content folder. For the
    // same reason the test deletes it itself at the end.
    WriteFile(folder_.Path().parent_path() / "outside.json", R"({"class": "Recipe"})");
    Write("SO/Late.txt", "x");
    LogCapture log;
    // "SO/Late" exists with the extension "txt", which isn't what a record is looked up by. The
    // next two are a path that climbs out and an absolute one; the index knows neither, and a miss
    // logs nothing.
    EXPECT_FALSE(Load<Recipe>("SO/Late"));
    EXPECT_FALSE(Load<Recipe>("../outside"));
    EXPECT_FALSE(Load<Recipe>((folder_.Path() / "SO/Late").string()));
    EXPECT_TRUE(log.Entries().empty());
    Write("SO/Late.json", R"({"class": "Recipe"})");
    EXPECT_TRUE(Load<Recipe>("SO/Late")) << "a miss isn't remembered";
    DeleteFile(folder_.Path().parent_path() / "outside.json");
}

TEST_F(ContentTest, DamagedRecordIsToldOnceAndTheProgramGoesOn) {
    Write("SO/Bad.json", "{\"class\": \"Recipe\",\n \"price\": 1.5}");
    Write("SO/Inner.json", R"({"class": "Recipe", "model": "Prefabs/Loop"})");
    Write("Prefabs/Loop.json", R"({"name": "Loop", "children": [{"template": "Prefabs/Loop"}]})");
    LogCapture log;
    EXPECT_FALSE(Load<Recipe>("SO/Bad"));
    // The second try fails again but adds nothing to the log.
    EXPECT_FALSE(Load<Recipe>("SO/Bad"));
    ASSERT_EQ(log.Entries().size(), 1u);
    EXPECT_EQ(log.Entries()[0].message, "SO/Bad.json:2:11: Recipe's 'price' must be of type Int32, not 1.5");
    log.Clear();
    // Three levels are at work: the record names the prefab, the prefab names itself, and the load
    // fails. Still the log gets a single line.
    EXPECT_FALSE(Load<Recipe>("SO/Inner"));
    ASSERT_EQ(log.Entries().size(), 1u);
    EXPECT_NE(log.Entries()[0].message.find("would contain itself"), std::string::npos);
}

TEST_F(ContentTest, CheckerNamesEveryFaultyFile) {
    Write("Scenes/Good.json", R"({"objects": [{"name": "A"}]})");
    Write("Scenes/Bad.json", R"({"objects": [{"nme": "A"}]})");
    Write("SO/Bad.json", R"({"class": "Nobody"})");
    Write("SO/Nameless.json", R"({"price": 2})");
    Write("DataTable/Bad.json", "[1,");
    Write("DataTable/Closed.json", "[1]]");
    // Six files give five faults, as "Scenes/Good.json" adds none and neither do the registered
    // classes. The order is byte-wise by path, so "SO/" comes before "Scenes/": a capital O is
    // less than a small c.
    const std::vector<std::string> faults = CheckContent(GameContent());
    ASSERT_EQ(faults.size(), 5u);
    EXPECT_TRUE(faults[0].starts_with("DataTable/Bad.json: "));
    EXPECT_TRUE(faults[1].starts_with("DataTable/Closed.json: Text follows the end"));
    EXPECT_EQ(faults[2], "SO/Bad.json:1:11: there is no data asset of class \"Nobody\"");
    EXPECT_EQ(faults[3], "SO/Nameless.json:1:1: the record doesn't name its \"class\"");
    EXPECT_TRUE(faults[4].starts_with("Scenes/Bad.json:1:"));
}

TEST_F(ContentTest, WhoeverChangesWhatIsLoadedIsNoticed) {
    Write("SO/Cake.json", R"({"class": "Recipe", "price": 7})");
    Write("Prefabs/Oven.json", R"({"components": {"Watcher": {}}, "children": [{"name": "Door"}]})");
    // Made before anything is loaded, so it can compare each asset with the state it was loaded
    // in.
    ContentWatch watch;
    Recipe& cake = *Load<Recipe>("SO/Cake");
    SceneObject& oven = *Load<SceneObject>("Prefabs/Oven");
    cake.model = oven;
    EXPECT_EQ(watch.FindChanges(), std::vector<std::string>{"SO/Cake: model"});
    // From here on the recipe with its model is the accepted state, and later changes are measured
    // against it.
    watch.Accept();
    // Moving a copy leaves the template as it was, and asking a template's child for its position
    // changes nothing either.
    Instantiate(oven).Transform().SetLocalPosition({1, 2, 3});
    oven.Child(0).Transform().Position();
    EXPECT_EQ(watch.FindChanges(), std::vector<std::string>()) << "use is no change";

    cake.price = 8;
    EXPECT_EQ(watch.FindChanges(), std::vector<std::string>{"SO/Cake: price"});
    // Back at the accepted value, the record is no longer reported: values are compared, not
    // writes counted. The door's position is set back below for the same reason.
    cake.price = 7;
    oven.Child(0).Transform().SetLocalPosition({1, 0, 0});
    EXPECT_EQ(watch.FindChanges(), std::vector<std::string>{"Prefabs/Oven: 'Oven/Door'"});
    oven.Child(0).Transform().SetLocalPosition({0, 0, 0});
    oven.Get<Watcher>().SetPatience(2);
    EXPECT_EQ(watch.FindChanges(), std::vector<std::string>{"Prefabs/Oven: Watcher on 'Oven'"});
    // With the assets forgotten, their changes are gone as well, and the price comes from the file
    // again.
    ForgetLoadedAssets();
    EXPECT_EQ(Load<Recipe>("SO/Cake")->price, 7);
    EXPECT_EQ(watch.FindChanges(), std::vector<std::string>());
}

// A player may change and add what he likes, as long as it can be read.
TEST_F(ContentTest, AgainstTheListOnlyWhatIsMissingOrUnreadableIsAFault) {
    constexpr std::string_view kCake = R"({"class": "Recipe", "price": 7})";
    const FilePath list = PersistentDirectory() / "content.list";
    // Forgetting the assets makes a rewritten file be read again and not be answered from memory.
    // Setting the folders empties the faults, so each call tells of the present files alone.
    const auto compare = [&] {
        ForgetLoadedAssets();
        SetContentFolders({folder_.Path()});
        LogCapture log;
        CompareWithList(GameContent(), list);
        std::string faults;
        for (const ContentFault& fault : ContentFaults()) faults += fault.text + "\n";
        return faults;
    };
    Write("SO/Cake.json", kCake);
    Write("Localization/en/A.json", "{}");
    // As "git hash-object" says.
    EXPECT_EQ(GitSumHex(AsBytes("龙\n")), "7b87eb51030a097e9c281a3927a400a78ab0f66e");
    WriteFile(list, "100644 " + GitSumHex(AsBytes(kCake)) + " 0\tcontent/SO/Cake.json\n100644 " +
                        GitSumHex(AsBytes("{}")) + " 0\tcontent/Localization/en/A.json\n");
    EXPECT_EQ(compare(), "");
    Write("SO/Cake.json", R"({"class": "Recipe", "price": 8})");
    // The cake now differs from its sum and the pie isn't listed at all. Both can be read, so
    // neither is a fault.
    Write("SO/Pie.json", R"({"class": "Recipe"})");
    EXPECT_EQ(compare(), "");

    Write("SO/Cake.json", R"({"class": "Recipe", "price": "dear"})");
    EXPECT_TRUE(compare().starts_with("SO/Cake.json:1:30: ")) << compare();
    EXPECT_FALSE(IsContentWhole());
    Write("SO/Pie.json", "");
    // The leading line break shows that the pie's fault comes second: the cake is still damaged,
    // and listed files are read before unlisted ones.
    EXPECT_TRUE(compare().find("\nSO/Pie.json: ") != std::string::npos) << compare();
    Write("SO/Pie.json", R"({"class": "Recipe"})");
    // The first twelve characters end inside the string "Recipe", like a file that was cut off.
    Write("SO/Cake.json", kCake.substr(0, 12));
    EXPECT_TRUE(compare().starts_with("SO/Cake.json: ")) << compare();
    DeleteFile(folder_.Path() / "SO/Cake.json");
    EXPECT_EQ(compare(), "SO/Cake.json: the file is missing\n");
    Write("SO/Cake.json", kCake);
    // Texts are only looked at.
    Write("Localization/en/A.json", "{");
    EXPECT_TRUE(compare().starts_with("Localization/en/A.json: ")) << compare();
    EXPECT_TRUE(IsContentWhole());
    Write("Localization/en/A.json", "{}");
    // No game reads these, whoever put them there.
    for (const char* name : {".vscode/settings.json", "SO/._Cake.json"})
        Write(name, "// What an editor keeps");
    std::string more = ReadTextFile(list);
    // None of these may count as missing: the first has no extension, the next two are hidden, and
    // "Mods.v2" would pass as a name but its mode doesn't begin with "100".
    for (const char* name : {"100644 0 0\tcontent/README", "100644 0 0\tcontent/SO/.gitignore",
                             "100644 0 0\tcontent/.vscode/tasks.json", "160000 0 0\tcontent/Mods.v2"})
        more += std::string(name) + "\n";
    WriteFile(list, more);
    EXPECT_EQ(compare(), "");
}

// Beside the program lies what its build has left, which may be an older version's.
TEST_F(ContentTest, AgainstItsOwnListAProgramOnlyMissesWhatNoUpdateTookAway) {
    const FilePath git = folder_.Path() / ".git/index", program = folder_.Path() / "build/release/game";
    const FilePath list = program.parent_path() / "content.list";
    // Write makes the whole temporary folder the content, so the real one, "content" in it, has to
    // be set again before each comparison.
    const auto isMissed = [&] {
        ForgetLoadedAssets();
        SetContentFolders({folder_.Path() / "content"});
        CompareWithOwnList(GameContent(), program);
        return !IsContentWhole();
    };
    std::string lines;
    // Files that match their sums are never read whole, so "{}" will do, although a record without
    // a class would be a fault.
    for (const char* name : {"content/SO/Cake.json", "content/SO/Pie.json"}) {
        Write(name, "{}");
        lines += "100644 " + GitSumHex(AsBytes("{}")) + " 0\t" + name + "\n";
    }
    Write("build/release/content.list", lines);
    EXPECT_FALSE(isMissed());
    DeleteFile(folder_.Path() / "content/SO/Pie.json");
    // All that is left is as listed, so the missing pie counts.
    EXPECT_TRUE(isMissed());
    Write("content/SO/Cake.json", R"({"class": "Recipe"})");
    EXPECT_FALSE(isMissed()) << "An update has changed another file.";
    Write("content/SO/Cake.json", "{}");
    Write("content/SO/Tart.json", R"({"class": "Recipe"})");
    EXPECT_FALSE(isMissed()) << "An update has brought another file.";
    DeleteFile(folder_.Path() / "content/SO/Tart.json");

    // Now there is a ".git" folder with an index, and its time against the list's decides. An hour
    // older, the list still holds and the pie is missed; an hour newer, the list is passed over.
    Write(".git/index", "");
    const auto listed = std::filesystem::last_write_time(list);
    std::filesystem::last_write_time(git, listed - std::chrono::hours(1));
    EXPECT_TRUE(isMissed());
    std::filesystem::last_write_time(git, listed + std::chrono::hours(1));
    EXPECT_FALSE(isMissed()) << "It was deleted with git.";
}

// Whoever gives the game away has filled in a file or two.
TEST_F(ContentTest, ACopyWithItsOwnContentMissesAFileAlsoWhereAnotherHasChanged) {
    const FilePath program = folder_.Path() / "game/game";
    // No file has the sum 0, so whatever is there counts as changed. With content beside the
    // program that doesn't excuse a missing file.
    Write("game/content.list", "100644 0 0\tcontent/SO/Cake.json\n100644 0 0\tcontent/SO/Pie.json\n");
    const auto isMissedAfterWriting = [&](const std::string& name) {
        Write("game/content/SO/" + name, R"({"class": "Recipe"})");
        SetContentFolders(FindContentFolders(program, {}));
        CompareWithOwnList(GameContent(), program);
        return !IsContentWhole();
    };
    // The cake is there and changed, the pie is missing: a fault. Once the pie is written too,
    // both differ from the list but can be read.
    EXPECT_TRUE(isMissedAfterWriting("Cake.json"));
    EXPECT_FALSE(isMissedAfterWriting("Pie.json"));
}

// Ten thousand objects come and go: no id repeats, and an inactive manager is found before any hook has run.
TEST_F(ContentTest, IdsNeverRepeatAndInactiveOnesAreFound) {
    Write("Prefabs/Manager.json", R"({"active": false, "components": {"Watcher": {}}})");
    const SceneObject& original = *Load<SceneObject>("Prefabs/Manager");
    std::set<std::int32_t> ids;
    // Each round takes two ids, the object's and its component's, so 20000 in all must differ. The
    // copy is destroyed before the next is made, so an id that is given out again would show.
    for (int i = 0; i < 10000; ++i) {
        SceneObject& copy = Instantiate(original);
        EXPECT_TRUE(ids.insert(copy.InstanceId()).second);
        EXPECT_TRUE(ids.insert(copy.Get<Watcher>().InstanceId()).second);
        world_.DestroyNow(copy);
        if (i % 100 == 0) world_.Step(0.01);
    }
    Instantiate(original);
    // With true the search includes inactive objects. The manager is found although its hook
    // hasn't run, and without the argument there is none.
    const Watcher* manager = world_.FindFirst<Watcher>(true);
    ASSERT_TRUE(manager);
    EXPECT_EQ(manager->created, 0);
    EXPECT_EQ(world_.FindFirst<Watcher>(), nullptr);
}

}  // namespace
}  // namespace engine
