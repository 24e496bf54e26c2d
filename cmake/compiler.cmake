# Compiler settings for everything in the library, the tests and the benchmarks.
# Results must not depend on the processor: no fast-math, no fused multiply-add
# unless the code asks for it, and no Eigen vector code (which fuses).
add_compile_options(-Wall -Wextra -Wno-unused-parameter -ffp-contract=off -fno-math-errno -fno-trapping-math)
add_compile_definitions(EIGEN_DONT_VECTORIZE EIGEN_DONT_PARALLELIZE)
if(CMAKE_CXX_COMPILER_ID MATCHES Clang)
  add_compile_options(-Wno-pass-failed)  # a loop that it can't turn into vector code is no mistake
endif()

if(CMAKE_SYSTEM_PROCESSOR MATCHES "x86_64|AMD64")
  if(NOT QVX_CPU)
    set(QVX_CPU x86-64-v2)
    if(EXISTS /proc/cpuinfo)
      file(STRINGS /proc/cpuinfo flags REGEX "^flags" LIMIT_COUNT 1)
      set(QVX_CPU x86-64-v3)
      foreach(need avx2 bmi1 bmi2 f16c fma movbe)
        if(NOT flags MATCHES " ${need}( |$)")
          set(QVX_CPU x86-64-v2)
        endif()
      endforeach()
    endif()
  endif()
  message(STATUS "Building for ${QVX_CPU}")
  add_compile_options(-march=${QVX_CPU} -maes -mpclmul)
elseif(CMAKE_SYSTEM_PROCESSOR MATCHES "aarch64|arm64")
  if(NOT QVX_CPU)
    set(QVX_CPU armv8-a)
  endif()
  # gcc takes Highway's vector code only with the flag for AES, which nothing here uses: the library runs without.
  # Vectors of a length unknown to the compiler (SVE) don't fit the code's arrays of vectors.
  add_compile_options(-march=${QVX_CPU}+crypto)
  add_compile_definitions("HWY_DISABLED_TARGETS=(HWY_SVE|HWY_SVE2|HWY_SVE_256|HWY_SVE2_128)")
elseif(QVX_CPU)
  add_compile_options(-march=${QVX_CPU})
endif()

if(QVX_SANITIZE)
  add_compile_options(-fsanitize=${QVX_SANITIZE} -fno-sanitize-recover=all -fno-omit-frame-pointer -g1)
  add_link_options(-fsanitize=${QVX_SANITIZE})
endif()

find_program(CCACHE ccache)
if(CCACHE)
  set(CMAKE_C_COMPILER_LAUNCHER ${CCACHE})
  set(CMAKE_CXX_COMPILER_LAUNCHER ${CCACHE})
endif()
