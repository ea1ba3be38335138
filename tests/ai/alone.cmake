# Runs the test of the loaded runtime where there is none. Run with -DTESTS=... -DFOLDER=... -DEMULATOR=...
file(REMOVE_RECURSE ${FOLDER})
file(COPY ${TESTS} DESTINATION ${FOLDER}/bin)
set(ENV{without_loaded_runtime} 1)
execute_process(COMMAND ${EMULATOR} ${FOLDER}/bin/test_ai --gtest_filter=NpuClient.TheMarkChoosesTheRuntime
    OUTPUT_VARIABLE output)
file(REMOVE_RECURSE ${FOLDER})
if(NOT output MATCHES "PASSED  . 1 test")
    message(FATAL_ERROR "${output}")
endif()
