#include "presentation/effects/wrecks.h"

#include "engine/content/instantiate.h"
#include "engine/registry/register.h"
#include "engine/render/particle_system.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/world.h"
#include "engine/tween/tween.h"

namespace game {

REGISTER_TYPE(Wrecks)
    .Field("pieces", &Wrecks::pieces)
    .Field("flash", &Wrecks::flash)
    .Field("smoke", &Wrecks::smoke)
    .Field("dragonFlash", &Wrecks::dragonFlash)
    .Field("dragonRing", &Wrecks::dragonRing)
    .Field("dragonFire", &Wrecks::dragonFire)
    .Field("dragonSmoke", &Wrecks::dragonSmoke)
    .Field("smokePerTile", &Wrecks::smokePerTile);

namespace {

constexpr float kPiecesPerTile = 3.5f;
constexpr int kMostPieces = 12;
constexpr float kSpeed = 2.6f, kSeconds = 0.9f;

// Of the dragon, in real seconds.
constexpr float kBurningSeconds = 0.9f, kFallingSeconds = 2.4f, kFireInterval = 0.05f;
constexpr float kDragonSpeed = 2;
constexpr float kShake = 0.09f;

int CountPieces(float length) {
    return std::clamp(RoundToInt(length * kPiecesPerTile), 2, kMostPieces);
}

void EmitAt(const Ref<ParticleSystem>& system, Vector2 place, std::optional<float> size = {}) {
    if (system) system->Emit(1, {.position = Vector3(place), .size = size, .appliesShape = true});
}

}  // namespace

void Wrecks::Show(const SpriteRenderer& unit) {
    if (!unit.Sprite()) return;
    const Bounds bounds = unit.Bounds();
    const Vector2 size = bounds.extents.XY() * 2;
    if (flash) EmitAt(flash, bounds.center.XY(), flash->startSize.Max() * std::max(size.x, size.y));
    for (float left = smokePerTile * std::max(1.0f, size.x * size.y); left > 0; --left)
        EmitAt(smoke, PickPlace(unit));
    Shatter(unit, kSpeed, kSeconds, false);
}

void Wrecks::ShowDragon(const SpriteRenderer& dragon) {
    if (!dragon.Sprite()) return;
    SceneObject& copy = World().Create("BurningDragon", &Object());
    copy.Transform().SetPositionAndRotation(dragon.Transform().Position(), dragon.Transform().Rotation());
    copy.Transform().SetLocalScale(dragon.Transform().WorldScale());
    auto& picture = copy.Add<SpriteRenderer>();
    picture.CopyLookFrom(dragon);
    picture.SetSortingLayerName("FG");
    StartRoutine(BurnDragon(picture));
}

Routine Wrecks::BurnDragon(Ref<SpriteRenderer> dragon) {
    const Vector3 place = dragon->Transform().Position();
    const Vector2 middle = dragon->Bounds().center.XY();
    EmitAt(dragonFlash, middle);
    float fireIn = 0;
    for (float elapsed = 0; elapsed < kBurningSeconds; elapsed += Clock().UnscaledDelta()) {
        const float share = elapsed / kBurningSeconds;
        dragon->Transform().SetPosition(place + random_.InsideUnitCircle() * kShake * share);
        // From his own colours into white heat.
        dragon->SetColor(Color{1 + share, 1 + share * 0.6f, 1 + share * 0.2f, 1});
        for (fireIn -= Clock().UnscaledDelta(); fireIn <= 0; fireIn += kFireInterval)
            EmitAt(dragonFire, PickPlace(*dragon));
        co_await NextFrame();
        if (!dragon) co_return;
    }
    EmitAt(dragonFlash, middle, dragonFlash ? dragonFlash->startSize.Max() * 1.5f : 1);
    EmitAt(dragonRing, middle);
    for (int i = 0; i < 24; ++i) EmitAt(dragonFire, PickPlace(*dragon));
    for (int i = 0; i < 30; ++i) EmitAt(dragonSmoke, PickPlace(*dragon));
    Shatter(*dragon, kDragonSpeed, kFallingSeconds, true);
    World().Destroy(dragon->Object());
}

Vector2 Wrecks::PickPlace(const SpriteRenderer& unit) {
    const Bounds bounds = unit.Bounds();
    return bounds.center.XY() +
           Vector2{random_.Range(-0.8f, 0.8f), random_.Range(-0.8f, 0.8f)} * bounds.extents.XY();
}

// In the first moment the pieces lie where the whole picture was.
void Wrecks::Shatter(const SpriteRenderer& unit, float speed, float seconds, bool isUnscaled) {
    if (!pieces) return;
    const Sprite& sprite = *unit.Sprite();
    const Vector2 size = sprite.Size();
    const int columns = CountPieces(size.x), rows = CountPieces(size.y);
    const Vector2 part{size.x / static_cast<float>(columns), size.y / static_cast<float>(rows)};
    const engine::Transform& pose = unit.Transform();
    const Vector2 middle = unit.Bounds().center.XY();

    ParticleSystem& flying = Instantiate(*pieces, {.parent = &Object(), .active = true});
    flying.SetSprite(unit.Sprite());
    flying.sheetColumns = columns;
    flying.sheetRows = rows;
    flying.usesUnscaledTime = isUnscaled;
    std::vector<Particle> parts;
    for (int index = 0; index < columns * rows; ++index) {
        // Sheets are read from their upper left corner.
        const Vector2 corner = Vector2Int{index % columns, rows - 1 - index / columns}.ToFloat();
        const Vector2 local = (corner + Vector2{0.5f, 0.5f}) * part - sprite.Pivot() * size;
        Particle piece;
        piece.position = pose.PointToWorld(Vector3(local));
        // On a line of its own: compilers differ in which part of a sum they work out first.
        const float haste = random_.Range(0.6f, 1.5f);
        piece.velocity = Vector3((piece.position.XY() - middle) * speed * haste +
                                 random_.InsideUnitCircle() * 0.8f + Vector2{0, 0.7f});
        piece.rotation = pose.Angle() * kDegreesToRadians;
        piece.angularVelocity = random_.Range(-5.0f, 5.0f);
        piece.startSize = std::max(part.x, part.y) * std::abs(pose.WorldScale().x);
        piece.startColor = unit.Color();
        piece.startLife = piece.remainingLife = seconds * random_.Range(0.6f, 1.0f);
        piece.seed = static_cast<std::uint32_t>(index);
        parts.push_back(piece);
    }
    flying.SetParticles(parts);
    Tween end = DelayedCall(flying, "End", seconds, [&flying] { flying.World().Destroy(flying.Object()); });
    if (isUnscaled) end.SetUnscaled();
}

}  // namespace game
