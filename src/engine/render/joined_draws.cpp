#include "engine/render/joined_draws.h"

#include "engine/render/texture.h"

#include <algorithm>

namespace engine {
namespace {

// Sixteen quads: of larger batches there are few, and they cover too much to be passed by.
constexpr std::uint32_t kMostIndices = 16 * 6;
// Each is compared with all others.
constexpr std::size_t kMostLoose = 128;

bool LooksEqual(const Material* a, const Material* b) {
    if (a == b) return true;
    if (!a || !b) return false;
    return &a->Shader() == &b->Shader() && a->Values() == b->Values();
}
bool LooksEqual(const PropertySet* a, const PropertySet* b) {
    if (a == b) return true;
    if (!a || a->IsEmpty()) return !b || b->IsEmpty();
    return b && *a == *b;
}

// Masks, covers and what reads the picture behind it need all that comes before them to be drawn already.
bool IsLoose(const DrawSink::Batch& batch) {
    const DrawState& state = batch.state;
    const bool isPlain = state.clip.step == Clip::Step::Draw || state.clip.step == Clip::Step::DrawBehind;
    static const PropertyId kMainTexture = PropertyIdOf("_MainTex");
    const Texture* picture =
        state.texture || !state.material ? state.texture : state.material->GetTexture(kMainTexture);
    return !batch.mesh && batch.indexCount > 0 && batch.indexCount <= kMostIndices && isPlain &&
           picture != &Texture::Background();
}

Rect AreaOf(const DrawSink& sink, const DrawSink::Batch& batch) {
    const std::span<const Vertex> vertices = sink.Vertices();
    Vector2 low = vertices[sink.Indices()[batch.firstIndex]].position.XY(), high = low;
    for (const std::uint32_t index : sink.Indices().subspan(batch.firstIndex, batch.indexCount)) {
        const Vector3 corner = vertices[index].position;
        low = {std::min(low.x, corner.x), std::min(low.y, corner.y)};
        high = {std::max(high.x, corner.x), std::max(high.y, corner.y)};
    }
    return Rect::FromMinMax(low, high);
}

// Less than a hair doesn't count: the outermost pixels of pictures are all but transparent, and a thing on
// the board that swells a little as it shoots mustn't part its neighbours.
bool DoOverlap(const Rect& a, const Rect& b) {
    constexpr float kHair = 0.02f;
    const float x = kHair * std::min(a.width, b.width), y = kHair * std::min(a.height, b.height);
    return a.x + x < b.XMax() && b.x + x < a.XMax() && a.y + y < b.YMax() && b.y + y < a.YMax();
}

}  // namespace

bool LooksEqual(const DrawState& a, const DrawState& b) {
    return a.texture == b.texture && a.clip == b.clip && LooksEqual(a.material, b.material) &&
           LooksEqual(a.properties, b.properties) && LooksEqual(a.materialProperties, b.materialProperties);
}

void JoinedDraws::Take(const DrawSink& sink) {
    batches_.clear();
    indices_.clear();
    for (const DrawSink::Batch& batch : sink.Batches()) {
        const bool isLoose = IsLoose(batch);
        if (!isLoose || loose_.size() == kMostLoose) DrawLoose(sink);
        if (isLoose)
            Add(sink, batch);
        else
            Append(sink, batch, true);
    }
    DrawLoose(sink);
}

void JoinedDraws::Add(const DrawSink& sink, const DrawSink::Batch& batch) {
    Loose added{&batch, AreaOf(sink, batch), loose_.size()};
    for (std::size_t at = loose_.size(); at-- > 0;) {
        const Loose& before = loose_[at];
        added.blockers += DoOverlap(before.area, added.area);
        if (before.kind == at && LooksEqual(before.batch->state, batch.state)) added.kind = at;
    }
    loose_.push_back(added);
}

// Each turn draws all of one kind that nothing keeps back.
void JoinedDraws::DrawLoose(const DrawSink& sink) {
    for (std::size_t next = ChooseNext(); next < loose_.size(); next = ChooseNext()) {
        const std::size_t kind = loose_[next].kind;
        bool isNew = true;
        for (std::size_t at = next; at < loose_.size(); ++at) {
            Loose& loose = loose_[at];
            if (loose.isDrawn || loose.blockers > 0 || loose.kind != kind) continue;
            Append(sink, *loose.batch, std::exchange(isNew, false));
            loose.isDrawn = true;
            for (Loose& after : std::span(loose_).subspan(at + 1))
                after.blockers -= DoOverlap(loose.area, after.area);
        }
    }
    loose_.clear();
}

// The first one that is left, but rather one whose whole kind can be drawn now.
std::size_t JoinedDraws::ChooseNext() {
    for (Loose& loose : loose_) loose.isKindBlocked = false;
    for (const Loose& loose : loose_) loose_[loose.kind].isKindBlocked |= loose.blockers > 0;
    std::size_t first = loose_.size();
    for (std::size_t at = loose_.size(); at-- > 0;)
        if (!loose_[at].isDrawn) first = at;
    for (std::size_t at = first; at < loose_.size(); ++at)
        if (!loose_[at].isDrawn && !loose_[loose_[at].kind].isKindBlocked) return at;
    return first;
}

void JoinedDraws::Append(const DrawSink& sink, const DrawSink::Batch& batch, bool isNew) {
    if (isNew) {
        DrawSink::Batch& added = batches_.emplace_back(batch);
        added.firstIndex = static_cast<std::uint32_t>(indices_.size());
        added.indexCount = 0;
    }
    batches_.back().indexCount += batch.indexCount;
    const auto part = sink.Indices().subspan(batch.firstIndex, batch.indexCount);
    indices_.insert(indices_.end(), part.begin(), part.end());
}

}  // namespace engine
