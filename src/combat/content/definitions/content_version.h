#pragma once

#include "engine/base/hash.h"

#include <string>

namespace game {

// A fingerprint of what a unit is made from. Saved units keep it, so the stream of bytes may never change:
// whole numbers and floats in 4 bytes, lowest first, flags in one, texts behind their length.
class ContentVersion {
public:
    ContentVersion& Text(std::string_view value);
    ContentVersion& Int(std::int32_t value);
    ContentVersion& Float(float value);
    ContentVersion& Flag(bool value);
    // An enumeration by its number.
    template <class E>
    requires std::is_enum_v<E> ContentVersion& Member(E value) {
        return Int(static_cast<std::int32_t>(value));
    }
    // Its length, then each item.
    template <class E>
    ContentVersion& Members(const std::vector<E>& values) {
        Int(static_cast<std::int32_t>(values.size()));
        for (const E value : values) Member(value);
        return *this;
    }
    ContentVersion& Texts(const std::vector<std::string>& values);

    // The prefix and 64 hexadecimal digits.
    std::string Finish(std::string_view prefix);

private:
    engine::Sha256 hash_;
};

}  // namespace game
