#pragma once

#include "engine/base/event.h"
#include "engine/base/function_ref.h"
#include "engine/render/bitmap.h"
#include "engine/render/draw_list.h"
#include "engine/render/draw_order.h"
#include "engine/render/joined_draws.h"

#include <functional>

namespace engine {

struct DrawView;
class GraphicsDevice;
class Lights;
class Occluder;
class SpriteRenderer;

enum class PassMoment : std::uint8_t {
    // For each camera, over what it drew.
    AfterTransparents,
    // Once, over the whole finished picture; x and y are its pixels from the bottom left.
    AfterPicture,
};

// All that a world draws: world.Module<DrawSystem>(). In the frame's place Draw it goes through the cameras
// in their order, then the overlay canvases, then the extra passes. Without a device nothing is drawn.
class DrawSystem {
public:
    explicit DrawSystem(World& world);

    // Draws with this device from now on. It must outlive the world, or be taken away with null.
    void SetDevice(GraphicsDevice* device) { device_ = device; }
    GraphicsDevice* Device() const { return device_; }

    // Before a picture is drawn, and only then: whoever makes something to be drawn does it here.
    Event<> beforePicture;

    // The last finished picture: right after World::Step, or after waiting for the end of the frame. Empty
    // without a device.
    Bitmap Capture();
    // As PNG. False, with a line in the log, when there is no picture or the file can't be written.
    bool CaptureScreen(const std::filesystem::path& file);

    // Lower orders run first. Ends with the returned subscription.
    using Pass = std::function<void(DrawSink&)>;
    [[nodiscard]] Subscription AddPass(PassMoment moment, Pass pass);

    // Draws all cameras now; the frame does it by itself.
    void DrawPicture();

    // Of the last picture.
    struct Counts {
        int items = 0, drawn = 0, drawCalls = 0;
        std::size_t vertices = 0;
    };
    const Counts& LastCounts() const { return counts_; }

private:
    friend class DrawItem;
    friend class DrawShift;
    friend class Occluder;
    friend class SortingGroup;

    void DrawCamera(const Camera& camera);
    void DrawOverlay();
    void Show(DrawView& view, bool isFlat);
    // Lists what the camera sees, or the overlay canvases without one, and puts it into the sink in order.
    void Fill(const Camera* camera);
    struct View {
        // Null for the overlay canvases.
        const Camera* camera = nullptr;
        Rect area;
        // What lies outside the area isn't seen.
        bool isFlat = false;
    };
    static bool IsSeen(const DrawItem& item, const View& view);
    // Brings the item's group and shift up to date.
    void FindHolders(DrawItem& item);
    const DrawShift* ShiftOf(const SceneObject& object);
    std::uint32_t BlockOf(SortingGroup* group);
    void DrawBlock(std::uint32_t block);
    // Puts the occluders that the camera sees into the sink, all in one call.
    void DrawCovers(const Camera& camera, const Rect& view);
    // Draws what stands at this height of the ground, without the parts that an occluder hides.
    void DrawStanding(float foot, Clip::Step step, FunctionRef<void()> draw);
    // The same for a whole figure, whose hidden parts shine through.
    void DrawFigure(float foot, FunctionRef<void()> draw);
    bool IsCovered(float foot, std::span<const Vertex> corners) const;
    void DrawItemOf(const DrawOrder::Entry& entry);
    void Carry(const DrawItem& item, std::size_t firstVertex, std::size_t firstBatch);
    void Light(const DrawItem& item, std::size_t firstVertex);

    World& world_;
    GraphicsDevice* device_ = nullptr;
    std::vector<DrawItem*> items_;
    // Sorting groups and draw shifts: what holds other things.
    int holderCount_ = 0;
    std::uint32_t holderChanges_ = 1;
    // The last root that was asked, and its shift.
    const SceneObject* shiftRoot_ = nullptr;
    const DrawShift* rootShift_ = nullptr;
    std::uint32_t shiftChanges_ = 0;
    Counts counts_;
    Event<DrawSink&> afterTransparents_, afterPicture_;

    struct Cover {
        const Occluder* occluder;
        // From here on known from the first picture on: they stand still.
        Ref<SpriteRenderer> sprite;
        Rect area;
        float foot = 0;
    };
    std::vector<Cover> occluders_;
    // Those that the camera sees.
    std::vector<const Cover*> covers_;
    // While there are covers, what stands on the ground is drawn at a z of its own: the farther up, the
    // farther away.
    float nearestDepth_ = 0, farthestDepth_ = 0, lowestFoot_ = 0, depthPerUnit_ = 0;
    // By block.
    std::vector<const SortingGroup*> groups_;

    DrawOrder order_;
    DrawSink sink_;
    JoinedDraws joined_;
    std::uint32_t blockCount_ = 0;
    std::uint64_t list_ = 0;
    // Null while the scene has no light.
    const Lights* lights_ = nullptr;
};

}  // namespace engine
