// A build comes from outside. It is completed, cleaned and checked before anything of the scene is touched.

#include "catalog/black_board/game_black_board.h"
#include "catalog/records/tower_data.h"
#include "combat/content/definitions/unit_definition_factory.h"
#include "combat/unit_state/persistence/unit_snapshot_codec.h"
#include "diagnostics/build_transfer/build_steps.h"
#include "economy/shop_item.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_item.h"
#include "engine/base/text.h"
#include "field/entities/base_register.h"
#include "field/entities/tower_base.h"
#include "field/entities/unit_persistence_binding.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit.h"
#include "field/grid/grid_unit_manager.h"
#include "meta/skin_selection_owner_applier.h"
#include "run/waves/spawn_manager.h"
#include "save/save_content_sanitizer.h"
#include "save/save_manager.h"
#include "skills/skill_data_manager.h"
#include "skills/skill_manager.h"

namespace game::build_transfer {
namespace {

using Content = SaveContentSanitizer;
using Snapshot = std::optional<UnitPersistentSnapshot>;
using Cells = std::set<std::pair<int, int>>;

// The one attribute format the strict checks accept; PrepareLegacyBuild lifts older builds to it.
constexpr std::int32_t kSourceFormat = BuildTransferService::CurrentAttributeSourceFormatVersion;
// The run goes on counting from the build's highest id, and must never reach the end of the numbers.
constexpr std::int32_t kLargestEntityId = 1 << 30;

// Four positions, 0 to 3. A 4 is refused, not wrapped round to 0.
bool IsTurn(std::int32_t times) {
    return times >= 0 && times <= 3;
}

// The catalogue's tags win; only a skill that is unknown or has none gets its tag from its id.
// "S_FireToken" has 11 characters, and less 2 in front and 5 behind leaves "Fire", which counts if
// it parses as a tag. The length test keeps the unsigned subtraction from wrapping and the name
// from being empty.
void AddOwnedTokenTagsFromSkillId(std::vector<EItemTag>& tags, std::string_view id) {
    constexpr std::string_view kHead = "S_", kTail = "Token";
    if (!id.ends_with(kTail)) return;
    const SkillDataManager* catalogue = SkillDataManager::TryGetExisting();
    const SkillDataSO* skill = catalogue ? catalogue->GetSkillData(id) : nullptr;
    if (skill && !skill->ItemTags.empty()) {
        for (const EItemTag tag : skill->ItemTags) AddUniqueOwnedTokenTag(tags, tag);
    } else if (EItemTag tag{};
               id.size() > kHead.size() + kTail.size() &&
               TryParseEnum(id.substr(kHead.size(), id.size() - kHead.size() - kTail.size()), tag)) {
        AddUniqueOwnedTokenTag(tags, tag);
    }
}

// Content this game doesn't know is dropped quietly instead of failing the import. It must run
// before PrepareLegacyBuild, which refuses a build with an unknown unit, and before
// SanitizeSkills, which reads each skill's data without a null test.
void RemoveMissingBuildContent(BuildData& build) {
    const auto isUnknown = [](const auto& unit) {
        return !Content::UnitExists(unit.id) &&
               !(unit.id.find_first_of("E2") == 0 && GameBlackBoard::EnemysSO.Contains(unit.id));
    };
    std::erase_if(build.towers, isUnknown);
    std::erase_if(build.genes, isUnknown);
    std::erase_if(build.storageItems, isUnknown);
    std::erase_if(build.skills, [](const StringIntPair& skill) {
        return !SkillDataManager::GetPersistentSkillData(skill.key);
    });
    std::erase_if(build.obstacles, [](const ObstacleSaveData& obstacle) {
        return !GameBlackBoard::ObstaclesSO.Contains(obstacle.id);
    });
}

bool IsOfKind(const std::string& id, bool isTower) {
    return isTower ? SaveManager::IsTowerUnitId(id) : SaveManager::IsGeneUnitId(id);
}

// Looks only at the kind the id belongs to; ValidateUnitContent also asks whether the unit exists.
void ValidateUnitKind(const std::string& id, bool isTower) {
    Require(IsOfKind(id, isTower), "单位内容种类不匹配：" + id + "。");
}

void ValidateUnitContent(const std::string& id, bool isTower) {
    Require(IsOfKind(id, isTower) && Content::UnitExists(id), "无法恢复单位内容：" + id + "。");
}

void ValidateAllUnitContent(const BuildData& build) {
    for (const PlacedUnitData& tower : build.towers) ValidateUnitContent(tower.id, true);
    for (const PlacedUnitData& gene : build.genes) ValidateUnitContent(gene.id, false);
    // Towers and genes share this list, so the id decides the kind: what is no tower must pass as
    // a gene.
    for (const StoredUnitData& item : build.storageItems)
        ValidateUnitContent(item.id, SaveManager::IsTowerUnitId(item.id));
}

// ---- builds from before units had snapshots

UnitPersistentSnapshot CreateLegacyBuildSnapshot(std::string_view id, UnitContext context) {
    // Old builds recorded no state of their units, so each starts with its definition's health,
    // armor and mana, empty metadata and a new identity.
    const GameplayUnitDefinitionPtr definition = UnitDefinitionFactory::Create(id);
    return {.FormatVersion = UnitPersistentSnapshot::CurrentFormatVersion,
            .UnitId = UnitId::Create().ToString(),
            .DefinitionId = std::string(definition->Id()),
            .Context = context,
            .Health = definition->Health(),
            .Armor = definition->Armor(),
            .Mana = definition->Mana(),
            .Metadata = UnitSnapshotCodec::EncodeMetadata(UnitPersistenceMetadata::Empty())};
}

// A build in the current format passes untouched. An older one gets the records the later checks
// demand; a newer or negative format is refused, and so is an older one that claims a build format
// other than 0.
void PrepareLegacyBuild(BuildData& build) {
    const std::int32_t format = build.attributeSourceFormatVersion;
    if (format == kSourceFormat) return;
    Require(build.buildFormatVersion == 0, "新格式 BD 的属性来源版本不受支持。");
    Require(format >= 0 && format < kSourceFormat, "此构筑使用不支持的属性来源格式，请更新游戏后导入。");
    // The ids must be known to be good before definitions are created from them below.
    ValidateAllUnitContent(build);
    // Old builds may lack these lists. Without clearing the flags and adding an empty list of
    // skill states, ValidateBuildAttributeSnapshots would refuse them.
    build.lacksUnitList = build.lacksOtherList = false;
    build.skillRuntimeStates.emplace();
    for (PlacedUnitData& tower : build.towers) {
        // Zero counts as no id in SettleEntityIds, so many units may have it.
        tower.entityID = 0;
        tower.persistentSnapshot = CreateLegacyBuildSnapshot(tower.id, UnitContext::Field);
    }
    for (PlacedUnitData& gene : build.genes) {
        gene.entityID = 0;
        gene.genePersistence = {0, CreateLegacyBuildSnapshot(gene.id, UnitContext::Field)};
    }
    for (StoredUnitData& item : build.storageItems) {
        item.entityID = item.warpPortalRepairCost = item.warpPortalRepairHp = 0;
        item.wasWarpPortalDestroyed = false;
        PersistenceOf(item) = {0, CreateLegacyBuildSnapshot(item.id, UnitContext::Stored)};
    }
    // Set last, when every unit has its snapshot. From here on the build is treated like a current
    // one, and a second call would return at once.
    build.attributeSourceFormatVersion = kSourceFormat;
}

// ---- cleaning

void SanitizeUnits(BuildData& build) {
    // One set for the base, towers, genes and stored units, so an identity is unique across the
    // whole build and not just within its list.
    std::set<std::string> identities;
    // Format 0 never brings a base, even if the data holds one; format 1 must have one. The caller
    // has already refused other formats.
    if (build.buildFormatVersion == 0) build.basement.reset();
    if (build.buildFormatVersion == 1) {
        Require(build.basement && build.basement->persistentSnapshot.Metadata, "构筑缺少基地快照。");
        UnitPersistentSnapshot& snapshot = build.basement->persistentSnapshot;
        // The id is copied because the snapshot it comes from may be changed by the same call.
        Content::NormalizeUnit(snapshot, std::string(snapshot.DefinitionId));
        identities.insert(snapshot.UnitId);
    }
    // A unit that fails here leaves its list, while the rest of the build goes on. That is why the
    // strict checks may call value() on the snapshots.
    const auto accept = [&](const auto& unit, Snapshot& snapshot) {
        Content::ValidateValues(unit.reward);
        Require(snapshot.has_value(), "单位身份或持久来源缺失。");
        Content::NormalizeUnit(*snapshot, unit.id);
        // The identity is claimed last, so a unit that failed an earlier test doesn't block
        // another with the same one. Of two otherwise good units that share an identity, the first
        // stays.
        Require(identities.insert(snapshot->UnitId).second, "构筑单位身份重复。");
    };
    // What is absent is written as an empty record, so each unit has one of the other kind.
    Content::CleanList(build.towers, [&](PlacedUnitData& tower) {
        tower.genePersistence = {};
        accept(tower, tower.persistentSnapshot);
    });
    Content::CleanList(build.genes, [&](PlacedUnitData& gene) {
        gene.persistentSnapshot.reset();
        accept(gene, gene.genePersistence.persistentSnapshot);
    });
    Content::CleanList(build.storageItems, [&](StoredUnitData& item) {
        (SaveManager::IsTowerUnitId(item.id) ? item.genePersistence : item.towerPersistence) = {};
        accept(item, PersistenceOf(item).persistentSnapshot);
    });
}

void SanitizeSkills(BuildData& build) {
    if (build.skillRuntimeStates)
        Content::CleanList(*build.skillRuntimeStates, [](const StringIntPair& state) {
            SkillManager::ValidateSkillRuntimeState(state.key, state.value);
        });
    std::set<std::string> seen;
    // The first entry with a positive count wins. A count below 1 is dropped before its key is
    // noted, so a:0, a:3, a:5 leaves a:3.
    std::erase_if(build.skills, [&](const StringIntPair& skill) {
        return skill.value < 1 || !seen.insert(skill.key).second;
    });
    // A MaxStack of zero or less sets no limit. With a limit of 5, a count of 9 becomes 5 and a
    // count of 2 stays.
    for (StringIntPair& skill : build.skills)
        if (const std::int32_t most = SkillDataManager::GetPersistentSkillData(skill.key)->MaxStack; most > 0)
            skill.value = std::min(skill.value, most);
}

// Repairs what can be repaired, so the strict checks meet only what is left. Missing content goes
// first because the later steps look up the data of what remains; the values of the build as a
// whole are checked last, after the repairs.
void SanitizeBuild(BuildData& build) {
    Content::RequireCatalog();
    RemoveMissingBuildContent(build);
    SanitizeUnits(build);
    SanitizeSkills(build);
    std::erase_if(build.ownedTokenTags, [](EItemTag tag) { return !IsDefinedEnum(tag); });
    build.currentRealCoin = std::max(0, build.currentRealCoin);
    // An unknown weapon doesn't fail the import; the build falls back to this one.
    if (!SaveManager::WeaponExists(build.weaponID)) build.weaponID = "Gun";
    Content::ValidateValues(build);
}

// ---- the strict checks

class SnapshotChecks {
public:
    void Run(BuildData& build) {
        if (build.basement) ValidateBasement(*build.basement, build.attributeSourceFormatVersion);
        for (PlacedUnitData& tower : build.towers) ValidateTower(tower);
        for (PlacedUnitData& gene : build.genes) ValidateGene(gene);
        for (StoredUnitData& item : build.storageItems) ValidateStoredUnit(item);
    }

private:
    // Answers where the unit was. Its health and armor are fitted to today's content.
    UnitContext ValidatePersistentSnapshot(UnitPersistentSnapshot& snapshot, const std::string& id) {
        // A blank identity or missing metadata is refused before anything below parses or uses
        // them.
        Require(snapshot.FormatVersion == UnitPersistentSnapshot::CurrentFormatVersion &&
                    !IsBlank(snapshot.UnitId) && !IsBlank(snapshot.DefinitionId) && snapshot.Metadata &&
                    snapshot.Health >= 0 && snapshot.Mana >= 0,
                "单位 " + id + " 的统一持久快照结构无效。");
        Require(snapshot.DefinitionId == id, "单位 " + id + " 的内容身份与持久快照不一致。");
        const UnitId identity = UnitId::Parse(snapshot.UnitId);
        // The cleaning compared identities as text. Here they are compared once parsed, so two
        // spellings of the same identity are also caught.
        Require(logicalIds_.insert(identity).second, "单位逻辑身份重复：" + identity.ToString() + "。");
        UnitDefinitionFactory::ValidateSnapshot(snapshot, id);
        return snapshot.Context;
    }

