#include "run/modes/difficulty_modifier_handlers.h"

#include "catalog/black_board/game_black_board.h"
#include "engine/base/random.h"
#include "engine/base/text.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/obstacles/obstacle_spawner.h"
#include "run/difficulty/difficulty_parameters.h"
#include "run/difficulty/wave_expression_evaluator.h"
#include "run/loop/level_manager.h"
#include "run/waves/round_runtime_resolver.h"
#include "run/waves/spawn_manager.h"

#include <algorithm>
#include <cmath>

namespace game {
namespace {

using Call = DifficultyModifierHandler::Call;
using Parameters = DifficultyParameterUtility;
using Point = EnemySpawnDataPerPoint;
using Round = RoundRuntimeDataSnapshot;

constexpr std::string_view kFragileModifier = "Shop_Item_Fragile";

bool HasBosses(const Point& point) {
    return point.Count > 0 && RoundRuntimeResolver::IsBossPoint(point);
}

bool HasCommonEnemies(const Point& point) {
    return point.Count > 0 && !RoundRuntimeResolver::IsBossPoint(point);
}

float ValueOf(const Call& call) {
    return call.entry.HasResolvedValue ? call.entry.ResolvedValue : 0;
}

std::int32_t CountOf(const Call& call) {
    return call.entry.HasResolvedValue ? RoundToInt(call.entry.ResolvedValue) : call.entry.Level;
}

// The manager's rolls are all odd or all even over a run: out of two they always take the same, and out of
// four nearly always what the last one took. So those who are drawn from are shuffled with this before.
Random DiceOfRound(const Call& call, std::int32_t round) {
    const auto run = static_cast<std::uint32_t>(call.manager.CurrentRunState().RandomState.RootSeed);
    return Random((std::uint64_t{run} << 32) | static_cast<std::uint32_t>(round));
}

// ---- rounds

struct EnemyHealthFactorModifierHandler final : DifficultyModifierHandler {
    using DifficultyModifierHandler::DifficultyModifierHandler;

    void OnRoundBuild(const Call& call, Round& round) const override {
        std::string formula, error;
        if (!Parameters::TryGetStringParam(call.entry.ParamValues, 0, formula)) return;
        const std::int32_t formulaRound = DifficultyManager::LimitToFiniteRounds(round.RoundIndex);
        float value = 0;
        if (!WaveExpressionEvaluator::TryEvaluateFloat(formula, formulaRound, value, error))
            return GameLog::LogWarningFormat("[Difficulty] 敌人生命因子词条 {0} 的波次公式无效: {1}。{2}",
                                             call.entry.ModifierId, formula, error);
        const std::int32_t endlessRound = round.RoundIndex - formulaRound;
        const float growth =
            endlessRound > 0 ? RoundRuntimeResolver::GetEndlessHealthGrowthMultiplier(endlessRound) : 1;
        if (value > 0) round.HealthFactor += value * growth;
    }
};

// Each point gets the whole part of its share; what is left goes to those with the largest fractions.
struct NightEnemyCountModifierHandler final : DifficultyModifierHandler {
    using DifficultyModifierHandler::DifficultyModifierHandler;

    void OnRoundBuild(const Call& call, Round& round) const override {
        const float share = ValueOf(call) * 0.01f;
        if (!round.Night || share <= 0) return;
        std::vector<std::pair<float, Point*>> fractions;
        std::int32_t total = 0, given = 0;
        for (Point& point : round.Points) {
            if (!HasCommonEnemies(point)) continue;
            const float exact = share * static_cast<float>(point.Count);
            const std::int32_t extra = FloorToInt(exact);
            fractions.emplace_back(exact - static_cast<float>(extra), &point);
            total = AddSaturating(total, point.Count);
            given = AddSaturating(given, extra);
            point.Count = AddSaturating(point.Count, extra);
        }
        std::ranges::stable_sort(fractions, [](const auto& a, const auto& b) { return a.first > b.first; });
        const std::int32_t remainder = RoundToInt(share * static_cast<float>(total)) - given;
        for (std::int32_t next = 0; next < remainder; ++next) {
            Point& point = *fractions[static_cast<std::size_t>(next) % fractions.size()].second;
            point.Count = AddSaturating(point.Count, 1);
        }
    }
};

struct BossEnemyCountModifierHandler final : DifficultyModifierHandler {
    using DifficultyModifierHandler::DifficultyModifierHandler;

