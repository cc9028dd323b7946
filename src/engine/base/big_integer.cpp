/*
 * Thin helpers over GMP: a common divisor, and a narrowing to 64 bits that throws rather than cut
 * digits off.
 */
#include "engine/base/big_integer.h"

#include "engine/base/error.h"

namespace engine {

BigInteger GreatestCommonDivisor(const BigInteger& a, const BigInteger& b) {
    return gcd(a, b);
}

std::int64_t ToInt64Checked(const BigInteger& value) {
    // GMP tests and converts by long, which must therefore be as wide as the result.
    static_assert(sizeof(long) == sizeof(std::int64_t));
    if (!value.fits_slong_p())
        throw Error(ErrorKind::Overflow, "Arithmetic operation resulted in an overflow.");
    return value.get_si();
}

}  // namespace engine
