// Included before everything else: where the Mac's C library differs from this system's. What only Linux has is
// gone, as far as names that the project might use by mistake.
#pragma once
#include <netinet/tcp.h>
#include <spawn.h>
#include <sys/socket.h>

#undef SOCK_CLOEXEC
#undef SOCK_NONBLOCK
#undef MSG_NOSIGNAL
#undef TCP_USER_TIMEOUT
#pragma GCC poison SOCK_CLOEXEC SOCK_NONBLOCK MSG_NOSIGNAL TCP_USER_TIMEOUT

#define SO_NOSIGPIPE 0x1022
#define TCP_RXT_CONNDROPTIME 0x80
#define POSIX_SPAWN_SETSID 0x0400
#define POSIX_SPAWN_CLOEXEC_DEFAULT 0x4000
#define RENAME_SWAP 0x00000002

struct Dl_info {
    const char* dli_fname;
    void* dli_fbase;
    const char* dli_sname;
    void* dli_saddr;
};
extern "C" {
int dladdr(const void*, Dl_info*);
int posix_spawn_file_actions_addchdir_np(posix_spawn_file_actions_t*, const char* folder);
int mkostemps(char* path, int suffix, int flags);
int ptsname_r(int terminal, char* name, size_t size);
int renamex_np(const char* from, const char* to, unsigned flags);
}
