#pragma once

#include "engine/base/format.h"

#include <string>
#include <variant>
#include <vector>

namespace engine {

// A value that fills a place of a text, {0} or {1:D2}. It is kept, because texts are made anew when the
// language changes.
class TextArgument {
public:
    TextArgument(std::string text) : value_(std::move(text)) {}
    TextArgument(std::string_view text) : value_(std::string(text)) {}
    TextArgument(const char* text) : value_(std::string(text)) {}
    TextArgument(bool value) : value_(value) {}
    TextArgument(float value) : value_(value) {}
    TextArgument(double value) : value_(value) {}
    template <std::integral Int>
    requires(!std::same_as<Int, bool> && !std::same_as<Int, char>) TextArgument(Int value)
        : value_(static_cast<std::int64_t>(value)) {}

    FormatArgument Lend() const {
        return std::visit([](const auto& value) { return FormatArgument(value); }, value_);
    }
    bool operator==(const TextArgument&) const = default;

private:
    std::variant<std::string, bool, float, double, std::int64_t> value_;
};
using TextArguments = std::vector<TextArgument>;

}  // namespace engine
