// For work that a caller waits for, on an object that somebody else may close meanwhile.
#pragma once
#include "base/context.h"

namespace base {

// A child of `parent` that also ends when `other` is cancelled, with that one's cause. It must outlive neither.
class LinkedContext : public Context {
public:
    LinkedContext(Context& parent, Context& other, Clock::duration limit = Clock::duration::max())
        : Context(parent, limit), otherLink(other.OnCancel([this, &other] { Cancel(*other.Cause()); })) {}

private:
    Subscription otherLink;
};

}  // namespace base
