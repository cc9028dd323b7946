#pragma once

#include <exception>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace engine {

enum class ErrorKind {
    Argument,
    ArgumentNull,
    ArgumentOutOfRange,
    InvalidOperation,
    ObjectDisposed,
    KeyNotFound,
    IndexOutOfRange,
    NotSupported,
    Overflow,
    Format,
    InvalidCast,
    NullReference,
    Json,
    IO,
    FileNotFound,
    DirectoryNotFound,
    Socket,
    Access,
    Cancelled,
    Aggregate,
    // A content file that doesn't hold together; the message names the file and the place in it.
    BadContent,
};

// The stable name that logs and reports show, for example "IOException".
std::string_view ErrorKindName(ErrorKind kind);

// True when `kind` is `family` or belongs below it: Argument holds ArgumentNull and ArgumentOutOfRange,
// InvalidOperation holds ObjectDisposed, IO holds FileNotFound, DirectoryNotFound and Socket.
bool IsOfFamily(ErrorKind kind, ErrorKind family);

// The one type that failing files, content, devices and rules throw. What() is exactly the given message.
class Error : public std::exception {
public:
    Error(ErrorKind kind, std::string message, std::string parameter = {},
          std::vector<std::exception_ptr> inner = {});

    const char* what() const noexcept override;
    ErrorKind Kind() const { return data_->kind; }
    bool Is(ErrorKind family) const { return IsOfFamily(data_->kind, family); }
    const std::string& Message() const { return data_->message; }
    const std::string& Parameter() const { return data_->parameter; }
    const std::vector<std::exception_ptr>& Inner() const { return data_->inner; }
    // One function a line, taken where the error was made; costly, for logs only.
    std::string StackTrace() const;
    // The same failure from the same place, its message beginning with whose it is.
    Error OwnedBy(const std::string& owner) const;

private:
    struct Data {
        ErrorKind kind;
        std::string message;
        std::string parameter;
        std::vector<std::exception_ptr> inner;
        std::vector<void*> frames;
    };
    std::shared_ptr<const Data> data_;
};

// Reads any failure as an Error: ours as it is, the standard library's by its nearest kind.
Error ToError(const std::exception_ptr& failure);

// "InvalidOperationException: message", with all inner failures on lines of their own.
std::string DescribeFailure(const std::exception_ptr& failure);

// The names of the functions that lead here, one a line.
std::string CurrentStackTrace();

// Shorthands for the checks at the top of a function.
[[noreturn]] void ThrowArgument(std::string message, std::string parameter = {});
[[noreturn]] void ThrowArgumentNull(std::string parameter);
[[noreturn]] void ThrowOutOfRange(std::string parameter, std::string message = {});
[[noreturn]] void ThrowInvalidOperation(std::string message);
[[noreturn]] void ThrowDisposed(std::string objectName);

}  // namespace engine
