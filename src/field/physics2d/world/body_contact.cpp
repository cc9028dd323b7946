/*
 * Turns a touching pair of colliders into a contact between bodies and gathers the contacts of a
 * step. MakeBodyContact decides whether the pair matters to bodies and puts its two sides in a
 * fixed order, so that the same partners get the same key in each step. BodyContactList then uses
 * that key to keep one contact for each pair of partners.
 */
#include "field/physics2d/world/body_contact.h"

#include "field/physics2d/world/grid_utility.h"

namespace game {
namespace {

// Body indices aren't negative, so a pair's key leaves this bit clear: static contacts can't share
// a key with pairs, and they sort behind them.
constexpr std::uint64_t kStaticKey = std::uint64_t{1} << 63;

LightBodyCollisionResult StaticContact(const LightColliderSnapshot& body,
                                       const LightColliderSnapshot& obstacle, Vector2 normal,
                                       float penetration) {
    const std::int32_t index = body.BodyRuntimeIndexPlusOne - 1;
    // The id is made unsigned at 32 bits first; a negative one would otherwise spread its sign
    // over the body's half of the key.
    return {.PairKey = kStaticKey | std::uint64_t{static_cast<std::uint32_t>(index)} << 32 |
                       static_cast<std::uint32_t>(obstacle.InstanceId),
            .FirstBodyRuntimeIndex = index,
            .StaticCenter = obstacle.Center,
            .Normal = normal,
            .Penetration = penetration,
            .ReferenceSeparation = Dot(obstacle.Center - body.BodyPosition, normal)};
}

LightBodyCollisionResult PairContact(const LightColliderSnapshot& low, const LightColliderSnapshot& high,
                                     Vector2 normal, float penetration) {
    const std::int32_t first = low.BodyRuntimeIndexPlusOne - 1, second = high.BodyRuntimeIndexPlusOne - 1;
    return {.PairKey = LightPhysicsGridUtility::BuildPairKey(first, second),
            .FirstBodyRuntimeIndex = first,
            .SecondBodyRuntimeIndex = second,
            .Normal = normal,
            .Penetration = penetration,
            .ReferenceSeparation = Dot(high.BodyPosition - low.BodyPosition, normal)};
}

}  // namespace

// The hit's normal leads from first to second, so it is turned around wherever the two change
// places. An index plus one of 0 means no body, and two colliders of the same body don't push each
// other.
std::optional<LightBodyCollisionResult> MakeBodyContact(const LightColliderSnapshot& first,
                                                        const LightColliderSnapshot& second,
                                                        const LightCollisionJobResult& hit) {
    const std::int32_t firstBody = first.BodyRuntimeIndexPlusOne, secondBody = second.BodyRuntimeIndexPlusOne;
    if (first.IsTrigger || second.IsTrigger) return {};
    if (firstBody > 0 && second.IsStatic) return StaticContact(first, second, hit.Normal, hit.Penetration);
    if (secondBody > 0 && first.IsStatic) return StaticContact(second, first, -hit.Normal, hit.Penetration);
    if (firstBody <= 0 || secondBody <= 0 || firstBody == secondBody) return {};
    return firstBody < secondBody ? PairContact(first, second, hit.Normal, hit.Penetration)
                                  : PairContact(second, first, -hit.Normal, hit.Penetration);
}

void BodyContactList::Clear() {
    contacts_.clear();
    index_.Clear();
    isIndexed_ = false;
}

// With keys 5, 9 and 7, the first two are simply appended. The 7 breaks the order, so 5 and 9 are
// indexed at places 0 and 1 before it is looked up and added at 2.
void BodyContactList::Add(const LightBodyCollisionResult& contact) {
    const auto place = static_cast<std::int32_t>(contacts_.size());
    if (!isIndexed_) {
        if (contacts_.empty() || contact.PairKey > contacts_.back().PairKey) {
            contacts_.push_back(contact);
            return;
        }
        for (std::int32_t at = 0; at < place; ++at)
            index_.FindOrAdd(contacts_[static_cast<std::size_t>(at)].PairKey, at);
        isIndexed_ = true;
    }
    const std::int32_t found = index_.FindOrAdd(contact.PairKey, place);
    // Getting back the offered place means that the key is new. At equal depth the earlier contact
    // stays.
    if (found == place)
        contacts_.push_back(contact);
    else if (contact.Penetration > contacts_[static_cast<std::size_t>(found)].Penetration)
        contacts_[static_cast<std::size_t>(found)] = contact;
}

}  // namespace game
