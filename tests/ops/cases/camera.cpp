#include "case.h"

Cases camera_cases() { return {}; }
