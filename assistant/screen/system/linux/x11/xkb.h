// XCB's keyboard extension, whose header has a field called "explicit".
#pragma once
#include <xcb/xcb.h>

#define explicit explicit_
#include <xcb/xkb.h>
#undef explicit
