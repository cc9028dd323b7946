#include "ui/front_end/start/publisher_settings.h"

#include "engine/content/assets.h"
#include "engine/registry/register.h"

namespace game {

REGISTER_TYPE(PublisherSettings)
    .Field("discordUrl", &PublisherSettings::discordUrl)
    .Field("qqUrl", &PublisherSettings::qqUrl)
    .Field("eulaUrl", &PublisherSettings::eulaUrl)
    .Field("privacyUrl", &PublisherSettings::privacyUrl)
    .Field("clientId", &PublisherSettings::clientId)
    .Field("clientToken", &PublisherSettings::clientToken)
    .Field("clientPublicKey", &PublisherSettings::clientPublicKey);

const PublisherSettings& PublisherSettings::Get() {
    if (const Ref<PublisherSettings> settings = Load<PublisherSettings>(ResourcePath)) return *settings;
    static const PublisherSettings none;
    return none;
}

}  // namespace game
