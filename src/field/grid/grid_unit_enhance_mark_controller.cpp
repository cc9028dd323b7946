#include "field/grid/grid_unit_enhance_mark_controller.h"

#include "catalog/black_board/game_black_board.h"
#include "catalog/records/brings.h"
#include "combat/content/rules/link_effect_targets.h"
#include "combat/content/towers/tower_mechanism_definition.h"
#include "combat/content/towers/tower_tag_configuration.h"
#include "combat/statuses/gameplay_tooltip_service.h"
#include "combat/statuses/spike_target_registry.h"
#include "combat/statuses/status_runtime_service.h"
#include "core/vocabulary/item_family.h"
#include "economy/shop_grid_unit.h"
#include "economy/storage_box_grid_unit.h"
#include "engine/base/holds.h"
#include "engine/content/instantiate.h"
#include "engine/registry/register.h"
#include "engine/render/sprite_renderer.h"
#include "field/bullets/bullet_collision_relays.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit_manager.h"
#include "field/grid/grid_unit_place_holder.h"
#include "mechanics/genes/economy_charge_service.h"
#include "mechanics/links/grid_adjacency_rules.h"
#include "mechanics/links/linked_projectile_registry.h"
#include "mechanics/towers/charge_acceleration_rules.h"
#include "mechanics/towers/trap_adjacency_utility.h"
#include "skills/bonds/skill_bond_runtime_service.h"
#include "skills/services/camp_food_service.h"
#include "skills/skill_manager.h"

#include <algorithm>

namespace game {

using MarkController = GridUnitEnhanceMarkController;
REGISTER_TYPE(GridUnitEnhanceMarkController)
    .Field("placeHolder", &MarkController::placeHolder)
    .Field("enhanceMarkTemplate", &MarkController::enhanceMarkTemplate)
    .Field("propEnhanceSprite", &MarkController::propEnhanceSprite)
    .Field("propEnhanceEmptySprite", &MarkController::propEnhanceEmptySprite)
    .Field("synergyEnhanceSprite", &MarkController::synergyEnhanceSprite)
    .Field("synergyEnhanceEmptySprite", &MarkController::synergyEnhanceEmptySprite)
    .Field("enhanceMarkZOffset", &MarkController::enhanceMarkZOffset)
    .Field("enhanceMarkSortingLayerName", &MarkController::enhanceMarkSortingLayerName)
    .Field("enhanceMarkSortingOrder", &MarkController::enhanceMarkSortingOrder)
    .Field("activeEnhanceMarkColor", &MarkController::activeEnhanceMarkColor)
    .Field("inactiveEnhanceMarkColor", &MarkController::inactiveEnhanceMarkColor)
    .Field("activeEnhanceMarkGlow", &MarkController::activeEnhanceMarkGlow)
    .Field("activePropGlowColor", &MarkController::activePropGlowColor)
    .Field("activeSynergyGlowColor", &MarkController::activeSynergyGlowColor);

namespace {

const PropertyId ColorPropertyId = PropertyIdOf("_Color");
const PropertyId GlowPropertyId = PropertyIdOf("_Glow");
const PropertyId GlowColorPropertyId = PropertyIdOf("_GlowColor");
const PropertyId GlowGlobalPropertyId = PropertyIdOf("_GlowGlobal");

// What the marks need to know of a unit, be it on the field, on offer or in the storage box.
struct MarkedUnit {
    explicit MarkedUnit(const GridUnit& gridUnit)
        : unit(gridUnit), id(GridUnitManager::GetUnitID(&gridUnit)) {
        if (const GameBlackBoard* records = GameBlackBoard::TryGetExisting()) {
            tower = records->GetTowerData(id).Get();
            gene = records->GetGeneData(id).Get();
        }
    }

    const EntityDataSO* Record() const { return tower ? static_cast<const EntityDataSO*>(tower) : gene; }
    bool IsConnectorLikeUnit() const { return LinkEffectTargetRules::IsConnectorGene(id); }
    // A unit on the field may have more tags than its record.
    std::span<const EItemTag> ResolveLinkTags() const {
        if (const auto* placed = unit.TryGet<TowerBase>()) return placed->Tags();
        if (const auto* placed = unit.TryGet<GeneBase>()) return placed->Tags();
        if (tower) return tower->Tags;
        return gene ? gene->Tags : std::span<const EItemTag>();
    }

