#include "catalog/black_board/game_black_board.h"
#include "combat/content/definitions/content_catalog.h"
#include "economy/coin_manager.h"
#include "economy/storage_box_controller.h"
#include "economy/virtual_coin_manager.h"
#include "engine/base/text.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/field_item.h"
#include "field/grid/grid_unit.h"
#include "mechanics/weight/weight_manager.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"

#include <algorithm>
#include <array>
#include <map>

namespace game {
namespace {

// The unit under test stands on kSubject. A gun stands upright to its left, and faces the enemies; `helper`
// touches that gun and `below`.
constexpr Vector2Int kSubject{1, 1};
struct Partners {
    const char *left = "T_AK47", *helper = nullptr, *below = nullptr, *above = nullptr;
};

// What a family needs round it to show itself. A unit of two families takes what it finds of both.
Partners PartnersOf(EItemTag family) {
    switch (family) {
        case EItemTag::Poison: return {.helper = "P_PoisonPowder"};
        case EItemTag::Freeze: return {.left = "T_SnowballCannon"};
        case EItemTag::Explosive: return {.left = "T_GrenadeLauncher"};
        case EItemTag::Defend: return {.helper = "P_SpikeCore"};
        case EItemTag::Blood: return {.helper = "P_BloodElixir", .above = "P_LizardTails"};
        case EItemTag::Nature: return {.left = "T_ClusterSower", .below = "T_SpikeBallGun"};
        case EItemTag::Heavy: return {.below = "T_StoneBreaker"};
        case EItemTag::Mana: return {.helper = "P_CoinCoil", .above = "P_CoinCoil"};
        case EItemTag::Energy: return {.below = "T_ChargeGun", .above = "T_ChargeGun"};
        case EItemTag::Laser: return {.below = "T_Pistol", .above = "T_RefractLaser"};
        case EItemTag::Guard: return {.below = "T_ShadowSentry", .above = "T_StdSentry"};
        default: return {};
    }
}

// Units that need more than their families give them.
const std::map<std::string, Partners> kOwnPartners{};

// These do nothing in a fight, and are tested where they act.
constexpr std::string_view kActElsewhere[] = {"P_HandGrenade",    "P_UniversalClay", "P_UniversalCoating",
                                              "P_ConvertCoating", "P_RedFruit",      "P_PiggyBank",
                                              "P_MechanicalSeed"};

Partners PartnersOf(const std::string& id, const std::vector<EItemTag>& tags) {
    if (const auto own = kOwnPartners.find(id); own != kOwnPartners.end()) return own->second;
    Partners all;
    for (auto tag = tags.rbegin(); tag != tags.rend(); ++tag) {
        const Partners some = PartnersOf(*tag);
        if (std::string_view(some.left) != Partners().left) all.left = some.left;
        for (const auto place : {&Partners::helper, &Partners::below, &Partners::above})
            if (some.*place) all.*place = some.*place;
    }
    return all;
}

// "float,1.5;int,3" becomes "float,3;int,6".
std::string Doubled(const std::string& mechParams) {
    std::string doubled;
    for (const std::string& entry : Split(mechParams, ";")) {
        const std::size_t comma = entry.find(',') + 1;
        doubled += Format("{0}{1}{2}", doubled.empty() ? "" : ";", entry.substr(0, comma),
                          2 * std::stod(entry.substr(comma)));
    }
    return doubled;
}

class EveryUnit : public PlayFixture, public ::testing::WithParamInterface<std::string> {
protected:
    using Outcome = std::vector<double>;

