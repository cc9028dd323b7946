/*
 * Turns build data into the kind of snapshot that a running game yields, and runs the
 * recommendation on it. TryRecommendFromBuildData is the whole path: it sees to the managers, has
 * BuildSnapshotFromBuildData fill the snapshot, moves that into the result and scores it there.
 * The filling has an order, units first, then skills, then coins, because the coin estimate reads
 * the units and the owned skills. What the build does not carry is estimated: combat values from
 * permanent modifiers, mortgages from cells beside a contract, virtual coins from assets.
 */
#include "recommendation/build_gene_recommendation_utility.h"

#include "catalog/black_board/game_black_board.h"
#include "catalog/records/gene_data.h"
#include "catalog/records/tower_data.h"
#include "core/helpers/game_utils.h"
#include "engine/scene/world.h"
#include "field/grid/grid_cells_group.h"
#include "mechanics/genes/mortgage_runtime_service.h"
#include "mechanics/links/grid_adjacency_rules.h"
#include "player/weapon_manager.h"
#include "save/format/save_file_policy.h"
#include "save/save_manager.h"
#include "skills/skill_data_manager.h"

namespace game {

using namespace recommendation;

namespace {

using Utility = BuildGeneRecommendationUtility;
using Snapshot = GeneRecommendationSnapshot;
using Unit = GeneRecommendationUnitSnapshot;
using SavedUnit = std::optional<UnitPersistentSnapshot>;
using Cells = std::vector<Vector2Int>;

// Units that share a side with this gene count as mortgaged.
constexpr std::string_view kMortgageContract = "P_MortgageContract";
// The part of a stored asset's worth that the vault yields in virtual coins.
constexpr float kVaultShare = 0.3f;

// A ratio of 1 to 4 decodes to 0.25. A zero denominator or an unlisted kind gives 0, which adds
// nothing to the caller's sums.
float Decode(const ModifierValueSnapshot& value) {
    switch (value.Kind) {
        case GameplayModifierValueKind::Integer: return static_cast<float>(value.IntegerValue);
        case GameplayModifierValueKind::Float: return value.FloatValue;
        case GameplayModifierValueKind::Ratio:
            return value.Denominator == 0
                       ? 0
                       : static_cast<float>(value.Numerator) / static_cast<float>(value.Denominator);
        default: return 0;
    }
}

// An estimate from the permanent bonuses alone: what neighbours and skills add is not saved.
float GetSnapshotRealValue(const SavedUnit& saved, std::string_view attributeKey, float base) {
    using enum AttributeModifierOperation;
    // With any link of the saved data absent, the record's own value stands.
    if (!saved || !saved->Metadata || !saved->Metadata->PermanentSources) return base;
    float flat = 0, percent = 0;
    for (const auto& source : *saved->Metadata->PermanentSources) {
        if (!source || !source->Value || source->AttributeKey != attributeKey) continue;
        // Operations other than the four named here and below are passed over.
        if (IsAmong(source->Operation, {FlatAdd, BaseValueAdd})) flat += Decode(*source->Value);
        if (IsAmong(source->Operation, {BasePercentAdd, TotalPercentAdd})) percent += Decode(*source->Value);
    }
    // Percentages apply to the base alone, not to the flat bonuses: base 10 with flat 5 and
    // percent 0.2 gives 15 + 2 = 17.
    return (base + flat) + base * percent;
}

// The offline counterpart of DescribeUnit: record first, then whatever the save adds. An id that
// the catalogue does not know gives nothing.
std::optional<Unit> DescribeSavedUnit(const std::string& id, const SavedUnit& saved) {
    std::optional<Unit> unit = Unit::OfRecord(id);
    if (!unit) return unit;
    const TowerDataSO* tower = FindTower(id);
    const float maximum = tower ? static_cast<float>(tower->Hp) : FindGene(id)->Hp;
    // Measured against the record's maximum, without bonuses, so saved health above it gives 1.
    // Without a save the ratio keeps its default of 1.
    if (saved) unit->HpRatio = BuildSnapshotHpRatio(static_cast<float>(saved->Health), maximum);
    if (!tower) return unit;
    unit->Atk = GetSnapshotRealValue(saved, "Combat.Attack", static_cast<float>(tower->Atk));
    unit->AttackSpeed = GetSnapshotRealValue(saved, "Combat.AttackSpeed", tower->AttackSpeed);
    unit->AttackRange = GetSnapshotRealValue(saved, "Combat.AttackRange", tower->AttackRange);
    // Negative bonuses cannot bring a tower below one bullet.
    unit->BulletNum = std::max(
        1.0f, GetSnapshotRealValue(saved, "Combat.BulletCount", static_cast<float>(tower->BulletNum)));
    return unit;
}

// Of a unit that the catalogue knows.
Cells BuildOccupiedGridPositions(const BuildTransferService::PlacedUnitData& placed) {
    const TowerDataSO* tower = FindTower(placed.id);
    IntMatrix shape = GridCellsGroup::MatrixOf(tower ? tower->Shape : FindGene(placed.id)->Shape);
    // Brings any count of turns into 0 to 3. C++ keeps the sign in a remainder, so -1 needs the
    // added 4 to become 3 turns; 5 becomes 1.
    for (int turn = 0; turn < (placed.rotateTimes % 4 + 4) % 4; ++turn)
        shape = GameUtils::Rotate90Clockwise(shape);
    Cells cells;
    // Rows run along x and columns along y. The grid position is that of the turned matrix's first
    // cell, even if that cell is empty.
    for (int x = 0; x < shape.Rows(); ++x)
        for (int y = 0; y < shape.Columns(); ++y)
            if (shape.At(x, y) != 0) cells.push_back(placed.gridPos + Vector2Int{x, y});
    return cells;
}

void AppendFieldUnits(Snapshot& snapshot, const Utility::BuildData& build) {
    // The cells of all contracts are gathered before any unit is added, since a unit can stand in
    // its list ahead of the contract that touches it. A contract that the catalogue does not know
    // is skipped, because its shape could not be looked up.
    Cells contracts;
    for (const auto& gene : build.genes)
        if (gene.id == kMortgageContract && FindGene(gene.id))
            std::ranges::copy(BuildOccupiedGridPositions(gene), std::back_inserter(contracts));

    for (const auto* list : {&build.towers, &build.genes})
        for (const auto& placed : *list) {
            const bool isTower = list == &build.towers;
            std::optional<Unit> unit = DescribeSavedUnit(
                placed.id, isTower ? placed.persistentSnapshot : placed.genePersistence.persistentSnapshot);
            // A unit listed under the wrong kind is dropped, as is an unknown one. Past this check
            // the catalogue has the id, which BuildOccupiedGridPositions depends on.
            if (!unit || unit->IsTower != isTower) continue;
            unit->FixedAssetCoinValue = ResolveConfiguredFixedAssetCoinValue(placed.id);
            // A contract does not mortgage itself or another contract.
            unit->IsMortgaged = placed.id != kMortgageContract &&
                                GridAdjacencyRules::ShareASide(BuildOccupiedGridPositions(placed), contracts);
            snapshot.AddUnit(std::move(*unit));
        }
}

void AppendStoredUnits(Snapshot& snapshot, const Utility::BuildData& build) {
    for (const auto& stored : build.storageItems) {
        // A stored item carries separate persistence for a tower and for a gene, and the catalogue
        // decides which one is read.
        const auto& persistence = FindTower(stored.id) ? stored.towerPersistence : stored.genePersistence;
        std::optional<Unit> unit = DescribeSavedUnit(stored.id, persistence.persistentSnapshot);
        if (!unit) continue;
        unit->IsStored = true;
        // Storage takes the worth that the build recorded for the item, where field units take the
        // configured one.
        unit->FixedAssetCoinValue = stored.fixedAssetCoinValue;
        unit->WasWarpPortalDestroyed = stored.wasWarpPortalDestroyed;
        snapshot.AddUnit(std::move(*unit));
    }
}

void AppendSkillsAndTokens(Snapshot& snapshot, const Utility::BuildData& build) {
    const SkillDataManager* catalogue = SkillDataManager::TryGetExisting();
    for (const auto& [id, level] : build.skills) {
        // The weapon is matched by the build's own id, so this works before the snapshot's weapon
        // fields are filled.
        if (id.empty() || level < 1 || IsWeaponMappedSkillId(build.weaponID, id)) continue;
        // A skill without a record is still kept, with just its id and level and the defaults for
        // the rest, so that it counts as owned. Both branches keep the first entry of a repeated
        // id.
        if (const SkillDataSO* record = catalogue ? catalogue->GetSkillData(id) : nullptr)
            snapshot.AddOwnedSkillSnapshotShared(*record, level);
        else if (!snapshot.FindOwnedSkill(id))
            snapshot.OwnedSkills.push_back({id, level});
    }
    snapshot.AppendAllKnownSkills();
    snapshot.TokenSystemEnabled = build.tokenSystemEnabled;
    // With the system off the tags stay empty, even if the build lists some.
    if (build.tokenSystemEnabled) snapshot.OwnedTokenTags = DistinctTags(build.ownedTokenTags);
}

// A pasted build can name any amount.
std::int32_t ToCoins(std::int64_t sum) {
    // The sum is held within 0 and the largest 32-bit amount before it is narrowed, so a huge one
    // cannot wrap round to a negative.
    return static_cast<std::int32_t>(
        std::clamp<std::int64_t>(sum, 0, std::numeric_limits<std::int32_t>::max()));
}

// Takes the most valuable stored assets, as many as the skill's first number allows. Without the
// skill that number is 0 and so is the result.
std::int32_t ResolveOffshoreVaultVirtualCoin(const Snapshot& snapshot) {
    std::vector<std::int32_t> values;
    for (const auto* units : {&snapshot.StoredTowers, &snapshot.StoredGenes})
        for (const Unit& unit : *units)
            if (unit.FixedAssetCoinValue > 0 && !unit.WasWarpPortalDestroyed)
                values.push_back(unit.FixedAssetCoinValue);
    std::ranges::sort(values, std::greater());
    // The count is at least 0, so the cast to an unsigned size cannot turn it into a huge one.
    // Taking the minimum keeps resize from padding the list with zeros.
    values.resize(std::min(
        values.size(), static_cast<std::size_t>(snapshot.ResolveOwnedSkillPrimaryInt("S_OffshoreVault"))));
    std::int64_t coins = 0;
    // Each share is rounded down by itself: worths of 45 and 25 give 13 + 7 = 20, not the 21 that
    // their sum would give.
    for (const std::int32_t value : values) coins += FloorToInt(static_cast<float>(value) * kVaultShare);
    return ToCoins(coins);
}

void AppendCurrentCoinState(Snapshot& snapshot, const Utility::BuildData& build) {
    std::int64_t virtualCoins = build.currentVirtualCoin;
    // An amount of 0 cannot be told from one that was left out, so both are worked out from the
    // units. The contributions are filled only on this path.
    if (virtualCoins < 1) {
        for (const auto* units : {&snapshot.FieldTowers, &snapshot.FieldGenes})
            for (const Unit& unit : *units) {
                snapshot.FixedAssetVirtualCoinContribution += unit.FixedAssetCoinValue;
                if (unit.IsMortgaged)
                    snapshot.MortgageVirtualCoinContribution += MortgageCoinRules::Resolve(unit.Rarity);
            }
        snapshot.OffshoreVaultVirtualCoinContribution = ResolveOffshoreVaultVirtualCoin(snapshot);
        snapshot.CoinStateUsedOfflineFallback = true;
        // Widened to 64 bits before the first addition, so that the sum of the three cannot
        // overflow.
        virtualCoins = std::int64_t{snapshot.OffshoreVaultVirtualCoinContribution} +
                       snapshot.FixedAssetVirtualCoinContribution + snapshot.MortgageVirtualCoinContribution;
    }
    // A positive amount in the build stands as it is. Otherwise virtual 60 and real 40 give 100,
    // and a negative real amount counts as 0 rather than lowering the sum.
    const std::int32_t effective = build.currentEffectiveCoin > 0
                                       ? build.currentEffectiveCoin
                                       : ToCoins(virtualCoins + ToCoins(build.currentRealCoin));
    snapshot.PopulateCoinSnapshot(build.currentRealCoin, ToCoins(virtualCoins), effective);
}

// Reused and Created are kept apart because the main save is loaded only into a manager created
// here.
enum class Provided { Reused, Created, Failed };

template <class Manager>
Provided EnsureSingletonComponent(const std::string& name, std::string& log) {
    World* world = World::TryCurrent();
    log += "\n- " + name;
    // An instance already registered is enough. Failing that, a component found in the world
    // counts only if Instance then answers.
    if (Manager::TryGetExisting() || (world && world->FindFirst<Manager>(true) && Manager::Instance())) {
        log += ": 复用现有实例";
        return Provided::Reused;
    }
    if (world) world->Create("Offline_BuildGene_" + name).template Add<Manager>();
    // Success is judged by asking for the instance again, so having no world to create it in ends
    // in Failed.
    log += Manager::TryGetExisting() ? ": 已创建隐藏实例" : ": 创建失败";
    return Manager::TryGetExisting() ? Provided::Created : Provided::Failed;
}

}  // namespace

std::optional<Snapshot> Utility::BuildSnapshotFromBuildData(const BuildData* buildData,
                                                            const GeneRecommendationOptions& options) {
    // The catalogue has to be there first, since units are described from its records.
    if (!buildData || !GameBlackBoard::Instance()) return std::nullopt;
    Snapshot snapshot{options};
    AppendFieldUnits(snapshot, *buildData);
    // Without stored units the vault estimate has nothing to draw on and comes to 0.
    if (options.IncludeStoredUnits) AppendStoredUnits(snapshot, *buildData);
    AppendSkillsAndTokens(snapshot, *buildData);
    AppendCurrentCoinState(snapshot, *buildData);
    // The id becomes part of a content path, and a build comes from outside.
    if (buildData->weaponID.find_first_of("/\\") == std::string::npos)
        snapshot.PopulateCurrentWeaponSnapshot(buildData->weaponID);
    return snapshot;
}

bool Utility::EnsureOfflineRecommendationEnvironment(bool loadMainSave, std::string& initializationLog) {
    // The reference is bound to the caller's string after the assignment, so what the helpers
    // append lands there directly.
    std::string& log = initializationLog = "[BuildGeneOfflineInit]";
    // The list is built in full, from left to right, before it is searched. A failure of the first
    // manager therefore does not stop the others from being tried and logged.
    const bool isReady =
        !IsAmong(Provided::Failed, {EnsureSingletonComponent<GameBlackBoard>("GameBlackBoard", log),
                                    EnsureSingletonComponent<SkillDataManager>("SkillDataManager", log),
                                    EnsureSingletonComponent<WeaponManager>("WeaponManager", log)});
    if (!loadMainSave) return isReady;
    const Provided saves = EnsureSingletonComponent<SaveManager>("SaveManager", log);
    // A manager that was already running keeps the progress it holds. A load that does not succeed
    // is only logged and does not make the environment fail.
    if (saves == Provided::Created) {
        log += SaveManager::Instance()->LoadMainProgress() ? "\n- SaveManager: 已加载 mainsave -> "
                                                           : "\n- SaveManager: 未加载 mainsave -> ";
        log += SaveFilePolicy::GetPath(kMainSave).string();
    }
    return isReady && saves != Provided::Failed;
}

bool Utility::TryRecommendFromBuildData(const BuildData* buildData, const GeneRecommendationOptions& options,
                                        bool loadMainSave, std::optional<GeneRecommendationResult>& result,
                                        std::string& initializationLog, std::string& errorMessage) {
    // The outputs are cleared before any check, so a failed call leaves no result from an earlier
    // one.
    result.reset();
    initializationLog.clear();
    errorMessage.clear();
    const auto fail = [&](const char* message) {
        errorMessage = message;
        return false;
    };
    if (!buildData) return fail("BuildData为空");
    if (!EnsureOfflineRecommendationEnvironment(loadMainSave, initializationLog))
        return fail("推荐环境初始化失败");
    std::optional<Snapshot> snapshot = BuildSnapshotFromBuildData(buildData, options);
    if (!snapshot) return fail("Build快照构建失败");

    // The snapshot is moved to its final place first and scored there, so the local one must not
    // be read after this.
    result = GeneRecommendationResult{std::move(*snapshot)};
    result->Candidates =
        GeneRecommendationModule::RecommendGenes(result->Snapshot, &options, &result->FilterSummary);
    // Takes the first candidate as the best, relying on the order that RecommendGenes returns. An
    // empty list is still a success, with BestCandidate left unset.
    if (!result->Candidates.empty()) result->BestCandidate = result->Candidates.front();
    return true;
}

}  // namespace game
