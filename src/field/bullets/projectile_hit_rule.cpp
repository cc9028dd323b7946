/*
 * Keeps a bullet's hit rules in order of adding and files the index of each under the stage at
 * which it runs. A stage view reads the rules through those indices, so adding, removing and
 * clearing must change both together. The writer edits a list that belongs to whoever builds the
 * shot. Both ways of adding fill in a status service that was left open.
 */
#include "field/bullets/projectile_hit_rule.h"

#include "field/bullets/hit_rules.h"
#include "field/entities/tower_base.h"

namespace game {
namespace {

ProjectileHitRuleSpec WithSourceStatuses(ProjectileHitRuleSpec rule) {
    // A service that is already set wins. With neither service nor tower it stays null, so readers
    // must check it.
    if (!rule.ProjectileStatuses && rule.SourceTower)
        rule.ProjectileStatuses = rule.SourceTower->ProjectileStatuses();
    return rule;
}

}  // namespace

ProjectileHitRuleSpec ProjectileHitRuleCollection::StageView::Item(std::int32_t index) const {
    return owner_.Item(indices_.at(static_cast<std::size_t>(index)));
}

ProjectileHitRuleSpec ProjectileHitRuleCollection::Item(std::int32_t index) const {
    return rules_.at(static_cast<std::size_t>(index));
}

void ProjectileHitRuleCollection::Add(const ProjectileHitRuleSpec& rule) {
    // Count() is read before the rule is pushed, so it is the index that the rule is about to get.
    stageIndices_[static_cast<std::size_t>(HitRule::Of(rule.Type).when)].push_back(Count());
    // Life steal stands in two lists: that of its own row and the LifeSteal list.
    if (rule.Type == ProjectileHitRuleType::LifeSteal)
        stageIndices_[static_cast<std::size_t>(ProjectileHitRuleStage::LifeSteal)].push_back(Count());
    rules_.push_back(WithSourceStatuses(rule));
}

void ProjectileHitRuleCollection::RemoveAt(std::int32_t index) {
    if (index < 0 || index >= Count()) ThrowOutOfRange("index");
    rules_.erase(rules_.begin() + index);
    for (std::vector<std::int32_t>& indices : stageIndices_) {
        // Drops the index, then moves the later ones down: removing rule 2 turns {0, 2, 5} into
        // {0, 4}.
        std::erase(indices, index);
        for (std::int32_t& later : indices)
            if (later > index) --later;
    }
}

void ProjectileHitRuleCollection::Clear() {
    if (rules_.empty()) return;
    rules_.clear();
    for (std::vector<std::int32_t>& indices : stageIndices_) indices.clear();
}

ProjectileHitRuleWriter* ProjectileHitRuleWriter::Of(const GameplayEvent& event) {
    return dynamic_cast<ProjectileHitRuleWriter*>(event.projectileRules);
}

ProjectileHitRuleSpec ProjectileHitRuleWriter::GetRule(std::int32_t index) const {
    return rules_.at(static_cast<std::size_t>(index));
}

void ProjectileHitRuleWriter::Add(const ProjectileHitRuleSpec& rule) {
    rules_.push_back(WithSourceStatuses(rule));
}

void ProjectileHitRuleWriter::Replace(std::int32_t index, const ProjectileHitRuleSpec& rule) {
    rules_.at(static_cast<std::size_t>(index)) = WithSourceStatuses(rule);
}

}  // namespace game
