#include "mxf/testing/MxfTestWriter.h"
