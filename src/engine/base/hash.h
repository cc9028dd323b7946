#pragma once

#include "engine/base/bytes.h"

#include <array>
#include <memory>
#include <optional>
#include <string>

namespace engine {

constexpr std::uint32_t kFnvStart = 2166136261u;
// FNV-1a over the UTF-16 code units of a text. Pass an earlier result to go on from there.
std::uint32_t Fnv1a32(std::string_view text, std::uint32_t hash = kFnvStart);

enum class HexCase { Lower, Upper };
std::string ToHex(ByteSpan bytes, HexCase letters = HexCase::Lower);

// The first and the last 64 bits of a long id, as 32 lower-case digits and back. Nothing for any other text.
using IdHalves = std::array<std::uint64_t, 2>;
std::string ToHex(const IdHalves& id);
std::optional<IdHalves> TryParseHexId(std::string_view digits);

// SHA-256 over bytes that arrive in pieces.
class Sha256 {
public:
    Sha256();
    ~Sha256();
    Sha256(Sha256&&) noexcept;
    Sha256& operator=(Sha256&&) noexcept;

    void Append(ByteSpan bytes);
    void Append(std::string_view text) { Append(AsBytes(text)); }
    // Ends the sum; the next Append starts a new one.
    std::array<std::uint8_t, 32> Finish();
    std::string FinishHex(HexCase letters = HexCase::Lower) { return ToHex(Finish(), letters); }

private:
    struct Context;
    std::unique_ptr<Context> context_;
};
std::string Sha256Hex(std::string_view text, HexCase letters = HexCase::Lower);

}  // namespace engine
