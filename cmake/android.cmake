# What differs for phones, built with the toolchain file of Android's NDK.

# Its compiler brings OpenMP along: linked in, it is one library less for apps to pack.
add_library(OpenMP::OpenMP_CXX INTERFACE IMPORTED GLOBAL)
target_compile_options(OpenMP::OpenMP_CXX INTERFACE -fopenmp)
target_link_options(OpenMP::OpenMP_CXX INTERFACE -fopenmp -static-openmp)

# Phones have memory pages of 4 or 16 KB.
add_link_options(-Wl,-z,max-page-size=16384)

# Highway and OpenCL are headers, the same for every processor: this machine's serve. They get a folder of their own,
# since what lies beside them in /usr/include isn't for phones.
foreach(header hwy/highway.h CL/cl.h)
  get_filename_component(folder ${header} DIRECTORY)
  find_path(QVX_INCLUDE_${folder} ${header} NO_CMAKE_FIND_ROOT_PATH REQUIRED)
  file(MAKE_DIRECTORY ${PROJECT_BINARY_DIR}/headers)
  file(CREATE_LINK ${QVX_INCLUDE_${folder}}/${folder} ${PROJECT_BINARY_DIR}/headers/${folder} SYMBOLIC)
endforeach()
include_directories(SYSTEM ${PROJECT_BINARY_DIR}/headers)
