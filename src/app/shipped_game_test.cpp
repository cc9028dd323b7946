// What ships with the game, with all of the game's classes at hand.

#include "catalog/black_board/game_black_board.h"
#include "catalog/black_board/tower_gene_sprite_cache.h"
#include "core/pools/object_pool.h"
#include "engine/base/log.h"
#include "engine/content/content_files.h"
#include "engine/content/scene_files.h"
#include "engine/scene/world.h"
#include "testing/play_fixture.h"

namespace game {
namespace {

// Loading this one scene has to be enough: nothing else in the test creates the managers.
TEST(PersistentScene, BringsTheManagersThatOutliveScenes) {
    LogCapture log;
    World world;
    ConnectSceneFiles(world);
    ASSERT_NE(world.LoadSceneNow("Persistent"), nullptr);
    EXPECT_TRUE(GameBlackBoard::Instance()->IsPersistenceContentReady);
    EXPECT_TRUE(TowerGeneSpriteCache::Instance()->IsReady());
    EXPECT_NE(ObjectPool::Instance(), nullptr);
}

using ShippedScenes = PlayFixture;

TEST_F(ShippedScenes, LoadAndRunWithoutAnError) {
    for (const ContentFile* file : GameContent().FindBelow("Scenes", "json")) {
        // "Scenes/Camp" becomes "Camp", the name by which a scene is started.
        const std::string name = file->path.substr(std::string_view("Scenes/").size());
        SCOPED_TRACE(name);
        // Each start loads the persistent scene first, so its own turn is a start without a name.
        // Named, it would be loaded a second time.
        Start({.scene = name == "Persistent" ? "" : name});
        Step(5);
    }
}

}  // namespace
}  // namespace game
