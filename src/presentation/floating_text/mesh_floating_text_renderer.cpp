/*
 * Turns short strings into textured quads that rise, scale and fade in front of the camera. Spawn
 * compiles a string into glyph records, stores them in a pool and picks a starting place among the
 * texts already there. Tick drops what has run out, works out where each remaining text stands and
 * hands its glyphs to batches, which later draw them from the same shared State. OnCreate makes
 * that State, and before it Spawn, Withdraw and Tick do nothing. Glyph records keep batch indices
 * and texts keep colour style indices, so both lists may only grow.
 */
#include "presentation/floating_text/mesh_floating_text_renderer.h"

#include "engine/base/numbers.h"
#include "engine/base/profiler_counter.h"
#include "engine/base/random.h"
#include "engine/base/unicode.h"
#include "engine/content/assets.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/render/camera.h"
#include "engine/render/renderer.h"
#include "engine/scene/world.h"
#include "engine/ui/text/font_textures.h"
#include "engine/ui/text/sprite_sheet.h"

#include <map>

namespace game {

REGISTER_TYPE(MeshFloatingTextRenderer)
    .Field("baseFontSize", &MeshFloatingTextRenderer::baseFontSize)
    .Field("textMaterial", &MeshFloatingTextRenderer::textMaterial)
    .Field("spawnOffsetMin", &MeshFloatingTextRenderer::spawnOffsetMin)
    .Field("spawnOffsetMax", &MeshFloatingTextRenderer::spawnOffsetMax)
    .Field("remapYZero", &MeshFloatingTextRenderer::remapYZero)
    .Field("remapYOne", &MeshFloatingTextRenderer::remapYOne)
    .Field("remapScaleZero", &MeshFloatingTextRenderer::remapScaleZero)
    .Field("remapScaleOne", &MeshFloatingTextRenderer::remapScaleOne)
    .Field("remapOpacityZero", &MeshFloatingTextRenderer::remapOpacityZero)
    .Field("remapOpacityOne", &MeshFloatingTextRenderer::remapOpacityOne)
    .Field("renderLayer", &MeshFloatingTextRenderer::renderLayer)
    .Field("sortingLayerName", &MeshFloatingTextRenderer::sortingLayerName)
    .Field("interfaceLayerName", &MeshFloatingTextRenderer::interfaceLayerName)
    .Field("normalSortingOrder", &MeshFloatingTextRenderer::normalSortingOrder)
    .Field("elementSortingOrder", &MeshFloatingTextRenderer::elementSortingOrder)
    .Field("critSortingOrder", &MeshFloatingTextRenderer::critSortingOrder)
    .Field("specialSortingOrder", &MeshFloatingTextRenderer::specialSortingOrder)
    .Field("animateYCurve", &MeshFloatingTextRenderer::animateYCurve)
    .Field("animateScaleCurve", &MeshFloatingTextRenderer::animateScaleCurve)
    .Field("animateOpacityCurve", &MeshFloatingTextRenderer::animateOpacityCurve)
    .Field("spriteAssets", &MeshFloatingTextRenderer::spriteAssets);
// OnCreate loads two sheets by path whatever this list holds, so its entries only add to them.
MAY_STAY_EMPTY(MeshFloatingTextRenderer, "spriteAssets");

namespace {

// The samples cover 0 to 1 with both ends included, so there are 127 steps between them.
constexpr std::size_t kAnimationSampleCount = 128;
// Block sizes double from here: bucket 0 holds 8 slots, bucket 1 holds 16, bucket 2 holds 32.
constexpr std::size_t kMinimumGlyphBlockCapacity = 8;
// World units for each point of the font's size.
constexpr float PerspectiveTextScale = 0.1f;
// Of a digit, as a share of its font's size.
constexpr float kLetterHeight = 0.72f;
// The least lifetime and size; what is smaller or fainter than this isn't drawn.
constexpr float kTiny = 0.0001f;
constexpr std::string_view kSpriteTagStart = "<sprite name=\"";
constexpr const char *DamageSpriteAssetPath = "Sprite Assets/Damage",
                     *TagSpriteAssetPath = "Sprite Assets/Tag_Sheet";

template <class T>
using Samples = std::array<T, kAnimationSampleCount>;

// The element type follows from what the function returns for a float, so one helper serves both
// numbers and colours.
template <class Function>
auto SampleAll(Function valueAt) {
    Samples<decltype(valueAt(0.0f))> samples;
    for (std::size_t i = 0; i < samples.size(); ++i)
        samples[i] = valueAt(static_cast<float>(i) / (kAnimationSampleCount - 1));
    return samples;
}

// Unclamped, so a curve that overshoots carries on past the range: with zero 0 and one 2, a curve
// value of 1.1 gives 2.2.
Samples<float> SampleCurve(const Curve& curve, float zero, float one) {
    return SampleAll([&](float time) { return LerpUnclamped(zero, one, curve.Evaluate(time)); });
}

// The share must lie in 0 to 1 and be a number, since it is turned into an unsigned index. Place
// sees to that.
template <class T>
T Sample(const Samples<T>& samples, float share) {
    const float place = share * (kAnimationSampleCount - 1);
    // Held to 126 so that there is a sample after it. A share of 1 gives place 127, index 126 and
    // a fraction of 1, which is the last sample; a share of 0.5 gives 63.5, halfway between
    // samples 63 and 64.
    const std::size_t before = std::min(static_cast<std::size_t>(place), kAnimationSampleCount - 2);
    return LerpUnclamped(samples[before], samples[before + 1], place - static_cast<float>(before));
}

// A letter or an inline picture at the pen's origin, in units of the text.
struct GlyphTemplate {
    // Null for a blank, which has an advance but nothing to draw.
    Texture* texture = nullptr;
    // Stays null for a picture; only letters are given one.
    Material* material = nullptr;
    Rect place, uv;
    float advance = 0;
    float fieldScale = 0;  // Units a texel of a letter's distance field.
    bool isSprite = false;
};

// A glyph already shifted to its place in the line, with the index of its batch in State::batches.
struct CompiledGlyph {
    Rect place, uv;
    float fieldScale = 0;
    bool isSprite = false;
    std::size_t batch = 0;
};

struct FloatingTextInstance {
    // The block it holds in the pool. The bucket is kept because the glyph count alone isn't what
    // Release files it under.
    std::size_t glyphStart = 0, glyphCount = 0, glyphBlockBucket = 0;
    Vector2 center;  // Of its glyphs.
    // At its full size.
    Vector2 halfExtent;
    std::size_t colorStyleIndex = 0;
    Vector3 startPosition;
    double startTime = 0;
    // The reading time is a pause added to the lifetime, so the text stays for the sum of both.
    float lifetime = 0, readingSeconds = 0;
    // Of those that are read.
    std::size_t hashOfWords = 0;
    float scaleMultiplier = 0;
};

// How a text stands in this frame.
struct FloatingTextFrameData {
    Vector3 origin;
    Vector2 center;
    float scale = 0;
    Color fontColor;
};

// The frame index points into State::frames, the glyph index at a pool slot. Frames are rebuilt on
// each Tick, so an item means nothing after the next one.
struct GlyphBuildItem {
    std::uint32_t frameIndex, glyphIndex;
};

// Glyphs of all live texts, in blocks of 8, 16, 32 … slots that are used again.
class GlyphPool {
public:
    // Takes the smallest block that fits: 8 glyphs go to bucket 0, and 20 go to bucket 2 with its
    // 32 slots. The rest of the block stays unused while the text lives.
    void Store(std::span<const CompiledGlyph> glyphs, FloatingTextInstance& text) {
        std::size_t bucket = 0;
        while (kMinimumGlyphBlockCapacity << bucket < glyphs.size()) ++bucket;
        if (freeBlocks_.size() <= bucket) freeBlocks_.resize(bucket + 1);
        if (freeBlocks_[bucket].empty()) {
            // The old end of the slots is where the new block begins, so it has to be noted before
            // the resize.
            freeBlocks_[bucket].push_back(slots_.size());
            slots_.resize(slots_.size() + (kMinimumGlyphBlockCapacity << bucket));
        }
        text.glyphStart = freeBlocks_[bucket].back();
        text.glyphCount = glyphs.size();
        text.glyphBlockBucket = bucket;
        freeBlocks_[bucket].pop_back();
        std::ranges::copy(glyphs, slots_.begin() + static_cast<std::ptrdiff_t>(text.glyphStart));
    }
    // Only the start goes back on the free list; the slots keep their contents until reused. Call
    // it once for each stored text, as a second call would hand the same block to two texts.
    void Release(const FloatingTextInstance& text) {
        freeBlocks_[text.glyphBlockBucket].push_back(text.glyphStart);
    }
    const CompiledGlyph& operator[](std::size_t slot) const { return slots_[slot]; }
    std::size_t SlotCount() const { return slots_.size(); }

private:
    std::vector<CompiledGlyph> slots_;
    std::vector<std::vector<std::size_t>> freeBlocks_;
};

}  // namespace

struct MeshFloatingTextRenderer::State {
    explicit State(MeshFloatingTextRenderer& owner_) : owner(owner_) {}

