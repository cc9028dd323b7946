#pragma once

#include "core/prelude.h"
#include "engine/registry/values.h"

#include <string>
#include <string_view>
#include <vector>

namespace game {

// Values of one type as JSON text, without a tree between: a run holds hundreds of units with thousands of
// bonuses, and is saved in the middle of play. Made once for each type.
//
// It reads only such text as it writes: compact, with every member in its place. For any other text, sound or
// not, it answers false; the strict reader of trees then finds out what it is.
class ValueCodec {
public:
    static const ValueCodec& Of(const ValueType& type);

    void Write(std::string& out, const void* value) const;
    // The value is unspecified after a false.
    bool TryRead(std::string_view text, void* value) const;
    // Whether TryRead would succeed.
    bool Accepts(std::string_view text) const;

private:
    class Reader;
    struct Part {
        // `{"Name":` or `,"Name":`
        std::string head;
        const FieldInfo* field;
        const ValueCodec* codec;
    };

    void Describe(const ValueType& type);
    void WriteRecord(std::string& out, const void* value) const;
    void WriteList(std::string& out, const void* value) const;
    void WriteNumbers(std::string& out, const void* value) const;

    const ValueType* type_ = nullptr;
    ValueKind kind_ = ValueKind::Other;
    // Only by way of a tree: maps inside records, lists of flags and the like.
    bool isPlain_ = false;
    const ValueCodec* element_ = nullptr;
    std::vector<Part> parts_;
};

}  // namespace game
