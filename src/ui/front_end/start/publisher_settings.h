#pragma once

#include "core/prelude.h"
#include "engine/registry/asset.h"

#include <string>

namespace game {

// What whoever publishes a build fills in: "PublisherSettings". All of it is empty in the repository.
class PublisherSettings : public DataAsset {
public:
    static constexpr std::string_view ResourcePath = "PublisherSettings";

    std::string discordUrl, qqUrl, eulaUrl, privacyUrl;
    // How the game is known to the platform's accounts.
    std::string clientId, clientToken, clientPublicKey;

    // Empty ones when the file is missing.
    static const PublisherSettings& Get();
};

}  // namespace game
