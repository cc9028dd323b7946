/*
 * Plays one-shot effects from one pool for each allowed template. An id or a name becomes a
 * template index, and PlayOneShotInternal takes an inactive instance, sets it up, plays it and
 * notes when it is due back. OnLateUpdate returns what is due and then lets the pools fill
 * themselves ahead. Enemy hits go to a single emitter instead and are never scheduled. Templates,
 * delays and pools share the same index, and until OnCreate has built the pools and the names, the
 * play calls give null.
 */
#include "presentation/effects/particle_manager.h"

#include "core/pools/item_pool.h"
#include "core/variants/content_variant.h"
#include "engine/base/numbers.h"
#include "engine/content/instantiate.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/render/particle_system.h"
#include "field/maps/gameplay_map_theme_controller.h"
#include "presentation/effects/enemy_hit_particle_emitter.h"

namespace game {

REGISTER_ENUM(ParticleEffectId).All();
REGISTER_TYPE(ParticleManager)
    .Field("particleTemplates", &ParticleManager::particleTemplates)
    .Field("pooledEffectReleaseDelays", &ParticleManager::pooledEffectReleaseDelays)
    .Field("deathParticlePrewarmRoot", &ParticleManager::deathParticlePrewarmRoot)
    .Field("defaultCapacity", &ParticleManager::defaultCapacity)
    .Field("maxSize", &ParticleManager::maxSize)
    .Field("enemyDeathDefaultCapacity", &ParticleManager::enemyDeathDefaultCapacity)
    .Field("enemyDeathMaxSize", &ParticleManager::enemyDeathMaxSize)
    .Field("enemyDeathPersistDefaultCapacity", &ParticleManager::enemyDeathPersistDefaultCapacity)
    .Field("enemyDeathPersistMaxSize", &ParticleManager::enemyDeathPersistMaxSize);
MAY_STAY_EMPTY(ParticleManager, "deathParticlePrewarmRoot");

namespace {

constexpr std::string_view kParticleTemplatePrefix = "Particle_";
// The most copies that one background batch makes. A pool that lacks 100 gets six batches of 16
// and one of 4.
constexpr std::int32_t kPrewarmBatchSize = 16;

constexpr std::int32_t IndexOf(ParticleEffectId id) {
    return static_cast<std::int32_t>(id);
}

// The pieces of an opened chunk are those of the map, in their own colours.
void PrepareChunkOpen(ParticleSystem& instance, const ParticleSystem& original) {
    // The instance may have shown another map's piece before, so both the sprite and the colour
    // are set in either case. A themed piece gets white, anything else goes back to the template's
    // look.
    const auto* themes = GameplayMapThemeController::TryGetExisting();
    const auto* theme = themes && themes->IsActiveAndEnabled() ? themes->CurrentTheme() : nullptr;
    Sprite* piece = theme ? theme->unlockChunkParticleTexture.Get() : nullptr;
    instance.SetSprite(piece ? piece : original.Sprite());
    instance.startColor = piece ? ParticleColor(Color::White()) : original.startColor;
}

}  // namespace

// What one call asks for. The angle range is in degrees, and without one the particles start
// unturned.
struct ParticleManager::Shot {
    Vector2 position;
    Vector2 normal{0, 1};
    std::optional<Color> color;
    std::optional<Vector2> angleRange;
};

// Idle instances are inactive, and so are those that Take hands out.
class ParticleManager::Pool {
public:
    virtual ~Pool() = default;
    virtual ParticleSystem& Take() = 0;
    virtual void Return(ParticleSystem& instance) = 0;
    // True when the instances that are due should come back before another is made.
    virtual bool IsDry() const { return false; }
    // Filling ahead is optional: a pool that doesn't override these two does nothing when they are
    // called.
    virtual void TickPrewarm(bool /*isEnabled*/) {}
    virtual void CancelPrewarm() {}
};

class ParticleManager::StandardPool final : public Pool {
public:
    // The creating function holds the template and the holder by reference, so both must outlive
    // the pool.
    StandardPool(const ParticleSystem& original, SceneObject& holder, std::int32_t capacity,
                 std::int32_t mostKept)
        : pool_({.create = [&original, &holder]() -> ParticleSystem& {
                     return Instantiate(original, {.parent = &holder, .active = false});
                 },
                 .get = [](ParticleSystem&) {},
                 .release = [](ParticleSystem& instance) { instance.Object().SetActive(false); },
                 .destroy = [](ParticleSystem& instance) { instance.World().Destroy(instance.Object()); }},
                capacity, mostKept) {}

