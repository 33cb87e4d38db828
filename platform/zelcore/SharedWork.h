#pragma once

#include <functional>

namespace zelcore::threads {

/// Does the steps from `first` to before `end`. No two threads have the same `worker` number, which counts from 0.
using WorkOnSteps = std::function<void(int first, int end, int worker)>;

/** Does `steps` steps that don't depend on each other, and returns when all are done. The caller works on them, and so
 *  do threads of the CPU-bound executor that are free meanwhile, `mostWorkers` in all: it never waits for busy ones.
 *  An exception of `work` reaches the caller. */
void ShareWork(int steps, int mostWorkers, const WorkOnSteps& work);

} // namespace zelcore::threads
