#include "common/check.h"
#include "norvale_vrl.h"

// No camera can be set up yet.
int NOR_VRL_Init(VrlContext**, int32_t, int32_t, int32_t) { return not_set_up; }
int NOR_VRL_PreProcess(VrlContext*) { return not_set_up; }
int NOR_VRL_AddOneInputInfo(VrlContext*, const VrlInputInfo*, const VrlInputImages*) { return not_set_up; }
int NOR_VRL_Process(VrlContext*, const VrlFaceInput*, VrlInputImages*, const VrlTuningBlock*, int32_t, __tag_rect*, VrlCancelCallback, void*) {
    return not_set_up;
}
int NOR_VRL_CorrectImage(VrlContext*, const VrlInputInfo*, VrlInputImages*) { return not_set_up; }
int NOR_VRL_PostProcess(VrlContext*) { return not_set_up; }
int NOR_VRL_Uninit(VrlContext**) { return not_set_up; }
