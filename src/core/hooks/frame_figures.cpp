/*
 * Collects values per frame and hands them to profiler counters. Publish first calls EnsureFrame,
 * so values left from an earlier frame are zeroed, not published.
 */
#include "core/hooks/frame_figures.h"

#include "engine/scene/world.h"

namespace game {

FrameFigures::Figure::Figure(FrameFigures& owner, std::string_view name, Kind kind, std::string_view category)
    : counter_(category, name, kind == Kind::Nanoseconds ? CounterUnit::Nanoseconds : CounterUnit::Count),
      kind_(kind) {
    // The owner keeps this raw address, so a figure must neither move nor die while its owner is
    // in use.
    owner.figures_.push_back(this);
}

void FrameFigures::EnsureFrame() {
    const World* world = World::TryCurrent();
    const std::int32_t frame = world ? world->Clock().Frame() : 0;
    // The exchange stores the new frame even when it leaves early.
    if (std::exchange(frame_, frame) == frame) return;
    for (Figure* figure : figures_)
        if (figure->kind_ != Figure::Kind::Level) figure->value_ = 0;
}

void FrameFigures::Publish() {
    EnsureFrame();
    for (Figure* figure : figures_) figure->counter_.Set(figure->value_);
}

void FrameFigures::Reset() {
    frame_ = -1;
    for (Figure* figure : figures_) {
        figure->value_ = 0;
        figure->counter_.Set(0);
    }
}

}  // namespace game
