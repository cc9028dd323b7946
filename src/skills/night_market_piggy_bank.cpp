/*
 * Puts piggy banks on free grid tiles and raises their reward as rounds pass. At the end of a
 * night wave the bond asks the factory for one; the factory spawns a gene, gives it a growth
 * component with its numbers, and then places it on the board. Gene and prop both follow
 * LevelManager::OnSwitchRound, but the gene keeps its counters in its UnitState and the prop in
 * its own record. Exported props come back through the same creation path, as genes.
 */
#include "skills/night_market_piggy_bank.h"

#include "combat/unit_state/state/unit_state.h"
#include "engine/base/random.h"
#include "engine/registry/register.h"
#include "field/grid/grid_cells_group.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_tile.h"
#include "field/grid/grid_unit.h"
#include "field/grid/grid_unit_manager.h"
#include "mechanics/links/link_manager.h"
#include "run/waves/spawn_manager.h"
#include "skills/bonds/bond_kit.h"
#include "skills/bonds/skill_bond_data.h"
#include "skills/night_market_piggy_growth.h"

namespace game {

using namespace skill_kit;

REGISTER_TYPE(NightMarketPiggyGrowth);
REGISTER_TYPE(NightMarketPiggyBankGridUnit).Base<GridUnit>();
REGISTER_TYPE(NightMarketPiggyBank).Field("gridUnit", &NightMarketPiggyBank::gridUnit);

namespace {

// Without a level the result is -1. The growth code takes a negative last round as "none seen
// yet", so the next switch then only sets the mark.
std::int32_t CurrentRound() {
    const LevelManager* level = LevelManager::TryGetExisting();
    return level ? level->Round() : -1;
}

std::int32_t GetAttributeInt(const SkillBondDataSO& bond, std::size_t index, std::int32_t fallback) {
    const std::vector<float>& values = bond.GetAttributeValues();
    // The fallback serves only a list that is too short; a zero in the list counts as a value.
    return index < values.size() ? RoundToInt(values[index]) : fallback;
}

GridTile* FindRandomEmptyTile(const GridMapManager& map) {
    // A copy, because erase_if shortens the list and the map must keep its tiles.
    std::vector<Ref<GridTile>> free = map.gridTiles;
    std::erase_if(free, [](const Ref<GridTile>& tile) { return !tile || tile->gridUnit; });
    return free.empty() ? nullptr : Random::Shared().Pick(free).Get();
}

// Each wave at night leaves a piggy bank on a free tile.
class SkillBond_NightMarket final : public SkillBondRuntime {
public:
    using SkillBondRuntime::SkillBondRuntime;
    void Activate() override {
        // The handler holds this, so Cleanup has to clear the listeners before the bond goes away.
        // The bond's data is read at each trigger, not at activation.
        listeners.OnTrigger(ESkillTriggerType::OnWaveEndInNight,
                            [this] { NightMarketPiggyBankFactory::Spawn(*Data()); });
    }
    void Cleanup() override { listeners.Clear(); }

private:
    SkillListeners listeners;
};
REGISTER_SKILL_BOND(SkillBond_NightMarket);

}  // namespace

bool NightMarketPiggyBankFactory::Spawn(const SkillBondDataSO& bond) {
    const GridMapManager* map = GridMapManager::TryGetExisting();
    if (!map) return false;
    GridTile* tile = FindRandomEmptyTile(*map);
    if (!tile) {
        GameLog::LogWarning("[SkillBond] 夜市没有空闲格子，未能生成猪猪存钱罐。");
        return false;
    }
    NightMarketPiggyBankSaveData state;
    state.growthRoundInterval = GetAttributeInt(bond, 0, 1);
    state.growthPerInterval = GetAttributeInt(bond, 1, 1);
    // The present round counts as seen, so growth begins with the next switch.
    state.lastObservedRound = CurrentRound();
    return TryCreateAtTile(*tile, state);
}

bool NightMarketPiggyBankFactory::TryCreateAtTile(GridTile& tile, const NightMarketPiggyBankSaveData& state) {
    SpawnManager* spawns = SpawnManager::TryGetExisting();
    GridUnitManager* units = GridUnitManager::TryGetExisting();
    // Tested before the gene is spawned, so that none is made that couldn't be placed.
    if (!spawns || !units) return false;
    GeneBase* gene = spawns->SpawnGene(PiggyBankGeneId);
    if (!gene) {
        GameLog::LogError("[SkillBond] 夜市猪猪关联道具缺少 GeneBase。");
        return false;
    }
    // The record's grid position isn't used here; the tile argument decides the place.
    NightMarketPiggyGrowth::EnsureFor(gene)->Configure(state.reward, state.growthRoundInterval,
                                                       state.growthPerInterval, state.pendingRoundCount,
                                                       state.lastObservedRound);
    // The move comes first: registration is given no tile and has to go by where the unit stands.
    units->AlignUnitToGridTile(gene->gridUnit.Get(), &tile.Transform());
    units->RegisterUnitToGridTile(gene->gridUnit.Get());
    if (GridCellsGroup* cells = gene->gridUnit->CellsGroup()) cells->HideOutline();
    if (LinkManager* links = LinkManager::TryGetExisting()) links->UpdateLinks();
    return true;
}

std::vector<NightMarketPiggyBankSaveData> NightMarketPiggyBankFactory::ExportSaveData() {
    std::vector<NightMarketPiggyBankSaveData> records;
    for (const NightMarketPiggyBank* prop : World::Current().FindAll<NightMarketPiggyBank>())
        if (NightMarketPiggyBankSaveData record; prop->TryCreateSaveData(record)) records.push_back(record);
    return records;
}

void NightMarketPiggyBankFactory::RestoreFromSaveData(std::span<const NightMarketPiggyBankSaveData> records) {
    const GridMapManager* map = GridMapManager::TryGetExisting();
    if (!map) return;
    for (const NightMarketPiggyBankSaveData& record : records) {
        // Looked up as each record comes up, so a tile filled by an earlier record counts as
        // taken. A bad record is skipped and the rest go on.
        if (GridTile* tile = map->GetTileByGridPos(record.gridPosition); tile && !tile->gridUnit)
            TryCreateAtTile(*tile, record);
        else
            GameLog::LogWarning("[SkillBond] 夜市存钱罐的存档格子不可用，跳过恢复。");
    }
}

// ---- the prop

bool NightMarketPiggyBankGridUnit::ConfigureRuntime() {
    auto* cells = Object().TryGetBelow<GridCellsGroup>();
    if (!cells) {
        GameLog::LogError("[SkillBond] 夜市存钱罐缺少 GridCellsGroup。");
        return false;
    }
    cells->SetTarget(&Transform(), &Transform());
    cells->SetCellVisualsHidden(true);
    Init();
    cells->DisableOverlay();
    // TryCreateSaveData stores only the place of cell (0, 0), so a larger footprint is refused.
    // The setup above has already been done by then.
    return cells->CellsCount() == 1;
}

void NightMarketPiggyBank::SetReward(float reward) {
    // The limit as a float is 2147483648, one more than the largest integer, so the strict
    // comparison keeps out all that wouldn't fit. Such rewards become 0, as do negative ones and
    // NaN.
    const bool fits = reward > 0 && reward < static_cast<float>(std::numeric_limits<std::int32_t>::max());
    state_.reward = fits ? RoundToInt(reward) : 0;
}

bool NightMarketPiggyBank::ConfigureNew(std::int32_t interval, std::int32_t growth) {
    return Configure(0, interval, growth, 0, CurrentRound());
}

bool NightMarketPiggyBank::ConfigureFromSave(const NightMarketPiggyBankSaveData& record) {
    // The record's position is left out, since the prop stands where its grid unit is.
    return Configure(record.reward, record.growthRoundInterval, record.growthPerInterval,
                     record.pendingRoundCount, record.lastObservedRound);
}

bool NightMarketPiggyBank::Configure(std::int32_t reward, std::int32_t interval, std::int32_t growth,
                                     std::int32_t pendingRounds, std::int32_t observedRound) {
    if (!gridUnit) {
        GameLog::LogError("[SkillBond] 夜市存钱罐缺少 NightMarketPiggyBankGridUnit。");
        return false;
    }
    // An interval of at least 1 keeps the remainder from dividing by zero. Pending rounds are
    // wrapped without paying for them: 5 pending at an interval of 3 leaves 2, and the reward
    // doesn't grow.
    state_ = {.reward = std::max(0, reward),
              .growthRoundInterval = std::max(1, interval),
              .growthPerInterval = std::max(0, growth),
              .pendingRoundCount = std::max(0, pendingRounds) % std::max(1, interval),
              .lastObservedRound = observedRound};
    return gridUnit->ConfigureRuntime();
}

bool NightMarketPiggyBank::TryCreateSaveData(NightMarketPiggyBankSaveData& record) const {
    const GridMapManager* map = GridMapManager::TryGetExisting();
    if (!map || !gridUnit || !gridUnit->CellsGroup()) return false;
    record = state_;
    // Worked out at saving time and written over the copied value, because Configure stores no
    // position.
    record.gridPosition = map->WorldPosToGridPos(gridUnit->CellsGroup()->GridPosToWorldPos(0, 0));
    return true;
}

void NightMarketPiggyBank::OnEnable() {
    rounds_ = LevelManager::OnSwitchRound.Subscribe(
        [this](std::int32_t round, std::int32_t) { OnSwitchRound(round); });
}

void NightMarketPiggyBank::OnDestroy() {
    // The manager may already be gone when the prop is destroyed, so it is looked up without being
    // required.
    if (GridUnitManager* units = GridUnitManager::TryGetExisting(); units && gridUnit)
        units->UnregisterUnitFromGridTile(gridUnit.Get());
}

void NightMarketPiggyBank::OnSwitchRound(std::int32_t round) {
    // The new round is stored before the tests, so even a first sighting leaves a mark for the
    // next switch.
    const std::int32_t last = std::exchange(state_.lastObservedRound, round);
    if (last < 0 || last == round) return;
    // One switch is one step, even if the round jumps from 3 to 7. At an interval of 3 with 2
    // pending, this step completes the interval and the growth is added once, without overflow.
    if (TakeSteps(state_.pendingRoundCount, 1, state_.growthRoundInterval) > 0)
        state_.reward = AddSaturating(state_.reward, state_.growthPerInterval);
}

// ---- the gene

NightMarketPiggyGrowth* NightMarketPiggyGrowth::EnsureFor(GeneBase* gene) {
    if (!gene) return nullptr;
    // A second component would listen too and count each round twice, so one that exists is used
    // again.
    auto* growth = gene->TryGet<NightMarketPiggyGrowth>();
    return growth ? growth : &gene->Object().Add<NightMarketPiggyGrowth>();
}

UnitState* NightMarketPiggyGrowth::TryGetState() const {
    const GeneBase* gene = TryGet<GeneBase>();
    // A dead gene gives null, which makes the methods that ask here do nothing.
    return gene && !gene->IsDead() ? gene->UnitState() : nullptr;
}

void NightMarketPiggyGrowth::Configure(std::int32_t reward, std::int32_t interval, std::int32_t growth,
                                       std::int32_t pendingRounds, std::int32_t observedRound) {
    UnitState* state = TryGetState();
    if (!state) return;
    state->SetNightMarketGrowthRoundInterval(std::max(1, interval));
    state->SetNightMarketGrowthPerInterval(std::max(0, growth));
    state->SetNightMarketPendingRoundCount(std::max(0, pendingRounds) % std::max(1, interval));
    state->SetNightMarketLastObservedRound(observedRound);
    // The reward lives in the gene and not in the unit state. Get is fit here because TryGetState
    // has already found the gene.
    Get<GeneBase>().SetReward(static_cast<float>(std::max(0, reward)));
}

void NightMarketPiggyGrowth::ResumeGrowthOnField() {
    // Moves only the mark; pending rounds and the reward stay, so rounds that passed since the
    // last mark aren't counted.
    if (UnitState* state = TryGetState()) state->SetNightMarketLastObservedRound(CurrentRound());
}

void NightMarketPiggyGrowth::OnEnable() {
    rounds_ = LevelManager::OnSwitchRound.Subscribe(
        [this](std::int32_t round, std::int32_t) { OnSwitchRound(round); });
}

// For a piggy bank that didn't come from the market.
void NightMarketPiggyGrowth::RestoreGrowthState() {
    // Configure writes at least 1, so a smaller interval tells of a state it never filled. Others
    // keep their numbers.
    if (UnitState* state = TryGetState(); state && state->NightMarketGrowthRoundInterval() < 1) {
        state->SetNightMarketGrowthRoundInterval(1);
        ResumeGrowthOnField();
    }
}

void NightMarketPiggyGrowth::OnSwitchRound(std::int32_t round) {
    UnitState* state = TryGetState();
    // Without a state the last round is set equal to this one, so the next line returns before the
    // null pointer is used.
    const std::int32_t last = state ? state->NightMarketLastObservedRound() : round;
    if (last == round) return;
    state->SetNightMarketLastObservedRound(round);
    if (last < 0) return;
    std::int32_t pending = state->NightMarketPendingRoundCount();
    // The interval is held at 1 or more again, since a state that was never configured may hold
    // less.
    const std::int32_t steps = TakeSteps(pending, 1, std::max(1, state->NightMarketGrowthRoundInterval()));
    state->SetNightMarketPendingRoundCount(pending);
    GeneBase& gene = Get<GeneBase>();
    // With an interval of 2, growth of 5 and 1 round pending, this switch makes one step and adds
    // 5. An unfinished interval makes zero steps and writes the same reward back.
    gene.SetReward(gene.Reward() +
                   static_cast<float>(steps) *
                       static_cast<float>(std::max(0, state->NightMarketGrowthPerInterval())));
}

}  // namespace game
