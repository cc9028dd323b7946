#pragma once

#include "core/prelude.h"
#include "engine/base/vector.h"
#include "engine/scene/component.h"

#include <string>
#include <vector>

namespace engine {
class Sprite;
class SpriteRenderer;
}  // namespace engine

namespace game {

class FieldItem;
class GameplayAbilitySystemWorld;

struct StatusMarkEntry {
    // Asset ids; any one of them brings the mark.
    std::vector<std::string> effects;
    Ref<Sprite> sprite;
};

// Shows a row of small badges at each unit, for the statuses that have no look of their own. A badge grows
// with its stacks. The rows are laid out anew in each frame from what the units carry, so none can be left
// behind on a unit.
class StatusMarks : public Component {
public:
    // In the order of the row; at most 32.
    std::vector<StatusMarkEntry> marks;
    // On the items that take double damage in this round, and on those that attack less.
    Ref<Sprite> fragileSprite, weakenedSprite;
    std::string sortingLayer;
    // In tiles.
    float spacing = 0.26f;
    // From an enemy's middle, for a body of the common size.
    Vector2 enemyOffset{0, -0.5f};
    // From the middle of the lower edge of a tower or gene.
    Vector2 itemOffset{0, 0.2f};
    float itemScale = 1.3f;

    // The badges that are shown now.
    std::vector<const SpriteRenderer*> Shown() const;

    void OnLateUpdate() override;

private:
    void ResolveEffects(const GameplayAbilitySystemWorld& world);
    template <class Unit, class Place>
    void ShowRows(const std::vector<Ref<Unit>>& units, GameplayAbilitySystemWorld& world, float scale,
                  Place place);
    template <class Item>
    void ShowInCorner(const std::vector<Ref<Item>>& items, const Ref<Sprite>& sprite);
    void ShowBadge(const Ref<Sprite>& sprite, Vector2 position, float scale);

    // By effect id; −1 for an effect without a mark.
    std::vector<std::int32_t> markByEffect_;
    std::vector<Ref<SpriteRenderer>> badges_;
    std::size_t shownCount_ = 0;
};

}  // namespace game
