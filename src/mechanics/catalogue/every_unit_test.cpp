#include "catalog/black_board/game_black_board.h"
#include "combat/content/definitions/content_catalog.h"
#include "combat/statuses/frozen_effect_service.h"
#include "combat/statuses/poison_runtime_service.h"
#include "combat/statuses/wound_runtime_service.h"
#include "economy/coin_manager.h"
#include "economy/storage_box_controller.h"
#include "economy/virtual_coin_manager.h"
#include "engine/base/scope_exit.h"
#include "engine/base/test_mode.h"
#include "engine/base/text.h"
#include "engine/content/assets.h"
#include "field/bullets/bullet_world_driver.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/field_item.h"
#include "field/entities/unit_persistence_binding.h"
#include "field/grid/grid_unit.h"
#include "mechanics/catalogue/other_proofs.h"
#include "mechanics/genes/mana_resource_service.h"
#include "mechanics/weight/weight_manager.h"
#include "save/save_manager.h"
#include "testing/family_trial.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"
#include "testing/play_units.h"

#include <algorithm>
#include <map>

namespace game {
namespace {

// The unit under test stands on kSubject. A gun stands upright to its left, and faces the enemies; `helper`
// touches that gun and `below`.
constexpr Vector2Int kSubject{1, 1};
struct Partners {
    const char *left = "T_AK47", *helper = nullptr, *below = nullptr, *above = nullptr, *right = nullptr;
};

// What a family needs round it to show itself. A unit of two families takes what it finds of both.
Partners PartnersOf(EItemTag family) {
    switch (family) {
        case EItemTag::Poison: return {.helper = "P_PoisonPowder"};
        case EItemTag::Freeze: return {.below = "T_SnowballCannon"};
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
const std::map<std::string, Partners> kOwnPartners{
    {"P_BlackHoleDriver", {"T_AK47", nullptr, nullptr, "T_Pistol"}},
    {"P_BlightCrown", {"T_AK47", nullptr, "T_Pistol", "T_Pistol", "T_Pistol"}},
    {"P_BlastFruit", {"T_GrenadeLauncher", nullptr, "T_SpikeBallGun", "T_SeedSower", "T_ClusterSower"}},
    {"P_BlightedManaOrb", {"T_PoisonGun", "P_ManaCoil", "T_VenomGun"}},
    {"P_BloodIcePillar", {"T_AK47"}},
    {"P_BogLaserHub", {"T_AcidGun", "P_ToxicSludge"}},
    {"P_ClassifiedSafe", {"T_AK47", nullptr, "P_SafeKey"}},
    {"P_Connector1", {"T_AK47", nullptr, "P_Spring"}},
    {"P_CrownofGuns", {"T_AK47", nullptr, "T_Pistol", "T_Pistol", "T_Pistol"}},
    {"P_ElectronicScale", {"T_AK47", nullptr, "T_Pistol", "T_Pistol", "T_Pistol"}},
    {"P_CrystalKnot", {"T_AK47", "P_TransparentCrystal"}},
    {"P_FlameCrystal", {"T_GrenadeLauncher", "P_CrystalNecklace", "T_BlastCrystal"}},
    {"P_FragGrenade", {"T_RocketLauncher", "P_PowderCompressor", "T_Pistol"}},
    {"P_FrostPrism", {"T_AK47"}},
    {"P_GrowthHormone", {"T_ClusterSower", nullptr, "T_SpikeBallGun", "T_SpikeNeedleRain", "T_SeedSower"}},
    {"P_Ice", {"T_AK47"}},
    {"P_IcePrismMirror", {"T_AK47", "P_ArmorPiercingRound", "T_PhotonRifle"}},
    {"P_IronBloodfang", {"T_AK47", "P_CoinAmulet"}},
    {"P_LuckyKey", {"T_AK47", nullptr, "P_Safe", "P_ClassifiedSafe"}},
    {"P_ManaFruit", {"T_ClusterSower", "P_FlowerBud", "T_SpikeBallGun", "T_SpikeNeedleRain"}},
    {"P_ManaNest", {"T_StdSentry", nullptr, "P_ManaCoil"}},
    {"P_MartyrsGear", {"T_AK47", nullptr, nullptr, "P_MeltdownCore"}},
    {"P_PhantomWeight", {"T_StdSentry", "P_ShadowMaker", "T_ShadowSentry"}},
    {"P_PhoenixAsh", {"T_AK47", nullptr, nullptr, "T_Pistol"}},
    {"P_Safe", {"T_AK47", nullptr, "P_SafeKey"}},
    {"T_IceAge", {"T_AK47", nullptr, "P_Tracker"}},
    {"P_SagePaddle", {"T_PhotonRifle", nullptr, nullptr, "P_CoinCoil"}},
    {"P_ShadowBell", {"T_ShadowSentry", nullptr, "P_ManaCoil", "P_CoinCoil"}},
    {"P_SheepShears", {"T_AK47", nullptr, "T_SheepGun"}},
    {"P_ShepherdsBell", {"T_AK47", "P_GoldenFleece", "T_SheepGun"}},
    {"P_ToxicIcicle", {"T_AK47"}},
    {"P_Tracker", {"T_ShotGun"}},
    {"P_ValuationCube", {"T_FireGun"}},
    {"P_WhiteLily", {"T_AK47"}},
    {"T_BlackHoleMaker", {"P_Spring", nullptr, "P_Tracker"}},
    {"T_BloodPistol", {"P_LizardTails", nullptr, "P_LizardTails", "P_LizardTails"}},
    {"T_PrismAegis", {"P_Spring"}},
    {"T_SynergyGun", {"T_DarkMatterGun", nullptr, "P_Charger", "P_EnergyShield"}},
    {"T_RamsHornMagicGun", {"P_ManaCoil", nullptr, "P_CoinCoil", "P_ManaCoil"}},
    {"T_SoulSucker", {"P_MultiBarrel", nullptr, "P_PyroclasticCore", "P_MultiBarrel"}},
    {"T_VerdantRay", {"P_TTPaddle", nullptr, "T_SpikeBallGun"}},
};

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

// The texts to try in place of "float,1.5;int,3", until one makes a difference. First all values are raised,
// each by a factor of its own so that ratios change too. Then each alone is made small and large, for a
// threshold that the round never reaches, or a chance that never comes up.
std::vector<std::string> Variations(const std::string& mechParams) {
    std::vector<std::string> entries = Split(mechParams, ";");
    std::erase(entries, "");
    const auto changed = [&](const auto& change) {
        std::string text;
        for (std::size_t i = 0; i < entries.size(); ++i) {
            const std::size_t comma = entries[i].find(',') + 1;
            text += Format("{0}{1}{2}", i == 0 ? "" : ";", entries[i].substr(0, comma),
                           change(i, std::stod(entries[i].substr(comma))));
        }
        return text;
    };
    std::vector texts{
        changed([](std::size_t i, double value) { return value * static_cast<double>(i + 2); })};
    for (std::size_t only = 0; only < entries.size(); ++only)
        for (const double other : {1.0, 100.0})
            texts.push_back(changed([&](std::size_t i, double value) { return i == only ? other : value; }));
    return texts;
}

class EveryUnit : public PlayFixture, public ::testing::WithParamInterface<std::string> {
protected:
    using Outcome = std::vector<double>;
    static constexpr std::int32_t kFirstNumber = 1'000'000;

    // A shop, a fight and the next shop. It ends early once it has gone another way than `before`.
    Outcome Play(const std::string& id, const Partners& partners, const Outcome& before = {}) {
        const UnwatchedTime wait(*this);
        StartOnOpenBoard(*this);
        // What safes hold hangs on the run's number and on theirs.
        SaveManager::Instance()->SetSingleRunRandomSeed(5);
        CoinManager::Instance()->SetCoin(40);
        watched_.clear();
        const GridUnit& subject = PutUnit(*this, id, kSubject);
        const Vector2Int above = kSubject + Vector2Int{0, subject.CellsGroup()->Height()};
        subject_ = subject.Get<FieldItem>();
        Watch(partners.left, kSubject - Vector2Int{1, 0}, 1);
        Watch(partners.helper, kSubject - Vector2Int{1, 1});
        Watch(partners.below, kSubject - Vector2Int{0, 1});
        Watch(partners.right, kSubject + Vector2Int{subject.CellsGroup()->Width(), 0});
        Watch(partners.above, above);
        subject_->GetPersistenceBinding()->SetEntityID(kFirstNumber);
        for (std::int32_t i = 0; i < std::ssize(watched_); ++i)
            watched_[i]->GetPersistenceBinding()->SetEntityID(kFirstNumber + 1 + i);

        // Nobody else would step on it here.
        const auto traps = MembersOf(Family::Traps);
        const bool isTrap = std::ranges::count(traps, id) > 0;
        Outcome outcome;
        StartEmptyFight(*this);
        CeaseFire(*this);
        for (int second = 0; second < 16; ++second) {
            // Tough ones take blows and gather statuses, and weak ones die.
            if (second < 2)
                PutEnemy(*this, "Common", {-7.0f, -2.5f + static_cast<float>(second)}).MultiplyHp(60, true);
            if (second < 2)
                PutEnemy(*this, "Common",
                         NearestPlaceToStand(*this, {-4.5f + static_cast<float>(second), -1.4f}, {0, 1}))
                    .MultiplyHp(60, true);
            PutEnemy(*this, "Common", {-6.3f, -2.5f}).SetHp(5);
            if (isTrap && second % 4 == 1)
                PutEnemy(*this, "Common", subject.GetPosition()).MultiplyHp(60, true);
            if (second >= 4) Stir(second);
            for (int twelfth = 1; twelfth <= 12; ++twelfth) {
                KeepAlive();
                Run(1.0 / 12);
                if (twelfth % 3 == 0) Note(outcome);
            }
            if (!before.empty() && std::ranges::mismatch(outcome, before).in1 != outcome.end())
                return outcome;
        }
        // Armor that is left over and one loss, for the rules that answer them.
        if (watched_.front()) watched_.front()->AddArmor(20);
        if (partners.above && watched_.back()) {
            DamageInfo blow;
            blow.damage = 1000;
            watched_.back()->TakeDamage(blow);
        }
        WinFight(*this);
        PlayToNextShop(*this);
        Run(2);
        Note(outcome);
        return outcome;
    }

    // Its own health, attack, armor and weight.
    bool notesSubject_ = true;

private:
    void Watch(const char* id, Vector2Int cell, int turns = 0) {
        if (id) watched_.emplace_back(PutUnit(*this, id, cell, turns).Get<FieldItem>());
    }

    // What a large board and a crowd would bring: blows, armor and mana for all units, poison and frost for
    // enemies.
    void Stir(int second) const {
        for (EnemyBase* enemy : EnemiesOnField()) {
            bool isFrozen = false;
            if (second == 7) enemy->PoisonRuntime()->TryApplyPoison(enemy, nullptr, nullptr, 3, 4, 0.1f);
            // So that every gun gets its kills.
            if (second == 13) enemy->SetHp(5);
            if (second == 9) enemy->FrozenEffects()->TryApply(enemy, nullptr, nullptr, 3, 1, false, isFrozen);
        }
        std::vector<Ref<FieldItem>> items = watched_;
        items.push_back(subject_);
        for (const Ref<FieldItem>& item : items) {
            if (item && second % 2 == 0) item->AddArmor(3);
            if (item && item->Hp() > 4) Hurt(*item, second % 2 == 0 ? 1 : 4);
            if (item) item->ManaResources()->AddMana(&item->Object(), 4);
        }
    }

    // Units are hurt, but those that fall show nothing any more.
    void KeepAlive() const {
        constexpr std::int32_t kLeastHp = 7;
        for (const Ref<FieldItem>& item : watched_)
            if (item && item->Hp() < kLeastHp) item->SetHp(kLeastHp);
        if (subject_ && subject_->Hp() < kLeastHp) subject_->SetHp(kLeastHp);
    }

    void Note(Outcome& outcome) const {
        const auto note = [&](auto... values) { (outcome.push_back(static_cast<double>(values)), ...); };
        for (const EnemyBase* enemy : EnemiesOnField())
            note(enemy->Hp(), enemy->Transform().Position().x, enemy->Transform().Position().y,
                 enemy->ReadPropertyValue(EUnitProperty::MoveSpeed), enemy->HasFrozenStatus(),
                 enemy->PoisonRuntime()->GetPoisonStack(enemy), enemy->Wounds()->GetWoundStack(enemy));
        for (const Ref<FieldItem>& item : watched_) {
            if (!item || !item->UnitState()) continue;
            note(item->Hp(), item->Armor(), item->ManaResources()->GetMana(&item->Object()), item->Reward(),
                 WeightManager::GetWeight(&item->Object()));
            for (const EUnitProperty property :
                 {EUnitProperty::Atk, EUnitProperty::AttackSpeed, EUnitProperty::AttackRange,
                  EUnitProperty::BulletSpeed, EUnitProperty::BulletPenetrationNum, EUnitProperty::CriHitRate,
                  EUnitProperty::CriHitDamage})
                note(item->ReadPropertyValue(property));
        }
        if (subject_ && notesSubject_)
            note(subject_->Hp(), subject_->Armor(), subject_->ReadPropertyValue(EUnitProperty::Atk),
                 WeightManager::GetWeight(&subject_->Object()));
        note(VirtualCoinManager::EffectiveCoin(), StorageBoxController::Instance()->Items().size(),
             World().FindAll<FieldItem>().size(), Find<BulletWorldDriver>().ActiveCount());
    }

    Ref<FieldItem> subject_;
    std::vector<Ref<FieldItem>> watched_;
};

// Any gun changes a fight by shooting, so a unit with values must play differently when they are changed. One
// without must do more to the others than a lump of clay does.
TEST_P(EveryUnit, ChangesTheOutcomeOfARound) {
    const std::string& id = GetParam();
    const Ref<TowerDataSO> tower = Load<TowerDataSO>("SO/Towers/" + id);
    const Ref<GeneDataSO> gene = Load<GeneDataSO>("SO/Genes/" + id);
    std::string& values = tower ? tower->MechParams : gene->MechParams;
    const Partners partners = PartnersOf(id, tower ? tower->Tags : gene->Tags);
    notesSubject_ = !values.empty();

    const Outcome outcome = Play(id, partners);
    Outcome changed;
    for (const std::string& variation : Variations(values)) {
        const ScopeExit restore([&values, own = values] { values = own; });
        values = variation;
        changed = Play(values.empty() ? "P_UniversalClay" : id, partners, outcome);
        if (changed != outcome) break;
    }
    ASSERT_TRUE(changed != outcome)
        << id
        << " makes no difference here; if it needs another scene, write that test "
           "and name it in other_proofs.h";

    // The difference proves nothing if the round would have gone another way by itself.
    const Outcome again = Play(id, partners, changed);
    EXPECT_TRUE(std::ranges::mismatch(again, outcome).in1 == again.end()) << "the round doesn't repeat";
}

// All of them take twenty minutes, so they are played only when the variable GAME_LONG_TESTS is
// set. Otherwise a gun and a gene stand for each family.
std::vector<std::string> IdsToPlay() {
    if (!LongTests())
        return {"T_PulseCluster",    "P_Charger",          "T_FateJudger",   "P_FissionCore",
                "T_HandOfDeath",     "P_ToxicSludge",      "T_IceAge",       "P_IcePickel",
                "T_ExplosiveRocket", "P_PowderCompressor", "T_ThornHavoc",   "P_SpikeCore",
                "T_BloodyReaper",    "P_RotPotion",        "T_CoinRicochet", "P_MidasStone",
                "T_SpikeNeedleRain", "P_WateringCan",      "T_Earthshaker",  "P_Guillotine",
                "T_MagVortexCannon", "P_ManaCoil",         "T_SolarFlare",   "P_FocusLens",
                "T_ShadowHunter",    "P_ShadowMaker"};
    std::vector<std::string> ids;
    for (const auto& id : CombatContentDefinitionCatalog::AllContentIds())
        if (!id.starts_with('O') && !IsProvedElsewhere(id)) ids.emplace_back(id);
    return ids;
}

INSTANTIATE_TEST_SUITE_P(Units, EveryUnit, ::testing::ValuesIn(IdsToPlay()),
                         [](const auto& test) { return test.param; });

}  // namespace
}  // namespace game
