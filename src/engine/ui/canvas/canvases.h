#pragma once

#include "engine/base/event.h"
#include "engine/scene/world.h"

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

    // Once a frame, when the layouts are done and just before the meshes are made. What listeners change is laid
    // out again and shows in the same frame.
    Event<> preDraw;

    // Live canvases that are an item of their own: roots, and inner ones that override sorting.
    const std::vector<Canvas*>& Items();
    // Overlay canvases from the lowest to the topmost.
    const std::vector<Canvas*>& Overlays();

private:
    friend class Canvas;
    friend class Graphic;
    friend class CanvasContent;

    void Join(Canvas& canvas);
    void Leave(Canvas& canvas);
    void MarkPrepare(Graphic& graphic);
    void FitAll();
    void PrepareTexts();
    void BeforeDraw();

    World& world_;
    std::vector<Canvas*> canvases_;
    std::vector<Canvas*> items_;
    std::vector<Canvas*> overlays_;
    std::vector<Ref<Graphic>> marked_, preparing_;
    Receiver receiver_;
};

}  // namespace engine
