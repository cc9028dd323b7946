// All skills at once, as no run will ever have them.
#include "economy/coin_manager.h"
#include "economy/storage_box_item.h"
#include "field/entities/player_controller.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "run/loop/level_manager.h"
#include "skills/hud/skill_inventory_system.h"
#include "skills/skill_data_manager.h"
#include "skills/skill_manager.h"
#include "testing/board_numbers.h"
#include "testing/family_trial.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_next_run.h"
#include "testing/play_run.h"
#include "testing/play_shop.h"
#include "testing/play_skills.h"
#include "testing/skill_stage.h"
#include "tutorials/guide_system_toggle_resolver.h"

namespace game {
namespace {

const std::vector<PlacedUnit> kBoard{
    {"T_Pistol", {0, 0}},          {"T_StdSentry", {2, 0}}, {"T_SapphireWall", {8, 0}},
    {"T_PhotonRifle", {10, 0}},    {"T_SeedSower", {2, 2}}, {"T_SeedSower", {3, 2}},
    {"T_GrenadeLauncher", {0, 2}}, {"T_PoisonGun", {0, 4}}, {"T_MagPolestar", {8, 2}},
    {"T_BloodPistol", {10, 2}},    {"P_Scope", {8, 4}},     {"P_RotPotion", {10, 4}}};

class SkillsTogether : public PlayFixture {
protected:
    using Stats = std::map<std::string, float>;

    void PutUnits() {
        places_.clear();
        for (const PlacedUnit& unit : kBoard)
            places_.push_back(PutUnit(*this, unit.id, unit.cell).GetPosition());
    }
    void BuyUnits() {
        for (std::size_t i = 0; i < kBoard.size(); ++i) {
            CoinManager::Instance()->SetCoin(99);
            ASSERT_TRUE(BuyOnto(*this, kBoard[i].id, places_[i])) << kBoard[i].id;
        }
    }
    void GrantSkills(FunctionRef<bool(const SkillDataSO&)> isWanted) {
        Find<SkillInventorySystem>().passiveSkillCapacity = 999;
        for (const auto& [id, record] : SkillManager::Instance()->SkillDataManager()->SkillDataDict())
            if (isWanted(*record)) GrantSkill(*this, id);
    }
    void GrantPassiveSkills() {
        GrantSkills([](const SkillDataSO& record) { return record.SkillType != ESkillType::Active; });
    }

    Stats StatsWhenFightBegins() {
        // Some skills count the coins.
        Run(3);
        CoinManager::Instance()->SetCoin(50);
        Run(0.5);
        LevelManager::Instance()->SwitchState(LevelState::Combat);
        Step(3);
        Stats stats;
        for (const PlacedUnit& unit : kBoard)
            for (const EUnitProperty property :
                 {EUnitProperty::MaxHp, EUnitProperty::Atk, EUnitProperty::AttackSpeed,
                  EUnitProperty::AttackRange, EUnitProperty::CriHitRate, EUnitProperty::BulletSpeed})
                stats[Format("{0} of {1} at {2}, {3}", EnumName(property), unit.id, unit.cell.x,
                             unit.cell.y)] =
                    Ref(UnitOnCell(unit.cell))->Get<FieldItem>().ReadPropertyValue(property);
        return stats;
    }

    void PlayRound() {
        StartFight(*this);
        for (int second = 0; second < 15 && LevelManager::CurrentState() == LevelState::Combat; ++second) {
            const PlacedUnit& visited = kBoard[static_cast<std::size_t>(second) % kBoard.size()];
            if (const GridUnit* unit = UnitOnCell(visited.cell))
                PlayerController::MainPlayer()->TeleportTo(unit->GetPosition() + Vector2{0, 0.8f});
            PressKey(key::kSpace);
            Run(1);
        }
        if (LevelManager::CurrentState() == LevelState::Combat) WinFight(*this);
        PlayToNextShop(*this);
        EXPECT_EQ(DescribeBoardFaults(), "");
    }

private:
    std::vector<Vector2> places_;
};

TEST_F(SkillsTogether, GiveTheSameToItemsThatAreBoughtLater) {
    const UnwatchedTime wait(*this);
    StartOnOpenBoard(*this);
    PutUnits();
    const Stats plain = StatsWhenFightBegins();

    StartNextRunOnOpenBoard(*this);
    PutUnits();
    GrantPassiveSkills();
    const Stats wanted = StatsWhenFightBegins();
    EXPECT_NE(wanted, plain);

    StartNextRunOnOpenBoard(*this);
    GrantPassiveSkills();
    BuyUnits();
    const Stats later = StatsWhenFightBegins();
    for (const auto& [name, value] : wanted) EXPECT_NEAR(later.at(name), value, 0.001) << name;
}

// An item brings its own health out of the tray. Whoever raises its maximum before that leaves it hurt.
TEST_F(SkillsTogether, GiveTheSameToItemsOutOfTheTray) {
    constexpr Vector2Int kCell{2, 4};
    StartOnOpenBoard(*this);
    GrantPassiveSkills();
    const auto readAndClear = [&] {
        CoinManager::Instance()->SetCoin(50);
        Run(0.5);
        const BoardNumbers numbers = ReadBoardNumbers();
        if (GridUnit* unit = UnitOnCell(kCell)) unit->Destroy();
        Step(2);
        return numbers;
    };
    const auto trial = [&](const std::string& id) {
        const Vector2 place = PutUnit(*this, id, kCell).GetPosition();
        const BoardNumbers wanted = readAndClear();
        StorageBoxItem& item = DropIntoTray(*this, id);
        // It may have come to lie on its side.
        item.Transform().SetLocalAngle(0);
        Drag(item, Aim::InWorld(place));
        return DescribeDifferences(wanted, readAndClear());
    };
    std::vector<std::string> units = MembersOf(Family::Towers);
    for (std::string& charm : MembersOf(Family::Charms)) units.push_back(std::move(charm));
    // It is thrown, and never stands anywhere.
    std::erase(units, "P_HandGrenade");
    EXPECT_EQ(FaultsAmong(SomeOf(units, 9, {"P_Connector1"}), trial), "");
}

// The fixture fails it for any error that is logged.
TEST_F(SkillsTogether, PlayRoundsAndContinue) {
    const UnwatchedTime wait(*this);
    StartOnOpenBoard(*this);
    PutUnits();
    GrantSkills([](const SkillDataSO&) { return true; });
    PlayRound();
    GuideSystemToggleResolver::MarkTutorialCompletedAndSave();
    SaveAndContinueInShop(*this);
    PlayRound();
}

}  // namespace
}  // namespace game
