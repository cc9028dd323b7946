#include "skills/skill_registry.h"

#include "engine/scene/process_hooks.h"

#include <map>

namespace game {
namespace {

std::map<std::string_view, SkillRegistry::Factory>& Factories() {
    static std::map<std::string_view, SkillRegistry::Factory> factories;
    return factories;
}

std::vector<void (*)()>& Resets() {
    static std::vector<void (*)()> resets;
    return resets;
}

REGISTER_HOOK(ProcessStage::Reset, "GlobalSkillEffects", &GlobalSkillEffect::ResetAll);

}  // namespace

bool SkillRegistry::Add(std::string_view className, Factory factory) {
    return Factories().emplace(className, factory).second;
}

SkillRegistry::Factory SkillRegistry::TryFind(std::string_view className) {
    const auto found = Factories().find(className);
    return found == Factories().end() ? nullptr : found->second;
}

std::vector<std::string_view> SkillRegistry::ClassNames() {
    std::vector<std::string_view> names;
    for (const auto& [name, factory] : Factories()) names.push_back(name);
    return names;
}

std::shared_ptr<Skill> SkillRegistry::Share(Skill* made) {
    std::shared_ptr<Skill> skill(made);
    skill->UpdateValues();
    return skill;
}

GlobalSkillEffect::GlobalSkillEffect(void (*resetEffect)()) {
    Resets().push_back(resetEffect);
}

void GlobalSkillEffect::ResetAll() {
    for (const auto resetEffect : Resets()) resetEffect();
}

}  // namespace game
