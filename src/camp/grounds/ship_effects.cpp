#include "camp/grounds/ship_effects.h"

#include "core/logging/game_log.h"
#include "engine/animation/animator.h"
#include "engine/base/exact_math.h"
#include "engine/base/format.h"
#include "engine/base/random.h"
#include "engine/registry/register.h"
#include "engine/render/particle_system.h"
#include "engine/render/sprite_renderer.h"
#include "save/save_manager.h"
#include "tutorials/camp_dialogue_trigger.h"

#include <numbers>

namespace game {

REGISTER_TYPE(ElectricPointData)
    .Field("point", &ElectricPointData::point)
    .Field("clip", &ElectricPointData::clip);
REGISTER_TYPE(ShipElectric)
    .Field("electricPoints", &ShipElectric::electricPoints)
    .Field("minIdleTime", &ShipElectric::minIdleTime)
    .Field("maxIdleTime", &ShipElectric::maxIdleTime)
    .Field("minChainGap", &ShipElectric::minChainGap)
    .Field("maxChainGap", &ShipElectric::maxChainGap)
    .Field("chainChance", &ShipElectric::chainChance)
    .Field("minPlaySpeed", &ShipElectric::minPlaySpeed)
    .Field("maxPlaySpeed", &ShipElectric::maxPlaySpeed)
    .Field("enableDebugLog", &ShipElectric::enableDebugLog)
    .Operation("DebugPlayAllNow", &ShipElectric::DebugPlayAllNow)
    .Operation("DebugPlayPoint1Now", &ShipElectric::DebugPlayPoint1Now)
    .Operation("DebugPlayPoint2Now", &ShipElectric::DebugPlayPoint2Now)
    .Operation("DebugPlayPoint3Now", &ShipElectric::DebugPlayPoint3Now)
    .Operation("DebugPlayPoint4Now", &ShipElectric::DebugPlayPoint4Now)
    .Operation("DebugStopAllNow", &ShipElectric::DebugStopAllNow)
    .Operation("DebugRebuildRuntimePoints", &ShipElectric::DebugRebuildRuntimePoints)
    .Operation("DebugPrintCurrentConfig", &ShipElectric::DebugPrintCurrentConfig);
REGISTER_TYPE(ShipSpark)
    .Field("sparkParticle", &ShipSpark::sparkParticle)
    .Field("minInterval", &ShipSpark::minInterval)
    .Field("maxInterval", &ShipSpark::maxInterval);
REGISTER_TYPE(ShipExclamationMarkHint)
    .Field("guideArea", &ShipExclamationMarkHint::guideArea)
    .Field("floatAmplitude", &ShipExclamationMarkHint::floatAmplitude)
    .Field("floatCycleDuration", &ShipExclamationMarkHint::floatCycleDuration);

namespace {

// A clip at no speed would never end.
constexpr float kLeastPlaySpeed = 0.01f;

float DrawBetween(float least, float most) {
    return least >= most ? least : Random::Shared().Range(least, most);
}

}  // namespace

// ---- leaks

void ShipElectric::RuntimeElectricPoint::SetShown(bool isShown) const {
    if (spriteRenderer) spriteRenderer->SetEnabled(isShown);
    if (animator) animator->SetEnabled(isShown);
}

void ShipElectric::OnCreate() {
    templateRenderer_ = TryGet<SpriteRenderer>();
    if (templateRenderer_) templateRenderer_->SetEnabled(false);
    BuildRuntimePoints();
}

void ShipElectric::BuildRuntimePoints() {
    DestroyRuntimePoints();
    for (std::size_t index = 0; index < electricPoints.size(); ++index) {
        const ElectricPointData& config = electricPoints[index];
        if (!config.point || !config.clip) continue;
        SceneObject& player = World().Create(
            Format("ElectricPlayer_{0}_{1}", index + 1, config.clip->AssetName()), &config.point->Object());
        auto& picture = player.Add<SpriteRenderer>();
        if (templateRenderer_) picture.CopyLookFrom(*templateRenderer_);
        runtimePoints_.push_back({config, picture, player.Add<Animator>(), {}});
        runtimePoints_.back().SetShown(false);
    }
    Log(Format("运行时点位已重建，可用点位数量：{0}", runtimePoints_.size()));
}

void ShipElectric::DestroyRuntimePoints() {
    StopAll();
    for (const RuntimeElectricPoint& point : std::exchange(runtimePoints_, {}))
        if (point.spriteRenderer) World().Destroy(point.spriteRenderer->Object());
}

void ShipElectric::Restart(std::size_t index, bool isImmediate) {
    RuntimeElectricPoint& point = runtimePoints_[index];
    point.routine.Stop();
    point.SetShown(false);
    if (IsActiveAndEnabled()) point.routine = StartRoutine(Crackle(index, isImmediate));
}

void ShipElectric::RestartAll(bool isImmediate) {
    for (std::size_t index = 0; index < runtimePoints_.size(); ++index) Restart(index, isImmediate);
}

void ShipElectric::StopAll() {
    for (RuntimeElectricPoint& point : runtimePoints_) {
        point.routine.Stop();
        point.SetShown(false);
    }
}

// The list of points changes only after all routines were stopped.
Routine ShipElectric::Crackle(std::size_t index, bool isImmediate) {
    const RuntimeElectricPoint& point = runtimePoints_[index];
    if (!isImmediate) co_await Delay(DrawBetween(minIdleTime, maxIdleTime));
    while (point.IsWhole()) {
        const float speed = std::max(kLeastPlaySpeed, DrawBetween(minPlaySpeed, maxPlaySpeed));
        point.SetShown(true);
        point.animator->PlayClip(point.config.clip, speed);
        point.animator->EvaluateNow();
        Log(Format("开始播放：{0} speed={1:F2}", Describe(index), speed));
        co_await Delay(point.config.clip->length / speed);
        point.SetShown(false);
        Log("结束播放：" + Describe(index));

        const bool isChained = Random::Shared().Unit() < chainChance;
        const float gap =
            isChained ? DrawBetween(minChainGap, maxChainGap) : DrawBetween(minIdleTime, maxIdleTime);
        co_await Delay(gap);
    }
}

std::string ShipElectric::Describe(std::size_t index) const {
    const ElectricPointData& config = runtimePoints_[index].config;
    return Format("点位{0} point={1} clip={2}", index + 1,
                  config.point ? config.point->Object().Name() : "None",
                  config.clip ? config.clip->AssetName() : "None");
}

void ShipElectric::Log(const std::string& message) const {
    if (enableDebugLog) GameLog::LogInfo("[ShipElectric] " + message);
}

bool ShipElectric::CheckHasPoints() const {
    if (runtimePoints_.empty())
        GameLog::LogWarning(
            "ShipElectric 没有可用的漏电点位，请检查 point 和 clip 配置，必要时点击“调试/重建运行时点位”。");
    return !runtimePoints_.empty();
}

void ShipElectric::DebugPlayAllNow() {
    if (!CheckHasPoints()) return;
    Log(Format("收到调试指令：立即播放全部，共 {0} 个点位。", runtimePoints_.size()));
    RestartAll(true);
}

void ShipElectric::DebugPlayPointNow(std::size_t index) {
    if (!CheckHasPoints()) return;
    if (index >= runtimePoints_.size())
        return GameLog::LogWarning(Format("ShipElectric 缺少第 {0} 个有效点位。", index + 1));
    Log("收到调试指令：" + Describe(index));
    Restart(index, true);
}

void ShipElectric::DebugStopAllNow() {
    if (!CheckHasPoints()) return;
    Log("收到调试指令：停止全部点位播放。");
    StopAll();
}

void ShipElectric::DebugRebuildRuntimePoints() {
    BuildRuntimePoints();
    RestartAll(false);
}

void ShipElectric::DebugPrintCurrentConfig() {
    if (runtimePoints_.empty()) GameLog::LogWarning("ShipElectric 当前没有可用运行时点位。");
    for (std::size_t index = 0; index < runtimePoints_.size(); ++index) Log(Describe(index));
}

// ---- sparks

Routine ShipSpark::Shower() {
    for (;;) {
        co_await Delay(DrawBetween(minInterval, maxInterval));
        if (sparkParticle) sparkParticle->Play();
    }
}

// ---- the mark

void ShipExclamationMarkHint::OnCreate() {
    baseLocalPosition_ = Transform().LocalPosition();
}

void ShipExclamationMarkHint::OnEnable() {
    for (auto* event : {&CampDialogueTrigger::OnAreaTriggered, &CampDialogueTrigger::OnAreaReset})
        guideEvents_ += event->Subscribe([this](const std::string& areaKey) {
            if (areaKey == guideArea) Refresh();
        });
    Refresh();
    if (!SaveManager::TryGetExisting()) deferredRefresh_ = StartRoutine(RefreshOnceSavesExist());
}

Routine ShipExclamationMarkHint::RefreshOnceSavesExist() {
    while (!SaveManager::TryGetExisting()) co_await NextFrame();
    Refresh();
}

void ShipExclamationMarkHint::Refresh() {
    isVisible_ = !CampDialogueTrigger::HasTriggeredArea(guideArea);
    if (auto* mark = TryGet<SpriteRenderer>()) mark->SetEnabled(isVisible_);
    if (!isVisible_) Transform().SetLocalPosition(baseLocalPosition_);
}

void ShipExclamationMarkHint::OnUpdate() {
    if (!isVisible_ || floatCycleDuration <= 0) return;
    const double angle =
        2 * std::numbers::pi * Clock().UnscaledTime() / static_cast<double>(floatCycleDuration);
    Transform().SetLocalPosition(baseLocalPosition_ + Vector3{0, floatAmplitude * exact::Sin(angle), 0});
}

void ShipExclamationMarkHint::OnDisable() {
    guideEvents_.Clear();
    deferredRefresh_.Stop();
    Transform().SetLocalPosition(baseLocalPosition_);
}

}  // namespace game
