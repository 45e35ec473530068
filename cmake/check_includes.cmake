# Run by the build for each library: refuses headers of libraries that it does not list among what it USES.
#   NAME     of the library
#   FOLDER   it lies in
#   ROOMS    the folders of all libraries, by name
#   ALLOWED  those among them whose headers it may include
#   FILES    its sources; headers of the folder that they include are looked at too
cmake_policy(VERSION 3.25)

cmake_path(GET FOLDER FILENAME own_folder)
set(waiting ${FILES})
set(seen "")
while(waiting)
  list(POP_FRONT waiting file)
  if(file IN_LIST seen OR NOT EXISTS ${FOLDER}/${file})
    continue()
  endif()
  list(APPEND seen ${file})
  file(STRINGS ${FOLDER}/${file} lines REGEX "^#include \"[^/\"]+/")
  foreach(line IN LISTS lines)
    string(REGEX REPLACE "^#include \"([^/\"]+)/([^\"]+)\".*" "\\1;\\2" header "${line}")
    list(GET header 0 room)
    list(GET header 1 rest)
    if(room STREQUAL own_folder)
      list(APPEND waiting ${rest})
    elseif(room IN_LIST ROOMS AND NOT room IN_LIST ALLOWED)
      message(FATAL_ERROR "${own_folder}/${file} includes ${room}/${rest}, but ${NAME} does not list that library "
                          "among what it USES (${FOLDER}/CMakeLists.txt).")
    endif()
  endforeach()
endwhile()
