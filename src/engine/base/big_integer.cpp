#include "engine/base/big_integer.h"

#include "engine/base/error.h"

#include <limits>

namespace engine {

BigInteger GreatestCommonDivisor(const BigInteger& a, const BigInteger& b) {
    return boost::multiprecision::gcd(a, b);
}

std::int64_t ToInt64Checked(const BigInteger& value) {
    using Limits = std::numeric_limits<std::int64_t>;
    if (value < Limits::min() || value > Limits::max())
        throw Error(ErrorKind::Overflow, "Arithmetic operation resulted in an overflow.");
    return static_cast<std::int64_t>(value);
}

}  // namespace engine
