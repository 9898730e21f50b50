// The processor's vector instructions. Include this instead of <immintrin.h>, whose undefined values g++ 12 reports as
// uninitialised variables.
#pragma once
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wuninitialized"
#ifndef __clang__
#pragma GCC diagnostic ignored "-Wmaybe-uninitialized"
#endif
#include <immintrin.h>
#pragma GCC diagnostic pop
