# The interfaces in data/ become headers, in ZEL_KESTREL_HEADERS. `kestrel_headers` lists them.
set(ZEL_KESTREL_HEADERS ${CMAKE_BINARY_DIR}/platform/Kestrel/generated CACHE INTERNAL "")
set(data ${CMAKE_CURRENT_LIST_DIR}/data)
set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${data}/interfaces.csv)
file(STRINGS ${data}/interfaces.csv interfaces)
list(POP_FRONT interfaces)
list(TRANSFORM interfaces REPLACE "^([^,]+),.*" "${ZEL_KESTREL_HEADERS}/Kestrel/interfaces/\\1.h" OUTPUT_VARIABLE own)
list(TRANSFORM interfaces REPLACE "^([^,]+),.*" "${ZEL_KESTREL_HEADERS}/tables/\\1.h" OUTPUT_VARIABLE clients)
set(kestrel_headers ${own} ${clients} ${ZEL_KESTREL_HEADERS}/Kestrel/AllInterfaces.h)
file(GLOB tables ${data}/*.csv)
add_custom_command(OUTPUT ${kestrel_headers}
  COMMAND ${CMAKE_CURRENT_LIST_DIR}/tools/make-interfaces ${data} ${ZEL_KESTREL_HEADERS}
  DEPENDS ${CMAKE_CURRENT_LIST_DIR}/tools/make-interfaces ${tables} COMMENT "Making Kestrel's interfaces" VERBATIM)
