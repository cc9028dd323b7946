#include "presentation/effects/status_marks.h"

#include "combat/ability_system/component/ability_system_component.h"
#include "combat/ability_system/definitions/catalog_set.h"
#include "combat/ability_system/world/gameplay_ability_system_world.h"
#include "combat/statuses/status_runtime_service.h"
#include "combat/statuses/status_session.h"
#include "engine/base/prefetch.h"
#include "engine/base/scratch_list.h"
#include "engine/registry/register.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/world.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_cells_group.h"
#include "field/grid/grid_unit.h"
#include "field/physics2d/light_body.h"
#include "presentation/camera/camera_controller.h"
#include "run/modes/difficulty_manager.h"
#include "run/waves/spawn_manager.h"

#include <array>
#include <bit>

namespace game {

REGISTER_TYPE(StatusMarkEntry)
    .Field("effects", &StatusMarkEntry::effects)
    .Field("sprite", &StatusMarkEntry::sprite);
REGISTER_TYPE(StatusMarks)
    .Field("marks", &StatusMarks::marks)
    .Field("fragileSprite", &StatusMarks::fragileSprite)
    .Field("weakenedSprite", &StatusMarks::weakenedSprite)
    .Field("sortingLayer", &StatusMarks::sortingLayer)
    .Field("spacing", &StatusMarks::spacing)
    .Field("enemyOffset", &StatusMarks::enemyOffset)
    .Field("itemOffset", &StatusMarks::itemOffset)
    .Field("itemScale", &StatusMarks::itemScale);

namespace {

constexpr std::size_t kMostMarks = 32;
constexpr float kGrowthPerDoubling = 0.08f;
constexpr unsigned kMostDoublings = 5;

float ScaleForStacks(std::int32_t stacks) {
    const auto doublings = static_cast<unsigned>(std::bit_width(static_cast<unsigned>(stacks) / 2));
    return 1 + kGrowthPerDoubling * static_cast<float>(std::min(doublings, kMostDoublings));
}

// The dragon is a tower, so a field that has any unit has one of these.
GameplayAbilitySystemWorld* TryGetCombatWorld(SpawnManager& units) {
    for (const Ref<TowerBase>& tower : units.TowerList())
        if (const StatusRuntimeService* statuses = tower ? tower->StatusRuntime() : nullptr)
            return statuses->IsActive() ? &statuses->Session().world : nullptr;
    return nullptr;
}

// How many cells of the upmost or the lowest row of an item's footprint aren't its own, on either side.
// Somebody else may stand there.
struct FreeCells {
    float left = 0, right = 0;
};
FreeCells BesideRow(const FieldItem& item, bool isUpmost) {
    const GridCellsGroup* cells = item.gridUnit ? item.gridUnit->CellsGroup() : nullptr;
    if (!cells || !cells->HasCells()) return {};
    const int row = isUpmost ? cells->Height() - 1 : 0;
    int first = cells->Width(), last = -1;
    for (const Vector2Int cell : cells->GetAllValidGridPos())
        if (cell.y == row) first = std::min(first, cell.x), last = std::max(last, cell.x);
    if (last < 0) return {};
    return {static_cast<float>(first), static_cast<float>(cells->Width() - 1 - last)};
}

}  // namespace

std::vector<const SpriteRenderer*> StatusMarks::Shown() const {
    std::vector<const SpriteRenderer*> shown;
    for (const Ref<SpriteRenderer>& badge : badges_)
        if (badge->IsEnabled()) shown.push_back(badge.Get());
    return shown;
}

// Every session numbers its effects alike, so once is enough.
void StatusMarks::ResolveEffects(const GameplayAbilitySystemWorld& world) {
    const GameplayEffectCatalog& effects = world.Catalogs().effects;
    markByEffect_.assign(static_cast<std::size_t>(effects.Count()) + 1, -1);
    for (std::size_t mark = 0; mark < std::min(marks.size(), kMostMarks); ++mark)
        for (const std::string& effect : marks[mark].effects)
            markByEffect_[static_cast<std::size_t>(effects.Resolve(effect).value)] =
                static_cast<std::int32_t>(mark);
}

template <class Unit, class Place>
void StatusMarks::ShowRows(const std::vector<Ref<Unit>>& units, GameplayAbilitySystemWorld& world,
                           float scale, Place place) {
    // Short loops first, in which the processor fetches for many units at once.
    const ScratchList<std::pair<const Unit*, const AbilitySystemComponent*>> carriers;
    for (const Ref<Unit>& unit : units) {
        const AbilitySystemComponent* system = unit ? unit->TryGetCombatAbilitySystem(world) : nullptr;
        if (system && system->ActiveEffectCount() > 0) carriers->emplace_back(unit.Get(), system);
    }
    for (const auto& [unit, system] : carriers)
        system->Effects().ForEach([](const ActiveGameplayEffect& effect) { PrefetchWhole(&effect); });
    for (const auto& [unit, system] : carriers) {
        std::uint32_t carried = 0;
        std::array<std::int32_t, kMostMarks> stacks;
        system->Effects().ForEach([&](const ActiveGameplayEffect& effect) {
            const std::int32_t mark = markByEffect_[static_cast<std::size_t>(effect.effectRuntimeId.value)];
            if (mark < 0 || effect.isInhibited) return;
            carried |= 1u << mark;
            stacks[static_cast<std::size_t>(mark)] = effect.stackCount;
        });
        if (carried == 0 || !unit->Object().IsActive()) continue;

        const float step = spacing * scale;
        Vector2 position =
            place(*unit) - Vector2(step * static_cast<float>(std::popcount(carried) - 1) / 2, 0);
        for (; carried != 0; carried &= carried - 1, position.x += step) {
            const auto mark = static_cast<std::size_t>(std::countr_zero(carried));
            ShowBadge(marks[mark].sprite, position, scale * ScaleForStacks(stacks[mark]));
        }
    }
}

void StatusMarks::ShowBadge(const Ref<Sprite>& sprite, Vector2 position, float scale) {
    if (shownCount_ == badges_.size()) {
        auto& added = World().Create("Badge", &Object()).Add<SpriteRenderer>();
        added.SetSortingLayerName(sortingLayer);
        badges_.emplace_back(&added);
    }
    SpriteRenderer& badge = *badges_[shownCount_++];
    if (badge.Sprite() != sprite.Get()) badge.SetSprite(sprite);
    if (!badge.IsEnabled()) badge.SetEnabled(true);
    engine::Transform& transform = badge.Transform();
    transform.SetLocalPosition({position.x, position.y, 0});
    if (transform.LocalScale().x != scale) transform.SetLocalScale({scale, scale, 1});
}

// In the upper corner, as the row below tells what enemies have done. No difficulty has both of these rules.
template <class Item>
void StatusMarks::ShowInCorner(const std::vector<Ref<Item>>& items, const Ref<Sprite>& sprite) {
    for (const Ref<Item>& item : items) {
        if (!item || !item->Object().IsActive() || !item->sr) continue;
        const Vector2 corner = item->sr->Bounds().Max().XY() - Vector2(BesideRow(*item, true).right, 0);
        ShowBadge(sprite, corner - Vector2(spacing, spacing) * itemScale / 2, itemScale);
    }
}

void StatusMarks::OnLateUpdate() {
    const std::size_t shownBefore = std::exchange(shownCount_, 0);
    SpawnManager* units = SpawnManager::TryGetExisting();
    if (GameplayAbilitySystemWorld* world = units ? TryGetCombatWorld(*units) : nullptr) {
        if (markByEffect_.empty()) ResolveEffects(*world);
        const auto onItem = [&](const FieldItem& item) {
            const Vector3 middle = item.Transform().Position();
            const FreeCells beside = BesideRow(item, false);
            return Vector2(middle.x + (beside.left - beside.right) / 2,
                           item.sr ? item.sr->Bounds().Min().y : middle.y) +
                   itemOffset;
        };
        if (const auto* difficulty = DifficultyManager::TryGetExisting()) {
            ShowInCorner(difficulty->FragileItems(), fragileSprite);
            ShowInCorner(difficulty->WeakenedTowers(), weakenedSprite);
        }
        ShowRows(units->TowerList(), *world, itemScale, onItem);
        ShowRows(units->GeneList(), *world, itemScale, onItem);
        ShowRows(units->EnemyList(), *world, CameraController::MarkScale(), [&](const EnemyBase& enemy) {
            const float size = enemy.BodyRoot() ? enemy.BodyRoot()->LocalScale().y : 1;
            return LightBody2D::SeenPosition(enemy.Object()).XY() + enemyOffset * size;
        });
    }
    for (std::size_t i = shownCount_; i < shownBefore; ++i) badges_[i]->SetEnabled(false);
}

}  // namespace game
