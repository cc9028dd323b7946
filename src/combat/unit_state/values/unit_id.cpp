/*
 * Makes, reads and writes unit ids. Create takes an id from the random generator that FollowSeed
 * set up, or else from a fresh GUID that goes through Parse like outside text.
 */
#include "combat/unit_state/values/unit_id.h"

#include "engine/base/error.h"
#include "engine/base/guid.h"
#include "engine/base/hash.h"
#include "engine/base/random.h"
#include "engine/base/text.h"
#include "engine/scene/process_hooks.h"

namespace game {
namespace {

std::optional<Random> seededIds;
// Without this hook a seed would outlive the reset, and ids would go on repeating its sequence.
REGISTER_HOOK(ProcessStage::Reset, "UnitId", [] { seededIds.reset(); });

}  // namespace

UnitId UnitId::Create() {
    if (!seededIds) return Parse(NewGuid());
    const std::uint64_t first = seededIds->Next();
    // The set lowest bit keeps the id from being all zero: two draws of 0 give (0, 1). The first
    // draw has its own statement because the order in which arguments are evaluated is not
    // guaranteed.
    return UnitId(first, seededIds->Next() | 1);
}

void UnitId::FollowSeed(std::uint64_t seed) {
    seededIds.emplace(seed);
}

UnitId UnitId::Parse(std::string_view text) {
    const std::optional<UnitId> id = TryParse(text);
    if (!id) throw Error(ErrorKind::Format, "单位身份缺失或格式无效。");
    return *id;
}

std::optional<UnitId> UnitId::TryParse(std::string_view text) {
    const auto halves = engine::TryParseHexId(Trim(text));
    // Unreadable text becomes the zero id here, so the one validity check below refuses it
    // together with 32 written zeros.
    const UnitId id = halves ? UnitId((*halves)[0], (*halves)[1]) : UnitId();
    return id.IsValid() ? std::optional(id) : std::nullopt;
}

std::string UnitId::ToString() const {
    return engine::ToHex(engine::IdHalves{first_, last_});
}

}  // namespace game
