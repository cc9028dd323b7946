#include "skills/skill_registry.h"

#include "engine/scene/process_hooks.h"

#include <map>

namespace game {
namespace {

struct SkillClass {
    SkillRegistry::Factory create;
    bool hasProgress;
};

std::map<std::string_view, SkillClass>& Classes() {
    static std::map<std::string_view, SkillClass> classes;
    return classes;
}

std::vector<void (*)()>& Resets() {
    static std::vector<void (*)()> resets;
    return resets;
}

REGISTER_HOOK(ProcessStage::Reset, "GlobalSkillEffects", &GlobalSkillEffect::ResetAll);

}  // namespace

bool SkillRegistry::Add(std::string_view className, Factory factory, bool hasProgress) {
    return Classes().try_emplace(className, SkillClass{factory, hasProgress}).second;
}

SkillRegistry::Factory SkillRegistry::TryFind(std::string_view className) {
    const auto found = Classes().find(className);
    return found == Classes().end() ? nullptr : found->second.create;
}

bool SkillRegistry::HasProgress(std::string_view className) {
    const auto found = Classes().find(className);
    return found != Classes().end() && found->second.hasProgress;
}

std::vector<std::string_view> SkillRegistry::ClassNames() {
    std::vector<std::string_view> names;
    for (const auto& [name, made] : Classes()) names.push_back(name);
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
