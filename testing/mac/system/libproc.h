#pragma once
#include <stdint.h>

#define PROC_PIDPATHINFO_MAXSIZE (4 * 1024)
#define PROC_PIDTASKINFO 4
struct proc_taskinfo {
    uint64_t pti_virtual_size, pti_resident_size, pti_others[4];
    int32_t pti_numbers[12];
};
extern "C" {
int proc_listallpids(void* buffer, int size);
int proc_pidpath(int pid, void* buffer, uint32_t size);
int proc_pidinfo(int pid, int flavor, uint64_t argument, void* buffer, int size);
}
