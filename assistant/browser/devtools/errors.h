// How a call to the browser can end without an answer.
#pragma once
#include "base/error.h"

namespace browser {

// The connection is lost, or the tab was closed: Host::Recovered tells which.
inline constexpr base::ErrorKind ErrGone{"the browser went away"};
inline constexpr base::ErrorKind ErrCrashed{"the page crashed"};
inline constexpr base::ErrorKind ErrDialog{"the page is showing a dialog; answer it with browser_dialog first"};
inline constexpr base::ErrorKind ErrRefused{"the browser refused the call"};  // in its own words

inline bool IsGone(const base::Error& error) { return error.Is(ErrGone); }

}  // namespace browser
