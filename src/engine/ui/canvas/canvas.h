#pragma once

#include "engine/base/rect.h"
#include "engine/scene/component.h"

#include <cstdint>
#include <memory>

namespace engine {

class Camera;
class CanvasContent;

enum class CanvasMode {
    // Above all cameras; world x and y are screen pixels.
    Overlay,
    // Stands before its camera and fills its view; without a camera it acts as an overlay.
    Camera,
    // Placed in the world like a sprite; without a camera it uses the main one.
    World,
};

// Draws all graphics below it, in the order of the tree: parents first, the last sibling on top. In the list
// of its camera the whole canvas is one item. A canvas inside another draws in place, unless it overrides
// sorting.
class Canvas : public Component {
public:
    // Has its size before anything on it wakes up.
    static constexpr int kOrder = -10000;

    Canvas();
    ~Canvas() override;

    // Mode, camera and distance count on the outermost canvas only.
    CanvasMode Mode() const { return mode_; }
    void SetMode(CanvasMode mode);
    engine::Camera* Camera() const { return camera_.Get(); }
    void SetCamera(Ref<engine::Camera> camera) { camera_ = std::move(camera); }
    float PlaneDistance() const { return planeDistance_; }
    void SetPlaneDistance(float distance) { planeDistance_ = distance; }

    // Among overlay canvases and in a camera's list alike. On an inner canvas they count while it overrides.
    std::int32_t SortingLayer() const { return sortingLayer_; }
    void SetSortingLayer(std::int32_t layerId) { sortingLayer_ = layerId; }
    std::string SortingLayerName() const;
    void SetSortingLayerName(const std::string& name);
    std::int32_t SortingOrder() const { return sortingOrder_; }
    void SetSortingOrder(std::int32_t order) { sortingOrder_ = order; }
    // Masks above it don't cut it then: lists and hints that pop up out of a scroll view show whole.
    bool OverridesSorting() const { return overridesSorting_; }
    void SetOverridesSorting(bool overrides);

    // Edges of pictures lie on whole pixels.
    bool IsPixelPerfect() const { return isPixelPerfect_; }
    void SetPixelPerfect(bool isPixelPerfect);

    // The outermost canvas above, or itself.
    Canvas& Root() const;
    bool IsRoot() const { return &Root() == this; }
    // The camera that points on this canvas are seen through; null for overlays, where world x and y are
    // pixels.
    engine::Camera* EventCamera() const;
    bool IsOverlay() const { return Root().mode_ != CanvasMode::World && !EventCamera(); }
    // Screen pixels for one unit of the root canvas.
    float ScaleFactor() const { return Root().scaleFactor_; }

    // Gives the root canvas its size and place for the present screen and camera. Done every frame, in the
    // late step between what moves cameras and what follows places on canvases (see kCanvasFitOrder), and
    // before drawing.
    void Fit();
    // Something came, went or changed places below: the list of what is drawn is made anew.
    void MarkContent();

    void OnAttached() override;
    void OnCreate() override { Fit(); }
    void OnLiveChanged(bool isLive) override;

private:
    friend class Canvases;
    friend class CanvasContent;
    friend class HitTester;
    bool IsItem() const { return overridesSorting_ || IsRoot(); }

    CanvasMode mode_ = CanvasMode::Overlay;
    Ref<engine::Camera> camera_;
    float planeDistance_ = 100;
    std::int32_t sortingLayer_ = 0;
    std::int32_t sortingOrder_ = 0;
    bool overridesSorting_ = false;
    bool isPixelPerfect_ = false;
    float scaleFactor_ = 1;
    std::unique_ptr<CanvasContent> content_;
};

// Marks the canvas that draws this object, if there is one.
void MarkCanvasOf(const SceneObject& object);

// Late hooks with a lower order number move cameras; those with a higher one find camera canvases in their
// place.
inline constexpr int kCanvasFitOrder = 950;

}  // namespace engine
