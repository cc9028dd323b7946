#pragma once

#include "engine/base/error.h"
#include "save/format/save_format.h"

namespace game {

// A save file as it was found. The envelope has entries only after Success and SettlementRequired.
struct SaveFileReading {
    SaveReadResult result = SaveReadResult::Missing;
    SaveFileWrapper envelope;

    bool IsReadable() const {
        return result == SaveReadResult::Success || result == SaveReadResult::SettlementRequired;
    }
};

// The text of a file. Failures are errors.
SaveFileReading ReadSaveText(std::string_view text, bool permanentProgress);
// Never changes the file. Damage and files out of reach are told in the log.
SaveFileReading ReadSaveFile(const FilePath& path, bool permanentProgress);

// What a failure while reading says about the file. Failures that say nothing about it are thrown again.
SaveReadResult ResultOfFailure(const Error& failure);

}  // namespace game
