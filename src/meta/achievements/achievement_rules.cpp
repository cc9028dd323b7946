/*
 * Says how each achievement is earned. A table ties a key to a function that hangs listeners on
 * game events, and to its log line, target and stored total. When an event comes, the listener
 * tests its condition and adds progress to its handler. Deeds counted over many runs also go to
 * the save through Count, while most ways to win are judged at the victory from what was noted
 * earlier. The functions return long before their listeners run, so what a listener remembers must
 * live in the handler, as IsSpoiled or through Keep.
 */
#include <algorithm>
#include <unordered_map>

#include "catalog/black_board/game_black_board.h"
#include "core/events/events_manager.h"
#include "economy/coin_manager.h"
#include "engine/registry/type_info.h"
#include "engine/time/frame_clock.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_tile.h"
#include "field/grid/grid_unit.h"
#include "meta/achievement_events.h"
#include "meta/achievements/achievement_manager.h"
#include "player/weapon_manager.h"
#include "run/loop/level_manager.h"
#include "run/waves/spawn_manager.h"
#include "save/achievement_save_manager.h"
#include "skills/skill_event_manager.h"
#include "skills/skill_manager.h"

namespace game {
namespace {

using Hub = AchievementEvents;
using Rule = AchievementBase;
using Saved = AchievementSaveManager;

// Serves as the threshold, as the target and as the amount given, so that one call completes the
// achievement. The three must stay equal.
constexpr std::int32_t kWrenchRepairTarget = 1000;

// The handler is copied into the listener, but what it captures by reference must live as long as
// the rule does.
template <class Handler>
void OnState(Rule& rule, LevelState wanted, Handler handler) {
    LevelManager::OnSwitchLevelState.Add(&rule, [wanted, handler](LevelState state) {
        if (state == wanted) handler();
    });
}

// Round() + 1 is compared, so with a MaxRound of 20 the last round is the one where Round() is 19.
// Endless play has no last round, and neither has a scene without a level manager.
bool IsLastRound() {
    const LevelManager* level = LevelManager::TryGetExisting();
    return level && !level->IsEndlessMode() && level->Round() + 1 >= level->MaxRound();
}

// The handler runs as the last fight begins, so it sees the board as the player set it up, before
// anything is lost in the fight.
template <class Handler>
void OnLastFight(Rule& rule, Handler handler) {
    OnState(rule, LevelState::Combat, [handler] {
        if (IsLastRound()) handler();
    });
}

// The condition is tested when the victory comes, not when the rule is registered. An unmet one
// adds 0, which AddProgress drops.
template <class Condition>
void OnVictoryIf(Rule& rule, Condition isMet) {
    LevelManager::OnVictory.Add(&rule, [&rule, isMet] { rule.AddProgressIf(isMet()); });
}

// A victory counts unless the run has spoiled it, be it before an earlier victory or before it was continued.
void OnCleanVictory(Rule& rule) {
    // Only a new Standby lifts the flag. A spoiled victory adds nothing and leaves the flag up for
    // the victories after it in the same run.
    OnState(rule, LevelState::Standby, [&rule] { rule.IsSpoiled = false; });
    OnVictoryIf(rule, [&rule] { return !rule.IsSpoiled; });
}

// Null entries are passed over before the predicate sees them. The result is 0 without a spawn
// manager as well as without a match.
template <class Predicate>
std::ptrdiff_t CountTowers(Predicate counts) {
    SpawnManager* spawns = SpawnManager::TryGetExisting();
    return spawns
               ? std::ranges::count_if(spawns->TowerList(),
                                       [&](const Ref<TowerBase>& tower) { return tower && counts(*tower); })
               : 0;
}

// One event whose last argument reaches the number.
template <auto& event, std::int32_t least>
void Reaches(Rule& rule) {
    // The arguments are packed into a tuple to reach the last one, whatever comes before it. The
    // bound is inclusive: with a least of 10, a 9 adds 0 and a 10 adds 1.
    event.Add(&rule, [&rule](auto... values) {
        rule.AddProgressIf(std::get<sizeof...(values) - 1>(std::tuple(values...)) >= least);
    });
}

// The file takes the amount even when the entry is already completed and AddProgress drops it. The
// file's total therefore isn't held to the target as the entry's is.
void Count(Rule& rule, void (*addToFile)(std::int32_t), std::int32_t amount) {
    addToFile(amount);
    rule.AddProgress(amount);
}

// ---- counted over all runs

void Achievement_Kill5000Enemies(Rule& rule) {
    // An enemy that comes as null or without data still counts as a kill. The one left out is the
    // enemy whose id is ENEMY_BODY_ID.
    EventsManager::AddEventListening<EventType::T2_OnEnemyDead>(
        &rule, [&rule](EnemyBase* enemy, const std::string&) {
            if (!enemy || !enemy->Data() || enemy->Data()->ID != GameBlackBoard::ENEMY_BODY_ID)
                Count(rule, Saved::AddKillCount, 1);
        });
}

// Spending is read from falls of the balance between two coin events, not from the purchases
// themselves.
void Achievement_Spend1000Gold(Rule& rule) {
    constexpr auto balance = [] {
        return CoinManager::TryGetExisting() ? CoinManager::TryGetExisting()->Coin() : 0;
    };
    // Kept in the handler because both listeners below share it after this function has returned.
    std::int32_t& lastCoin = rule.Keep(balance());
    // Starts each shop from the balance of that moment, so that a change no event told of before
    // isn't taken for a purchase.
    OnState(rule, LevelState::Shop, [&lastCoin, balance] { lastCoin = balance(); });
    // The event also tells of the counter, which lags behind the balance while pickups fly.
    CoinManager::OnUpdateCoin.Add(&rule, [&rule, &lastCoin, balance](std::int32_t) {
        const std::int32_t coins = balance();
        // The remembered balance moves on with each event, in any state. From 20 to 17 gives 3
        // spent; from 17 to 25 gives -8, which is income and is dropped below. A fall outside the
        // shop moves the base but isn't counted.
        const std::int32_t spent = std::exchange(lastCoin, coins) - coins;
        if (spent > 0 && LevelManager::CurrentState() == LevelState::Shop)
            Count(rule, Saved::AddGoldSpent, spent);
    });
}

void Achievement_SellLowDurability(Rule& rule) {
    Hub::OnItemSold.Add(&rule, [&rule](GridUnit*, std::int32_t hp, std::int32_t maxHp) {
        // Less than half is left: 4 of 10 counts, as 8 < 10, and 5 of 10 doesn't. Doubling in 64
        // bits can't overflow, and a unit without a positive maximum never counts.
        if (maxHp >= 1 && std::int64_t{hp} * 2 < maxHp) Count(rule, Saved::AddSellLowDurabilityCount, 1);
    });
}

void Achievement_TotalCombine50(Rule& rule) {
    EventsManager::AddEventListening<EventType::T0_OnCombination>(
        &rule, [&rule] { Count(rule, Saved::AddCombineCount, 1); });
}

void Achievement_WallAbsorb5000(Rule& rule) {
    // Just a log line. The stored total reaches the entry through the rule's storedProgress, so
    // adding it here would count it twice.
    if (const std::int32_t stored = Saved::GetWallAbsorbDamage(); stored > 0)
        GameLog::LogInfo(Format("[Achievement_WallAbsorb5000] 加载已保存的墙体吸收伤害: {0}", stored));
    // The amount is the damage itself, so one event can carry the progress forward by many points.
    Hub::OnWallAbsorbDamage.Add(
        &rule, [&rule](std::int32_t damage) { Count(rule, Saved::AddWallAbsorbDamage, damage); });
    GameLog::LogInfo("[Achievement_WallAbsorb5000] 已注册墙体吸收伤害事件");
}

// ---- single deeds

constexpr auto Achievement_HighArmor999 = Reaches<Hub::OnAnyTowerArmorChanged, 1000>;
// The number is the first value that counts, so 10 kills are enough.
constexpr auto Achievement_OneShotTenKills = Reaches<Hub::OnBulletKillCount, 10>;
constexpr auto Achievement_ManyBullets150 = Reaches<Hub::OnBulletCountChanged, 150>;
// Written as 1001 because the deed asks for more than 1000; a hit of exactly 1000 adds nothing.
constexpr auto Achievement_ThornDamage1000OneTime = Reaches<Hub::OnSpikeDamage, 1001>;
constexpr auto Achievement_ExplosionKills15 = Reaches<Hub::OnExplosionKillCount, 15>;
// Here too the bound is one above the round number: 200 stacks aren't enough, 201 are.
constexpr auto Achievement_HighPoison200 = Reaches<Hub::OnPoisonStackChanged, 201>;
constexpr auto Achievement_FreezeMany30 = Reaches<Hub::OnBatchFreeze, 30>;
constexpr auto Achievement_HighDamage1000 = Reaches<Hub::OnBulletDamageDealt, 1001>;
// Listens to the same event as the rule above, on its own. A hit of 3500 feeds both, one of 1500
// only the lower.
constexpr auto Achievement_HighDamage3000 = Reaches<Hub::OnBulletDamageDealt, 3001>;

// Borrows the trigger that skills get at the end of a wave in the night. Other triggers add 0.
void Achievement_FirstPassNight(Rule& rule) {
    SkillEventManager::OnSkillTriggered.Add(&rule, [&rule](ESkillTriggerType trigger) {
        rule.AddProgressIf(trigger == ESkillTriggerType::OnWaveEndInNight);
    });
}

void Achievement_CraftLegendary(Rule& rule) {
    Hub::OnCombinationComplete.Add(&rule, [&rule](const std::string& id) {
        // The id may belong to a tower or to a gene, so both tables are asked below. The null test
        // lets an id that is missing from one of them fall through to the other.
        constexpr auto isLegendary = [](const auto& record) {
            return record && static_cast<EItemRarity>(record->RankLevel) == EItemRarity::Rank5;
        };
        const GameBlackBoard* board = GameBlackBoard::TryGetExisting();
        rule.AddProgressIf(board &&
                           (isLegendary(board->GetTowerData(id)) || isLegendary(board->GetGeneData(id))));
    });
}

// Both kinds are counted together and afresh at each event. Six active and four passive skills
// aren't enough; one more of either kind makes 11 and is.
void Achievement_Has10Skills(Rule& rule) {
    Hub::OnSkillAdded.Add(&rule, [&rule] {
        const SkillManager* skills = SkillManager::TryGetExisting();
        rule.AddProgressIf(skills && skills->ActiveSkills().size() + skills->PassiveSkills().size() > 10);
    });
}

// Judged as the last fight begins, and earned there and then: the fight needn't be won.
void Achievement_NoEmptySpace(Rule& rule) {
    OnLastFight(rule, [&rule] {
        const GridMapManager* grid = GridMapManager::TryGetExisting();
        if (!grid) return;
        // Walks the whole rectangle of the map. A position without a tile is passed over, so the
        // board may have holes, while the first tile without a unit ends the search with nothing
        // earned.
        for (int i = 0; i < grid->mapSize.x * grid->mapSize.y; ++i)
            if (const GridTile* tile = grid->GetTileByGridPos(grid->IndexToGridPos(i));
                tile && !tile->gridUnit)
                return;
        rule.AddProgress(1);
    });
}

void Achievement_FastKillBoss10s(Rule& rule) {
    static constexpr double kSeconds = 10;
    // Keyed by instance, so that bosses who are alive at the same time are each timed from their
    // own spawn.
    auto& bossSpawnTimes = rule.Keep<std::unordered_map<std::int32_t, double>>();
    Hub::OnBossSpawned.Add(&rule, [&bossSpawnTimes](EnemyBase* boss) {
        bossSpawnTimes[boss->InstanceId()] = boss->Clock().Time();
    });
    Hub::OnBossDead.Add(&rule, [&rule, &bossSpawnTimes](EnemyBase* boss) {
        // Takes the entry out of the map as it reads it. A boss whose spawn wasn't seen yields an
        // empty node, and the test of it must come first because mapped() needs a filled one. Both
        // times are read from the boss's clock, and exactly 10 still counts.
        const auto spawn = bossSpawnTimes.extract(boss->InstanceId());
        rule.AddProgressIf(spawn && boss->Clock().Time() - spawn.mapped() <= kSeconds);
    });
}

// Within one round.
void Achievement_WrenchRepair1000(Rule& rule) {
    auto& totalRepaired = rule.Keep<std::int64_t>();
    // A new shop starts the sum again, so 600 in one round and 500 in the next earn nothing.
    OnState(rule, LevelState::Shop, [&totalRepaired] { totalRepaired = 0; });
    Hub::OnWrenchRepair.Add(&rule, [&rule, &totalRepaired](std::int32_t amount) {
        // The sum is held back here because progress given to the entry would last beyond the
        // round. 600 and then 500 make 1100, and the whole target is given at once; until then the
        // entry shows 0. Repairs after that are dropped, as the entry is completed.
        if ((totalRepaired += amount) >= kWrenchRepairTarget) rule.AddProgress(kWrenchRepairTarget);
    });
}

// ---- ways to win

void Achievement_FirstVictory(Rule& rule) {
    OnVictoryIf(rule, [] { return true; });
}

// The weapon held at the moment of victory decides. The listener keeps a view of the id, not a
// copy, so the caller must pass text that outlives it, as the literals below do.
void WinWith(Rule& rule, std::string_view weaponId) {
    OnVictoryIf(rule, [weaponId] {
        // A survivor has left it at home.
        const GameBlackBoard* board = GameBlackBoard::TryGetExisting();
        if (board && board->GetGameMode() == EGameMode::Survivor) return false;
        return WeaponManager::TryGetExisting() &&
               WeaponManager::TryGetExisting()->CurrentWeaponID() == weaponId;
    });
}

void Achievement_MagicWandVictory(Rule& rule) {
    WinWith(rule, "MagicWand");
}

void Achievement_SwordVictory(Rule& rule) {
    WinWith(rule, "SwordAndShield");
}

void Achievement_NoDamageVictory(Rule& rule) {
    OnCleanVictory(rule);
    // Looked for again and again: a restored run makes its dragon anew.
    const auto watchDragon = [&rule] {
        SpawnManager* spawns = SpawnManager::TryGetExisting();
        if (!spawns) return;
        // The same tower is met on many calls, hence Replace and not Add for its listener.
        for (const Ref<TowerBase>& tower : spawns->TowerList())
            if (tower && tower->IsBasement())
                tower->OnDamaged.Replace(&rule, [&rule] { rule.IsSpoiled = true; });
    };
    OnState(rule, LevelState::Shop, watchDragon);
    // Looked for here too, in case the dragon was made after the shop was entered.
    OnState(rule, LevelState::Combat, watchDragon);
}

// A distance of exactly 2 is still near enough. Outside combat the player may go anywhere without
// spoiling the run.
void Achievement_NeverLeaveDragon(Rule& rule) {
    static constexpr float kMaxDistance = 2;
    OnCleanVictory(rule);
    Hub::OnDistanceFromBasement.Add(&rule, [&rule](float distance) {
        if (distance > kMaxDistance && LevelManager::CurrentState() == LevelState::Combat)
            rule.IsSpoiled = true;
    });
}

// One refresh in any shop is enough, however many rounds before the victory. The manager saves the
// flag in the checkpoint, so loading the run doesn't lift it.
void Achievement_NoRerollVictory(Rule& rule) {
    OnCleanVictory(rule);
    Hub::OnShopRefreshed.Add(&rule, [&rule] { rule.IsSpoiled = true; });
}

void Achievement_SingleWeaponLastWave(Rule& rule) {
    // Starts at 0, which isn't 1, so a victory with no last fight seen since the rule was made
    // earns nothing.
    auto& weaponCountAtLastWave = rule.Keep<std::ptrdiff_t>();
    OnLastFight(rule, [&weaponCountAtLastWave] {
        weaponCountAtLastWave = CountTowers([](const TowerBase& tower) {
            // Other units that the spawn manager lists as towers don't count as weapons, nor does
            // one without a grid unit.
            return tower.gridUnit && tower.gridUnit->UnitType() == GridUnitType::Tower;
        });
    });
    OnVictoryIf(rule, [&weaponCountAtLastWave] { return weaponCountAtLastWave == 1; });
}

// The dragon is one of a kind, and can't be left at home. A victory in endless play that was continued has no
// last fight to show, and its run has been judged at the first victory.
void Achievement_CommonOnlyVictory(Rule& rule) {
    // False until a last fight has been looked at, so a victory without one isn't taken for a
    // clean board.
    bool& hasOnlyCommon = rule.Keep(false);
    OnLastFight(rule, [&hasOnlyCommon] {
        // Counts the offenders, not the common items: one tower above or outside Rank1 is enough
        // to fail.
        hasOnlyCommon = CountTowers([](const TowerBase& tower) {
                            return !tower.IsBasement() && tower.Rarity() != EItemRarity::Rank1;
                        }) == 0;
    });
    OnVictoryIf(rule, [&hasOnlyCommon] { return hasOnlyCommon; });
}

void Achievement_BrokenItemsClear(Rule& rule) {
    bool& isLastWave = rule.Keep(false);
    std::int32_t& destroyedCount = rule.Keep(0);
    // Runs at each fight and not just the last, since the flag must also turn false again and the
    // losses of earlier fights must be forgotten.
    OnState(rule, LevelState::Combat, [&isLastWave, &destroyedCount] {
        isLastWave = IsLastRound();
        destroyedCount = 0;
    });
    EventsManager::AddEventListening<EventType::T1_OnTowerDead>(
        &rule, [&destroyedCount](TowerBase*) { ++destroyedCount; });
    // Needs 11 losses in the last fight; 10 aren't enough.
    OnVictoryIf(rule, [&isLastWave, &destroyedCount] { return isLastWave && destroyedCount > 10; });
}

using enum AchievementKey;

// The fields are the key, the function, the log line, the fixed target and the stored total.
// Without a target the record's own is used, and at least 1. A stored total belongs to rules that
// use Count; WrenchRepair1000 has a target but none, as it starts again with each shop. A new
// achievement needs a row here and a catalog record with the same key, or Initialize won't watch
// it. Each key should stand here once, because the search stops at the first match.
constexpr AchievementRule kRules[] = {
    {FirstPassNight, Achievement_FirstPassNight, "[Achievement] 恭喜！你完成了第一个夜间波次！"},
    {FirstVictory, Achievement_FirstVictory, "[Achievement] 恭喜！你成功通关了游戏！"},
    {Kill5000Enemies, Achievement_Kill5000Enemies, "[Achievement] 恭喜！你已累计消灭5,000名勇者！", 5000,
     Saved::GetTotalKillCount},
    {Spend1000Gold, Achievement_Spend1000Gold, "[Achievement] 恭喜！你已在商店中累计消费超过1,000金币！",
     1000, Saved::GetTotalGoldSpent},
    {CraftLegendary, Achievement_CraftLegendary, "[Achievement] 恭喜！你合成出了传说品质的武器！"},
    {NoDamageVictory, Achievement_NoDamageVictory, "[Achievement] 恭喜！你完成了无伤通关！"},
    {MagicWandVictory, Achievement_MagicWandVictory, "[Achievement] 恭喜！使用魔法杖通关！"},
    {SwordVictory, Achievement_SwordVictory, "[Achievement] 恭喜！使用剑通关！"},
    {SellLowDurability, Achievement_SellLowDurability, "[Achievement] 恭喜！出售低耐久物品10次！", 10,
     Saved::GetSellLowDurabilityCount},
    {TotalCombine50, Achievement_TotalCombine50, "[Achievement] 恭喜！累计合成50次物品！", 50,
     Saved::GetTotalCombineCount},
    {Has10Skills, Achievement_Has10Skills, "[Achievement] 恭喜！拥有超过10个技能！"},
    {HighArmor999, Achievement_HighArmor999, "[Achievement] 恭喜！单个物品护甲超过999！"},
    {WallAbsorb5000, Achievement_WallAbsorb5000, "[Achievement] 恭喜！墙体累计吸收5000点伤害！", 5000,
     Saved::GetWallAbsorbDamage},
    {NoEmptySpace, Achievement_NoEmptySpace, "[Achievement] 恭喜！最后一波战斗背包无空地块！"},
    {OneShotTenKills, Achievement_OneShotTenKills, "[Achievement] 恭喜！单发子弹击杀10名勇者！"},
    {ManyBullets150, Achievement_ManyBullets150, "[Achievement] 恭喜！场上同时存在150颗子弹！"},
    {ThornDamage1000OneTime, Achievement_ThornDamage1000OneTime,
     "[Achievement] 恭喜！尖刺一次造成超过1000伤害！"},
    {ExplosionKills15, Achievement_ExplosionKills15, "[Achievement] 恭喜！一次爆炸消灭15个敌人！"},
    {HighPoison200, Achievement_HighPoison200, "[Achievement] 恭喜！对单个敌人叠加超过200层中毒！"},
    {FreezeMany30, Achievement_FreezeMany30, "[Achievement] 恭喜！一次冰冻超过30个敌人！"},
    {FastKillBoss10s, Achievement_FastKillBoss10s, "[Achievement] 恭喜！10秒内击杀Boss！"},
    {HighDamage1000, Achievement_HighDamage1000, "[Achievement] 恭喜！一发子弹造成超过1000伤害！"},
    {HighDamage3000, Achievement_HighDamage3000, "[Achievement] 恭喜！一发子弹造成超过3000伤害！"},
    {SingleWeaponLastWave, Achievement_SingleWeaponLastWave,
     "[Achievement] 恭喜！最后一波仅使用1把武器通关！"},
    {NeverLeaveDragon, Achievement_NeverLeaveDragon, "[Achievement] 恭喜！公主从未离开龙龙身边！"},
    {BrokenItemsClear, Achievement_BrokenItemsClear,
     "[Achievement] 恭喜！最后一波被拆毁超过10个物品但依然通关！"},
    {WrenchRepair1000, Achievement_WrenchRepair1000, "[Achievement] 恭喜！使用扳手修复超过1000点耐久！",
     kWrenchRepairTarget},
    {NoRerollVictory, Achievement_NoRerollVictory, "[Achievement] 恭喜！不刷新商店通关！"},
    {CommonOnlyVictory, Achievement_CommonOnlyVictory, "[Achievement] 恭喜！仅使用普通物品通关！"},
};

}  // namespace

// The pointer leads into a constant table, so it stays good for the whole program and callers may
// keep it.
const AchievementRule* AchievementHandlerRegistry::Find(AchievementKey key) {
    const auto rule = std::ranges::find(kRules, key, &AchievementRule::key);
    return rule == std::end(kRules) ? nullptr : rule;
}

// Null for a name that doesn't parse, and for None too, which has no row.
const AchievementRule* AchievementHandlerRegistry::Find(std::string_view keyName) {
    AchievementKey key = None;
    return TryParseEnum(keyName, key) ? Find(key) : nullptr;
}

}  // namespace game
