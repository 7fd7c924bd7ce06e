// The Mac's 64-bit numbers are long long, and overloads tell the two apart.
#pragma once
#define __int64_t linux_int64_t
#define __uint64_t linux_uint64_t
#include_next <bits/types.h>
#undef __int64_t
#undef __uint64_t
typedef long long __int64_t;
typedef unsigned long long __uint64_t;
