/*
 * Turns bytes and text into hashes and hexadecimal digits, and reads such digits back. The FNV sum
 * decodes the text and mixes in UTF-16 units, while SHA-256 is left to OpenSSL, behind a context
 * that is started on construction and again after each Finish, so one object can sum several
 * messages in turn. A moved-from Sha256 has no context left and must be assigned to before it sums
 * again.
 */
#include "engine/base/hash.h"

#include "engine/base/error.h"
#include "engine/base/parse.h"
#include "engine/base/unicode.h"

#include <openssl/evp.h>

namespace engine {

std::uint32_t Fnv1a32(std::string_view text, std::uint32_t hash) {
    const auto add = [&](char32_t unit) { hash = (hash ^ unit) * 16777619u; };
    for (std::size_t i = 0; i < text.size();) {
        const char32_t c = NextCharacter(text, i);
        if (c <= 0xFFFF) {
            add(c);
        } else {
            // A surrogate pair, with the subtraction of 0x10000 folded into 0xD7C0: U+1F409 gives
            // 0xD83D and 0xDC09.
            add(0xD7C0 + (c >> 10));
            add(0xDC00 + (c & 0x3FF));
        }
    }
    return hash;
}

std::string ToHex(ByteSpan bytes, HexCase letters) {
    const char* digits = letters == HexCase::Upper ? "0123456789ABCDEF" : "0123456789abcdef";
    std::string text;
    text.reserve(bytes.size() * 2);
    for (const std::uint8_t byte : bytes) {
        text += digits[byte >> 4];
        text += digits[byte & 15];
    }
    return text;
}

std::string ToHex(const IdHalves& id) {
    std::array<std::uint8_t, 16> bytes;
    // Highest byte first on any machine: i = 0 shifts by 56, i = 7 by 0, and i = 8 starts on the
    // second half.
    for (std::size_t i = 0; i < bytes.size(); ++i)
        bytes[i] = static_cast<std::uint8_t>(id[i / 8] >> (56 - 8 * (i % 8)));
    return ToHex(bytes);
}

std::optional<IdHalves> TryParseHexId(std::string_view digits) {
    constexpr std::size_t kDigitsOfHalf = 16;
    if (digits.size() != 2 * kDigitsOfHalf) return std::nullopt;
    IdHalves id{};
    for (std::size_t i = 0; i < digits.size(); ++i) {
        const int digit = HexDigit(digits[i]);
        if (digit < 0) return std::nullopt;
        std::uint64_t& half = id[i / kDigitsOfHalf];
        half = half << 4 | static_cast<std::uint64_t>(digit);
    }
    return id;
}

struct Sha256::Context {
    EVP_MD_CTX* sum = EVP_MD_CTX_new();
    Context() { Start(); }
    ~Context() { EVP_MD_CTX_free(sum); }
    void Start() {
        if (!sum || !EVP_DigestInit_ex(sum, EVP_sha256(), nullptr))
            ThrowInvalidOperation("SHA-256 isn't available.");
    }
};

Sha256::Sha256() : context_(std::make_unique<Context>()) {}
Sha256::~Sha256() = default;
Sha256::Sha256(Sha256&&) noexcept = default;
Sha256& Sha256::operator=(Sha256&&) noexcept = default;

void Sha256::Append(ByteSpan bytes) {
    EVP_DigestUpdate(context_->sum, bytes.data(), bytes.size());
}

std::array<std::uint8_t, 32> Sha256::Finish() {
    std::array<std::uint8_t, 32> result{};
    EVP_DigestFinal_ex(context_->sum, result.data(), nullptr);
    // After the final call OpenSSL takes no more data until the context is initialised again.
    context_->Start();
    return result;
}

std::string Sha256Hex(std::string_view text, HexCase letters) {
    Sha256 sum;
    sum.Append(text);
    return sum.FinishHex(letters);
}

}  // namespace engine
