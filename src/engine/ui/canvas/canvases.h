#pragma once

#include "engine/base/color.h"
#include "engine/base/event.h"
#include "engine/scene/world.h"
#include "engine/ui/pointer/pointer_event.h"

#include <compare>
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
    void FillContents();

    struct TintFade {
        Ref<Graphic> graphic;
        Color from, to;
        float elapsed, seconds;
    };
    // What decides the order within one camera's list, as in drawing.
    struct Place {
        int layer;
        std::int32_t order;
        float nearness;
        std::int32_t id;
        auto operator<=>(const Place&) const = default;
    };
    // Where a canvas that was hit stands: the sorting groups around it from the outermost in, then its own
    // place.
    struct Rank {
        int camera;
        std::vector<Place> places;
        std::vector<PointerHit> hits;
    };
    static std::vector<Place> PlacesOf(const Canvas& canvas);
    // Its place among the cameras, the last drawn highest; −1 when none shows it.
    int CameraOf(const Canvas& canvas) const;

    World& world_;
    std::vector<Canvas*> canvases_;
    std::vector<Ref<Graphic>> marked_, spare_;
    std::vector<TintFade> fades_;
    Ref<SceneObject> fitting_;
    Receiver receiver_;
};

}  // namespace engine
