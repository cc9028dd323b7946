/*
 * Gives failures one shape: a kind, a message, an optional parameter, inner failures and the stack
 * of the place where the error was made. An Error keeps these in one constant block that its
 * copies share, with the stack as bare addresses that are named only when a trace is asked for.
 * ToError turns other exceptions into this shape, and DescribeFailure uses it to print a failure
 * and its inner ones as an indented tree.
 */
#include "engine/base/error.h"

#include <cxxabi.h>
#include <execinfo.h>

#include <cstdlib>
#include <filesystem>
#include <future>
#include <new>
#include <stdexcept>
#include <system_error>

namespace engine {
namespace {

constexpr int kMaxFrames = 32;

struct KindInfo {
    ErrorKind kind;
    std::string_view name;
    ErrorKind family;
};

// Looked up by position, so the rows must stand in the order of ErrorKind: FileNotFound has the
// value 14 and needs row 14, counted from 0. Families are one level deep; a kind that heads one
// names itself.
constexpr KindInfo kKinds[] = {
    {ErrorKind::Argument, "ArgumentException", ErrorKind::Argument},
    {ErrorKind::ArgumentNull, "ArgumentNullException", ErrorKind::Argument},
    {ErrorKind::ArgumentOutOfRange, "ArgumentOutOfRangeException", ErrorKind::Argument},
    {ErrorKind::InvalidOperation, "InvalidOperationException", ErrorKind::InvalidOperation},
    {ErrorKind::ObjectDisposed, "ObjectDisposedException", ErrorKind::InvalidOperation},
    {ErrorKind::KeyNotFound, "KeyNotFoundException", ErrorKind::KeyNotFound},
    {ErrorKind::IndexOutOfRange, "IndexOutOfRangeException", ErrorKind::IndexOutOfRange},
    {ErrorKind::NotSupported, "NotSupportedException", ErrorKind::NotSupported},
    {ErrorKind::Overflow, "OverflowException", ErrorKind::Overflow},
    {ErrorKind::Format, "FormatException", ErrorKind::Format},
    {ErrorKind::InvalidCast, "InvalidCastException", ErrorKind::InvalidCast},
    {ErrorKind::NullReference, "NullReferenceException", ErrorKind::NullReference},
    {ErrorKind::Json, "JsonException", ErrorKind::Json},
    {ErrorKind::IO, "IOException", ErrorKind::IO},
    {ErrorKind::FileNotFound, "FileNotFoundException", ErrorKind::IO},
    {ErrorKind::DirectoryNotFound, "DirectoryNotFoundException", ErrorKind::IO},
    {ErrorKind::Socket, "SocketException", ErrorKind::IO},
    {ErrorKind::Access, "UnauthorizedAccessException", ErrorKind::Access},
    {ErrorKind::Cancelled, "OperationCanceledException", ErrorKind::Cancelled},
    {ErrorKind::Aggregate, "AggregateException", ErrorKind::Aggregate},
    {ErrorKind::BadContent, "ContentException", ErrorKind::BadContent},
};

const KindInfo& InfoOf(ErrorKind kind) {
    return kKinds[static_cast<std::size_t>(kind)];
}

// A full buffer of 32 leaves 30 frames and cuts off the outermost callers. A count of 1 gives an
// empty list, not a reversed range.
std::vector<void*> CaptureFrames() {
    void* frames[kMaxFrames];
    const int count = backtrace(frames, kMaxFrames);
    // The first two are this function and the constructor that asked. Round brackets: braces would make a
    // list of the two ends.
    return std::vector<void*>(frames + std::min(count, 2), frames + count);
}

// Takes the mangled name from between '(' and '+': "app(_Z3runv+0x1c)" yields _Z3runv and prints
// as run(). A line with no name there, such as "app(+0x1c)", is kept whole.
std::string NameFrames(const std::vector<void*>& frames) {
    char** symbols = backtrace_symbols(frames.data(), static_cast<int>(frames.size()));
    if (!symbols) return {};
    std::string text;
    for (std::size_t i = 0; i < frames.size(); ++i) {
        std::string_view line = symbols[i];
        const auto open = line.find('(');
        // The search starts at the bracket because the path before it can hold a plus too, as in
        // libstdc++.so.
        const auto plus = line.find('+', open == line.npos ? 0 : open);
        if (open != line.npos && plus != line.npos && plus > open + 1) {
            const std::string mangled(line.substr(open + 1, plus - open - 1));
            int status = 0;
            char* name = abi::__cxa_demangle(mangled.c_str(), nullptr, nullptr, &status);
            text += status == 0 ? name : mangled.c_str();
            std::free(name);
        } else {
            text += line;
        }
        text += '\n';
    }
    // The array and its strings are one allocation, so a single free ends them, after the last
    // line was read.
    std::free(symbols);
    return text;
}

// The system has one code for a missing file and a missing directory, so both become FileNotFound.
ErrorKind KindOf(const std::error_code& code) {
    if (code == std::errc::no_such_file_or_directory) return ErrorKind::FileNotFound;
    if (code == std::errc::permission_denied || code == std::errc::operation_not_permitted ||
        code == std::errc::read_only_file_system)
        return ErrorKind::Access;
    return ErrorKind::IO;
}

// Goes two spaces deeper with each level. The line break comes before an inner failure, so nothing
// is added after the last one.
void Describe(const std::exception_ptr& failure, int depth, std::string& out) {
    const Error error = ToError(failure);
    out.append(static_cast<std::size_t>(depth) * 2, ' ');
    out += ErrorKindName(error.Kind());
    out += ": ";
    out += error.Message();
    if (!error.Parameter().empty()) out += " (" + error.Parameter() + ")";
    for (const auto& inner : error.Inner()) {
        out += '\n';
        Describe(inner, depth + 1, out);
    }
}

}  // namespace

std::string_view ErrorKindName(ErrorKind kind) {
    return InfoOf(kind).name;
}

// The first test serves kinds below a family: ObjectDisposed is ObjectDisposed, though its row
// says InvalidOperation. Upwards it fails: IO is not of the family FileNotFound.
bool IsOfFamily(ErrorKind kind, ErrorKind family) {
    return kind == family || InfoOf(kind).family == family;
}

Error::Error(ErrorKind kind, std::string message, std::string parameter,
             std::vector<std::exception_ptr> inner)
    : data_(std::make_shared<const Data>(
          Data{kind, std::move(message), std::move(parameter), std::move(inner), CaptureFrames()})) {}

const char* Error::what() const noexcept {
    return data_->message.c_str();
}

std::string Error::StackTrace() const {
    return NameFrames(data_->frames);
}

// Copies the frames along with the rest; the public constructor would record the stack of this
// call instead. Other copies of the error keep their message, since the shared block is replaced,
// not changed.
Error Error::OwnedBy(const std::string& owner) const {
    Data data = *data_;
    data.message = owner + ": " + data.message;
    Error owned = *this;
    owned.data_ = std::make_shared<const Data>(std::move(data));
    return owned;
}

// Throws the failure again so that the catch clauses sort it by type; std::exception must come
// after the types derived from it, or it would take them all. An Error keeps its own stack, while
// a converted failure gets the stack of this call.
Error ToError(const std::exception_ptr& failure) {
    if (!failure) return Error(ErrorKind::ArgumentNull, "No failure to describe.", "failure");
    try {
        std::rethrow_exception(failure);
    } catch (const Error& error) {
        return error;
    } catch (const std::system_error& error) {
        return Error(KindOf(error.code()), error.what());
    } catch (const std::bad_alloc&) {
        return Error(ErrorKind::InvalidOperation, "Out of memory.");
    } catch (const std::bad_cast& error) {
        return Error(ErrorKind::InvalidCast, error.what());
    } catch (const std::invalid_argument& error) {
        return Error(ErrorKind::Argument, error.what());
    } catch (const std::out_of_range& error) {
        // A std::map's at() throws this for a missing key, which therefore doesn't arrive as
        // KeyNotFound.
        return Error(ErrorKind::ArgumentOutOfRange, error.what());
    } catch (const std::overflow_error& error) {
        return Error(ErrorKind::Overflow, error.what());
    } catch (const std::exception& error) {
        return Error(ErrorKind::InvalidOperation, error.what());
    } catch (...) {
        return Error(ErrorKind::InvalidOperation, "A failure of unknown type.");
    }
}

std::string DescribeFailure(const std::exception_ptr& failure) {
    std::string text;
    Describe(failure, 0, text);
    return text;
}

std::string CurrentStackTrace() {
    return NameFrames(CaptureFrames());
}

void ThrowArgument(std::string message, std::string parameter) {
    throw Error(ErrorKind::Argument, std::move(message), std::move(parameter));
}
void ThrowArgumentNull(std::string parameter) {
    throw Error(ErrorKind::ArgumentNull, "Value cannot be null.", std::move(parameter));
}
void ThrowOutOfRange(std::string parameter, std::string message) {
    if (message.empty()) message = "Specified argument was out of the range of valid values.";
    throw Error(ErrorKind::ArgumentOutOfRange, std::move(message), std::move(parameter));
}
void ThrowInvalidOperation(std::string message) {
    throw Error(ErrorKind::InvalidOperation, std::move(message));
}
// The name travels as the parameter, so a description ends with it in brackets.
void ThrowDisposed(std::string objectName) {
    throw Error(ErrorKind::ObjectDisposed, "Cannot access a disposed object.", std::move(objectName));
}

}  // namespace engine
