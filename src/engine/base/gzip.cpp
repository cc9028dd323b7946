#include "engine/base/gzip.h"

#include "engine/base/error.h"

#include <zlib.h>

#include <algorithm>
#include <limits>

namespace engine {
namespace {

constexpr int kGzipWindow = 15 + 16;  // the largest window, in gzip's own wrapping
constexpr std::size_t kStep = 64 * 1024;

// The library counts in 32 bits, so long input is handed over in pieces.
void Feed(z_stream& stream, ByteSpan& rest) {
    if (stream.avail_in > 0) return;
    const std::size_t size = std::min<std::size_t>(rest.size(), std::numeric_limits<uInt>::max());
    stream.next_in = const_cast<Bytef*>(rest.data());
    stream.avail_in = static_cast<uInt>(size);
    rest = rest.subspan(size);
}

// Runs the library until the end of the stream or a fault; returns its last answer.
template <class Run>
int Pump(z_stream& stream, ByteSpan input, std::size_t maxSize, Bytes& output, Run run) {
    int answer = Z_OK;
    while (answer == Z_OK) {
        if (output.size() > maxSize) return Z_BUF_ERROR;
        Feed(stream, input);
        const std::size_t before = output.size();
        output.resize(before + kStep);
        stream.next_out = output.data() + before;
        stream.avail_out = kStep;
        answer = run(&stream, input.empty() ? Z_FINISH : Z_NO_FLUSH);
        output.resize(output.size() - stream.avail_out);
        // Z_FINISH reports a full output this way: there is more to come.
        if (answer == Z_BUF_ERROR && stream.avail_out == 0) answer = Z_OK;
    }
    return answer;
}

}  // namespace

Bytes CompressGzip(ByteSpan bytes) {
    z_stream stream{};
    if (deflateInit2(&stream, Z_DEFAULT_COMPRESSION, Z_DEFLATED, kGzipWindow, 8, Z_DEFAULT_STRATEGY) != Z_OK)
        ThrowInvalidOperation("Compression isn't available.");
    Bytes result;
    const int answer = Pump(stream, bytes, std::numeric_limits<std::size_t>::max(), result, deflate);
    deflateEnd(&stream);
    if (answer != Z_STREAM_END) ThrowInvalidOperation("Compression failed.");
    return result;
}

Bytes DecompressGzip(ByteSpan bytes, std::size_t maxSize) {
    z_stream stream{};
    if (inflateInit2(&stream, kGzipWindow) != Z_OK) ThrowInvalidOperation("Compression isn't available.");
    Bytes result;
    const int answer = Pump(stream, bytes, maxSize, result, inflate);
    inflateEnd(&stream);
    if (result.size() > maxSize) throw Error(ErrorKind::IO, "The compressed data is too large.");
    if (answer != Z_STREAM_END) throw Error(ErrorKind::IO, "The compressed data is damaged.");
    return result;
}

}  // namespace engine