    void ValidateBasement(BasementSaveData& base, std::int32_t sourceFormat) {
        Require(sourceFormat == kSourceFormat && !base.skinId.empty(),
                "新格式 BD 缺少完整基地状态；旧存档请在游戏内重新保存后转换。");
        // The base has no id of its own outside the snapshot. It is copied because the snapshot is
        // handed on for changing.
        const std::string id = base.persistentSnapshot.DefinitionId;
        BaseRegister::ValidateSkin(id, base.skinId);
        Require(ValidatePersistentSnapshot(base.persistentSnapshot, id) == UnitContext::Field &&
                    IsTurn(base.rotateTimes),
                "构筑基地的上下文或旋转无效。");
        // The template is examined now, so that a base that can't be restored stops the import
        // before the scene changes. A found GridUnit implies that the template exists, which
        // allows the further lookups on it.
        const Ref<SceneObject> pattern = GameBlackBoard::TowersSO.At(id)->TowerTemplate;
        const GridUnit* unit = pattern ? pattern->TryGet<GridUnit>() : nullptr;
        Require(unit && unit->UnitType() == GridUnitType::Basement && pattern->TryGet<BaseRegister>() &&
                    pattern->TryGet<SkinSelectionOwnerApplier>(),
                "基地 " + id + " 的预制体缺少恢复所需组件。");
    }

