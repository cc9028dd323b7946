/*
 * Hashes a short head, made of "blob", the size and a zero byte, followed by the content with
 * SHA-1, and returns the sum as hex.
 */
#include "engine/base/git_sum.h"

#include "engine/base/error.h"
#include "engine/base/hash.h"

#include <openssl/evp.h>

#include <array>
#include <memory>

namespace engine {

std::string GitSumHex(ByteSpan content) {
    const std::string head = "blob " + std::to_string(content.size());
    // Frees the context on the throwing path too.
    const std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> sum(EVP_MD_CTX_new(), &EVP_MD_CTX_free);
    // A SHA-1 sum has 20 bytes.
    std::array<std::uint8_t, 20> result{};
    // The byte that ends the head counts too.
    if (!sum || !EVP_DigestInit_ex(sum.get(), EVP_sha1(), nullptr) ||
        !EVP_DigestUpdate(sum.get(), head.c_str(), head.size() + 1) ||
        !EVP_DigestUpdate(sum.get(), content.data(), content.size()) ||
        !EVP_DigestFinal_ex(sum.get(), result.data(), nullptr))
        ThrowInvalidOperation("SHA-1 isn't available.");
    return ToHex(ByteSpan(result));
}

}  // namespace engine