    void OnRoundBuild(const Call& call, Round& round) const override {
        const std::int32_t extra = std::max(0, RoundToInt(ValueOf(call)));
        for (Point& point : round.Points)
            if (HasBosses(point)) point.Count = AddSaturating(point.Count, extra);
    }
};

std::vector<std::string> GetSpawnableBosses() {
    const GameBlackBoard* board = GameBlackBoard::TryGetExisting();
    std::vector<std::string> ids = board ? board->GetAllEnemysID() : std::vector<std::string>();
    std::erase_if(ids, [&](const std::string& id) {
        const Ref<EnemyDataSO> enemy = board->GetEnemyData(id);
        return !enemy || !enemy->IsBoss || !enemy->EnemyPrefab;
    });
    std::ranges::sort(ids, OrdinalLess());
    return ids;
}

// Each boss of a point becomes a point of its own, of a kind that is rolled.
struct BossEnemyReplacementModifierHandler final : DifficultyModifierHandler {
    using DifficultyModifierHandler::DifficultyModifierHandler;

    void OnRoundBuild(const Call& call, Round& round) const override {
        bool isOn = false;
        if (round.Points.empty() || !Parameters::TryGetBoolParam(call.entry.ParamValues, 0, isOn) || !isOn)
            return;
        std::vector<std::string> bosses = GetSpawnableBosses();
        if (bosses.empty())
            return GameLog::LogWarning("[Difficulty] Boss 替换词条 " + call.entry.ModifierId +
                                       " 没有可生成的 Boss 敌人。");
        Random dice = DiceOfRound(call, round.RoundIndex);
        for (const Point& point : std::exchange(round.Points, {})) {
            if (!HasBosses(point)) {
                round.Points.push_back(point);
                continue;
            }
            const std::string rollKey = call.entry.ModifierId + ":" + point.RuntimePointKey + ":boss";
            for (std::int32_t number = 0; number < point.Count; ++number) {
                dice.Shuffle(bosses);
                const std::int32_t pick = call.manager.GetDeterministicIndex(
                    rollKey, static_cast<std::int32_t>(bosses.size()), number);
                Point& single = round.Points.emplace_back(RoundRuntimeData::ClonePoint(point));
                single.ID = bosses[static_cast<std::size_t>(pick)];
                single.Count = 1;
                single.Wait += point.Interval * static_cast<float>(number);
                single.RuntimePointKey = Format("{0}|boss:{1}", point.RuntimePointKey, number);
            }
        }
    }
};

struct NightEnemyEnhanceProportionModifierHandler final : DifficultyModifierHandler {
    using DifficultyModifierHandler::DifficultyModifierHandler;

    void OnRoundBuild(const Call& call, Round& round) const override {
        if (!round.Night || ValueOf(call) <= 0) return;
        for (RandomTagData& tag : round.TagPool)
            tag.Probability = Clamp(tag.Probability + ValueOf(call), 0.0f, 100.0f);
    }
};

struct EnemyReplacementRule {
    // Source, targets, percentage, and the most in one wave.
    static constexpr std::int32_t ParametersPerReplacementRule = 4;

