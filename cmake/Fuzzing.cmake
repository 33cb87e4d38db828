# zel_add_fuzz_program(NAME SOURCES file... LIBRARIES target... ARGUMENTS option...)
#
# A libFuzzer program in the address-sanitizer preset, and a test that runs it for a short while. libFuzzer steers by
# counters that only clang puts into code, so the SOURCES are compiled once more, by clang. All else that they call comes
# from the LIBRARIES as the preset built them, which is why GCC links the program, with its own sanitizer libraries.
find_program(CLANGXX clang++)

function(zel_add_fuzz_program name)
  if(NOT CLANGXX OR NOT ZEL_SANITIZE MATCHES "address")
    return()
  endif()
  cmake_parse_arguments(PARSE_ARGV 1 fuzz "" "" "SOURCES;LIBRARIES;INCLUDES;DEPENDS;ARGUMENTS")
  set(program ${name}_program)
  set(folder ${CMAKE_CURRENT_BINARY_DIR}/${name})
  set(includes "-I$<JOIN:$<REMOVE_DUPLICATES:$<TARGET_PROPERTY:${program},INCLUDE_DIRECTORIES>>,;-I>")
  set(flags -std=c++20 -O1 -g1 -ffp-contract=off -fsanitize=fuzzer-no-link,address,undefined -fno-sanitize=function
    -fno-sanitize-recover=all)

  set(objects)
  foreach(source IN LISTS fuzz_SOURCES)
    # The object's name holds the source's whole path: two folders may have files of one name.
    file(RELATIVE_PATH path ${CMAKE_SOURCE_DIR} ${source})
    string(REPLACE "/" "." object ${path})
    set(object ${folder}/${object}.o)
    zel_instruction_set_flags(instructions ${source})
    add_custom_command(OUTPUT ${object} DEPFILE ${object}.d DEPENDS ${source} ${fuzz_DEPENDS}
      COMMAND ${CMAKE_CXX_COMPILER_LAUNCHER} ${CLANGXX} ${flags} ${instructions} "${includes}"
              -MD -MF ${object}.d -c ${source} -o ${object}
      WORKING_DIRECTORY ${CMAKE_BINARY_DIR} COMMENT "Building ${path} for ${name}" COMMAND_EXPAND_LISTS VERBATIM)
    list(APPEND objects ${object})
  endforeach()
  file(MAKE_DIRECTORY ${folder})

  execute_process(COMMAND ${CLANGXX} -print-file-name=libclang_rt.fuzzer-x86_64.a
    OUTPUT_VARIABLE libfuzzer OUTPUT_STRIP_TRAILING_WHITESPACE)
  add_executable(${program} ${objects})
  set_target_properties(${program} PROPERTIES OUTPUT_NAME ${name} LINKER_LANGUAGE CXX)
  target_include_directories(${program} PRIVATE ${fuzz_INCLUDES})
  target_link_libraries(${program} PRIVATE ${fuzz_LIBRARIES} ${libfuzzer} Threads::Threads)

  # An input that takes longer than a few seconds, or much memory, is a fault too.
  add_test(NAME ${name} COMMAND ${program} -seed=1 -timeout=20 -rss_limit_mb=1024 -artifact_prefix=${folder}/
    ${fuzz_ARGUMENTS})
  set_tests_properties(${name} PROPERTIES COST 1000) # it takes the longest, so it begins first
endfunction()
