// A card explains a word whether its item does the thing or only makes use of it. Stars and chests ask the
// record which of the two it is, and here the item shows it.
#include "catalog/black_board/game_black_board.h"
#include "catalog/records/brings.h"
#include "combat/statuses/combat_runtime_utility.h"
#include "combat/statuses/spike_target_registry.h"
#include "economy/coin_manager.h"
#include "engine/base/enumerators.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "mechanics/genes/mana_resource_service.h"
#include "mechanics/links/link_manager.h"
#include "mechanics/towers/guard_phantom_service.h"
#include "mechanics/towers/sheep_runtime_integration_service.h"
#include "mechanics/towers/tower_mechanic_runtime_service.h"
#include "mechanics/towers/tower_modifier_runtime_service.h"
#include "mechanics/weight/weight_manager.h"
#include "meta/achievement_events.h"
#include "seeds/seed_data.h"
#include "seeds/seed_manager.h"
#include "skills/skill_utils.h"
#include "testing/family_trial.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_units.h"

#include <set>

namespace game {
namespace {

using Word = MechanismExplanationType;

// Those that a fight shows.
constexpr Word kDeeds[] = {Word::Explosion, Word::Freeze, Word::Fruit, Word::Mana,
                           Word::Poisoned,  Word::Rage,   Word::Seed,  Word::Shadow,
                           Word::Sheep,     Word::Spike,  Word::Wound};

class WhatItemsBring : public PlayFixture {
protected:
    static bool Brings(const std::string& id, Word deed, bool orUses = false) {
        if (const auto tower = GameBlackBoard::Instance()->GetTowerData(id))
            return game::Brings(*tower, deed, orUses);
        const auto gene = GameBlackBoard::Instance()->GetGeneData(id);
        return gene && game::Brings(*gene, deed, orUses);
    }
    static bool Explains(const std::string& id, Word deed) { return Brings(id, deed, true); }

    // Guns that bring what the item only uses, and as little else as there is; and what they use themselves.
    static std::vector<std::string> Helpers(const std::string& id) {
        std::vector<std::string> helpers;
        for (const Word deed : kDeeds) {
            if (!Explains(id, deed) || Brings(id, deed)) continue;
            std::vector<std::string> guns = MembersOf(Family::Guns);
            std::erase_if(guns, [&](const std::string& gun) { return !Brings(gun, deed); });
            const std::string helper = *std::ranges::min_element(guns, {}, [](const std::string& gun) {
                return std::ranges::count_if(kDeeds, [&](Word other) { return Explains(gun, other); });
            });
            for (const std::string& next : Helpers(helper)) helpers.push_back(next);
            helpers.push_back(helper);
        }
        return helpers;
    }

