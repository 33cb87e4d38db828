/*
 * Writes the bytes of a checksum as hexadecimal text.
 */
#include "foundation/GxCheckSum.h"

CGxString CGxCheckSum::sGetHexString() {
    CGxString text;
    text.SetBinary(pGetData(), nGetSize(), true);
    return text;
}
