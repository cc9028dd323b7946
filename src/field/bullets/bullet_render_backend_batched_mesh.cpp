#include "field/bullets/bullet_render_backend_batched_mesh.h"

#include "core/hooks/laser_performance_profiler.h"
#include "engine/base/exact_math.h"
#include "engine/base/numbers.h"
#include "engine/render/camera.h"
#include "engine/render/renderer.h"
#include "engine/render/sprite.h"
#include "engine/scene/world.h"
#include "field/bullets/bullet_runtime.h"

namespace game {
namespace {

constexpr float kCullRadiusPerSize = 0.75f;
constexpr float kSmallestCullRadius = 0.1f;
constexpr float kEndlessExtent = 50000;

struct BulletRenderBatchKey {
    std::int32_t SpriteId, MaterialId, RenderLayer, SortingLayerId, SortingOrder;
    float WorldZ;

    bool operator==(const BulletRenderBatchKey&) const = default;
    static BulletRenderBatchKey Create(const BulletRuntime& bullet) {
        const BulletVisual& visual = bullet.Visual;
        return {visual.Sprite.Id(),    visual.Material.Id(), bullet.Collision.Layer,
                visual.SortingLayerId, visual.SortingOrder,  visual.WorldZ};
    }
};

// Written when the bullet is registered: how its picture sits on its root.
struct BulletRenderStaticData {
    Vector3 LocalPosition;
    Vector3 AxisX, AxisY;  // The picture's own axes, turned and scaled.
    Vector2 CullSize;
    engine::Color Color;
    std::int32_t InstanceId = 0;

    static BulletRenderStaticData Create(const BulletRuntime& bullet) {
        const BulletVisual& visual = bullet.Visual;
        const Vector3 scale = ScaleOrOne(visual.LocalScale);
        return {visual.LocalPosition,
                visual.LocalRotation * Vector3{scale.x, 0, 0},
                visual.LocalRotation * Vector3{0, scale.y, 0},
                scale.XY() * std::max(std::abs(visual.Size.x), std::abs(visual.Size.y)),
                visual.Color,
                bullet.Identity.InstanceId};
    }
};

// Written at every sync.
struct BulletRenderDynamicData {
    Vector2 Position;
    float RotationRadians = 0;
    Vector3 RootScale;

    static BulletRenderDynamicData Create(const BulletRuntime& bullet) {
        return {bullet.Motion.Position, bullet.Visual.Rotation * kDegreesToRadians,
                bullet.Visual.GetRenderRootScale(bullet.Motion.Age)};
    }
};

struct BulletFadingRenderInstance {
    BulletRenderStaticData StaticData;
    BulletRenderDynamicData BaseDynamicData;
    float Duration = 0, Elapsed = 0;
    bool FadeAlpha = false;
};

// A picture as it stands in the world in this frame.
struct BulletRenderInstanceData {
    Vector3 VisualCenter, AxisX, AxisY;
    engine::Color Color;
    std::int32_t InstanceId = 0;

    bool LooksLike(const BulletRenderInstanceData& other) const {
        return VisualCenter == other.VisualCenter && AxisX == other.AxisX && AxisY == other.AxisY &&
               Color == other.Color;
    }
};

}  // namespace

// All bullets that look alike. It writes their quads straight into the picture, and is lit like a sprite.
class BulletRenderBatch : public Renderer {
public:
    BulletRenderBatchKey key{};
    Ref<Sprite> sprite;

    BulletRenderBatch() { item_.isLit = true; }

    std::int32_t AddActiveBullet(BulletRuntime& bullet) {
        slots_.push_back(
            {&bullet, BulletRenderStaticData::Create(bullet), BulletRenderDynamicData::Create(bullet)});
        return static_cast<std::int32_t>(slots_.size()) - 1;
    }

    void SyncDynamicSlot(const BulletRuntime& bullet) {
        if (Slot* slot = FindActiveBullet(bullet))
            slot->dynamicData = BulletRenderDynamicData::Create(bullet);
    }

    bool RemoveActiveBullet(const BulletRuntime& bullet) {
        Slot* slot = FindActiveBullet(bullet);
        if (!slot) return false;
        *slot = slots_.back();
        slot->bullet->Identity.RenderHandle.SlotIndex = static_cast<std::int32_t>(slot - slots_.data());
        slots_.pop_back();
        return true;
    }

    void AddFadingInstance(const BulletRuntime& bullet) {
        fadingInstances_.push_back({BulletRenderStaticData::Create(bullet),
                                    BulletRenderDynamicData::Create(bullet), bullet.Visual.FadeDuration, 0,
                                    bullet.Visual.HasBlackholeEffect});
    }

