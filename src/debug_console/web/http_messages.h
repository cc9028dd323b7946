#pragma once

#include <optional>
#include <string>
#include <string_view>

// As much of HTTP/1.1 as the control page needs: one request and one reply for each connection.
namespace game::http {

// Of header and body together. A longer body is cut here.
inline constexpr std::size_t MaxRequestBytes = 131072;

struct Request {
    // In capitals; without the query.
    std::string method, path;
    std::optional<std::string> host, origin, contentType;
    std::string body;
};

// Puts a request together from the pieces in which it arrives.
class RequestReader {
public:
    enum class Progress { NeedsMore, Whole, Malformed };

    Progress Feed(std::string_view bytes);
    const Request& Result() const { return request_; }

private:
    bool TryReadHeader(std::string_view header);

    std::string buffer_;
    Request request_;
    // 0 until the header has ended.
    std::size_t bodyStart_ = 0, bodyLength_ = 0;
};

// A page from anywhere else can make the developer's browser send requests here, under a name of its own
// that points to this machine too. So the request must name this machine by number, or as "localhost", and
// must come from the page at that very address, or from no page.
bool IsFromOwnPage(const Request& request, std::string_view localAddress);
// A foreign page can't send this type without asking the server first.
bool CarriesJson(const Request& request);

struct Status {
    int code;
    std::string_view text;
};
inline constexpr Status kOk{200, "OK"}, kBadRequest{400, "Bad Request"}, kForbidden{403, "Forbidden"},
    kNotFound{404, "Not Found"}, kTimeout{408, "Request Timeout"},
    kUnsupportedType{415, "Unsupported Media Type"}, kInternalError{500, "Internal Server Error"},
    kUnavailable{503, "Service Unavailable"};

std::string WriteResponse(Status status, std::string_view body,
                          std::string_view type = "text/plain; charset=utf-8");

}  // namespace game::http