    std::string SourceEnemyId;
    std::vector<std::string> TargetEnemyIds;
    float RatioPercent = 0;
    std::int32_t WaveLimit = 0;
    std::int32_t RuleIndex = 0;
};

// Nothing, and a warning, for a rule that can't be read.
std::optional<EnemyReplacementRule> TryReadReplacementRule(const DifficultyModifierSnapshotEntry& entry,
                                                           std::int32_t ruleIndex, std::int32_t roundIndex) {
    const auto refuse = [&](const std::string& fault) {
        GameLog::LogWarningFormat("[Difficulty] 敌人替换词条 {0} 的第 {1} 组{2}", entry.ModifierId,
                                  ruleIndex + 1, fault);
        return std::nullopt;
    };
    const std::int32_t first = ruleIndex * EnemyReplacementRule::ParametersPerReplacementRule;
    EnemyReplacementRule rule{.RuleIndex = ruleIndex};
    std::string targets, limit, error;
    if (!Parameters::TryGetStringParam(entry.ParamValues, first, rule.SourceEnemyId) ||
        !Parameters::TryGetStringParam(entry.ParamValues, first + 1, targets) ||
        !Parameters::TryGetFloatParam(entry.ParamValues, first + 2, rule.RatioPercent) ||
        !(rule.RatioPercent > 0))
        return refuse("缺少来源、目标或有效百分比参数。");
    for (const std::string& target : Split(targets, "|"))
        if (!IsBlank(target)) rule.TargetEnemyIds.emplace_back(Trim(target));
    if (rule.TargetEnemyIds.empty()) return refuse("没有有效目标敌人。");
    if (!Parameters::TryGetStringParam(entry.ParamValues, first + 3, limit))
        return refuse("缺少波次数量上限参数。");
    if (!WaveExpressionEvaluator::TryEvaluateInteger(limit, roundIndex, rule.WaveLimit, error))
        return refuse("波次数量上限公式无效: " + limit + "。" + error);
    return rule;
}

void ApplyReplacementRule(const Call& call, EnemyReplacementRule rule, Round& round) {
    const auto isSource = [&](const Point& point) {
        return HasCommonEnemies(point) && point.ID == rule.SourceEnemyId;
    };
    if (std::ranges::none_of(round.Points, isSource)) return;
    const auto planned = static_cast<float>(round.GetEnemyCountBeforeReplacements(rule.SourceEnemyId));
    std::int32_t left = std::min(RoundToInt(rule.RatioPercent * planned * 0.01f), rule.WaveLimit);

    // The first rule's keys name no rule.
    const std::string ruleName = rule.RuleIndex == 0 ? "" : Format("rule:{0}:", rule.RuleIndex);
    const std::string rollKey = call.entry.ModifierId + ":" + rule.SourceEnemyId + ":" + ruleName + "target";
    const auto targetCount = static_cast<std::int32_t>(rule.TargetEnemyIds.size());
    const std::size_t pointCount = round.Points.size();
    Random dice = DiceOfRound(call, round.RoundIndex);
    std::int32_t made = 0;
    for (std::size_t index = 0; index < pointCount && left > 0; ++index) {
        Point& source = round.Points[index];
        if (!isSource(source)) continue;
        Point replacement = RoundRuntimeData::ClonePoint(source);
        dice.Shuffle(rule.TargetEnemyIds);
        const std::int32_t pick =
            targetCount > 1 ? call.manager.GetDeterministicIndex(rollKey, targetCount, made) : 0;
        replacement.ID = rule.TargetEnemyIds[static_cast<std::size_t>(pick)];
        replacement.Count = std::min(source.Count, left);
        replacement.RuntimePointKey += Format("|replace:{0}:{1}{2}", call.entry.ModifierId, ruleName, made++);
        source.Count -= replacement.Count;
        left -= replacement.Count;
        round.Points.push_back(std::move(replacement));
    }
}

// One bad rule keeps all of the entry's rules from applying.
struct EnemyReplacementModifierHandler final : DifficultyModifierHandler {
    using DifficultyModifierHandler::DifficultyModifierHandler;

