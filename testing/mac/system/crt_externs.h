#pragma once
extern "C" {
char*** _NSGetArgv();
int* _NSGetArgc();
}
