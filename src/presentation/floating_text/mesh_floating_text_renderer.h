#pragma once

#include "core/prelude.h"
#include "engine/base/curve.h"
#include "engine/base/gradient.h"
#include "engine/scene/component.h"
#include "presentation/floating_text/floating_text_type.h"

namespace engine {
class Font;
class Material;
class SpriteSheet;
}  // namespace engine

namespace game {

struct FloatingTextSpawn {
    Vector3 position;
    float scaleMultiplier = 1;
    // Larger texts are scattered farther, or they would lie on each other.
    float spread = 1;
    float lifetime = 1;
    // Words stand still for so long in the middle of their life, to be read.
    float readingSeconds = 0;
    // Sampled once and then known by its address, so it must live as long as the renderer. Null is white.
    const Gradient* colorGradient = nullptr;
    Font* font = nullptr;
    EFloatingTextType type = EFloatingTextType::EnemyNormalHurt;
    // It is scattered only sideways.
    bool keepsItsLine = false;
    // Also what is said of an offer or in the tray can be read.
    bool isOverInterface = false;
};

// Draws all floating texts. Each is laid out once; in every frame its glyphs are placed from sampled curves,
// with one draw for each texture and sorting order. The settings are read when it is created.
class MeshFloatingTextRenderer : public Component {
public:
    // World units.
    static constexpr float kNearby = 1.5f;

    float baseFontSize = 10;
    Ref<Material> textMaterial;  // For the letters; left open, the standard one.
    Vector3 spawnOffsetMin{-0.25f, -0.25f, 0}, spawnOffsetMax{0.25f, 0.25f, 0};
    // What the values 0 and 1 of each curve stand for: world units of rise, size factor, opacity.
    float remapYZero = 0, remapYOne = 0.8f;
    float remapScaleZero = 0, remapScaleOne = 0.5f;
    float remapOpacityZero = 0, remapOpacityOne = 1;
    std::int32_t renderLayer = 5;
    std::string sortingLayerName = "FloatingText", interfaceLayerName = "BaseInfoUI";
    std::int32_t normalSortingOrder = 0, elementSortingOrder = 10, critSortingOrder = 20,
                 specialSortingOrder = 30;
    Curve animateYCurve{{{0, 0, 3.8705597f, 3.8705597f},
                         {0.3685552f, 0.9102986f, 0.43007523f, 0.43007523f},
                         {1, 0.7f, -1.4058801f, -1.4058801f}}};
    Curve animateScaleCurve{{{0, 0}, {0.15f, 1}, {0.85f, 1}, {1, 0}}};
    Curve animateOpacityCurve{{{0, 0}, {0.2f, 1}, {0.8f, 1}, {1, 0}}};
    // Asked for inline pictures after the default, the damage and the tag sheet.
    std::vector<Ref<SpriteSheet>> spriteAssets;

    MeshFloatingTextRenderer();
    ~MeshFloatingTextRenderer() override;

    // A text without a font or without anything to draw is dropped.
    void Spawn(std::string_view text, const FloatingTextSpawn& spawn);
    // Ends the same words within that distance of the place, where they are about to be said again.
    void Withdraw(std::string_view words, Vector2 place, float distance = kNearby);
    // Drops what has expired and places the rest; `currentTime` is the scaled time.
    void Tick(double currentTime);

    std::int32_t ActiveCount() const;
    std::int32_t VisibleGlyphCount() const;
    std::int32_t GlyphPoolSlotCount() const;

    void OnCreate() override;

private:
    class Batch;
    struct State;

    std::int32_t SortingOrderOf(EFloatingTextType type) const;
    void PublishCounters(std::size_t expiredTexts);

    std::unique_ptr<State> state_;
    // Since the last tick.
    std::int64_t spawnedTexts_ = 0, compiledGlyphs_ = 0;
};

}  // namespace game
