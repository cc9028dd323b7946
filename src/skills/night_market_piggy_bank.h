#pragma once

#include "core/prelude.h"
#include "engine/base/event.h"
#include "field/entities/unit.h"
#include "field/grid/grid_unit.h"
#include "skills/night_market_piggy_bank_save_data.h"

#include <span>
#include <vector>

namespace game {

class GridTile;
class SkillBondDataSO;

// The place on the board of a piggy bank that is no gene. Its picture is its template's own.
class NightMarketPiggyBankGridUnit : public GridUnit {
public:
    void InitBodyRenderer() override {}
    std::optional<std::string> GetEntityID() const override { return "B_NightMarket"; }
    // False unless its footprint is one cell.
    bool ConfigureRuntime();
};

// A piggy bank as a prop, for templates that carry one: it can be sold but not stored, and keeps its numbers
// itself. The market makes only genes, and a prop comes back from a saved run as one.
class NightMarketPiggyBank : public Component, public ISalable {
public:
    Ref<NightMarketPiggyBankGridUnit> gridUnit;

    float Reward() const override { return static_cast<float>(state_.reward); }
    void SetReward(float reward) override;

    bool ConfigureNew(std::int32_t interval, std::int32_t growth);
    bool Configure(std::int32_t reward, std::int32_t interval, std::int32_t growth,
                   std::int32_t pendingRounds, std::int32_t observedRound);
    bool ConfigureFromSave(const NightMarketPiggyBankSaveData& record);
    bool TryCreateSaveData(NightMarketPiggyBankSaveData& record) const;

    void OnEnable() override;
    void OnDisable() override { rounds_.Disconnect(); }
    void OnDestroy() override;

private:
    void OnSwitchRound(std::int32_t round);

    // Its place is the grid unit's.
    NightMarketPiggyBankSaveData state_{.growthRoundInterval = 1, .lastObservedRound = -1};
    Subscription rounds_;
};

class NightMarketPiggyBankFactory {
public:
    static constexpr std::string_view PiggyBankGeneId = "P_PiggyBank";

    // On a free tile, drawn by lot.
    static bool Spawn(const SkillBondDataSO& bond);
    static bool TryCreateAtTile(GridTile& tile, const NightMarketPiggyBankSaveData& state);

    // Only the props: a gene is saved with its unit.
    static std::vector<NightMarketPiggyBankSaveData> ExportSaveData();
    // What a saved run lists there comes back as a gene.
    static void RestoreFromSaveData(std::span<const NightMarketPiggyBankSaveData> records);
};

}  // namespace game
