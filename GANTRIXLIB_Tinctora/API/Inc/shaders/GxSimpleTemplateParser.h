#pragma once

#include "foundation/GxIndex.h"
#include "grading/GxMetaDataStorage.h"
#include "services/GxScriptParser.h"
#include "text/GxTextRenderer.h"

#include <cstdint>

class CGxShaderLookupTable;

/** Reads a shader template: tagged text that declares a shader's parameters, textures, look-up tables and passes, with
 *  one script that derives the kernels' values from the parameters. docs/writing-a-template.md tells how.
 *
 *  Nothing is reported: a malformed declaration is left out. One thread uses a parser at a time. */
class CGxSimpleTemplateParser : public CGxTextRenderer {
public:
    struct STexture {
        /// The numbers are OpenGL's.
        enum ETarget : uint32_t { kList = 0, k1D = 0x0DE0, k2D = 0x0DE1, k3D = 0x806F, kRectangle = 0x84F5 };

        CGxString sFile;    ///< the value of the parameter of the texture's name, else the declared default
        uint32_t nUnit = 0; ///< from 1 to `kMaxUnit`
        uint32_t nTarget = kList;
        bool bClampX = true; ///< else it wraps
        bool bClampY = true;
        bool bClampZ = true;
        bool bInterpolate = true;
    };

    /** All that processing makes of one template. A layer copies the script and the tables before it runs them. */
    struct SCachedTemplate {
        SCachedTemplate();
        ~SCachedTemplate();

        CGxString sPasses; ///< parted by ";". With a "?" in it, it is for `GxResolveConditionalText` first
        CGxString sFolder; ///< that of the template's file, in which its textures are looked for
        CGxDeletingIndex<STexture, 0> oTextures;
        CGxDeletingIndex<CGxShaderLookupTable, 0> oLookupTables;
        CGxScriptParser oScript; ///< the parameters are its declared variables, at their defaults
        double fMinPixelSize = 0;
    };

    static constexpr uint32_t kMaxUnit = 15;

    CGxSimpleTemplateParser();
    ~CGxSimpleTemplateParser() override;

    /** Adds the parameters to `storage`, where one that is there keeps its value and takes the new default, and the
     *  textures and tables to their indexes, whose owner deletes them. `passes` changes only at a SHADER tag.
     *
     *  Only `script` may be null. It gets a variable for each value of the storage that names no texture, and the
     *  template's script. One that does not compile is traced ("GANTRIX", level 5) and leaves it without a script. */
    void ProcessTemplate(const CGxString& text, Tinctora::CGxMetaDataStorage* storage, CGxIndex<STexture, 0>* textures,
                         CGxIndex<CGxShaderLookupTable, 0>* lookupTables, CGxScriptParser* script, CGxString* passes,
                         double* minPixelSize);

protected:
    bool bHandleTag(CTag& tag, CGxTextObject*& object) override;
    /// Keeps the first block, which may be enciphered.
    bool bHandleScript(CTag& tag, CGxString& script) override;

private:
    class CDeclaration;

    void DeclareParameter(const CGxString& name, double value, bool bNoop);
    void PrepareScript(CGxScriptParser& script) const;

    Tinctora::CGxMetaDataStorage* mStorage = nullptr;
    /// What this processing has declared so far: the first default of a name holds.
    Tinctora::CGxMetaDataStorage mDeclaredDefaults;
    CGxIndex<STexture, 0>* mTextures = nullptr;
    CGxIndex<CGxShaderLookupTable, 0>* mLookupTables = nullptr;
    CGxString mScriptText;
    CGxString* mPasses = nullptr;
    double* mMinPixelSize = nullptr;
};

/// What "condition ? a : b" comes to, trimmed; either branch may be such a text again. Empty when there is no "?", no
/// ":" to it, or a condition that `script` cannot evaluate.
CGxString GxResolveConditionalText(const CGxString& text, CGxScriptParser* script);
