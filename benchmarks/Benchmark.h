#pragma once

#include <functional>
#include <string>

namespace benchmark {

/** A group of figures. A file defines one as a static object, and the program runs it when its name is asked for or
 * when none is. The name "engine" also asks for "engine.text" and all others that begin so. */
class Group {
public:
    Group(const char* name, void (*run)());
};

/// The shortest of several runs, in milliseconds.
double Measure(const std::function<void()>& work);

/// Prints two times in milliseconds beside each other.
void PrintRow(const char* what, double ours, double other, const char* otherName);

/** Prints one row: the shortest of several runs of both, in milliseconds. */
void Compare(const char* what, const std::function<void()>& ours, const std::function<void()>& other,
             const char* otherName = "ffmpeg");

/// Throws when the command fails.
void Shell(const std::string& command);

} // namespace benchmark
