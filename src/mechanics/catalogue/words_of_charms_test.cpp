// "Linked" charms reach through a connector, "adjacent" ones don't, and each does what its text says.
#include "catalog/black_board/game_black_board.h"
#include "catalog/records/gene_data.h"
#include "combat/content/rules/link_effect_targets.h"
#include "core/language/localization_kit.h"
#include "economy/coin_manager.h"
#include "engine/base/holds.h"
#include "engine/base/random.h"
#include "engine/base/scope_exit.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "mechanics/genes/mana_resource_service.h"
#include "mechanics/links/link_manager.h"
#include "mechanics/weight/weight_manager.h"
#include "testing/board_numbers.h"
#include "testing/family_trial.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_mechanisms.h"
#include "testing/play_run.h"
#include "testing/play_units.h"

namespace game {
namespace {

class WordsOfCharms : public PlayFixture {
protected:
    static constexpr const char* kGunId = "T_ChargeGun";
    // The charm lies between a gun that touches it and a connector. A second gun touches the connector, and a
    // third one nobody.
    static constexpr Vector2Int kNear{2, 3}, kCharm{3, 3}, kAlone{2, 7};
    static UnitNumbers NumbersOf(TowerBase& gun) {
        UnitNumbers numbers = ReadNumbers(gun);
        for (const char* place : {"links", "cells"}) numbers.erase(place);
        return numbers;
    }
};

TEST_F(WordsOfCharms, TellWhetherAConnectorPassesThemOn) {
    const auto trial = [&](const std::string& id) -> std::string {
        StartOnOpenBoard(*this);
        const std::string text = LocalizationKit::GetLocalizedText("Prop", id + "_Desc");
        const bool saysLinked = text.find("inked ") != std::string::npos;
        const bool saysAdjacent =
            text.find("djacent ") != std::string::npos || text.find("neighbors") != std::string::npos;
        if (saysLinked == saysAdjacent) return "";
        TowerBase& near = PutTower(*this, kGunId, kNear, 1);
        const Ref<GeneBase> charm = &PutGene(*this, id, kCharm);
        const int width = charm->gridUnit->CellsGroup()->Width();
        PutGene(*this, "P_Connector1", kCharm + Vector2Int{width, 0});
        TowerBase& far = PutTower(*this, kGunId, kCharm + Vector2Int{width + 1, 0}, 1);
        TowerBase& alone = PutTower(*this, kGunId, kAlone, 1);
        LinkManager::UpdateBoardLinks();
        Step(2);
        std::string result;
        const auto compare = [&](const char* when) {
            const UnitNumbers a = NumbersOf(near), b = NumbersOf(far), c = NumbersOf(alone);
            for (const auto& [key, value] : a) {
                const std::string plain = c.count(key) ? c.at(key) : "",
                                  behind = b.count(key) ? b.at(key) : "";
                if (value == plain) continue;
                const bool passes = behind != plain;
                if (passes != saysLinked)
                    result += Format("{0}: {1} is {2} beside it, {3} behind a connector, {4} alone; ", when,
                                     key, value, behind, plain);
            }
        };
        compare("shop");
        StartQuietFight(*this);
        CeaseFire(*this);
        for (int second = 0; second < 21; ++second) {
            for (TowerBase* gun : {&near, &far, &alone}) {
                gun->Services()->ManaResources()->AddMana(&gun->Object(), 4);
                if (second == 10) Hurt(*gun, std::max(1, gun->Armor() + gun->Hp() - gun->MaxHp() / 4));
            }
            if (charm) charm->Services()->ManaResources()->AddMana(&charm->Object(), 4);
            Run(1);
        }
        compare("fight");
        return result;
    };
    std::vector<std::string> charms = MembersOf(Family::Charms);
    std::erase_if(charms, [](const std::string& id) { return LinkEffectTargetRules::IsConnectorGene(id); });
    const std::vector<std::string> always{"P_EnergyCell", "P_Charger", "P_EnergyShield",
                                          "P_OverheatedReactor"};
    EXPECT_EQ(FaultsAmong(SomeOf(charms, 12, always), trial), "");
}

// A charm that grows from fight to fight is worth more than its card says, unless the card says so.
TEST_F(WordsOfCharms, SayWhatOutlastsAFight) {
    const auto trial = [&](const std::string& id) -> std::string {
        StartOnOpenBoard(*this);
        const std::string text = LocalizationKit::GetLocalizedText("Prop", id + "_Desc");
        const auto tells = [&](std::initializer_list<const char*> words) {
            return std::ranges::any_of(words, [&](const char* word) { return text.find(word) != text.npos; });
        };
        // Mana is kept, and its own explanation says so.
        if (tells({"for good", "fter a fight", "fter each fight", "mana"})) return "";
        GeneBase& charm = PutGene(*this, id, {1, 4});
        FieldItem& gun = PutTower(*this,
                                  tells({"seed", "fruit"})     ? "T_ClusterSower"
                                  : tells({"phantom"})         ? "T_ShadowSentry"
                                  : tells({"sheep"})           ? "T_SheepGun"
                                  : tells({"rage", "healing"}) ? "T_BloodPistol"
                                                               : "T_Pistol",
                                  {1, 3});
        const auto read = [&] {
            CoinManager::Instance()->SetCoin(30);
            gun.RecoverHp(gun.MaxHp());
            Run(0.5);
            BoardNumbers numbers{{"charm", ReadNumbers(charm)}, {"gun", ReadNumbers(gun)}};
            for (auto& [unit, values] : numbers)
                for (const char* passing : {"health", "counters", "next shot"}) values.erase(passing);
            return numbers;
        };
        const BoardNumbers before = read();
        StartQuietFight(*this);
        for (int second = 0; second < 16; ++second) {
            DragonUnit().Get<FieldItem>().AddArmor(1000);
            gun.RecoverHp(gun.MaxHp());
            const Vector2 place = gun.Transform().Position().XY();
            PutEnemy(*this, "Common", NearestPlaceToStand(*this, place - Vector2{0, 2}, {1, 0})).SetHp(12);
            Run(1);
        }
        WinFight(*this);
        PlayToNextShop(*this);
        return DescribeDifferences(before, read());
    };
    const std::vector<std::string> always{"P_BloodPact", "P_BouquetVase", "P_GlitchyThorn", "P_LanolinVial",
                                          "P_PhantomRecycler"};
    EXPECT_EQ(FaultsAmong(SomeOf(MembersOf(Family::Charms), 4, always), trial), "");
}

// What a second charm of a kind adds to an item that has one already.
class SecondCharms : public MechanismFixture {
protected:
    static constexpr Vector2Int kGun{3, 5};

