# OpenCV's modules as targets opencv_<module>. Its own config file makes them where OpenCV_DIR names the folder of one,
# as for phones. Debian packs each module by itself, and the package with that file drags in all of them: there, look
# for the headers and the libraries directly.
if(OpenCV_DIR)
  find_package(OpenCV REQUIRED)
else()
  find_path(OPENCV_INCLUDE opencv2/core.hpp PATH_SUFFIXES opencv4 REQUIRED)
endif()

function(qvx_find_opencv)
  foreach(module ${ARGN})
    if(NOT TARGET opencv_${module})
      find_library(OPENCV_${module}_LIBRARY opencv_${module} REQUIRED)
      add_library(opencv_${module} UNKNOWN IMPORTED GLOBAL)
      set_target_properties(opencv_${module} PROPERTIES
        IMPORTED_LOCATION ${OPENCV_${module}_LIBRARY}
        INTERFACE_INCLUDE_DIRECTORIES ${OPENCV_INCLUDE})
    endif()
  endforeach()
endfunction()
