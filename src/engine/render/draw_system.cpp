/*
 * Turns the world's draw items into batches for the device, one view after another: the cameras
 * first, then the overlay. For each view Fill lists the visible items and their groups, sorts them
 * and walks the blocks from the outermost inwards, while the items write into one shared sink;
 * Show then hands the sink to the device. Each Fill restarts the sink, the order and the block
 * numbers, so a view must be shown before the next is filled. Where occluders are seen, figures
 * get a depth from the height of their feet, so that covers can hide them.
 */
#include "engine/render/draw_system.h"

#include "engine/base/log.h"
#include "engine/render/camera.h"
#include "engine/render/draw_shift.h"
#include "engine/render/graphics_device.h"
#include "engine/render/light.h"
#include "engine/render/occluder.h"
#include "engine/render/post_volume.h"
#include "engine/render/sorting_group.h"
#include "engine/render/sorting_layers.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/world.h"
#include "engine/window/screen.h"

namespace engine {

// Of a figure's parts behind a tree: enough to tell who it is, and that the tree is in front.
constexpr float kCoveredOpacity = 0.5f;
namespace {

// An entry's payload: an item's index, or the number of an inner block.
constexpr std::uint32_t kIsBlock = 0x80000000u;

// A camera that looks down on a stage with depth sees things elsewhere than at their x and y.
bool LooksStraight(const Camera& camera) {
    return camera.isOrthographic &&
           Approximately(camera.Transform().Rotation() * Vector3{0, 0, 1}, Vector3{0, 0, 1});
}

Rect AreaOf(const Bounds& bounds) {
    return Rect::FromMinMax(bounds.Min().XY(), bounds.Max().XY());
}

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
    // Comes before the items are counted, since listeners may still make things to be drawn.
    beforePicture.RaiseLogged();
    counts_ = {};
    counts_.items = static_cast<int>(items_.size());
    // All items are prepared, seen or not, before IsSeen reads their bounds. The list must not
    // grow or shrink during this loop.
    for (DrawItem* item : items_) item->owner_.PrepareDraw();
    const Lights& lights = world_.Module<Lights>();
    // Null spares DrawItemOf the lighting, so a scene without lights keeps its full colours
    // instead of turning black.
    lights_ = lights.IsEmpty() ? nullptr : &lights;
    const Screen& screen = world_.Module<Screen>();
    device_->BeginPicture(screen.Width(), screen.Height(), static_cast<float>(world_.Clock().Time()),
                          PostVolume::Current(world_));
    for (const Camera* camera : world_.Module<Cameras>().Live()) DrawCamera(*camera);
    // The overlay follows the end of the scene, so it lies over the cameras' finished picture.
    device_->EndScene();
    DrawOverlay();
    device_->EndPicture();
}

void DrawSystem::DrawCamera(const Camera& camera) {
    Fill(&camera);
    // The passes write into the sink after the sorted items and so lie over them. They run once
    // for each camera.
    afterTransparents_.RaiseLogged(sink_);
    DrawView view;
    view.worldToClip = camera.ProjectionMatrix() * camera.ViewMatrix();
    view.pixels = camera.PixelRect();
    // An overlay camera never clears, or it would wipe out what the cameras before it drew.
    view.isClearing = camera.isClearing && camera.kind == CameraKind::Base;
    view.clearColor = camera.clearColor;
    Show(view, LooksStraight(camera));
}

void DrawSystem::DrawOverlay() {
    Fill(nullptr);
    afterPicture_.RaiseLogged(sink_);
    // With nothing to show the device is left alone. A camera has no such way out, as an empty
    // view may still have to clear.
    if (sink_.Batches().empty()) return;
    const Vector2 size = world_.Module<Screen>().Size();
    DrawView view;
    // One unit is one pixel, counted from the bottom left.
    view.worldToClip = Matrix4::Orthographic(0, size.x, 0, size.y, -10000, 10000);
    view.pixels = {0, 0, size.x, size.y};
    Show(view, true);
}

void DrawSystem::Show(DrawView& view, bool isFlat) {
    view.batches = sink_.Batches();
    view.indices = sink_.Indices();
    // Batches are joined only where things are seen at their x and y. Joining replaces the batches
    // and indices, while the vertices stay those of the sink.
    if (isFlat) {
        joined_.Take(sink_);
        view.batches = joined_.Batches();
        view.indices = joined_.Indices();
    }
    // Counted after joining, so these are the calls that reach the device, summed over all views
    // of the picture.
    counts_.drawCalls += static_cast<int>(view.batches.size());
    counts_.vertices += sink_.Vertices().size();
    device_->Draw(view, sink_);
}

void DrawSystem::Fill(const Camera* camera) {
    order_.Clear();
    sink_.Restart(camera);
    // Block 0 is the outermost and belongs to no group, hence the null in front: a group's block
    // number is also its index in groups_.
    blockCount_ = 1;
    groups_.assign(1, nullptr);
    // A new number makes the blocks that groups remember from earlier lists invalid, without a
    // visit to each group.
    ++list_;
    View view{.camera = camera};
    if (camera) {
        view.area = camera->WorldRect();
        view.isFlat = LooksStraight(*camera);
    }
    for (std::uint32_t i = 0; i < items_.size(); ++i) {
        DrawItem& item = *items_[i];
        if (!IsSeen(item, view)) continue;
        // Must come before BlockOf, which reads the group that is found here.
        FindHolders(item);
        order_.Add(BlockOf(item.group_), sorting_layers::RankOf(item.sortingLayer), item.order,
                   item.bounds.center.z, item.id_, i);
        ++counts_.drawn;
    }
    // After the last Add, because DrawBlock looks up blocks by bisection.
    order_.Sort();
    // Perspective cameras and the overlay leave this empty, and DrawBlock then draws everything
    // without depths of its own.
    covers_.clear();
    if (camera && camera->isOrthographic) DrawCovers(*camera, view.area);
    DrawBlock(0);
}

bool DrawSystem::IsSeen(const DrawItem& item, const View& view) {
    // Overlay items and cameras exclude each other: with a camera an overlay item gives false, and
    // without one everything else does.
    if (!view.camera || item.target == DrawTarget::Overlay)
        return !view.camera && item.target == DrawTarget::Overlay;
    // First, since it needs nothing but the item itself.
    if (view.isFlat && !item.isAlwaysVisible && !Overlaps(item.bounds, view.area)) return false;
    // An item meant for one camera goes by that camera alone; its object's layer isn't asked.
    return item.target == DrawTarget::OneCamera ? item.camera.Get() == view.camera
                                                : view.camera->Draws(item.object_->Layer());
}

// Most neighbours in the list belong to one figure.
const DrawShift* DrawSystem::ShiftOf(const SceneObject& object) {
    const SceneObject* root = &object;
    while (root->Parent()) root = root->Parent();
    // The answer is kept for one root, and asked for again when another root comes or any holder
    // has changed.
    if (shiftRoot_ != root || shiftChanges_ != holderChanges_) {
        shiftRoot_ = root;
        shiftChanges_ = holderChanges_;
        const auto* found = root->TryGet<DrawShift>();
        rootShift_ = found && found->IsLive() ? found : nullptr;
    }
    return rootShift_;
}

void DrawSystem::FindHolders(DrawItem& item) {
    // Without any group or shift in the world there is nothing to search for, and old pointers
    // must not stay behind.
    if (holderCount_ == 0) {
        item.group_ = nullptr;
        item.shift_ = nullptr;
        return;
    }
    const std::uint32_t moves = item.object_->Transform().MoveCount();
    // The walk up the tree is repeated only if a holder came or went, or the object's own move
    // count differs.
    if (item.seenHolders_ == holderChanges_ && item.seenMoves_ == moves) return;
    item.group_ = SortingGroup::Nearest(item.object_);
    item.shift_ = ShiftOf(*item.object_);
    item.seenHolders_ = holderChanges_;
    item.seenMoves_ = moves;
}

// A group enters its own outer block when the first thing of it is seen.
std::uint32_t DrawSystem::BlockOf(SortingGroup* group) {
    if (!group) return 0;
    // Already entered in this list, so its entry must not be added a second time.
    if (group->listed_ == list_) return group->block_;
    // Beyond that groups fall apart, which nobody will see among so many.
    if (blockCount_ == DrawOrder::kMostBlocks) return 0;
    // The search starts at the parent, since from its own object the group could find itself and
    // never end.
    SortingGroup* outer = group->sortsAtRoot ? nullptr : SortingGroup::Nearest(group->Object().Parent());
    // Outer groups are entered first. The number is taken only after this call, which may use up
    // some itself.
    const std::uint32_t outerBlock = BlockOf(outer);
    group->listed_ = list_;
    group->block_ = blockCount_++;
    groups_.push_back(group);
    // The group stands in its outer block like a single item. The top bit tells its payload from
    // an item's index, so indices must stay below 0x80000000.
    order_.Add(outerBlock, sorting_layers::RankOf(group->SortingLayer()), group->SortingOrder(),
               group->SteadyDepth(), group->InstanceId(), group->block_ | kIsBlock);
    return group->block_;
}

void DrawSystem::DrawBlock(std::uint32_t block) {
    // Walks a span into the sorted list, so nothing may be added to the order while blocks are
    // drawn.
    for (const DrawOrder::Entry& entry : order_.Block(block)) {
        if (!(entry.payload & kIsBlock)) {
            const DrawItem& item = *items_[entry.payload];
            // What lies beside a figure, as its shadow does, lies on the ground.
            if (block == 0 && !covers_.empty() && item.shift_)
                DrawStanding(item.bounds.center.y, Clip::Step::DrawBehind, [&] { DrawItemOf(entry); });
            else
                DrawItemOf(entry);
            continue;
        }
        const std::uint32_t inner = entry.payload & ~kIsBlock;
        // Feet matter only where something can cover them. Without covers the order of the list
        // decides alone.
        const class Transform* foot = covers_.empty() ? nullptr : groups_[inner]->foot.Get();
        if (foot)
            DrawFigure(foot->Position().y, [&] { DrawBlock(inner); });
        else
            DrawBlock(inner);
    }
}

void DrawSystem::DrawCovers(const Camera& camera, const Rect& view) {
    // The view, and as much above and below it, share what the camera sees of depth.
    const float from = camera.Transform().Position().z + camera.nearPlane,
                range = camera.farPlane - camera.nearPlane;
    // A hundredth of the range is kept free at each end, so that no depth lies on a clipping
    // plane.
    nearestDepth_ = from + range * 0.01f;
    farthestDepth_ = from + range * 0.99f;
    lowestFoot_ = view.y - view.height;
    // Three view heights share the depths. A camera at z -10 that sees from 0 to 20 gives -9.8 to
    // 9.8; with a view from -1.8 to 1.8 the lowest foot is -5.4, and a foot at 0 gets depth 0.
    depthPerUnit_ = (farthestDepth_ - nearestDepth_) / (3 * view.height);
    for (Cover& cover : occluders_) {
        // Looked up once and then kept with its area and foot. An occluder without a sprite is
        // asked again for the next view.
        if (!cover.sprite) {
            cover.sprite = cover.occluder->TryGet<SpriteRenderer>();
            if (!cover.sprite) continue;
            cover.area = AreaOf(cover.sprite->Bounds());
            // An area from 0.75 to 1.75 with a share of 0.5 has its foot at 1.25.
            cover.foot = cover.area.y + cover.area.height * cover.occluder->footShare;
        }
        // A land that is hidden beneath another one hides nobody.
        if (!cover.sprite->IsLive() || !cover.area.Overlaps(view)) continue;
        // Draws the sprite directly and not by DrawItemOf, so neither light nor shift is applied
        // to it here.
        DrawStanding(cover.foot, Clip::Step::Cover, [&] { cover.sprite->Draw(sink_); });
        // Points into occluders_, which must not change before the view is filled.
        covers_.push_back(&cover);
    }
}

// Notes how full the sink is, lets the caller draw, and then overwrites the depth of just what was
// added.
void DrawSystem::DrawStanding(float foot, Clip::Step step, FunctionRef<void()> draw) {
    const std::size_t firstVertex = sink_.Vertices().size(), firstBatch = sink_.Batches().size();
    sink_.SetStep(step);
    draw();
    sink_.SetStep(Clip::Step::Draw);
    // Feet beyond the three view heights get the depth of the nearer end, which keeps them between
    // the camera's planes.
    const float depth =
        std::clamp(nearestDepth_ + (foot - lowestFoot_) * depthPerUnit_, nearestDepth_, farthestDepth_);
    for (Vertex& vertex : sink_.VerticesFrom(firstVertex)) vertex.position.z = depth;
    // A mesh's vertices aren't in the sink, so its depth goes into the z of its matrix's
    // translation.
    for (DrawSink::Batch& batch : sink_.BatchesFrom(firstBatch))
        if (batch.mesh) batch.toWorld.m[14] = depth;
}

// Draws the figure at its own depth and, if a cover may hide part of it, once more at half opacity
// in front.
void DrawSystem::DrawFigure(float foot, FunctionRef<void()> draw) {
    const std::size_t firstVertex = sink_.Vertices().size();
    DrawStanding(foot, Clip::Step::DrawBehind, draw);
    const std::size_t firstOfVeil = sink_.Vertices().size();
    if (!IsCovered(foot, sink_.VerticesFrom(firstVertex))) return;
    // Once more before all covers. Over the figure's own opaque parts it changes nothing.
    DrawStanding(lowestFoot_, Clip::Step::DrawBehind, draw);
    // Starts at the second copy. The first keeps its full opacity where no cover hides it.
    for (Vertex& vertex : sink_.VerticesFrom(firstOfVeil)) vertex.color.a *= kCoveredOpacity;
}

bool DrawSystem::IsCovered(float foot, std::span<const Vertex> corners) const {
    // Without vertices in the sink there is no first corner to begin the bounds with, and the
    // figure counts as uncovered.
    if (corners.empty()) return false;
    Vector2 low = corners[0].position.XY(), high = low;
    for (const Vertex& corner : corners) {
        low = {std::min(low.x, corner.position.x), std::min(low.y, corner.position.y)};
        high = {std::max(high.x, corner.position.x), std::max(high.y, corner.position.y)};
    }
    const Rect area = Rect::FromMinMax(low, high);
    // A lower foot stands nearer, so equal feet cover nothing. Rectangles are compared, not
    // pixels, so this may say yes where nothing is really hidden.
    return std::ranges::any_of(
        covers_, [&](const Cover* cover) { return cover->foot < foot && cover->area.Overlaps(area); });
}

void DrawSystem::DrawItemOf(const DrawOrder::Entry& entry) {
    DrawItem& item = *items_[entry.payload];
    const std::size_t firstVertex = sink_.Vertices().size(), firstBatch = sink_.Batches().size();
    item.owner_.Draw(sink_);
    // Carried before it is lit, so that light is looked up where the item is seen.
    if (item.shift_ && item.target != DrawTarget::Overlay) Carry(item, firstVertex, firstBatch);
    if (lights_ && item.isLit) Light(item, firstVertex);
}

void DrawSystem::Carry(const DrawItem& item, std::size_t firstVertex, std::size_t firstBatch) {
    const float opacity = item.shift_->Opacity();
    if (opacity < 1)
        for (Vertex& vertex : sink_.VerticesFrom(firstVertex)) vertex.color.a *= opacity;
    // An item that isn't carried still fades with its figure, but stays in its place.
    const Vector2 shift = item.isCarried ? item.shift_->Shift() : Vector2{};
    if (shift == Vector2{}) return;
    for (Vertex& vertex : sink_.VerticesFrom(firstVertex)) vertex.position += shift;
    for (DrawSink::Batch& batch : sink_.BatchesFrom(firstBatch)) {
        if (!batch.mesh) continue;
        // Elements 12 and 13 are the matrix's translation in x and y; a mesh is moved by them, as
        // its vertices aren't in the sink.
        batch.toWorld.m[12] += shift.x;
        batch.toWorld.m[13] += shift.y;
    }
}

void DrawSystem::Light(const DrawItem& item, std::size_t firstVertex) {
    const auto [isLit, least] = sorting_layers::LightingOf(item.sortingLayer);
    if (!isLit) return;
    // By vertex: pictures are small beside what a lamp reaches.
    for (Vertex& vertex : sink_.VerticesFrom(firstVertex)) {
        const Color light = lights_->At(vertex.position.XY());
        // The layer's least light is a floor for each colour channel: light of 0.1 under a floor
        // of 0.3 counts as 0.3. Alpha has no floor.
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
        // Covers both a missing device and a device without a picture; no file is touched then.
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
