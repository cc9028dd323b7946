#pragma once

#include "engine/base/color.h"
#include "engine/base/event.h"
#include "engine/scene/world.h"
#include "engine/ui/pointer/pointer_event.h"

#include <vector>

namespace engine {

class Canvas;
class Graphic;
class SceneObject;

// All canvases of a world and what happens to them before they are drawn: `world.Module<Canvases>()`.
class Canvases {
public:
    explicit Canvases(World& world);

    // Rebuilds every marked layout and prepares every marked text, now. Does not raise preDraw.
    void UpdateAll();

    // Once a frame, when the layouts are done and just before the meshes are made. What listeners change is
    // laid out again and shows in the same frame.
    Event<> preDraw;

    // Everything that pointers can hit under a point, topmost first: overlay canvases, then those of the
    // cameras from the last drawn to the first. Appends to `hits`.
    void CollectHits(Vector2 screenPoint, std::vector<PointerHit>& hits);

private:
    friend class Canvas;
    friend class Graphic;
    friend class CanvasFitting;

    void Join(Canvas& canvas);
    void Leave(Canvas& canvas);
    void MarkPrepare(Graphic& graphic);
    void FadeTint(Graphic& graphic, const Color& tint, float seconds);

    void FitAll();
    void StepFades(float seconds);
    void PrepareTexts();
    void BeforeDraw();

    struct TintFade {
        Ref<Graphic> graphic;
        Color from, to;
        float elapsed, seconds;
    };
    // Where a canvas stands among those that can be hit.
    struct Rank {
        Canvas* canvas;
        int camera;
        int layer;
        std::int32_t order;
        float depth;
        std::int32_t id;
    };

    World& world_;
    std::vector<Canvas*> canvases_;
    std::vector<Ref<Graphic>> marked_, spare_;
    std::vector<TintFade> fades_;
    std::vector<Rank> ranks_;
    Ref<SceneObject> fitting_;
    Receiver receiver_;
};

}  // namespace engine
