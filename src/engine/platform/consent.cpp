/*
 * Only an exact match of the stored number counts, so a new version needs a new consent.
 */
#include "engine/platform/consent.h"

#include "engine/storage/preferences.h"

namespace engine {

bool PreferenceConsent::HasAccepted() {
    return preferences_.GetInt(kKey) == version_;
}

}  // namespace engine
