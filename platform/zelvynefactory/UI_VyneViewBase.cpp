/*
 * Finds a dialog's layout file beside the module that owns it, and runs the dialog that a layout
 * describes. The view must exist before Initialize, because GetUINodePtr looks the controls up in
 * it, and the response handler must be in place before RunModal, which returns only after the
 * dialog has closed.
 */
#include "zelvynefactory/UI_VyneViewBase.h"

#include "zelcore/DebugDatabase.h"
#include "zelvynefactory/VyneLayout.h"

#include <dlfcn.h>
#include <link.h>

#include <filesystem>
#include <fstream>

namespace zelvynefactory {

namespace {

std::filesystem::path FindFolderOf(const void* module) {
    Dl_info symbol;
    link_map* object = nullptr;
    const bool isFound = dladdr1(module, &symbol, reinterpret_cast<void**>(&object), RTLD_DL_LINKMAP) != 0;
    // The main program has no name in the loader's list.
    std::error_code ignored;
    const std::filesystem::path file = isFound && *object->l_name != '\0'
                                           ? std::filesystem::path(object->l_name)
                                           : std::filesystem::read_symlink("/proc/self/exe", ignored);
    // If the link cannot be read either, the path is empty, and `resources` is then looked for in
    // the working directory.
    return file.parent_path();
}

// Changes ASCII letters only, whatever the locale: "Glow_2" becomes "GLOW_2", or "GLOW_2.TARN" for
// the older dialect.
std::string GetResourceName(std::string_view layoutName, bool isOlderDialect) {
    std::string name(layoutName);
    for (char& letter : name)
        if (letter >= 'a' && letter <= 'z') letter = static_cast<char>(letter - 'a' + 'A');
    return isOlderDialect ? name + ".TARN" : name;
}

} // namespace

void UI_VyneViewBase::ParseVyneScript(std::istream& script) {
    mView = ReadLayout(script);
    Initialize();
    InstallResponseHandler();
    mView->RunModal();
}

zelui::ui::UI_DialogView::Control UI_VyneViewBase::GetUINodePtr(std::string_view identifier) const {
    return mView ? mView->Find(identifier) : nullptr;
}

bool UI_VyneViewBase::GetScriptStream(std::string_view layoutName, std::ostream& script) const {
    const bool hostPrefersOlder =
        zelcore::debug::DebugDatabase::Instance().GetFlag("zelvynefactory.PreferOlderDialect");
    const bool isOlder = mVersion == kAsTheHostPrefers ? hostPrefersOlder : mVersion == kOlderDialect;
    const std::ifstream file(FindFolderOf(GetResourceModule()) / "resources" / "VYNE" /
                             GetResourceName(layoutName, isOlder));
    // Inserting a buffer that yields no characters sets failbit, so an empty file answers false
    // too.
    return file && script << file.rdbuf();
}

} // namespace zelvynefactory
