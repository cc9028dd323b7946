#include "run/waves/wave_content_rules.h"

#include "catalog/records/enemy_data.h"
#include "catalog/records/enemy_tag.h"
#include "catalog/records/gene_data.h"
#include "catalog/records/tower_data.h"
#include "engine/base/format.h"
#include "engine/content/assets.h"
#include "run/waves/enemy_spawn_data.h"

#include <set>

namespace game {
namespace {

template <class Record>
std::set<std::string> IdsOf(std::string_view folder) {
    std::set<std::string> ids;
    for (const Ref<Record>& record : LoadAll<Record>(folder)) ids.insert(record->ID);
    return ids;
}

template <class Record>
void CheckChancesOf(std::string_view folder, const std::set<EItemRarity>& drawn,
                    std::vector<std::string>& faults) {
    for (const Ref<Record>& item : LoadAll<Record>(folder))
        if (item->CanSell && !drawn.contains(static_cast<EItemRarity>(item->RankLevel)))
            faults.push_back(Format("{0}.json: '{1}' is on sale, but no round's shop draws its rarity",
                                    item->AssetPath(), item->ID));
}

}  // namespace

std::vector<std::string> CheckWaves() {
    const std::set<std::string> enemies = IdsOf<EnemyDataSO>("SO/Enemys"),
                                traits = IdsOf<EnemyTagSO>("SO/Enemys/EnemyTags");
    std::set<EItemRarity> drawn;
    std::vector<std::string> faults;
    for (const Ref<EnemySpawnDataPerWave>& wave : LoadAll<EnemySpawnDataPerWave>("SO/EnemySpawn")) {
        const auto check = [&](const std::set<std::string>& known, const char* kind, const std::string& id) {
            if (!known.contains(id))
                faults.push_back(Format("{0}.json: there is no {1} '{2}'", wave->AssetPath(), kind, id));
        };
        for (const RandomTagData& trait : wave->TagPool) check(traits, "trait", trait.TagID);
        for (const EnemySpawnDataPerPoint& point : wave->Points) {
            check(enemies, "enemy", point.ID);
            for (const RandomTagData& trait : point.RandomTagDatas) check(traits, "trait", trait.TagID);
        }
        for (const auto& [rarity, weight] : wave->ShopRarityDistribution)
            if (weight > 0) drawn.insert(rarity);
    }
    CheckChancesOf<TowerDataSO>("SO/Towers", drawn, faults);
    CheckChancesOf<GeneDataSO>("SO/Genes", drawn, faults);
    return faults;
}

}  // namespace game