    void OnRoundBuild(const Call& call, Round& round) const override {
        constexpr std::int32_t kPerRule = EnemyReplacementRule::ParametersPerReplacementRule;
        const auto count = static_cast<std::int32_t>(Parameters::ParseParams(call.entry.ParamValues).size());
        if (count == 0 || count % kPerRule != 0)
            return GameLog::LogWarningFormat(
                "[Difficulty] 敌人替换词条 {0} 的参数必须按每 {1} 项组成完整规则。", call.entry.ModifierId,
                kPerRule);
        std::vector<EnemyReplacementRule> rules;
        for (std::int32_t index = 0; index < count / kPerRule; ++index) {
            auto rule = TryReadReplacementRule(call.entry, index, round.RoundIndex);
            if (!rule) return;
            rules.push_back(std::move(*rule));
        }
        for (const EnemyReplacementRule& rule : rules) ApplyReplacementRule(call, rule, round);
    }
};

// ---- the shop and the board

std::vector<std::int32_t> GetShopDebuffCandidates(SpawnManager& spawner, bool withGenes) {
    std::vector<std::int32_t> ids;
    for (const Ref<TowerBase>& tower : spawner.TowerList())
        if (tower && !tower->IsDead() && !tower->IsBasement())
            ids.push_back(tower->Persistence()->EntityID());
    for (const Ref<GeneBase>& gene : spawner.GeneList())
        if (withGenes && gene && !gene->IsDead()) ids.push_back(gene->Persistence()->EntityID());
    return ids;
}

struct ShopDebuffModifierHandler final : DifficultyModifierHandler {
    using DifficultyModifierHandler::DifficultyModifierHandler;

    void OnEnterShop(const Call& call) const override {
        if (!call.context.spawnManager || !call.context.levelManager) return;
        const std::string& id = ModifierId();
        const std::int32_t round = call.context.levelManager->Round();
        if (call.manager.GetRecordedShopDebuffTargets(id, round).empty()) {
            auto candidates = GetShopDebuffCandidates(*call.context.spawnManager, id == kFragileModifier);
            DiceOfRound(call, round).Shuffle(candidates);
            const auto targets = call.manager.SelectDeterministicEntityIds(Format("{0}:{1}", id, round),
                                                                           candidates, CountOf(call));
            call.manager.RecordShopDebuffTargets(id, round, targets);
        }
        call.manager.ApplyShopDebuffsToLiveUnits();
    }
    void OnRestoreFromSave(const Call& call) const override { call.manager.ApplyShopDebuffsToLiveUnits(); }
};

struct ObstacleCountModifierHandler final : DifficultyModifierHandler {
    using DifficultyModifierHandler::DifficultyModifierHandler;

    void OnRunStart(const Call& call) const override {
        if (call.context.obstacleSpawner)
            call.context.obstacleSpawner->SetRuntimeAdditionalObstacleCount(CountOf(call));
    }
};

struct ObstacleHpModifierHandler final : DifficultyModifierHandler {
    using DifficultyModifierHandler::DifficultyModifierHandler;

    void OnRunStart(const Call& call) const override {
        call.manager.ApplyObstacleHpModifierToExistingObstacles();
    }
    void OnRestoreFromSave(const Call& call) const override { OnRunStart(call); }
};

// Reaches the units that are on the board already; later ones ask the manager as they load.
template <void (DifficultyManager::*apply)()>
struct LiveUnitsModifierHandler final : DifficultyModifierHandler {
    using DifficultyModifierHandler::DifficultyModifierHandler;

