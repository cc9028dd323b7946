#pragma once

#include "save/format/save_format.h"

namespace game {

enum class SkinSelectionOwner : std::int32_t { Princess, Dragon };

// Base of the records that save files are read into. A field is present once it was set, and only present
// fields are written, copied or committed: a record with three fields is a patch of three fields.
//
// Values are never changed in place, so a copy of a record is cheap and yet independent. To change a list or
// an inner record, set a changed copy. What a getter points to holds until its field is set again.
class SaveRecord {
public:
    bool Has(std::string_view key) const { return fields_.Contains(key); }

protected:
    template <class T>
    auto Read(std::string_view key) const {
        if constexpr (std::is_pointer_v<T>)
            return fields_.TryGet<std::remove_pointer_t<T>>(key);
        else
            return fields_.Load<T>(key);
    }
    SaveFieldBuffer fields_;
};

// A field: its name, what it reads as, and its key in the files. A list or an inner record reads as a
// pointer, null while it is absent or nothing; a number, flag or text as itself, and then as 0, false or
// empty. These are templates, so that only their callers need the whole type.
#define SAVE_FIELD(Name, Type, key)                                        \
    template <class T = Type>                                              \
    auto Name() const {                                                    \
        return Read<T>(key);                                               \
    }                                                                      \
    bool Has##Name() const {                                               \
        return Has(key);                                                   \
    }                                                                      \
    template <class T = Type>                                              \
    void Set##Name(std::type_identity_t<std::remove_pointer_t<T>> value) { \
        fields_.Save(key, SaveValue(std::move(value)));                    \
    }                                                                      \
    template <class T = Type>                                              \
    requires std::is_pointer_v<T>                                          \
    void Clear##Name() {                                                   \
        fields_.Save(key, SaveValue());                                    \
    }

// Whether a list that may be absent holds an id.
bool ListHolds(const IdList* list, std::string_view id);
// An absent list gives an empty one.
inline IdList CopyOf(const IdList* list) {
    return list ? *list : IdList();
}

// That part of the permanent progress which a run copies at its start.
class RunProgressInputs : public SaveRecord {
public:
#define PROFILE_INPUT(Name, Type, key, ...) SAVE_FIELD(Name, Type, key)
#include "save/format/profile_fields.inl"

    std::string GetSelectedSkin(SkinSelectionOwner owner) const;
    void SetSelectedSkin(SkinSelectionOwner owner, std::string id);

private:
    friend class ProgressRecord;
};

// What the records of the two files share: an owner, the inputs, and entries that this build doesn't know.
class ProgressRecord : public SaveRecord {
public:
    // It travels in the file's header.
    std::string ProfileId;
    RunProgressInputs Inputs;

    // Null when the key is absent, here and in the inputs.
    const SaveValue* TryGetValue(std::string_view key) const;
    void Remove(std::string_view key);
    // The present fields in the order of the file, then the unknown entries.
    SaveFieldBuffer ToFields() const;
    // A value of the wrong type is a failure; a key that this file doesn't hold is dropped, unless its entry
    // is one of an unknown kind, which is kept to be written back.
    void Apply(std::string_view key, SaveValue value);
    void ApplyAll(const SaveFieldBuffer& buffer);

protected:
    explicit ProgressRecord(bool isRun) : isRun_(isRun) {}

private:
    bool isRun_;
};

}  // namespace game
