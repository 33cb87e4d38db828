#pragma once

#include <memory>

namespace Zarquin {

/** Who works on pictures of a file or clip, and whether anybody may begin: when another file takes its place, what only
 *  waits must not begin any more, and what is at work comes to its end. Copies stand for the same work. Any thread may
 *  call. */
class PictureWork {
public:
    PictureWork();

    /// The work goes on while a copy of this lives, also when the PictureWork is gone.
    using Permit = std::shared_ptr<const void>;
    /// Empty when it is too late.
    Permit Begin() const;
    /// From now on nobody begins.
    void Refuse();
    /// The same, and returns when nobody is at work any more. Don't hold a lock that the work may need, nor a permit.
    void Finish();

private:
    struct State;
    std::shared_ptr<State> mState;
};

} // namespace Zarquin
