/*
 * Puts the functions that clients find by name into the registry: the core procs first, then one
 * table of methods for each interface. Most of them are thin wrappers that check their arguments
 * and pass the work to the counted objects, the atoms or the allocator. What they hand out is held
 * by reference counts, except atoms, which are never freed, and memory blocks, which the client
 * frees. `ServeComponentLayer` runs all the registrations and sets the reporter, the only state
 * kept here.
 */
#include "Kestrel/component_layer/ComponentLayer.h"

#include "Kestrel/component_layer/Registry.h"
#include "Kestrel/interfaces/KUBContainerInterface.h"
#include "Kestrel/interfaces/KUBErrorInterface.h"
#include "Kestrel/interfaces/KUBMemoryInterface.h"
#include "Kestrel/interfaces/KUBSharedBuffInterface.h"
#include "Kestrel/interfaces/KUBStringInterface.h"

#include <cstdlib>

namespace kestrel {
namespace {

template <class Pointer>
void AddRef(Pointer object) {
    // Instances of this template and of `Release` are served to clients as they stand, so null has
    // to pass here.
    if (object) object->AddRef();
}

template <class Pointer>
void Release(Pointer object) {
    if (object) object->Release();
}

// The core procs

constinit std::atomic<void (*)(Text)> gReporter;

U32 RegisterProcAddress(Text signature, Text method, Text proc, EntryPoint entry) {
    if (!signature || !method || !proc || !entry) return 0;
    RegisterProc(signature, {method, proc}, entry);
    return 1;
}

void ReportError(Text message) {
    // Loaded once, so that a change of the reporter by another thread cannot put null between the
    // test and the call.
    if (const auto reporter = gReporter.load()) reporter(message);
}

Flag IsMultiThreaded() { return 1; }

// The second parameter is there only for its type, from which the result and arguments are
// deduced; callers pass a null function pointer, which is never called. What gets registered is
// `body` inside `detail::Guarded`, under the same name as method and proc.
template <auto body, class Result, class... Arguments>
void ServeCoreProc(Text name, Result (*)(Arguments...)) {
    using CoreMethod = Method<void, Result(Arguments...)>;
    RegisterProc(core::kInterface, {name, name},
                 CoreMethod::ToEntryPoint(&detail::Guarded<body, Result, Arguments...>));
}

void ServeCoreProcs() {
    NoteGlobalInterface(core::kInterface);
    ServeCoreProc<RegisterProcAddress>("KUBRegisterProcAddress", core::KUBRegisterProcAddress());
    ServeCoreProc<ReportError>("KUBReportError", core::KUBReportError());
    ServeCoreProc<UnregisterInterface>("KUBUnregisterInterface", core::KUBUnregisterInterface());
    ServeCoreProc<GetUnregisterCountAddress>("KUBGetUnregisterCountAddr", core::KUBGetUnregisterCountAddr());
    ServeCoreProc<IsMultiThreaded>("KUBIsMultiThreaded", core::KUBIsMultiThreaded());
}

// Containers

/// Owns an object of the client's.
class ClientContainer : public Container {
public:
    ClientContainer(Client client, const AtomObject& interface, const AtomObject& type, DeleteProc deleteClient)
        : Container(type.text, FirstReference::kCounted), mDeleteClient(deleteClient) {
        // Keeps only the address of the atom's text. That is enough because `Intern` never removes
        // an atom, whatever its clients release.
        primary.interfaceSignature = interface.text.c_str();
        primary.client = client;
    }
    ~ClientContainer() override {
        // Runs when the container is deleted, so the client's object lives until then; a null proc
        // leaves that object alone.
        if (mDeleteClient) mDeleteClient(primary.client);
    }

private:
    const DeleteProc mDeleteClient;
};

constexpr Text kEmptyContainerSignature = "kestrel.Container";

void NewFullContainer(Handle* result, Client client, Atom interface, DeleteProc deleteClient, Atom type, Word, Word,
                      Word) {
    HandOutNew<ClientContainer>(result, client, Required(interface), Required(type), deleteClient);
}

void NewContainer(Handle* result, Word, Word, Word) {
    HandOutNew<Container>(result, kEmptyContainerSignature, FirstReference::kCounted);
}

void DecrementWithoutDelete(Handle container) {
    // The count may reach zero here while the container stays alive. `DeleteUnownedContainer` can
    // then delete it, or a new reference can take it up again.
    if (container) container->DecrementWithoutDelete();
}

void DeleteUnownedContainer(Handle container, Word, Word, Word) {
    // Does nothing while somebody still holds a reference.
    if (container && container->GetReferenceCount() == 0) delete container;
}

void GetMethod(EntryPoint* result, Handle container, Atom method, Atom proc, Flag optional) {
    // A missing method is an answer also when it is required: the client then marks the class's table as unusable.
    Required(result) = FindProc(Required(container).primary.classSignature, Required(method).text.c_str(),
                                Required(proc).text.c_str());
}

void NGetInstance(Client* result, Handle container, Atom) { Required(result) = Required(container).primary.client; }

I32 GetOffsetToPrimaryInstance() {
    // The offset is measured on a real object, since `offsetof` is not guaranteed for a class with
    // virtual functions. The sample lives on the stack, so it must not be released; its destructor
    // takes it out of the census again.
    const Container sample(kEmptyContainerSignature, FirstReference::kCounted);
    return I32(reinterpret_cast<const Byte*>(&sample.primary) - reinterpret_cast<const Byte*>(&sample));
}

void ServeContainers() {
    using I = KUBContainerInterface;
    Serve<I>()
        .With<NewFullContainer>(I::NewFullContainer)
        .With<NewContainer>(I::NewContainer)
        .With<AddRefContainer>(I::AddRef)
        .With<ReleaseContainer>(I::Release)
        .With<DecrementWithoutDelete>(I::DecrementWithoutDelete)
        .With<DeleteUnownedContainer>(I::DeleteUnownedContainer)
        .With<GetMethod>(I::GetMethod)
        .With<NGetInstance>(I::NGetInstance)
        .With<GetOffsetToPrimaryInstance>(I::GetOffsetToPrimaryInstance);
}

// Atoms

template <int change>
void CountAtom(Atom atom) {
    // Atoms have no count of their own. Adding or deleting a reference changes only the sum in the
    // census, so a deleted atom still has its address and text.
    if (atom) CountAtomReferences(change);
}

Atom NewStringAtom(Text text) {
    // `Required` gives a reference to the first character, and `&` turns it back into the pointer
    // to the whole text.
    const Atom atom = Intern(&Required(text));
    CountAtom<1>(atom);
    return atom;
}

Text GetCString(Atom atom) { return Required(atom).text.c_str(); }

void ServeAtoms() {
    using I = KUBStringInterface;
    Serve<I>()
        .With<NewStringAtom>(I::NewStringAtom)
        .With<CountAtom<-1>>(I::DeleteStringAtom)
        .With<GetCString>(I::GetCString)
        .With<CountAtom<1>>(I::AddRef);
}

// Memory

Bytes Alloc(Size size) {
    const Bytes block = std::malloc(size);
    // Only a block that was really given counts, and `Free` likewise skips null. The two therefore
    // balance also for size 0, where `malloc` may answer either way.
    if (block) CountMemoryBlocks(1);
    return block;
}

void Free(Bytes block) {
    if (block) CountMemoryBlocks(-1);
    std::free(block);
}

void ServeMemory() {
    using I = KUBMemoryInterface;
    Serve<I>().With<Alloc>(I::Alloc).With<Free>(I::Free);
}

// Errors

Error NewError(Text message, Text component, U32 id, Word, Word) {
    // Null texts become empty ones.
    return new ErrorObject(message ? message : "", component ? component : "", id);
}

Error AddRefError(Error error) {
    AddRef(error);
    return error;
}

// The atom is handed out without counting a reference, as is the one from `GetComponent`.
Atom GetErrorMessage(Error error) { return Required(error).message; }
Atom GetComponent(Error error) { return Required(error).component; }

/// An id means something only in its own component.
U32 GetID(Error error, Text component) {
    // The component is compared by content. For the out-of-memory error, "KST" or null gives 1,
    // and another component gives 0. The unknown error has 0 as its own id, so 0 alone does not
    // tell a mismatch.
    return !component || Required(error).component->text == component ? Required(error).id : 0;
}

void ServeErrors() {
    using I = KUBErrorInterface;
    // The call is made for its side effect: it creates both core errors while there is still
    // memory. `Release` gives back the reference that the call added.
    Release(GetCoreError(kOutOfMemoryCoreError));
    Serve<I>()
        .With<NewError>(I::NewError)
        .With<GetCoreError>(I::GetCoreError)
        .With<AddRefError>(I::AddRef)
        .With<Release<Error>>(I::Release)
        .With<GetErrorMessage>(I::GetErrorMessage)
        .With<GetComponent>(I::GetComponent)
        .With<GetID>(I::GetID);
}

// Shared buffers

Buffer NewBuffer(Size size, Bytes bytes, ReleaseBytesProc release, Word, Word) {
    return new BufferObject(size, bytes, release);
}

Bytes GetBuffer(Buffer buffer) { return Required(buffer).data; }
Size GetSize(Buffer buffer) { return Required(buffer).size; }

void ServeSharedBuffers() {
    using I = KUBSharedBuffInterface;
    Serve<I>()
        .With<NewBuffer>(I::NewBuffer)
        .With<AddRef<Buffer>>(I::AddRef)
        .With<Release<Buffer>>(I::Release)
        .With<GetBuffer>(I::GetBuffer)
        .With<GetSize>(I::GetSize);
}

} // namespace

U32 AddRefContainer(Handle container) {
    AddRef(container);
    return 1;
}

void ReleaseContainer(Handle container) { Release(container); }

void ServeComponentLayer(void (*reporter)(Text)) {
    // A later start replaces the reporter for all clients, also with null, which silences the
    // reports.
    gReporter = reporter;
    ServeCoreProcs();
    ServeContainers();
    ServeAtoms();
    ServeMemory();
    ServeErrors();
    ServeSharedBuffers();
}

} // namespace kestrel
