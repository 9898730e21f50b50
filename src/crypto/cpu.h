// The processor's features, which the codecs below this folder need too.
#pragma once
#include "core/cpu.h"
