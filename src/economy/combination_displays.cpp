#include "economy/combination_displays.h"

#include "catalog/black_board/game_black_board.h"
#include "core/helpers/game_utils.h"
#include "economy/combinable_unit.h"
#include "economy/combination_manager.h"
#include "engine/content/instantiate.h"
#include "engine/registry/register.h"
#include "engine/render/camera.h"
#include "engine/render/line_renderer.h"
#include "engine/render/shader.h"
#include "engine/ui/text/world_label.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit_manager.h"
#include "mechanics/links/link_manager.h"

#include <map>

namespace game {

REGISTER_TYPE(CombinationHoverLine).Field("TillMulti", &CombinationHoverLine::TillMulti);
REGISTER_TYPE(CombinationPlaceLine);
REGISTER_TYPE(CombinationPlaceGroup);
REGISTER_TYPE(CombinationPlaceButton);
REGISTER_TYPE(CombinationDisplayer)
    .Field("hoverLineTemplate", &CombinationDisplayer::hoverLineTemplate)
    .Field("placeLineTemplate", &CombinationDisplayer::placeLineTemplate);

namespace {

// Golden beads with a dark rim that wander from the hovered unit to its partner. "_Tilling" is their number.
// "_Width" is half the line's width and "_Bow" the height of its middle, both in radii of a bead.
constexpr const char* kRecipeLineFragment = R"(
vec4 Shade() {
    float wander = uTime * 2.0, beads = vUv0.x * _Tilling - wander;
    float middle = (floor(beads) + 0.5 + wander) / _Tilling;
    float height = _Bow * 4.0 * middle * (1.0 - middle);
    vec2 place = vec2((fract(beads) - 0.5) * 3.4, (vUv0.y * 2.0 - 1.0) * _Width - height);
    float reach = length(place);
    vec3 color = mix(vec3(1.0, 0.85, 0.54), vec3(0.165, 0.12, 0.2), smoothstep(0.55, 0.72, reach));
    return vec4(color, 1.0) * (1.0 - smoothstep(0.85, 1.0, reach)) * vTint;
}
)";

// In world units. The offers stand in a row, and a straight line would cross out those in between.
constexpr float kBeadRadius = 0.085f, kHighestBow = 0.9f, kBowOfLength = 0.22f;

// One pistol combines as well as another. Who owns twenty would see nothing of the board behind lines to all.
constexpr std::size_t kWholeLinesOfAKind = 3;
constexpr float kShortLength = 0.6f;

}  // namespace

REGISTER_SHADER({.name = "Custom/RecipeLine",
                 .properties = {{"_Tilling", 4.0f}, {"_Width", 1.0f}, {"_Bow", 0.0f}},
                 .fragment = kRecipeLineFragment});

void CombinationLine::SetTarget(std::vector<Ref<SceneObject>> targets) {
    targets_ = std::move(targets);
    if (auto* line = Object().TryGetBelow<LineRenderer>())
        line->SetPointCount(static_cast<int>(targets_.size()));
    CopyPositions();
}

bool CombinationLine::Touches(const SceneObject* object) const {
    return std::ranges::any_of(targets_, [&](const auto& target) { return target == object; });
}

bool CombinationLine::ReplaceTarget(const SceneObject* before, SceneObject* after) {
    const bool touches = Touches(before);
    for (auto& target : targets_)
        if (target == before) target = after;
    return touches;
}

void CombinationLine::CopyPositions() {
    auto* line = Object().TryGetBelow<LineRenderer>();
    for (std::size_t i = 0; line && i < targets_.size() && targets_[i]; ++i)
        line->SetPoint(static_cast<int>(i), targets_[i]->Transform().Position().XY());
}

