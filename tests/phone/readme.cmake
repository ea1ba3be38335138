# The README's command for a phone makes a build in which the library finds all that it links. What that command names
# is played: an NDK, which lets CMake search below its own folder alone, and OpenCV's Android package.
#
#     cmake -DFOLDER=... -P readme.cmake
file(REMOVE_RECURSE ${FOLDER})
set(ENV{ANDROID_NDK_HOME} ${FOLDER}/ndk)
file(WRITE ${FOLDER}/ndk/build/cmake/android.toolchain.cmake [[
set(CMAKE_SYSTEM_NAME Android)
set(CMAKE_SYSTEM_VERSION 1)                             # CMake then looks for no NDK of its own
set(CMAKE_SYSTEM_PROCESSOR aarch64)
set(CMAKE_CXX_COMPILER clang++-19)
set(CMAKE_FIND_ROOT_PATH ${CMAKE_CURRENT_LIST_DIR})
set(CMAKE_FIND_ROOT_PATH_MODE_INCLUDE ONLY)
set(CMAKE_FIND_ROOT_PATH_MODE_LIBRARY ONLY)
set(CMAKE_FIND_ROOT_PATH_MODE_PACKAGE ONLY)
]])
set(ENV{OPENCV_ANDROID_SDK} ${FOLDER}/opencv)
file(WRITE ${FOLDER}/opencv/sdk/native/jni/OpenCVConfig.cmake [[
set(OpenCV_INCLUDE_DIRS ${CMAKE_CURRENT_LIST_DIR})
foreach(module ${OpenCV_FIND_COMPONENTS})
    add_library(opencv_${module} STATIC IMPORTED)
    set_target_properties(opencv_${module} PROPERTIES
        IMPORTED_LOCATION ${CMAKE_CURRENT_LIST_DIR}/../staticlibs/${ANDROID_ABI}/libopencv_${module}.a)
    list(APPEND OpenCV_LIBS opencv_${module})
endforeach()
]])

set(project ${CMAKE_CURRENT_LIST_DIR}/../..)
file(READ ${project}/README.md readme)
if(NOT readme MATCHES "\n    [^\n]*(cmake --preset phone[^&\n]*)")
    message(FATAL_ERROR "The README has no command for a phone")
endif()
execute_process(COMMAND sh -c "${CMAKE_MATCH_1} -B '${FOLDER}/build'" WORKING_DIRECTORY ${project}
    COMMAND_ERROR_IS_FATAL ANY)
execute_process(COMMAND ${CMAKE_COMMAND} --build ${FOLDER}/build -- -t commands
    OUTPUT_VARIABLE commands COMMAND_ERROR_IS_FATAL ANY)
if(NOT commands MATCHES "-o libnorvale_vesperine.so [^\n]*/arm64-v8a/libopencv_core.a")
    message(FATAL_ERROR "The library isn't linked with OpenCV's Android package")
endif()
file(REMOVE_RECURSE ${FOLDER})