    static constexpr std::int32_t kArmor = 100;
    // What happens in a fight round the item, which stands among plain guns and these others.
    std::set<Word> DeedsRound(const std::string& id, const std::vector<std::string>& others, bool isSiege) {
        const UnwatchedTime quick(*this);
        StartOnOpenBoard(*this);
        CoinManager::Instance()->SetCoin(60);
        std::vector<Ref<FieldItem>> items;
        const auto put = [&](const std::string& unit, Vector2Int cell) {
            items.emplace_back(PutUnit(*this, unit, cell).Get<FieldItem>());
        };
        put(id, {2, 4});
        for (const std::string& other : others)
            items.emplace_back(
                PutUnitNear(*this, other, items[0]->Transform().Position().XY()).Get<FieldItem>());
        // A gun alone has all kills to itself.
        const char* kPlain[] = {"T_Pistol", "T_StdSentry"};
        if (id.starts_with("P_"))
            for (const Vector2Int cell : CellsHeldBy(*items[0]->gridUnit))
                for (const Vector2Int side : {Vector2Int{0, -1}, {-1, 0}, {1, 0}})
                    if (!UnitOnCell(cell + side)) put(kPlain[items.size() % 2], cell + side);
        LinkManager::UpdateBoardLinks();
        for (const Ref<FieldItem>& item : items) {
            item->AddArmor(kArmor);
            WeightManager::SetBonusWeightContribution(&item->Object(), "Trial", 20);
        }
        std::set<Word> seen;
        SubscriptionBag listening;
        listening += SeedManager::OnSeedPlaced.Subscribe([&](const auto&, bool) { seen.insert(Word::Seed); });
        listening +=
            SeedManager::OnFruitCreated.Subscribe([&](const auto&, bool) { seen.insert(Word::Fruit); });
        listening += AchievementEvents::OnExplosionKillCount.Subscribe(
            [&](std::int32_t) { seen.insert(Word::Explosion); });
        StartQuietFight(*this);
        CeaseFire(*this);
        // Enemies come to the side that is left free, and from both others.
        const Vector2 place = items[0]->Transform().Position().XY();
        const Vector2 ways[] = {{0, 1}, {-1, 0}, {1, 0}};
        if (isSiege)
            for (const Vector2 way : ways) PutDummy(*this, NearestPlaceToStand(*this, place, way));
        for (int i = 0; i < 150; ++i) {
            if (i % 5 == 0) {
                const Vector2 way = ways[i / 5 % 3];
                const Vector2 from = place + way * (way.y > 0 ? 0.0f : 2.5f);
                PutEnemy(*this, "Common", NearestPlaceToStand(*this, from, way)).SetHp(i % 2 ? 20 : 80);
            }
            // Walls answer a hit, and some charms count armor.
            for (const Ref<FieldItem>& item : items)
                if (item) item->AddArmor(kArmor - item->Armor());
            if (items[0]) Hurt(*items[0], 1);
            Run(0.2);
            for (EnemyBase* enemy : EnemiesOnField()) {
                if (enemy->HasFrozenStatus()) seen.insert(Word::Freeze);
                if (CombatRuntimeUtility::GetPoisonStack(enemy) > 0) seen.insert(Word::Poisoned);
                if (SkillUtils::GetWoundStack(enemy) > 0) seen.insert(Word::Wound);
                if (SheepGameplayRuntime::IsSheep(enemy)) seen.insert(Word::Sheep);
            }
            for (const Ref<FieldItem>& item : items) {
                if (!item || !item->Services()) continue;
                std::int32_t stacks = 0, more = 0;
                if (item->Services()->ManaResources()->GetMana(&item->Object()) > 0) seen.insert(Word::Mana);
                if (SpikeHostQuery::TryGetState(&item->Object(), stacks, more) && stacks > 0)
                    seen.insert(Word::Spike);
                auto* tower = dynamic_cast<TowerBase*>(item.Get());
                if (!tower) continue;
                tower->TowerMechanics()->Modifiers()->GetTemporaryRageStacks(tower, stacks = 0, more = 0);
                if (stacks + more > 0) seen.insert(Word::Rage);
                if (tower->GuardPhantoms() && tower->GuardPhantoms()->CountAllActivePhantoms() > 0)
                    seen.insert(Word::Shadow);
            }
        }
        return seen;
    }
};

TEST_F(WhatItemsBring, IsWhatTheirRecordsSay) {
    StartOnOpenBoard(*this);
    std::vector<std::string> items = MembersOf(Family::Towers);
    for (const std::string& id : MembersOf(Family::Charms))
        if (!id.ends_with("Coating") && id != "P_HandGrenade") items.push_back(id);
    std::erase_if(items, [](const std::string& id) {
        return std::ranges::none_of(kDeeds, [&](Word deed) { return Explains(id, deed); });
    });
    const auto trial = [&](const std::string& id) {
        std::string fault, missing;
        std::set<Word> seen;
        const auto play = [&](const std::vector<std::string>& others) {
            for (const bool isSiege : {false, true}) seen.merge(DeedsRound(id, others, isSiege));
            missing.clear();
            for (const Word deed : kDeeds)
                if (Brings(id, deed) && !seen.contains(deed)) missing += Format("{0} ", EnumeratorName(deed));
        };
        play({});
        for (const Word deed : kDeeds)
            if (Explains(id, deed) && !Brings(id, deed) && seen.contains(deed))
                fault += Format("it brings {0}, which OnlyUses names; ", EnumeratorName(deed));
        if (!missing.empty()) play(Helpers(id));
        if (!missing.empty()) fault += Format("it doesn't bring {0}and OnlyUses is silent; ", missing);
        return fault;
    };
    const FamilyException kNeedsMore[] = {
        {"T_BlastRefractor", "Only those explode who stand where its laser bounces, at the field's edge"}};
    EXPECT_EQ(FaultsAmong(SomeOf(items, 6), trial, kNeedsMore), "");
}

}  // namespace
}  // namespace game
