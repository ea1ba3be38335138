#include "case.h"

Cases matrix_cases() { return {}; }
