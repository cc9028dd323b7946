/*
 * Loads the records of towers, genes, obstacles, enemies and spawns and gathers one line for each
 * value that breaks a rule. Run goes through the folders in turn and hands the values to
 * CheckTower, CheckPrice and WantAtLeast, while Report alone writes to the shared list. A fault
 * doesn't stop the pass, so one call tells of all that it finds.
 */
#include "app/record_value_rules.h"

#include "catalog/records/enemy_data.h"
#include "catalog/records/gene_data.h"
#include "catalog/records/obstacle_data.h"
#include "catalog/records/tower_data.h"
#include "core/vocabulary/link_effect_target_mask.h"
#include "economy/coin_manager.h"
#include "engine/base/format.h"
#include "engine/content/assets.h"
#include "engine/scene/world.h"
#include "run/waves/enemy_spawn_data.h"

namespace game {
namespace {

// Half of it is what an offer may cost, and that must be more than the item sells for.
constexpr double kLowestPrice = 2;

// Good for one Run, which moves the list of faults out.
class RecordValueCheck {
public:
    std::vector<std::string> Run() {
        World world;
        // The limit comes from a CoinManager made just for this, so it follows the game's own. It
        // must be known before the first CheckPrice: with the starting 0, each price above 0 would
        // seem too high.
        fullPurse_ = world.Create("Coins").Add<CoinManager>().coinRange.y;
        for (const Ref<TowerDataSO>& tower : LoadAll<TowerDataSO>("SO/Towers")) CheckTower(*tower);
        for (const Ref<GeneDataSO>& gene : LoadAll<GeneDataSO>("SO/Genes")) {
            WantAtLeast(*gene, "Hp", gene->Hp, 1);
            CheckPrice(*gene, gene->CanSell, gene->BuyCost);
        }
        for (const Ref<ObstacleDataSO>& obstacle : LoadAll<ObstacleDataSO>("SO/Obstacles"))
            WantAtLeast(*obstacle, "Hp", obstacle->Hp, 1);
        for (const Ref<EnemyDataSO>& enemy : LoadAll<EnemyDataSO>("SO/Enemys"))
            WantAtLeast(*enemy, "Hp", enemy->Hp, 1);
        for (const Ref<EnemySpawnDataPerWave>& wave : LoadAll<EnemySpawnDataPerWave>("SO/EnemySpawn")) {
            if (wave->Points.empty()) Report(*wave, "'Points' is empty: nobody comes in this wave");
            for (const EnemySpawnDataPerPoint& point : wave->Points)
                if (point.Count < 1) Report(*wave, Format("'{0}' comes {1} times", point.ID, point.Count));
        }
        for (const Ref<EnemySpawnDataPerLevel>& level : LoadAll<EnemySpawnDataPerLevel>("SO/EnemySpawn"))
            if (level->Waves.empty()) Report(*level, "'Waves' is empty: the level is won at once");
        return std::move(faults_);
    }

private:
    void CheckTower(const TowerDataSO& tower) {
        WantAtLeast(tower, "Hp", tower.Hp, 1);
        WantAtLeast(tower, "Atk", tower.Atk, 0);
        WantAtLeast(tower, "ClipCapacity", tower.ClipCapacity, 1);
        WantAtLeast(tower, "LoadDuration", tower.LoadDuration, 0);
        CheckPrice(tower, tower.CanSell, tower.BuyCost);
        // Only guns need a speed; other towers may have 0 here.
        if (tower.IsGun() && tower.AttackSpeed <= 0)
            Report(tower, "'AttackSpeed' must be above 0: the gun never fires");

        // Neighbours with the right tag add to it, and most of them are charms.
        constexpr auto kCharms = static_cast<std::int32_t>(LinkEffectTargetMask::NonConnectorGene) |
                                 static_cast<std::int32_t>(LinkEffectTargetMask::ConnectorGene);
        // Both bits have to be set, so a mask with just one of them is told of as well.
        if (!tower.TagParams.empty() && (tower.LinkEffectTargetMask & kCharms) != kCharms)
            Report(tower, Format("'TagParams' say what charms beside it add, but the stars there stay dull: "
                                 "'LinkEffectTargetMask' must be 15, not {0}",
                                 tower.LinkEffectTargetMask));
    }

    // The price of what isn't sold is never looked at, so it may be 0. A price that takes the
    // whole purse still passes.
    void CheckPrice(const DataAsset& record, bool isSold, std::int32_t price) {
        if (!isSold) return;
        WantAtLeast(record, "BuyCost", price, kLowestPrice);
        if (price > fullPurse_)
            Report(record, Format("'BuyCost' is {0}, but a purse holds {1} coins", price, fullPurse_));
    }

    // The bound itself passes: with a least of 1, an Hp of 1 is fine and 0 is told of. Doubles let
    // whole numbers and fractions share the method.
    void WantAtLeast(const DataAsset& record, std::string_view field, double value, double least) {
        if (value < least)
            Report(record, Format("'{0}' is {1}, and must be at least {2}", field, value, least));
    }
    // The asset's path has no ending, and with ".json" the line names the file to open.
    void Report(const DataAsset& record, const std::string& fault) {
        faults_.push_back(record.AssetPath() + ".json: " + fault);
    }

    std::int32_t fullPurse_ = 0;
    std::vector<std::string> faults_;
};

}  // namespace

std::vector<std::string> CheckRecordValues() {
    return RecordValueCheck().Run();
}

}  // namespace game
