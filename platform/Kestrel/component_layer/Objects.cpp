/*
 * Implements the reference counts, atoms, errors and buffers behind the component layer. Every
 * counted object adds itself and its references to global sums as it is made, counted and
 * destroyed, and `TakeCensus` reads these. Exceptions are turned into error objects here, with two
 * errors kept ready for when no new one can be made.
 */
#include "Kestrel/component_layer/Objects.h"

#include "Kestrel/Census.h"

#include <mutex>
#include <unordered_map>

namespace kestrel {
namespace {

constexpr U32 kFailureId = 2;

constinit std::atomic<int64_t> gObjects, gReferences, gAtomReferences, gMemoryBlocks;

// Relaxed order is enough, as no other data depends on these sums. A census taken while other
// threads work may mix different moments.
void Count(std::atomic<int64_t>& sum, int64_t change) { sum.fetch_add(change, std::memory_order_relaxed); }

} // namespace

Census TakeCensus() { return {gObjects, gReferences, gAtomReferences, gMemoryBlocks}; }
void CountAtomReferences(int change) { Count(gAtomReferences, change); }
void CountMemoryBlocks(int change) { Count(gMemoryBlocks, change); }

Atom Intern(std::string_view text) {
    struct Atoms {
        std::mutex mutex;
        std::unordered_map<std::string_view, std::unique_ptr<AtomObject>> byText;
    };
    // Never deleted, so atoms stay valid even while static objects are being destroyed.
    static Atoms& atoms = *new Atoms;
    const std::lock_guard lock(atoms.mutex);
    if (const auto found = atoms.byText.find(text); found != atoms.byText.end()) return found->second.get();
    auto atom = std::make_unique<AtomObject>(AtomObject{std::string(text)});
    // The key views the atom's own string, not the caller's text, which may vanish. Moving the
    // `unique_ptr` leaves the string where it is.
    const std::string_view key = atom->text;
    return atoms.byText.emplace(key, std::move(atom)).first->second.get();
}

Counted::Counted(FirstReference first) : mReferences(int32_t(first)) {
    Count(gObjects, 1);
    Count(gReferences, mReferences);
}

Counted::~Counted() {
    Count(gObjects, -1);
    // Takes off what is left of this object's references: 0 after an ordinary last `Release`, more
    // for one destroyed while still referenced.
    Count(gReferences, -mReferences);
}

void Counted::AddRef() {
    Count(gReferences, 1);
    ++mReferences;
}

bool Counted::DecrementWithoutDelete() {
    Count(gReferences, -1);
    return --mReferences <= 0;
}

void Counted::Release() {
    if (DecrementWithoutDelete()) delete this;
}

Error GetCoreError(U32 number) {
    // Made at the start, because there may be no memory for them when they are needed.
    static const Error unknown = new ErrorObject("unknown error", kCoreErrorComponent, kUnknownCoreError);
    static const Error outOfMemory = new ErrorObject("out of memory", kCoreErrorComponent, kOutOfMemoryCoreError);
    const Error error = number == kOutOfMemoryCoreError ? outOfMemory : unknown;
    error->AddRef();
    return error;
}

Error ErrorOfCurrentException() noexcept {
    // Call this only inside a handler, since `throw;` with no current exception ends the process.
    // The outer `try` is for the inner handler: if there is no memory for the new error, its
    // `bad_alloc` is caught there and answered with the error made beforehand.
    try {
        try {
            throw;
        } catch (const Failure& failure) {
            return new ErrorObject(failure.what(), kCoreErrorComponent, kFailureId);
        }
    } catch (const std::bad_alloc&) {
        return GetCoreError(kOutOfMemoryCoreError);
    } catch (...) {
        return GetCoreError(kUnknownCoreError);
    }
}

// Without `bytes` the buffer makes its own, filled with zeros, and ignores `release`. `data` reads
// `own`, so `own` must be declared before it.
BufferObject::BufferObject(Size size, Bytes bytes, ReleaseBytesProc release)
    : Counted(FirstReference::kAdopted),
      size(size),
      own(bytes ? nullptr : new Byte[size]()),
      data(bytes ? static_cast<Byte*>(bytes) : own.get()),
      release(bytes ? release : nullptr) {}

BufferObject::~BufferObject() {
    if (release) release(data);
}

} // namespace kestrel
