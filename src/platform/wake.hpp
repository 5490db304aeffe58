/*
 * Wraps an eventfd that a poll() can watch beside its other descriptors: notify() makes it
 * readable, and it stays so until clear() resets it, so a notice that comes before the poll isn't
 * lost.
 */
#pragma once
// Ends a poll() from another thread.

#include <poll.h>
#include <sys/eventfd.h>

#include <cerrno>

#include "common/result.hpp"
#include "platform/descriptor.hpp"
#include "platform/files.hpp"

namespace platform {

class Wake {
public:
    static common::Result<Wake> create() {
        Wake wake;
        // Non-blocking, so that clear() returns at once when there was no notice.
        wake.event_ = Descriptor(::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK));
        if (!wake.event_) return common::fail(system_error_text(errno), system_error_kind(errno));
        return wake;
    }
    void notify() { ::eventfd_write(event_.get(), 1); }
    void clear() {
        eventfd_t count;
        ::eventfd_read(event_.get(), &count);
    }
    pollfd wait() const { return {event_.get(), POLLIN, 0}; }

private:
    Wake() = default;
    Descriptor event_;
};

}  // namespace platform
