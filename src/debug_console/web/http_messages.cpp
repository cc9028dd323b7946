/*
 * Reads one HTTP request out of pieces, judges where it comes from, and writes one reply. Feed
 * collects bytes until the blank line, parses the header once, and then waits for as much body as
 * the header announced. IsFromOwnPage and CarriesJson work on the finished request and rely on the
 * lower case that the reader gives its values. A reader serves a single request, as every reply
 * announces that the connection closes.
 */
#include "debug_console/web/http_messages.h"

#include "core/prelude.h"
#include "engine/base/format.h"
#include "engine/base/parse.h"
#include "engine/base/text.h"

namespace game::http {

RequestReader::Progress RequestReader::Feed(std::string_view bytes) {
    constexpr std::string_view kBlankLine = "\r\n\r\n";
    // The blank line may be split between two pieces, so the search starts four bytes before the
    // new ones. With 1000 bytes that end in one line break and a second break arriving now, it
    // starts at 996 and finds the blank line at 998.
    const std::size_t searched = buffer_.size() < kBlankLine.size() ? 0 : buffer_.size() - kBlankLine.size();
    // The buffer never grows past the limit, so the subtraction can't wrap around. Bytes beyond it
    // are dropped.
    buffer_ += bytes.substr(0, MaxRequestBytes - buffer_.size());
    if (bodyStart_ == 0) {
        const std::size_t end = buffer_.find(kBlankLine, searched);
        if (end == std::string::npos)
            return buffer_.size() < MaxRequestBytes ? Progress::NeedsMore : Progress::Malformed;
        // At least 4, so 0 is free to mean that the header is still open.
        bodyStart_ = end + kBlankLine.size();
        // Only a copy of the header is repaired. `end` counts in the raw buffer, so a repair that
        // changes the length doesn't shift the body.
        if (!TryReadHeader(RepairUtf8(std::string_view(buffer_).substr(0, end)))) return Progress::Malformed;
        // A header of 1000 bytes leaves 130072 for the body. Without the cut, Feed would wait for
        // bytes that it drops itself.
        bodyLength_ = std::min(bodyLength_, MaxRequestBytes - bodyStart_);
    }
    if (buffer_.size() < bodyStart_ + bodyLength_) return Progress::NeedsMore;
    // Bytes after the announced length are ignored.
    request_.body = buffer_.substr(bodyStart_, bodyLength_);
    return Progress::Whole;
}

bool RequestReader::TryReadHeader(std::string_view header) {
    const std::vector<std::string> lines = Split(header, "\r\n");
    if (lines.empty()) return false;
    const std::vector<std::string> words = Split(lines[0], " ");
    // The method and the path are required; the version isn't looked at.
    if (words.size() < 2) return false;
    request_.method = ToUpper(words[0]);
    // Without a question mark, find gives npos and the whole word stays.
    request_.path = words[1].substr(0, words[1].find('?'));
    for (const std::string_view line : std::span(lines).subspan(1)) {
        const std::size_t colon = line.find(':');
        if (colon == std::string_view::npos) continue;
        // Splits at the first colon, so "Host: localhost:8080" keeps its port. When a header is
        // repeated, the last one counts.
        const std::string name = ToLower(Trim(line.substr(0, colon))),
                          value = ToLower(Trim(line.substr(colon + 1)));
        if (name == "host") request_.host = value;
        if (name == "origin") request_.origin = value;
        if (name == "content-type") request_.contentType = value;
        if (name != "content-length") continue;
        std::int32_t length = 0;
        // A length that is unreadable or negative counts as no body.
        bodyLength_ = TryParseInt32(value, length) && length > 0 ? static_cast<std::size_t>(length) : 0;
    }
    return true;
}

bool IsFromOwnPage(const Request& request, std::string_view localAddress) {
    // Every browser names the host.
    if (!request.host) return !request.origin;
    // The port is free: a cable or tunnel to the device may forward another one.
    const std::string name = request.host->substr(0, request.host->find(':'));
    // Any other name is refused, even one that resolves to this device.
    if (name != localAddress && name != "localhost" && name != "127.0.0.1") return false;
    // Here the port counts: a page from localhost:9000 doesn't match a request to localhost:8080.
    // A request without an origin passes.
    return !request.origin || *request.origin == "http://" + *request.host;
}

bool CarriesJson(const Request& request) {
    const std::string type = request.contentType.value_or("");
    // Drops parameters, so "application/json; charset=utf-8" passes. A missing type becomes an
    // empty string and fails.
    return Trim(std::string_view(type).substr(0, type.find(';'))) == "application/json";
}

// The length is counted in bytes, as HTTP wants it, and not in characters, which matters for the
// Chinese texts.
std::string WriteResponse(Status status, std::string_view body, std::string_view type) {
    // No page of another site may show this one under its own buttons and have the developer click them.
    return Format(
               "HTTP/1.1 {0} {1}\r\nContent-Type: {2}\r\nContent-Length: "
               "{3}\r\nCache-Control: no-store\r\nX-Frame-Options: DENY\r\nConnection: close\r\n\r\n",
               status.code, status.text, type, body.size())
        .append(body);
}

}  // namespace game::http
