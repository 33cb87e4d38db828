#pragma once

#include "foundation/GxString.h"
#include "services/GxPipe.h"

#include <memory>

/** Starts a program, without a shell. False when it cannot be started; its exit status is not told.
 *
 *  `program` may stand in double quotes, and a bare name is looked for along PATH. `arguments` are split at blanks
 *  outside double quotes. An empty `workingFolder` is the current one. `bMinimized` has no effect on this system.
 *
 *  `ppPipe`, unless null, receives a pipe to the child's input and from its output and errors, also when the start
 *  then fails. Only without a pipe does `bWait` wait for the child's end. The child inherits no other descriptor. */
bool bGxRunProgram(const CGxString& program, const CGxString& arguments, const CGxString& workingFolder,
                   bool bMinimized, std::unique_ptr<CGxPipe>* ppPipe, bool bWait);
