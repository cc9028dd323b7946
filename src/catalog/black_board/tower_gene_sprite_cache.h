#pragma once

#include "core/scene/singleton.h"
#include "engine/base/ordered_map.h"

namespace engine {
class Sprite;
}

namespace game {

// The pictures of all towers and genes by id, for long lists of them. One object in the persistent scene.
class TowerGeneSpriteCache : public Singleton<TowerGeneSpriteCache> {
public:
    void OnCreate() override;

    bool IsReady() const { return isReady_; }
    // As the content variant shows it; none for an unknown id.
    Ref<Sprite> GetSprite(std::string_view itemId) const;
    // True for a known id, also when it has no picture.
    bool TryGetSprite(std::string_view itemId, Ref<Sprite>& sprite) const;

private:
    OrderedMap<std::string, Ref<Sprite>> spriteByItemId_;
    bool isReady_ = false;
};

}  // namespace game
