/*
 * Keeps reusable armour tokens under one root object and flies each along a curve to a fixed end
 * point, where its receiver is credited. Play looks up the entry for the template, takes an idle
 * token from the entry's children, or makes one, and starts it. From then on OnUpdate moves the
 * token until Complete reports the arrival and Release makes it idle again. The object tree is
 * itself the pool, so a token goes back simply by clearing its flags.
 */
#include "presentation/effects/armor_effect_pool.h"

#include "engine/base/cleanup_batch.h"
#include "engine/base/numbers.h"
#include "engine/base/random.h"
#include "engine/content/assets.h"
#include "engine/content/instantiate.h"
#include "engine/render/trail_renderer.h"
#include "engine/scene/world.h"
#include "engine/tween/ease.h"
#include "field/entities/unit.h"

namespace game {
namespace {

constexpr float kPunchSeconds = 0.15f;
constexpr float kPunchScale = 0.2f;
constexpr float kInitialScale = 0.8f;
constexpr float kUnitsPerSecond = 10;
// With 10 units a second, a way of 2 units would take 0.2 seconds and is held to 0.35, 5 units
// take 0.5, and 20 units are cut from 2 to 0.9.
constexpr float kShortestFlightSeconds = 0.35f, kLongestFlightSeconds = 0.9f;
constexpr float kLowestArc = 0.5f, kHighestArc = 3, kArcPerUnit = 0.25f;

// One token. It pops where it starts and then flies along a curve; while it is idle its object is inactive.
class EffectInstance : public Component {
public:
    // Both flags count, because a receiver that cancels during its own arrival clears isPlaying_
    // while Complete is still running on this token.
    bool IsIdle() const { return !isPlaying_ && !isCompleting_; }

    void Play(IArmorEffectReceiver& receiver, engine::Transform* target, std::int32_t amount, Vector3 start,
              Vector3 end) {
        receiver_ = receiver;
        target_ = target;
        armorAmount_ = amount;
        const Vector3 way = end - start;
        // The cross product with the z axis is a sideways direction in the picture's plane. For a
        // way along z it is zero, and straight up is used instead.
        const Vector3 across = Cross(way.Normalized(), Vector3{0, 0, 1});
        const Vector3 side = Approximately(across, Vector3{}) ? Vector3{0, 1, 0} : across;
        const float sign = Random::Shared().Unit() < 0.5f ? -1.0f : 1.0f;
        const Vector3 arc = side * (sign * Clamp(way.Length() * kArcPerUnit, kLowestArc, kHighestArc));
        // The inner control points sit near one and two thirds of the way. The second has only
        // half the arc, so the path swings out early and straightens toward the end.
        curve_ = {start, start + way * 0.33f + arc, start + way * 0.66f + arc * 0.5f, end};
        moveDuration_ = Clamp(way.Length() / kUnitsPerSecond, kShortestFlightSeconds, kLongestFlightSeconds);
        elapsed_ = 0;
        isPlaying_ = true;
        Transform().SetRotation(Quaternion::Identity());
        // The token is moved and its trails are emptied before it is shown, or a trail could
        // stretch from where the last flight ended.
        Place();
        ClearTrails();
        Object().SetActive(true);
    }

    void Cancel(const IArmorEffectReceiver* owner) {
        if (receiver_ == owner) Release();
    }

    void Release() {
        // Clearing the flag first makes a second or nested call do nothing, so the finish is
        // reported once per flight. The callback comes last and uses a local reference, since it
        // may start a new flight on this very token.
        if (!std::exchange(isPlaying_, false)) return;
        const Ref<IArmorEffectReceiver> receiver = std::exchange(receiver_, nullptr);
        ClearTrails();
        Object().SetActive(false);
        if (receiver) receiver->OnArmorEffectFinished();
    }

    void OnUpdate() override {
        // The target only has to exist; its position is never followed. When it is gone, the
        // flight finishes without crediting the armour.
        if (!target_) Release();
        if (!isPlaying_) return;
        elapsed_ += Clock().Delta();
        Place();
        if (elapsed_ >= kPunchSeconds + moveDuration_) Complete();
    }
    void OnDestroy() override { Release(); }

private:
    void Place() {
        // Half a sine wave: the scale goes from 0.8 to 1 at 0.075 seconds and is back at 0.8 at
        // 0.15.
        const float punch = elapsed_ < kPunchSeconds ? std::sin(elapsed_ / kPunchSeconds * kPi) : 0;
        Transform().SetLocalScale(Vector3::One() * (kInitialScale + kPunchScale * punch));
        // During the punch the share is negative and clamps to 0, which holds the token at its
        // start.
        const float done = Evaluate(Ease::InOutQuad, Clamp01((elapsed_ - kPunchSeconds) / moveDuration_));
        const float left = 1 - done;
        Transform().SetPosition(curve_[0] * (left * left * left) + curve_[1] * (3 * done * left * left) +
                                curve_[2] * (3 * done * done * left) + curve_[3] * (done * done * done));
    }

