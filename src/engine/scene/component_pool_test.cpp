/*
 * Drives a pool through callbacks that log one letter each, so the log shows the order in which
 * components are made, handed out, taken back and destroyed.
 */
#include "engine/scene/component_pool.h"

#include "engine/scene/world.h"

#include <gtest/gtest.h>

namespace engine {
namespace {

class Coin : public Component {};

TEST(ComponentPool, ReusesTheLastReleasedKeepsALimitAndRefusesTwice) {
    World world;
    std::string log;
    ComponentPool<Coin> pool(
        {.create = [&]() -> Coin& { return log += 'c', world.Create("Coin").Add<Coin>(); },
         .get = [&](Coin&) { log += 'g'; },
         .release = [&](Coin&) { log += 'r'; },
         .destroy = [&](Coin& coin) { log += 'd', world.DestroyNow(coin.Object()); }},
        1, 2);
    Coin &a = pool.Get(), &b = pool.Get(), &c = pool.Get();
    pool.Release(a);
    pool.Release(b);
    EXPECT_THROW(pool.Release(b), Error);
    // Two are kept already, so the third is destroyed right after its release.
    pool.Release(c);
    EXPECT_EQ(log, "cgcgcgrrrd");
    EXPECT_EQ(&pool.Get(), &b);
    // One that died while it was kept is passed over.
    world.DestroyNow(a.Object());
    log.clear();
    // Only the dead a was kept, so a new one is made.
    pool.Get();
    EXPECT_EQ(log, "cg");
}

}  // namespace
}  // namespace engine
