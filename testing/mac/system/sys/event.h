#pragma once
#include <stdint.h>
#include <time.h>

#define EVFILT_READ (-1)
#define EV_ADD 0x0001
#define EV_DELETE 0x0002
#define EV_CLEAR 0x0020
#define EV_EOF 0x8000
struct kevent {
    uintptr_t ident;
    int16_t filter;
    uint16_t flags;
    uint32_t fflags;
    intptr_t data;
    void* udata;
};
#define EV_SET(event, a, b, c, d, e, f) (*(event) = {static_cast<uintptr_t>(a), (b), (c), (d), (e), (f)})
extern "C" {
int kqueue();
int kevent(int queue, const struct kevent* changes, int count, struct kevent* events, int most,
           const timespec*);
}
