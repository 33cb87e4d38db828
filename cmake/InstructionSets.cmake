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
  "AVX2F16C -mavx2 -mf16c"
  "AVX2FMA  -mavx2 -mfma"
  "AVX512F  -mavx512f"
  "AVX512DQ -mavx512f -mavx512dq"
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
      # No vector leaves such a file, so it does not matter how one would be passed.
      list(APPEND flags -Wno-psabi)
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

# A body "CopyKernels.inc" with the line "// Instruction sets: SSE2 AVX2" gets a source of three lines for each, in the
# build folder. Appends them to the list `result`.
function(zel_add_sources_for_bodies result root)
  file(GLOB_RECURSE bodies CONFIGURE_DEPENDS RELATIVE ${root} ${root}/*.inc)
  foreach(body IN LISTS bodies)
    file(STRINGS ${root}/${body} line REGEX "^// Instruction sets: " LIMIT_COUNT 1)
    string(REPLACE "// Instruction sets: " "" line "${line}")
    separate_arguments(sets UNIX_COMMAND "${line}")
    string(REGEX REPLACE "\\.inc$" "" stem ${body})
    set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${root}/${body})
    foreach(set IN LISTS sets)
      set(source ${CMAKE_CURRENT_BINARY_DIR}/variants/${stem}_${set}.cpp)
      file(CONFIGURE OUTPUT ${source} CONTENT "#define GX_INSTRUCTION_SET ${set}\n#include \"${body}\"\n")
      list(APPEND ${result} ${source})
    endforeach()
  endforeach()
  set(${result} ${${result}} PARENT_SCOPE)
endfunction()