    ParticleSystem& Take() override { return pool_.Get(); }
    void Return(ParticleSystem& instance) override { pool_.Release(instance); }

private:
    ItemPool<ParticleSystem> pool_;
};

// Hundreds of enemies may die at once, so this pool is filled ahead, without holding up a frame.
class ParticleManager::DeathParticlePool final : public Pool {
public:
    DeathParticlePool(const ParticleSystem& original, SceneObject& holder, SceneObject& stagingRoot,
                      std::int32_t capacity, std::int32_t mostKept)
        : original_(original),
          holder_(holder),
          stagingRoot_(stagingRoot),
          capacity_(capacity),
          mostKept_(mostKept) {}

    // The instance returned last goes out first. An entry whose object is gone reads as null; it
    // is dropped and no longer counted, so that TickPrewarm can make up for it. Only when nothing
    // idle is left is a copy made on the spot.
    ParticleSystem& Take() override {
        while (!inactive_.empty()) {
            ParticleSystem* idle = inactive_.back().Get();
            inactive_.pop_back();
            if (idle) return *idle;
            --countAll_;
        }
        return Adopt(Instantiate(original_.Object(), {.parent = stagingRoot_.Get(), .active = false}));
    }

    void Return(ParticleSystem& instance) override {
        instance.Object().SetActive(false);
        // The limit is on idle instances, not on those in play. With 200 kept, one more that comes
        // back is destroyed and leaves the count.
        if (std::ssize(inactive_) < mostKept_) {
            inactive_.emplace_back(instance);
            return;
        }
        instance.World().Destroy(instance.Object());
        --countAll_;
    }

    bool IsDry() const override { return inactive_.empty(); }

    void TickPrewarm(bool isEnabled) override {
        // One batch runs at a time. A finished one is taken in even after prewarming was switched
        // off, since the switch only governs the start of a new batch.
        if (prewarmOperation_) {
            if (!prewarmOperation_->IsDone()) return;
            for (const Ref<SceneObject>& copy : prewarmOperation_->Objects())
                if (copy) Return(Adopt(*copy));
            prewarmOperation_.reset();
        }
        // Instances in play count too, so the pool isn't filled further just because many are out.
        // With a capacity of 100, 30 idle and 50 playing, 20 are missing.
        const std::int32_t missing = capacity_ - countAll_;
        if (isEnabled && missing > 0 && stagingRoot_)
            prewarmOperation_ = InstantiateInBackground(original_.Object(),
                                                        std::min(missing, kPrewarmBatchSize), *stagingRoot_);
    }

    void CancelPrewarm() override {
        if (prewarmOperation_) prewarmOperation_->Cancel();
        prewarmOperation_.reset();
    }

private:
    // Every new instance enters the pool here, whether made on the spot or in the background. The
    // background call isn't told to make inactive copies, so the copy is switched off here,
    // cleared and moved from the staging root to the holder.
    ParticleSystem& Adopt(SceneObject& copy) {
        ++countAll_;
        copy.SetActive(false);
        auto& instance = copy.Get<ParticleSystem>();
        instance.StopAndClear();
        copy.SetParent(&holder_, false);
        return instance;
    }

