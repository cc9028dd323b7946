#pragma once

#include "engine/base/matrix.h"
#include "engine/render/bitmap.h"
#include "engine/render/draw_list.h"

#include <memory>
#include <span>

namespace engine {

class PostProfile;
class Window;

// One look at the world, or at an overlay.
struct DrawView {
    // What to draw of the sink's vertices: its own batches, or fewer that give the same picture.
    std::span<const DrawSink::Batch> batches;
    std::span<const std::uint32_t> indices;
    Matrix4 worldToClip;
    // The part of the picture that it fills.
    Rect pixels;
    bool isClearing = false;
    Color clearColor;
};

// What the driver tells of itself.
struct GraphicsFacts {
    std::string name = "None", vendor = "None", interface = "None", shaderLevel = "0";
    // 0 where it doesn't say.
    int memoryMegabytes = 0;
    // What textures take of it at the moment.
    std::size_t textureBytes = 0;
};

// Turns sinks into pixels. The picture is drawn into a buffer of its own size, and copied to the window at
// the end.
class GraphicsDevice {
public:
    // Null when the window has no graphics context. The window must outlive it.
    static std::unique_ptr<GraphicsDevice> Create(Window& window);
    virtual ~GraphicsDevice() = default;

    // `seconds` drives moving shaders. Without a profile colours above 1 are cut off at once.
    virtual void BeginPicture(int width, int height, float seconds, const PostProfile* profile) = 0;
    virtual void Draw(const DrawView& view, const DrawSink& sink) = 0;
    // All cameras have drawn: the profile is applied, and what follows lies over it.
    virtual void EndScene() {}
    // Shows it in the window.
    virtual void EndPicture() = 0;
    // Returns once all of it is drawn: for measurements.
    virtual void Finish() {}
    // The last one; empty before the first.
    virtual Bitmap ReadPicture() = 0;
    virtual GraphicsFacts Facts() const { return {}; }
};

}  // namespace engine
