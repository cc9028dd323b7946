/*
 * Gives each field of the permanent progress its key in the files, and reads or sets the camp's
 * dialogue flags by area.
 */
#include "save/main_progress_data.h"

#include "engine/base/error.h"

namespace game {
namespace {

// Built from the same list as the enum, so a field's number is its index here.
constexpr std::string_view kKeys[] = {
#define PROFILE_FIELD(Name, Type, key, ...) key,
#include "save/format/profile_fields.inl"
};

}  // namespace

std::string_view ProgressFieldKey(MainProgressField field) {
    const auto index = static_cast<std::size_t>(field);
    // A negative number becomes a huge one in the cast, so this single comparison rejects both
    // ends.
    if (index >= std::size(kKeys))
        throw Error(ErrorKind::ArgumentOutOfRange, "There is no such field.", "field");
    return kKeys[index];
}

bool MainProgressData::GetCampDialogue(std::string_view area) const {
    return (area == "weapon" && WeaponDialogueTriggered()) || (area == "item" && ItemDialogueTriggered()) ||
           (area == "teleport" && TeleportDialogueTriggered());
}

void MainProgressData::SetCampDialogue(std::string_view area, bool isTriggered) {
    if (area == "weapon") SetWeaponDialogueTriggered(isTriggered);
    if (area == "item") SetItemDialogueTriggered(isTriggered);
    if (area == "teleport") SetTeleportDialogueTriggered(isTriggered);
}

}  // namespace game
