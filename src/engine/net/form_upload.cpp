/*
 * Posts a form over https with libcurl on a worker thread. The constructor checks the request and
 * prepares the handle on the caller's thread; the worker then drives the transfer and writes the
 * result, which the caller reads once the worker has ended. Both threads share the Transfer, and
 * isCancelled is how the caller stops it.
 */
#include "engine/net/form_upload.h"

#include "engine/base/error.h"
#include "engine/base/text.h"

#include <curl/curl.h>

#include <algorithm>
#include <atomic>

namespace engine {
namespace {

constexpr int kPollMilliseconds = 50;
constexpr std::chrono::milliseconds kLongestFarewell{250};

template <auto Free>
struct Freeing {
    void operator()(auto* handle) const { Free(handle); }
};
template <class Handle, auto Free>
using Owned = std::unique_ptr<Handle, Freeing<Free>>;

// curl takes a count other than the one it offered as a failed write, and without a function it
// would print the answer.
std::size_t DiscardAnswer(char*, std::size_t size, std::size_t count, void*) {
    return size * count;
}

}  // namespace

// Made on the caller's thread, so that a bad request fails there; from then on it is the worker's.
struct FormUpload::Transfer {
    explicit Transfer(const FormRequest& request) {
        if (!StartsWithIgnoringCase(request.url, "https://"))
            ThrowArgument("The address must begin with https://.");
        // A line break would end the header and begin another. The bytes are compared unsigned, so
        // those above 127 pass.
        if (std::ranges::any_of(request.authorization, [](unsigned char c) { return c < ' ' || c == 127; }))
            ThrowArgument("The authorization holds a control character.");
        // Runs once in the process; a failure is remembered and refuses later uploads too.
        static const CURLcode ready = curl_global_init(CURL_GLOBAL_DEFAULT);
        easy.reset(ready == CURLE_OK ? curl_easy_init() : nullptr);
        if (!easy) ThrowInvalidOperation("Uploads aren't available.");

        Set(CURLOPT_URL, request.url.c_str());
        Set(CURLOPT_SSLVERSION, static_cast<long>(CURL_SSLVERSION_TLSv1_2));
        Set(CURLOPT_TIMEOUT, static_cast<long>(request.timeout.count()));
        Set(CURLOPT_NOSIGNAL, 1L);
        Set(CURLOPT_WRITEFUNCTION, DiscardAnswer);
        if (!request.certificateFile.empty()) {
            Set(CURLOPT_CAINFO, request.certificateFile.c_str());
            // Without this, curl's default folder of certificates could be trusted besides the
            // file.
            Set(CURLOPT_CAPATH, static_cast<const char*>(nullptr));
        }
        // The empty header keeps it from waiting a second for the server's leave to go on.
        headers.reset(curl_slist_append(nullptr, "Expect:"));
        if (!request.authorization.empty())
            curl_slist_append(headers.get(), ("Authorization: " + request.authorization).c_str());
        Set(CURLOPT_HTTPHEADER, headers.get());
        if (std::ranges::all_of(request.fields,
                                [](const FormField& field) { return field.fileName.empty(); }))
            SetEncodedBody(request.fields);
        else
            SetMultipartBody(request.fields);
    }

    template <class Value>
    void Set(CURLoption option, Value value) {
        if (const CURLcode code = curl_easy_setopt(easy.get(), option, value); code != CURLE_OK)
            ThrowInvalidOperation(curl_easy_strerror(code));
    }

    std::string Escape(const std::string& text) const {
        const Owned<char, curl_free> escaped(
            curl_easy_escape(easy.get(), text.data(), static_cast<int>(text.size())));
        if (!escaped) ThrowInvalidOperation("The form can't be encoded.");
        return escaped.get();
    }

    void SetEncodedBody(const std::vector<FormField>& fields) {
        std::string body;
        for (const FormField& field : fields)
            body += (body.empty() ? "" : "&") + Escape(field.name) + "=" + Escape(field.content);
        // curl copies the body, which ends with this method. Fields a = "x y" and b = "1" make
        // "a=x%20y&b=1".
        Set(CURLOPT_COPYPOSTFIELDS, body.c_str());
    }

    void SetMultipartBody(const std::vector<FormField>& fields) {
        form.reset(curl_mime_init(easy.get()));
        for (const FormField& field : fields) {
            curl_mimepart* part = curl_mime_addpart(form.get());
            curl_mime_name(part, field.name.c_str());
            // The size is given, so a file may hold zero bytes; curl copies the data.
            curl_mime_data(part, field.content.data(), field.content.size());
            if (field.fileName.empty()) continue;
            curl_mime_filename(part, field.fileName.c_str());
            curl_mime_type(part, field.contentType.c_str());
        }
        Set(CURLOPT_MIMEPOST, form.get());
    }

    CURLcode Perform() {
        const Owned<CURLM, curl_multi_cleanup> multi(curl_multi_init());
        curl_multi_add_handle(multi.get(), easy.get());
        int running = 1, left = 0;
        // The multi interface returns between steps, so the flag is looked at about each 50 ms
        // while nothing arrives.
        while (!isCancelled && curl_multi_perform(multi.get(), &running) == CURLM_OK && running > 0)
            curl_multi_poll(multi.get(), nullptr, 0, kPollMilliseconds, nullptr);
        // No message means that the loop ended before the transfer did, by cancelling or a curl
        // failure. The code is copied out before the handle is removed, since the message doesn't
        // outlive that.
        const CURLMsg* end = curl_multi_info_read(multi.get(), &left);
        const CURLcode code = end ? end->data.result : CURLE_ABORTED_BY_CALLBACK;
        curl_multi_remove_handle(multi.get(), easy.get());
        return code;
    }

    void Run() {
        const CURLcode code = Perform();
        long status = 0;
        // Stays 0 when no answer came. A failed transfer is an error whatever the status; after a
        // finished one, 204 gives an empty error and 404 gives "HTTP 404".
        curl_easy_getinfo(easy.get(), CURLINFO_RESPONSE_CODE, &status);
        result.status = static_cast<int>(status);
        if (code != CURLE_OK)
            result.error = curl_easy_strerror(code);
        else
            result.error = status / 100 == 2 ? "" : "HTTP " + std::to_string(status);
    }

    // The handle uses these two until its end, so they go after it.
    Owned<curl_slist, curl_slist_free_all> headers;
    Owned<curl_mime, curl_mime_free> form;
    Owned<CURL, curl_easy_cleanup> easy;
    std::atomic<bool> isCancelled = false;
    UploadResult result{.error = "The upload did not run."};
};

FormUpload::FormUpload(FormRequest request)
    : transfer_(std::make_shared<Transfer>(request)),
      worker_("FormUpload", [transfer = transfer_] { transfer->Run(); }) {}

FormUpload::~FormUpload() {
    transfer_->isCancelled = true;
    // The worker holds its own shared pointer, so the Transfer stays alive for it even if the wait
    // ends first.
    worker_.Join(kLongestFarewell);
}

const UploadResult& FormUpload::Result() const {
    // The result is written without a lock, so it may be read only after the worker has ended.
    if (!IsDone()) ThrowInvalidOperation("The upload is still under way.");
    return transfer_->result;
}

}  // namespace engine
