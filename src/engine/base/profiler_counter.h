#pragma once

#include <cstdint>
#include <span>
#include <string_view>

namespace engine {

enum class CounterUnit { Count, Nanoseconds };

// A named figure of the last frame, for whoever looks at performance. Main thread only. Its texts must
// outlive it.
class ProfilerCounter {
public:
    static constexpr std::string_view kScripts = "Scripts";

    ProfilerCounter(std::string_view category, std::string_view name, CounterUnit unit = CounterUnit::Count);
    ProfilerCounter(const ProfilerCounter&) = delete;
    ProfilerCounter& operator=(const ProfilerCounter&) = delete;
    ~ProfilerCounter();

    std::string_view Category() const { return category_; }
    std::string_view Name() const { return name_; }
    CounterUnit Unit() const { return unit_; }
    std::int64_t Value() const { return value_; }
    void Set(std::int64_t value) { value_ = value; }

    // In the order in which they were made.
    static std::span<const ProfilerCounter* const> All();
    static const ProfilerCounter* TryFind(std::string_view name);

private:
    std::string_view category_, name_;
    CounterUnit unit_;
    std::int64_t value_ = 0;
};

}  // namespace engine
