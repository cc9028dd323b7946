// An item that belongs to every family counts as one of each: for every skill that asks for a family.

#include "catalog/records/skill_data.h"
#include "catalog/records/tower_data.h"
#include "combat/unit_state/state/unit_state.h"
#include "engine/base/holds.h"
#include "engine/content/assets.h"
#include "engine/registry/values.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "mechanics/links/link_manager.h"
#include "testing/family_trial.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_skills.h"
#include "testing/play_units.h"

namespace game {
namespace {

class WildItems : public PlayFixture {
protected:
    // All but its health, which the clay mends.
    static std::string Numbers(const TowerBase& gun) {
        std::string text = Format("armor {0}", gun.Armor());
        const GameplayUnitDefinition& definition = gun.UnitState()->Definition();
        for (const EUnitProperty property : kEvery<EUnitProperty>)
            if (property != EUnitProperty::Hp && definition.SupportsProperty(property))
                text += Format(", {0} {1}", EnumName(property), gun.ReadPropertyValue(property));
        return text;
    }
    static std::string GunOf(EItemTag family) {
        for (const std::string& id : MembersOf(Family::Guns)) {
            const TowerDataSO& record = *Load<TowerDataSO>("SO/Towers/" + id);
            if (record.Shape == GridCellsShape::s2x1 && Holds(record.Tags, family) &&
                !Holds(record.Tags, EItemTag::Guard))
                return id;
        }
        return {};
    }

    // Two guns of the family side by side between stones, and two between living clay, which makes them
    // belong to every family. The skill must treat both pairs alike.
    std::string Compare(const std::string& skill, const std::string& gun) {
        StartOnOpenBoard(*this);
        std::vector<const TowerBase*> guns;
        int x = 1;
        for (const char* obstacle : {"O_Stone", "O_UniversalClay"}) {
            guns.push_back(&PutTower(*this, gun, {x, 1}));
            PutTower(*this, gun, {x, 2});
            PutObstacle(*this, obstacle, {x + 2, 1});
            PutObstacle(*this, obstacle, {x + 2, 2});
            x += 5;
        }
        LinkManager::Instance()->UpdateLinks();
        GrantSkill(*this, skill);
        StartQuietFight(*this);
        Run(1);
        const std::string native = Numbers(*guns[0]), wild = Numbers(*guns[1]);
        return native == wild ? "" : Format("{0}: {1}; beside clay {2}. ", gun, native, wild);
    }
};

TEST_F(WildItems, GainFromEachSkillWhatItsOwnFamilyGains) {
    const FamilyException kExceptions[] = {
        {"S_PocketDimension", "It comes with the Survivor mode, on no card"}};
    StartOnOpenBoard(*this);
    const auto trial = [&](const std::string& skill) {
        std::string faults;
        for (const EItemTag family : SkillRecord(skill).ItemTags)
            if (const std::string gun = GunOf(family); !gun.empty()) faults += Compare(skill, gun);
        return faults;
    };
    EXPECT_EQ(FaultsAmong(SomeOf(MembersOf(Family::Skills), 0, {"S_Catalyst", "S_CoiledRoots", "S_Dumbbell"}),
                          trial, kExceptions),
              "");
}

}  // namespace
}  // namespace game
