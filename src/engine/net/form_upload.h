#pragma once

#include "engine/jobs/background_thread.h"

#include <string>
#include <vector>

namespace engine {

struct FormField {
    std::string name, content;
    // Only of a file. A form without files is sent URL-encoded.
    std::string fileName = {}, contentType = {};
};

struct FormRequest {
    std::string url;
    // The value of the header of that name; empty for none. No result or error ever repeats it.
    std::string authorization;
    // A file of certificates to trust in place of the system's.
    std::string certificateFile;
    std::vector<FormField> fields;
    std::chrono::seconds timeout{30};
};

struct UploadResult {
    // 0 when no answer came.
    int status = 0;
    // Empty when the server has accepted it.
    std::string error;
};

// Posts a form while the frames go on. Destroying it breaks the upload off.
class FormUpload {
public:
    // An address that isn't https, and an authorization that can't stand in a header, are argument errors.
    explicit FormUpload(FormRequest request);
    FormUpload(const FormUpload&) = delete;
    ~FormUpload();

    bool IsDone() const { return !worker_.IsRunning(); }
    // Once it is done.
    const UploadResult& Result() const;

private:
    struct Transfer;
    std::shared_ptr<Transfer> transfer_;
    BackgroundThread worker_;
};

}  // namespace engine
