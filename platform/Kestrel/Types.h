// What passes between the component set and its clients. The signatures in data/ are written in these names.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <type_traits>

namespace kestrel {

// Values

using Void = void;
using Bool = bool;
using Byte = uint8_t;
using U16 = uint16_t;
using I32 = int32_t;
using U32 = uint32_t;
using U64 = uint64_t;
using Float = float;
using Double = double;
using Size = size_t;
/// A truth value in 32 bits.
using Flag = uint32_t;
/// A number or an address that the client passes on without looking at it.
using Word = uintptr_t;
using Text = const char*;
using Bytes = void*;
using BlockAddress = const void*;

/// x' = a x + c y + tx, y' = b x + d y + ty.
struct Matrix {
    float a, b, c, d, tx, ty;
};

/// Pixels, y upward; `x1` and `y1` lie just outside.
struct Box {
    int32_t x0, y0, x1, y1;
};

// Counted objects of the component layer

/// A container: the handle of a font, a path, a port, or of an object of the client's.
using Handle = struct Container*;
/// Null is success. Whoever receives another owns a reference to it.
using Error = struct ErrorObject*;
/// An interned text: equal texts have one address, which stays valid for ever.
using Atom = struct AtomObject*;
using Buffer = struct BufferObject*;
using CacheID = struct CacheObject*;
/// An object of the client's, as the component set hands it back to a callback.
using Client = void*;

/// Lies at `GetOffsetToPrimaryInstance` bytes from every container. The signatures are texts of atoms.
struct PrimaryInstance {
    Text interfaceSignature;
    Text classSignature;
    Client client;
};

// Callbacks of the component layer

using DeleteProc = void (*)(Client);
using PurgeProc = void (*)();
using ReleaseBytesProc = void (*)(Bytes);
/// Adds a reference to the owner of a block, or with `add` 0 drops one.
using BlockRefProc = void (*)(Word owner, Flag add);
using ValueProc = Error (*)(Client, Word, Word, Word);
using NotifyProc = void (*)(Client, Word, Word, Word);
using QueryProc = Word (*)(Client, Word, Word, Word);
using UpdateProc = bool (*)(Client, Word, Word, Word);
using ReadProc = Error (*)(Client, Bytes buffer, Size size, Size* count);
using DuplicateProc = Error (*)(Client, Client* duplicate);
using MarkProc = Error (*)(Client, U64* position);

// Callbacks of the graphics manager

using GetNumberProc = Error (*)(Client, U32* number);
using GetHandleProc = Error (*)(Client, Handle* object);
using PlayProc = Error (*)(Client, Handle port);
using GetFontStreamProc = Error (*)(Client, Handle font, Handle* stream);
using InjectContentProc = Error (*)(Client, Handle stream, Handle);
using ProcessColorsProc = Error (*)(Client, Byte* cyan, Byte* magenta, Byte* yellow, Byte* black);
using ProduceImageProc = Error (*)(Client, Handle* image, U32, Word, Word, Word, Handle* iterator, Word, U32*);

// Finding entry points

using EntryPoint = void (*)();
using GetProcFunction = EntryPoint (*)(Text interface, Text method, Text proc);

/// The procs that are asked for under the interface name "KUB", each with its own name as method and proc.
namespace core {
using KUBRegisterProcAddress = U32 (*)(Text signature, Text method, Text proc, EntryPoint);
using KUBReportError = void (*)(Text message);
using KUBUnregisterInterface = void (*)(Text signature);
/// The count changes whenever entry points may have become invalid.
using KUBGetUnregisterCountAddr = const std::atomic<U32>* (*)();
using KUBIsMultiThreaded = Flag (*)();
inline constexpr Text kInterface = "KUB";
} // namespace core

inline constexpr Text kCoreErrorComponent = "KST";
inline constexpr U32 kUnknownCoreError = 0;
inline constexpr U32 kOutOfMemoryCoreError = 1;

struct Pair {
    Text method;
    Text proc;
};

enum class InterfaceKind { kGlobal, kFactory, kOnceOnly, kObject };

struct InterfaceInfo {
    Text name;
    InterfaceKind kind;
    /// In the order of the table, and closed by a pair of empty names that `count` leaves out.
    const Pair* pairs;
    size_t count;
    /// Not empty for an interface that must not be missing.
    Text message;
};

/// A method of an interface. Only the generated headers make these.
template <class Interface, class Signature>
struct Method {
    size_t index;

    constexpr const Pair& Names() const { return Interface::kPairs[index]; }
    /// The two ways between a function and its untyped entry point.
    static EntryPoint ToEntryPoint(Signature* function) { return reinterpret_cast<EntryPoint>(function); }
    static Signature* FromEntryPoint(EntryPoint entry) { return reinterpret_cast<Signature*>(entry); }
};

} // namespace kestrel
