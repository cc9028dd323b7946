#pragma once

#include "core/vocabulary/item_kinds.h"
#include "core/vocabulary/skill_kinds.h"
#include "engine/base/ref.h"
#include "recommendation/signals.h"

#include <optional>
#include <set>

namespace game {

class GeneDataSO;
class TowerDataSO;

inline constexpr EItemType kFixedAssetItemType = EItemType::Spawnable;

struct GeneRecommendationOptions {
    bool IncludeStoredUnits = true;
    bool OnlyUnlockedGenes = true;
    bool OnlyTokenAvailableGenes = true;
    bool OnlyDirectCraftableGenes = false;
    std::int32_t MaxResultCount = 5;  // 0 or less keeps all.
    std::set<std::string, std::less<>> ExcludedGeneIds;
    float FieldUnitWeight = 1;
    float StoredUnitWeight = 0.55f;
};

struct GeneRecommendationUnitSnapshot {
    std::string ID;
    bool IsTower = false, IsWall = false, IsStored = false;
    bool IsMortgaged = false;
    bool WasWarpPortalDestroyed = false;
    float Weight = 1;
    float HpRatio = 1;
    float Atk = 0, AttackSpeed = 0, AttackRange = 0, BulletNum = 1;
    std::int32_t FixedAssetCoinValue = 0;  // 0 leaves it to the record.
    EItemRarity Rarity = EItemRarity::Rank1;
    std::vector<EItemTag> Tags;

    // Without health and combat values. Nothing for what is neither a tower nor a gene.
    static std::optional<GeneRecommendationUnitSnapshot> OfRecord(const std::string& id);

    const RecommendationSignals& Signals() const { return RecommendationSignals::CollectEntitySignals(ID); }
    std::int32_t ResolveUnitFixedAssetCoinValue() const;
};

struct GeneRecommendationSkillSnapshot {
    std::string ID;
    std::int32_t Stack = 1;
    EItemRarity Rarity = EItemRarity::Rank1;
    ESkillType SkillType = ESkillType::Active;
    std::vector<EItemTag> RequiredTags;
    RecommendationSignals Signals;
};

// How many of each id.
class ItemCounts {
public:
    std::int32_t operator[](std::string_view id) const;
    void AddItemCount(const std::string& id);
    void ConsumeItemCount(std::string_view id);
    // Of a recipe's ingredients, each named once for every unit that it needs.
    std::int32_t CountRecipeMissing(const std::vector<std::string>& ingredients) const;
    std::size_t size() const { return counts_.size(); }
    auto begin() const { return counts_.begin(); }
    auto end() const { return counts_.end(); }

private:
    std::map<std::string, std::int32_t, std::less<>> counts_;
};

// All that the scoring knows of the board.
struct GeneRecommendationSnapshot {
    using Units = std::vector<GeneRecommendationUnitSnapshot>;

    GeneRecommendationOptions Options;  // Recipes' results are judged by these, whatever a search asks for.
    Units FieldTowers, FieldGenes, StoredTowers, StoredGenes;
    ItemCounts OwnedItemCounts, FieldItemCounts, StoredItemCounts;

    std::string CurrentWeaponID, CurrentWeaponName;
    float CurrentWeaponAttackSpeed = 0, CurrentWeaponRange = 0, CurrentWeaponDamage = 0;
    RecommendationSignals CurrentWeaponSignals;

    std::int32_t CurrentRealCoin = 0, CurrentVirtualCoin = 0, CurrentEffectiveCoin = 0;
    // Only of a build that names no virtual coins: they were worked out from these three sources.
    bool CoinStateUsedOfflineFallback = false;
    std::int32_t FixedAssetVirtualCoinContribution = 0, MortgageVirtualCoinContribution = 0,
                 OffshoreVaultVirtualCoinContribution = 0;

    std::vector<GeneRecommendationSkillSnapshot> OwnedSkills;  // Without the weapon's own tokens.
    std::vector<Ref<SkillDataSO>> AllSkills;
    bool TokenSystemEnabled = false;
    std::vector<EItemTag> OwnedTokenTags;

    static GeneRecommendationSnapshot Capture(const GeneRecommendationOptions& options);

    // Into its list and its counts, with the weight of its place.
    void AddUnit(GeneRecommendationUnitSnapshot unit);
    // Once for each id.
    void AddOwnedSkillSnapshotShared(const SkillDataSO& skill, std::int32_t stack);
    void AppendAllKnownSkills();
    // Amounts below 0 count as none.
    void PopulateCoinSnapshot(std::int32_t real, std::int32_t virtualCoins, std::int32_t effective);
    void PopulateCurrentWeaponSnapshot(const std::string& weaponId);
    const GeneRecommendationSkillSnapshot* FindOwnedSkill(std::string_view id) const;
    // The first of its numbers at the level owned, or 0.
    std::int32_t ResolveOwnedSkillPrimaryInt(std::string_view skillId) const;
};

namespace recommendation {

// Null, and no complaint, for an id of another kind.
const TowerDataSO* FindTower(const std::string& id);
const GeneDataSO* FindGene(const std::string& id);
// Null for what is neither.
const std::vector<EItemTag>* FindTags(const std::string& id);
std::string GetEntityDisplayName(const std::string& id);
std::int32_t ResolveConfiguredFixedAssetCoinValue(const std::string& id);
// 1 where there is no maximum.
float BuildSnapshotHpRatio(float health, float maximumHealth);
// One of the weapon's own tokens, which are no choice of the player's.
bool IsWeaponMappedSkillId(const std::string& weaponId, const std::string& skillId);
// Without None, each once.
std::vector<EItemTag> DistinctTags(const std::vector<EItemTag>& tags);
// Without the empty ones.
std::string JoinParts(const std::vector<std::string>& parts, std::string_view separator);

}  // namespace recommendation
}  // namespace game