    // A shop, a fight and the next shop. `prepare` may change the records first.
    Outcome Play(const std::string& id, const Partners& partners, FunctionRef<void()> prepare) {
        StartOnOpenBoard(*this);
        prepare();
        CoinManager::Instance()->SetCoin(40);
        watched_.clear();
        const GridUnit& subject = PutUnit(*this, id, kSubject);
        const Vector2Int above = kSubject + Vector2Int{0, subject.CellsGroup()->Height()};
        subject_ = subject.Get<FieldItem>();
        Watch(partners.left, kSubject - Vector2Int{1, 0}, 1);
        Watch(partners.helper, kSubject - Vector2Int{1, 1});
        Watch(partners.below, kSubject - Vector2Int{0, 1});
        Watch(partners.above, above);

        Outcome outcome;
        StartEmptyFight(*this);
        CeaseFire(*this);
        for (int second = 0; second < 14; ++second) {
            // Tough ones take blows and gather statuses, and weak ones die.
            if (second < 2)
                PutEnemy(*this, "Common", {-7.0f, -2.5f + static_cast<float>(second)}).MultiplyHp(60, true);
            if (second < 2)
                PutEnemy(*this, "Common", {-4.5f + static_cast<float>(second), -1.4f}).MultiplyHp(60, true);
            PutEnemy(*this, "Common", {-6.3f, -2.5f}).SetHp(5);
            Run(1);
            Note(outcome);
        }
        WinFight(*this);
        PlayToNextShop(*this);
        Run(2);
        Note(outcome);
        return outcome;
    }

private:
    void Watch(const char* id, Vector2Int cell, int turns = 0) {
        if (id) watched_.emplace_back(PutUnit(*this, id, cell, turns).Get<FieldItem>());
    }

    void Note(Outcome& outcome) const {
        const auto note = [&](auto... values) { (outcome.push_back(static_cast<double>(values)), ...); };
        for (const EnemyBase* enemy : EnemiesOnField()) note(enemy->Hp(), enemy->Transform().Position().x);
        for (const Ref<FieldItem>& item : watched_) {
            if (!item || !item->UnitState()) continue;
            note(item->Hp(), item->Armor(), item->Reward(), WeightManager::GetWeight(&item->Object()));
            for (const EUnitProperty property :
                 {EUnitProperty::Atk, EUnitProperty::AttackSpeed, EUnitProperty::AttackRange,
                  EUnitProperty::CriHitRate, EUnitProperty::CriHitDamage})
                note(item->ReadPropertyValue(property));
        }
        if (subject_) note(subject_->Armor(), WeightManager::GetWeight(&subject_->Object()));
        note(VirtualCoinManager::EffectiveCoin(), StorageBoxController::Instance()->Items().size(),
             World().FindAll<FieldItem>().size());
    }

    Ref<FieldItem> subject_;
    std::vector<Ref<FieldItem>> watched_;
};

// A unit with values must play differently when they are doubled; one without, differently from a lump of
// clay.
TEST_P(EveryUnit, ChangesTheOutcomeOfARound) {
    const std::string& id = GetParam();
    Start();
    const bool isTower = id.starts_with('T');
    const auto mechParams = [&]() -> std::string& {
        return isTower ? GameBlackBoard::TowersSO[id]->MechParams : GameBlackBoard::GenesSO[id]->MechParams;
    };
    const std::string values = mechParams();
    const Partners partners =
        PartnersOf(id, isTower ? GameBlackBoard::TowersSO[id]->Tags : GameBlackBoard::GenesSO[id]->Tags);

    const Outcome outcome = Play(id, partners, [] {});
    if (std::ranges::count(kActElsewhere, id) > 0) return;
    const Outcome other = values.empty() ? Play("P_UniversalClay", partners, [] {})
                                         : Play(id, partners, [&] { mechParams() = Doubled(values); });
    mechParams() = values;
    EXPECT_TRUE(outcome != other) << id << " makes no difference";
}

std::vector<std::string> PlaceableIds() {
    std::vector<std::string> ids;
    for (const auto& id : CombatContentDefinitionCatalog::AllContentIds())
        if (!id.starts_with('O') && id != "T_1000" && id != "T_MiniDragon" &&
            !CombatContentDefinitionCatalog::IsCoating(id))
            ids.emplace_back(id);
    return ids;
}

INSTANTIATE_TEST_SUITE_P(Catalogue, EveryUnit, ::testing::ValuesIn(PlaceableIds()),
                         [](const auto& test) { return test.param; });

}  // namespace
}  // namespace game
