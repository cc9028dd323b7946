#pragma once

namespace engine {

// Marks this thread as working inside a job, where parallel loops run serially.
class JobScope {
public:
    explicit JobScope(bool isInside = true);
    ~JobScope();
    JobScope(const JobScope&) = delete;
    JobScope& operator=(const JobScope&) = delete;
    static bool IsInside();

private:
    bool wasInside_;
};

}  // namespace engine