    // Ages the fading copies, and lists what touches the view.
    void Prepare(float deltaTime, const std::optional<Rect>& view) {
        prepared_.clear();
        for (const Slot& slot : slots_) PrepareInstance(slot.staticData, slot.dynamicData, 1, view);
        std::erase_if(fadingInstances_, [&](BulletFadingRenderInstance& copy) {
            copy.Elapsed += deltaTime;
            const float left = 1 - copy.Elapsed / copy.Duration;
            if (!(left > 0)) return true;
            BulletRenderDynamicData shrunk = copy.BaseDynamicData;
            shrunk.RootScale *= left;
            PrepareInstance(copy.StaticData, shrunk, copy.FadeAlpha ? left : 1, view);
            return false;
        });
        std::ranges::sort(
            prepared_, [](const BulletRenderInstanceData& a, const BulletRenderInstanceData& b) {
                return a.VisualCenter.y != b.VisualCenter.y ? a.VisualCenter.y > b.VisualCenter.y
                                                            : a.InstanceId < b.InstanceId;
            });
        // A hit may leave a dozen pools in one place, of which only one is seen.
        const auto hidden = std::ranges::unique(prepared_, &BulletRenderInstanceData::LooksLike);
        prepared_.erase(hidden.begin(), hidden.end());
        // The bounds only give the depth for sorting: the instances are culled already.
        item_.bounds = Bounds();
        SetEnabled(!prepared_.empty());
    }

    std::int32_t FadingCount() const { return static_cast<std::int32_t>(fadingInstances_.size()); }
    std::int32_t PreparedInstanceCount() const { return static_cast<std::int32_t>(prepared_.size()); }

    engine::Bounds Bounds() const override {
        return {{0, 0, key.WorldZ}, {kEndlessExtent, kEndlessExtent, 0.5f}};
    }

    void Draw(DrawSink& sink) override {
        if (!sprite || prepared_.empty()) return;
        constexpr Vector2 kShares[] = {{0, 0}, {0, 1}, {1, 1}, {1, 0}};
        const std::span<const Vector2> corners = sprite->Vertices(), uvs = sprite->Uvs();
        Vertex* vertex = sink.AddQuads(StateFor(sprite->Texture()), prepared_.size()).data();
        for (const BulletRenderInstanceData& instance : prepared_)
            for (std::size_t i = 0; i < 4; ++i)
                *vertex++ = {
                    instance.VisualCenter + instance.AxisX * corners[i].x + instance.AxisY * corners[i].y,
                    instance.Color,
                    {uvs[i].x, uvs[i].y},
                    kShares[i]};
    }

private:
    struct Slot {
        BulletRuntime* bullet;
        BulletRenderStaticData staticData;
        BulletRenderDynamicData dynamicData;
    };

    Slot* FindActiveBullet(const BulletRuntime& bullet) {
        const auto hint = static_cast<std::size_t>(bullet.Identity.RenderHandle.SlotIndex);
        if (hint < slots_.size() && slots_[hint].bullet == &bullet) return &slots_[hint];
        const auto found = std::ranges::find(slots_, &bullet, &Slot::bullet);
        return found == slots_.end() ? nullptr : &*found;
    }

    void PrepareInstance(const BulletRenderStaticData& look, const BulletRenderDynamicData& pose,
                         float opacity, const std::optional<Rect>& view) {
        const float cosine = exact::Cos(pose.RotationRadians), sine = exact::Sin(pose.RotationRadians);
        const auto toWorld = [&](Vector3 local) {
            const Vector3 scaled = local * pose.RootScale;
            return Vector3{scaled.x * cosine - scaled.y * sine, scaled.x * sine + scaled.y * cosine,
                           scaled.z};
        };
        const Vector3 center = Vector3{pose.Position, key.WorldZ} + toWorld(look.LocalPosition);
        if (std::isnan(center.x) || std::isnan(center.y)) return;
        const Vector2 size = look.CullSize * pose.RootScale.XY();
        const float reach =
            std::max(kSmallestCullRadius, kCullRadiusPerSize * std::max(std::abs(size.x), std::abs(size.y)));
        if (view && (view->x > center.x + reach || view->XMax() < center.x - reach ||
                     view->y > center.y + reach || view->YMax() < center.y - reach))
            return;
        prepared_.push_back({center, toWorld(look.AxisX), toWorld(look.AxisY),
                             look.Color.WithAlpha(look.Color.a * opacity), look.InstanceId});
    }

