#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace game {

// What one of the camp's people needs before they can work.
struct CampNpcFunctionUnlockDefinition {
    std::string_view NpcId;
    std::int32_t Cost = 0;
    // For a language that lacks the texts.
    std::string_view FeatureNameFallback, RequestDialogueFallback, ThankYouDialogueFallback;
    // Whose function must be bought first; empty for nobody's.
    std::string_view PrerequisiteNpcId;

    std::string FeatureNameKey() const { return KeyOf("_Feature"); }
    std::string RequestDialogueKey() const { return KeyOf("_Dialogue"); }
    std::string ThankYouDialogueKey() const { return KeyOf("_Thanks"); }
    std::string GetFeatureName() const { return TryLocalize(FeatureNameKey(), FeatureNameFallback); }
    std::string GetRequestDialogue() const {
        return TryLocalize(RequestDialogueKey(), RequestDialogueFallback);
    }
    std::string GetThankYouDialogue() const {
        return TryLocalize(ThankYouDialogueKey(), ThankYouDialogueFallback);
    }
    static std::string TryLocalize(std::string_view key, std::string_view fallback);

    std::string KeyOf(const char* suffix) const {
        return "CampFunctionUnlock_" + std::string(NpcId) + suffix;
    }
};

class CampNpcFunctionUnlockCatalog {
public:
    // Null for those who work for nothing.
    static const CampNpcFunctionUnlockDefinition* TryGet(std::string_view npcId);
    static bool RequiresPayment(std::string_view npcId);
};

}  // namespace game
