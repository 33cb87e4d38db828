# A source whose name ends in the name of an instruction set ("CopyKernelsAVX2.cpp") is compiled for that set.
# Such a file holds loops over rows, which are worth the compiler's best.
set(ZEL_INSTRUCTION_SETS
  # ending  flags
  "Plain"
  "SSE2"
  "SSE3     -msse3"
  "SSSE3    -mssse3"
  "SSE41    -msse4.1"
  "SSE42    -msse4.2"
  "AESNI    -msse4.1 -maes"
  "CLMUL    -msse4.1 -mpclmul"
  "AVX      -mavx"
  "F16C     -mavx -mf16c"
  "XOP      -mxop"
  "FMA      -mavx -mfma"
  "FMA4     -mfma4"
  "AVX2     -mavx2"
  "AVX2FMA  -mavx2 -mfma"
  "AVX512F  -mavx512f"
  "AVX512BW -mavx512f -mavx512bw")

# The flags of the longest ending that fits; empty for an ordinary source.
function(zel_instruction_set_flags result source)
  set(${result} "" PARENT_SCOPE)
  set(longest 0)
  foreach(row IN LISTS ZEL_INSTRUCTION_SETS)
    separate_arguments(flags UNIX_COMMAND "${row}")
    list(POP_FRONT flags ending)
    string(LENGTH ${ending} length)
    if(source MATCHES "${ending}\\.cpp$" AND length GREATER longest)
      set(longest ${length})
      if(NOT ZEL_SANITIZE)
        list(APPEND flags -O3)
      endif()
      set(${result} ${flags} PARENT_SCOPE)
    endif()
  endforeach()
endfunction()

function(zel_compile_for_instruction_sets)
  foreach(source IN LISTS ARGN)
    zel_instruction_set_flags(flags ${source})
    if(flags)
      set_property(SOURCE ${source} APPEND PROPERTY COMPILE_OPTIONS ${flags})
    endif()
  endforeach()
endfunction()
