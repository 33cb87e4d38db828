#pragma once

namespace HSX {

/// Marks a class of which the process has one object, of type T and held by P.
template <class T, class P>
class Singleton {};

/// Marks a class whose operations lock the object.
template <class T>
class SyncronizedClass {};

} // namespace HSX
