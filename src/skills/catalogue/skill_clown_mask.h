#pragma once

namespace game {

// The skill under which enemies attack without doing damage.
class Skill_ClownMask {
public:
    // UNBUILT: must be true while the skill's effect runs.
    static constexpr bool IsEffectActive = false;
};

}  // namespace game
