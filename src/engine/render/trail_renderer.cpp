#include "engine/render/trail_renderer.h"

#include "engine/registry/register.h"
#include "engine/render/effects.h"

namespace engine {

void TrailRenderer::OnLiveChanged(bool isLive) {
    Renderer::OnLiveChanged(isLive);
    std::vector<TrailRenderer*>& live = World().Module<Effects>().trails_;
    if (isLive)
        live.push_back(this);
    else
        std::erase(live, this);
    Clear();
}

void TrailRenderer::Clear() {
    points_.clear();
    beginsAnew_ = true;
}

void TrailRenderer::Sample(double now) {
    const auto firstYoung = std::find_if(points_.begin(), points_.end(), [&](const Point& point) {
        return now - point.time < static_cast<double>(lifeSeconds);
    });
    points_.erase(points_.begin(), firstYoung);
    if (!isEmitting) {
        beginsAnew_ = true;
        return;
    }
    const Vector3 place = Transform().Position();
    if (beginsAnew_ || points_.empty()) {
        points_.push_back({place, now, true});
        beginsAnew_ = false;
        return;
    }
    // The last point moves with the object until it is far enough from the one before.
    Point& head = points_.back();
    const bool isLoose = !head.isStart && points_.size() > 1 &&
                         Distance(points_[points_.size() - 2].place, head.place) < minDistance;
    if (isLoose) {
        head.place = place;
        head.time = now;
    } else if (!(head.place == place)) {
        points_.push_back({place, now, false});
    }
}

void TrailRenderer::PrepareDraw() {
    vertices_.clear();
    indices_.clear();
    const double now = World().Clock().Time();
    for (std::size_t begin = 0; begin < points_.size();) {
        std::size_t end = begin + 1;
        while (end < points_.size() && !points_[end].isStart) ++end;
        band_.clear();
        for (std::size_t i = begin; i < end; ++i) {
            const float age = std::clamp(
                static_cast<float>((now - points_[i].time) / static_cast<double>(lifeSeconds)), 0.0f, 1.0f);
            band_.push_back({points_[i].place, (startWidth + (endWidth - startWidth) * age) * widthFactor,
                             colors_.Evaluate(age), age});
        }
        AddBand(band_, {}, vertices_, indices_);
        begin = end;
    }
    item_.bounds = BoundsOf(vertices_);
}

engine::Bounds TrailRenderer::Bounds() const {
    engine::Bounds bounds{Transform().Position(), {}};
    for (const Point& point : points_) bounds = bounds.Including({point.place, {}});
    const float reach = std::max(startWidth, endWidth) * widthFactor / 2;
    bounds.extents += Vector3{reach, reach, 0};
    return bounds;
}

void TrailRenderer::Draw(DrawSink& sink) {
    DrawState state = StateFor(nullptr);
    if (!state.materialProperties) state.materialProperties = &SoftEdges();
    sink.AddTriangles(state, vertices_, indices_);
}

REGISTER_TYPE(TrailRenderer)
    .Base<Renderer>()
    .Field("lifeSeconds", &TrailRenderer::lifeSeconds)
    .Field("isEmitting", &TrailRenderer::isEmitting)
    .Field("startWidth", &TrailRenderer::startWidth)
    .Field("endWidth", &TrailRenderer::endWidth)
    .Field("widthFactor", &TrailRenderer::widthFactor)
    .Field("minDistance", &TrailRenderer::minDistance)
    .Property("colors", &TrailRenderer::Colors, &TrailRenderer::SetColors);

}  // namespace engine
