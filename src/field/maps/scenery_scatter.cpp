#include "core/prelude.h"
#include "engine/base/exact_math.h"
#include "engine/base/random.h"
#include "engine/content/assets.h"
#include "engine/content/instantiate.h"
#include "engine/registry/register.h"
#include "engine/render/occluder.h"
#include "engine/render/sprite_renderer.h"

namespace game {
namespace {

// Strews trees, rocks and flowers over a belt round the board, the same way in every run. They are only
// pictures: nothing collides with them.
class SceneryScatter : public Component {
public:
    // One is drawn for each place. Name a picture several times to see more of it.
    std::vector<Ref<Sprite>> sprites;
    // Optional: what each piece is made from, when it is more than a picture. It must have a sprite renderer.
    Ref<SceneObject> pieceTemplate;
    // Half sizes of the clearing that stays free, a rounded rectangle, and of the whole area.
    Vector2 clearing{7, 5}, area{20, 12};
    // World units between two places, and the share of the places that gets a piece.
    Vector2 spacing{1.4f, 1.1f};
    float density = 1;
    // The smallest and the largest.
    Vector2 scale{1, 1};
    // Of the farthest row; nearer ones are drawn over it.
    std::int32_t sortingOrder = -500;
    // Tall ones: they cover who walks behind them.
    bool hidesFigures = false;
    std::int32_t seed = 1;

    void OnCreate() override {
        if (sprites.empty() || spacing.x <= 0 || spacing.y <= 0) return;
        Random random(static_cast<std::uint64_t>(seed));
        int row = 0;
        for (float y = area.y; y >= -area.y; y -= spacing.y, ++row)
            for (float x = -area.x + (row % 2 ? spacing.x / 2 : 0); x <= area.x; x += spacing.x) {
                const Vector2 at = Vector2{x, y} + random.InsideUnitCircle() * spacing * 0.35f;
                if (!IsInClearing(at) && random.Unit() < density) AddPiece(at, row, random);
            }
    }

private:
    bool IsInClearing(Vector2 at) const {
        constexpr float kSquareness = 4;
        return exact::Pow(at.x / clearing.x, kSquareness) + exact::Pow(at.y / clearing.y, kSquareness) < 1;
    }

    void AddPiece(Vector2 at, int row, Random& random) {
        const Ref<Sprite> sprite = random.Pick(sprites);
        SceneObject& piece =
            pieceTemplate ? Instantiate(*pieceTemplate, Object()) : Object().AddChild("Piece");
        piece.Transform().SetLocalPosition(at);
        piece.Transform().SetLocalScale(Vector3::One() * random.Range(scale.x, scale.y));
        auto& picture = piece.GetOrAdd<SpriteRenderer>();
        picture.SetSprite(sprite);
        picture.SetFlipX(random.Chance(50));
        picture.SetSortingOrder(sortingOrder + row);
        if (hidesFigures) piece.Add<Occluder>();
    }
};

REGISTER_TYPE(SceneryScatter)
    .Field("sprites", &SceneryScatter::sprites)
    .Field("pieceTemplate", &SceneryScatter::pieceTemplate)
    .Field("clearing", &SceneryScatter::clearing)
    .Field("area", &SceneryScatter::area)
    .Field("spacing", &SceneryScatter::spacing)
    .Field("density", &SceneryScatter::density)
    .Field("scale", &SceneryScatter::scale)
    .Field("sortingOrder", &SceneryScatter::sortingOrder)
    .Field("hidesFigures", &SceneryScatter::hidesFigures)
    .Field("seed", &SceneryScatter::seed);

}  // namespace
}  // namespace game
