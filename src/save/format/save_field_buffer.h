#pragma once

#include "save/format/save_value.h"

#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

namespace game {

// The entries of one save file in memory.
class SaveFieldBuffer {
public:
    using Entry = std::pair<std::string, SaveValue>;

    bool IsRunCheckpoint = false;
    std::string ProfileId;

    void Save(std::string_view key, SaveValue value);
    bool Remove(std::string_view key);
    bool Contains(std::string_view key) const { return TryGetValue(key) != nullptr; }
    // Null when the key is absent; a present nothing is not.
    const SaveValue* TryGetValue(std::string_view key) const;

    // Null unless the key holds a T.
    template <class T>
    const T* TryGet(std::string_view key) const {
        const SaveValue* value = TryGetValue(key);
        return value ? value->TryGet<T>() : nullptr;
    }
    // False, and a default value, unless the key holds a T.
    template <class T>
    bool Load(std::string_view key, T& value) const {
        const T* found = TryGet<T>(key);
        value = found ? *found : T();
        return found != nullptr;
    }
    template <class T>
    T Load(std::string_view key) const {
        T value{};
        Load(key, value);
        return value;
    }

    // Lets `change` work on a copy, which then takes the value's place: other buffers may share the value.
    // False unless the key holds a T.
    template <class T, class Function>
    bool Change(std::string_view key, Function change) {
        const T* found = TryGet<T>(key);
        if (!found) return false;
        T changed = *found;
        change(changed);
        Save(key, SaveValue(std::move(changed)));
        return true;
    }

    // In the order in which they were added; a new key takes the place of the one removed last.
    std::vector<Entry> Enumerate() const;
    std::size_t Count() const { return places_.size(); }

    // An independent copy. A value that no file can hold is an invalid-operation error.
    SaveFieldBuffer Clone() const;

private:
    struct Slot {
        Entry entry;
        bool isUsed = false;
    };
    struct Hash : std::hash<std::string_view> {
        using is_transparent = void;
    };

    std::vector<Slot> slots_;
    std::vector<std::size_t> freed_;
    std::unordered_map<std::string, std::size_t, Hash, std::equal_to<>> places_;
};

// False for a value that couldn't be written and read back.
bool TryCloneSaveValue(const SaveValue& value, SaveValue& copy);

}  // namespace game
