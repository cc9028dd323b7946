#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"

namespace game {

// What a game shows in place of its title when its own files aren't whole: which ones, by file and line, and
// the way out. Any file may be the damaged one, so it is built here and needs none of them.
class DamageNotice : public Component {
public:
    static DamageNotice& Show(engine::World& world);

    // The player goes on without the texts that are missing. Nobody can where the game itself is damaged.
    bool WantsToPlay() const { return wantsToPlay_; }

    void OnUpdate() override;

private:
    bool wantsToPlay_ = false;
};

}  // namespace game
