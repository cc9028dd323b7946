#include "testing/board_numbers.h"

#include "combat/session/combat_host_services.h"
#include "combat/statuses/damage_negation_service.h"
#include "combat/statuses/gameplay_tooltip_service.h"
#include "combat/statuses/spike_target_registry.h"
#include "combat/unit_state/state/unit_state.h"
#include "economy/virtual_coin_manager.h"
#include "engine/base/format.h"
#include "engine/registry/values.h"
#include "engine/render/sprite_renderer.h"
#include "field/bullets/bullet_runtime_spawn_capture.h"
#include "field/bullets/projectile_hit_rule.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit.h"
#include "field/grid/grid_unit_enhance_mark_controller.h"
#include "field/physics2d/light_collider.h"
#include "mechanics/genes/dynamic_gene_runtime_service.h"
#include "mechanics/genes/mana_gene_runtime_service.h"
#include "mechanics/genes/mana_runtime_service.h"
#include "mechanics/links/gameplay_coating_service.h"
#include "mechanics/links/link_manager.h"
#include "mechanics/links/linked_combat_session.h"
#include "mechanics/links/linked_projectile_registry.h"
#include "mechanics/towers/guard_phantom_service.h"
#include "mechanics/weight/weight_manager.h"
#include "run/waves/spawn_manager.h"
#include "testing/play_grid.h"
#include "ui/tooltips/tooltip_buff_badges.h"

#include <set>

