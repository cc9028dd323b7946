#pragma once

#include "skills/skill.h"

#include <string_view>
#include <type_traits>

namespace game {

class ICheckpointSkillProgress;

// Makes a skill class known under its name, in its .cpp file: `REGISTER_SKILL(Skill_Thorns);`
#define REGISTER_SKILL(Class) \
    [[maybe_unused]] static const bool registered##Class = ::game::SkillRegistry::Add<Class>(#Class)

// The skill classes by the names that their records use.
class SkillRegistry {
public:
    using Factory = std::shared_ptr<Skill> (*)(SkillDataSO& data);

    template <class T>
    static bool Add(std::string_view className) {
        return Add(
            className, [](SkillDataSO& data) { return Share(std::make_unique<T>(data).release()); },
            std::is_base_of_v<ICheckpointSkillProgress, T>);
    }
    static bool Add(std::string_view className, Factory factory, bool hasProgress);
    // Null for an unknown name.
    static Factory TryFind(std::string_view className);
    // Whether its skills keep a count in a saved run; false for an unknown name.
    static bool HasProgress(std::string_view className);
    static std::vector<std::string_view> ClassNames();

private:
    // Takes a new skill over and lets it read its values. One kind of shared pointer for all classes keeps
    // the catalogue quick to compile.
    static std::shared_ptr<Skill> Share(Skill* made);
};

// Registers the reset of numbers that skills keep in statics, at namespace scope. It runs whenever a run
// begins and whenever all skills are cleared:
//
//     const GlobalSkillEffect reset(&Skill_AirPump::ResetGlobalState);
class GlobalSkillEffect {
public:
    explicit GlobalSkillEffect(void (*reset)());
    static void ResetAll();
};

}  // namespace game
