#pragma once

#include "core/prelude.h"

#include <string>

// Between the JSON of a build and the text that people paste.
namespace game::build_transfer {

// No board comes near it, and a small code could unfold to gigabytes.
constexpr std::size_t kLargestBuildJson = std::size_t{16} << 20;

std::string EncodeCompressedCode(std::string_view json);
// Takes a code, plain Base64 or the JSON itself, and forgives what chats and mails do to them: blanks, line
// breaks, invisible marks, lost padding, words in front. Throws for anything else.
std::string DecodeBuildCode(std::string_view text);

}  // namespace game::build_transfer
