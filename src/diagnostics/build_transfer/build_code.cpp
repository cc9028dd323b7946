/*
 * Turns the JSON of a build into prefixed, gzipped Base64 text and back. Decoding first drops
 * blanks and invisible marks, then chooses between three readings: text that starts like JSON is
 * returned as it stands, text that holds the prefix is unpacked from there on, and the rest is
 * read as plain Base64. Both Base64 readings go through one step that settles alphabet and padding
 * before the decoder sees them.
 */
#include "diagnostics/build_transfer/build_code.h"

#include "diagnostics/build_transfer/build_transfer_service.h"
#include "engine/base/base64.h"
#include "engine/base/gzip.h"
#include "engine/base/text.h"

namespace game::build_transfer {
namespace {

constexpr std::string_view kPrefix = BuildTransferService::CompressedCodePrefix;

bool ShouldIgnoreBuildCodeChar(char32_t character) {
    return character == 0 || IsWhiteSpace(character) || IsFormatCharacter(character);
}

bool LooksLikeJson(std::string_view text) {
    return text.starts_with('{') || text.starts_with('[');
}

// JSON loses what can be ignored only at its ends, anything else everywhere.
std::string NormalizeBuildCodeEnvelope(std::string_view text) {
    std::string kept;
    std::size_t first = 0, end = 0;
    for (std::size_t at = 0; at < text.size();) {
        const std::size_t begin = at;
        if (ShouldIgnoreBuildCodeChar(NextCharacter(text, at))) continue;
        if (kept.empty()) first = begin;
        kept += text.substr(begin, at - begin);
        end = at;
    }
    return LooksLikeJson(kept) ? std::string(text.substr(first, end - first)) : kept;
}

std::string NormalizeBase64Payload(std::string_view text) {
    std::string payload;
    for (std::size_t at = 0; at < text.size();) {
        const char32_t character = NextCharacter(text, at);
        if (character == '_' || character == '-') {
            payload += character == '_' ? '/' : '+';
        } else if (character == '+' || character == '/' || (character < 128 && IsLetterOrDigit(character))) {
            payload += static_cast<char>(character);
        } else if (character != '=') {
            std::string shown;
            AppendCharacter(shown, character);
            throw Error(ErrorKind::Format, Format("Build码包含非法字符: '{0}'", shown));
        }
    }
    // Four characters carry three bytes, so a remainder of 2 or 3 is only lost padding, while a
    // single one left over has six bits and can't fill a byte. With 6 characters two '=' are
    // added; with 8 the outer % 4 turns 4 into 0.
    if (payload.size() % 4 == 1) throw Error(ErrorKind::Format, "Build码长度不合法，无法还原为Base64");
    return payload + std::string((4 - payload.size() % 4) % 4, '=');
}

// A prefix that was pasted twice is dropped twice. The size limit goes to the unpacking itself, so
// it counts for the unfolded JSON and not for the code.
std::string DecodeCompressedCode(std::string_view code) {
    while (code.starts_with(kPrefix)) code.remove_prefix(kPrefix.size());
    return RepairUtf8(AsText(DecompressGzip(DecodeBase64(NormalizeBase64Payload(code)), kLargestBuildJson)));
}

}  // namespace

std::string EncodeCompressedCode(std::string_view json) {
    return std::string(kPrefix) + EncodeBase64(CompressGzip(AsBytes(json)));
}

std::string DecodeBuildCode(std::string_view text) {
    std::string code = NormalizeBuildCodeEnvelope(text);
    if (LooksLikeJson(code)) return code;
    const std::size_t prefix = code.find(kPrefix);
    if (prefix != std::string::npos) return DecodeCompressedCode(std::string_view(code).substr(prefix));
    return RepairUtf8(AsText(DecodeBase64(NormalizeBase64Payload(code))));
}

}  // namespace game::build_transfer