void CombinationHoverLine::OnLateUpdate() {
    CopyPositions();
    auto* line = Object().TryGetBelow<LineRenderer>();
    if (!line || Targets().size() < 2 || !Targets()[0] || !Targets()[1]) return;
    if (const Vector3 way = line->Point(0) - line->Point(1); isShort_ && way.Length() > kShortLength)
        line->SetPoint(0, line->Point(1) + way * (kShortLength / way.Length()));
    static const PropertyId kTiling = PropertyIdOf("_Tilling"), kWidth = PropertyIdOf("_Width"),
                            kBow = PropertyIdOf("_Bow");
    const float length = Distance(line->Point(0), line->Point(1));
    const float bow = std::min(length * kBowOfLength, kHighestBow) / kBeadRadius;
    line->OwnMaterial().SetFloat(kTiling, length * TillMulti);
    line->OwnMaterial().SetFloat(kWidth, line->StartWidth() / 2 / kBeadRadius);
    // Upwards, whichever way the line runs.
    line->OwnMaterial().SetFloat(kBow, line->Point(1).x < line->Point(0).x ? -bow : bow);
}

void CombinationDisplayer::SpawnLine(const Ref<SceneObject>& lineTemplate, Lines& lines, SceneObject& parent,
                                     SceneObject& start, SceneObject& end) {
    if (!lineTemplate) return;
    auto& line =
        Instantiate(*lineTemplate, Vector3{}, Quaternion::Identity(), &parent).Get<CombinationLine>();
    lines.emplace_back(line);
    line.SetTarget({start, end});
}

void CombinationDisplayer::DestroyLines(Lines& lines, const SceneObject* first, const SceneObject* second) {
    std::erase_if(lines, [&](const Ref<CombinationLine>& line) {
        if (!line) return true;
        if ((first && !line->Touches(first)) || (second && !line->Touches(second))) return false;
        World().Destroy(line->Object());
        return true;
    });
}

void CombinationDisplayer::DrawHoverTip(SceneObject& start, SceneObject& end) {
    SpawnLine(hoverLineTemplate, hoverLines_, Object(), start, end);
}

bool CombinationDisplayer::ReplaceHoverTarget(const SceneObject* before, SceneObject* after) {
    bool hasChanged = false;
    for (const auto& line : hoverLines_)
        if (line && line->ReplaceTarget(before, after)) hasChanged = true;
    return hasChanged;
}

void CombinationDisplayer::ClearHoverTip(const SceneObject* first, const SceneObject* second) {
    DestroyLines(hoverLines_, first, second);
}

void CombinationDisplayer::ShortenHoverLines() {
    struct Way {
        float length;
        CombinationHoverLine* line;
    };
    std::map<std::string, std::vector<Way>> kinds;
    for (const auto& one : hoverLines_) {
        auto* line = one ? one->TryGet<CombinationHoverLine>() : nullptr;
        if (!line || !line->Targets()[0] || !line->Targets()[1]) continue;
        const auto* partner = line->Targets()[1]->TryGet<CombinableUnit>();
        const float length = Distance(line->Targets()[0]->Transform().Position().XY(),
                                      line->Targets()[1]->Transform().Position().XY());
        if (partner) kinds[partner->ID()].push_back({length, line});
    }
    for (auto& [id, ways] : kinds) {
        std::ranges::stable_sort(ways, {}, &Way::length);
        for (std::size_t i = 0; i < ways.size(); ++i) ways[i].line->SetShort(i >= kWholeLinesOfAKind);
    }
}

void CombinationDisplayer::DrawPlaceLine(CombinationPlaceGroup& group) {
    const auto& units = group.CombinableUnits;
    for (std::size_t i = 1; i < units.size(); ++i)
        SpawnLine(placeLineTemplate, placeLines_, group.Object(), units[0]->Object(), units[i]->Object());
}

void CombinationDisplayer::RemovePlaceLine(const SceneObject* target) {
    if (target) DestroyLines(placeLines_, target, nullptr);
}

void CombinationPlaceGroup::Init(const game::CombinableData& recipe, std::span<CombinableUnit* const> units) {
    CombinableData = recipe;
    CombinableUnits.assign(units.begin(), units.end());
    for (CombinableUnit* unit : units) unit->SetPlaceTip(true);
    if (GetRequiredIds().empty()) return Combine();
    SetTipPos();
    SetTipContent();
}

bool CombinationPlaceGroup::Contains(const CombinableUnit* unit) const {
    return std::ranges::any_of(CombinableUnits, [&](const auto& member) { return member == unit; });
}

