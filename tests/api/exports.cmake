# The library exports its C interface and nothing else. Run with -DNM=... -DLIBRARY=...
execute_process(COMMAND ${NM} -D --defined-only --format=posix ${LIBRARY}
                OUTPUT_VARIABLE symbols COMMAND_ERROR_IS_FATAL ANY)
string(REGEX REPLACE " [^\n]*" "" symbols "${symbols}")
string(STRIP "${symbols}" symbols)
string(REPLACE "\n" ";" symbols "${symbols}")
list(SORT symbols)
set(expected NOR_VRL_AddOneInputInfo NOR_VRL_CorrectImage NOR_VRL_GetVersion NOR_VRL_Init NOR_VRL_PostProcess
    NOR_VRL_PreProcess NOR_VRL_Process NOR_VRL_Uninit)
if(NOT symbols STREQUAL expected)
    message(FATAL_ERROR "exported: ${symbols}")
endif()
