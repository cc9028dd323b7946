/*
 * Registers the entry and the database with their fields, so that the asset can be filled by name.
 */
#include "presentation/audio/audio_event_database.h"

#include "engine/registry/register.h"

namespace game::Audio {

REGISTER_TYPE(AudioEventEntry)
    .Field("Key", &AudioEventEntry::Key)
    .Field("EventReference", &AudioEventEntry::EventReference);
REGISTER_TYPE(AudioEventDatabase).Field("events", &AudioEventDatabase::events);

}  // namespace game::Audio
