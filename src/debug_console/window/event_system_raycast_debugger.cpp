/*
 * Writes a report of what the pointer hits to the log, on a left click or a chosen key. OnUpdate
 * only decides when; DumpRaycastResults collects the hits from PointerEvents and builds one text,
 * to which AppendResult adds a block for each hit. What a block says besides the common values
 * depends on whether the hit has a graphic or came from a collider.
 */
#include "debug_console/window/event_system_raycast_debugger.h"

#include "core/logging/game_log.h"
#include "engine/input/input.h"
#include "engine/render/camera.h"
#include "engine/render/renderer.h"
#include "engine/render/sorting_group.h"
#include "engine/render/sorting_layers.h"
#include "engine/ui/canvas/canvas.h"
#include "engine/ui/graphics/graphic.h"
#include "engine/ui/pointer/hit_tester.h"
#include "engine/ui/pointer/pointer_events.h"

namespace game {
namespace {

std::string Describe(Vector3 vector) {
    return Format("({0:F2}, {1:F2}, {2:F2})", vector.x, vector.y, vector.z);
}

std::string GetCameraName(const Camera* camera) {
    return camera ? camera->Name() : "<null>";
}

std::string GetRaycasterName(const HitTester* tester) {
    return tester ? "HitTester(" + tester->Name() + ")" : "<null>";
}

// A graphic is hit through its canvas's tester, a collider through a camera.
std::string DescribeModule(const PointerHit& hit) {
    // A collider has no tester above it to tell apart, so module and root get the same name.
    if (!hit.graphic)
        return Format("  module={0} root={0}\n", "PointerColliders(" + GetCameraName(hit.camera.Get()) + ")");
    // The first tester found is named as the module and the last as the root. With a single tester
    // the two are equal, with none both read "<null>".
    const auto testers = hit.object->GetAllAbove<HitTester>();
    return Format("  module={0} root={1}\n", GetRaycasterName(testers.empty() ? nullptr : testers.front()),
                  GetRaycasterName(testers.empty() ? nullptr : testers.back()));
}

void AppendGraphicInfo(std::string& text, const SceneObject& object) {
    // The canvas has to sit on the same object as the tester. If either is missing, the block
    // simply lacks these lines.
    const HitTester* tester = object.TryGetAbove<HitTester>();
    const Canvas* canvas = tester ? tester->TryGet<Canvas>() : nullptr;
    if (!canvas) return;
    text += Format(
        "  [HitTester] renderMode={0} canvasSortingLayer={1} canvasSortingOrder={2} overrideSorting={3}\n",
        EnumName(canvas->Mode()), canvas->SortingLayerName(), canvas->SortingOrder(),
        canvas->OverridesSorting());
    text += Format("  [HitTester] worldCamera={0} ignoreReversedGraphics={1}\n",
                   GetCameraName(canvas->Camera()), tester->IgnoresReversed());
}

void AppendPhysics2DInfo(std::string& text, const SceneObject& object) {
    text += Format("  [PointerColliders] layer={0}\n", object.Layer());
    // The renderer is looked for on the object itself, the sorting group also above it. A line is
    // left out when its component is missing, so its absence tells something too.
    if (const auto* renderer = object.TryGet<Renderer>())
        text += Format("  [PointerColliders] rendererSortingLayer={0} rendererSortingOrder={1}\n",
                       renderer->SortingLayerName(), renderer->SortingOrder());
    if (const auto* group = object.TryGetAbove<SortingGroup>())
        text += Format("  [PointerColliders] sortingGroup={0} groupSortingLayer={1} groupSortingOrder={2}\n",
                       group->Name(), group->SortingLayerName(), group->SortingOrder());
}

void AppendResult(std::string& text, std::size_t number, const PointerHit& hit) {
    text += Format("[{0}] {1}\n", number, hit.object->Path()) + DescribeModule(hit);
    // A hit may come without a camera; the name is then "<null>" and the depth "NaN", which can't
    // be mistaken for a real depth of 0.
    text += Format("  camera={0} cameraDepth={1}\n", GetCameraName(hit.camera.Get()),
                   hit.camera ? ToText(hit.camera->depth) : "NaN");
    text += Format("  sortingLayer={0} sortingOrder={1} depth={2} distance={3:F4} index={4}\n",
                   sorting_layers::NameOf(hit.sortingLayer), hit.sortingOrder, hit.depth, hit.distance,
                   hit.index);
    text += "  worldPosition=" + Describe(hit.worldPosition) + "\n";
    hit.graphic ? AppendGraphicInfo(text, *hit.object) : AppendPhysics2DInfo(text, *hit.object);
}

}  // namespace

void EventSystemRaycastDebugger::OnUpdate() {
    if (!enableDebug) return;
    // The two triggers are independent: a click and the key in the same frame write two reports.
    if (logOnMouseDown && Input::Shared().MouseWentDown(0)) DumpRaycastResults("MouseDown");
    if (Input::Shared().WentDown(manualLogKey)) DumpRaycastResults("Manual");
}

// Doesn't look at enableDebug, so a direct call writes its report even while the switch is off.
void EventSystemRaycastDebugger::DumpRaycastResults(std::string_view trigger) const {
    PointerEvents* events = World().TryModule<PointerEvents>();
    if (!events) return GameLog::LogWarning("[EventSystemRaycastDebugger] 场景中没有 EventSystem");
    const Vector2 pointer = Input::Shared().Pointer();
    std::vector<PointerHit> hits;
    events->CollectHits(pointer, hits);
    std::string text = Format(
        "[EventSystemRaycastDebugger] ===== CollectHits =====\nTrigger: {0}\nMousePosition: "
        "{1}\nResultCount: {2}\n",
        trigger, Describe({pointer.x, pointer.y, 0}), hits.size());
    // With 25 hits and a limit of 20, entries 0 to 19 are written and the last line says that 5
    // were left out. ResultCount above still says 25.
    const std::size_t listed = std::min(hits.size(), maxResultCount);
    for (std::size_t i = 0; i < listed; ++i) AppendResult(text, i, hits[i]);
    if (listed < hits.size()) text += Format("... 其余 {0} 条已省略\n", hits.size() - listed);
    GameLog::LogInfo(text);
}

}  // namespace game
