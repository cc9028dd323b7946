#include "engine/ui/canvas/canvases.h"

#include "engine/render/camera.h"
#include "engine/render/sorting_layers.h"
#include "engine/scene/object.h"
#include "engine/ui/canvas/canvas.h"
#include "engine/ui/canvas/canvas_content.h"
#include "engine/ui/graphics/graphic.h"
#include "engine/ui/layout/layouts.h"

#include <algorithm>
#include <tuple>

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
    world.rectFamilyChanged.Add(&receiver_, [](SceneObject& parent) { MarkCanvasOf(parent); });
}

void Canvases::Join(Canvas& canvas) {
    canvases_.push_back(&canvas);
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
    marked_.emplace_back(graphic);
}

void Canvases::FitAll() {
    for (std::size_t i = 0; i < canvases_.size(); ++i) canvases_[i]->Fit();
}

// ---- tints

void Canvases::FadeTint(Graphic& graphic, const Color& tint, float seconds) {
    const auto running = std::find_if(fades_.begin(), fades_.end(),
                                      [&](const TintFade& fade) { return fade.graphic == &graphic; });
    if (seconds <= 0 || graphic.tint_ == tint) {
        if (running != fades_.end()) fades_.erase(running);
        graphic.tint_ = tint;
        return;
    }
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
        const float share = std::min(fade.elapsed / fade.seconds, 1.0f);
        graphic->tint_ = share < 1 ? LerpUnclamped(fade.from, fade.to, share) : fade.to;
        return share >= 1;
    });
}

// ---- before drawing

void Canvases::PrepareTexts() {
    std::vector<Ref<Graphic>> due;
    due.swap(spare_);
    due.swap(marked_);
    for (const Ref<Graphic>& ref : due) {
        Graphic* graphic = ref.Get();
        if (!graphic || !graphic->isPrepareMarked_ || !graphic->IsLive()) continue;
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

void Canvases::CollectHits(Vector2 screenPoint, std::vector<PointerHit>& hits) {
    const auto& cameras = world_.Module<Cameras>().Live();
    ranks_.clear();
    for (Canvas* canvas : canvases_) {
        if (!canvas->IsItem() || !canvas->Root().IsLive() || !canvas->content_->CanBeHit()) continue;
        const Camera* camera = canvas->EventCamera();
        // Overlays lie over all cameras.
        const auto place = std::find(cameras.begin(), cameras.end(), camera);
        if (place == cameras.end() && !canvas->IsOverlay()) continue;
        ranks_.push_back({canvas, camera ? static_cast<int>(place - cameras.begin()) : INT32_MAX,
                          sorting_layers::RankOf(canvas->SortingLayer()), canvas->SortingOrder(),
                          -canvas->Transform().Position().z, canvas->InstanceId()});
    }
    std::sort(ranks_.begin(), ranks_.end(), [](const Rank& a, const Rank& b) {
        return std::tie(a.camera, a.layer, a.order, a.depth, a.id) >
               std::tie(b.camera, b.layer, b.order, b.depth, b.id);
    });
    for (std::size_t i = 0; i < ranks_.size(); ++i)
        ranks_[i].canvas->content_->CollectHits(screenPoint, hits);
}

}  // namespace engine
