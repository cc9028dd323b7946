#include "engine/render/draw_system.h"

#include "engine/base/log.h"
#include "engine/render/camera.h"
#include "engine/render/graphics_device.h"
#include "engine/render/light.h"
#include "engine/render/post_volume.h"
#include "engine/render/sorting_group.h"
#include "engine/render/sorting_layers.h"
#include "engine/scene/world.h"
#include "engine/window/screen.h"

namespace engine {

// The ground may go dark; what stands or flies on it must stay easy to read.
constexpr float kLeastFigureLight = 0.9f;
namespace {

// An entry's payload: an item's index, or the number of an inner block.
constexpr std::uint32_t kIsBlock = 0x80000000u;

bool Overlaps(const Bounds& bounds, const Rect& view) {
    const Vector3 min = bounds.Min(), max = bounds.Max();
    return max.x >= view.x && min.x <= view.XMax() && max.y >= view.y && min.y <= view.YMax();
}

}  // namespace

DrawSystem::DrawSystem(World& world) : world_(world) {
    world.AddToFrame(FramePlace::Draw, 0, [this] { DrawPicture(); });
}

void DrawSystem::DrawPicture() {
    if (!device_) return;
    counts_ = {};
    counts_.items = static_cast<int>(items_.size());
    for (DrawItem* item : items_) item->owner_.PrepareDraw();
    const Lights& lights = world_.Module<Lights>();
    lights_ = lights.IsEmpty() ? nullptr : &lights;
    lastLitRank_ = sorting_layers::RankOf(sorting_layers::IdOf("FG"));
    firstFigureRank_ = sorting_layers::RankOf(sorting_layers::IdOf("Unit"));
    const Screen& screen = world_.Module<Screen>();
    device_->BeginPicture(screen.Width(), screen.Height(), static_cast<float>(world_.Clock().Time()),
                          PostVolume::Current(world_));
    for (const Camera* camera : world_.Module<Cameras>().Live()) DrawCamera(*camera);
    device_->EndScene();
    DrawOverlay();
    device_->EndPicture();
}

void DrawSystem::DrawCamera(const Camera& camera) {
    Fill(&camera);
    afterTransparents_.RaiseLogged(sink_);
    DrawView view;
    view.worldToClip = camera.ProjectionMatrix() * camera.ViewMatrix();
    view.pixels = camera.PixelRect();
    view.isClearing = camera.isClearing && camera.kind == CameraKind::Base;
    view.clearColor = camera.clearColor;
    Show(view);
}

void DrawSystem::DrawOverlay() {
    Fill(nullptr);
    afterPicture_.RaiseLogged(sink_);
    if (sink_.Batches().empty()) return;
    const Vector2 size = world_.Module<Screen>().Size();
    DrawView view;
    view.worldToClip = Matrix4::Orthographic(0, size.x, 0, size.y, -10000, 10000);
    view.pixels = {0, 0, size.x, size.y};
    Show(view);
}

void DrawSystem::Show(const DrawView& view) {
    counts_.drawCalls += static_cast<int>(sink_.Batches().size());
    counts_.vertices += sink_.Vertices().size();
    device_->Draw(view, sink_);
}

void DrawSystem::Fill(const Camera* camera) {
    order_.Clear();
    sink_.Restart(camera);
    blockCount_ = 1;
    ++list_;
    const Rect view = camera ? camera->WorldRect() : Rect{};
    for (std::uint32_t i = 0; i < items_.size(); ++i) {
        DrawItem& item = *items_[i];
        if (!IsSeen(item, camera, view)) continue;
        const std::uint32_t block = groupCount_ > 0 ? BlockOf(GroupOf(item)) : 0;
        order_.Add(block, sorting_layers::RankOf(item.sortingLayer), item.order, item.bounds.center.z,
                   item.id_, i);
        ++counts_.drawn;
    }
    order_.Sort();
    DrawBlock(0);
}

bool DrawSystem::IsSeen(const DrawItem& item, const Camera* camera, const Rect& view) const {
    if (!camera) return item.target == DrawTarget::Overlay;
    if (item.target == DrawTarget::Overlay) return false;
    if (item.target == DrawTarget::OneCamera ? item.camera.Get() != camera
                                             : !camera->Draws(item.object_->Layer()))
        return false;
    if (item.isAlwaysVisible || !camera->isOrthographic || Overlaps(item.bounds, view)) return true;
    // The view's box tells nothing for a camera that looks down on a stage with depth.
    return !Approximately(camera->Transform().Rotation() * Vector3{0, 0, 1}, Vector3{0, 0, 1});
}

SortingGroup* DrawSystem::GroupOf(DrawItem& item) const {
    const std::uint32_t moves = item.object_->Transform().MoveCount();
    if (item.seenGroups_ != groupChanges_ || item.seenMoves_ != moves) {
        item.group_ = SortingGroup::Nearest(item.object_);
        item.seenGroups_ = groupChanges_;
        item.seenMoves_ = moves;
    }
    return item.group_;
}

// A group enters its own outer block when the first thing of it is seen.
std::uint32_t DrawSystem::BlockOf(SortingGroup* group) {
    if (!group) return 0;
    if (group->listed_ == list_) return group->block_;
    // Beyond that groups fall apart, which nobody will see among so many.
    if (blockCount_ == DrawOrder::kMostBlocks) return 0;
    SortingGroup* outer = group->sortsAtRoot ? nullptr : SortingGroup::Nearest(group->Object().Parent());
    const std::uint32_t outerBlock = BlockOf(outer);
    group->listed_ = list_;
    group->block_ = blockCount_++;
    order_.Add(outerBlock, sorting_layers::RankOf(group->SortingLayer()), group->SortingOrder(),
               group->Transform().Position().z, group->InstanceId(), group->block_ | kIsBlock);
    return group->block_;
}

void DrawSystem::DrawBlock(std::uint32_t block) {
    for (const DrawOrder::Entry& entry : order_.Block(block)) {
        if (entry.payload & kIsBlock)
            DrawBlock(entry.payload & ~kIsBlock);
        else
            DrawItemOf(entry);
    }
}

void DrawSystem::DrawItemOf(const DrawOrder::Entry& entry) {
    DrawItem& item = *items_[entry.payload];
    const std::size_t first = sink_.Vertices().size();
    item.owner_.Draw(sink_);
    if (!lights_ || !item.isLit || sorting_layers::RankOf(item.sortingLayer) > lastLitRank_) return;
    const float least = sorting_layers::RankOf(item.sortingLayer) >= firstFigureRank_ ? kLeastFigureLight : 0;
    // By vertex: pictures are small beside what a lamp reaches.
    for (Vertex& vertex : sink_.VerticesFrom(first)) {
        const Color light = lights_->At(vertex.position.XY());
        vertex.color = vertex.color * Color{std::max(light.r, least), std::max(light.g, least),
                                            std::max(light.b, least), light.a};
    }
}

Bitmap DrawSystem::Capture() {
    return device_ ? device_->ReadPicture() : Bitmap();
}

bool DrawSystem::CaptureScreen(const std::filesystem::path& file) {
    try {
        const Bitmap picture = Capture();
        if (picture.IsEmpty()) {
            LogWarning("No picture was drawn, so '" + file.string() + "' was not written.");
            return false;
        }
        picture.Save(file);
        return true;
    } catch (const Error& error) {
        LogError("The picture '" + file.string() + "' could not be written: " + error.Message());
        return false;
    }
}

Subscription DrawSystem::AddPass(PassMoment moment, Pass pass) {
    return (moment == PassMoment::AfterTransparents ? afterTransparents_ : afterPicture_)
        .Subscribe(std::move(pass));
}

}  // namespace engine