std::vector<std::string> CombinationPlaceGroup::GetRequiredIds() const {
    std::vector<std::string> missing = CombinableData.sourceIDs;
    for (const auto& unit : CombinableUnits)
        if (const auto found = unit ? std::ranges::find(missing, unit->ID()) : missing.end();
            found != missing.end())
            missing.erase(found);
    return missing;
}

Vector3 CombinationPlaceGroup::GetCenterPos() const {
    Vector3 sum;
    for (const auto& unit : CombinableUnits) sum += unit->Transform().Position();
    return CombinableUnits.empty() ? sum : sum / static_cast<float>(CombinableUnits.size());
}

void CombinationPlaceGroup::SetTipPos() {
    if (auto* tip = Object().TryGetBelow<WorldLabel>(true))
        tip->Transform().SetPosition(GetCenterPos() + Vector3(0, 1));
}

void CombinationPlaceGroup::SetTipContent() {
    constexpr double kShownSeconds = 3;
    auto* tip = Object().TryGetBelow<WorldLabel>(true);
    if (!tip) return;
    const auto result = GameBlackBoard::Instance()->GetEntityData(CombinableData.targetID);
    tip->SetText(Format("合成「{0}」\n {1}/{2}", result ? result->Name : CombinableData.targetID,
                        CombinableUnits.size(), CombinableData.sourceIDs.size()));
    showTextTween_.Kill();
    tip->Object().SetActive(true);
    showTextTween_ =
        DelayedCall(kShownSeconds, [tip] { tip->Object().SetActive(false); }).SetUnscaled().SetTarget(*tip);
}

void CombinationPlaceGroup::RemoveUnit(CombinableUnit* unit) {
    std::erase_if(CombinableUnits, [&](const auto& member) { return !member || member == unit; });
    if (unit) unit->SetPlaceTip(false);
    SetTipPos();
    SetTipContent();
}

void CombinationPlaceGroup::RemoveGroup() {
    for (const auto& unit : std::exchange(CombinableUnits, {}))
        if (unit) unit->SetPlaceTip(false);
}

void CombinationPlaceGroup::Destroy() {
    if (isCalculatingCombination_) return;
    showTextTween_.Kill();
    World().Destroy(Object());
}

void CombinationPlaceGroup::ConsumeUnits() {
    const auto units = std::exchange(CombinableUnits, {});
    for (const auto& unit : units) CombinationManager::MarkUnitAsCombinationConsumed(&unit->Object());
    CombatCleanupBatch batch;
    for (auto unit = units.rbegin(); unit != units.rend(); ++unit) {
        if (auto* tower = (*unit)->TryGet<TowerBase>())
            batch.Run([&] { tower->Dead(); });
        else if (auto* gene = (*unit)->TryGet<GeneBase>())
            batch.Run([&] { gene->Dead(); });
    }
    for (const auto& unit : units)
        if (unit) CombinationManager::UnmarkUnitAsCombinationConsumed(&unit->Object());
    batch.ThrowIfFailed();
}

Routine CombinationPlaceGroup::CombineCor() {
    co_await NextFrame();
    // A unit may have left the group during that frame.
    if (!GetRequiredIds().empty()) co_return;
    isCalculatingCombination_ = true;
    GridUnit* result = GridUnitManager::Instance()->SpawnUnit(&CombinableUnits.front()->Transform(),
                                                              CombinableData.targetID);
    ConsumeUnits();
    isCalculatingCombination_ = false;
    if (result) {
        result->PlayCombinationEffect();
        result->SetCollsDisable(1);
        if (auto* links = LinkManager::TryGetExisting()) {
            links->UpdateLinks();
            links->DrawUnitPath(result);
        }
    }
    CombinationManager::Instance()->RemoveCombinationGroup(this);
    CombinationManager::Instance()->ClearCombinationWhenHover();
}

void CombinationPlaceButton::SetActive(bool isActive) {
    Object().SetActive(isActive);
}

void CombinationPlaceButton::SetPos(Vector3 worldPosition) {
    const Camera* camera = World().Module<Cameras>().Main();
    if (!camera) return;
    RectTransform& rect = Transform().MakeRect();
    rect.SetAnchoredPosition(GameUtils::ScreenPosToUIPos(camera->WorldToScreen(worldPosition).XY(), rect));
}

}  // namespace game
