#pragma once

#include <cstdint>

namespace engine {

class Preferences;

// Who knows whether the player has accepted the privacy policy and the licence: on some platforms a screen
// that stands before the game.
class ConsentSource {
public:
    virtual ~ConsentSource() = default;

    // Which version of the agreement this source asks for.
    virtual std::int32_t CurrentVersion() = 0;
    // Whether the player has accepted that version. May fail.
    virtual bool HasAccepted() = 0;
    // Nobody asked the player before the game began: its own window has to, and once he agrees, whoever
    // remembers an earlier answer must ask again.
    virtual bool IsAskedInGame() = 0;
};

// The answer that the game's own window has left in the preferences.
class PreferenceConsent final : public ConsentSource {
public:
    static constexpr const char* kKey = "PrivacyAgreement.AcceptedVersion";

    PreferenceConsent(const Preferences& preferences, std::int32_t version)
        : preferences_(preferences), version_(version) {}
    std::int32_t CurrentVersion() override { return version_; }
    bool HasAccepted() override;
    bool IsAskedInGame() override { return true; }

private:
    const Preferences& preferences_;
    std::int32_t version_;
};

}  // namespace engine
