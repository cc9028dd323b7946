#pragma once

#include "engine/base/gradient.h"
#include "engine/render/band.h"
#include "engine/render/renderer.h"

namespace engine {

// A band behind a moving object. The place is taken once a frame, before drawing, so a pooled trail may start
// to emit while it is still parked far away: the first place after activation or Clear begins a new line.
class TrailRenderer : public Renderer {
public:
    TrailRenderer() { item_.isCarried = false; }

    // Seconds of scaled time that a point lives.
    float lifeSeconds = 5;
    bool isEmitting = true;
    float startWidth = 1, endWidth = 0;
    // Scales both widths.
    float widthFactor = 1;
    // Points closer than this to the last one move it.
    float minDistance = 0.1f;

    const Gradient& Colors() const { return colors_; }
    void SetColors(Gradient gradient) { colors_ = std::move(gradient); }

    void Clear();
    int PointCount() const { return static_cast<int>(points_.size()); }

    void OnLiveChanged(bool isLive) override;
    engine::Bounds Bounds() const override;
    void PrepareDraw() override;
    void Draw(DrawSink& sink) override;

private:
    friend class Effects;
    struct Point {
        Vector3 place;
        double time;
        // No band leads to it from the point before.
        bool isStart;
    };
    void Sample(double now);

    std::vector<Point> points_;
    Gradient colors_;
    bool beginsAnew_ = true;
    std::vector<Vertex> vertices_;
    std::vector<std::uint16_t> indices_;
    std::vector<BandPoint> band_;
};

}  // namespace engine