    // Fills `pendingGlyphs`, and gives the middle of the text.
    Vector2 Compile(std::string_view text, const FloatingTextSpawn& spawn);
    // How much of it would lie on others, if it began here. All rise alike, so their beginnings tell.
    float OverlapAt(Vector2 start, Vector2 halfExtent) const;
    // The glyph at `at`, which moves on behind it; null where there is nothing to draw.
    const GlyphTemplate* ReadGlyph(std::string_view text, std::size_t& at, Font& font);
    const GlyphTemplate* FontGlyph(Font& font, char32_t code);
    const GlyphTemplate* SpriteGlyph(std::string_view name);
    std::size_t BatchOf(const GlyphTemplate& glyph, const FloatingTextSpawn& spawn);
    std::size_t ColorStyleOf(const Gradient* gradient);
    void Place(const FloatingTextInstance& text, double now);

    MeshFloatingTextRenderer& owner;
    // Baked once in OnCreate, so a curve or remap value changed later has no effect.
    Samples<float> movementSamples, scaleSamples, opacitySamples;
    // Found by the gradient's address and sampled at its first use, so later edits to a gradient
    // don't show.
    std::vector<std::pair<const Gradient*, Samples<Color>>> colorStyles;
    std::vector<Ref<SpriteSheet>> sheets;
    // The key is the font's instance id in the upper 32 bits and the character in the lower. An
    // empty value records a failed search, so that it isn't made again.
    std::unordered_map<std::uint64_t, std::optional<GlyphTemplate>> fontGlyphCache;
    // The transparent comparison lets a string_view be looked up without building a string.
    std::map<std::string, std::optional<GlyphTemplate>, std::less<>> spriteGlyphCache;

