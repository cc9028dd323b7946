#pragma once

#include <algorithm>
#include <cstdint>

namespace game {

// Several sources of sheep on one shot become one rule each of chance and of damage.
//
// `Rule` is a bullet's hit rule: a `Type` with the members SheepTransform and DamageOnSheep, the `Chance` of
// the one, the `Factor` of the other, and a `SourceTower`. All else of a merged rule is as in a new one.
struct SheepProjectileRules {
    template <class Rule>
    static Rule Merge(const Rule& current, const Rule& candidate) {
        using Kind = decltype(current.Type);
        const bool isDamage = current.Type == Kind::DamageOnSheep;
        if (!isDamage && current.Type != Kind::SheepTransform) return current;
        Rule merged{};
        merged.Type = current.Type;
        // As factors, 1.5 and 1.2 are 1.7 together.
        if (isDamage)
            merged.Factor = std::max(1.0f, current.Factor + candidate.Factor - 1);
        else
            merged.Chance = std::min(100.0f, current.Chance + candidate.Chance);
        merged.SourceTower = current.SourceTower ? current.SourceTower : candidate.SourceTower;
        return merged;
    }

    // Into a list of rules.
    template <class List, class Rule>
    static void AppendOrMerge(List& rules, const Rule& candidate) {
        const auto same = std::find_if(rules.begin(), rules.end(),
                                       [&](const Rule& rule) { return rule.Type == candidate.Type; });
        if (same == rules.end())
            rules.push_back(candidate);
        else
            *same = Merge(*same, candidate);
    }

    // Into the shot that a writer is filling.
    template <class Writer, class Rule>
    static void AppendOrMergeInto(Writer& writer, const Rule& candidate) {
        for (std::int32_t i = 0; i < writer.Count(); ++i) {
            const Rule rule = writer.GetRule(i);
            if (rule.Type != candidate.Type) continue;
            writer.Replace(i, Merge(rule, candidate));
            return;
        }
        writer.Add(candidate);
    }
};

}  // namespace game
