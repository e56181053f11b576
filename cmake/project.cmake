# What every folder's target shares: project_flags, and the functions that the folders call.

add_library(project_flags INTERFACE)
target_compile_features(project_flags INTERFACE cxx_std_20)
target_include_directories(project_flags INTERFACE ${CMAKE_SOURCE_DIR})
target_compile_definitions(project_flags INTERFACE ORVANE_OWN_CODE)
target_compile_options(project_flags INTERFACE
    -Wall -Wextra -Werror=format-security -Werror=return-type -fvisibility=hidden -fvisibility-inlines-hidden)
if(CMAKE_CXX_COMPILER_ID STREQUAL GNU)
    # GCC 12 warns of its own headers: of std::string, and beside a sanitizer of std::regex.
    target_compile_options(project_flags INTERFACE -Wno-restrict $<$<BOOL:${SANITIZE}>:-Wno-maybe-uninitialized>)
endif()
find_package(Threads REQUIRED)
target_link_libraries(project_flags INTERFACE Threads::Threads)

if(FUZZING)
    # Tracing comparisons, too, as -fsanitize=fuzzer-no-link does, would take more time than all the rest.
    set(sanitizer -fsanitize=address,undefined -fno-sanitize-recover=undefined
        -fsanitize-coverage=inline-8bit-counters,pc-table)
elseif(SANITIZE STREQUAL "address")
    set(sanitizer -O1 -fsanitize=address,undefined -fno-sanitize-recover=undefined)
elseif(SANITIZE STREQUAL "thread")
    set(sanitizer -O1 -fsanitize=thread)
elseif(SANITIZE)
    message(FATAL_ERROR "SANITIZE is address or thread, not ${SANITIZE}")
endif()
if(sanitizer)
    # Whatever the build type is, the assertions help to find faults.
    target_compile_options(project_flags INTERFACE ${sanitizer} -fno-omit-frame-pointer -g1 -UNDEBUG)
    target_link_options(project_flags INTERFACE ${sanitizer})
endif()

# Makes a folder's library a part of liborvane.so.
function(add_to_product library)
    set_property(GLOBAL APPEND PROPERTY PRODUCT_PARTS ${library})
endfunction()

# Names a folder's public headers. A host includes them as <orvane/FOLDER/NAME>; see api/CMakeLists.txt.
function(install_public_headers)
    file(RELATIVE_PATH folder ${CMAKE_SOURCE_DIR} ${CMAKE_CURRENT_SOURCE_DIR})
    list(TRANSFORM ARGN PREPEND ${folder}/ OUTPUT_VARIABLE headers)
    set_property(GLOBAL APPEND PROPERTY PUBLIC_HEADERS ${headers})
endfunction()

# One test program for a folder's library: add_folder_test(core_json TesselJSONObjectTest.cpp ...).
# Each test case runs as a process of its own, several at a time.
function(add_folder_test library)
    if(NOT BUILD_TESTING)
        return()
    endif()
    add_executable(${library}_test ${ARGN})
    target_link_libraries(${library}_test PRIVATE ${library} project_flags GTest::gmock GTest::gtest_main)
    target_compile_definitions(${library}_test PRIVATE
        TEST_DATA_DIR="${CMAKE_CURRENT_SOURCE_DIR}/testdata" TEST_MEDIA_DIR="${CMAKE_SOURCE_DIR}/tests/media")
    discover_folder_test(${library})
endfunction()

# discover_folder_test(LIBRARY OPTION... PROPERTIES PROPERTY VALUE...), as in gtest_discover_tests().
function(discover_folder_test library)
    cmake_parse_arguments(PARSE_ARGV 1 more "" "" PROPERTIES)
    gtest_discover_tests(${library}_test DISCOVERY_MODE PRE_TEST DISCOVERY_TIMEOUT 60 NO_PRETTY_VALUES
        ${more_UNPARSED_ARGUMENTS}
        PROPERTIES TIMEOUT 300
        ENVIRONMENT TSAN_OPTIONS=suppressions=${CMAKE_SOURCE_DIR}/cmake/thread_sanitizer.supp:die_after_fork=0
        ${more_PROPERTIES})
endfunction()

# Runs a folder's tests of windows a second time, with OpenGL: test_with_opengl(api Play.DrawsIntoTheHostsWindow ...).
function(test_with_opengl library)
    if(BUILD_TESTING)
        list(JOIN ARGN : filter)
        discover_folder_test(${library} TEST_FILTER ${filter} TEST_SUFFIX /gl
            PROPERTIES ENVIRONMENT_MODIFICATION ORVANE_CANVAS=set:gl)
    endif()
endfunction()

# What only a folder's tests use: link_folder_test(module_net test_origin).
function(link_folder_test library)
    if(BUILD_TESTING)
        target_link_libraries(${library}_test PRIVATE ${ARGN})
    endif()
endfunction()
