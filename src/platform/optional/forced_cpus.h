// Processors that the system has switched off, brought back for a pool.
#pragma once

#include "platform/task_pool.h"

// Brings offline CPUs online while an object that owns the pool is alive; restoring puts them back.
void parallelEngineForceCpusOnline(ParallelEngine* pool);
void parallelEngineRestoreCpus(ParallelEngine* pool);
// The folder that holds cpu0, cpu1, ...; tests point it elsewhere.
extern const char* parallelEngineCpuFolder;
