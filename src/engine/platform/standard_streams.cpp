#include "engine/platform/standard_streams.h"

#include <fcntl.h>
#include <unistd.h>

namespace engine {

void OpenStandardStreams() {
    // A new file gets the lowest number that is free.
    int file = ::open("/dev/null", O_RDWR);
    while (file >= 0 && file <= STDERR_FILENO) file = ::open("/dev/null", O_RDWR);
    if (file >= 0) ::close(file);
}

}  // namespace engine