namespace game {
namespace {

std::vector<FieldItem*> UnitsOnBoard() {
    std::vector<FieldItem*> units;
    const auto add = [&](const auto& list) {
        for (const auto& unit : list)
            if (unit && !unit->IsDead() && unit->gridUnit && !CellsHeldBy(*unit->gridUnit).empty())
                units.push_back(unit.Get());
    };
    add(SpawnManager::Instance()->TowerList());
    add(SpawnManager::Instance()->GeneList());
    return units;
}

std::string NameOf(const FieldItem& unit) {
    const std::vector<Vector2Int> cells =
        unit.gridUnit ? CellsHeldBy(*unit.gridUnit) : std::vector<Vector2Int>();
    return cells.empty() ? unit.ContentId() : Format("{0},{1} {2}", cells[0].x, cells[0].y, unit.ContentId());
}

// In an order that doesn't depend on how the parts came.
class Parts {
public:
    void Add(std::string part) { parts_.insert(std::move(part)); }
    std::string Text() const {
        std::string text;
        for (const std::string& part : parts_) text += (text.empty() ? "" : " | ") + part;
        return text;
    }

private:
    std::multiset<std::string> parts_;
};

std::string DescribeShotRule(const LinkedProjectileContribution& rule) {
    const auto* source = rule.SourceObject ? rule.SourceObject->TryGet<FieldItem>() : nullptr;
    // What equal charms give adds up, and any of them may stand for all: so the kind, not the cell.
    return Format("rule {0} of {1}: {2:0.###} {3:0.###} {4}", static_cast<int>(rule.Kind),
                  source ? source->ContentId() : "none", rule.Magnitude, rule.Duration, rule.Value) +
           Format(" {0} {1} {2} {3:0.###}", rule.AuxiliaryValue, rule.Requirement, rule.Count,
                  rule.TickInterval) +
           Format(" {0:0.###} {1:0.###} {2:0.###}", rule.AuxiliaryMagnitude, rule.TertiaryMagnitude,
                  rule.AreaBonusPercent);
}

// What the next shot would do, whoever adds to it: genes, crowns, charged orbs, skills ….
void ReadNextShot(TowerBase& tower, UnitNumbers& numbers) {
    if (!tower.attackSolver || tower.IsBasement()) return;
    BulletRuntimeSpawnCapture shot;
    BulletRuntimeSpawnCaptureBuilder::Ask(tower, shot);
    Parts parts;
    for (const ProjectileHitRuleSpec& rule : shot.HitRules)
        parts.Add(Format("rule {0}: {1:0.###} {2:0.###} {3:0.###} {4}", static_cast<int>(rule.Type),
                         rule.Radius, rule.Chance, rule.Percent, rule.Damage) +
                  Format(" {0} {1} {2:0.###}", rule.Stacks, rule.Count, rule.Duration));
    for (const GameplayEffectSpec& effect : shot.HitEffectSpecs.Specs())
        parts.Add(Format("effect {0}: {1} {2:0.###} {3:0.###}", effect.effectRuntimeId.value,
                         effect.stackDelta, effect.duration, effect.magnitude));
    numbers["next shot"] = parts.Text();
}

void ReadShots(const FieldItem& unit, UnitNumbers& numbers) {
    SceneObject* object = &unit.Object();
    Parts rules;
    for (const LinkedProjectileContribution& rule : unit.Services()->LinkedProjectiles()->ProvidersOf(object))
        rules.Add(DescribeShotRule(rule));
    numbers["shot rules"] = rules.Text();
    const GameplayTooltipSnapshot shot = unit.Tooltip()->ReadGameplayTooltip(object);
    numbers["poison"] = Format("{0}", shot.Poison);
    numbers["wound"] = Format("{0}", shot.Wound);
    numbers["life steal"] = Format("{0}", shot.Lifesteal);
    numbers["bounce"] = Format("{0}", shot.Bounce);
    numbers["extra bullets"] = Format("{0}", shot.ExtraBullet);
    numbers["targets"] = Format("{0}", shot.TargetCount);
    numbers["impulse"] = Format("{0:0.###}", shot.Impulse);
}

// The badges beside its card: what the player reads of all this.
void ReadBadges(FieldItem& unit, UnitNumbers& numbers) {
    TooltipBuffBadges badges;
    if (auto* tower = unit.Object().TryGet<TowerBase>())
        TooltipBuffBadgeUtility::BuildForTower(tower, nullptr, badges);
    else
        TooltipBuffBadgeUtility::BuildForGene(unit.Object().TryGet<GeneBase>(), nullptr, badges);
    Parts parts;
    for (const TooltipBuffBadgeData& badge : badges) parts.Add(Format("{0} {1}", badge.Key, badge.Value));
    numbers["badges"] = parts.Text();
}

void ReadLinks(FieldItem& unit, UnitNumbers& numbers) {
    Parts links, tags;
    for (const Ref<ILinkable>& link : unit.links)
        if (const auto* other = dynamic_cast<const FieldItem*>(link.Get())) links.Add(NameOf(*other));
    for (const EItemTag tag : unit.Tags()) tags.Add(std::string(EnumName(tag)));
    if (unit.gridUnit)
        for (const Vector2Int cell : CellsHeldBy(*unit.gridUnit))
            numbers["cells"] += Format("{0},{1} ", cell.x, cell.y);
    numbers["links"] = links.Text();
    numbers["tags"] = tags.Text();
    numbers["pledged"] = unit.IsMortgaged() ? "yes" : "no";
    if (auto* tower = unit.Object().TryGet<TowerBase>())
        for (const int effect : {0, 1})
            numbers[Format("tag effect {0}", effect)] =
                Format("{0}", LinkManager::GetTagEffectState(tower, effect));
}

// How far the unit is toward what its genes give for time, kills and mana.
void ReadProgress(const FieldItem& unit, UnitNumbers& numbers) {
    const CombatHostServices& services = *unit.Services();
    const LinkedCombatRegistry& linked = services.LinkedCombat()->Registry;
    Parts counters, phantoms;
    if (const auto target = linked.FindTarget(&unit.Object()))
        for (const LinkedCombatContribution& one : target->Contributions) {
            const auto source = linked.FindLiveSource(one.sourceId);
            const auto* gene = source ? source->OwnerObject->TryGet<FieldItem>() : nullptr;
            counters.Add(Format("{0}: {1:0.##} s, {2} kills", gene ? NameOf(*gene) : "none", one.elapsed,
                                one.counter));
        }
    GuardPhantomRegistry::Spawners spawners;
    services.GuardPhantoms()->AppendServices(unit.Object().TryGet<TowerBase>(), spawners);
    for (const auto& spawner : spawners)
        phantoms.Add(Format("every {0:0.##} s for {1:0.##} s", spawner->SpawnInterval(),
                            spawner->CurrentPhantomDuration()));
    numbers["counters"] = counters.Text();
    numbers["phantoms"] = phantoms.Text();
}

void ReadGathered(const FieldItem& unit, UnitNumbers& numbers) {
    const SceneObject* object = &unit.Object();
    const CombatHostServices& services = *unit.Services();
    const ManaGeneRuntimeService& mana = *services.ManaRuntime()->ManaGenes();
    numbers["gathered stacks"] =
        Format("{0}", services.DynamicGenes()->GetLargestRuntimeStacks(object->InstanceId()));
    numbers["gathered attack"] =
        Format("{0:0.###} {1:0.###}", mana.TryGetManaWateringCanPendingAttack(object).value_or(0),
               mana.TryGetManaNestRoundAttack(object).value_or(0));
    numbers["coins"] = Format("{0}", VirtualCoinManager::GetVirtualCoinByOwner(object->InstanceId()));
}

}  // namespace

UnitNumbers ReadNumbers(FieldItem& unit) {
    UnitNumbers numbers;
    SceneObject* object = &unit.Object();
    for (const EUnitProperty property : kEvery<EUnitProperty>)
        if (property != EUnitProperty::Hp && unit.UnitState()->Definition().SupportsProperty(property))
            numbers[std::string(EnumName(property))] = Format("{0:0.###}", unit.ReadPropertyValue(property));
    numbers["health"] = Format("{0} of {1}", unit.Hp(), unit.MaxHp());
    numbers["armor"] = Format("{0}", unit.Armor());
    numbers["mana"] = Format("{0}", unit.UnitState()->ReadMana());
    numbers["weight"] = Format("{0:0.###}", WeightManager::GetWeight(object));
    numbers["price"] = Format("{0:0.###}", unit.Reward());
    numbers["healing"] = Format("{0}", unit.HealMultiplier());
    numbers["negation"] = Format("{0:0.###}", DamageNegationRules::GetDamageNegateChance(object));
    numbers["coating"] = unit.Coatings()->GetExistingCoatingID(object);
    // Where it can be hit.
    numbers["colliders"] =
        Format("{0}", std::ranges::count_if(object->GetAllBelow<LightCollider2D>(),
                                            [](const auto* collider) { return collider->IsEnabled(); }));
    if (std::int32_t stacks = 0, damage = 0; SpikeHostQuery::TryGetState(object, stacks, damage))
        numbers["spikes"] = Format("{0} of {1}", stacks, damage);
    ReadLinks(unit, numbers);
    ReadShots(unit, numbers);
    if (auto* tower = unit.Object().TryGet<TowerBase>()) ReadNextShot(*tower, numbers);
    ReadGathered(unit, numbers);
    ReadProgress(unit, numbers);
    ReadBadges(unit, numbers);
    return numbers;
}

BoardNumbers ReadBoardNumbers() {
    BoardNumbers board;
    for (FieldItem* unit : UnitsOnBoard()) board[NameOf(*unit)] = ReadNumbers(*unit);
    return board;
}

std::map<std::string, int> CountStars() {
    std::map<std::string, int> stars;
    World& world = Board().World();
    auto* marks = world.FindFirst<GridUnitEnhanceMarkController>();
    if (!marks) return stars;
    for (FieldItem* unit : UnitsOnBoard()) {
        marks->SetHoveredUnit(unit->gridUnit.Get());
        marks->OnUpdate();
        for (const SpriteRenderer* mark : world.FindAll<SpriteRenderer>())
            stars[NameOf(*unit)] += mark->IsActiveAndEnabled() && mark->Sprite() &&
                                    (mark->Sprite() == marks->propEnhanceSprite.Get() ||
                                     mark->Sprite() == marks->synergyEnhanceSprite.Get());
        marks->ClearHoveredUnit(unit->gridUnit.Get());
    }
    return stars;
}

std::string DescribeDifferences(const BoardNumbers& before, const BoardNumbers& after) {
    std::string text;
    const auto valueOf = [](const UnitNumbers& numbers, const std::string& name) {
        const auto found = numbers.find(name);
        return found == numbers.end() ? "" : found->second;
    };
    for (const auto& [unit, numbers] : before) {
        const auto same = after.find(unit);
        if (same == after.end()) {
            text += unit + " is gone\n";
            continue;
        }
        std::set<std::string> names;
        for (const auto* side : {&numbers, &same->second})
            for (const auto& [name, value] : *side) names.insert(name);
        for (const std::string& name : names)
            if (valueOf(numbers, name) != valueOf(same->second, name))
                text += Format("{0}: {1} was '{2}', is '{3}'\n", unit, name, valueOf(numbers, name),
                               valueOf(same->second, name));
    }
    for (const auto& [unit, numbers] : after)
        if (!before.contains(unit)) text += unit + " is new\n";
    return text;
}

}  // namespace game
