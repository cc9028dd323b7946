#pragma once

#include "engine/base/ordered_map.h"
#include "engine/storage/files.h"

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <variant>

namespace engine {

// Small settings of this machine (volume, keys, language), by name. Reading never writes. Never a place for
// secrets: the file is plain text. Two games that run at once keep each other's changes.
class Preferences {
public:
    // Reads the file. A damaged one is set aside, logged, and read as empty. One that can't be read now is
    // left alone and tried again: until then nothing is written.
    explicit Preferences(FilePath file);
    // Writes what isn't flushed yet.
    ~Preferences();
    Preferences(const Preferences&) = delete;
    Preferences& operator=(const Preferences&) = delete;

    // Those of the game, in the persistent directory; they follow SetPersistentDirectory.
    static Preferences& Shared();

    bool Has(std::string_view key) const;
    // The fallback too when the stored value is of another type.
    std::int32_t GetInt(std::string_view key, std::int32_t fallback = 0) const;
    float GetFloat(std::string_view key, float fallback = 0) const;
    std::string GetText(std::string_view key, std::string_view fallback = {}) const;

    void SetInt(std::string_view key, std::int32_t value);
    void SetFloat(std::string_view key, float value);
    void SetText(std::string_view key, std::string_view value);
    void Delete(std::string_view key);
    void DeleteAll();

    // Cheap enough for every frame: nothing happens when nothing changed. A failure is logged once, and the
    // values stay in memory.
    void Flush();

    // Whether a damaged file was set aside. True only once, for whoever tells the player.
    bool TakeSetAside() { return std::exchange(wasSetAside_, false); }

private:
    using Value = std::variant<std::int32_t, float, std::string>;
    using Values = OrderedMap<std::string, Value>;
    static Values Read(const FilePath& file);
    void Set(std::string_view key, Value value);
    void Load();
    void TakeChangesOfOthers();
    void SetAside(std::string_view reason);
    bool TryReadAgain();

    FilePath file_;
    // Now, and as this object last read or wrote them.
    Values values_, stored_;
    bool changed_ = false;
    bool failed_ = false;
    bool wasSetAside_ = false;
    // While the file can't be read: so many calls of Flush to the next try, and between the last two.
    int toNextTry_ = 0, betweenTries_ = 0;
};

}  // namespace engine
