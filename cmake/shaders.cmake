# qv_embed_wgsl(LIBRARY FILE.wgsl ...): puts the library's shader texts into the program. The text of effects.wgsl in
# qv-scene/ is the constant qv_scene::wgsl::effects, declared in "qv-scene/effects.wgsl.hpp".
function(qv_embed_wgsl library)
  string(REPLACE "-" "_" namespace ${library})
  foreach(file IN LISTS ARGN)
    set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${file})
    file(READ ${file} text)
    get_filename_component(name ${file} NAME_WE)
    set(header "#pragma once\n\n// Written by the build from ${library}/${file}.\n\n#include <string_view>\n\n")
    string(APPEND header "namespace ${namespace}::wgsl {\n\n"
                         "inline constexpr std::string_view ${name} = R\"wgsl(${text})wgsl\";\n\n}\n")
    file(GENERATE OUTPUT ${CMAKE_BINARY_DIR}/shaders/${library}/${file}.hpp CONTENT "${header}")
  endforeach()
  target_include_directories(${library} PRIVATE ${CMAKE_BINARY_DIR}/shaders)
endfunction()
