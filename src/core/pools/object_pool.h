#pragma once

#include "core/pools/object_pool_stats.h"
#include "core/scene/singleton.h"
#include "engine/base/ordered_map.h"
#include "engine/scene/transform.h"

#include <deque>
#include <memory_resource>
#include <unordered_map>
#include <unordered_set>

namespace game {

// Reuses short-lived scene objects: copies of a template, kept by the template's name. What is handed back is
// parked far below the world and switched off until the next one asks.
//
// Hand objects back while they are active: one that its user switched off before is parked, but never used
// again.
class ObjectPool : public Singleton<ObjectPool> {
public:
    // Where the template stands, or, for a reused object, where it was parked: place it. Null without a
    // template.
    SceneObject* GetObject(const SceneObject* prefab, bool autoActive);
    SceneObject* GetObject(const SceneObject* prefab, Vector3 position, const Quaternion& rotation,
                           bool autoActive);
    void PushObject(SceneObject* object);
    // Makes objects ahead until so many are parked.
    void Prewarm(const SceneObject* prefab, std::int32_t targetPoolCount);

    // Destroys all that the pool has made, parked or handed out: for a change of scene.
    void Clear();

    // In the order in which kinds were first used.
    std::vector<ObjectPoolStatsSnapshot> GetStatsSnapshots() const;
    std::string GetStatsReport() const;
    void LogStats() const { GameLog::LogInfo(GetStatsReport()); }

private:
    struct Kind {
        ObjectPoolStats stats;
        std::pmr::deque<Ref<SceneObject>> parked;
    };

    SceneObject* Take(const SceneObject* prefab, const Vector3* position, const Quaternion* rotation,
                      bool autoActive);
    SceneObject& CreatePooledObject(const SceneObject& prefab, const std::string& key, Kind& kind,
                                    Vector3 position, const Quaternion& rotation);
    Kind& KindOf(const std::string& key, const SceneObject& object);
    const std::string& ResolvePoolKey(const SceneObject& object);
    SceneObject& GetOrCreatePoolRoot(const std::string& key);
    std::int32_t Frame() const { return Clock().Frame(); }

    // Every hit borrows a visual: the lists of what is lent and parked use their memory again.
    std::pmr::unsynchronized_pool_resource listMemory_;
    OrderedMap<std::string, Kind> kinds_;
    // By the object's id; ids are never reused.
    std::unordered_map<std::int32_t, std::string> objectPoolKeys_;
    std::pmr::unordered_set<std::int32_t> checkedOutObjects_{&listMemory_};
    std::vector<Ref<SceneObject>> made_;
};

}  // namespace game
