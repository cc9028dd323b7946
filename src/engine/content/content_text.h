#pragma once

#include "engine/base/json.h"
#include "engine/content/content_files.h"
#include "engine/registry/value_type.h"

namespace engine {

// A content file as JSON, which knows its places: messages read "SO/A.json:12:5: …".
class ContentText {
public:
    // A file that can't be read or holds no JSON is a BadContent error.
    explicit ContentText(const ContentFile& file);

    const JsonValue& Json() const { return json_; }
    // "SO/A.json:12:5: "
    std::string Place(const JsonValue& at) const;
    [[noreturn]] void Fail(const JsonValue& at, std::string_view message) const;

private:
    std::string name_;
    std::string text_;
    JsonValue json_;
};

}  // namespace engine
