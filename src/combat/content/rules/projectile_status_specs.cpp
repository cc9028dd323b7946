/*
 * Gathers the status effects of one shot so that sources of the same status end in one spec. Each
 * merge function looks for an equivalent spec; without one the new spec is appended unchanged,
 * otherwise a copy is combined by that status's own rule and written back. The writer is passed as
 * a reference to a pointer, because the first spec may have to rent it.
 */
#include "combat/content/rules/projectile_status_specs.h"

#include "engine/base/numbers.h"

#include <algorithm>

namespace game {
namespace {

using Spec = GameplayEffectSpec;
using Writer = ProjectileEffectSpecWriter;
using Flags = GameplayEffectSpecFlags;

// `combine` changes what the existing spec keeps of the new one.
template <class Combine>
void AppendOrMerge(Writer*& writer, const Spec& added, Combine&& combine) {
    const std::int32_t index = ProjectileStatusSpecRules::FindEquivalent(writer, added);
    if (index < 0) {
        ProjectileStatusSpecRules::AppendSpec(writer, added);
        return;
    }
    // Works on a copy, which takes effect only through ReplaceCaptureSpec.
    Spec merged = writer->Specs()[static_cast<std::size_t>(index)];
    combine(merged);
    // Set after combine, so no status can carry its own period or root cause through a merge. A
    // spec that was never merged keeps both.
    merged.period = -1;
    merged.rootCauseId = 0;
    writer->ReplaceCaptureSpec(index, merged);
}

// Leaves the duration alone, so each caller decides what becomes of it.
void AddStacks(Spec& merged, const Spec& added) {
    merged.stackDelta = ProjectileStatusSpecRules::SaturatingAddPositive(merged.stackDelta, added.stackDelta);
    merged.level = std::max(merged.level, added.level);
    merged.flags |= added.flags;
}

}  // namespace

std::int32_t ProjectileStatusSpecRules::FindEquivalent(const Writer* writer, const Spec& candidate) {
    if (!writer) return -1;
    const auto specs = writer->Specs();
    // The first match wins. Stacks, duration and flags don't count, as these are what a merge
    // changes.
    const auto found = std::find_if(specs.begin(), specs.end(), [&](const Spec& spec) {
        return spec.effectRuntimeId == candidate.effectRuntimeId &&
               spec.effectConfigHandle == candidate.effectConfigHandle && spec.source == candidate.source;
    });
    return found == specs.end() ? -1 : static_cast<std::int32_t>(found - specs.begin());
}

void ProjectileStatusSpecRules::AppendSpec(Writer*& writer, const Spec& spec) {
    if (!writer) writer = Writer::Rent();
    writer->Add(spec);
}

void ProjectileStatusSpecRules::AppendOrMergeFrozen(Writer*& writer, const Spec& spec) {
    AppendOrMerge(writer, spec, [&](Spec& merged) {
        // A negative duration on either side makes the result endless: 2 and 3 give 5, but 5 and
        // -1 give -1.
        const bool isEndless = merged.duration < 0 || spec.duration < 0;
        merged.stackDelta = 1;
        merged.duration = isEndless ? -1 : merged.duration + spec.duration;
        // Cleared first and set again only when endless, so that the flag always agrees with the
        // merged duration. Other flags of the new spec aren't taken over.
        merged.flags &= ~Flags::InfiniteDuration;
        if (isEndless) merged.flags |= Flags::InfiniteDuration;
    });
}

void ProjectileStatusSpecRules::AppendOrMergeSlowDown(Writer*& writer, const Spec& spec) {
    AppendOrMerge(writer, spec, [&](Spec& merged) {
        AddStacks(merged, spec);
        merged.duration = std::max(merged.duration, spec.duration);
    });
}

void ProjectileStatusSpecRules::AppendOrMergeWound(Writer*& writer, const Spec& spec) {
    // The duration of the first source stays, even if a later one is longer.
    AppendOrMerge(writer, spec, [&](Spec& merged) { AddStacks(merged, spec); });
}

void ProjectileStatusSpecRules::AppendOrMergeAcidGrounded(Writer*& writer, const Spec& spec) {
    AppendOrMerge(writer, spec, [&](Spec& merged) {
        // This status doesn't stack: further sources can only lengthen it or add flags.
        merged.stackDelta = 1;
        merged.flags |= spec.flags;
        merged.duration = std::max(merged.duration, spec.duration);
    });
}

void ProjectileStatusSpecRules::AppendOrMergeAcidPoison(Writer*& writer, const Spec& spec) {
    AppendOrMergeSlowDown(writer, spec);
}

std::int32_t ProjectileStatusSpecRules::SaturatingAddPositive(std::int32_t left, std::int32_t right) {
    // Raising negatives to 0 first means that -4 and 3 give 3, so no source can take stacks away.
    return AddSaturating(std::max(0, left), std::max(0, right));
}

}  // namespace game