    const ParticleSystem& original_;
    SceneObject& holder_;
    Ref<SceneObject> stagingRoot_;
    std::int32_t capacity_, mostKept_;
    // Idle instances and those handed out; copies of a running batch join when they are adopted.
    std::int32_t countAll_ = 0;
    std::vector<Ref<ParticleSystem>> inactive_;
    std::optional<BackgroundCopies> prewarmOperation_;
};

// Both are defined here because the header only declares Pool and EnemyHitParticleEmitter, and a
// unique_ptr needs the full type to delete its object.
ParticleManager::ParticleManager() = default;
ParticleManager::~ParticleManager() = default;

void ParticleManager::OnCreate() {
    Singleton::OnCreate();
    // Room for the sum of the three limits, 500 with the defaults. The floor of 0 matters, since a
    // negative sum would turn into a huge size. The list can still grow beyond it.
    scheduledReleases_.reserve(
        static_cast<std::size_t>(std::max(0, maxSize + enemyDeathMaxSize + enemyDeathPersistMaxSize)));
    // Forbidden templates get a slot too, left null, so that an effect's index stays valid for
    // pools_.
    pools_.resize(particleTemplates.size());
    for (std::int32_t index = 0; index < std::ssize(particleTemplates); ++index)
        if (ContentVariantEffects::IsParticleAllowed(index)) CreatePool(index);
    if (pooledEffectReleaseDelays.size() != particleTemplates.size())
        GameLog::LogWarningFormat("粒子回收延迟数量与预制体数量不匹配：预制体 {0}，回收延迟 {1}",
                                  particleTemplates.size(), pooledEffectReleaseDelays.size());
    BuildNameTable();
}

void ParticleManager::CreatePool(std::int32_t index) {
    const ParticleSystem& original = *particleTemplates[static_cast<std::size_t>(index)];
    SceneObject& holder = Object().AddChild(original.Name());
    // Without a root of their own, the death copies are staged right under the holder.
    SceneObject& stagingRoot = deathParticlePrewarmRoot ? *deathParticlePrewarmRoot : holder;
    std::unique_ptr<Pool>& pool = pools_[static_cast<std::size_t>(index)];
    // Hits need no pool: one instance serves them all through the emitter, and their slot in
    // pools_ stays null.
    if (index == IndexOf(ParticleEffectId::OnEnemyHit))
        enemyHitEmitter_ =
            std::make_unique<EnemyHitParticleEmitter>(Instantiate(original, {.parent = &holder}));
    else if (index == IndexOf(ParticleEffectId::OnEnemyDie))
        pool = std::make_unique<DeathParticlePool>(original, holder, stagingRoot, enemyDeathDefaultCapacity,
                                                   enemyDeathMaxSize);
    else if (index == IndexOf(ParticleEffectId::OnEnemyDiePersist))
        pool = std::make_unique<DeathParticlePool>(
            original, holder, stagingRoot, enemyDeathPersistDefaultCapacity, enemyDeathPersistMaxSize);
    else
        pool = std::make_unique<StandardPool>(original, holder, defaultCapacity, maxSize);
}

// Later entries replace earlier ones of the same name, so a template's own name wins over an enum
// name or an alias. The enum loop relies on OnWormEggsDestroy being the last id; one added behind
// it must move this bound.
void ParticleManager::BuildNameTable() {
    for (std::int32_t index = 0; index <= IndexOf(ParticleEffectId::OnWormEggsDestroy); ++index)
        particleIds_[std::string(EnumName(static_cast<ParticleEffectId>(index)))] = index;
    particleIds_["OnCurrencyGet"] = IndexOf(ParticleEffectId::OnCoinGet);
    particleIds_["OnLegacyBoxDestroy"] = IndexOf(ParticleEffectId::OnLegcyBoxDestroy);
    for (std::int32_t index = 0; index < std::ssize(particleTemplates); ++index) {
        const Ref<ParticleSystem>& original = particleTemplates[static_cast<std::size_t>(index)];
        if (!original) continue;
        const std::string& name = original->Object().Root().Name();
        particleIds_[name] = index;
        // A template named "Particle_OnCoinGet" is found by that name and by "OnCoinGet".
        if (name.starts_with(kParticleTemplatePrefix))
            particleIds_[name.substr(kParticleTemplatePrefix.size())] = index;
    }
    particleIds_.erase("");
}

std::optional<std::int32_t> ParticleManager::TryGetParticlePoolIndex(std::string_view name) const {
    // The map compares without converting, so a string_view is looked up without building a
    // string.
    if (const auto known = particleIds_.find(name); known != particleIds_.end()) return known->second;
    GameLog::LogWarning(name.empty() ? "字典中无此ID: Name 为空" : Format("字典中无此ID: Name = {0}", name));
    return std::nullopt;
}

// An index without an entry gets a delay of 1, which is why a list that is too short only causes a
// warning in OnCreate.
float ParticleManager::GetPooledEffectReleaseDelay(std::int32_t index) const {
    return index >= 0 && index < std::ssize(pooledEffectReleaseDelays)
               ? pooledEffectReleaseDelays[static_cast<std::size_t>(index)]
               : 1;
}

ParticleSystem* ParticleManager::PlayOneShot(ParticleEffectId id, Vector2 position, Vector2 normal,
                                             std::optional<Color> color) {
    return PlayOneShotInternal(IndexOf(id), {position, normal, color});
}

ParticleSystem* ParticleManager::PlayOneShot(std::string_view name, Vector2 position, Vector2 normal,
                                             std::optional<Color> color) {
    // An unknown name has been warned of by the lookup; the empty index then makes the call return
    // null.
    return PlayOneShotInternal(TryGetParticlePoolIndex(name), {position, normal, color});
}

ParticleSystem* ParticleManager::PlayOneShotRandomRotation(ParticleEffectId id, Vector2 position,
                                                           float minAngle, float maxAngle) {
    return PlayOneShotInternal(IndexOf(id),
                               {.position = position, .angleRange = Vector2{minAngle, maxAngle}});
}

ParticleSystem* ParticleManager::PlayOneShotRandomRotation(std::string_view name, Vector2 position,
                                                           float minAngle, float maxAngle) {
    return PlayOneShotInternal(TryGetParticlePoolIndex(name),
                               {.position = position, .angleRange = Vector2{minAngle, maxAngle}});
}

ParticleSystem* ParticleManager::PlayOneShotInternal(std::optional<std::int32_t> index, const Shot& shot) {
    // A forbidden effect leaves quietly here, before its null slot could be used. The answer must
    // agree with the one that OnCreate got, as pools are made only there.
    if (!index || !ContentVariantEffects::IsParticleAllowed(*index)) return nullptr;
    if (*index < 0 || *index >= std::ssize(pools_)) {
        GameLog::LogWarningFormat("粒子索引超出范围: Index = {0}", *index);
        return nullptr;
    }
    std::optional<float> startDegrees;
    if (shot.angleRange) startDegrees = Random::Shared().Range(shot.angleRange->x, shot.angleRange->y);
    // The emitter's system goes back to no pool, so this returns before anything is scheduled.
    if (*index == IndexOf(ParticleEffectId::OnEnemyHit))
        return enemyHitEmitter_->Emit(shot.position, shot.normal, startDegrees, shot.color);

    Pool& pool = *pools_[static_cast<std::size_t>(*index)];
    // Due instances otherwise wait for OnLateUpdate. Fetching them now can spare a new copy when
    // many effects start in one frame.
    if (pool.IsDry()) ReleaseExpiredParticles();
    ParticleSystem& instance = pool.Take();
    const ParticleSystem& original = *particleTemplates[static_cast<std::size_t>(*index)];
    // An instance must not keep the colour or the turn of its last use.
    instance.startColor = original.startColor;
    // The order decides the colour: the template's comes first, then that of the map's piece, and
    // a colour given by the caller beats both.
    if (*index == IndexOf(ParticleEffectId::OnChunkOpen)) PrepareChunkOpen(instance, original);
    if (shot.color) instance.startColor = *shot.color;
    // The instance is still inactive here, so it is placed and turned before it becomes active and
    // plays.
    instance.Transform().SetPositionAndRotation(shot.position, RotationToward(shot.normal));
    instance.startRotation = startDegrees.value_or(0) * kDegreesToRadians;
    instance.Object().SetActive(true);
    instance.Play();
    // The caller only borrows the returned system until this time. After that it may be stopped,
    // pooled and played for someone else.
    scheduledReleases_.push_back({*index, instance, Clock().Time() + GetPooledEffectReleaseDelay(*index)});
    return &instance;
}

void ParticleManager::ReleaseExpiredParticles() {
    // Going from the back makes the removal below sound: the last entry fills the gap, and it has
    // already been looked at. If entry 0 of three is due, entry 2 moves there and needs no second
    // check.
    for (std::size_t i = scheduledReleases_.size(); i-- > 0;) {
        if (Clock().Time() < scheduledReleases_[i].ReleaseTime) continue;
        // A copy, because the next line overwrites this slot.
        const ScheduledRelease due = scheduledReleases_[i];
        scheduledReleases_[i] = scheduledReleases_.back();
        scheduledReleases_.pop_back();
        if (!due.Particle) continue;
        due.Particle->StopAndClear();
        pools_[static_cast<std::size_t>(due.PoolIndex)]->Return(*due.Particle);
    }
}

void ParticleManager::OnLateUpdate() {
    ReleaseExpiredParticles();
    if (enemyHitEmitter_) enemyHitEmitter_->PublishParticleCount();
    // Pools are ticked even while prewarming is off, so that a batch under way is still collected.
    for (const auto& pool : pools_)
        if (pool) pool->TickPrewarm(isPrewarming_);
}

// Only the background copying is dropped. The scheduled releases stay in their list and are
// handled when ReleaseExpiredParticles next runs.
void ParticleManager::OnDisable() {
    for (const auto& pool : pools_)
        if (pool) pool->CancelPrewarm();
}

}  // namespace game
