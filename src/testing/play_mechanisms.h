#pragma once

#include <memory>
#include <string>
#include <vector>

#include "catalog/records/tower_data.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"

namespace game {

class BulletRuntime;

// An open board in the first shop, for units whose numbers are the test's own and not the catalogue's. Each
// has 100 health; a wall takes two cells, all others one. A tower has 10 attack, and shoots twice a second up
// to 4 cells far.
class MechanismFixture : public PlayFixture {
protected:
    struct TestUnit {
        std::string id;
        // Numbers with commas between them.
        std::string values = {};
        std::string tagValues = {};
        std::vector<EItemTag> tags = {};
        bool isWall = false;
        // It then loads for this long before each shot.
        float chargeSeconds = 0;
    };

    // Two cells side by side, and one above the first, away from the dragon.
    static constexpr Vector2Int kHere{1, 1}, kBeside{2, 1}, kAbove{1, 2};

    void SetUp() override { StartOnOpenBoard(*this); }
    // The records must outlive their units.
    void TearDown() override { Quit(); }

    TowerBase& Tower(const TestUnit& unit, Vector2Int cell = kHere);
    GeneBase& Gene(const TestUnit& unit, Vector2Int cell = kBeside);
    // A wall without any mechanism.
    TowerBase& Plain(Vector2Int cell = kBeside, std::vector<EItemTag> tags = {});
    // Nobody comes, and only the test's towers shoot.
    void Fight();
    void EndFight();
    // It stands still at that distance from the unit, and doesn't attack.
    EnemyBase& DummyNear(const Component& unit, Vector2 offset = {-1.5f, 0});
    void Remove(FieldItem& unit);
    // Removes all enemies, bullets, seeds and units but the dragon, for the next row of a table.
    void ClearField();
    // Up to four genes without any effect but their tag, round a unit of one cell on kHere.
    void Surround(int count, EItemTag tag);
    static void Strike(FieldItem& unit, EnemyBase& attacker, std::int32_t damage = 1);
    static float Stat(const FieldItem& unit, EUnitProperty property = EUnitProperty::Atk) {
        return unit.ReadPropertyValue(property);
    }
    static std::int64_t HealthLost(const EnemyBase& dummy) { return kDummyHealth - dummy.Hp(); }
    static const CombatHostServices& Services();
    static float Weight(const FieldItem& unit);
    static std::int32_t Mana(const FieldItem& unit);
    void GiveMana(FieldItem& unit, std::int32_t amount);
    static void Freeze(EnemyBase& enemy, TowerBase* by = nullptr);
    // Seeds in a short row around that place.
    static void Sow(Vector2 place, int count, TowerBase* by = nullptr);
    // The flying ones, or with `areas` the pools, fogs and waves.
    static std::vector<BulletRuntime*> Bullets(bool areas = false);

    static constexpr std::int32_t kDummyHealth = 1'000'000;

private:
    void Become(FieldItem& item, std::unique_ptr<EntityDataSO> record, const TestUnit& unit);

    std::vector<std::unique_ptr<EntityDataSO>> records_;
};

}  // namespace game