    // Units without a snapshot were dropped by the cleaning.
    void ValidateTower(PlacedUnitData& tower) {
        // Only the base's own field may hold a base; one among the towers could give the build
        // two.
        Require(!BaseRegister::IsDragonTowerId(tower.id), "基地必须保存于独立基地字段，不能混入普通塔集合。");
        ValidateUnitKind(tower.id, true);
        Require(
            ValidatePersistentSnapshot(tower.persistentSnapshot.value(), tower.id) == UnitContext::Field &&
                IsTurn(tower.rotateTimes),
            "构筑塔的上下文或旋转无效。");
    }

    void ValidateGene(PlacedUnitData& gene) {
        ValidateUnitKind(gene.id, false);
        Require(ValidatePersistentSnapshot(gene.genePersistence.persistentSnapshot.value(), gene.id) ==
                        UnitContext::Field &&
                    IsTurn(gene.rotateTimes),
                "构筑因子的上下文或旋转无效。");
    }

    void ValidateStoredUnit(StoredUnitData& item) {
        // A stored unit must come from the storage context, while towers, genes and the base must
        // come from the field. A snapshot in the wrong list is refused even when its values are
        // good.
        Require(!BaseRegister::IsDragonTowerId(item.id), "基地不能保存于构筑仓库。");
        Require(IsTurn(item.rotateTimes), "构筑仓库旋转无效。");
        StorageBoxItem::ValidateWarpPortalSnapshot(item.wasWarpPortalDestroyed, item.warpPortalRepairCost,
                                                   item.warpPortalRepairHp);
        ValidateUnitKind(item.id, SaveManager::IsTowerUnitId(item.id));
        Require(ValidatePersistentSnapshot(PersistenceOf(item).persistentSnapshot.value(), item.id) ==
                    UnitContext::Stored,
                "构筑仓库上下文无效。");
    }

