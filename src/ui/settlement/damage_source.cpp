/*
 * Turns a key of the damage statistics into a name, a picture and a footprint, and sorts those
 * statistics by damage. Resolve asks one catalogue after another and gives the first match as a
 * plain value; ApplySkin can then overwrite that value's picture, and for a dragon its name and
 * cells too. RankByDamage works on ids and numbers alone, so a caller can rank first and resolve
 * just the places that it shows.
 */
#include "ui/settlement/damage_source.h"

#include "catalog/black_board/game_black_board.h"
#include "core/helpers/game_utils.h"
#include "core/language/localization_kit.h"
#include "core/variants/content_variant.h"
#include "engine/render/sprite.h"
#include "field/entities/base_register.h"
#include "field/entities/tower_base.h"
#include "meta/skin_selection_catalog.h"
#include "meta/skin_selection_owner_applier.h"
#include "meta/skin_selection_save_service.h"
#include "skills/skill_data_manager.h"

#include <algorithm>

namespace game {

namespace {

constexpr const char* kMiniDragonSkin = "Dragon_Mini";
constexpr const char* kDefaultDragonSkin = "Dragon_Default";

// The record must exist, as it is read at once. A shape measured as 0 by 3 becomes 1 by 3, so a
// footprint has at least one cell each way.
template <class Record>
DamageSource OnGrid(DamageSource::Kind kind, const Ref<Record>& record) {
    const auto [width, height] = GameUtils::GetShapeSize(record->Shape);
    return {kind, record->Name, record, ContentVariantRuntime::ResolveSprite(record->Sprite),
            Vector2Int{std::max(1, width), std::max(1, height)}};
}

}  // namespace

// The order of the lookups decides the kind if an id is known to two catalogues. The princess
// comes before the board and so resolves without one. With no match the defaults stay: Unknown,
// "NULL", no picture, one cell.
DamageSource DamageSource::Resolve(const std::string& id) {
    if (id == GameBlackBoard::PLAYER_ID) return {Kind::Player, "Princess", {}, {}};
    const GameBlackBoard* board = GameBlackBoard::TryGetExisting();
    if (!board) return {};
    if (const auto weapon = board->GetWeaponDataForDisplay(id))
        return {Kind::Weapon, weapon->Name, weapon, weapon->UISprite ? weapon->UISprite : weapon->Sprite};
    if (const auto tower = board->GetTowerDataForDisplay(id)) return OnGrid(Kind::Tower, tower);
    if (const auto gene = board->GetGeneData(id)) return OnGrid(Kind::Gene, gene);
    if (const auto upgrade = board->GetMetaProgressData(id))
        return {Kind::MetaProgress, upgrade->Name, {}, upgrade->Icon};
    // This lookup does not go through the board, yet it is reached only when there is one: without
    // a board a skill's id is Unknown as well.
    if (const SkillDataSO* skill = SkillDataManager::GetPersistentSkillData(id))
        return {Kind::Skill, skill->Name, {}, skill->Icon};
    return {};
}

// The names are indexed by the enum's value, so they must stay in the order of Kind: Tower is 3
// and reads the fourth name. A new kind needs its name at the same place.
std::string_view DamageSource::KindName() const {
    constexpr std::string_view kNames[] = {"Unknown", "Player",       "Weapon", "Tower",
                                           "Gene",    "MetaProgress", "Skill"};
    return kNames[static_cast<std::size_t>(kind)];
}

void DamageSource::ApplySkin(const Ref<Sprite>& plainPrincess) {
    if (kind == Kind::Player) {
        const SkinDefinition* dress =
            SkinSelectionSaveService::GetSelectedDefinition(SkinSelectionOwner::Princess);
        // The default dress and a dress without a preview both fall back to the caller's picture,
        // which is null if none was given.
        picture = dress && !dress->isDefault && dress->previewSprite ? dress->previewSprite : plainPrincess;
    }
    // The kind is tested first because other kinds may have no record to read an ID from.
    if (kind != Kind::Tower || !BaseRegister::IsDragonTowerId(record->ID)) return;
    const GameBlackBoard& board = *GameBlackBoard::Instance();
    const auto* base = board.GetGameData<SceneObject>(EGameData::BasementTower_GO);
    const TowerBase* dragon = base ? base->TryGet<TowerBase>() : nullptr;
    const auto* applier = base ? base->TryGet<SkinSelectionOwnerApplier>() : nullptr;
    const auto catalog = SkinSelectionCatalog::Load();
    const auto findSkin = [&](const std::string& skinId) {
        return catalog ? catalog->FindSkin(skinId) : nullptr;
    };

    // The skin on the standing base goes before the saved choice, which counts only when the first
    // lookup finds nothing.
    auto skin = findSkin(applier ? applier->AppliedSkinId() : "");
    if (!skin) skin = findSkin(SkinSelectionSaveService::GetSelectedSkinId(SkinSelectionOwner::Dragon));
    // The small skin belongs to the small dragon, and to no other.
    const std::string unitId = dragon ? dragon->specifiedID : record->ID;
    // Either replacement may be missing from the catalogue. The skin is then null, and the unit's
    // own record is used below.
    if (unitId == BaseRegister::MiniTowerId)
        skin = findSkin(kMiniDragonSkin);
    else if (dragon && skin && skin->id == kMiniDragonSkin)
        skin = findSkin(kDefaultDragonSkin);

    if (skin && skin->previewSprite) {
        name = LocalizationKit::GetLocalizedTextOrFallback("Skin", skin->id + "_Name", skin->displayName);
        picture = ContentVariantRuntime::ResolveSprite(skin->previewSprite);
        cells = {std::max(1, skin->gridSize.x), std::max(1, skin->gridSize.y)};
    } else if (const auto tower = board.GetTowerData(unitId)) {
        *this = OnGrid(Kind::Tower, tower);
    }
}

DamageRanking RankByDamage(const OrderedMap<std::string, TowerStat>& stats, std::size_t places) {
    DamageRanking ranking(stats.begin(), stats.end());
    // Stable, and compared by damage alone: 50, 80, 50 with two places gives the 80 and then the
    // first 50.
    std::ranges::stable_sort(ranking, std::greater(), [](const auto& entry) { return entry.second.Damage; });
    // The minimum keeps resize from growing the list: two entries for three places stay two, with
    // no blank third.
    ranking.resize(std::min(places, ranking.size()));
    return ranking;
}

}  // namespace game
