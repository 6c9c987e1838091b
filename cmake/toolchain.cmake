# Compiler flags, compiler cache and linker.

if(NOT CMAKE_BUILD_TYPE)
  set(CMAKE_BUILD_TYPE Release)
endif()

if(CMAKE_BUILD_TYPE STREQUAL Debug)
  add_compile_definitions(CORVANE_CHECKS)
endif()
if(CORVANE_SANITIZE STREQUAL "thread")
  set(CMAKE_CXX_FLAGS_RELEASE "-O1 -g1")
  set(SANITIZERS -fsanitize=thread)
  add_compile_options(-Wno-tsan)  # it doesn't know fences
elseif(CORVANE_SANITIZE)
  # Nothing is inlined, which would hide that two functions have one name. Without any optimisation, the deepest trees
  # need more stack than a thread has.
  set(CMAKE_CXX_FLAGS_RELEASE "-O1 -fno-inline -g1")
  set(SANITIZERS -fsanitize=address,undefined -fno-sanitize=vptr -fno-sanitize-recover=all)
endif()
if(CORVANE_SANITIZE)
  add_compile_options(${SANITIZERS} -fno-omit-frame-pointer)
  add_link_options(${SANITIZERS})
  add_compile_definitions(CORVANE_CHECKS)
endif()

# Stored vectors and sums of floats must not depend on whether the processor can fuse a multiply and an add.
add_compile_options(-ffp-contract=off -ffunction-sections -fdata-sections)
add_link_options(-Wl,--gc-sections)

# src/python/processor.cc makes the module refuse others.
option(CORVANE_X86_64_V3 "Use AVX2 and FMA, which x86-64 processors have since about 2013" OFF)
if(CORVANE_X86_64_V3)
  add_compile_options(-march=x86-64-v3)
  set_source_files_properties(src/python/processor.cc PROPERTIES COMPILE_OPTIONS -mneeded SKIP_PRECOMPILE_HEADERS ON)
  # patchelf, which makes the wheel, would put a build id before the note by which the loader knows what is needed.
  add_link_options(-Wl,--build-id=none)
else()
  add_compile_options(-Wno-psabi)  # only inline functions pass vectors that are wider than the registers
endif()

find_program(CCACHE ccache)
if(CCACHE)
  # The sloppiness lets ccache keep what uses a precompiled header; the rest lets checkouts share their objects.
  set(CMAKE_CXX_COMPILER_LAUNCHER ${CMAKE_COMMAND} -E env
      CCACHE_SLOPPINESS=pch_defines,time_macros,include_file_mtime,include_file_ctime
      CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} CCACHE_NOHASHDIR=1 CCACHE_DEPEND=1 ${CCACHE})
endif()

find_program(MOLD mold)
if(MOLD)
  add_link_options(-fuse-ld=mold)
endif()
