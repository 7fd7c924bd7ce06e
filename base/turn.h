// A lock for work that takes long: who waits for it stops waiting when their Context ends.
#pragma once
#include <memory>

#include "base/queue.h"

namespace base {

//   auto held = TRY(writing.Take(ctx));
class Turn {
    struct release {
        void operator()(Turn* turn) const { turn->holder.TryPop(); }
    };

public:
    using Held = std::unique_ptr<Turn, release>;  // nobody else has the turn while it lives

    Result<Held> Take(Context& ctx) {
        TRY(holder.Push(ctx, true));
        return Held(this);
    }

private:
    Queue<bool> holder{1};
};

}  // namespace base