    // Shared by all lists, so a stored gene can't repeat the identity of a placed tower.
    std::set<UnitId> logicalIds_;
};

// A checkpoint would drop the second of two units that share an id.
void SettleEntityIds(BuildData& build) {
    // Pointers into the build's own lists let one pass check and reset all ids. The lists must not
    // grow or shrink while these are in use.
    std::vector<std::int32_t*> ids;
    if (build.basement) ids.push_back(&build.basement->entityID);
    for (auto* list : {&build.towers, &build.genes})
        for (PlacedUnitData& unit : *list) ids.push_back(&unit.entityID);
    // For a stored unit the id in its persistence record is settled, not the item's own entityID.
    for (StoredUnitData& item : build.storageItems) ids.push_back(&PersistenceOf(item).entityID);
    std::set<std::int32_t> seen;
    // Ids of zero or less stand for none and may repeat; a positive id may occur once. The highest
    // allowed is 1 << 30, or 1,073,741,824, itself included.
    Require(GetMaxEntityID(build) <= kLargestEntityId &&
                std::ranges::all_of(
                    ids, [&](const std::int32_t* id) { return *id <= 0 || seen.insert(*id).second; }),
            "构筑单位的实体 ID 越界或重复。");
    // The shop's offers stay, and may be bought; so does the scene's dragon, unless the build has its own.
    std::set<std::int32_t> taken;
    for (const ShopItem* offer : World::Current().FindAll<ShopItem>(true))
        if (const auto* identity = offer->Persistence()) taken.insert(identity->EntityID());
    if (!build.basement)
        for (const TowerBase* base : BasementsInScene()) taken.insert(base->Persistence()->EntityID());
    // A clash with the scene is no fault of the build, so the unit only gives up its number. If an
    // offer in the shop has 7, the build's tower 7 goes on with 0.
    for (std::int32_t* id : ids)
        if (taken.contains(*id)) *id = 0;
}

std::string TextOf(std::pair<int, int> cell) {
    return Format("({0}, {1})", cell.first, cell.second);
}

// All units write their cells into one set, through which overlaps between the base, towers and
// genes come to light. Stored units take no cells and are left out.
void ValidateFootprints(const BuildData& build, const GridMapManager& grid) {
    Cells occupied;
    if (const auto& base = build.basement)
        SaveManager::ValidatePlacementInput(base->persistentSnapshot.DefinitionId, base->gridPos,
                                            base->rotateTimes, occupied);
    for (const auto* list : {&build.towers, &build.genes})
        for (const PlacedUnitData& unit : *list)
            SaveManager::ValidatePlacementInput(unit.id, unit.gridPos, unit.rotateTimes, occupied);
    // Without a base of its own, the build has to fit round the one that stands in the scene. If a
    // tower of the build and that base both cover (2, 3), adding the cell a second time fails and
    // the message names it.
    if (!build.basement)
        for (const TowerBase* base : BasementsInScene())
            for (const Vector2Int cell : GridUnitManager::GetMapGridPosList(base->TryGet<GridUnit>()))
                Require(occupied.emplace(cell.x, cell.y).second,
                        Format("旧 BD 未记录基地，当前基地与构筑在 {0} "
                               "冲突；请调整基地后导入，并重新导出包含基地的新 BD。",
                               TextOf({cell.x, cell.y})));
    // Only now are the cells held against the map: each one, the scene's base included, needs a
    // tile.
    for (const auto& cell : occupied)
        Require(grid.GetTileByGridPos({cell.first, cell.second}) != nullptr,
                Format("构筑占地越界：{0}。", TextOf(cell)));
}

// A run with a chunk off the map could never be saved again.
void ValidateMap(const BuildData& build, const GridMapManager& grid) {
    // Positions count as the same when they fall into the same cell, even if their coordinates
    // differ. A position outside the map is refused, not moved to the edge.
    const auto claim = [&](Cells& cells, Vector2 position) {
        Vector2Int cell;
        Require(grid.TryWorldPosToGridPosNoClamp(position, cell) && cells.emplace(cell.x, cell.y).second,
                "构筑的地块或障碍物越界或重复。");
    };
    // Two sets, so an obstacle may lie in the cell of an unopened chunk, but not two of a kind in
    // one cell.
    Cells chunks, obstacles;
    for (const Vector2 position : build.unopenedChunks) claim(chunks, position);
    for (const ObstacleSaveData& obstacle : build.obstacles) claim(obstacles, obstacle.position);
}

}  // namespace

void PopulateOwnedTokenTagsFromSkills(BuildData& build) {
    // Tags the build brings along are kept as they are; they are derived from the skills only when
    // there are none.
    if (!build.ownedTokenTags.empty()) return;
    for (const StringIntPair& skill : build.skills)
        if (skill.value > 0) AddOwnedTokenTagsFromSkillId(build.ownedTokenTags, skill.key);
}

// Despite its name it changes the build: the cleaning drops and limits content before the strict
// checks run. The format is tested first because the cleaning of the base knows only 0 and 1.
void ValidateBuildAttributeSnapshots(BuildData& build) {
    Require(build.buildFormatVersion == 0 || build.buildFormatVersion == 1,
            "此构筑使用不支持的 BD 结构版本，请更新游戏后导入。");
    SanitizeBuild(build);
    Require(!build.lacksUnitList, "构筑缺少单位集合。");
    Require(!build.lacksOtherList && build.skillRuntimeStates, "构筑缺少全局来源或布局集合。");
    std::set<std::string> keys;
    // Runtime states are lookups by key, so an empty or repeated key stops the import here instead
    // of being dropped like a repeated skill.
    for (const StringIntPair& state : *build.skillRuntimeStates)
        Require(!state.key.empty() && keys.insert(state.key).second, "构筑本局来源缺失或重复。");
    SnapshotChecks().Run(build);
}

// A stored unit carries two numbers and both count: with 12 on the item and 40 in its record, the
// result is at least 40. A build without a base or units gives 0.
std::int32_t GetMaxEntityID(const BuildData& build) {
    std::int32_t highest = build.basement ? build.basement->entityID : 0;
    for (const auto* list : {&build.towers, &build.genes})
        for (const PlacedUnitData& unit : *list) highest = std::max(highest, unit.entityID);
    for (const StoredUnitData& item : build.storageItems)
        highest = std::max({highest, item.entityID, PersistenceOf(item).entityID});
    return highest;
}

// First the build is brought into shape and checked by itself, then it is fitted to the scene. It
// is changed along the way, so after a failure it is half prepared and must not be used.
void PrepareBuild(BuildData& build, bool importSkills) {
    Content::RequireCatalog();
    RemoveMissingBuildContent(build);
    PrepareLegacyBuild(build);
    ValidateBuildAttributeSnapshots(build);
    // The strict checks looked only at each unit's kind; this also makes sure that it exists.
    ValidateAllUnitContent(build);
    const SkillDataManager* catalogue = SkillDataManager::TryGetExisting();
    // A skill missing from the catalogue matters only when the skills are to be imported. Then a
    // missing catalogue fails too, as soon as the build has a skill.
    for (const StringIntPair& skill : build.skills)
        Require(!importSkills || (catalogue && catalogue->GetSkillData(skill.key)),
                "构筑技能内容不存在：" + skill.key + "。");

    const GridMapManager* grid = GridMapManager::TryGetExisting();
    // All services are required together before the steps below read the scene, and the grid is
    // used there without another null test.
    Require(SpawnManager::TryGetExisting() && grid && grid->gridTilesMap &&
                GridUnitManager::TryGetExisting() && StorageBoxController::TryGetExisting() &&
                SkillManager::TryGetExisting() && SaveManager::TryGetExisting(),
            "构筑导入所需的场景服务尚未就绪。");
    // Units now in the scene are captured at this moment, so the build's identities are compared
    // with the scene as it stands just before the import.
    RemapConflictingBuildIdentities(build, CaptureCurrentUnitIds());
    SettleEntityIds(build);
    // The footprints and the map come last and only read the build, so nothing they approve is
    // altered afterwards in this function.
    ValidateFootprints(build, *grid);
    ValidateMap(build, *grid);
}

}  // namespace game::build_transfer