    // An item that is heavy, and has just gained armor and health.
    UnitNumbers NumbersBeside(const std::string& charm, int count) {
        ClearField();
        FieldItem& gun = PutUnit(*this, "T_Revolver", kGun).Get<FieldItem>();
        WeightManager::SetBonusWeightContribution(&gun.Object(), "Test", 40);
        // Some crowns count guards.
        PutUnit(*this, "T_StdSentry", {9, 1});
        // Both face the gun.
        int height = 1;
        if (count > 0)
            height = PutGene(*this, charm, kGun + Vector2Int{0, 1}).gridUnit->CellsGroup()->Height();
        if (count > 1) PutGene(*this, charm, kGun - Vector2Int{0, height}, 2);
        LinkManager::UpdateBoardLinks();
        Step(2);
        gun.SetHp(2);
        gun.RecoverHp(3);
        gun.AddArmor(5);
        UnitNumbers numbers = ReadNumbers(gun);
        for (const char* neighbors : {"links", "cells", "counters"}) numbers.erase(neighbors);
        numbers["armor and coins for kills"] = EarnByKills(gun);
        return numbers;
    }

private:
    // By the same luck each time.
    std::string EarnByKills(FieldItem& gun) {
        constexpr int kKills = 60;
        CoinManager& coins = *CoinManager::Instance();
        const std::int32_t armor = gun.Armor(), purse = coins.Coin();
        const ScopeExit restore([&, dice = std::exchange(Random::Shared(), Random(1))] {
            Random::Shared() = dice;
            coins.SetCoin(purse);
        });
        for (int kill = 0; kill < kKills; ++kill) {
            DamageInfo hit;
            hit.damage = 1'000'000;
            hit.sourceObj = &gun.Object();
            hit.sourceTower = dynamic_cast<TowerBase*>(&gun);
            HitEnemy(PutEnemy(*this, "Common", {-8, -4}), hit);
        }
        Run(1);
        coins.CreditPickupsInFlight();
        return Format("{0}, {1}", gun.Armor() - armor, coins.Coin() - purse);
    }
};

TEST_F(SecondCharms, AddSomethingOrTheirCardSaysThatTheyDont) {
    Fight();
    const auto trial = [&](const std::string& id) -> std::string {
        UnitNumbers none = NumbersBeside(id, 0), one = NumbersBeside(id, 1), two = NumbersBeside(id, 2);
        bool doesOne = false, doesAnother = false;
        for (const auto& [name, value] : one) {
            if (none[name] == value) continue;
            doesOne = true;
            doesAnother |= two[name] != value;
        }
        const bool saysOnce = Holds((*GameBlackBoard::GenesSO.Find(id))->MechanismExplanationTypes,
                                    MechanismExplanationType::Unique);
        if (!doesOne || doesAnother != saysOnce) return "";
        return saysOnce ? "a second one adds something" : "a second one adds nothing";
    };
    const FamilyException exceptions[] = {
        {"P_BottledPoison", "its armor comes as a fight begins, and brings the poison"},
        {"P_CrystalBreaker", "what is always critical can't be more so"},
        {"P_FlameCrystal", "explosions have the gun's own chance already"},
        {"P_MortgageContract", "what is pledged can't be pledged again"},
        {"P_Tracker", "who follows can't follow more"},
    };
    std::vector<std::string> charms = MembersOf(Family::Charms);
    std::erase_if(charms, [](const std::string& id) { return LinkEffectTargetRules::IsConnectorGene(id); });
    const std::vector<std::string> always{"P_AstralAnchor",  "P_BlightCrown",     "P_CrownofGuns",
                                          "P_DominionCrown", "P_EternalTentacle", "P_GravityAnchor",
                                          "P_Harden",        "P_IronbloodCage",   "P_SanguineMist",
                                          "P_MidasClip",     "P_SpaceEngine",     "P_WindborneBarrel"};
    EXPECT_EQ(FaultsAmong(SomeOf(charms, 15, always), trial, exceptions), "");
}

}  // namespace
}  // namespace game