    // From oldest to newest. Removal keeps this order, and both OverlapAt and the drawing order
    // rest on it.
    std::vector<FloatingTextInstance> activeTexts;
    GlyphPool glyphs;
    // Scratch space that carries one text from Compile to Store; the next Compile empties it.
    std::vector<CompiledGlyph> pendingGlyphs;
    std::vector<FloatingTextFrameData> frames;
    // They sit on children of the renderer, and so live as long as it does.
    std::vector<Batch*> batches;
    // The camera's axes as of the last Tick, along which the quads are laid out so that they face
    // it.
    Vector3 right{1, 0, 0}, up{0, 1, 0};
};

// Draws this frame's glyphs of one texture and sorting order, later texts on top.
class MeshFloatingTextRenderer::Batch : public Renderer {
public:
    Ref<MeshFloatingTextRenderer> owner;
    Texture* texture = nullptr;
    Material* material = nullptr;
    std::vector<GlyphBuildItem> items;

    // The glyphs carry positions of their own, far from this object, so the object's place says
    // nothing about what is in view.
    Batch() { item_.isAlwaysVisible = true; }
    engine::Bounds Bounds() const override { return {{}, {5000, 5000, 5000}}; }
    void Draw(DrawSink& sink) override {
        if (!owner || items.empty()) return;
        const State& state = *owner->state_;
        // Four vertices belong to each item, hence the step of four below; WriteQuad must fill all
        // of them.
        Vertex* corners = sink.AddQuads({.texture = texture, .material = material}, items.size()).data();
        for (const GlyphBuildItem item : items) {
            WriteQuad(state, state.frames[item.frameIndex], state.glyphs[item.glyphIndex], corners);
            corners += 4;
        }
    }

private:
    // The field scale is multiplied by the text's scale, so the units a texel covers keep pace
    // with the size it is drawn at.
    static void WriteQuad(const State& state, const FloatingTextFrameData& frame, const CompiledGlyph& glyph,
                          Vertex* corners) {
        // Round the edge from the lower left: upper left, upper right, lower right.
        constexpr Vector2 kCorners[] = {{0, 0}, {0, 1}, {1, 1}, {1, 0}};
        // A picture keeps its own colours and takes only the opacity from the text.
        const Color color = glyph.isSprite ? Color::White().WithAlpha(frame.fontColor.a) : frame.fontColor;
        for (const Vector2 corner : kCorners) {
            // The centre is taken off before scaling, so a text grows about its middle. With a
            // centre of 3 and a scale of 2, a glyph from 2 to 4 ends up from -2 to 2.
            const Vector2 at = (glyph.place.Min() + glyph.place.Size() * corner - frame.center) * frame.scale;
            const Vector2 uv = glyph.uv.Min() + glyph.uv.Size() * corner;
            *corners++ = {frame.origin + state.right * at.x + state.up * at.y,
                          color,
                          {uv.x, uv.y, 0, glyph.fieldScale * frame.scale},
                          corner};
        }
    }
};

const GlyphTemplate* MeshFloatingTextRenderer::State::FontGlyph(Font& font, char32_t code) {
    // Puts in an empty entry if there was none, and leaves it empty if the search below fails.
    const auto [entry, isNew] =
        fontGlyphCache.try_emplace(static_cast<std::uint64_t>(font.InstanceId()) << 32 | code);
    FontCharacter character;
    if (isNew && font.TryGetCharacter(code, character) && character.glyph) {
        const Glyph& glyph = *character.glyph;
        const FontMetrics& face = character.font->Metrics();
        // Turns the glyph's measures into world units, using the metrics of the font that supplied
        // the character. A base size of 36 and a point size of 90 with all other factors 1 give 36
        // / 90 * 0.1 = 0.04 a unit. The lower bound of 1 keeps a point size of zero from dividing.
        const float scale = owner.baseFontSize / std::max(face.pointSize, 1.0f) * face.scale *
                            PerspectiveTextScale * character.scale * glyph.scale;
        GlyphTemplate& made =
            entry->second.emplace(GlyphTemplate{.advance = scale * glyph.advance, .fieldScale = scale});
        // A blank has no place on a page; it only moves the pen.
        if (glyph.page >= 0) {
            // A distance field reaches beyond the letter's outline, so quad and texture area both
            // grow by this margin on every side. They must grow alike, or the letter would be
            // stretched.
            const auto margin = static_cast<float>(character.font->Margin());
            made.texture = &TextureOf(*character.font, glyph.page);
            made.material = owner.textMaterial ? owner.textMaterial.Get()
                                               : &TextMaterial(false, character.font->Margin());
            made.place = {scale * (glyph.bearingX - margin), scale * (glyph.bearingY - glyph.height - margin),
                          scale * (glyph.width + 2 * margin), scale * (glyph.height + 2 * margin)};
            const auto width = static_cast<float>(made.texture->Width());
            const auto height = static_cast<float>(made.texture->Height());
            // With x 20, width 10, margin 5 and a texture 100 wide, the area starts at 0.15 and is
            // 0.2 wide.
            made.uv = {(glyph.place.x - margin) / width, (glyph.place.y - margin) / height,
                       (glyph.place.width + 2 * margin) / width, (glyph.place.height + 2 * margin) / height};
        }
    }
    // The pointer stays good while the cache grows, since a rehash doesn't move the elements of an
    // unordered_map.
    return entry->second ? &*entry->second : nullptr;
}

const GlyphTemplate* MeshFloatingTextRenderer::State::SpriteGlyph(std::string_view name) {
    auto entry = spriteGlyphCache.find(name);
    if (entry == spriteGlyphCache.end()) {
        // Entered empty before the search, so an unknown name costs one search and afterwards just
        // yields null.
        entry = spriteGlyphCache.emplace(name, std::nullopt).first;
        const MarkupSprite wanted{.name = entry->first};
        const InlinePicture* picture = SpriteSheet::FindAnywhere(nullptr, wanted);
        // The first hit wins: FindAnywhere comes before these sheets, and the two loaded by path
        // come before those of spriteAssets.
        for (const Ref<SpriteSheet>& sheet : sheets)
            if (!picture && sheet) picture = sheet->TryFind(wanted);
        if (const auto* sprite = picture ? picture->picture.As<Sprite>() : nullptr) {
            // Unlike a letter, a picture isn't divided by a point size: at a base size of 36, one
            // of width 1 becomes 3.6 units wide.
            const float scale = owner.baseFontSize * PerspectiveTextScale;
            entry->second = GlyphTemplate{
                .texture = sprite->Texture(),
                .place = {scale * picture->bearingX, scale * (picture->bearingY - picture->height),
                          scale * picture->width, scale * picture->height},
                .uv = sprite->Uv(),
                .advance = scale * picture->advance,
                .isSprite = true};
        }
    }
    return entry->second ? &*entry->second : nullptr;
}

// `at` must lie inside the text. Each path moves it on by at least one character, which is what
// ends the loop in Compile.
const GlyphTemplate* MeshFloatingTextRenderer::State::ReadGlyph(std::string_view text, std::size_t& at,
                                                                Font& font) {
    constexpr std::size_t kNowhere = std::string_view::npos;
    if (text.substr(at).starts_with(kSpriteTagStart)) {
        const std::size_t nameBegin = at + kSpriteTagStart.size();
        const std::size_t nameEnd = text.find('"', nameBegin);
        const std::size_t tagEnd = nameEnd == kNowhere ? kNowhere : text.find('>', nameEnd);
        // A sprite tag that is never closed or has an empty name isn't taken as a tag; its '<' is
        // then read as a letter, and so is what follows.
        if (tagEnd != kNowhere && nameEnd > nameBegin) {
            at = tagEnd + 1;
            return SpriteGlyph(text.substr(nameBegin, nameEnd - nameBegin));
        }
    } else if (const std::size_t tagEnd = text[at] == '<' ? text.find('>', at) : kNowhere;
               tagEnd != kNowhere) {
        // Any other tag is dropped up to its '>' without effect. A '<' with no '>' after it counts
        // as a letter.
        at = tagEnd + 1;
        return nullptr;
    }
    return FontGlyph(font, NextCharacter(text, at));
}

Vector2 MeshFloatingTextRenderer::State::Compile(std::string_view text, const FloatingTextSpawn& spawn) {
    pendingGlyphs.clear();
    // Starts with the bounds inside out, so the first drawn glyph sets both. If none is drawn they
    // cancel out to a middle of 0.
    float pen = 0, bottom = std::numeric_limits<float>::max(), top = -bottom;
    for (std::size_t at = 0; at < text.size();) {
        const GlyphTemplate* glyph = ReadGlyph(text, at, *spawn.font);
        if (!glyph) continue;
        // A blank only moves the pen. A text of blanks alone leaves pendingGlyphs empty, and Spawn
        // drops it.
        if (glyph->texture) {
            Rect place = glyph->place;
            place.x += pen;
            pendingGlyphs.push_back(
                {place, glyph->uv, glyph->fieldScale, glyph->isSprite, BatchOf(*glyph, spawn)});
            bottom = std::min(bottom, place.y);
            top = std::max(top, place.YMax());
        }
        pen += glyph->advance;
    }
    // The line begins at 0, so half the pen's way is the middle across; the height comes from the
    // drawn quads. Two letters with an advance of 3, reaching from -1 to 5, give {3, 2}.
    return {pen / 2, (bottom + top) / 2};
}

std::size_t MeshFloatingTextRenderer::State::BatchOf(const GlyphTemplate& glyph,
                                                     const FloatingTextSpawn& spawn) {
    // Above the shop and the tray, below the cards of an offer.
    constexpr std::int32_t kOverInterface = 15;
    const std::int32_t sortingOrder =
        spawn.isOverInterface ? kOverInterface : owner.SortingOrderOf(spawn.type);
    const std::string& layer = spawn.isOverInterface ? owner.interfaceLayerName : owner.sortingLayerName;
    // A batch is shared only if texture, material, sorting order and layer all match, as one draw
    // can't mix them. The list is short enough to walk for each glyph.
    for (std::size_t i = 0; i < batches.size(); ++i)
        if (batches[i]->texture == glyph.texture && batches[i]->material == glyph.material &&
            batches[i]->SortingOrder() == sortingOrder && batches[i]->SortingLayerName() == layer)
            return i;
    SceneObject& object = owner.Object().AddChild(
        Format("FloatingTextBatch_{0}_{1}", sortingOrder, glyph.texture->AssetName()));
    object.SetLayer(owner.renderLayer);
    batches.push_back(&object.Add<Batch>([&](Batch& batch) {
        batch.owner = owner;
        batch.texture = glyph.texture;
        batch.material = glyph.material;
        batch.SetSortingLayerName(layer);
        batch.SetSortingOrder(sortingOrder);
    }));
    return batches.size() - 1;
}

std::size_t MeshFloatingTextRenderer::State::ColorStyleOf(const Gradient* gradient) {
    // Null is a key like any other, so all texts without a gradient share one white style.
    for (std::size_t i = 0; i < colorStyles.size(); ++i)
        if (colorStyles[i].first == gradient) return i;
    colorStyles.emplace_back(gradient, SampleAll([&](float time) {
                                 return gradient ? gradient->Evaluate(time) : Color::White();
                             }));
    return colorStyles.size() - 1;
}

float MeshFloatingTextRenderer::State::OverlapAt(Vector2 start, Vector2 halfExtent) const {
    // In a heap of more than these, every place is taken.
    constexpr std::size_t kMostNeighbors = 24;
    float overlap = 0;
    for (const FloatingTextInstance& other :
         std::span(activeTexts).last(std::min(activeTexts.size(), kMostNeighbors))) {
        // Treats both texts as boxes about their starting places. Half extents of {2, 1} and {1,
        // 1} reach {3, 2}; starts {2, 1.5} apart overlap by 1 * 0.5 = 0.5.
        const Vector2 apart = other.startPosition.XY() - start, reach = other.halfExtent + halfExtent;
        // Each side is cut off at zero before multiplying, or two boxes apart in both directions
        // would yield a positive product.
        overlap += std::max(0.0f, reach.x - std::abs(apart.x)) * std::max(0.0f, reach.y - std::abs(apart.y));
    }
    return overlap;
}

void MeshFloatingTextRenderer::State::Place(const FloatingTextInstance& text, double now) {
    const float seconds = static_cast<float>(now - text.startTime);
    // Age runs to the middle of the life, stands still there for the reading time, then goes on.
    // With a lifetime of 1 and 2 seconds of reading, 0.3 s gives 0.3, 1.5 s gives 0.5, 2.7 s gives
    // 0.7 and 3 s gives 1.
    const float age =
        (seconds - std::clamp(seconds - text.lifetime / 2, 0.0f, text.readingSeconds)) / text.lifetime;
    // Clamping wouldn't get rid of a NaN, which would then reach the index conversion in Sample;
    // it counts as the end of life instead.
    const float share = std::isnan(age) ? 1 : Clamp01(age);
    const float scale = text.scaleMultiplier * Sample(scaleSamples, share);
    const float opacity = Sample(opacitySamples, share);
    // Leaves before a frame is added, so frames hold only the texts to be drawn and their indices
    // differ from those of activeTexts.
    if (scale <= kTiny || opacity <= kTiny) return;

    const auto frameIndex = static_cast<std::uint32_t>(frames.size());
    frames.push_back({text.startPosition + up * Sample(movementSamples, share), text.center, scale,
                      Sample(colorStyles[text.colorStyleIndex].second, share).WithAlpha(Clamp01(opacity))});
    // One text can feed several batches, for instance when it mixes letters and pictures.
    for (std::size_t slot = text.glyphStart; slot < text.glyphStart + text.glyphCount; ++slot)
        batches[glyphs[slot].batch]->items.push_back({frameIndex, static_cast<std::uint32_t>(slot)});
}

MeshFloatingTextRenderer::MeshFloatingTextRenderer() = default;
// Defined here because State is a complete type only in this file, which destroying it requires.
MeshFloatingTextRenderer::~MeshFloatingTextRenderer() = default;

void MeshFloatingTextRenderer::OnCreate() {
    state_ = std::make_unique<State>(*this);
    state_->movementSamples = SampleCurve(animateYCurve, remapYZero, remapYOne);
    state_->scaleSamples = SampleCurve(animateScaleCurve, remapScaleZero, remapScaleOne);
    state_->opacitySamples = SampleCurve(animateOpacityCurve, remapOpacityZero, remapOpacityOne);
    for (const char* path : {DamageSpriteAssetPath, TagSpriteAssetPath})
        state_->sheets.push_back(Load<SpriteSheet>(path));
    state_->sheets.insert(state_->sheets.end(), spriteAssets.begin(), spriteAssets.end());
}

std::int32_t MeshFloatingTextRenderer::SortingOrderOf(EFloatingTextType type) const {
    using enum EFloatingTextType;
    switch (type) {
        case EnemyFireHurt:
        case EnemyPoisonHurt:
        case EnemyIceHurt:
        case EnemyManaHurt: return elementSortingOrder;
        case EnemyNormalCriHurt:
        case EnemyExcetuted: return critSortingOrder;
        case StatBuffChanged:
        case StatDebuffChanged:
        case ManaGain: return specialSortingOrder;
        // Named one by one rather than under a default, so a compiler can warn when a new type
        // isn't sorted in here.
        case EnemyNormalHurt:
        case TowerHurt:
        case ObstacleHurt:
        case UnitRecovery: break;
    }
    return normalSortingOrder;
}

void MeshFloatingTextRenderer::Spawn(std::string_view text, const FloatingTextSpawn& spawn) {
    if (!state_ || !spawn.font) return;
    FloatingTextInstance instance;
    instance.center = state_->Compile(text, spawn);
    // Leaves before the pool and the counters are touched, so an empty text takes no block.
    if (state_->pendingGlyphs.empty()) return;
    ++spawnedTexts_;
    compiledGlyphs_ += std::ssize(state_->pendingGlyphs);
    state_->glyphs.Store(state_->pendingGlyphs, instance);
    instance.colorStyleIndex = state_->ColorStyleOf(spawn.colorGradient);
    Random& random = Random::Shared();
    instance.startTime = Clock().Time();
    // Place divides by the lifetime, so it must stay above zero.
    instance.lifetime = std::max(spawn.lifetime, kTiny);
    instance.readingSeconds = spawn.readingSeconds;
    // Texts that aren't read keep a hash of 0, so Withdraw passes them by.
    if (spawn.readingSeconds > 0) instance.hashOfWords = std::hash<std::string_view>()(text);
    instance.scaleMultiplier = std::max(spawn.scaleMultiplier, kTiny);
    // Half the width is the centre itself, as the line begins at 0, and the height is a digit's: a
    // base size of 10 gives 0.36 * 10 * 0.1 = 0.36. Both are scaled to the size at a curve value
    // of 1.
    instance.halfExtent =
        Vector2{instance.center.x, kLetterHeight / 2 * baseFontSize * PerspectiveTextScale} *
        (instance.scaleMultiplier * remapScaleOne);

    const Vector3 least = spawnOffsetMin * spawn.spread, most = spawnOffsetMax * spawn.spread;
    const float aside = random.Range(least.x, most.x), lift = random.Range(least.y, most.y);
    instance.startPosition = spawn.position;
    // The spread widens the scatter across and upwards, but not in depth.
    instance.startPosition.z += random.Range(spawnOffsetMin.z, spawnOffsetMax.z);
    // Of the place that was drawn and its mirror images, the one with the fewest other texts.
    float leastOverlap = std::numeric_limits<float>::max();
    // Mirroring within the range keeps the place inside it: from -1 to 3, a draw of 0 becomes 2.
    for (const float x : {aside, least.x + most.x - aside})
        for (const float y : {lift, least.y + most.y - lift}) {
            // This leaves only the inner loop, but the second round of the outer one then stops
            // here at once too.
            if (leastOverlap <= 0) break;
            const Vector2 start = spawn.position.XY() + Vector2{x, spawn.keepsItsLine ? 0 : y};
            const float overlap = state_->OverlapAt(start, instance.halfExtent);
            // On a tie the earlier place stays, so the one drawn at random wins wherever nothing
            // is in the way.
            if (overlap >= leastOverlap) continue;
            leastOverlap = overlap;
            instance.startPosition = {start.x, start.y, instance.startPosition.z};
        }
    // Added only after the search, or the text would count as its own neighbour.
    state_->activeTexts.push_back(instance);
}

// Compares hashes of the whole string, tags included, and measures from where a text began,
// scatter included, not from where it has risen to. A distance of 0 withdraws nothing.
void MeshFloatingTextRenderer::Withdraw(std::string_view words, Vector2 place, float distance) {
    if (!state_) return;
    const std::size_t hashOfWords = std::hash<std::string_view>()(words);
    std::erase_if(state_->activeTexts, [&](const FloatingTextInstance& text) {
        const bool isSaidAgain =
            text.hashOfWords == hashOfWords && Distance(text.startPosition.XY(), place) < distance;
        // The block must go back before the text that knows its start is erased. The predicate
        // runs exactly once for each text, so no block is released twice.
        if (isSaidAgain) state_->glyphs.Release(text);
        return isSaidAgain;
    });
}

// The time must come from the same clock that Spawn reads for the start time.
void MeshFloatingTextRenderer::Tick(double currentTime) {
    if (!state_) return;
    State& state = *state_;
    const std::size_t expired = std::erase_if(state.activeTexts, [&](const FloatingTextInstance& text) {
        const bool hasExpired = currentTime - text.startTime > text.lifetime + text.readingSeconds;
        if (hasExpired) state.glyphs.Release(text);
        return hasExpired;
    });

    const Camera* camera = World().Module<Cameras>().Main();
    state.right = camera ? camera->Transform().Right() : Vector3{1, 0, 0};
    state.up = camera ? camera->Transform().Up() : Vector3{0, 1, 0};
    // Frames and items are emptied together, since items left over would point at frames of other
    // texts.
    state.frames.clear();
    for (Batch* batch : state.batches) batch->items.clear();
    for (const FloatingTextInstance& text : state.activeTexts) state.Place(text, currentTime);
    // Only after all texts are placed is it known which batches have something to draw.
    for (Batch* batch : state.batches) batch->SetEnabled(!batch->items.empty());
    // Comes last because the count of visible glyphs is read from the items filled above.
    PublishCounters(expired);
}

void MeshFloatingTextRenderer::PublishCounters(std::size_t expiredTexts) {
    constexpr std::string_view kScripts = ProfilerCounter::kScripts;
    static ProfilerCounter ActiveTextCounter(kScripts, "FloatingText.ActiveTexts"),
        SpawnedTextCounter(kScripts, "FloatingText.SpawnedTexts"),
        ExpiredTextCounter(kScripts, "FloatingText.ExpiredTexts"),
        CompiledGlyphCounter(kScripts, "FloatingText.CompiledGlyphs"),
        VisibleGlyphCounter(kScripts, "FloatingText.VisibleGlyphs"),
        GlyphPoolSlotCounter(kScripts, "FloatingText.GlyphPoolSlots"),
        BatchCounter(kScripts, "FloatingText.Batches");
    ActiveTextCounter.Set(ActiveCount());
    // Reads and resets in one step, so the counter shows the texts spawned since the last Tick.
    SpawnedTextCounter.Set(std::exchange(spawnedTexts_, 0));
    ExpiredTextCounter.Set(static_cast<std::int64_t>(expiredTexts));
    CompiledGlyphCounter.Set(std::exchange(compiledGlyphs_, 0));
    VisibleGlyphCounter.Set(VisibleGlyphCount());
    GlyphPoolSlotCounter.Set(GlyphPoolSlotCount());
    BatchCounter.Set(std::ssize(state_->batches));
}

std::int32_t MeshFloatingTextRenderer::ActiveCount() const {
    return state_ ? static_cast<std::int32_t>(state_->activeTexts.size()) : 0;
}

// The number handed out by the last Tick; texts too small or too faint to draw aren't in it.
std::int32_t MeshFloatingTextRenderer::VisibleGlyphCount() const {
    std::size_t count = 0;
    if (state_)
        for (const Batch* batch : state_->batches) count += batch->items.size();
    return static_cast<std::int32_t>(count);
}

// Includes free slots and the unused ends of blocks. The pool never shrinks, so this shows its
// peak.
std::int32_t MeshFloatingTextRenderer::GlyphPoolSlotCount() const {
    return state_ ? static_cast<std::int32_t>(state_->glyphs.SlotCount()) : 0;
}

}  // namespace game
