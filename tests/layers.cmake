# Includes run one way. Run as a test: cmake -P tests/layers.cmake
cmake_minimum_required(VERSION 3.25)
get_filename_component(root ${CMAKE_CURRENT_LIST_DIR} DIRECTORY)

# From the bottom up: a layer's sources may include those of the layers before it. Tests may include anything.
set(base platform runtime/kit runtime/engine)
set(engine ${base} codec/common codec/hevc codec/vvc
    engine/player engine/demux engine/audio engine/decode engine/video engine/adaptive
    engine/player/subtitle engine/player/core engine/front)
set(live ${base} core/base core/json api/include api/common
    module/stream module/config module/quality module/net module/process report player api)
# The one way from the live layer into the engine.
set(facade "^(engine/front/|engine/player/QxNativeTrait.h)")

# The innermost layer that holds the file.
function(layer_of path result)
    while(path AND NOT path IN_LIST engine AND NOT path IN_LIST live)
        get_filename_component(path ${path} DIRECTORY)
    endwhile()
    set(${result} "${path}" PARENT_SCOPE)
endfunction()

file(GLOB_RECURSE files RELATIVE ${root} ${root}/*.h ${root}/*.cpp)
list(FILTER files EXCLUDE REGEX "^build|Test|_test|/tests/|/fuzz/|/consumer/")
foreach(file IN LISTS files)
    layer_of(${file} layer)
    if(NOT layer)
        continue()
    elseif(layer IN_LIST engine)
        set(stack ${engine})
    else()
        set(stack ${live})
    endif()
    list(FIND stack ${layer} height)

    file(STRINGS ${root}/${file} includes REGEX "^#include \".*/")
    list(TRANSFORM includes REPLACE "^#include \"([^\"]*)\".*" "\\1")
    if(layer STREQUAL "player")
        list(FILTER includes EXCLUDE REGEX ${facade})
    endif()
    foreach(include IN LISTS includes)
        layer_of(${include} other)
        list(FIND stack "${other}" other_height)
        if(other_height EQUAL -1 OR other_height GREATER height)
            message(SEND_ERROR "${file} reaches out of its layer, to ${include}")
        endif()
    endforeach()
endforeach()
