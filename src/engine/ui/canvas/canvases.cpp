/*
 * Keeps the list of canvases of one world and brings them up to date before they are drawn.
 * BeforeDraw fits the canvases, moves the tint fades on and settles layouts and texts in rounds,
 * once before and once after the preDraw listeners. FillContents runs apart from that, on the draw
 * system's event. CollectHits goes over the same list and puts what it finds in drawing order,
 * topmost first.
 */
#include "engine/ui/canvas/canvases.h"

#include "engine/render/camera.h"
#include "engine/render/draw_system.h"
#include "engine/render/sorting_group.h"
#include "engine/render/sorting_layers.h"
#include "engine/scene/object.h"
#include "engine/ui/canvas/canvas.h"
#include "engine/ui/canvas/canvas_content.h"
#include "engine/ui/graphics/graphic.h"
#include "engine/ui/layout/layouts.h"

#include <algorithm>

namespace engine {

// Puts camera canvases before their cameras within the late step.
class CanvasFitting : public Component {
public:
    static constexpr int kOrder = kCanvasFitOrder;
    void OnLateUpdate() override { World().Module<Canvases>().FitAll(); }
};

namespace {
// Listeners may set off each other; what isn't settled by then waits for the next frame.
constexpr int kMaxRounds = 8;
}  // namespace

Canvases::Canvases(World& world) : world_(world) {
    world.Module<Layouts>();
    world.AddToFrame(FramePlace::Prepare, 100, [this] { BeforeDraw(); });
    world.Module<DrawSystem>().beforePicture.Add(&receiver_, [this] { FillContents(); });
    world.rectFamilyChanged.Add(&receiver_, [](SceneObject& parent) { MarkCanvasOf(parent); });
}

void Canvases::Join(Canvas& canvas) {
    canvases_.push_back(&canvas);
    // One fitting object serves the whole world: the first camera canvas to join makes it, and
    // fitting_ keeps later ones from making another.
    if (canvas.Mode() != CanvasMode::Camera || fitting_) return;
    SceneObject& object = world_.Create("Canvas fitting");
    fitting_ = object;
    world_.KeepAcrossScenes(object);
    object.Add<CanvasFitting>();
}

void Canvases::Leave(Canvas& canvas) {
    std::erase(canvases_, &canvas);
}

void Canvases::MarkPrepare(Graphic& graphic) {
    // A graphic can stand here twice, since going live queues a marked one again; PrepareTexts
    // skips the second entry because the flag is down by then.
    marked_.emplace_back(graphic);
}

void Canvases::FitAll() {
    for (std::size_t i = 0; i < canvases_.size(); ++i) canvases_[i]->Fit();
}

// ---- tints

void Canvases::FadeTint(Graphic& graphic, const Color& tint, float seconds) {
    const auto running = std::find_if(fades_.begin(), fades_.end(),
                                      [&](const TintFade& fade) { return fade.graphic == &graphic; });
    // This also keeps zero out of the division by `seconds` in StepFades.
    if (seconds <= 0 || graphic.tint_ == tint) {
        if (running != fades_.end()) fades_.erase(running);
        graphic.tint_ = tint;
        return;
    }
    // Starts from the tint shown now, so a new target halfway makes no jump. A fade already
    // heading for this target keeps its pace: asked again after 0.1 of 0.2 seconds, it still ends
    // 0.1 seconds later.
    const TintFade fade{graphic, graphic.tint_, tint, 0, seconds};
    if (running == fades_.end())
        fades_.push_back(fade);
    else if (running->to != tint)
        *running = fade;
}

void Canvases::StepFades(float seconds) {
    std::erase_if(fades_, [seconds](TintFade& fade) {
        Graphic* graphic = fade.graphic.Get();
        if (!graphic) return true;
        fade.elapsed += seconds;
        // With 0.25 seconds and steps of 0.1 the share is 0.4, 0.8 and then 1.2, cut to 1; the
        // last step sets `to` itself, free of rounding.
        const float share = std::min(fade.elapsed / fade.seconds, 1.0f);
        graphic->tint_ = share < 1 ? LerpUnclamped(fade.from, fade.to, share) : fade.to;
        return share >= 1;
    });
}

// ---- before drawing

void Canvases::PrepareTexts() {
    std::vector<Ref<Graphic>> due;
    // marked_ is emptied before the loop, so what OnPrepare marks waits in a separate list for the
    // next round. The vectors trade places to keep their memory.
    due.swap(spare_);
    due.swap(marked_);
    for (const Ref<Graphic>& ref : due) {
        Graphic* graphic = ref.Get();
        // A graphic that isn't live keeps its flag, and OnLiveChanged queues it again.
        if (!graphic || !graphic->isPrepareMarked_ || !graphic->IsLive()) continue;
        // Lowered before the call, so that OnPrepare can ask for another round.
        graphic->isPrepareMarked_ = false;
        try {
            graphic->OnPrepare();
        } catch (...) {
            LogListenerFailure(std::current_exception());
        }
    }
    due.clear();
    spare_.swap(due);
}

void Canvases::UpdateAll() {
    auto& layouts = world_.Module<Layouts>();
    for (int round = 0; round < kMaxRounds && (layouts.HasMarked() || !marked_.empty()); ++round) {
        layouts.RebuildMarked();
        PrepareTexts();
    }
}

void Canvases::BeforeDraw() {
    FitAll();
    StepFades(world_.Clock().UnscaledDelta());
    UpdateAll();
    preDraw.RaiseLogged();
    UpdateAll();
}

void Canvases::FillContents() {
    for (std::size_t i = 0; i < canvases_.size(); ++i) {
        Canvas& canvas = *canvases_[i];
        if (!canvas.IsItem()) {
            canvas.content_->Leave();
            continue;
        }
        canvas.content_->Update();
        canvas.content_->UpdateItem();
    }
}

// ---- hits

int Canvases::CameraOf(const Canvas& canvas) const {
    const Canvas& root = canvas.Root();
    // Overlays lie over all cameras.
    if (canvas.IsOverlay()) return INT32_MAX;
    const std::vector<Camera*>& cameras = world_.Module<Cameras>().Live();
    // Goes down from the last camera: a world canvas that cameras 0 and 2 both show counts as 2.
    for (std::size_t i = cameras.size(); i-- > 0;)
        // Every camera of its layer shows a canvas in the world, whichever it takes points from.
        if (root.Mode() == CanvasMode::World ? cameras[i]->Draws(canvas.Object().Layer())
                                             : cameras[i] == root.EventCamera())
            return static_cast<int>(i);
    return -1;
}

std::vector<Canvases::Place> Canvases::PlacesOf(const Canvas& canvas) {
    std::vector<Place> places{{sorting_layers::RankOf(canvas.SortingLayer()), canvas.SortingOrder(),
                               -canvas.Transform().Position().z, canvas.InstanceId()}};
    // Collected from the inside out and then reversed, because vectors compare from their first
    // element and the outermost group must decide first. Within one layer, a canvas of order 5 in
    // a group of order 1 lies below a lone canvas of order 2. A group with sortsAtRoot ends the
    // chain, so groups around it have no say.
    for (const SortingGroup* group = SortingGroup::Nearest(&canvas.Object()); group;
         group = group->sortsAtRoot ? nullptr : SortingGroup::Nearest(group->Object().Parent()))
        places.push_back({sorting_layers::RankOf(group->SortingLayer()), group->SortingOrder(),
                          -group->Transform().Position().z, group->InstanceId()});
    std::reverse(places.begin(), places.end());
    return places;
}

void Canvases::CollectHits(Vector2 screenPoint, std::vector<PointerHit>& hits) {
    // Few canvases lie under a point, so only those are put in order.
    std::vector<Rank> ranks;
    std::vector<PointerHit> found;
    for (std::size_t i = 0; i < canvases_.size(); ++i) {
        Canvas& canvas = *canvases_[i];
        if (canvas.content_->IsKnownToBeMissed()) continue;
        if (!canvas.IsItem() || !canvas.Root().IsLive() || !canvas.content_->CanBeHit()) continue;
        canvas.content_->CollectHits(screenPoint, found);
        if (found.empty()) continue;
        if (const int camera = CameraOf(canvas); camera >= 0)
            ranks.push_back({camera, PlacesOf(canvas), std::move(found)});
        // Empties the list after the move, and drops the hits of a canvas that no camera shows.
        found.clear();
    }
    std::sort(ranks.begin(), ranks.end(), [](const Rank& a, const Rank& b) {
        return a.camera != b.camera ? a.camera > b.camera : b.places < a.places;
    });
    for (const Rank& rank : ranks)
        for (const PointerHit& hit : rank.hits) {
            hits.push_back(hit);
            // Counts what the caller already had: after two earlier hits, the first one added gets
            // index 2.
            hits.back().index = static_cast<std::int32_t>(hits.size()) - 1;
        }
}

}  // namespace engine
