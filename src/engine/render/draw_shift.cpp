/*
 * Counts live shifts and numbers each change, so that the draw system knows when its remembered
 * holders are out of date.
 */
#include "engine/render/draw_shift.h"

#include "engine/render/draw_system.h"
#include "engine/scene/world.h"

namespace engine {

void DrawShift::OnLiveChanged(bool isLive) {
    DrawSystem& system = World().Module<DrawSystem>();
    system.holderCount_ += isLive ? 1 : -1;
    ++system.holderChanges_;
}

}  // namespace engine
