#pragma once

#include "core/prelude.h"
#include "engine/base/vector.h"

#include <cstdint>
#include <string_view>

namespace engine {
class SceneObject;
class Transform;
}  // namespace engine

namespace game {

class IArmorEffectReceiver;

// Flies tokens of armour from their source to a unit, which is credited when one lands. For every Play the
// receiver hears OnArmorEffectFinished exactly once: after the arrival, or alone when the flight is cut off.
class ArmorEffectPool {
public:
    static constexpr std::int32_t PrewarmCapacity = 64;
    static constexpr std::string_view DefaultPrefabPath = "Prefabs/Effect/ArmorEffect";

    // The receiver is a component. Without a way to go, or a template, the armour arrives at once.
    static void Play(IArmorEffectReceiver* receiver, Transform* target, const SceneObject* effectTemplate,
                     std::int32_t amount, Vector3 start, Vector3 end);
    static void Cancel(const IArmorEffectReceiver* receiver);
    static void Prewarm(const SceneObject* effectTemplate, std::int32_t capacity = PrewarmCapacity);
    static SceneObject* LoadDefaultPrefab();
    static void Clear();
};

}  // namespace game
