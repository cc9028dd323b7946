#pragma once

#include <string_view>

namespace game {

class GeneBase;
class ILinkable;
struct DamageInfo;

// An armor connector gene takes over what the armor of a linked unit has left of a hit.
class ConnectorDamageTransferService {
public:
    static constexpr std::string_view ArmorConnectorId = "P_ArmorConnector";

    // True when the hit has moved, and its damage is 0. A hit moves only once.
    static bool TryTransferPostArmorDamage(ILinkable* protectedUnit, DamageInfo& hit);

private:
    static GeneBase* SelectReceiver(ILinkable& protectedUnit);
    static bool IsHigherPriority(const GeneBase& candidate, const GeneBase& best);
};

}  // namespace game
