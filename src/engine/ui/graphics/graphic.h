#pragma once

#include "engine/base/color.h"
#include "engine/base/rect.h"
#include "engine/scene/component.h"
#include "engine/ui/graphics/graphic_mesh.h"

namespace engine {

class Camera;
class Canvas;
class Canvases;
class CanvasContent;
class RectTransform;

// Anything that draws itself on a canvas. Adding one makes the object's transform a rectangle.
//
// A graphic fills its own mesh when somebody marked it, or when its rectangle changed size; moving it or
// fading a group above costs no new mesh.
class Graphic : public Component {
public:
    const engine::Color& Color() const { return color_; }
    // No layout is touched.
    void SetColor(const engine::Color& color);
    void SetAlpha(float alpha) { SetColor(color_.WithAlpha(alpha)); }
    // None draws with the interface's own material. It is shared: copy before you change it.
    engine::Material* Material() const { return material_.Get(); }
    void SetMaterial(Ref<engine::Material> material);

    // Off: the pointer passes through.
    bool IsPointerTarget() const { return isPointerTarget_; }
    void SetPointerTarget(bool isTarget) { isPointerTarget_ = isTarget; }
    // Off: masks above don't cut it.
    bool IsMaskable() const { return isMaskable_; }
    void SetMaskable(bool isMaskable);

    // Laid over the colour by the widget that shows its state here. 0 seconds is at once; fades run on
    // unscaled time.
    const engine::Color& Tint() const { return tint_; }
    void SetTint(const engine::Color& tint, float seconds = 0);

    // What lies on this graphic is drawn so much further, in its units; nothing really moves. So a caption
    // sinks with its pressed button.
    void SetContentShift(Vector2 shift) { contentShift_ = shift; }

    RectTransform& Rect() const;
    // The nearest canvas above, active or not; null outside every canvas.
    engine::Canvas* Canvas() const;
    // The local rectangle; on a pixel-perfect canvas its edges are moved to whole pixels.
    engine::Rect PixelRect() const;

    // Something changed: the mesh alone, the wanted size alone, or both. Can be called at any time, also on
    // inactive objects and templates.
    void MarkMesh();
    void MarkLayout();
    void MarkAll();

    // ---- for subclasses
    // Builds the mesh, which is empty and uses MainTexture and the graphic's material. The alpha of groups
    // above is laid over it later.
    virtual void OnPopulateMesh(GraphicMesh& mesh);
    virtual Texture* MainTexture() const { return nullptr; }
    // Runs before drawing, and when all canvases are updated, if somebody called RequestPrepare: here texts
    // tell of their change. It may change layouts and other graphics.
    virtual void OnPrepare() {}
    // Whether a point inside the rectangle counts as a hit.
    virtual bool Raycast(Vector2 screenPoint, Camera* camera);
    // Whether the picture shows anything at a local point within its rectangle: as a mask's shape it lets
    // only such points be hit.
    virtual bool IsVisibleAt(Vector2 /*local*/) const { return true; }

    // Fills the mesh at once if it is out of date, and hands it out.
    GraphicMesh& Mesh();
    // The mesh was changed in place: it is drawn so until the next mark.
    void UploadMesh();

    void OnAttached() override;
    void OnLiveChanged(bool isLive) override;

protected:
    Graphic() = default;
    void RequestPrepare();

private:
    friend class engine::Canvases;
    friend class engine::CanvasContent;

    engine::Color color_, tint_;
    Vector2 contentShift_;
    // Who draws it at present.
    Ref<engine::Canvas> listedIn_;
    Ref<engine::Material> material_;
    bool isPointerTarget_ = true;
    bool isMaskable_ = true;
    bool isMeshMarked_ = true;
    bool isPrepareMarked_ = false;
    // Counts up with each new mesh, so that the canvas sees it.
    std::uint32_t meshCount_ = 0;
    Vector2 meshSize_, meshPivot_;
    GraphicMesh mesh_;
};

}  // namespace engine