    void OnPassiveAttach(const Call& call) const override { (call.manager.*apply)(); }
    void OnRestoreFromSave(const Call& call) const override { OnPassiveAttach(call); }
};
using PassiveScalarModifierHandler =
    LiveUnitsModifierHandler<&DifficultyManager::ApplyPassiveModifiersToLiveUnits>;
using WeaponRangeModifierHandler =
    LiveUnitsModifierHandler<&DifficultyManager::ApplyWeaponRangeDebuffToExistingUnits>;
using DragonMaxHpModifierHandler =
    LiveUnitsModifierHandler<&DifficultyManager::ApplyDragonMaxHpModifierToBasement>;

// These have nothing to do at any of the moments, as they are asked for where they act: by the manager as an
// enemy loads or is hit, by the registry of the enemies' traits, and by the spawner of the obstacles.
using EnemyRuntimeStatModifierHandler = DifficultyModifierHandler;
using EnemyTagBuffModifierHandler = DifficultyModifierHandler;
using ObstaclePoolModifierHandler = DifficultyModifierHandler;

struct PlaceholderDifficultyModifierHandler final : DifficultyModifierHandler {
    using DifficultyModifierHandler::DifficultyModifierHandler;

    void OnRunStart(const Call&) const override { WarnOnce(); }
    void OnRoundBuild(const Call&, Round&) const override { WarnOnce(); }
    void OnEnterShop(const Call&) const override { WarnOnce(); }
    void OnPassiveAttach(const Call&) const override { WarnOnce(); }
    void OnRestoreFromSave(const Call&) const override { WarnOnce(); }

    void WarnOnce() const {
        const std::string message = "[Difficulty] Modifier " + ModifierId() + " 当前使用占位 handler 运行。";
        if (GameLog::TryMarkLoggedOnce(message)) GameLog::LogWarning(message);
    }
};

using HandlerPtr = std::shared_ptr<const DifficultyModifierHandler>;

template <class Handler>
HandlerPtr Make(std::string_view modifierId) {
    return std::make_shared<const Handler>(modifierId);
}

}  // namespace

HandlerPtr DifficultyModifierHandlerRegistry::GetHandler(std::string_view modifierId) {
    static const HandlerPtr handlers[] = {
        Make<EnemyRuntimeStatModifierHandler>("Enemy_Damage_Resist_Add"),
        Make<EnemyRuntimeStatModifierHandler>("Enemy_Allpower_Add"),
        Make<EnemyRuntimeStatModifierHandler>("Enemy_MoveSpeed_Add"),
        Make<EnemyRuntimeStatModifierHandler>("Enemy_ATKSpeed_Add"),
        Make<EnemyRuntimeStatModifierHandler>("Enemy_Execute_Resist"),
        Make<EnemyTagBuffModifierHandler>("Enemy_Tag_Buff"),
        Make<EnemyHealthFactorModifierHandler>("Enemy_HP_Add"),
        Make<NightEnemyCountModifierHandler>("Enemy_Num_Night_Add"),
        Make<BossEnemyCountModifierHandler>("Enemy_Boss_Num_Add"),
        Make<BossEnemyReplacementModifierHandler>("New_EnemyBoss"),
        Make<NightEnemyEnhanceProportionModifierHandler>("EnhanceEnemy_Proportion_Add"),
        Make<EnemyReplacementModifierHandler>("New_Enemy"),
        Make<ObstaclePoolModifierHandler>("New_Obstacle"),
        Make<ObstacleCountModifierHandler>("Obstacle_Num_Add"),
        Make<ObstacleHpModifierHandler>("Obstacle_HP_Add"),
        Make<ShopDebuffModifierHandler>(kFragileModifier),
        Make<ShopDebuffModifierHandler>("Shop_Weapon_Debuff"),
        Make<PassiveScalarModifierHandler>("Item_Repair_Sub"),
        Make<PassiveScalarModifierHandler>("Item_Durability_Sub"),
        Make<WeaponRangeModifierHandler>("Weapon_Range_Sub"),
        Make<DragonMaxHpModifierHandler>("Dragon_MaxHP_Set"),
        Make<PlaceholderDifficultyModifierHandler>("Event_Limit"),
    };
    if (IsBlank(modifierId)) return nullptr;
    const auto known = std::ranges::find(handlers, modifierId, &DifficultyModifierHandler::ModifierId);
    return known != std::end(handlers) ? *known : Make<PlaceholderDifficultyModifierHandler>(modifierId);
}

}  // namespace game