    std::vector<Slot> slots_;
    std::vector<BulletFadingRenderInstance> fadingInstances_;
    std::vector<BulletRenderInstanceData> prepared_;
};

BulletRenderBackend_BatchedMesh::BulletRenderBackend_BatchedMesh() = default;
BulletRenderBackend_BatchedMesh::~BulletRenderBackend_BatchedMesh() = default;

void BulletRenderBackend_BatchedMesh::RegisterBullet(BulletRuntime& bullet) {
    if (!bullet.Active || bullet.Visual.RenderKind != BulletRenderKind::Sprite || !bullet.Visual.Sprite ||
        bullet.Identity.RenderHandle.IsValid())
        return;
    const std::int32_t batchId = FindOrMakeBatch(bullet);
    const std::int32_t slot = batches_[static_cast<std::size_t>(batchId)]->AddActiveBullet(bullet);
    bullet.Identity.RenderHandle = {batchId, slot, bullet.Identity.Version};
    ++activeRenderCount_;
}

std::int32_t BulletRenderBackend_BatchedMesh::FindOrMakeBatch(const BulletRuntime& bullet) {
    const auto key = BulletRenderBatchKey::Create(bullet);
    for (std::size_t i = 0; i < batches_.size(); ++i)
        if (batches_[i] && batches_[i]->key == key) return static_cast<std::int32_t>(i);

    if (!backendRoot_) backendRoot_ = World::Current().Create("BulletRuntimeBatchedMeshBackend");
    SceneObject& object = backendRoot_->AddChild("BulletBatch_" + bullet.Visual.Sprite->Name());
    object.SetLayer(key.RenderLayer);
    batches_.emplace_back(object.Add<BulletRenderBatch>([&](BulletRenderBatch& batch) {
        batch.key = key;
        batch.sprite = bullet.Visual.Sprite;
        batch.SetSharedMaterial(bullet.Visual.Material);
        batch.SetSortingLayer(key.SortingLayerId);
        batch.SetSortingOrder(key.SortingOrder);
    }));
    return BatchCount() - 1;
}

BulletRenderBatch* BulletRenderBackend_BatchedMesh::BatchOf(const BulletRuntime& bullet) const {
    const BulletRenderHandle& handle = bullet.Identity.RenderHandle;
    if (!handle.IsValid() || handle.Version != bullet.Identity.Version || handle.BatchId >= BatchCount())
        return nullptr;
    return batches_[static_cast<std::size_t>(handle.BatchId)].Get();
}

void BulletRenderBackend_BatchedMesh::SyncBullet(BulletRuntime& bullet) {
    if (BulletRenderBatch* batch = BatchOf(bullet)) {
        batch->SyncDynamicSlot(bullet);
        ++syncedRenderCount_;
    }
}

void BulletRenderBackend_BatchedMesh::NotifyBulletRecycled(BulletRuntime& bullet) {
    BulletRenderBatch* batch = BatchOf(bullet);
    if (!batch) return;
    if (batch->RemoveActiveBullet(bullet)) --activeRenderCount_;
    bullet.Identity.RenderHandle = {};
    if (bullet.Motion.PendingEndReason == BulletEndReason::LifeExpired && bullet.Visual.FadeDuration > 0) {
        batch->AddFadingInstance(bullet);
        ++fadingRenderCount_;
    }
}

void BulletRenderBackend_BatchedMesh::Render() {
    LaserPerformanceProfiler::RecordBulletRuntimeRenderState(activeRenderCount_, fadingRenderCount_);
    LaserPerformanceProfiler::RecordBulletRuntimeRenderSyncCount(std::exchange(syncedRenderCount_, 0));
    World& world = World::Current();
    const Camera* camera = world.Module<Cameras>().Main();
    const std::optional<Rect> view =
        camera && camera->isOrthographic ? std::optional(camera->WorldRect()) : std::nullopt;

    fadingRenderCount_ = preparedInstanceCount_ = 0;
    std::int32_t drawnBatches = 0;
    for (const Ref<BulletRenderBatch>& batch : batches_) {
        if (!batch) continue;
        batch->Prepare(world.Clock().Delta(), view);
        fadingRenderCount_ += batch->FadingCount();
        preparedInstanceCount_ += batch->PreparedInstanceCount();
        if (batch->PreparedInstanceCount() > 0) ++drawnBatches;
    }
    LaserPerformanceProfiler::RecordBulletRuntimeBatchRenderState(preparedInstanceCount_, drawnBatches,
                                                                  preparedInstanceCount_ * 4);
}

void BulletRenderBackend_BatchedMesh::Dispose() {
    batches_.clear();
    activeRenderCount_ = fadingRenderCount_ = syncedRenderCount_ = preparedInstanceCount_ = 0;
    if (SceneObject* root = std::exchange(backendRoot_, nullptr).Get()) root->World().Destroy(*root);
}

}  // namespace game
