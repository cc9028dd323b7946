/*
 * Lends copies of templates and takes them back, grouped into kinds by the template's name. Take
 * reuses the oldest parked object of the kind or makes a new one, and PushObject parks it again.
 * Three records are keyed to the objects: the kind each id belongs to, the ids now lent, and
 * references to what was made, which Clear needs to find them. Every step also feeds the kind's
 * statistics with the current frame.
 */
#include "core/pools/object_pool.h"

#include "core/hooks/laser_performance_profiler.h"
#include "core/hooks/scene_object_rules.h"
#include "engine/base/text.h"
#include "engine/content/instantiate.h"
#include "engine/registry/register.h"
#include "engine/render/particle_system.h"

#include <chrono>

namespace game {
namespace {

constexpr Vector3 kParked{0, -10000, 0};

// A copy named "Bomb(Clone)" and its template "Bomb" both give "Bomb", so they meet in the same
// kind.
std::string KeyOf(const SceneObject& object) {
    return ReplaceAll(object.Name(), "(Clone)", "");
}

// The first match wins: an enemy with particles is still "Enemy". The name decides on "Explosion"
// only if there is a particle system, so "ExplodeBig" without one ends as "Other". The hook may be
// unset, hence the check before the call.
std::string ResolveCategory(const std::string& key, const SceneObject& object) {
    if (SceneObjectRules::isEnemy && SceneObjectRules::isEnemy(object)) return "Enemy";
    if (object.TryGetBelow<ParticleSystem>(true))
        return key.find("Explode") != key.npos || key.find("Explosion") != key.npos ? "Explosion"
                                                                                    : "Particle";
    return key.starts_with("GE_ET_") ? "EnemyTagView" : ObjectPoolStats::UnknownCategory;
}

void Park(SceneObject& object) {
    object.Transform().SetPosition(kParked);
    object.SetActive(false);
}

// While a field unit is made, it doesn't load its record by itself.
class AutoLoadPause {
public:
    explicit AutoLoadPause(const SceneObject& prefab)
        : isPausing_(SceneObjectRules::isFieldUnit && SceneObjectRules::isFieldUnit(prefab)) {
        // The answer is kept in isPausing_, so that the destructor ends only a pause that was
        // begun here, also when making the object throws.
        if (isPausing_) SceneObjectRules::beginSuppressAutoLoad();
    }
    AutoLoadPause(const AutoLoadPause&) = delete;
    ~AutoLoadPause() {
        if (isPausing_) SceneObjectRules::endSuppressAutoLoad();
    }

private:
    bool isPausing_;
};

// Adds the time until its end to the kind's, also when the making fails.
class CreateTimer {
public:
    CreateTimer(ObjectPoolStats& stats, std::int32_t frame) : stats_(stats), frame_(frame) {}
    CreateTimer(const CreateTimer&) = delete;
    ~CreateTimer() {
        const auto taken = std::chrono::steady_clock::now() - start_;
        stats_.RecordCreateTime(frame_, std::chrono::duration_cast<std::chrono::nanoseconds>(taken).count());
    }

private:
    ObjectPoolStats& stats_;
    std::int32_t frame_;
    std::chrono::steady_clock::time_point start_ = std::chrono::steady_clock::now();
};

}  // namespace

REGISTER_TYPE(ObjectPool).Field("dontDestroyOnLoad", &ObjectPool::dontDestroyOnLoad);

SceneObject* ObjectPool::GetObject(const SceneObject* prefab, bool autoActive) {
    return Take(prefab, nullptr, nullptr, autoActive);
}

SceneObject* ObjectPool::GetObject(const SceneObject* prefab, Vector3 position, const Quaternion& rotation,
                                   bool autoActive) {
    return Take(prefab, &position, &rotation, autoActive);
}

SceneObject* ObjectPool::Take(const SceneObject* prefab, const Vector3* position, const Quaternion* rotation,
                              bool autoActive) {
    if (!prefab || prefab->IsDestroyed()) {
        GameLog::WarnOnce("ObjectPool.GetObject 收到空 prefab。");
        return nullptr;
    }
    // A template's name is its key as it stands, and is not copied for each loan.
    const std::string cloneKey = prefab->Name().find("(Clone)") == std::string::npos ? "" : KeyOf(*prefab);
    // When cloneKey is empty the reference binds to the template's own name, otherwise to the
    // local string, which lives until the end of the call.
    const std::string& key = cloneKey.empty() ? prefab->Name() : cloneKey;
    Kind& kind = KindOf(key, *prefab);
    kind.stats.RecordGet(Frame());
    SceneObject* object = nullptr;
    // Only one parked entry is tried. If its object was destroyed meanwhile, Get gives null, the
    // entry is dropped and the call goes on as a miss.
    if (!kind.parked.empty()) {
        object = kind.parked.front().Get();
        kind.parked.pop_front();
    }
    LaserPerformanceProfiler::RecordObjectPoolGet(key, !object);
    if (!object) {
        kind.stats.RecordMiss(Frame());
        const class Transform& place = prefab->Transform();
        object = &CreatePooledObject(*prefab, key, kind, position ? *position : place.Position(),
                                     rotation ? *rotation : place.Rotation());
        object->SetParent(&GetOrCreatePoolRoot(key));
    }
    // The insert succeeds only for an id that isn't lent yet, so one loan isn't counted twice in
    // InUseCount.
    if (checkedOutObjects_.insert(object->InstanceId()).second) kind.stats.RecordCheckout(Frame());
    // Placed before it is switched on, so it never becomes active at the parking position. Both
    // pointers are set or both null, as the two GetObject overloads show; testing position is
    // enough.
    if (position) object->Transform().SetPositionAndRotation(*position, *rotation);
    object->SetActive(autoActive);
    return object;
}

SceneObject& ObjectPool::CreatePooledObject(const SceneObject& prefab, const std::string& key, Kind& kind,
                                            Vector3 position, const Quaternion& rotation) {
    const AutoLoadPause pause(prefab);
    SceneObject* made = nullptr;
    {
        // The inner block ends the timer right after Instantiate, which leaves the bookkeeping
        // below out of the measured time.
        const CreateTimer timer(kind.stats, Frame());
        made = &Instantiate(prefab, position, rotation);
    }
    // Stored by id at birth, so a copy that is renamed while it is lent still returns to its own
    // kind.
    objectPoolKeys_[made->InstanceId()] = key;
    // Users may destroy what they borrowed; the dead are swept out whenever the list would grow.
    if (made_.size() == made_.capacity()) std::erase(made_, nullptr);
    made_.emplace_back(made);
    kind.stats.RecordCreated(Frame());
    LaserPerformanceProfiler::RecordObjectPoolCreated(key);
    return *made;
}

// Being active serves as the sign that an object isn't parked yet. The first push queues it and
// Park switches it off; a second push finds it inactive and only parks it again, so it can't be
// queued twice. An object that the pool didn't lend is accepted too, but doesn't lower InUseCount.
void ObjectPool::PushObject(SceneObject* object) {
    if (!object || object->IsDestroyed()) {
        GameLog::WarnOnce("ObjectPool.PushObject 收到空对象。");
        return;
    }
    // The reference points into an unordered_map, whose elements stay in place when others are
    // added.
    const std::string& key = ResolvePoolKey(*object);
    if (object->IsActiveSelf()) {
        Kind& kind = KindOf(key, *object);
        kind.parked.emplace_back(object);
        kind.stats.RecordPush(Frame(), checkedOutObjects_.erase(object->InstanceId()) > 0);
        LaserPerformanceProfiler::RecordObjectPoolPush(key);
    }
    Park(*object);
}

// The target is a total, not an addition: with 1 parked and a target of 3, two are made. Zero or
// less makes nothing. Objects made here count as created, but not as gets, misses or loans.
void ObjectPool::Prewarm(const SceneObject* prefab, std::int32_t targetPoolCount) {
    if (!prefab || prefab->IsDestroyed()) {
        GameLog::WarnOnce("ObjectPool.Prewarm 收到空 prefab。");
        return;
    }
    const std::string key = KeyOf(*prefab);
    for (std::int32_t i = 0; i < targetPoolCount; ++i) {
        Kind& kind = KindOf(key, *prefab);
        if (static_cast<std::int32_t>(kind.parked.size()) >= targetPoolCount) return;
        SceneObject& object = CreatePooledObject(*prefab, key, kind, prefab->Transform().Position(),
                                                 prefab->Transform().Rotation());
        object.SetParent(&GetOrCreatePoolRoot(key));
        Park(object);
        kind.parked.emplace_back(object);
    }
}

void ObjectPool::Clear() {
    // The list is emptied before the first object is destroyed, so code that runs during the
    // destruction can't disturb the loop. It comes before the children because lent objects may
    // hang under other parents by now.
    for (const Ref<SceneObject>& object : std::exchange(made_, {}))
        if (object) World().DestroyNow(*object);
    // Counts down, so that a child that goes away doesn't shift those still to come.
    for (int i = Object().ChildCount(); i-- > 0;) World().DestroyNow(Object().Child(i));
    // The statistics live in the kinds and start again from zero with them.
    kinds_.clear();
    objectPoolKeys_.clear();
    checkedOutObjects_.clear();
}

// Finds the kind or adds it with the category that this object suggests. While the category is
// still "Other", each later call tries again with the object at hand.
ObjectPool::Kind& ObjectPool::KindOf(const std::string& key, const SceneObject& object) {
    Kind* kind = kinds_.Find(key);
    if (!kind) {
        kinds_.TryAdd(key, Kind{ObjectPoolStats(key, ResolveCategory(key, object)),
                                std::pmr::deque<Ref<SceneObject>>(&listMemory_)});
        return kinds_.At(key);
    }
    // A later object may say more about the kind than the first.
    if (kind->stats.Category() == ObjectPoolStats::UnknownCategory)
        kind->stats.SetCategory(ResolveCategory(key, object));
    return *kind;
}

const std::string& ObjectPool::ResolvePoolKey(const SceneObject& object) {
    // One lookup both finds a known id and reserves the entry for a new one; the name is only read
    // for an object that the pool didn't make.
    const auto [entry, isNew] = objectPoolKeys_.try_emplace(object.InstanceId());
    if (isNew) entry->second = KeyOf(object);
    return entry->second;
}

// For the key "Bomb" this is the child "BombPool" of the pool's own object.
SceneObject& ObjectPool::GetOrCreatePoolRoot(const std::string& key) {
    const std::string name = key + "Pool";
    SceneObject* root = Object().FindChild(name);
    return root ? *root : World().Create(name, &Object());
}

std::vector<ObjectPoolStatsSnapshot> ObjectPool::GetStatsSnapshots() const {
    std::vector<ObjectPoolStatsSnapshot> snapshots;
    for (const auto& [key, kind] : kinds_)
        snapshots.push_back(kind.stats.Snapshot(Frame(), static_cast<std::int32_t>(kind.parked.size())));
    return snapshots;
}

std::string ObjectPool::GetStatsReport() const {
    std::string report = "[ObjectPool] Stats\n";
    for (const ObjectPoolStatsSnapshot& s : GetStatsSnapshots()) {
        report +=
            Format("{0} | {1} | Created={2} Get={3} Push={4} Miss={5} Pool={6} InUse={7}", s.Category, s.Key,
                   s.CreatedCount, s.GetCount, s.PushCount, s.MissCount, s.PoolCount, s.InUseCount);
        report +=
            Format(" PeakInUse={0} PeakInUseFrame={1} Frame={2} FrameGet/Push/Miss/Created={3}/{4}/{5}/{6}",
                   s.PeakInUseCount, s.PeakInUseFrame, s.Frame.FrameIndex, s.Frame.GetCount,
                   s.Frame.PushCount, s.Frame.MissCount, s.Frame.CreatedCount);
        report += Format(" CreateMs={0:F3} PeakCreated={1}@{2} PeakCreateMs={3:F3}@{4}\n",
                         s.Frame.CreateMilliseconds(), s.PeakCreatedPerFrame, s.PeakCreatedFrame,
                         s.PeakCreateMilliseconds, s.PeakCreateTimeFrame);
    }
    return report;
}

}  // namespace game
