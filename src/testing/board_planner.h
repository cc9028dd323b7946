#pragma once

#include "core/vocabulary/item_tag.h"
#include "engine/base/random.h"
#include "engine/base/ref.h"
#include "engine/base/vector.h"

#include <optional>
#include <span>
#include <string>
#include <vector>

namespace game {

class GridUnit;
class TowerDataSO;

// What a machine player could do next in the shop. It judges by what a player sees at a glance: rank, price,
// tags, shape and neighbours. It knows nothing of the single mechanisms.
class BoardPlanner {
public:
    // How carefully the board is thought through.
    struct Habits {
        bool turns = false, heedsLinks = false;
        // It sees which genes suit a gun, and which only protect or connect.
        bool matchesGenes = false;
        // It would rather sell or combine a battered unit than a whole one.
        bool heedsWounds = false;
        // The share of all recipes that it knows, and what decides which they are.
        float recipesKnown = 0;
        std::uint64_t schooling = 0;
        // How many units it would sell to make room for one.
        int mostReplaced = 0;
        // Each judgement is off by up to this share.
        float error = 0;
        // The family that it has set its heart on.
        EItemTag favourite = EItemTag::None;
    };

    struct Move {
        Ref<GridUnit> unit;
        std::string id;
        // Where its middle goes, and the clockwise quarter turns on the way.
        Vector2 spot;
        int turns = 0;
        // These are sold first.
        std::vector<Ref<GridUnit>> replaced;
        // In damage a second, as docs/balance.md counts it.
        float gain = 0;
    };

    // What a tower should deal in a second for its price and rank; none for walls and traps.
    static std::optional<float> WorthOfGun(const TowerDataSO& tower);

    // Takes a picture of the board: make a new planner after each move.
    BoardPlanner(const Habits& habits, Random& random);

    // The best that can be done with an offer or a stored unit; none when it has no use.
    std::optional<Move> BestMoveFor(GridUnit& unit) const;
    // The best combination of two units that stand on the board.
    std::optional<Move> BestMerge() const;

private:
    using Cells = std::vector<Vector2Int>;
    // By their places in `pieces_`.
    using Pieces = std::vector<int>;

    struct Kind {
        // A gun's own, and the share that a gene adds to each gun beside it.
        float worth = 0, boost = 0;
        bool isGun = false;
        int tiles = 1;
        std::span<const EItemTag> tags;
    };
    struct Piece {
        Ref<GridUnit> unit;
        std::string id;
        Kind kind;
        Cells cells;
    };
    struct Spot {
        Cells cells;
        Vector2 middle;
        int turns = 0;
        Pieces covered;
    };

    Kind Judge(const std::string& id) const;
    float BoostOn(const Kind& gun, const Kind& gene) const;
    bool KnowsRecipeOf(std::string_view result) const;
    // Empty when it knows of none.
    std::string ResultOf(const std::string& first, const std::string& second) const;

    // Every place where the unit lies on the board and covers nothing but the player's own units.
    std::vector<Spot> SpotsFor(const GridUnit& unit) const;
    // What the board gains by such a unit on these cells, if the `absent` ones were gone.
    float Contribution(const Kind& kind, const Cells& cells, const Pieces& absent) const;
    float ContributionOf(int piece) const;
    float PlaceFactor(const Cells& cells) const;
    std::optional<float> GainOfCombining(const std::string& id, int partner) const;
    std::optional<Move> BestTargetOfConsumable(GridUnit& unit, const std::string& id) const;
    float Misjudge(float gain) const;

    Habits habits_;
    Random& random_;
    std::vector<Piece> pieces_;
    // For each tile the piece on it, kFree or kBlocked.
    std::vector<int> tiles_;
    Vector2 dragon_;
    // What a free tile is worth; it rises as the board fills.
    float tileWorth_ = 0;
};

}  // namespace game
