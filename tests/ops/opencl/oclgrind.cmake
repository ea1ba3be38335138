# Runs tests on Oclgrind, which forgives less than PoCL. It exits with 0 whatever it finds: its log has to be empty.
#
#     cmake -DPROGRAM=bin/test_ops -DFILTER=*opencl_f32_windows -DLOG=oclgrind.log -P oclgrind.cmake
file(REMOVE ${LOG})
# As a driver behind the tests' libOpenCL.so: preloaded, it would take that one's place.
execute_process(COMMAND oclgrind --data-races --check-api --log ${LOG}
    env -u LD_PRELOAD OCL_ICD_VENDORS=liboclgrind-rt-icd.so ${PROGRAM} --gtest_filter=${FILTER}
    COMMAND_ERROR_IS_FATAL ANY)
file(READ ${LOG} findings LIMIT 4000)          # there is none if no test has reached the device
if(NOT findings STREQUAL "")
    message(FATAL_ERROR "${findings}")
endif()