    // The receiver may cancel its flights or start new ones as the armour arrives; this one isn't free yet.
    void Complete() {
        isCompleting_ = true;
        CombatCleanupBatch steps;
        if (receiver_) steps.Run([&] { receiver_->OnArmorEffectArrived(armorAmount_); });
        isCompleting_ = false;
        // If the receiver cancelled during the arrival, the token is already released and this
        // does nothing.
        steps.Run([&] { Release(); });
        steps.ThrowIfFailed();
    }

    void ClearTrails() {
        if (!trails_) trails_ = Object().GetAllBelow<TrailRenderer>(true);
        for (TrailRenderer* trail : *trails_) trail->Clear();
    }

    // They are parts of this object, and end with it.
    std::optional<std::vector<TrailRenderer*>> trails_;
    Ref<IArmorEffectReceiver> receiver_;
    Ref<engine::Transform> target_;
    std::array<Vector3, 4> curve_;
    float elapsed_ = 0, moveDuration_ = 0;
    std::int32_t armorAmount_ = 0;
    bool isPlaying_ = false, isCompleting_ = false;
};

// The tokens of one template are the children of its entry.
class PoolEntry : public Component {
public:
    std::int32_t prefabId = 0;

    EffectInstance& Create(const SceneObject& prefab) {
        return Instantiate(prefab, {.parent = &Object(), .active = false}).Add<EffectInstance>();
    }
    EffectInstance& Take(const SceneObject& prefab) {
        // Busy tokens are passed over, and the pool grows when none is idle.
        for (int i = 0; i < Object().ChildCount(); ++i)
            if (auto& token = Object().Child(i).Get<EffectInstance>(); token.IsIdle()) return token;
        return Create(prefab);
    }
};

// It goes with its scene, and the pools with it.
Ref<SceneObject> poolRoot;

PoolEntry& GetEntry(const SceneObject& prefab) {
    if (!poolRoot) poolRoot = World::Current().Create("[ArmorEffectPool]");
    // Entries are matched by instance id, so templates that share a name still get pools of their
    // own.
    for (int i = 0; i < poolRoot->ChildCount(); ++i)
        if (auto& entry = poolRoot->Child(i).Get<PoolEntry>(); entry.prefabId == prefab.InstanceId())
            return entry;
    auto& entry = poolRoot->AddChild(prefab.Name() + "_Pool").Add<PoolEntry>();
    entry.prefabId = prefab.InstanceId();
    return entry;
}

}  // namespace

void ArmorEffectPool::Play(IArmorEffectReceiver* receiver, Transform* target,
                           const SceneObject* effectTemplate, std::int32_t amount, Vector3 start,
                           Vector3 end) {
    if (!receiver) return;
    if (effectTemplate && (end - start).SquaredLength() >= 0.000001f) {
        GetEntry(*effectTemplate).Take(*effectTemplate).Play(*receiver, target, amount, start, end);
        return;
    }
    CombatCleanupBatch steps;
    steps.Run([&] { receiver->OnArmorEffectArrived(amount); });
    steps.Run([&] { receiver->OnArmorEffectFinished(); });
    steps.ThrowIfFailed();
}

void ArmorEffectPool::Cancel(const IArmorEffectReceiver* receiver) {
    if (!poolRoot) return;
    for (EffectInstance* token : poolRoot->GetAllBelow<EffectInstance>()) token->Cancel(receiver);
}

void ArmorEffectPool::Prewarm(const SceneObject* effectTemplate, std::int32_t capacity) {
    if (!effectTemplate) return;
    // Busy tokens count toward the capacity: with 10 children and a capacity of 64, 54 are added,
    // and a repeated call adds none.
    PoolEntry& entry = GetEntry(*effectTemplate);
    while (entry.Object().ChildCount() < capacity) entry.Create(*effectTemplate);
}

SceneObject* ArmorEffectPool::LoadDefaultPrefab() {
    return Load<SceneObject>(DefaultPrefabPath).Get();
}

void ArmorEffectPool::Clear() {
    // The root is let go before the tokens are released, so a Play from a receiver's callback
    // builds a new pool instead of joining the one about to be destroyed.
    SceneObject* root = std::exchange(poolRoot, nullptr).Get();
    if (!root) return;
    for (EffectInstance* token : root->GetAllBelow<EffectInstance>()) token->Release();
    root->SetActive(false);
    root->World().Destroy(*root);
}

}  // namespace game
