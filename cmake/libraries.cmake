# The libraries that Corvane links. Never add one that Arrow carries itself (RE2, simdjson, abseil, utf8proc, protobuf,
# gRPC, OpenSSL): Arrow exports their symbols, and a second copy crashes the process.

find_package(Python 3.11 REQUIRED COMPONENTS Interpreter Development.Module)
find_package(Threads REQUIRED)
find_package(TBB REQUIRED)
find_package(ICU REQUIRED COMPONENTS uc)
find_library(PCRE2_LIBRARY pcre2-8 REQUIRED)

function(ask_python answer code)
  execute_process(COMMAND ${Python_EXECUTABLE} -c "${code}" OUTPUT_VARIABLE output OUTPUT_STRIP_TRAILING_WHITESPACE
                  COMMAND_ERROR_IS_FATAL ANY)
  set(${answer} ${output} PARENT_SCOPE)
endfunction()

ask_python(nanobind_ROOT "import nanobind; print(nanobind.cmake_dir())")
find_package(nanobind CONFIG REQUIRED)

# Arrow comes from the pyarrow wheel, which has neither CMake files nor libraries without a version in their name.
ask_python(ARROW_DIR "import os, pyarrow; print(os.path.dirname(pyarrow.__file__))")
add_library(arrow_libraries INTERFACE)
target_include_directories(arrow_libraries SYSTEM INTERFACE ${ARROW_DIR}/include)
foreach(library arrow arrow_compute parquet arrow_flight)
  target_link_libraries(arrow_libraries INTERFACE ${ARROW_DIR}/lib${library}.so.2700)
endforeach()
target_link_options(arrow_libraries INTERFACE -Wl,--as-needed)