    // It grows and falls while the unit stands on the field.
    float Price() const {
        if (const auto* placed = unit.TryGet<FieldItem>()) return placed->Reward();
        return static_cast<float>(gene ? gene->SellCost : tower ? tower->SellCost : 0);
    }

    const GridUnit& unit;
    std::string id;
    const TowerDataSO* tower = nullptr;
    const GeneDataSO* gene = nullptr;
};

bool HasLinkEffects(const MarkedUnit& unit) {
    return LinkEffectTargetRules::GetSourceMask(unit.Record()) != LinkEffectTargetMask::None;
}

bool IsInventoryDisplayUnit(const GridUnit* unit) {
    return dynamic_cast<const ShopGridUnit*>(unit) || dynamic_cast<const StorageBoxGridUnit*>(unit);
}

bool IsMechanicalItem(const MarkedUnit& target) {
    return TrapAdjacencyUtility::IsMechanicalItem(target.ResolveLinkTags(), target.id);
}

// Guns that add up what their linked items weigh gain from every gene, since each weighs something.
bool CountsWeight(const TowerMechanismDefinition& gun) {
    return (gun.towerMechanic && gun.towerMechanic->kind == TowerMechanicKind::AttackByWeight) ||
           (gun.manaMechanic && gun.manaMechanic->kind == ManaMechanicKind::HeavyManaGun);
}
// The same for what they sell for.
bool CountsPrices(const TowerMechanismDefinition& gun) {
    using enum TowerMechanicKind;
    return gun.towerMechanic && (gun.towerMechanic->kind == AttackByNeighborSellValue ||
                                 gun.towerMechanic->kind == AttackByCoinAndNeighborSellValue);
}
bool CountsWeightOrPrice(const MarkedUnit& tower, const MarkedUnit& item) {
    TowerMechanismDefinition gun;
    return tower.tower && TowerMechanismDefinition::TryParse(tower.id, tower.tower->MechParams, gun) &&
           (CountsWeight(gun) || (CountsPrices(gun) && item.Price() > 0));
}

using Word = MechanismExplanationType;

// The items whose marks differ from the usual ones. Whom an item helps says its record's mask.
struct SpecialMarks {
    std::string_view id;
    EnhanceMarkDirectionRule directions = EnhanceMarkDirectionRule::AllAdjacent;
    bool refusesConnectors = false;
    // Worth nothing to a gun that is never critical.
    bool needsCriticalHits = false;
    // It only makes more of these, and is worth nothing to a gun that does none of them.
    std::initializer_list<Word> addsTo = {};
    // It is what pledges its neighbors.
    bool pledges = false;
    bool leavesOutItsKind = false;
    // It hurries charges, and is worth nothing to what has none.
    bool needsCharge = false;
    // It does so whenever the item above it has charged, and never without one.
    bool answersChargeAbove = false;
    // It makes its neighbors act as if destroyed, and most have nothing to do then.
    bool setsOff = false;
    // It only sharpens spikes.
    bool needsSpikes = false;
};

constexpr SpecialMarks kSpecialMarks[] = {
    {.id = "P_ElectronicScale",
     .directions = EnhanceMarkDirectionRule::LocalVertical,
     .refusesConnectors = true},
    {.id = "P_CrownofGuns", .directions = EnhanceMarkDirectionRule::LocalDown, .refusesConnectors = true},
    {.id = "P_DominionCrown", .directions = EnhanceMarkDirectionRule::LocalDown, .refusesConnectors = true},
    {.id = "P_BlightCrown", .directions = EnhanceMarkDirectionRule::LocalDown, .refusesConnectors = true},
    {.id = "P_ReinforcedBeam", .refusesConnectors = true},
    {.id = "P_FlameCrystal", .needsCriticalHits = true, .addsTo = {Word::Explosion}},
    {.id = "P_SparkleFiber", .needsCriticalHits = true},
    {.id = "P_NeonTail", .needsCriticalHits = true},
    {.id = "P_CrystalKnot", .needsCriticalHits = true},
    {.id = "P_PowderCompressor", .addsTo = {Word::Explosion}},
    {.id = "P_FragGrenade", .addsTo = {Word::Explosion}},
    {.id = "P_BlastFruit", .addsTo = {Word::Explosion}},
    {.id = "P_BlastLeadBag", .addsTo = {Word::Explosion}},
    {.id = "P_TriangleRuler", .addsTo = {Word::Ricochet}},
    {.id = "P_IronRuler", .addsTo = {Word::Ricochet}},
    {.id = "P_ShadowClip", .addsTo = {Word::Shadow}},
    {.id = "P_ShadowRefraction", .addsTo = {Word::Shadow}},
    {.id = "P_ShadowBell", .addsTo = {Word::Shadow}},
    {.id = "P_BouquetVase", .addsTo = {Word::Seed}},
    {.id = "P_GrowthHormone", .addsTo = {Word::Seed, Word::Fruit}},
    {.id = "P_FrozenBloom", .addsTo = {Word::Fruit}},
    {.id = "P_BloodPact", .addsTo = {Word::Rage}},
    {.id = "P_RainforestCycler", .addsTo = {Word::Seed, Word::Fruit}},
    {.id = "P_MortgageContract", .pledges = true},
    {.id = "P_AccelHourglass",
     .directions = EnhanceMarkDirectionRule::LocalVertical,
     .leavesOutItsKind = true,
     .needsCharge = true},
    {.id = "P_Resonator", .needsCharge = true, .answersChargeAbove = true},
    {.id = "P_ChainedDetonator", .setsOff = true},
    {.id = "P_SpearHead", .needsSpikes = true},
};

SpecialMarks SpecialMarksOf(std::string_view id) {
    const auto* row = std::ranges::find(kSpecialMarks, id, &SpecialMarks::id);
    return row == std::end(kSpecialMarks) ? SpecialMarks() : *row;
}

EnhanceMarkDirectionRule ResolveEnhanceMarkDirectionRule(const GridUnit& unit) {
    return SpecialMarksOf(GridUnitManager::GetUnitID(&unit)).directions;
}

constexpr Vector2Int kAllSides[] = {{0, 1}, {0, -1}, {-1, 0}, {1, 0}};

std::span<const Vector2Int> CollectDirectionOffsets(EnhanceMarkDirectionRule rule, int clockwiseTurns) {
    static constexpr Vector2Int kLocalUpAndDown[][2] = {
        {{0, 1}, {0, -1}}, {{1, 0}, {-1, 0}}, {{0, -1}, {0, 1}}, {{-1, 0}, {1, 0}}};
    const std::span<const Vector2Int> vertical = kLocalUpAndDown[clockwiseTurns % 4];
    if (rule == EnhanceMarkDirectionRule::LocalVertical) return vertical;
    if (rule == EnhanceMarkDirectionRule::LocalDown) return vertical.last(1);
    return kAllSides;
}

bool HasMatchingTag(std::span<const EItemTag> sourceTags, std::span<const EItemTag> targetTags) {
    return std::ranges::any_of(targetTags, [&](EItemTag tag) { return IsOfFamily(sourceTags, tag); });
}

bool CanBeCritical(const GridUnit& unit) {
    const auto* tower = unit.TryGet<TowerBase>();
    return tower &&
           (tower->ReadPropertyValue(EUnitProperty::CriHitRate) > 0 ||
            (tower->Services() && tower->Services()->LinkedProjectiles()->TargetHasProvider(
                                      &tower->Object(), LinkedProjectileRuleKind::CriticalOnFrozen)));
}

// Traps that wear out strike or grow then, and a brittle thorn gives away its spikes.
bool ActsWhenDestroyed(const MarkedUnit& unit) {
    const auto says = [&](Word word) {
        return unit.tower && Holds(unit.tower->MechanismExplanationTypes, word);
    };
    return unit.id == "P_GlitchyThorn" || (says(Word::Trap) && says(Word::Fragile));
}

// Those that it has, or will have in a fight from a brittle thorn.
bool HasSpikes(const GridUnit& unit) {
    const auto* item = unit.TryGet<FieldItem>();
    std::int32_t stacks = 0, damage = 0;
    if (!item) return false;
    if (SpikeHostQuery::TryGetState(&item->Object(), stacks, damage) && stacks > 0) return true;
    return std::ranges::any_of(item->links, [](const Ref<ILinkable>& link) {
        const auto* charm = dynamic_cast<const GeneBase*>(link.Get());
        return charm && charm->ContentId() == "P_GlitchyThorn";
    });
}

// A gun that loads before each shot, or a charm that charges.
bool Charges(const GridUnit& unit) {
    const auto* item = unit.TryGet<FieldItem>();
    return ChargeAccelerationRules::CanAffectChargingTower(unit.TryGet<TowerBase>()) ||
           (item && item->Services() &&
            item->Services()->EconomyCharge()->TryGetAcceleratable(&item->Object()));
}

bool SharesRageWith(const TowerBase& gun, const GridUnit& neighbour) {
    const MarkedUnit marked(neighbour);
    TowerMechanismDefinition rules;
    return marked.tower && TowerMechanismDefinition::TryParse(marked.id, marked.tower->MechParams, rules) &&
           rules.towerMechanic && rules.towerMechanic->SharesRageWith(gun.Tags());
}

// What the run's skills and food, and what stands on the board, make every gun do, or every one of its kind.
bool IsMadeToDo(const TowerBase& gun, Word deed) {
    using enum MechanismExplanationType;
    const auto says = [&](Word word) { return Holds(gun.Data()->MechanismExplanationTypes, word); };
    const auto owns = [](const char* skill) {
        return SkillManager::TryGetExisting() && SkillManager::Instance()->FindSkillById(skill);
    };
    // Any bullet may meet a mirror and bounce.
    if (deed == Ricochet)
        return gun.Tooltip()->ReadGameplayTooltip(&gun.Object()).Bounce > 0 ||
               World::Current().FindFirst<ShadePlateCollisionRelay>();
    if (deed == Shadow) return says(Guard) && owns("S_ShadowPet");
    // The seed of an enemy belongs to the gun that killed him.
    if (deed == Seed)
        return owns("S_Beetle") || (says(Guard) && SkillBondRuntimeService::IsActive("B_PatrolSeedPouch"));
    if (deed == Rage)
        return std::ranges::any_of(
            PocketDimensionAdjacency::GetNeighborUnits(&gun.Object()),
            [&](const GridUnit* neighbour) { return neighbour && SharesRageWith(gun, *neighbour); });
    CampFoodType food{};
    return deed == Explosion && (SkillBondRuntimeService::IsActive("B_TwinFireworks") ||
                                 (gun.CampFood()->TryGet(&gun, food) && food == CampFoodType::SpicyCrayfish));
}

// By itself, by a charm that it is linked with, or by what reaches all guns.
bool Does(const GridUnit& unit, Word deed) {
    const auto* gun = unit.TryGet<TowerBase>();
    if (!gun || !gun->Data() || !gun->Services()) return false;
    if (Brings(*gun->Data(), deed)) return true;
    for (const Ref<ILinkable>& link : gun->links) {
        const auto* charm = dynamic_cast<const GeneBase*>(link.Get());
        if (charm && charm->Data() && Brings(*charm->Data(), deed)) return true;
    }
    return IsMadeToDo(*gun, deed);
}

// An item with these marks, beside this one.
bool IsWorthNothingTo(const MarkedUnit& target, const SpecialMarks& marks) {
    return (marks.needsCriticalHits && !CanBeCritical(target.unit)) ||
           (marks.addsTo.size() > 0 &&
            std::ranges::none_of(marks.addsTo, [&](Word deed) { return Does(target.unit, deed); })) ||
           (marks.leavesOutItsKind && marks.id == target.id) ||
           (marks.needsSpikes && !HasSpikes(target.unit)) || (marks.setsOff && !ActsWhenDestroyed(target)) ||
           (marks.needsCharge && !Charges(target.unit));
}

bool IsPledged(const GridUnit& unit) {
    const auto* item = unit.TryGet<FieldItem>();
    return item && item->IsMortgaged();
}

// A dragged unit leaves the contract that it stood beside, and may come to another.
bool WouldBePledged(const GridUnit& unit, std::span<const Vector2Int> footprint) {
    const GridMapManager* board = GridMapManager::TryGetExisting();
    const auto isContract = [&](Vector2Int position) {
        const GridTile* tile = board ? board->GetTileByGridPos(position) : nullptr;
        const GridUnit* neighbour = tile ? tile->gridUnit.Get() : nullptr;
        return neighbour && neighbour != &unit &&
               SpecialMarksOf(GridUnitManager::GetUnitID(neighbour)).pledges;
    };
    return std::ranges::any_of(footprint, [&](Vector2Int cell) {
        return std::ranges::any_of(kAllSides, [&](Vector2Int side) { return isContract(cell + side); });
    });
}

// Marks lie only where a unit could stand.
const GridTile* TryGetEnhanceDisplayTile(Vector2Int position) {
    const GridMapManager* board = GridMapManager::TryGetExisting();
    const GridTile* tile = board ? board->GetTileByGridPos(position) : nullptr;
    return tile && tile->IsUnlocked() && !GridUnit::AffectsEnemyNavigation(tile->gridUnit.Get()) ? tile
                                                                                                 : nullptr;
}

}  // namespace

void MarkController::SetHoveredUnit(GridUnit* unit) {
    hoveredUnit = IsInventoryDisplayUnit(unit) ? nullptr : unit;
    if (!hoveredUnit && !(placeHolder && placeHolder->HasSelectedUnit())) HideAllMarks();
}

void MarkController::ClearHoveredUnit(GridUnit* unit) {
    if (hoveredUnit != unit) return;
    SetHoveredUnit(nullptr);
}

void MarkController::OnUpdate() {
    const bool isDragged = placeHolder && placeHolder->HasSelectedUnit();
    // The pointer may rest on a unit while the fight begins.
    if (hoveredUnit && !hoveredUnit->CanMoveInCurrentPhase()) hoveredUnit = nullptr;
    const GridUnit* unit = isDragged ? placeHolder->SelectedUnit() : hoveredUnit.Get();
    const EnhanceMarkVisualKind kind =
        unit ? ResolveEnhanceMarkVisualKind(*unit) : EnhanceMarkVisualKind::None;
    if (kind == EnhanceMarkVisualKind::None || !TryCollectFootprint(*unit, isDragged)) return HideAllMarks();
    CollectAdjacentPositions(*unit, isDragged);
    RefreshMarksByFootprint(*unit, kind);
}

EnhanceMarkVisualKind MarkController::ResolveEnhanceMarkVisualKind(const GridUnit& unit) {
    const MarkedUnit marked(unit);
    // It is thrown at an obstacle, and never stands beside anybody.
    if (GridUnitPlaceHolder::IsObstacleCleaner(&unit)) return EnhanceMarkVisualKind::None;
    if (marked.gene) return EnhanceMarkVisualKind::Prop;
    return !HasLinkEffects(marked) || ResolveTowerAffectedTags(unit).empty() ? EnhanceMarkVisualKind::None
                                                                             : EnhanceMarkVisualKind::Synergy;
}

std::span<const EItemTag> MarkController::ResolveTowerAffectedTags(const GridUnit& unit) {
    if (const auto* tower = unit.TryGet<TowerBase>()) return tower->Tags_BeAffected;
    const MarkedUnit marked(unit);
    if (!marked.tower) return {};
    const auto [entry, isNew] = cachedTowerAffectedTags.try_emplace(marked.id);
    const TowerDataSO& record = *marked.tower;
    const bool hasMechanism =
        !record.TagParams.empty() || !record.MechDescription.empty() || !record.MechDescription2.empty();
    if (isNew && hasMechanism) {
        TowerTagConfiguration configuration;
        TowerTagConfiguration::TryParse(marked.id, record.TagParams, configuration);
        StatusRuntimeService::TryGetTowerTagEffectRequirements(configuration, entry->second);
    }
    return entry->second;
}

bool MarkController::TryCollectFootprint(const GridUnit& unit, bool isDragged) {
    footprintBuffer.clear();
    if (isDragged) return placeHolder->TryGetCurrentPreviewFootprintGridPositions(footprintBuffer);
    GridUnitManager::GetMapGridPosList(&unit, footprintBuffer);
    return !footprintBuffer.empty() && std::ranges::all_of(footprintBuffer, TryGetEnhanceDisplayTile);
}

int MarkController::TurnsOf(const GridUnit& unit, bool isDragged) const {
    int turns = unit.GetRotationTimes();
    if (isDragged) placeHolder->TryGetCurrentPreviewRotationTimes(turns);
    return turns;
}

bool MarkController::HasChargeAbove(const GridUnit& unit, bool isDragged) const {
    const auto sides =
        CollectDirectionOffsets(EnhanceMarkDirectionRule::LocalVertical, TurnsOf(unit, isDragged));
    const GridTile* tile = TryGetEnhanceDisplayTile(footprintBuffer.front() + sides.front());
    const GridUnit* above = tile ? tile->gridUnit.Get() : nullptr;
    return above && above != &unit && Charges(*above);
}

void MarkController::CollectAdjacentPositions(const GridUnit& unit, bool isDragged) {
    const std::span<const Vector2Int> offsets =
        CollectDirectionOffsets(ResolveEnhanceMarkDirectionRule(unit), TurnsOf(unit, isDragged));
    adjacentPositions.clear();
    for (const Vector2Int cell : footprintBuffer)
        for (const Vector2Int offset : offsets)
            if (const Vector2Int at = cell + offset;
                !Holds(footprintBuffer, at) && !Holds(adjacentPositions, at))
                adjacentPositions.push_back(at);
}

bool MarkController::CheckEnhanceMarkActive(const GridUnit& sourceUnit, const GridUnit& targetUnit,
                                            EnhanceMarkVisualKind kind) {
    const MarkedUnit source(sourceUnit), target(targetUnit);
    const SpecialMarks marks = SpecialMarksOf(source.id);
    const bool isDragged = placeHolder && placeHolder->SelectedUnit() == &sourceUnit;
    if ((isDragged ? WouldBePledged(sourceUnit, footprintBuffer) : IsPledged(sourceUnit)) ||
        (IsPledged(targetUnit) && !marks.pledges))
        return false;
    const auto countsFamily = [&](const MarkedUnit& tower, const MarkedUnit& item) {
        return TrapAdjacencyUtility::CountsMechanicalItems(tower.id)
                   ? IsMechanicalItem(item)
                   : HasMatchingTag(item.ResolveLinkTags(), ResolveTowerAffectedTags(tower.unit));
    };
    if (source.gene && (CountsWeightOrPrice(target, source) || countsFamily(target, source))) return true;
    if (!target.Record() || !LinkEffectTargetRules::CanApply(source.Record(), target.Record()) ||
        (source.gene && LinkEffectReach::IsCutOffFromGenes(&targetUnit.Object())) ||
        (source.IsConnectorLikeUnit() && SpecialMarksOf(target.id).refusesConnectors) ||
        IsWorthNothingTo(target, marks) ||
        (marks.answersChargeAbove && !HasChargeAbove(sourceUnit, isDragged)))
        return false;
    return kind == EnhanceMarkVisualKind::Prop || countsFamily(source, target);
}

int MarkController::GetEnhanceActivePositionPriority(Vector2Int candidate,
                                                     std::span<const Vector2Int> unitPositions) {
    if (unitPositions.empty()) return 0;
    const auto [leftmost, rightmost] = std::ranges::minmax(unitPositions, {}, &Vector2Int::x);
    const auto [lowest, highest] = std::ranges::minmax(unitPositions, {}, &Vector2Int::y);
    const int x = candidate.x - leftmost.x, y = candidate.y - lowest.y;
    const int right = rightmost.x - leftmost.x, top = highest.y - lowest.y, height = top + 1;
    if (x == 0) return top - y;
    if (y == 0) return x + height;
    if (x == right) return right + height + y;
    if (y == top) return right + height + top + (right - x);
    return x * height + (top - y) + 4 * (top + right) + 8;
}

// Of the cells on which a neighbour touches the footprint only one is lit.
bool MarkController::IsLitPosition(Vector2Int position, const GridUnit& target) {
    GridUnitManager::GetMapGridPosList(&target, targetPositions);
    std::optional<Vector2Int> best;
    for (const Vector2Int candidate : adjacentPositions) {
        const GridTile* tile = TryGetEnhanceDisplayTile(candidate);
        if (!tile || tile->gridUnit != &target) continue;
        if (!best || GetEnhanceActivePositionPriority(candidate, targetPositions) <
                         GetEnhanceActivePositionPriority(*best, targetPositions))
            best = candidate;
    }
    return best == position;
}

void MarkController::RefreshMarksByFootprint(const GridUnit& source, EnhanceMarkVisualKind kind) {
    visiblePositions.clear();
    const bool showsDull = HasLinkEffects(MarkedUnit(source));
    // Two guns have room before a wide crown, and it helps the first.
    const bool helpsOne = ResolveEnhanceMarkDirectionRule(source) == EnhanceMarkDirectionRule::LocalDown;
    const GridUnit* helped = nullptr;
    for (const Vector2Int position : adjacentPositions) {
        const GridTile* tile = TryGetEnhanceDisplayTile(position);
        if (!tile) continue;
        const GridUnit* target = tile->gridUnit.Get();
        const bool isLit = target && target != &source && !(helpsOne && helped) &&
                           CheckEnhanceMarkActive(source, *target, kind) && IsLitPosition(position, *target);
        if (isLit) helped = target;
        SpriteRenderer* mark = (isLit || showsDull) && SpriteFor(kind, isLit)
                                   ? GetOrCreateEnhanceMarkRenderer(position)
                                   : nullptr;
        if (!mark) continue;
        ApplyEnhanceMarkRenderer(*mark, *tile, kind, isLit);
        visiblePositions.push_back(position);
    }
    HideUnusedMarks();
}

Sprite* MarkController::SpriteFor(EnhanceMarkVisualKind kind, bool isLit) const {
    if (kind == EnhanceMarkVisualKind::Synergy)
        return (isLit ? synergyEnhanceSprite : synergyEnhanceEmptySprite).Get();
    return (isLit ? propEnhanceSprite : propEnhanceEmptySprite).Get();
}

SpriteRenderer* MarkController::GetOrCreateEnhanceMarkRenderer(Vector2Int position) {
    Ref<SpriteRenderer>& mark = enhanceMarks[position];
    if (mark || !enhanceMarkTemplate || !enhanceMarkTemplate->TryGet<SpriteRenderer>()) return mark.Get();
    SceneObject& object = Instantiate(*enhanceMarkTemplate, Object());
    object.SetName(Format("EnhanceMark_{0}_{1}", position.x, position.y));
    mark = object.Get<SpriteRenderer>();
    return mark.Get();
}

void MarkController::ApplyEnhanceMarkRenderer(SpriteRenderer& mark, const GridTile& tile,
                                              EnhanceMarkVisualKind kind, bool isLit) {
    const Color tint = isLit ? activeEnhanceMarkColor : inactiveEnhanceMarkColor;
    const Color glow = kind == EnhanceMarkVisualKind::Synergy ? activeSynergyGlowColor : activePropGlowColor;
    mark.SetSprite(SpriteFor(kind, isLit));
    mark.SetColor(tint);
    mark.ReadProperties(enhanceMarkPropertyBlock);
    enhanceMarkPropertyBlock.SetColor(ColorPropertyId, tint);
    enhanceMarkPropertyBlock.SetFloat(GlowGlobalPropertyId, 1);
    enhanceMarkPropertyBlock.SetFloat(GlowPropertyId, isLit ? activeEnhanceMarkGlow : 0);
    enhanceMarkPropertyBlock.SetColor(GlowColorPropertyId, isLit ? glow : Color::White());
    mark.ApplyProperties(enhanceMarkPropertyBlock);
    mark.SetEnabled(true);
    mark.SetSortingLayerName(enhanceMarkSortingLayerName);
    mark.SetSortingOrder(enhanceMarkSortingOrder);
    mark.Transform().SetPosition(tile.Transform().Position() + Vector3(0, 0, enhanceMarkZOffset));
}

void MarkController::HideAllMarks() {
    if (visiblePositions.empty()) return;
    visiblePositions.clear();
    HideUnusedMarks();
}

void MarkController::HideUnusedMarks() {
    for (const auto& [position, mark] : enhanceMarks)
        if (mark && !Holds(visiblePositions, position)) mark->SetEnabled(false);
}

}  // namespace game
